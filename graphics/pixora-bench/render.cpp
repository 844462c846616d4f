// Draws pictures: scales them, and uses the colours that the display has.

#include "canvas.hpp"

#include <algorithm>
#include <cstdio>

// Spreads the colour error of a pixel over its neighbours that are not drawn yet.
class error_diffusion {
    std::vector<int> rows[2]; // errors of this row and the next one, three per pixel
    int width;

public:
    explicit error_diffusion(int width) : rows{}, width(width)
    {
        for (auto& row : rows)
            row.assign(size_t(3 * width), 0);
    }

    void begin_row()
    {
        std::swap(rows[0], rows[1]);
        std::fill(rows[1].begin(), rows[1].end(), 0);
    }

    int corrected(int x, int component, int value) const
    {
        return std::clamp(value + rows[0][size_t(3 * x + component)], 0, 255);
    }

    void spread(int x, const match& chosen)
    {
        const int errors[] = {chosen.r_error, chosen.g_error, chosen.b_error};
        for (int i = 0; i < 3; ++i) {
            auto add = [&](int row, int at, int weight) {
                if (at >= 0 && at < width)
                    rows[row][size_t(3 * at + i)] += (errors[i] * weight) >> 4;
            };
            add(0, x + 1, 7);
            add(1, x - 1, 3);
            add(1, x, 5);
            add(1, x + 1, 1);
        }
    }
};

namespace {

struct scaled_rows {
    const PixoraImage& image;
    int width, height;

    const uint8_t* row(int y) const
    {
        int64_t step = (int64_t(image.rgb_height) << 16) / height;
        return image.rgb.data() + (y * step >> 16) * image.rgb_width * 3;
    }
    int64_t step() const { return (int64_t(image.rgb_width) << 16) / width; }
};

} // namespace

// The opaque pixels of a picture as bits, the lowest bit first. Each row starts with a new byte.
struct shape_mask {
    int row_bytes;
    std::vector<char> bits;

    shape_mask(int width, int height)
        : row_bytes((width + 7) / 8), bits(size_t(row_bytes) * size_t(height))
    {
    }
    char* row(int y) { return bits.data() + size_t(y) * size_t(row_bytes); }
};

// pixel_of(x, rgb) returns the pixel value for a colour. Dithering also needs the column x.
// mask is null if the picture has no transparent colour.
template <class PixelOf>
static void draw_row(const canvas& target, const scaled_rows& source, int y, shape_mask* mask,
                     const PixelOf& pixel_of)
{
    const uint8_t* row = source.row(y);
    const int64_t step = source.step();
    if (!mask) {
        target.fill_row(y, [&](int x) { return pixel_of(x, row + 3 * (x * step >> 16)); });
        return;
    }
    const PixoraColor shape = source.image.shape;
    char* bits = mask->row(y);
    target.fill_row(y, [&](int x) -> unsigned long {
        const uint8_t* p = row + 3 * (x * step >> 16);
        if (p[0] == shape.r && p[1] == shape.g && p[2] == shape.b)
            return 0;
        bits[x >> 3] |= char(1 << (x & 7));
        return pixel_of(x, p);
    });
}

static void draw(const PixoraData* data, const canvas& target, const scaled_rows& source,
                 shape_mask* mask)
{
    bool fast = data->type == render_type::plain_fast || data->type == render_type::dithered_fast;
    auto nearest = [&](int r, int g, int b) {
        return fast ? fast_match(data, r, g, b) : PixoraBestColorMatch(data, r, g, b);
    };
    error_diffusion errors(source.width);
    for (int y = 0; y < source.height; ++y) {
        switch (data->type) {
        case render_type::true_color:
            draw_row(target, source, y, mask, [&colors = data->component](int, const uint8_t* p) {
                return colors[0][p[0]] | colors[1][p[1]] | colors[2][p[2]];
            });
            break;
        case render_type::plain:
        case render_type::plain_fast:
            draw_row(target, source, y, mask,
                     [&](int, const uint8_t* p) { return nearest(p[0], p[1], p[2]).pixel; });
            break;
        default:
            errors.begin_row();
            draw_row(target, source, y, mask, [&](int x, const uint8_t* p) {
                match chosen = nearest(errors.corrected(x, 0, p[0]), errors.corrected(x, 1, p[1]),
                                       errors.corrected(x, 2, p[2]));
                errors.spread(x, chosen);
                return chosen.pixel;
            });
        }
    }
}

static int bytes_per_pixel(int depth)
{
    return depth <= 8 ? 1 : depth <= 16 ? 2 : 4;
}

static void renew(PixoraData* data, Pixmap& pixmap, Pixmap next)
{
    if (pixmap)
        XFreePixmap(data->display, pixmap);
    pixmap = next;
}

bool PixoraRender(PixoraData* data, PixoraImage* image, int width, int height)
{
    if (width <= 0 || height <= 0)
        return false;
    int depth = DefaultDepth(data->display, data->screen);
    bool shared = data->shared_memory &&
                  int64_t(width) * height * bytes_per_pixel(data->depth) <= data->shm_max_size;
    scaled_rows source{*image, width, height};
    image->width = width;
    image->height = height;

    renew(data, image->pixmap,
          XCreatePixmap(data->display, data->root, unsigned(width), unsigned(height),
                        unsigned(depth)));
    canvas pixels(data, width, height, depth, shared);
    if (!pixels) {
        std::fputs("ERROR: Cannot allocate RAM for image data\n", stderr);
        return false;
    }
    if (image->shape.r >= 0) {
        shape_mask mask(width, height);
        draw(data, pixels, source, &mask);
        renew(data, image->mask,
              XCreateBitmapFromData(data->display, data->root, mask.bits.data(), unsigned(width),
                                    unsigned(height)));
    } else {
        draw(data, pixels, source, nullptr);
    }
    pixels.send(image->pixmap);
    return true;
}
