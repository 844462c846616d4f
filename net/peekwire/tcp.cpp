// TCP segments, with sequence numbers relative to the start of their conversation.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "recent_table.hpp"
#include "settings.hpp"

#include <array>
#include <string>

namespace {

constexpr int smallest_header = 20;
constexpr int fin = 0x01, syn = 0x02, rst = 0x04, push = 0x08, ack = 0x10, urg = 0x20;

struct tcp_end {
    uint16_t port;
    uint32_t address;
    auto operator<=>(const tcp_end&) const = default;
};

struct tcp_ends {
    tcp_end first, second;
    bool operator==(const tcp_ends&) const = default;
};

struct tcp_ends_hash {
    size_t operator()(const tcp_ends& ends) const
    {
        uint64_t addresses = uint64_t{ends.first.address} << 32 | ends.second.address;
        uint64_t ports = uint64_t{ends.first.port} << 16 | ends.second.port;
        uint64_t mixed = (addresses ^ ports << 20) * 0x9e3779b97f4a7c15 + ports;
        return mixed ^ mixed >> 32;
    }
};

// What make_relative() subtracts from the sequence numbers of each end.
struct tcp_conversation {
    uint32_t first, second;
};

recent_table<tcp_ends, tcp_conversation, tcp_ends_hash> tcp_conversation_table;

// Makes the numbers relative to the start of the conversation. The first segment seen, and any with
// SYN, keep their numbers.
void make_relative(tcp_end source, tcp_end destination, bool starts, uint32_t& sequence,
                   uint32_t& acknowledgement)
{
    bool from_first = source <= destination;
    tcp_ends ends = from_first ? tcp_ends{source, destination} : tcp_ends{destination, source};
    auto [bases, added] = tcp_conversation_table.find(ends);
    uint32_t& own_base = from_first ? bases.first : bases.second;
    uint32_t& other_base = from_first ? bases.second : bases.first;
    if (added || starts) {
        own_base = sequence;
        other_base = acknowledgement - 1;
    } else {
        sequence -= own_base;
        acknowledgement -= other_base;
    }
}

// A cache for the texts "source > destination: ".
struct printed_ends {
    tcp_end source, destination;
    std::string text;
};
std::array<printed_ends, 1 << 14> printed;

void print_ends(tcp_end source, tcp_end destination)
{
    printed_ends& place = printed[tcp_ends_hash()({source, destination}) % printed.size()];
    if (place.text.empty() || place.source != source || place.destination != destination) {
        place = {source, destination, {}};
        place.text.append(ip_address_name(source.address)).append(".");
        place.text.append(tcp_port_name(source.port)).append(" > ");
        place.text.append(ip_address_name(destination.address)).append(".");
        place.text.append(tcp_port_name(destination.port)).append(": ");
    }
    print(place.text);
}

enum class option_data { none, byte, half, word, two_words };

struct tcp_option {
    int kind;
    std::string_view name;
    int length; // including kind and length byte
    option_data data;
};

constexpr tcp_option options[] = {
    {2, "mss ", 4, option_data::half},       {3, "wscale ", 3, option_data::byte},
    {4, "sackOK", 2, option_data::none},     {6, "echo ", 6, option_data::word},
    {7, "echoreply ", 6, option_data::word}, {8, "timestamp ", 10, option_data::two_words},
    {11, "cc ", 6, option_data::word},       {12, "ccnew ", 6, option_data::word},
    {13, "ccecho ", 6, option_data::word},
};

void print_data(Packet option, option_data data)
{
    switch (data) {
    case option_data::none:
        return;
    case option_data::byte:
        return print(option.byte(2));
    case option_data::half:
        return print(option.big16(2));
    case option_data::word:
        return print(option.big32(2));
    case option_data::two_words:
        return print(option.big32(2), ' ', option.big32(6));
    }
}

// Prints an option of two bytes or more. Returns false if some bytes are missing.
bool print_option(Packet rest, int kind, int length)
{
    for (const tcp_option& option : options) {
        if (option.kind != kind)
            continue;
        if (!rest.holds(option.length))
            return false;
        print(option.name);
        print_data(rest, option.data);
        if (length != option.length)
            print("[len ", length, ']');
        return true;
    }
    if (!rest.holds(length))
        return false;
    print("opt-", kind, ':');
    for (int offset = 2; offset < length; offset++)
        print(hex(rest.byte(offset), 2));
    return true;
}

void print_options(Packet rest, int length)
{
    bool all_captured = rest.holds(length);
    rest = rest.first(length);
    print(" <");
    for (const char* separator = ""; rest.captured() > 0; separator = ",") {
        print(separator);
        int kind = rest.byte(0);
        if (kind <= 1) {
            print(kind == 0 ? "eol" : "nop");
            rest.skip(1);
            continue;
        }
        int option_length = rest.byte(1);
        if (rest.cut() || !print_option(rest, kind, option_length)) {
            all_captured = false;
            break;
        }
        if (option_length < 2) // invalid length
            break;
        rest.skip(option_length);
    }
    print(all_captured ? ">" : "[|tcp]>");
}

} // namespace

void print_tcp(Packet segment, int length, Packet ip)
{
    if (!segment.holds(smallest_header))
        return print("[|tcp]");
    if (length < smallest_header)
        return print("truncated-tcp ", length);

    tcp_end source{segment.big16(0), ip.big32(12)}, destination{segment.big16(2), ip.big32(16)};
    print_ends(source, destination);

    int header_length = (segment.byte(12) >> 4) * 4;
    int data_length = length - header_length;
    if (settings.quiet)
        return print("tcp ", data_length);

    int flags = segment.byte(13);
    if (flags & (syn | fin | rst | push))
        print(flags & syn ? "S" : "", flags & fin ? "F" : "", flags & rst ? "R" : "",
              flags & push ? "P" : "");
    else
        print('.');

    uint32_t sequence = segment.big32(4), acknowledgement = segment.big32(8);
    if (!settings.absolute_sequence && flags & ack)
        make_relative(source, destination, flags & syn, sequence, acknowledgement);
    if (data_length > 0 || flags & (syn | fin | rst))
        print(' ', sequence, ':', sequence + data_length, '(', data_length, ')');
    if (flags & ack)
        print(" ack ", acknowledgement);
    print(" win ", segment.big16(14));
    if (flags & urg)
        print(" urg ", segment.big16(18));
    if (header_length > smallest_header)
        print_options(segment.from(smallest_header), header_length - smallest_header);
}
