// Draws on X displays: images, horizontal lines, dividers between windows, and the bevels of
// modelines and toolbars.

#include "x11/x_output.hpp"

#include "display/redisplay.hpp"

#include "widgets/shadows.hpp"
#include "x11/x_color.hpp"
#include "x11/x_gc_cache.hpp"

#include <algorithm>
#include <cstdlib>

static GC gc_with_pixels(const frame* f, unsigned long foreground, unsigned long background)
{
    XGCValues values = blank_gc_values();
    values.foreground = foreground;
    values.background = background;
    return gc_cache_lookup(x_data(device_of(f))->gcs, values,
                           GCForeground | GCBackground | GCGraphicsExposures);
}

// ---- Images

void x_draw_image(frame* f, const image_instance* image, const x_image_part& part,
                  unsigned long foreground, unsigned long background)
{
    if (part.width <= 0 || part.height <= 0)
        return;
    XGCValues values = blank_gc_values();
    values.foreground = foreground;
    values.background = background;
    unsigned long mask = GCForeground | GCBackground | GCGraphicsExposures;
    const x_image_data* data = x_data(image);
    if (data->mask) {
        values.clip_mask = data->mask;
        values.clip_x_origin = part.x - part.source_x;
        values.clip_y_origin = part.y - part.source_y;
        mask |= GCClipMask | GCClipXOrigin | GCClipYOrigin;
    }
    Display* display = x_display(f);
    GC gc = gc_cache_lookup(x_data(device_of(f))->gcs, values, mask);
    unsigned width = unsigned(part.width), height = unsigned(part.height);
    if (image->pixmap.depth == 0)
        XCopyPlane(display, data->pixmap, x_text_window(f), gc, part.source_x, part.source_y, width,
                   height, part.x, part.y, 1);
    else
        XCopyArea(display, data->pixmap, x_text_window(f), gc, part.source_x, part.source_y, width,
                  height, part.x, part.y);
}

void x_draw_image_cell(window* w, const screen_line& line, const image_instance* image,
                       const screen_cell& cell, int clip_start, const x_cursor_area& cursor)
{
    if (!x_data(image))
        return;
    int top = line.baseline_y - line.line_ascent;
    int line_height = line.line_ascent + line.line_descent - line.clipped_height;
    int bottom = top + line_height;
    int left = std::max<int>(cell.x_pixel, clip_start), right = cell.x_pixel + cell.pixel_width;
    if (left >= right)
        return;
    int source_x = cell.glyph.offset + left - cell.x_pixel;
    int width = std::clamp(image->pixmap.width - source_x, 0, right - left);
    int image_top = top + picture_top_in_line(cell.glyph.glyph, to_lisp(w), line.line_ascent);
    int first = std::clamp(image_top, top, bottom);
    int end = std::clamp(image_top + image->pixmap.height, first, bottom);
    // Show the background around the image, and where its mask leaves pixels out.
    auto clear = [&](int from, int to) {
        if (from < to)
            x_fill_background(w, cell.face_index, left, from, right - left, to - from);
    };
    if (x_data(image)->mask) {
        clear(top, bottom);
    } else {
        clear(top, first);
        clear(end, bottom);
    }
    const face_cache_element& face = (*w->face_cache)[cell.face_index];
    x_draw_image(frame_of(w), image, {source_x, first - image_top, width, end - first, left, first},
                 x_pixel_of_color(face.foreground()), x_pixel_of_color(face.background()));
    if (&cell == cell_with_cursor(line) && x_shows_text_cursor(w))
        x_draw_text_cursor(w, cell.x_pixel, top,
                           std::min(cursor.width, cell.x_pixel + cell.pixel_width - cursor.start),
                           std::min(cursor.height, line_height));
}

// ---- Rules and dividers

