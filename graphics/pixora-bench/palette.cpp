// The palette for displays with few colours.

#include "pixora.hpp"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

constexpr int largest_palette = 256;

static void _PaletteAlloc(PixoraData* data, const std::vector<PixoraColor>& colors)
{
    data->palette.clear();
    for (const PixoraColor& color : colors) {
        XColor granted = {};
        granted.red = static_cast<unsigned short>(color.r * 257);
        granted.green = static_cast<unsigned short>(color.g * 257);
        granted.blue = static_cast<unsigned short>(color.b * 257);
        granted.flags = DoRed | DoGreen | DoBlue;
        if (XAllocColor(data->display, data->root_colormap, &granted))
            data->palette.push_back(
                {granted.red >> 8, granted.green >> 8, granted.blue >> 8, granted.pixel});
    }
}

match PixoraBestColorMatch(const PixoraData* data, int r, int g, int b)
{
    match best = {};
    int smallest = 1 << 20;
    for (const palette_entry& entry : data->palette) {
        int distance = std::abs(r - entry.r) + std::abs(g - entry.g) + std::abs(b - entry.b);
        if (distance < smallest) {
            smallest = distance;
            best = {entry.pixel, r - entry.r, g - entry.g, b - entry.b};
        }
    }
    return best;
}

static int eight_bits(int five_bits)
{
    return five_bits << 3 | five_bits >> 2;
}

bool PixoraLoadColors(PixoraData* data, const char* path)
{
    FILE* file = std::fopen(path, "r");
    if (!file) {
        std::fprintf(stderr, "PixOra ERROR: Cannot find palette file %s\n", path);
        return false;
    }
    std::vector<PixoraColor> colors;
    char line[256];
    while (colors.size() < largest_palette && std::fgets(line, sizeof line, file)) {
        unsigned r, g, b;
        if (line[0] == '0' && std::sscanf(line, "%x %x %x", &r, &g, &b) == 3)
            colors.push_back(
                {int(std::min(r, 255U)), int(std::min(g, 255U)), int(std::min(b, 255U))});
    }
    std::fclose(file);
    _PaletteAlloc(data, colors);
    for (int r = 0; r < 32; ++r)
        for (int g = 0; g < 32; ++g)
            for (int b = 0; b < 32; ++b)
                data->fast[size_t(r << 10 | g << 5 | b)] =
                    PixoraBestColorMatch(data, eight_bits(r), eight_bits(g), eight_bits(b));
    return true;
}

void PixoraFreeColors(PixoraData* data)
{
    for (palette_entry& entry : data->palette)
        XFreeColors(data->display, data->root_colormap, &entry.pixel, 1, 0);
    data->palette.clear();
}
