// Network conferences: the shared whiteboard, and the headers of audio and video streams.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

#include <algorithm>

namespace {

constexpr std::string_view cut_mark = "[|wb]";

constexpr std::string_view draw_operations[] = {"dop-0!", "dop-1!", "RECT", "LINE", "ML",  "DEL",
                                                "XFORM",  "ELL",    "CHAR", "STR",  "NOP", "PSCODE",
                                                "PSCOMP", "REF",    "SKIP", "HOLE"};
constexpr int skip_operation = 14, hole_operation = 15;

// Prints the operations with the numbers `first` to `last`. Each has a header of 8 bytes, with its
// length and type. SKIP and HOLE stand for several operations, whose count follows the header.
void print_draw_operations(Packet data, uint32_t first, uint32_t last)
{
    constexpr int header_length = 8;
    print(" <");
    for (uint64_t number = first; number <= last; number++) {
        int length = data.big16(4), type = data.byte(7);
        if (data.cut()) {
            print(cut_mark);
            break;
        }
        if (type < static_cast<int>(std::size(draw_operations)))
            print(' ', draw_operations[type]);
        else
            print(" dop-", type, '!');
        if (type == skip_operation || type == hole_operation) {
            uint32_t skipped = data.big32(header_length);
            if (data.cut()) {
                print(cut_mark);
                break;
            }
            print(skipped);
            if (skipped == 0 || skipped > last - number + 1) {
                print("[|]");
                break;
            }
            number += skipped - 1;
        }
        data.skip((length + header_length + 3) / 4 * 4);
    }
    print(" >");
}

// A page: the number of its owner's session, the owner's address, the page number.
struct board_page {
    uint32_t id, address, number;
};

board_page next_page(Packet& body)
{
    uint32_t id = body.next_big32(), address = body.next_big32();
    return {id, address, body.next_big32()};
}

void print_page(const board_page& page)
{
    print(page.id, '/', ip_address_name(page.address), ':', page.number);
}

// Prints `count` pages, each an address and a number. Returns false if some were not captured.
bool print_page_list(Packet& body, uint32_t count)
{
    char separator = '<';
    for (; count > 0; count--) {
        uint32_t address = body.next_big32(), number = body.next_big32();
        if (body.cut())
            return false;
        print(separator, ip_address_name(address), ':', number);
        separator = ',';
    }
    print(separator == '<' ? "<>" : ">");
    return true;
}

void print_drawing(Packet body, int)
{
    uint32_t source = body.next_big32(), id = body.next_big32(), first = body.next_big32(),
             last = body.next_big32();
    if (body.cut())
        return print(cut_mark);
    print(" wb-dop: ", ip_address_name(source), ':', id, '<', first, ':', last, '>');
    print_draw_operations(body, first, last);
}

// The message has the current page, the highest page, the length of a list of pages, the list, and
// a name.
void print_identity(Packet body, int length)
{
    board_page current = next_page(body), highest = next_page(body);
    uint32_t count = body.next_big32();
    constexpr int fixed = 28, in_list = 8;
    if (length < fixed || (!body.cut() && count > static_cast<uint32_t>(length - fixed) / in_list))
        return print(" truncated-wb-id!");
    size_t name_length = length - fixed - size_t{count} * in_list;
    Packet name = body.from(size_t{count} * in_list);
    if (body.cut() || !name.holds(name_length))
        return print(cut_mark);
    print(" wb-id: ");
    print_page(current);
    print(" (max ");
    print_page(highest);
    print(") ");
    name = name.first(name_length);
    if (name.text().find('\0') == std::string_view::npos)
        print("(unterm!) ");
    print_quoted(name);
    print_page_list(body, count);
}

// Prints a request for lost operations, or the reply with these operations.
void print_repair(Packet body, int length, bool is_reply)
{
    constexpr int fixed = 20;
    if (length < fixed)
        return print(is_reply ? " truncated-wb-rrep!" : " truncated-wb-rreq!");
    uint32_t owner = body.next_big32(), address = body.next_big32(), number = body.next_big32(),
             first = body.next_big32(), last = body.next_big32();
    if (body.cut())
        return print(cut_mark);
    print(is_reply ? " wb-rrep: for " : " wb-rreq: please repair ", ip_address_name(owner), ' ',
          ip_address_name(address), ':', number, '<', first, ':', last, '>');
    if (is_reply)
        print_draw_operations(body, first, last);
}

void print_page_request(Packet body, int length)
{
    constexpr int fixed = 16;
    if (length < fixed)
        return print(" truncated-wb-preq!");
    if (!body.holds(fixed))
        return print(cut_mark);
    print(" wb-preq: need ");
    print_page(next_page(body));
}

// Each reply in the message has a page, the length of a list of pages, and the list.
void print_page_reply(Packet body, int length)
{
    if (length < 4)
        return print(" truncated-wb-prep!");
    uint32_t replies = body.next_big32();
    if (body.cut())
        return print(cut_mark);
    print(" wb-prep:");
    for (; replies > 0; replies--) {
        board_page page = next_page(body);
        uint32_t count = body.next_big32();
        if (body.cut())
            return print(cut_mark);
        print(' ');
        print_page(page);
        if (!print_page_list(body, count))
            return print(cut_mark);
    }
}

struct whiteboard_type {
    int number;
    void (*print)(Packet body, int length);
};

constexpr whiteboard_type whiteboard_types[] = {
    {0, print_drawing},
    {1, print_identity},
    {2, [](Packet body, int length) { print_repair(body, length, false); }},
    {3, [](Packet body, int length) { print_repair(body, length, true); }},
    {4, [](Packet, int) { print(" wb-kill"); }},
    {5, print_page_request},
    {7, print_page_reply},
};

} // namespace

