// NCP: the file service of NetWare, and the directory requests that it carries.

#include "ipx.hpp"
#include "output.hpp"
#include "settings.hpp"

#include <array>

namespace {

struct ncp_function {
    uint8_t function, subfunction;
    std::string_view name;
};

constexpr ncp_function ncp_function_table[] = {
#include "ncp_functions.inc"
};
constexpr uint8_t any_subfunction = 0xff;

struct nds_verb {
    uint32_t number;
    std::string_view name;
};

constexpr nds_verb nds_verb_table[] = {
#include "nds_verbs.inc"
};

constexpr size_t MAX_NCP_FUNCTIONS = 150;
constexpr int none = -1;

// For each function, its last row in ncp_function_table. For each row, the previous row of the same
// function, or none.
struct function_index {
    std::array<int, MAX_NCP_FUNCTIONS> last;
    std::array<int, std::size(ncp_function_table)> previous;
};

constexpr function_index ncp_function_index = [] {
    function_index index{};
    index.last.fill(none);
    for (size_t row = 0; row < std::size(ncp_function_table); row++) {
        int& last = index.last[ncp_function_table[row].function];
        index.previous[row] = last;
        last = static_cast<int>(row);
    }
    return index;
}();

std::string_view ncp_function_name(uint8_t function, uint8_t subfunction)
{
    int row = function < MAX_NCP_FUNCTIONS ? ncp_function_index.last[function] : none;
    for (; row != none; row = ncp_function_index.previous[row]) {
        const ncp_function& known = ncp_function_table[row];
        if (known.subfunction == any_subfunction || known.subfunction == subfunction)
            return known.name;
    }
    return formatted("Unknown NCP func %d subfunc %d", function, subfunction);
}

std::string_view nds_verb_name(uint32_t verb)
{
    if (verb < std::size(nds_verb_table))
        return nds_verb_table[verb].name;
    return formatted("Unknown NDS Verb %u", verb);
}

// A directory request is sent in fragments; the first one has the verb.
void print_nds_request(Packet data)
{
    // Signed: the first fragment has the handle -1.
    int32_t handle = data.little32(8), largest = data.little32(12), size = data.little32(16),
            flag = data.little32(20), verb = data.little32(24);
    if (data.cut())
        return print("[|nds]");
    if (settings.verbosity > 0)
        print("FragHandle ", handle, " MaxFragSize ", largest, " MessageSize ", size, " FragFlag ",
              flag);
    if (settings.numeric)
        return print("NDS verb ", verb, ' ');
    print("NDS ", nds_verb_name(verb), ' ');
}

enum class ncp_class { request, reply, neither };

struct ncp_type {
    int number;
    std::string_view name;
    ncp_class kind;
};

constexpr int function_request = 0x2222;
constexpr ncp_type ncp_types[] = {
    {0x1111, "create service connection ", ncp_class::request},
    {function_request, "req ", ncp_class::request},
    {0x3333, "resp ", ncp_class::reply},
    {0x5555, "destroy service connection ", ncp_class::request},
    {0x7777, "burst mode ", ncp_class::neither},
    {0x9999, "request being processed ", ncp_class::reply},
};

void print_known_type(const ncp_type& type, Packet data, int length)
{
    bool is_reply = type.kind == ncp_class::reply;
    print(type.name);
    if (type.kind == ncp_class::request && length < 6)
        return print("truncated-ncp-request ", length);
    if (is_reply && length < 8)
        return print("truncated-ncp-reply ", length);
    if (!data.holds(is_reply || type.number == function_request ? 8 : 6))
        return print("[|ncp]");

    if (settings.verbosity > 0) {
        print("seq=", data.byte(2), " connlow=", data.byte(3), " task=", data.byte(4),
              " connhigh=", data.byte(5), ' ');
        if (is_reply)
            print("code=", data.byte(6), " status=", data.byte(7), ' ');
    }
    // In a reply, `function` is the error code; 0 means success.
    uint8_t function = data.byte(6), subfunction = data.byte(7);
    if (type.number == function_request) {
        if (settings.numeric)
            print("function ", function, " subfunction ", subfunction, ' ');
        else
            print(ncp_function_name(function, subfunction), ' ');
        constexpr int directory_services = 104, fragmented_request = 2;
        if (function == directory_services && subfunction == fragmented_request)
            print_nds_request(data);
    } else if (is_reply) {
        if (function != 0)
            print("failure error=", function, ' ');
        else
            print("success ");
    }
}

} // namespace

void print_ncp(int, Packet data, int length)
{
    print("ipx-ncp-");
    int number = data.little16(0);
    if (data.cut())
        return print("[|ncp]");
    for (const ncp_type& type : ncp_types)
        if (type.number == number)
            return print_known_type(type, data, length);
    print("unknown NCP command ", number);
}
