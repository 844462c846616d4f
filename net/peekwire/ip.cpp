// IP version 4 with its options, and two protocols that belong to it: ICMP and IGMP.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

namespace {

constexpr int smallest_header = 20;

int header_length(Packet ip)
{
    return (ip.byte(0) & 0x0f) * 4;
}

struct ip_protocol {
    int number;
    void (*print)(Packet payload, int length, Packet ip);
};

constexpr ip_protocol protocols[] = {
    {1, [](Packet message, int, Packet ip) { print_icmp(message, ip); }},
    {2, print_igmp},
    {6, print_tcp},
    {8, print_egp},
    {17, print_udp},
    {89, print_ospf},
};
constexpr int ip_in_ip = 4, network_disk = 77;

// Limits the nesting of packets, so that a crafted one can't exhaust the stack.
constexpr int deepest_nesting = 32;
int nesting = 0;

// `length` is the option's length in the packet. Fewer bytes may have been captured.
void print_ip_route_option(std::string_view name, Packet option, int length)
{
    print(' ', name, '{');
    if ((length + 1) % 4 != 0)
        print(" [bad length ", length, ']');
    int pointer = option.byte(2);
    int next = pointer - 1;
    if (next < 3 || pointer % 4 != 0 || next > length + 1)
        print(" [bad ptr ", pointer, ']');
    int offset = 3;
    for (; offset + 4 <= length; offset += 4) {
        uint32_t address = option.big32(offset);
        if (option.cut())
            return print("[|ip]");
        if (offset == next)
            print('#');
        else if (offset > 3)
            print(' ');
        print(ip_address_name(address));
    }
    print(offset == next ? "#" : "", '}');
}

void print_ip_options(Packet options, int length)
{
    while (length > 0) {
        int type = options.byte(0);
        int option_length = type <= 1 ? 1 : options.byte(1);
        Packet option = options.first(option_length);
        if (options.cut() || !options.holds(option_length))
            return print("[|ip]");
        if (option_length == 0 || (type > 1 && option_length == 1))
            return print(" [bad length ", option_length, ']');
        switch (type) {
        case 0:
            print(" EOL");
            if (length > 1)
                print('-', length - 1);
            return;
        case 1:
            print(" NOP");
            break;
        case 7:
            print(" RR{", option_length, "}=");
            print_ip_route_option("RR", option, option_length);
            break;
        case 68:
            print(" TS{", option_length, '}');
            break;
        case 130:
            print(" SECURITY{", option_length, '}');
            break;
        case 131:
            print_ip_route_option("LSRR", option, option_length);
            break;
        case 137:
            print_ip_route_option("SSRR", option, option_length);
            break;
        default:
            print(" IPOPT-", type, '{', option_length, '}');
        }
        options.skip(option_length);
        length -= option_length;
    }
}

bool checksum_verifies(Packet ip, int length)
{
    uint32_t sum = 0;
    for (int offset = 0; offset < length; offset += 2)
        sum += ip.big16(offset);
    while (sum > 0xffff)
        sum = (sum & 0xffff) + (sum >> 16);
    return sum == 0xffff || ip.cut(); // a header that is cut off can't be checked
}

void print_details(Packet ip, int length, bool fragment)
{
    const char* separator = "";
    auto item = [&](const auto&... parts) {
        print(separator, parts...);
        separator = ", ";
    };
    print(" (");
    if (int ttl = ip.byte(8); ttl > 1)
        item("ttl ", ttl);
    if (!fragment)
        item("id ", ip.big16(4));
    if (!checksum_verifies(ip, length))
        item("bad cksum ", hex(ip.big16(10)), '!');
    if (int options = length - smallest_header; options > 0) {
        item("optlen=", options);
        print_ip_options(ip.from(smallest_header), options);
    }
    print(')');
}

void print_payload(Packet ip, int protocol, Packet payload, int length)
{
    for (const ip_protocol& row : protocols)
        if (row.number == protocol)
            return row.print(payload, length, ip);
    print_ip_addresses(ip);
    if (protocol == network_disk)
        print(": nd ", length);
    else
        print(": ip-proto-", protocol, ' ', length);
}

} // namespace

void print_ip_addresses(Packet ip)
{
    print(ip_address_name(ip.big32(12)), " > ", ip_address_name(ip.big32(16)));
}

void print_ip(Packet ip, int length)
{
    if (!ip.holds(smallest_header))
        return print("[|ip]");
    if (length < smallest_header)
        return print("truncated-ip ", length);
    int own_length = header_length(ip);
    if (own_length < smallest_header || nesting == deepest_nesting)
        return print("[|ip]");

    int total_length = ip.big16(2);
    if (length < total_length)
        print("truncated-ip - ", total_length - length, " bytes missing!");
    int payload_length = total_length - own_length;

    constexpr int dont_fragment = 0x4000, more_fragments = 0x2000, offset_mask = 0x1fff;
    int fragment = ip.big16(6);
    int offset = fragment & offset_mask;
    if (offset == 0) {
        Packet payload = ip.from(own_length);
        int protocol = ip.byte(9);
        if (protocol == ip_in_ip) {
            if (settings.verbosity > 0) {
                print_ip_addresses(ip);
                print(": ");
            }
            nesting++;
            print_ip(payload, payload_length);
            nesting--;
            if (settings.verbosity == 0)
                return print(" (encap)");
        } else {
            print_payload(ip, protocol, payload, payload_length);
        }
    }
    if (fragment & (more_fragments | offset_mask)) {
        if (offset != 0) {
            print_ip_addresses(ip);
            print(':');
        }
        print(" (frag ", ip.big16(4), ':', payload_length, '@', offset * 8,
              fragment & more_fragments ? "+" : "", ')');
    } else if (fragment & dont_fragment) {
        print(" (DF)");
    }
    if (int type_of_service = ip.byte(1))
        print(" [tos 0x", hex(type_of_service), ']');
    if (int ttl = ip.byte(8); ttl <= 1)
        print(" [ttl ", ttl, ']');
    if (settings.verbosity > 0)
        print_details(ip, own_length, fragment & (more_fragments | offset_mask));
}

