// Keeps numbers in range.
#pragma once

#include <algorithm>
#include <climits>

// The integer part of value, but at least -INT_MAX and at most INT_MAX; 0 for NaN.
inline int truncated(double value)
{
    return value != value ? 0 : int(std::clamp(value, -double(INT_MAX), double(INT_MAX)));
}

// The pixel of a value on an axis that starts at min; -1 if it is outside. Adds a small part of a
// pixel, because rounding can put values just below their pixel.
inline int pixel_at(double value, double min, double range, int size)
{
    const double place = (value - min) / range * size + 1e-3;
    return place >= 0 && place < size ? int(place) : -1;
}

inline int doubled(int value)
{
    return value > INT_MAX / 2 ? value : std::max(1, value * 2);
}
