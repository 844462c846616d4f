// IPX datagrams, and the protocols on their well-known sockets.

#include "ipx.hpp"

#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

#include <algorithm>

namespace {

constexpr std::string_view cut_mark = " [|ipx]";

// `address` starts with a network (4 bytes) and a node (6 bytes).
std::string_view ipx_address_text(Packet address)
{
    return formatted("%x.%02x:%02x:%02x:%02x:%02x:%02x", address.big32(0), address.byte(4),
                     address.byte(5), address.byte(6), address.byte(7), address.byte(8),
                     address.byte(9));
}

std::string_view sap_server_type_name(uint16_t type)
{
    for (const server_type& row : sap_server_type_table)
        if (row.type == type)
            return row.name;
    return formatted("unknown server type 0x%x", type);
}

// A name of at most 48 bytes, padded with zeros.
void print_server_name(Packet name)
{
    constexpr size_t longest = 48;
    print(" '");
    print_visible(name.first(std::min(name.text().find('\0'), longest)));
    print('\'');
}

void print_ipx_sap(int, Packet data, int length)
{
    constexpr int entry_length = 64, most_entries = 8;
    if (length < 2)
        return print(" truncated-sap ", length);
    data = data.first(length);
    int operation = data.next_big16();
    if (data.cut())
        return print(cut_mark);
    bool nearest = operation > 2;
    if (operation == 1 || operation == 3) {
        print(nearest ? "ipx-sap-nearest-req" : "ipx-sap-req");
        if (length == 2)
            return;
        uint16_t type = data.next_big16();
        if (data.cut())
            return print(cut_mark);
        print(' ', hex(type));
        print_server_name(data);
    } else if (operation == 2 || operation == 4) {
        print(nearest ? "ipx-sap-nearest-resp" : "ipx-sap-resp");
        for (int entries = 0; entries < most_entries && data.captured() > 0; entries++) {
            Packet entry = data.take(entry_length);
            if (entry.cut())
                return print(cut_mark);
            uint16_t type = entry.big16(0);
            print(' ', settings.verbosity > 0 ? sap_server_type_name(type) : formatted("%x", type));
            print_server_name(entry.from(2));
            print(" addr ", ipx_address_text(entry.from(50)), '.', hex(entry.big16(60)));
        }
    } else {
        print("ipx-sap-?", hex(operation));
    }
}

void print_ipx_rip(int, Packet data, int length)
{
    constexpr int request = 1, response = 2, entry_length = 8, most_entries = 50;
    if (length < 2)
        return print(" truncated-ipx ", length);
    data = data.first(length);
    int operation = data.next_big16();
    if (data.cut())
        return print(cut_mark);
    if (operation != request && operation != response)
        return print("ipx-rip-?", hex(operation));
    print(operation == request ? "ipx-rip-req" : "ipx-rip-resp");
    int entries = operation == request ? 1 : most_entries;
    for (; entries > 0 && data.captured() > 0; entries--) {
        Packet entry = data.take(entry_length);
        if (entry.cut())
            return print(cut_mark);
        print(' ', hex(entry.big32(0)), '/', entry.big16(4), '.', entry.big16(6));
    }
}

void print_ipx_netbios(int, Packet, int length)
{
    print(" ipx-netbios ", length);
}

void print_ipx_diags(int direction, Packet, int length)
{
    print(" ipx-diags-", direction == 0 ? "request " : "reply ", length);
}

void print_ipx_serialization(int direction, Packet data, int length)
{
    constexpr int request_length = 6;
    print(" ipx-serialization ", length, ": ");
    int shown = direction == 0 ? request_length : std::max(length, 0);
    for (uint8_t byte : data.first(shown).text())
        print(number_form{byte, 16, 2, ' '}, ' ');
    if (!data.holds(shown))
        print(cut_mark);
}

struct ipx_socket {
    int number;
    bool by_source; // this row is also for packets from this socket
    // `direction` is 0 for a packet to this socket, 1 for a packet from it.
    void (*print)(int direction, Packet data, int length);
};

constexpr ipx_socket ipx_sockets[] = {
    {0x451, true, print_ncp},       {0x452, false, print_ipx_sap},
    {0x453, false, print_ipx_rip},  {0x455, true, print_ipx_netbios},
    {0x456, true, print_ipx_diags}, {0x457, true, print_ipx_serialization},
};

} // namespace

void print_ipx(Packet header, int length)
{
    constexpr int header_length = 30;
    if (length < header_length)
        return print(" truncated-ipx ", length);
    if (!header.holds(header_length))
        return print(cut_mark);
    int source_socket = header.big16(28), destination_socket = header.big16(16);
    print(ipx_address_text(header.from(18)), '.', hex(source_socket), " > ");
    print(ipx_address_text(header.from(6)), '.', hex(destination_socket), ':');

    Packet data = header.from(header_length);
    int data_length = header.big16(2) - header_length;
    for (const ipx_socket& socket : ipx_sockets)
        if (socket.number == destination_socket)
            return socket.print(0, data, data_length);
    for (const ipx_socket& socket : ipx_sockets)
        if (socket.by_source && socket.number == source_socket)
            return socket.print(1, data, data_length);
    print(" ipx-#0x", hex(destination_socket), " len=", data_length);
}
