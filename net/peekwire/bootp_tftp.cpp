// BOOTP and TFTP, the protocols that start diskless machines.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"

#include <algorithm>

namespace {

constexpr token tftp_opcodes[] = {{1, "RRQ"}, {2, "WRQ"}, {3, "DATA"}, {4, "ACK"}, {5, "ERROR"}};
constexpr token tftp_errors[] = {{0, "EUNDEF"}, {1, "ENOTFOUND"}, {2, "EACCESS"}, {3, "ENOSPACE"},
                                 {4, "EBADOP"}, {5, "EBADID"},    {6, "EEXISTS"}, {7, "ENOUSER"}};

} // namespace

void print_tftp(Packet data, int length)
{
    constexpr std::string_view cut_mark = " [|tftp]";
    print(' ', length);
    int opcode = data.next_big16();
    if (data.cut())
        return print(cut_mark);
    print(' ', token_string(tftp_opcodes, "tftp-#%d", opcode));
    if (opcode == 1 || opcode == 2) {
        print(' ');
        if (print_quoted(data))
            print("[|tftp]");
    } else if (opcode == 3) {
        int block = data.next_big16();
        if (data.cut())
            return print(cut_mark);
        print(" block ", block);
    } else if (opcode == 5) {
        int error = data.next_big16();
        if (data.cut())
            return print(cut_mark);
        print(' ', token_string(tftp_errors, "tftp-err-#%d", error), ' ');
        if (print_quoted(data))
            print("[|tftp]");
    }
}

namespace {

constexpr std::string_view cut_mark = " [|bootp]";
constexpr int client_port = 68, server_port = 67;
constexpr int fixed_length = 236, vendor_length = 64;

// The first letter is the format of the values. i: addresses; l and s: numbers of 32 and 16 bits;
// a: text; b: bytes.
constexpr token bootp_option_names[] = {
    {0, " PAD"}, {1, "iSM"},  {2, "lTZ"},  {3, "iDG"},  {4, "iTS"},  {5, "iIEN"},  {6, "iNS"},
    {7, "iLOG"}, {8, "iCS"},  {9, "iLPR"}, {10, "iIM"}, {11, "iRL"}, {12, "aHN"},  {13, "sBS"},
    {14, "aDP"}, {15, "aDN"}, {16, "iSS"}, {17, "aRP"}, {18, "aEP"}, {255, " END"}};

char type_by_length(int length)
{
    return length % 2 ? 'b' : length % 4 ? 's' : 'l';
}

void print_option_values(char type, Packet value)
{
    int length = value.captured();
    if (type == 'a') {
        print_quoted_n(value, length);
        return;
    }
    int size = type == 'b' ? 1 : type == 's' ? 2 : 4;
    const char* separator = "";
    while (value.holds(size)) {
        print(separator);
        separator = type == 'b' ? "." : ",";
        if (type == 'i')
            print(ip_address_name(value.next_big32()));
        else if (type == 'l')
            print(value.next_big32());
        else if (type == 's')
            print(value.next_big16());
        else
            print(value.next_byte());
    }
    if (value.captured() > 0)
        print("[len ", length, ']');
}

void print_rfc1048_list(Packet area)
{
    constexpr int pad = 0, end = 255;
    print(" vend-rfc1048");
    while (area.captured() > 0) {
        int tag = area.next_byte();
        if (tag == pad)
            continue;
        if (tag == end)
            return;
        std::string_view name = token_string(bootp_option_names, "?T%d", tag);
        print(' ', name.substr(1), ':');
        char type = name[0];
        Packet value = area.take(area.next_byte());
        if (area.cut())
            return print(cut_mark);
        print_option_values(type == '?' ? type_by_length(value.captured()) : type, value);
    }
}

void print_cmu_list(Packet area)
{
    constexpr std::string_view servers[] = {"NS1", "NS2", "IEN1", "IEN2", "TS1", "TS2"};
    auto item = [&](std::string_view name, int offset) {
        if (uint32_t address = area.big32(offset))
            print(' ', name, ':', ip_address_name(address));
    };
    print(" vend-cmu");
    uint32_t flags = area.big32(4);
    if (flags > 1)
        print(" F:0x", hex(flags));
    item("DG", 12);
    item(flags & 1 ? "SM" : "SM*", 8);
    for (size_t index = 0; index < std::size(servers); index++)
        item(servers[index], 16 + 4 * index);
}

void print_vendor_area(Packet area)
{
    constexpr uint32_t rfc1048_cookie = 0x63825363, cmu_cookie = 0x434d5500;
    uint32_t cookie = area.big32(0);
    if (cookie == rfc1048_cookie)
        print_rfc1048_list(area.from(4));
    else if (cookie == cmu_cookie)
        print_cmu_list(area);
    else if (cookie != 0)
        print("vend-#0x", hex(cookie));
}

struct message_field {
    int offset, size;
    std::string_view name;
};

// Prints a text, unless it is empty. If its end was not captured, prints a mark and returns false.
bool print_text_field(Packet data, const message_field& field)
{
    Packet text = data.from(field.offset);
    if (text.captured() == 0) {
        print(cut_mark);
        return false;
    }
    if (text.byte(0) == 0)
        return true;
    print(field.name);
    if (!print_quoted(text.first(field.size)) || text.holds(field.size))
        return true;
    print("[|bootp]");
    return false;
}

// Prints the first numbers and addresses. Returns false if they are cut off.
bool print_numbers(Packet data, int operation)
{
    int hardware = data.byte(1), hardware_length = data.byte(2), hops = data.byte(3);
    constexpr int ethernet = 1, ethernet_length = 6;
    if (data.cut())
        return false;
    if (hardware != ethernet)
        print(" htype-#", hardware);
    if (hardware != ethernet || hardware_length != ethernet_length)
        print(" hlen:", hardware_length);
    if (hops != 0)
        print(" hops:", hops);
    if (uint32_t transaction = data.big32(4))
        print(" xid:0x", hex(transaction));
    if (int seconds = data.big16(8))
        print(" secs:", seconds);
    for (const message_field& field : {message_field{12, 4, " C:"}, message_field{16, 4, " Y:"},
                                       message_field{20, 4, " S:"}, message_field{24, 4, " G:"}})
        if (uint32_t address = data.big32(field.offset))
            print(field.name, ip_address_name(address));
    if (data.cut())
        return false;
    if (hardware != ethernet || hardware_length != ethernet_length)
        return true;

    uint64_t client = data.big48(28);
    if (data.cut())
        return false;
    uint64_t shown = operation == 1   ? link_header.source
                     : operation == 2 ? link_header.destination
                                      : frame_addresses::none;
    if (client != shown)
        print(" ether ", ether_address_name(client));
    return true;
}

} // namespace

void print_bootp(Packet data, int length, int source_port, int destination_port)
{
    int operation = data.byte(0);
    if (data.cut())
        return print(cut_mark);
    if (operation == 1) {
        if (source_port != client_port || destination_port != server_port)
            print(" (request)");
    } else if (operation == 2) {
        if (source_port != server_port || destination_port != client_port)
            print(" (reply)");
    } else {
        print(" bootp-#", operation);
    }
    if (!print_numbers(data, operation))
        return print(cut_mark);
    for (const message_field& field :
         {message_field{44, 64, " sname "}, message_field{108, 128, " file "}})
        if (!print_text_field(data, field))
            return;
    if (!data.holds(fixed_length + vendor_length))
        return print(cut_mark);
    print_vendor_area(data.from(fixed_length).first(std::max(length - fixed_length, 0)));
}
