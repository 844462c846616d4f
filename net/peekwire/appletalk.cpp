// AppleTalk: datagrams with their transactions and names, and address resolution.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

#include <bit>

namespace {

constexpr std::string_view cut_mark = "[|atalk]";

constexpr token datagram_types[] = {{1, "rtmp"}, {5, "rtmpReq"}, {4, "echo"},
                                    {22, "IP"},  {23, "ARP"},    {75, "KLAP"}};
constexpr token socket_names[] = {{1, "rtmp"}, {2, "nis"}, {4, "echo"}, {6, "zip"}};

struct atalk_socket {
    uint16_t network;
    uint8_t node;
    uint8_t socket;
};

void print_socket(const atalk_socket& end)
{
    print(atalk_address_name(end.network, end.node), '.');
    if (settings.numeric)
        print(end.socket);
    else
        print(token_string(socket_names, "%d", end.socket));
}

void print_bitmap(uint8_t bitmap)
{
    bool is_run = (bitmap & (bitmap + 1)) == 0;
    print('<');
    if (is_run) {
        print('0');
        if (bitmap > 1)
            print('-', std::bit_width(bitmap) - 1);
    } else {
        const char* separator = "";
        for (int bit = 0; bit < 8; bit++)
            if (bitmap >> bit & 1) {
                print(separator, bit);
                separator = ",";
            }
    }
    print('>');
}

// Prints the names of the set bits in brackets, separated by commas; nothing if none is set.
// `before` ends with the opening bracket.
void print_flags(std::string_view before, std::span<const token> names, int flags)
{
    std::string_view separator = before;
    for (const token& row : names)
        if (flags & row.value) {
            print(separator, row.text);
            separator = ",";
        }
    if (separator != before)
        print(']');
}

void print_atp(Packet data, int length)
{
    constexpr int header_length = 8, exactly_once = 0x20, end_of_message = 0x10, send_status = 0x08;
    constexpr token request_flags[] = {{end_of_message, "EOM"}, {send_status, "STS"}};
    constexpr token response_flags[] = {{exactly_once, "XO"}, {send_status, "STS"}};
    constexpr token release_flags[] = {
        {exactly_once, "XO"}, {end_of_message, "EOM"}, {send_status, "STS"}};
    if (!data.holds(header_length))
        return print(cut_mark);
    int control = data.byte(0), transaction = data.big16(2), data_length = length - header_length;
    uint8_t bitmap = data.byte(1);
    auto print_data_length = [=] {
        if (data_length != 0)
            print(" [len=", data_length, ']');
    };
    switch (control & 0xc0) {
    case 0x40:
        print(" atp-req", control & exactly_once ? "*" : "", ' ', transaction);
        print_bitmap(bitmap);
        print_data_length();
        print_flags(" [", request_flags, control);
        break;
    case 0x80:
        print(" atp-resp", control & end_of_message ? '*' : ' ', transaction, ':', bitmap, " (",
              data_length, ')');
        print_flags(" [", response_flags, control);
        break;
    case 0xc0:
        print(" atp-rel  ", transaction);
        print_bitmap(bitmap);
        print_data_length();
        print_flags("[", release_flags, control);
        break;
    default:
        print(" atp-0x", hex(control), "  ", transaction, " (", data_length, ')');
    }
    if (uint32_t user_bytes = data.big32(4))
        print(" 0x", hex(user_bytes));
}

struct nbp_tuple {
    atalk_socket address{};
    uint8_t enumerator = 0;
};

// Reads the address, and prints the name: "object:type@zone". Returns false if the tuple is
// damaged or cut off.
bool print_tuple_name(Packet& data, nbp_tuple& tuple)
{
    tuple.address = {data.next_big16(), data.next_byte(), data.next_byte()};
    tuple.enumerator = data.next_byte();
    if (data.cut()) {
        print(cut_mark);
        return false;
    }
    print(' ');
    constexpr int longest = 32;
    for (char separator : {'"', ':', '@'}) {
        print(separator);
        int length = data.next_byte();
        if (length > longest) {
            print("[len=", length, ']');
            return false;
        }
        print_visible(data.first(length));
        data.skip(length);
        if (data.cut()) {
            print(cut_mark);
            return false;
        }
    }
    print('"');
    return true;
}

void print_nbp(Packet data, int length, const atalk_socket& sender)
{
    constexpr int shortest = 10;
    if (length < shortest)
        return print(" truncated-nbp ", length);
    data = data.first(length);
    int control = data.next_byte(), id = data.next_byte();
    if (data.cut())
        return print(cut_mark);
    int function = control >> 4, count = control & 0x0f;
    constexpr int broadcast_request = 1, lookup = 2, reply = 3;
    auto differs = [&](const atalk_socket& address) {
        return address.network != sender.network || address.node != sender.node;
    };

    nbp_tuple tuple;
    if (function == broadcast_request || function == lookup) {
        print(function == lookup ? " nbp-lkup " : " nbp-brRq ", id, ':');
        if (!print_tuple_name(data, tuple))
            return;
        if (count != 1)
            print(" [ntup=", count, ']');
        if (tuple.enumerator != 0)
            print(" [enum=", tuple.enumerator, ']');
        if (differs(tuple.address) || tuple.address.socket != sender.socket)
            print(" [addr=", atalk_address_name(tuple.address.network, tuple.address.node), '.',
                  tuple.address.socket, ']');
    } else if (function == reply) {
        print(" nbp-reply ", id, ':');
        for (; count > 0 && print_tuple_name(data, tuple); count--) {
            if (tuple.enumerator != 1)
                print('(', tuple.enumerator, ')');
            if (tuple.address.socket != sender.socket)
                print(' ', tuple.address.socket);
            if (differs(tuple.address))
                print(" [addr=", atalk_address_name(tuple.address.network, tuple.address.node),
                      ']');
        }
    } else {
        print(" nbp-0x", hex(control), "  ", id, " (", length - 2, ')');
    }
}

void print_ddp_payload(Packet data, int length, int type, const atalk_socket& sender)
{
    constexpr int names = 2, transactions = 3;
    if (type == names)
        print_nbp(data, length, sender);
    else if (type == transactions)
        print_atp(data, length);
    else
        print(" at-", token_string(datagram_types, "#%d", type), ' ', length);
}

} // namespace