void print_whiteboard(Packet data, int length)
{
    constexpr int header_length = 12;
    if (length < header_length)
        return print(" truncated-wb!");
    if (!data.holds(header_length))
        return print(cut_mark);
    int type = data.byte(10), flag = data.byte(11);
    if (flag != 0)
        print('*');
    for (const whiteboard_type& row : whiteboard_types)
        if (row.number == type)
            return row.print(data.from(header_length), length - header_length);
    print(" wb-", type, '!');
}

void print_vat(Packet data, int, Packet udp)
{
    constexpr int udp_header_length = 8, header_length = 8;
    int udp_length = udp.big16(4) - udp_header_length;
    int first = data.big16(0);
    if (data.cut())
        return print(" udp/vat [|vat]");
    if (first & 0xf060)
        return print(" udp/vt ", udp_length, ' ', first & 0x3ff, " / ", first >> 10);
    uint32_t flags = data.big32(0), time = data.big32(4);
    if (data.cut())
        return print(" udp/vat [|vat]");
    print(" udp/vat ", udp_length - header_length, " c", flags & 0xffff, ' ', time,
          flags & 0x800000 ? "*" : "");
    if (int format = flags >> 16 & 0x1f)
        print(" f", format);
    if (int site = flags >> 24 & 0x3f)
        print(" s", site);
}

void print_rtp(Packet data, int length, Packet udp)
{
    constexpr int udp_header_length = 8, header_length = 8, word_length = 4;
    constexpr uint32_t has_options = 0x800000, synchronisation = 0x400000, last_option = 0x80000000;
    uint32_t flags = data.next_big32(), time = data.next_big32();
    if (data.cut())
        return print(" udp/rtp [|rtp]");
    int content = flags >> 16 & 0x3f;
    print(" udp/rtp ", udp.big16(4) - udp_header_length - header_length, " c", content, ' ',
          flags & has_options ? "+" : "", flags & synchronisation ? "*" : "", ' ', flags & 0xffff);
    constexpr int own_header = 31;
    if (content == own_header) {
        data = data.first(std::max(length - header_length, 0));
        for (uint32_t option = 0; flags & has_options && !(option & last_option);) {
            option = data.big32(0);
            int words = option >> 16 & 0xff;
            if (words < 1 || !data.holds(words * word_length))
                return print(" !opt");
            data.skip(words * word_length);
        }
        int type = data.big16(0);
        if (data.cut())
            return print(" [|rtp]");
        print(" 0x", hex(type, 4));
    }
    if (settings.verbosity > 0)
        print(' ', time);
}
