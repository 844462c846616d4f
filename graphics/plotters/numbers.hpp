// Numbers that stay in range.
#pragma once

#include <algorithm>
#include <climits>

// The whole part of VALUE; 0 for what is no number.
inline int truncated(double value)
{
    return value != value ? 0 : int(std::clamp(value, -double(INT_MAX), double(INT_MAX)));
}

// Settings are doubled and halved by keys. Nothing becomes one when it is doubled.
inline int doubled(int value)
{
    return value > INT_MAX / 2 ? value : std::max(1, value * 2);
}
