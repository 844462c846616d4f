// Pictures become pixels: scaled, and in the colours that the display has.

#include "canvas.hpp"

#include <algorithm>
#include <cstdio>

// Spreads what a pixel missed of its colour over its neighbours that are still to come.
class error_diffusion {
    std::vector<int> rows[2]; // this row's errors and the next one's, three to a pixel
    int width;
    bool last_row = false;

public:
    explicit error_diffusion(int width) : rows{}, width(width)
    {
        for (auto& row : rows)
            row.assign(size_t(3 * width), 0);
    }

    void begin_row(bool last)
    {
        std::swap(rows[0], rows[1]);
        std::fill(rows[1].begin(), rows[1].end(), 0);
        last_row = last;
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
            if (!last_row) {
                add(1, x - 1, 3);
                add(1, x, 5);
                add(1, x + 1, 1);
            }
        }
    }
};

static unsigned long true_color(int depth, const uint8_t* p)
{
    switch (depth) {
    case 15:
        return unsigned(p[0] >> 3 << 10 | p[1] >> 3 << 5 | p[2] >> 3);
    case 16:
        return unsigned(p[0] >> 3 << 11 | p[1] >> 2 << 5 | p[2] >> 3);
    default:
        return unsigned(p[0] << 16 | p[1] << 8 | p[2]);
    }
}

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

// PIXEL_OF(x, source) gives a pixel its value.
template <class PixelOf>
static void draw_row(const canvas& target, const scaled_rows& source, int y,
                     const PixelOf& pixel_of)
{
    const uint8_t* row = source.row(y);
    int64_t step = source.step(), at = -step;
    const PixoraColor& shape = source.image.shape;
    bool has_shape = shape.r >= 0;
    target.fill_row(y, [&](int x, unsigned long* pixel) {
        at += step;
        const uint8_t* p = row + 3 * (at >> 16);
        if (has_shape && p[0] == shape.r && p[1] == shape.g && p[2] == shape.b)
            return false;
        *pixel = pixel_of(x, p);
        return true;
    });
}

static void draw(const PixoraData* data, const canvas& target, const scaled_rows& source)
{
    bool fast = data->type == render_type::plain_fast || data->type == render_type::dithered_fast;
    auto nearest = [&](int r, int g, int b) {
        return fast ? fast_match(data, r, g, b) : PixoraBestColorMatch(data, r, g, b);
    };
    error_diffusion errors(source.width);
    for (int y = 0; y < source.height; ++y) {
        switch (data->type) {
        case render_type::true_color:
            draw_row(target, source, y,
                     [depth = data->depth](int, const uint8_t* p) { return true_color(depth, p); });
            break;
        case render_type::plain:
        case render_type::plain_fast:
            draw_row(target, source, y,
                     [&](int, const uint8_t* p) { return nearest(p[0], p[1], p[2]).pixel; });
            break;
        default:
            errors.begin_row(y == source.height - 1);
            draw_row(target, source, y, [&](int x, const uint8_t* p) {
                match chosen = nearest(errors.corrected(x, 0, p[0]), errors.corrected(x, 1, p[1]),
                                       errors.corrected(x, 2, p[2]));
                errors.spread(x, chosen);
                return chosen.pixel;
            });
        }
    }
}

static void draw_mask(const canvas& target, const scaled_rows& source)
{
    const PixoraColor& shape = source.image.shape;
    for (int y = 0; y < source.height; ++y) {
        const uint8_t* row = source.row(y);
        for (int x = 0; x < source.width; ++x) {
            const uint8_t* p = row + 3 * (x * source.step() >> 16);
            XPutPixel(target.operator->(), x, y,
                      p[0] != shape.r || p[1] != shape.g || p[2] != shape.b);
        }
    }
}

static int bytes_per_pixel(int depth)
{
    return depth <= 8 ? 1 : depth <= 16 ? 2 : 4;
}

static void renew_pixmap(PixoraData* data, Pixmap* pixmap, int width, int height, int depth)
{
    if (*pixmap)
        XFreePixmap(data->display, *pixmap);
    *pixmap = XCreatePixmap(data->display, data->root, unsigned(width), unsigned(height),
                            unsigned(depth));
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

    renew_pixmap(data, &image->pixmap, width, height, depth);
    canvas pixels(data, width, height, depth, shared);
    if (!pixels) {
        std::fputs("ERROR: Cannot allocate RAM for image data\n", stderr);
        return false;
    }
    draw(data, pixels, source);
    pixels.send(image->pixmap);

    if (image->shape.r >= 0) {
        renew_pixmap(data, &image->mask, width, height, 1);
        canvas mask(data, width, height, 1, false);
        if (!mask) {
            std::fputs("ERROR: Cannot allocate RAM for shape image data\n", stderr);
            return false;
        }
        draw_mask(mask, source);
        mask.send(image->mask);
    }
    return true;
}
