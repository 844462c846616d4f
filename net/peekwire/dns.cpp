// The domain name service: prints one question, or one answer, of each message.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"

namespace {

constexpr size_t header_length = 12;
constexpr std::string_view cut_mark = "[|domain]";

constexpr std::string_view opcodes[] = {
    "",     " inv_q",   " stat",    " op3",      " op4",     " op5",      " op6",      " op7",
    " op8", " updataA", " updateD", " updateDA", " updateM", " updateMA", " zoneInit", " zoneRef"};
constexpr std::string_view response_codes[] = {
    "",       " FormErr", " ServFail", " NXDomain", " NotImp", " Refused", " Resp6",  " Resp7",
    " Resp8", " Resp9",   " Resp10",   " Resp11",   " Resp12", " Resp13",  " Resp14", " NoChange"};

enum record_type { a = 1, ns = 2, cname = 5, ptr = 12, mx = 15 };
constexpr token record_types[] = {
    {a, "A"},        {ns, "NS"},    {3, "MD"},      {4, "MF"},      {cname, "CNAME"}, {6, "SOA"},
    {7, "MB"},       {8, "MG"},     {9, "MR"},      {10, "NULL"},   {11, "WKS"},      {ptr, "PTR"},
    {13, "HINFO"},   {14, "MINFO"}, {mx, "MX"},     {100, "UINFO"}, {101, "UID"},     {102, "GID"},
    {103, "UNSPEC"}, {252, "AXFR"}, {253, "MAILB"}, {254, "MAILA"}, {255, "ANY"}};

bool is_pointer(uint8_t length)
{
    return (length & 0xc0) == 0xc0;
}

void print_domain_name(Packet message, size_t offset)
{
    constexpr size_t longest = 255;
    size_t part = offset; // pointers must lead to before this part, so they can't form a loop
    size_t printed = 0;
    print(' ');
    for (;;) {
        uint8_t length = message.byte(offset);
        if (is_pointer(length)) {
            offset = message.big16(offset) & 0x3fff;
            if (message.cut() || offset >= part)
                return print(cut_mark);
            part = offset;
            continue;
        }
        if (message.cut() || length & 0xc0 || printed > longest)
            return print(cut_mark);
        if (length == 0)
            break;
        Packet label = message.from(offset + 1);
        print_visible(label.first(length));
        if (!label.holds(length))
            return print(cut_mark);
        print('.');
        printed += length + 1;
        offset += length + 1;
    }
    if (printed == 0)
        print('.');
}

// Returns the offset after a name. If the name is cut off, this offset is outside the capture.
size_t skip_domain_name(Packet message, size_t offset)
{
    while (uint8_t length = message.byte(offset)) {
        if (is_pointer(length))
            return offset + 2;
        offset += length + 1;
    }
    return offset + 1;
}

void print_class(int record_class)
{
    constexpr int internet = 1, any = 255;
    if (record_class == any)
        print("(c_any)");
    else if (record_class != internet)
        print("(Class ", record_class, ')');
}

void print_question(Packet message)
{
    size_t end = skip_domain_name(message, header_length);
    int type = message.big16(end), question_class = message.big16(end + 2);
    if (message.cut())
        return print(' ', cut_mark);
    print(' ', token_string(record_types, "Type%d", type));
    print_class(question_class);
    print('?');
    print_domain_name(message, header_length);
}

void print_first_answer(Packet message, int questions)
{
    size_t offset = header_length;
    for (; questions > 0 && message.holds(offset); questions--)
        offset = skip_domain_name(message, offset) + 4;
    offset = skip_domain_name(message, offset);
    int type = message.big16(offset), answer_class = message.big16(offset + 2);
    size_t data = offset + 10;
    if (!message.holds(data))
        return print(' ', cut_mark);

    print_class(answer_class);
    print(' ', token_string(record_types, "Type%d", type));
    if (type == a) {
        uint32_t address = message.big32(data);
        if (message.cut())
            return print(' ', cut_mark);
        print(' ', ip_address_name(address));
    } else if (type == ns || type == cname || type == ptr) {
        print_domain_name(message, data);
    } else if (type == mx) {
        int preference = message.big16(data);
        if (message.cut())
            return print(' ', cut_mark);
        print_domain_name(message, data + 2);
        print(' ', preference);
    }
}

void count_unless(int expected, int count, std::string_view name)
{
    if (count != expected)
        print(" [", count, name, ']');
}

void print_query(Packet message, int flags, int questions, int answers)
{
    constexpr int recursion_desired = 0x0100, usual_bits = 0xf800 | recursion_desired;
    constexpr int inverse = 1;
    int opcode = flags >> 11 & 0x0f;
    print(opcodes[opcode], flags & recursion_desired ? "+" : "");
    if (flags & ~usual_bits)
        print(" [b2&3=0x", hex(flags), ']');
    if (opcode == inverse) {
        count_unless(0, questions, "q");
        count_unless(1, answers, "a");
    } else {
        count_unless(0, answers, "a");
        count_unless(1, questions, "q");
    }
    count_unless(0, message.big16(8), "n");
    count_unless(0, message.big16(10), "au");
    if (questions > 0)
        print_question(message);
}

void print_response(Packet message, int flags, int questions, int answers)
{
    constexpr int authoritative = 0x0400, truncated = 0x0200, recursion_available = 0x0080;
    print(opcodes[flags >> 11 & 0x0f], response_codes[flags & 0x0f],
          flags & authoritative ? "*" : "", flags & recursion_available ? "" : "-",
          flags & truncated ? "|" : "");
    count_unless(1, questions, "q");
    print(' ', answers, '/', message.big16(8), '/', message.big16(10));
    if (answers > 0)
        print_first_answer(message, questions);
}

} // namespace

void print_domain(Packet data, int length)
{
    if (!data.holds(header_length))
        return print(' ', cut_mark);
    constexpr int response = 0x8000;
    int flags = data.big16(2);
    print(' ', data.big16(0));
    (flags & response ? print_response : print_query)(data, flags, data.big16(4), data.big16(6));
    print(" (", length, ')');
}
