#include "visible_text.hpp"

#include <algorithm>

// The length of the UTF-8 letter at the start of text; 0 for control characters and invalid bytes.
static std::size_t letter_length(std::string_view text)
{
    const unsigned char first = text[0];
    const std::size_t length = first < 0x80   ? 1
                               : first < 0xc2 ? 0
                               : first < 0xe0 ? 2
                               : first < 0xf0 ? 3
                               : first < 0xf5 ? 4
                                              : 0;
    if (length == 1)
        return first >= ' ' && first != 0x7f;
    if (length == 0 || length > text.size() ||
        !std::all_of(text.begin() + 1, text.begin() + length,
                     [](unsigned char byte) { return (byte & 0xc0) == 0x80; }))
        return 0;
    const bool is_control = first == 0xc2 && static_cast<unsigned char>(text[1]) < 0xa0;
    return is_control ? 0 : length;
}

std::string visible(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        const std::size_t length = letter_length(text);
        result.append(text, 0, length);
        text.remove_prefix(length);
        if (length > 0)
            continue;
        const unsigned char byte = text[0], low = byte & 0x7f;
        const bool is_control = low < ' ' || low == 0x7f;
        result.append(byte & 0x80 ? "M-" : "").append(is_control ? "^" : "");
        result += static_cast<char>(is_control ? low ^ 0x40 : low);
        text.remove_prefix(1);
    }
    return result;
}
