// Numbers that stay in range.
#pragma once

#include <algorithm>
#include <climits>

// The whole part of VALUE; 0 for what is no number.
inline int truncated(double value)
{
    return value != value ? 0 : int(std::clamp(value, -double(INT_MAX), double(INT_MAX)));
}

// The pixel of a value on an axis that begins at MIN; -1: it is outside. Rounding may have left the
// value of a pixel just below that pixel.
inline int pixel_at(double value, double min, double range, int size)
{
    const double place = (value - min) / range * size + 1e-3;
    return place >= 0 && place < size ? int(place) : -1;
}

// Settings are doubled and halved by keys. Nothing becomes one when it is doubled.
inline int doubled(int value)
{
    return value > INT_MAX / 2 ? value : std::max(1, value * 2);
}
