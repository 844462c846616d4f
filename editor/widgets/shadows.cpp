#include "widgets/shadows.hpp"

#include "x11/x_color.hpp"

#include <algorithm>
#include <utility>

// ---- Shades

static bool allocate(Widget widget, XColor* color)
{
    color->flags = DoRed | DoGreen | DoBlue;
    return x_alloc_closest_color(XtDisplay(widget), widget->core.colormap, color);
}

static XColor color_of_pixel(Widget widget, Pixel pixel)
{
    XColor color{};
    color.pixel = pixel;
    x_query_color(XtDisplay(widget), widget->core.colormap, &color);
    return color;
}

template <class Function> static void change_parts(XColor* color, Function function)
{
    for (unsigned short* part : {&color->red, &color->green, &color->blue})
        *part = (unsigned short)std::min(65535.0, double(function(*part)));
}

Pixel scaled_pixel(Widget widget, Pixel background, double factor, Pixel fallback)
{
    XColor color = color_of_pixel(widget, background);
    change_parts(&color, [=](int part) { return part * factor; });
    return allocate(widget, &color) ? color.pixel : fallback;
}

// Scale BACKGROUND by FACTOR. If that gives the same pixel, as for black, add STEP instead.
static bool shade(Widget widget, const XColor& background, double factor, int limit, int step,
                  XColor* result)
{
    *result = background;
    change_parts(result, [=](int part) { return part * factor; });
    if (!allocate(widget, result))
        return false;
    if (result->pixel != background.pixel)
        return true;
    x_free_colors(XtDisplay(widget), widget->core.colormap, &result->pixel, 1);
    change_parts(result, [=](int part) { return part > limit ? 65535 : part + step; });
    return allocate(widget, result);
}

int brightness(const XColor& color)
{
    return color.red / 3 + color.green / 3 + color.blue / 3;
}

shadow_pixels shadows_of(Widget widget, Pixel foreground, Pixel background, shadow_pixels wanted)
{
    if (wanted.top == unset_pixel)
        wanted.top = background;
    if (wanted.bottom == unset_pixel)
        wanted.bottom = foreground;
    auto is_own = [=](Pixel pixel) { return pixel == background || pixel == foreground; };
    XColor own = color_of_pixel(widget, background), light{}, dark{};
    bool lightened = is_own(wanted.top) && shade(widget, own, 1.2, 32767, 32768, &light);
    bool darkened = is_own(wanted.bottom) && shade(widget, own, 0.6, 49151, 16384, &dark);
    if (lightened)
        wanted.top = light.pixel;
    if (darkened)
        wanted.bottom = dark.pixel;
    if (!lightened || !darkened)
        return wanted;
    if (brightness(light) < brightness(dark))
        std::swap(wanted.top, wanted.bottom);
    else if (wanted.top == wanted.bottom && wanted.top == foreground)
        wanted.top = background;
    else if (wanted.top == wanted.bottom)
        wanted.bottom = foreground;
    return wanted;
}

Pixmap make_gray_stipple(Widget widget)
{
    const char bits[] = {1, 2};
    return XCreateBitmapFromData(XtDisplay(widget), RootWindowOfScreen(XtScreen(widget)), bits, 2,
                                 2);
}

unsigned long fill_with_pattern(Display* display, Pixmap pattern, XGCValues* values)
{
    Window root;
    int x, y;
    unsigned width, height, border, depth;
    if (pattern == None ||
        !XGetGeometry(display, pattern, &root, &x, &y, &width, &height, &border, &depth))
        return 0;
    bool is_bitmap = depth == 1;
    (is_bitmap ? values->stipple : values->tile) = pattern;
    values->fill_style = is_bitmap ? FillOpaqueStippled : FillTiled;
    return GCFillStyle | (is_bitmap ? GCStipple : GCTile);
}

// ---- Frames

void draw_shadow_frame(Display* display, Window window, shadow_gcs gcs, const pixel_area& area,
                       int thickness)
{
    int t = std::min({thickness, area.width / 2, area.height / 2});
    if (t <= 0)
        return;
    auto point = [](int x, int y) { return XPoint{short(x), short(y)}; };
    int left = area.x, top = area.y, right = left + area.width, bottom = top + area.height;
    XPoint upper[] = {
        point(left, top),         point(right, top),           point(right - t, top + t),
        point(left + t, top + t), point(left + t, bottom - t), point(left, bottom)};
    XPoint lower[] = {point(right, bottom),        point(left, bottom),
                      point(left + t, bottom - t), point(right - t, bottom - t),
                      point(right - t, top + t),   point(right, top)};
    XFillPolygon(display, window, gcs.top, upper, 6, Nonconvex, CoordModeOrigin);
    XFillPolygon(display, window, gcs.bottom, lower, 6, Nonconvex, CoordModeOrigin);
}
