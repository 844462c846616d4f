// The ISO network layer: names its protocols, and prints the hellos and redirects of ES-IS.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

namespace {

constexpr int checksum_offset = 7;

// Returns the two checksum bytes of a header, which make its Fletcher sums zero.
std::pair<int, int> osi_checksum(std::string_view header)
{
    int sum = 0, sum_of_sums = 0;
    for (size_t index = 0; index < header.size(); index++) {
        bool own_field = index == checksum_offset || index == checksum_offset + 1;
        sum = (sum + (own_field ? 0 : static_cast<uint8_t>(header[index]))) % 255;
        sum_of_sums = (sum_of_sums + sum) % 255;
    }
    int factor = static_cast<int>(header.size()) - (checksum_offset + 1);
    auto modulo = [](int value) { return (value % 255 + 255) % 255; };
    int first = modulo(sum * factor - sum_of_sums);
    return {first, modulo(-(first + sum))};
}

// Reads a length byte and then the address. Returns false, after a message, if the address is too
// long.
bool take_address(Packet& rest, Packet& address)
{
    address = rest.take(rest.next_byte());
    if (rest.cut())
        print(" [bad li]");
    return !rest.cut();
}

bool print_redirect(Packet& rest)
{
    Packet destination, hardware, title;
    if (!take_address(rest, destination))
        return false;
    print(' ', nsap_name(destination));
    if (!take_address(rest, hardware) || !take_address(rest, title))
        return false;
    if (title.captured() > 0)
        print(" > ", nsap_name(title));
    else
        print(" > ", ether_address_name(hardware.big48(0)));
    return true;
}

void print_esis_options(Packet rest)
{
    constexpr int timeout = 198;
    while (rest.captured() > 0) {
        if (!rest.holds(2))
            return print(" bad opts/li");
        int option = rest.next_byte(), length = rest.next_byte();
        if (!rest.holds(length))
            return print(" opt (", option, ") too long");
        Packet value = rest.take(length);
        if (option == timeout && length == 2) {
            print(" tmo=", value.big16(0));
            continue;
        }
        print(' ', option, ":<");
        for (uint8_t byte : value.text())
            print(hex(byte, 2));
        print('>');
    }
}

// Prints what is wrong with the lengths. Returns false if they are right.
bool has_bad_length(Packet packet, int length, int header_length)
{
    constexpr int shortest = 9;
    if (length > 2 && header_length <= length && header_length >= shortest)
        return false;
    if (settings.quiet) {
        print(" bad pkt!");
    } else if (length <= 2) {
        print(" no header at all!");
    } else if (header_length > length) {
        print(" LI(", header_length, ") > PDU size (", length, ")!");
    } else {
        print(" too short for esis header ", header_length, ':');
        for (uint8_t byte : packet.first(header_length).text())
            print(upper_hex(byte, 2));
    }
    return true;
}

void print_esis(Packet packet, int length)
{
    constexpr int fixed_length = 9;
    constexpr token types[] = {{2, " esh"}, {4, " ish"}, {6, " redirect"}};
    int header_length = packet.byte(1);
    if (has_bad_length(packet, length, header_length))
        return;
    int version = packet.byte(2), type = packet.byte(4) & 0x1f;
    int stored_first = packet.byte(checksum_offset),
        stored_second = packet.byte(checksum_offset + 1);
    if (packet.cut())
        return print("[|iso-esis]");
    print(token_string(types, " type %d", type));

    bool verbose = settings.verbosity > 0;
    if (verbose && (stored_first || stored_second) && packet.holds(header_length)) {
        auto [first, second] = osi_checksum(packet.first(header_length).text());
        // A checksum byte 0 is sent as 255, because 0 means no checksum.
        if (stored_first % 255 != first || stored_second % 255 != second)
            return print(" bad cksum (got ", hex(stored_second, 2), hex(stored_first, 2), " want ",
                         hex(second, 2), hex(first, 2), ')');
    }
    if (version != 1)
        print(" unsupported version ", version);

    Packet rest = packet.first(header_length).from(fixed_length);
    if (type == 4) {
        Packet title;
        if (!take_address(rest, title))
            return;
        print(' ', nsap_name(title));
    } else if (type == 6) {
        if (!print_redirect(rest))
            return;
    } else {
        print(" len=", length - fixed_length);
        return print_hex_ascii(packet.from(fixed_length));
    }
    if (verbose)
        print_esis_options(rest);
}

void print_hardware_addresses()
{
    if (!settings.link_header)
        print(' ', ether_address_name(link_header.source), " > ",
              ether_address_name(link_header.destination));
}

} // namespace

void print_iso(Packet packet, int length)
{
    if (packet.captured() == 0) {
        print("[|iso-clns] ");
        if (!settings.link_header)
            print(ether_address_name(link_header.source), " > ",
                  ether_address_name(link_header.destination));
        return;
    }
    int protocol = packet.byte(0);
    switch (protocol) {
    case 0x00:
        print("iso-nullns");
        return print_hardware_addresses();
    case 0x81:
        print("iso-clns");
        return print_hardware_addresses();
    case 0x82:
        print("iso-esis");
        print_hardware_addresses();
        return print_esis(packet, length);
    case 0x83:
        print("iso-isis");
        break;
    default:
        print("iso-clns ", hex(protocol, 2));
    }
    print_hardware_addresses();
    print(" len=", length, ' ');
    if (packet.captured() > 1 || protocol != 0x83)
        print_hex_ascii(packet);
}