void x_draw_line_cell(window* w, const screen_line& line, const screen_cell& cell)
{
    frame* f = frame_of(w);
    int top = line.baseline_y - line.line_ascent;
    int bottom = line.baseline_y + line.line_descent - line.clipped_height;
    int rule_top = std::clamp(top + cell.line.offset, top, bottom);
    int rule_bottom = std::clamp(top + cell.line.offset + cell.line.thickness, top, bottom);
    const face_cache_element& face = (*w->face_cache)[cell.face_index];
    auto fill = [&](Lisp_Object color, int from, int to) {
        if (from < to && cell.pixel_width > 0)
            XFillRectangle(x_display(f), x_text_window(f),
                           x_get_gc(device_of(f), {.foreground = color}), cell.x_pixel, from,
                           unsigned(cell.pixel_width), unsigned(to - from));
    };
    fill(face.foreground(), top, rule_top);
    fill(face.foreground(), rule_bottom, bottom);
    fill(face.background(), rule_top, rule_bottom);
}

constexpr int divider_line_pixels = 3, divider_line_offset = 2;

void x_draw_vertical_divider(window* w, bool clear)
{
    frame* f = frame_of(w);
    Display* display = x_display(f);
    Window target = x_text_window(f);
    int left = f->scrollbars_left ? w->left_px : w->left_px + w->width_px - x_divider_pixels;
    int top = f->scrollbars_top ? w->top_px : w->top_px + window_top_edge_reserve_height(w);
    int modeline = window_modeline_pixel_height(w);
    int bottom = w->top_px + w->height_px - modeline;
    if (clear && top < bottom)
        XClearArea(display, target, left, top, x_divider_pixels, unsigned(bottom - top), False);

    const face_cache_element& face = (*w->face_cache)[modeline_face_index];
    auto fill = [&](Lisp_Object color, Lisp_Object other, int x, int y, int width, int height) {
        if (height > 0)
            XFillRectangle(display, target,
                           x_get_gc(device_of(f), {.foreground = color, .background = other}), x, y,
                           unsigned(width), unsigned(height));
    };
    int line = left + divider_line_offset;
    fill(face.background(), face.foreground(), line, top, divider_line_pixels, bottom - top);
    if (w->cached[window_value::modeline_shadow_thickness] == box_int(0)) {
        // The divider continues through a flat modeline.
        fill(face.background(), face.foreground(), left, bottom, x_divider_pixels, modeline);
        fill(face.foreground(), face.background(), line, bottom, divider_line_pixels, modeline);
    }
}

// ---- Bevels

constexpr int most_bevel_pixels = 10;

void x_draw_bevel(frame* f, int x, int y, int width, int height, GC top, GC bottom, int thickness)
{
    thickness = std::clamp(thickness, 0, std::min({most_bevel_pixels, width / 2, height / 2}));
    if (thickness <= 0)
        return;
    XSegment light[2 * most_bevel_pixels], dark[2 * most_bevel_pixels];
    int right = x + width - 1, low = y + height - 1, count = 0;
    auto segment = [](int x1, int y1, int x2, int y2) {
        return XSegment{short(x1), short(y1), short(x2), short(y2)};
    };
    for (int i = 0; i < thickness; ++i, count += 2) {
        light[count] = segment(x, y + i, right - i, y + i);
        light[count + 1] = segment(x + i, y + thickness, x + i, low - i);
        dark[count] = segment(x + i + 1, low - i, right, low - i);
        dark[count + 1] = segment(right - i, y + i + 1, right - i, low + 1 - thickness);
    }
    XDrawSegments(x_display(f), x_text_window(f), top, light, count);
    XDrawSegments(x_display(f), x_text_window(f), bottom, dark, count);
}

// Make BACKGROUND lighter or darker by FACTOR. Return false if the screen cannot show the result.
static bool shade(const frame* f, const XColor& background, double factor, XColor* result)
{
    auto scaled = [factor](unsigned short part) {
        return (unsigned short)std::min(part * factor, 65535.0);
    };
    result->red = scaled(background.red);
    result->green = scaled(background.green);
    result->blue = scaled(background.blue);
    result->flags = DoRed | DoGreen | DoBlue;
    Display* display = x_display(f);
    return x_alloc_closest_color(display, DefaultColormap(display, DefaultScreen(display)), result);
}

