// The picture on the startup screen: the editor's name, made of tiles.

#include "x11/x_image.hpp"

#include <array>

constexpr int logo_width = 266, logo_height = 61, bytes_per_row = (logo_width + 7) / 8;

constexpr const char* mosaic[] = {
    "##### ##### ##### ##### ##### #    ", //
    "  #   #     #     #     #     #    ", //
    "  #   #     #     #     #     #    ", //
    "  #   ####  ##### ##### ####  #    ", //
    "  #   #         #     # #     #    ", //
    "  #   #         #     # #     #    ", //
    "  #   ##### ##### ##### ##### #####", //
};
constexpr int tile = 6, distance = 7; // pixels
constexpr int left = (logo_width - 35 * distance) / 2, top = (logo_height - 7 * distance) / 2;

static constexpr std::array<unsigned char, logo_height * bytes_per_row> lay_tiles()
{
    std::array<unsigned char, logo_height * bytes_per_row> bits{};
    for (int row = 0; row < 7; ++row)
        for (int column = 0; column < 35; ++column) {
            if (mosaic[row][column] != '#')
                continue;
            for (int y = top + row * distance; y < top + row * distance + tile; ++y)
                for (int x = left + column * distance; x < left + column * distance + tile; ++x)
                    bits[size_t(y * bytes_per_row + x / 8)] |= (unsigned char)(1 << x % 8);
        }
    return bits;
}

static constexpr auto logo_bits = lay_tiles();
const x_built_in_bitmap x_logo{logo_width, logo_height, logo_bits.data(), logo_bits.size()};
