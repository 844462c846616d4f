// UDP datagrams: prints source and destination, and selects the printer for the data.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

namespace {

constexpr int header_length = 8;
constexpr int nfs_port = 2049;

struct udp_service {
    int first_port, last_port;
    bool by_source; // this row is also for packets from these ports
    void (*print)(Packet data, int length, Packet udp);
};

void print_bootp_data(Packet data, int length, Packet udp)
{
    print_bootp(data, length, udp.big16(0), udp.big16(2));
}

// The first matching row is used.
constexpr udp_service services[] = {
    {53, 53, true, [](Packet data, int length, Packet) { print_domain(data, length); }},
    {69, 69, true, [](Packet data, int length, Packet) { print_tftp(data, length); }},
    {67, 68, true, print_bootp_data},
    {520, 520, false, [](Packet data, int length, Packet) { print_rip(data, length); }},
    {161, 162, true, [](Packet data, int length, Packet) { print_snmp(data, length); }},
    {123, 123, true, [](Packet data, int length, Packet) { print_ntp(data, length); }},
    {3456, 3456, false, print_vat},
    {4567, 4567, false, [](Packet data, int length, Packet) { print_whiteboard(data, length); }},
};

bool is_appletalk_port(int port)
{
    return (port >= 200 && port <= 327) || (port >= 768 && port <= 895) ||
           (port >= 16512 && port <= 16639);
}

// Handles protocols whose printers also print source and destination. Returns false for others.
bool print_whole_line(Packet data, int length, int source_port, int destination_port, Packet ip)
{
    constexpr uint32_t call = 0, reply = 1;
    if (data.holds(8)) {
        uint32_t direction = data.big32(4);
        if (destination_port == nfs_port && direction == call) {
            print_nfs_request(data, length, ip);
            return true;
        }
        if (source_port == nfs_port && direction == reply) {
            print_nfs_reply(data, length, ip);
            return true;
        }
    }
    constexpr int long_datagram = 2; // an AppleTalk link type
    if (data.holds(3) && data.byte(2) == long_datagram &&
        (is_appletalk_port(source_port) || is_appletalk_port(destination_port))) {
        if (settings.verbosity > 0)
            print("kip ");
        print_atalk(data, length);
        return true;
    }
    return false;
}

void print_remote_call(Packet data, int length, Packet ip)
{
    uint32_t direction = data.big32(4);
    if (data.cut())
        print("[|rpc]");
    else
        (direction == 0 ? print_rpc_call : print_nfs_reply)(data, length, ip);
}

void print_service(Packet data, int length, Packet udp)
{
    int source_port = udp.big16(0), destination_port = udp.big16(2);
    auto has = [](const udp_service& service, int port) {
        return port >= service.first_port && port <= service.last_port;
    };
    if (!settings.quiet)
        for (const udp_service& service : services)
            if (has(service, destination_port) || (service.by_source && has(service, source_port)))
                return service.print(data, length, udp);
    print(" udp ", udp.big16(4) - header_length);
}

} // namespace

void print_udp(Packet datagram, int length, Packet ip)
{
    if (!datagram.holds(header_length))
        return print("[|udp]");
    if (length < header_length)
        return print(" truncated-udp ", length);
    length -= header_length;
    Packet data = datagram.from(header_length);
    uint16_t source_port = datagram.big16(0), destination_port = datagram.big16(2);

    forced_type forced = settings.packet_type;
    if (forced == forced_type::rpc)
        return print_remote_call(data, length, ip);
    if (forced == forced_type::none && !settings.quiet &&
        print_whole_line(data, length, source_port, destination_port, ip))
        return;

    print(ip_address_name(ip.big32(12)), '.', udp_port_name(source_port), " > ",
          ip_address_name(ip.big32(16)), '.', udp_port_name(destination_port), ':');
    switch (forced) {
    case forced_type::vat:
        return print_vat(data, length, datagram);
    case forced_type::rtp:
        return print_rtp(data, length, datagram);
    case forced_type::wb:
        return print_whiteboard(data, length);
    default:
        print_service(data, length, datagram);
    }
}
