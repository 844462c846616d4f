// Prints the frames of Ethernet, FDDI, PPP and loopback links, from time stamp to end of line.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

#include <algorithm>
#include <climits>

template <class Decode>
static void print_frame(const pcap_pkthdr* header, const u_char* bytes, size_t header_length,
                        Decode decode)
{
    Packet frame(bytes, header->caplen);
    link_header = {};
    print_timestamp(header->ts);
    decode(frame, static_cast<int>(std::min<bpf_u_int32>(header->len, INT_MAX)));
    if (settings.hex && frame.holds(header_length))
        print_hex_ascii(frame.from(header_length));
    end_line();
}

static void print_ether_header(uint16_t type, int length)
{
    print(ether_address_name(link_header.source), ' ', ether_address_name(link_header.destination),
          ' ');
    if (!settings.quiet)
        print(ether_type_name(type), ' ');
    print(length, ": ");
}

// For unknown protocols. With -e, the header is already printed; with -x, the bytes come later.
template <class PrintHeader> static void print_undecoded(Packet payload, PrintHeader print_header)
{
    if (!settings.link_header)
        print_header();
    if (!settings.hex && !settings.quiet)
        print_hex_ascii(payload);
}

bool print_ether_type(int type, Packet payload, int length)
{
    switch (type) {
    case 0x0800:
        print_ip(payload, length);
        return true;
    case 0x0806:
    case 0x8035:
        print_arp(payload, length);
        return true;
    case 0x6003:
        print_decnet(payload, length);
        return true;
    case 0x809b:
        if (settings.verbosity > 0)
            print("et1 ");
        print_atalk(payload, length);
        return true;
    case 0x80f3:
        print_aarp(payload, length);
        return true;
    case 0x8137:
        print_ipx(payload, length);
        return true;
    }
    return false;
}

static void print_ether_frame(Packet frame, int length)
{
    constexpr int header_length = 14, first_type = 1500;
    if (!frame.holds(header_length))
        return print("[|ether]");
    link_header = {.destination = frame.big48(0), .source = frame.big48(6)};
    uint16_t type = frame.big16(12);
    if (settings.link_header)
        print_ether_header(type, length);

    Packet payload = frame.from(header_length);
    int payload_length = length - header_length;
    if (type < first_type) {
        if (!print_llc(payload, payload_length))
            print_undecoded(payload, [=] { print_ether_header(type, payload_length); });
    } else if (!print_ether_type(type, payload, payload_length)) {
        print_undecoded(payload, [=] { print_ether_header(type, length); });
    }
}

void ether_frame_printer(u_char*, const pcap_pkthdr* header, const u_char* bytes)
{
    print_frame(header, bytes, 14, print_ether_frame);
}

static void print_frame_control(uint8_t control)
{
    constexpr token words[] = {{0x40, "void "}, {0x41, "info "},   {0x4f, "nsa "},  {0x80, "nrt "},
                               {0xc0, "rt "},   {0xc2, "beacon "}, {0xc3, "claim "}};
    constexpr token classes[] = {{0x40, "smt"}, {0x50, "async"}, {0x60, "imp_async"},
                                 {0xc0, "mac"}, {0xd0, "sync"},  {0xe0, "imp_sync"}};
    for (const token& word : words)
        if (word.value == control)
            return print(word.text);
    for (const token& row : classes)
        if (row.value == (control & 0xf0))
            return print(row.text, hex(control & 0x0f), ' ');
    print(hex(control, 2), ' ');
}

static void print_fddi_header(uint8_t control, int length)
{
    if (settings.verbosity > 0)
        print(hex(control, 2), ' ');
    else if (!settings.quiet)
        print_frame_control(control);
    print(ether_address_name(link_header.source), ' ', ether_address_name(link_header.destination),
          ' ', length, ": ");
}

// In the addresses of FDDI frames, the bits of each byte are in reverse order.
static uint64_t reverse_bits_of_bytes(uint64_t value)
{
    value = (value >> 1 & 0x5555555555555555) | (value & 0x5555555555555555) << 1;
    value = (value >> 2 & 0x3333333333333333) | (value & 0x3333333333333333) << 2;
    return (value >> 4 & 0x0f0f0f0f0f0f0f0f) | (value & 0x0f0f0f0f0f0f0f0f) << 4;
}

static void print_fddi_frame(Packet frame, int length)
{
    constexpr int header_length = 13;
    if (!frame.holds(header_length))
        return print("[|fddi]");
    uint8_t control = frame.byte(0);
    link_header = {.destination = reverse_bits_of_bytes(frame.big48(1)),
                   .source = reverse_bits_of_bytes(frame.big48(7))};
    if (settings.link_header)
        print_fddi_header(control, length);

    Packet payload = frame.from(header_length);
    length -= header_length;
    constexpr int llc_class = 0x50, station_management_class = 0x40;
    if ((control & 0xf0) == station_management_class)
        print("<SMT printer not yet implemented>");
    else if ((control & 0xf0) != llc_class || !print_llc(payload, length))
        print_undecoded(payload, [=] { print_fddi_header(control, length); });
}

void fddi_frame_printer(u_char*, const pcap_pkthdr* header, const u_char* bytes)
{
    print_frame(header, bytes, 13, print_fddi_frame);
}

void ppp_frame_printer(u_char*, const pcap_pkthdr* header, const u_char* bytes)
{
    print_frame(header, bytes, 4, [](Packet frame, int length) {
        if (!frame.holds(4))
            return print("[|ppp]");
        if (settings.link_header)
            print(frame.byte(0) ? 'O' : 'I', ' ', padded(length, 4), ' ', hex(frame.byte(1), 2),
                  ' ', hex(frame.big16(2), 4), ": ");
        print_ip(frame.from(4), length - 4);
    });
}

void null_frame_printer(u_char*, const pcap_pkthdr* header, const u_char* bytes)
{
    print_frame(header, bytes, 4, [](Packet frame, int length) {
        if (!frame.holds(4))
            return print("[|null]");
        if (settings.link_header && !settings.numeric) {
            // The family has the byte order of the capturing machine. Assume little-endian.
            int family = static_cast<int>(frame.little32(0));
            if (family == 2)
                print("ip: ");
            else if (family == 6)
                print("ns: ");
            else
                print("AF ", family, ": ");
        }
        print_ip(frame.from(4), length - 4);
    });
}

void slip_frame_printer(u_char*, const pcap_pkthdr*, const u_char*)
{
    error_exit("not configured for slip");
}
