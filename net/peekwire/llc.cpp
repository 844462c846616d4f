// IEEE 802.2 frames on Ethernet and FDDI: SNAP, protocols with their own SAP, and LLC commands.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

#include <algorithm>

namespace {

constexpr int ui = 0x03, xid = 0xaf, poll_final = 0x10;

constexpr token llc_u_commands[] = {{ui, "ui"},      {0xe3, "test"}, {xid, "xid"},
                                    {0x63, "ua"},    {0x43, "disc"}, {0x0f, "dm"},
                                    {0x6f, "sabme"}, {0x87, "frmr"}};

constexpr std::string_view supervisory_names[] = {"rr", "rej", "rnr", "03"};

// C: command, R: response, P: command that must be answered at once, F: its answer.
char frame_letter(bool response, bool poll)
{
    return "CRPF"[2 * poll + response];
}

void print_saps(uint8_t destination_sap, uint8_t source_sap)
{
    source_sap &= ~1; // the low bit marks responses
    if (!settings.link_header)
        print(ether_address_name(link_header.source), ' ');
    if (source_sap == destination_sap) {
        if (!settings.link_header)
            print("> ", ether_address_name(link_header.destination), ' ');
        return print(llc_sap_name(destination_sap), ' ');
    }
    print(llc_sap_name(source_sap), " > ");
    if (!settings.link_header)
        print(ether_address_name(link_header.destination), ' ');
    print(llc_sap_name(destination_sap), ' ');
}

// Prints the control field and, for an XID, its information. Returns the offset of the data after
// them.
int print_control(Packet frame)
{
    bool response = frame.byte(1) & 1;
    uint8_t control = frame.byte(2);
    if ((control & 3) == 3) {
        int command = control & ~poll_final;
        auto known = std::find_if(std::begin(llc_u_commands), std::end(llc_u_commands),
                                  [=](const token& row) { return row.value == command; });
        if (known != std::end(llc_u_commands))
            print(known->text);
        else
            print(hex(command, 2));
        print('/', frame_letter(response, control & poll_final));
        constexpr int basic_format = 0x81;
        if (command != xid || !frame.holds(6) || frame.byte(3) != basic_format)
            return 3;
        print(": ", hex(frame.byte(4), 2), ' ', hex(frame.byte(5), 2));
        return 6;
    }
    unsigned value = frame.big16(2);
    int received = value >> 1 & 0x7f;
    char letter = frame_letter(response, value & 1);
    if ((control & 3) == 1)
        print(supervisory_names[value >> 10 & 3], " (r=", received, ',', letter, ')');
    else
        print("I (s=", value >> 9 & 0x7f, ",r=", received, ',', letter, ')');
    return 4;
}

} // namespace

bool print_llc(Packet payload, int length)
{
    if (!payload.holds(3)) {
        print("[|llc]");
        print_hex_ascii(payload);
        return false;
    }
    uint8_t destination_sap = payload.byte(0), source_sap = payload.byte(1),
            control = payload.byte(2);

    if (destination_sap == 0xff && source_sap == 0xff) { // IPX without an 802.2 header
        print_ipx(payload, length);
        return true;
    }
    if (destination_sap == 0xe0 && source_sap == 0xe0 && payload.holds(4) &&
        payload.big16(2) == 0) {
        print_ipx(payload.from(4), length - 8);
        return true;
    }
    if (destination_sap == 0xfe && source_sap == 0xfe && control == ui) {
        print_iso(payload.from(3), length - 3);
        return true;
    }
    if (destination_sap == 0xaa && source_sap == 0xaa && control == ui) {
        if (!payload.holds(8)) {
            print("[|llc-snap]");
            print_hex_ascii(payload);
            return false;
        }
        if (settings.verbosity > 0)
            print("snap ", protocol_id_name(payload.big48(2) & 0xffffffffff), ' ');
        if (print_ether_type(payload.big16(6), payload.from(8), length - 8))
            return true;
    }

    print_saps(destination_sap, source_sap);
    if ((control & 3) != 3 && !payload.holds(4)) {
        print("[|llc]");
        return true;
    }
    int control_length = print_control(payload);
    print(" len=", length - control_length);
    print_hex_ascii(payload.from(control_length));
    return true;
}
