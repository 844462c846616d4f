// DECnet: routing headers, the routers' control messages, and NSP, the transport above them.
// Numbers are little-endian.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

namespace {

constexpr std::string_view cut_mark = "[|decnet]";

constexpr token decnet_reasons[] = {
    {0, "object rejected connect"},
    {1, "insufficient resources"},
    {2, "unrecognized node name"},
    {3, "node is shutting down"},
    {4, "unrecognized object"},
    {5, "invalid object name format"},
    {6, "object too busy"},
    {7, "protocol error discovered"},
    {8, "third party abort"},
    {9, "user abort"},
    {10, "invalid node name format"},
    {11, "local node shutting down"},
    {32, "insufficient local resources"},
    {33, "insufficient remote user resources"},
    {34, "invalid access control information"},
    {36, "bad ACCOUNT information"},
    {38, "no response from object"},
    {39, "node unreachable"},
    {41, "no link terminate"},
    {42, "disconnect complete"},
    {43, "bad image data in connect"},
    {54, "cryptographic service mismatch"},
};

void print_node_type(int info, std::span<const token> flags)
{
    constexpr std::string_view types[] = {"reserved-ntype? ", "l2rout ", "l1rout ", "endnode "};
    print(types[info & 3]);
    for (const token& row : flags)
        if (info & row.value)
            print(row.text);
}

constexpr token init_flags[] = {{0x04, "verif "}, {0x08, "blo "}};
constexpr token hello_flags[] = {{0x04, "verif "}, {0x20, "nomcast "}, {0x40, "blo "}};

// The printers of control messages get the bytes after the first one, which contains the type.

void print_init(Packet body)
{
    int source = body.little16(0), info = body.byte(2), block_size = body.little16(3);
    int version = body.byte(5), eco = body.byte(6), user_eco = body.byte(7),
        hello = body.little16(8);
    if (body.cut())
        return print(cut_mark);
    print_node_type(info, init_flags);
    print("src ", decnet_address_name(source), "blksize ", block_size, " vers ", version, " eco ",
          eco, " ueco ", user_eco, " hello ", hello);
}

// Byte 2 is the length of the value. Only the value's first byte is printed.
void print_test_value(Packet body, std::string_view name)
{
    int source = body.little16(0), value = body.byte(3);
    if (body.cut())
        return print(cut_mark);
    print("src ", decnet_address_name(source), name, octal(value));
}

// Prints the costs of routes to ranges of nodes or areas. A checksum ends the list.
void print_routes(Packet body, std::string_view kind)
{
    constexpr int segment_length = 6, largest_count = 1024;
    int source = body.little16(0);
    Packet segments = body.from(3);
    if (segments.cut())
        return print(cut_mark);
    print("src ", decnet_address_name(source), ' ');
    while (segments.captured() > segment_length) {
        int count = segments.next_little16(), start = segments.next_little16(),
            info = segments.next_little16();
        if (count > largest_count)
            return;
        print('{', kind, ' ', start, '-', start + count, " cost ", info & 0x1ff, " hops ",
              info >> 10 & 0x1f, "} ");
    }
}

// Prints the common start of both hello messages. Returns false if it is cut off.
bool print_hello_start(Packet body)
{
    int version = body.byte(0), eco = body.byte(1), user_eco = body.byte(2);
    int source = body.little16(7), info = body.byte(9), block_size = body.little16(10);
    if (body.cut()) {
        print(cut_mark);
        return false;
    }
    print_node_type(info, hello_flags);
    print("vers ", version, " eco ", eco, " ueco ", user_eco, " src ", decnet_address_name(source),
          " blksize ", block_size);
    return true;
}

void print_router_hello(Packet body)
{
    if (!print_hello_start(body))
        return;
    int priority = body.byte(12), hello = body.little16(14);
    if (body.cut())
        return print(cut_mark);
    print(" pri ", priority, " hello ", hello);
}

void print_endnode_hello(Packet body)
{
    if (!print_hello_start(body))
        return;
    int router = body.little16(25), hello = body.little16(27), data = body.byte(31);
    if (body.cut())
        return print(cut_mark);
    print(" rtr ", decnet_address_name(router), " hello ", hello, " data ", octal(data));
}

struct control_message {
    int type;
    std::string_view name;
    void (*print)(Packet body);
};

constexpr control_message control_messages[] = {
    {1, "init ", print_init},
    {3, "verification ", [](Packet body) { print_test_value(body, " fcnval "); }},
    {5, "test ", [](Packet body) { print_test_value(body, " data "); }},
    {7, "lev-1-routing ", [](Packet body) { print_routes(body, "ids"); }},
    {9, "lev-2-routing ", [](Packet body) { print_routes(body, "areas"); }},
    {11, "router-hello ", print_router_hello},
    {13, "endnode-hello ", print_endnode_hello},
};

void print_decnet_control(Packet message)
{
    int type = message.byte(0) & 0x0f;
    for (const control_message& row : control_messages)
        if (row.type == type) {
            print(row.name);
            return row.print(message.from(1));
        }
    print("unknown control message");
    print_hex_ascii(message);
}

// Prints the next word if its top bits mark it as an acknowledgement number.
void print_acknowledgement(Packet& words, int present, std::string_view refused,
                           std::string_view accepted)
{
    Packet ahead = words;
    int word = ahead.next_little16();
    if ((word & present) != present)
        return;
    constexpr int refusal = 0x1000, number = 0x0fff;
    print(word & refusal ? refused : accepted, word & number, ' ');
    words = ahead;
}

void print_acknowledgements(Packet& words, bool for_data)
{
    print_acknowledgement(words, 0x8000, "nak ", "ack ");
    if (for_data)
        print_acknowledgement(words, 0xa000, "onak ", "oack ");
    else
        print_acknowledgement(words, 0xa000, "nakdat ", "ackdat ");
}

void print_link_service(Packet rest)
{
    int flags = rest.next_byte(), count = rest.next_byte();
    if (rest.cut())
        return print(cut_mark);
    int interpretation = flags >> 2 & 3, change = flags & 3;
    if (interpretation == 0) {
        print("dat seg count ", count, ' ');
        if (change == 1)
            print("donotsend-data ");
        else if (change == 2)
            print("send-data ");
        else if (change == 3)
            print("reserved-fcmod? ", hex(flags));
    } else if (interpretation == 1) {
        print("intr req count ", count, ' ');
    } else {
        print("reserved-fcval-int? ", hex(flags));
    }
}

struct nsp_link {
    int source, destination;
};

void print_link(std::string_view name, const nsp_link& link)
{
    print(name, link.source, '>', link.destination, ' ');
}

void print_reserved(std::string_view what, int flags, const nsp_link& link)
{
    print("reserved-", what, "? ", hex(flags), ' ', link.source, " > ", link.destination);
}

void print_data_message(int flags, const nsp_link& link, Packet rest)
{
    int subtype = flags >> 4 & 7;
    bool is_data = subtype % 2 == 0, is_link_service = subtype == 1;
    if (is_data)
        print_link("data ", link);
    else if (is_link_service)
        print_link("link-service ", link);
    else if (subtype == 3)
        print("intr ");
    else
        return print_reserved("subtype", flags, link);
    print_acknowledgements(rest, is_data);
    int segment = rest.next_little16();
    if (rest.cut())
        return print(cut_mark);
    print("seg ", segment & 0x0fff, ' ');
    if (is_link_service)
        print_link_service(rest);
}

void print_acknowledgement_message(int flags, const nsp_link& link, Packet rest)
{
    int subtype = flags >> 4 & 7;
    if (subtype == 2)
        return print("conn-ack ", link.destination);
    if (subtype > 2)
        return print_reserved("acktype", flags, link);
    print_link(subtype == 0 ? "data-ack " : "ils-ack ", link);
    print_acknowledgements(rest, subtype == 0);
}

void print_options_length(Packet rest)
{
    if (int length = rest.byte(0))
        print("optlen ", length, ' ');
}

void print_connection_data(Packet& rest)
{
    constexpr std::string_view services[] = {"", "seg ", "msg ", "crypt "};
    constexpr std::string_view versions[] = {"ver 3.2 ", "ver 3.1 ", "ver 4.0 ", "ver 4.1 "};
    int service = rest.next_byte(), info = rest.next_byte(), segment_size = rest.next_little16();
    if (rest.cut())
        return print(cut_mark);
    print(services[service >> 2 & 3], versions[info & 3], "segsize ", segment_size, ' ');
}

void print_control_message(int flags, const nsp_link& link, Packet rest)
{
    int subtype = flags >> 4 & 7;
    switch (subtype) {
    case 1:
    case 6:
        print_link(subtype == 1 ? "conn-initiate " : "retrans-conn-initiate ", link);
        return print_connection_data(rest);
    case 2:
        print_link("conn-confirm ", link);
        print_connection_data(rest);
        return print_options_length(rest);
    case 3:
    case 4: {
        print_link(subtype == 3 ? "disconn-initiate " : "disconn-confirm ", link);
        int reason = rest.next_little16();
        if (rest.cut())
            return print(cut_mark);
        print(token_string(decnet_reasons, "reason-%d", reason), ' ');
        if (subtype == 3)
            print_options_length(rest);
        return;
    }
    default:
        print_reserved("ctltype", flags, link);
    }
}

void print_nsp(Packet message)
{
    int flags = message.next_byte(), destination = message.next_little16();
    nsp_link link{message.next_little16(), destination};
    if (message.cut())
        return print(cut_mark);
    switch (flags >> 2 & 3) {
    case 0:
        return print_data_message(flags, link, message);
    case 1:
        return print_acknowledgement_message(flags, link, message);
    case 2:
        return print_control_message(flags, link, message);
    default:
        print_reserved("type", flags, link);
    }
}

void print_routed(Packet header, int flags, int packet_length)
{
    constexpr int short_header = 2, long_header = 6;
    constexpr token flag_names[] = {{0x08, "RQR "}, {0x10, "RTS "}, {0x20, "IE "}};
    int format = flags & 7, source, destination, hops;
    Packet data;
    if (format == short_header) {
        destination = header.little16(1);
        source = header.little16(3);
        hops = (header.byte(5) & 0x3f) + 1;
        data = header.from(6);
    } else if (format == long_header) {
        destination = header.little16(7);
        source = header.little16(15);
        hops = header.byte(18);
        data = header.from(21);
    } else {
        print("unknown message flags under mask");
        return print_hex_ascii(header);
    }
    if (header.cut())
        return print(cut_mark);
    print(decnet_address_name(source), " > ", decnet_address_name(destination), ' ', packet_length,
          ' ');
    if (settings.verbosity > 0) {
        for (const token& row : flag_names)
            if (flags & row.value)
                print(row.text);
        print(hops, " hops ");
    }
    print_nsp(data);
}

} // namespace

void print_decnet(Packet packet, int length)
{
    constexpr int shortest = 6, padding = 0x80, future_version = 0x40, control = 0x01;
    if (length < shortest || !packet.holds(3))
        return print(cut_mark);
    packet = packet.first(length);
    int packet_length = packet.next_little16();
    int flags = packet.byte(0);
    if (flags & padding) {
        int pad = flags & ~padding;
        if (settings.verbosity > 0)
            print("[pad:", pad, "] ");
        packet.skip(pad);
        flags = packet.byte(0);
        if (packet.cut())
            return print(cut_mark);
    }
    if (flags & future_version) {
        print("future-version-decnet");
        print_hex_ascii(packet);
    } else if (flags & control) {
        print_decnet_control(packet);
    } else {
        print_routed(packet, flags, packet_length);
    }
}
