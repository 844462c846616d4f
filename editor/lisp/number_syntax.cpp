#include "lisp/number_syntax.hpp"

#include <charconv>
#include <cmath>
#include <cstring>
#include <string_view>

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
    auto [stop, error] = std::from_chars(text, end, value);
    if (error != std::errc::result_out_of_range)
        return value;
    // Too large or too small for a double: the sign of the exponent shows which.
    std::string_view rest(text, size_t(stop - text));
    double limit = rest.find("e-") != rest.npos || rest.find("E-") != rest.npos ? 0 : HUGE_VAL;
    return *text == '-' ? -limit : limit;
}