// Caches the shades of the last background. They are never freed, because toolbars keep using them.
static const x_shades& shades_of(const frame* f, unsigned long background)
{
    x_shades& known = x_data(device_of(f))->shades;
    if (known.made && known.background == background)
        return known;
    Display* display = x_display(f);
    XColor color{};
    color.pixel = background;
    x_query_color(display, DefaultColormap(display, DefaultScreen(display)), &color);
    known.made = true;
    known.background = background;
    known.has_light = shade(f, color, 1.2, &known.light);
    known.has_dark = shade(f, color, 0.6, &known.dark);
    return known;
}

void x_bevel_shadow_colors(frame* f, unsigned long* top, unsigned long* bottom,
                           unsigned long background, unsigned long fallback)
{
    if (*top != background && *bottom != background)
        return;
    const x_shades& shades = shades_of(f, background);
    bool lightened = *top == background && shades.has_light;
    bool darkened = *bottom == background && shades.has_dark;
    if (lightened)
        *top = shades.light.pixel;
    if (darkened)
        *bottom = shades.dark.pixel;
    if (!lightened || !darkened)
        return;
    if (brightness(shades.light) < brightness(shades.dark))
        std::swap(*top, *bottom);
    else if (*top == *bottom && *top == background)
        *top = fallback;
    else if (*top == *bottom)
        *bottom = background;
}

// A pattern of every other pixel, for screens without shades.
static Pixmap gray_stipple(device* d)
{
    x_device_data* data = x_data(d);
    if (!data->gray_stipple)
        data->gray_stipple = make_gray_stipple(data->application_shell);
    return data->gray_stipple;
}

static GC stippled_gc(const frame* f, unsigned long foreground, unsigned long background)
{
    XGCValues values = blank_gc_values();
    values.foreground = foreground;
    values.background = background;
    values.fill_style = FillOpaqueStippled;
    values.stipple = gray_stipple(device_of(f));
    return gc_cache_lookup(x_data(device_of(f))->gcs, values,
                           GCForeground | GCBackground | GCFillStyle | GCStipple |
                               GCGraphicsExposures);
}

void x_draw_modeline_bevel(window* w, const screen_line& line)
{
    frame* f = frame_of(w);
    int thickness = modeline_shadow_pixels(w);
    if (thickness == 0)
        return;
    const face_cache_element& face = (*w->face_cache)[modeline_face_index];
    unsigned long foreground = x_pixel_of_color(face.foreground());
    unsigned long background = x_pixel_of_color(face.background());
    unsigned long top = background, bottom = background;
    x_bevel_shadow_colors(f, &top, &bottom, background,
                          x_data(f)->frame_widget->core.background_pixel);

    GC top_gc, bottom_gc;
    if (top == background || bottom == background) {
        top_gc = stippled_gc(f, background, foreground);
        bottom_gc = gc_with_pixels(f, foreground, foreground);
        Display* display = x_display(f);
        if (foreground == BlackPixel(display, DefaultScreen(display)))
            std::swap(top_gc, bottom_gc);
    } else {
        top_gc = gc_with_pixels(f, top, foreground);
        bottom_gc = gc_with_pixels(f, bottom, foreground);
    }
    Lisp_Object wanted = w->cached[window_value::modeline_shadow_thickness];
    if (unbox_int(wanted) < 0)
        std::swap(top_gc, bottom_gc);

    x_draw_bevel(f, line.edges.left_out, line.baseline_y - line.line_ascent - thickness,
                 line.edges.right_out - line.edges.left_out,
                 line.line_ascent + line.line_descent + 2 * thickness, top_gc, bottom_gc,
                 thickness);
}