namespace {

constexpr token plain_icmp_messages[] = {{0, "echo reply"},         {4, "source quench"},
                                         {8, "echo request"},       {13, "time stamp request"},
                                         {14, "time stamp reply"},  {15, "information request"},
                                         {16, "information reply"}, {17, "address mask request"}};

constexpr int embedded_ip = 8; // offset of the packet that caused the message
constexpr int embedded_ip_end = embedded_ip + smallest_header;

// Prints the port to which the packet inside an ICMP message was sent.
void print_port_unreachable(Packet message, std::string_view host, uint16_t port)
{
    int protocol = message.byte(embedded_ip + 9);
    if (protocol == 6)
        print(host, " tcp port ", tcp_port_name(port), " unreachable");
    else if (protocol == 17)
        print(host, " udp port ", udp_port_name(port), " unreachable");
    else
        print(host, " protocol ", protocol, " port ", port, " unreachable");
}

void print_unreachable(Packet message)
{
    std::string_view host = ip_address_name(message.big32(embedded_ip + 16));
    int code = message.byte(1);
    if (code == 3) {
        uint16_t port = message.big16(embedded_ip + header_length(message.from(embedded_ip)) + 2);
        if (message.cut())
            return print("[|icmp]");
        print("icmp: ");
        return print_port_unreachable(message, host, port);
    }
    print("icmp: ");
    switch (code) {
    case 0:
        return print("net ", host, " unreachable");
    case 1:
        return print("host ", host, " unreachable");
    case 2:
        return print(host, " protocol ", message.byte(embedded_ip + 9), " unreachable");
    case 4:
        return print(host, " unreachable - need to frag");
    case 5:
        return print(host, " unreachable - source route failed");
    default:
        return print(host, " unreachable - code ", code);
    }
}

void print_redirect(Packet message)
{
    std::string_view host = ip_address_name(message.big32(embedded_ip + 16));
    std::string_view gateway = ip_address_name(message.big32(4));
    int code = message.byte(1);
    if (code > 3)
        return print("icmp: redirect-#", code, ' ', host, " to ", gateway);
    print("icmp: redirect", code >= 2 ? "-tos " : " ", host, " to ", code % 2 ? "host " : "net ",
          gateway);
}

void print_time_exceeded(int code)
{
    if (code == 0)
        print("icmp: time exceeded in-transit");
    else if (code == 1)
        print("icmp: ip reassembly time exceeded");
    else
        print("icmp: time exceeded - code ", code);
}

} // namespace

void print_icmp(Packet message, Packet ip)
{
    print_ip_addresses(ip);
    print(": ");
    int type = message.byte(0), code = message.byte(1);
    constexpr int unreachable = 3, redirect = 5, time_exceeded = 11, parameter_problem = 12,
                  address_mask_reply = 18;
    bool quotes_packet = type == unreachable || type == redirect || type == time_exceeded;
    if (message.cut() || (quotes_packet && !message.holds(embedded_ip_end)) ||
        (type == parameter_problem && code == 0 && !message.holds(5)) ||
        (type == address_mask_reply && !message.holds(12)))
        return print("[|icmp]");

    switch (type) {
    case unreachable:
        return print_unreachable(message);
    case redirect:
        return print_redirect(message);
    case time_exceeded:
        return print_time_exceeded(code);
    case parameter_problem:
        if (code != 0)
            return print("icmp: parameter problem - code ", code);
        return print("icmp: parameter problem - octet ", message.byte(4));
    case address_mask_reply:
        return print("icmp: address mask is 0x", hex(message.big32(8), 8));
    default:
        print("icmp: ", token_string(plain_icmp_messages, "type-#%d", type));
    }
}

void print_igmp(Packet message, int length, Packet ip)
{
    print_ip_addresses(ip);
    print(": ");
    if (!message.holds(7))
        return print("[|igmp]");
    int version = message.byte(0) >> 4, type = message.byte(0) & 0x0f, unused = message.byte(1);
    uint32_t group = message.big32(4);
    if (message.cut())
        return print("[|igmp]");

    if (version != 1) // other versions have no group here
        return print("igmp-", type, " [len ", length, "] [v", version, ']');

    constexpr int whole = 8;
    bool shows_length = length != whole;
    switch (type) {
    case 1:
        print("igmp query");
        if (group != 0)
            print(" [gaddr ", ip_address_name(group), ']');
        break;
    case 2:
        print("igmp report ", ip_address_name(group));
        break;
    case 3:
        print("igmp dvmrp ", ip_address_name(group));
        shows_length = length < whole;
        break;
    default:
        print("igmp-", type);
        shows_length = false;
    }
    if (shows_length)
        print(" [len ", length, ']');
    if (unused != 0)
        print(" [b1=0x", hex(unused), ']');
}
