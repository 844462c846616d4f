// UDP datagrams: who sent them, and which printer reads on.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

void print_udp(Packet datagram, int length, Packet ip)
{
    constexpr int header_length = 8;
    if (!datagram.holds(header_length))
        return print("[|udp]");
    if (length < header_length)
        return print(" truncated-udp ", length);
    uint16_t source_port = datagram.big16(0), destination_port = datagram.big16(2);
    print(ip_address_name(ip.big32(12)), '.', udp_port_name(source_port), " > ",
          ip_address_name(ip.big32(16)), '.', udp_port_name(destination_port), ':');
    print(" udp ", datagram.big16(4) - header_length);
}