void print_atalk(Packet frame, int length)
{
    constexpr int link_header_length = 3, short_length = 8, long_length = 16;
    uint8_t destination_node = frame.byte(0), source_node = frame.byte(1);
    int link_type = frame.byte(2);
    if (frame.cut())
        return print(cut_mark);

    bool is_long = link_type == 2;
    if (link_type != 1 && !is_long)
        return print(source_node, " > ", destination_node, " at-lap#", link_type, ' ',
                     length - link_header_length);
    int header_length = is_long ? long_length : short_length;
    if (length < header_length || !frame.holds(header_length))
        return print(is_long ? " [|ddp " : " [|sddp ", length - link_header_length, ']');

    atalk_socket source{0, source_node, frame.byte(6)};
    atalk_socket destination{0, destination_node, frame.byte(5)};
    if (is_long) {
        source = {frame.big16(9), frame.byte(12), frame.byte(14)};
        destination = {frame.big16(7), frame.byte(11), frame.byte(13)};
    }
    print_socket(source);
    print(" > ");
    print_socket(destination);
    print(':');
    print_ddp_payload(frame.from(header_length), length - header_length,
                      frame.byte(header_length - 1), source);
}

void print_aarp(Packet packet, int length)
{
    constexpr int whole = 28;
    print("aarp ");
    if (!packet.holds(whole))
        return print("[|aarp]");
    int hardware = packet.big16(0), protocol = packet.big16(2), operation = packet.big16(6);
    int hardware_length = packet.byte(4), protocol_length = packet.byte(5);
    std::string_view sender = atalk_address_name(packet.big16(15), packet.byte(17));
    std::string_view target = atalk_address_name(packet.big16(25), packet.byte(27));
    if (hardware == 1 && protocol == 0x809b && hardware_length == 6 && protocol_length == 4) {
        if (operation == 1)
            return print("who-has ", target, " tell ", sender);
        if (operation == 2)
            return print("reply ", target, " is-at ", ether_address_name(packet.big48(18)));
        if (operation == 3)
            return print("probe ", target, " tell ", sender);
    }
    print("len ", length, " op ", operation, " htype ", hardware, " ptype ", protocol ? "0x" : "",
          hex(protocol), " halen ", hardware_length, " palen ", protocol_length);
}
