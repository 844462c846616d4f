// Lines of files, made of texts and numbers.
#pragma once

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>

inline std::string as_text(const std::string& text)
{
    return text;
}

inline std::string as_text(int number)
{
    return std::to_string(number);
}

// Six decimals, or as many as it takes to read the same number again.
inline std::string as_text(double number)
{
    char text[700];
    int decimals = 6;
    do
        std::snprintf(text, sizeof text, "%.*f", decimals, number);
    while (std::isfinite(number) && std::strtod(text, nullptr) != number && ++decimals < 350);
    return text;
}

template <class... Parts> std::string joined(const Parts&... parts)
{
    return (as_text(parts) + ...);
}
