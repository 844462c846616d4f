// Joins texts and numbers into one text.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

inline std::string as_text(const std::string& text)
{
    return text;
}

inline std::string as_text(int number)
{
    return std::to_string(number);
}

// Six decimals.
inline std::string as_text(double number)
{
    return std::to_string(number);
}

// Six decimals, or more to distinguish numbers that differ by `pixel`.
inline std::string as_text(double number, double pixel)
{
    char text[700];
    const double needed = pixel > 0 ? std::ceil(1 - std::log10(pixel)) : 0;
    std::snprintf(text, sizeof text, "%.*f", int(std::clamp(needed, 6., 20.)), number);
    return text;
}

template <class... Parts> std::string joined(const Parts&... parts)
{
    return (as_text(parts) + ...);
}
