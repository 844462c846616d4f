#include "lisp/number_syntax.hpp"

#include <charconv>
#include <cstdlib>
#include <cstring>

static const char* skip_digits(const char* text)
{
    return text + std::strspn(text, "0123456789");
}

bool text_is_float_syntax(const char* text)
{
    text += *text == '+' || *text == '-';
    const char* at = skip_digits(text);
    bool leading = at > text, point = *at == '.', trailing = false, exponent = false;
    if (point) {
        const char* fraction = at + 1;
        at = skip_digits(fraction);
        trailing = at > fraction;
    }
    if (*at == 'e' || *at == 'E') {
        const char* digits = at + 1;
        digits += *digits == '+' || *digits == '-';
        const char* end = skip_digits(digits);
        exponent = end > digits;
        if (!exponent)
            return false;
        at = end;
    }
    bool ended = *at == 0 || std::strchr(" \t\n\f\r", *at);
    return ended && (point ? trailing : leading && exponent);
}

double text_to_double(const char* text)
{
    double value = 0;
    text += *text == '+';
    const char* end = text + std::strlen(text);
    if (std::from_chars(text, end, value).ec == std::errc::result_out_of_range)
        return std::strtod(text, nullptr); // 0 or infinity
    return value;
}
