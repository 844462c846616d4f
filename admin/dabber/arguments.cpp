#include "arguments.hpp"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace {

constexpr std::string_view hex_digits = "0123456789abcdefABCDEF";
constexpr std::string_view name_starts = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_";

bool parse_hex(std::string_view digits, std::uint32_t& value)
{
    if (digits.empty() || digits.find_first_not_of(hex_digits) != digits.npos)
        return false;
    const unsigned long long number = std::strtoull(std::string(digits).c_str(), nullptr, 16);
    value = number;
    return number == value;
}

// NAME or NAME+OFFSET
bool parse_symbol_arg(std::string_view argument, patch_request& request)
{
    if (argument.empty() || name_starts.find(argument[0]) == argument.npos)
        return false;
    size_t end = 1;
    while (end < argument.size() && (name_starts.find(argument[end]) != argument.npos ||
                                     (argument[end] >= '0' && argument[end] <= '9')))
        ++end;
    request.location = argument.substr(0, end);
    return end == argument.size() ||
           (argument[end] == '+' && parse_hex(argument.substr(end + 1), request.offset));
}

bool parse_address_arg(std::string_view argument, patch_request& request)
{
    std::uint32_t address;
    if (!argument.starts_with("0x") || !parse_hex(argument.substr(2), address))
        return false;
    request.location = argument;
    request.address = address;
    request.located = true;
    return true;
}

// Adds a hexadecimal word of word_size bytes to words, or returns false. If word_size is 0, accepts
// 1, 2 or 4 bytes, and sets it.
bool parse_hex_word(const char* argument, size_t& word_size, std::vector<std::string>& words)
{
    if (argument == nullptr)
        return false;
    std::string word = argument;
    const size_t size = word.size() / 2;
    if (word.size() % 2 != 0 || (size != 1 && size != 2 && size != 4) ||
        (word_size != 0 && size != word_size))
        return false;
    for (char& digit : word) {
        if (digit != '.' && hex_digits.find(digit) == hex_digits.npos)
            return false;
        if (digit >= 'A' && digit <= 'F')
            digit += 'a' - 'A';
    }
    word_size = size;
    words.push_back(word);
    return true;
}

bool is_equals_arg(const char* argument)
{
    return argument != nullptr && std::strcmp(argument, "=") == 0;
}

[[noreturn]] void bad_argument(const char* argument, const char* what)
{
    std::fprintf(stderr, "dabber: %s: %s\n", argument != nullptr ? argument : "end of arguments",
                 what);
    usage();
}

} // namespace

std::vector<patch_request> parse_patch_requests(const char* const* arguments)
{
    std::vector<patch_request> requests;
    while (*arguments != nullptr) {
        patch_request& request = requests.emplace_back();
        if (!parse_symbol_arg(*arguments, request) && !parse_address_arg(*arguments, request))
            bad_argument(*arguments, "Bad sym[+hexoffset]");
        ++arguments;
        if (!parse_hex_word(*arguments, request.word_size, request.old_words))
            bad_argument(*arguments, "Bad oldhex");
        do
            ++arguments;
        while (parse_hex_word(*arguments, request.word_size, request.old_words));
        if (!is_equals_arg(*arguments))
            continue;
        ++arguments;
        for (; request.new_words.size() < request.old_words.size(); ++arguments)
            if (!parse_hex_word(*arguments, request.word_size, request.new_words))
                bad_argument(*arguments, "Bad newhex");
    }
    if (requests.empty())
        usage();
    return requests;
}

void usage()
{
    std::fputs("usage: dabber [-=n] binfile sym[+hexoffset] oldhex [ = newhex ] [ sym2... ]\n\n"
               "       oldhex and newhex may be in bytes (e.g. b0 b1 b2 00),\n"
               "       in shorts (e.g. b1b0 00b2) or in longs (e.g. 00b2b1b0),\n"
               "       with . for a wildcard digit (e.g. in embedded addresses).\n"
               "       No = newhex patches are made unless all the oldhex matches;\n"
               "       -= just pretends to patch, for initial testing of dabber scripts.\n"
               "       -n patches kmem not binfile; 0x for sym+ patches at hexoffset,\n"
               "       otherwise binfile is COFF or ELF object, archive or executable.\n"
               "       Exit 0 for success (oldhex matched, newhex patched); 1 newhex\n"
               "       match; 2 mismatch; 3 symbol error; 4 file error; 5 bad usage.\n",
               stderr);
    std::exit(5);
}
