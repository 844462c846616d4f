// Converts between the value of a scrollbar and the place of its slider.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

constexpr int shortest_slider = 8; // pixels, enough to grab with the mouse

struct scrollbar_numbers {
    int minimum, maximum, slider_size, value;

    double range() const { return double(maximum) - minimum; }
};

// The lengths, in pixels, of the slider and of the trough before and after it.
struct slider_place {
    int above, slider, below;
    bool operator==(const slider_place&) const = default;
};

// Convert a part of the range to pixels of TROUGH, rounded to the nearest.
inline int scrollbar_pixels(const scrollbar_numbers& n, int trough, double part)
{
    return n.range() > 0 ? int((trough * part + std::floor(n.range() / 2)) / n.range()) : 0;
}

inline slider_place place_of_slider(const scrollbar_numbers& n, int trough)
{
    if (trough < shortest_slider || n.range() <= 0)
        return {0, trough, 0};
    double offset = double(n.value) - n.minimum;
    int slider = scrollbar_pixels(n, trough, n.slider_size);
    int above = scrollbar_pixels(n, trough, offset);
    if (slider < shortest_slider) {
        above -= int(offset * (shortest_slider - slider) / n.range() + 0.5);
        slider = shortest_slider;
    }
    above = std::clamp(above, 0, trough - slider);
    return {above, slider, trough - above - slider};
}

// Return the value for a slider with ABOVE pixels of the trough before it.
inline int value_of_place(const scrollbar_numbers& n, int trough, int above)
{
    int slider = scrollbar_pixels(n, trough, n.slider_size), half = trough / 2;
    double place = above;
    if (slider < shortest_slider) // it is drawn longer, so it has less room to move
        place = std::floor(double((shortest_slider - slider) * above + half) / trough + above);
    double value = std::floor((n.range() * place + half) / trough) + n.minimum;
    return int(std::clamp(value, double(std::numeric_limits<int>::min()),
                          double(std::numeric_limits<int>::max())));
}

// Bring the numbers into range. If VALUE leaves too little room for the slider, shorten the slider.
inline void normalize(scrollbar_numbers* n, int* page_increment, int* increment)
{
    int range = int(std::clamp(n->range(), 0.0, double(std::numeric_limits<int>::max())));
    for (int* number : {&n->slider_size, page_increment, increment})
        *number = std::min(*number, range);
    n->value = std::max(std::min(n->value, n->maximum), n->minimum);
    n->slider_size = int(std::min(int64_t(n->slider_size), int64_t(n->maximum) - n->value));
}
