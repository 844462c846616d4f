// Toolbars on X displays. They are drawn in the frame's text window, around the text.

#include "display/toolbar.hpp"

#include "core/symbols.hpp"
#include "display/change_flags.hpp"
#include "display/redisplay.hpp"

#include "widgets/frame_widget.hpp"
#include "widgets/shadows.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_output.hpp"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

using enum toolbar_position;
constexpr toolbar_position all_positions[] = {top, bottom, left, right};

static Lisp_Object size_of(frame* f, toolbar_position position)
{
    return f->cached[int(frame_value::top_toolbar_size) + int(position)];
}

static bool is_shown(frame* f, toolbar_position position)
{
    return f->toolbar_state[int(position)] != nil && f->toolbar_px[int(position)] > 0;
}

static int shadow_thickness(const frame* f)
{
    return frame_part(x_data(f)->frame_widget).toolbar_shadow_thickness;
}

template <class Function>
static void for_each_button(const frame* f, toolbar_position position, Function function)
{
    for (Lisp_Object x = as<toolbar_data>(f->toolbar_state[int(position)])->buttons; x != nil;
         x = as<toolbar_button>(x)->next)
        function(as<toolbar_button>(x));
}

// ---- Contexts

static GC make_toolbar_gc(Widget w, Pixel pixel, Pixmap pattern)
{
    XGCValues values{};
    values.foreground = pixel;
    values.background = w->core.background_pixel;
    values.graphics_exposures = False;
    XtGCMask mask = GCForeground | GCBackground | GCGraphicsExposures;
    return XtGetGC(w, mask | fill_with_pattern(XtDisplay(w), pattern, &values), &values);
}

static void x_make_toolbar_gcs(frame* f)
{
    Widget w = x_data(f)->frame_widget;
    frame_widget_part& part = frame_part(w);
    if (part.top_toolbar_shadow_pixel == part.bottom_toolbar_shadow_pixel)
        part.top_toolbar_shadow_pixel = part.bottom_toolbar_shadow_pixel =
            part.background_toolbar_pixel;
    x_bevel_shadow_colors(f, &part.top_toolbar_shadow_pixel, &part.bottom_toolbar_shadow_pixel,
                          part.background_toolbar_pixel, w->core.background_pixel);
    x_toolbar_gcs& gcs = x_data(f)->toolbar_gcs;
    gcs.background = gcs.blank = make_toolbar_gc(w, part.background_toolbar_pixel, None);
    gcs.top_shadow =
        make_toolbar_gc(w, part.top_toolbar_shadow_pixel, part.top_toolbar_shadow_pixmap);
    gcs.bottom_shadow =
        make_toolbar_gc(w, part.bottom_toolbar_shadow_pixel, part.bottom_toolbar_shadow_pixmap);
}

static void x_init_frame_toolbars(frame* f)
{
    frame_widget_part& part = frame_part(x_data(f)->frame_widget);
    part.toolbar_shadow_thickness = std::max<Dimension>(part.toolbar_shadow_thickness, 2);
    x_make_toolbar_gcs(f);
}

static void x_release_frame_toolbars(frame* f)
{
    x_toolbar_gcs gcs = std::exchange(x_data(f)->toolbar_gcs, {});
    for (GC gc : {gcs.background, gcs.top_shadow, gcs.bottom_shadow})
        if (gc)
            XtReleaseGC(x_data(f)->frame_widget, gc);
}

// ---- Buttons

struct toolbar_area {
    int x, y, width, height;

    toolbar_area without_edge(int thickness) const
    {
        return {x + thickness, y + thickness, std::max(width - 2 * thickness, 0),
                std::max(height - 2 * thickness, 0)};
    }
};

static void draw_box(frame* f, const toolbar_area& area, GC top_gc, GC bottom_gc)
{
    int t = shadow_thickness(f);
    toolbar_area inside = area.without_edge(t);
    x_draw_bevel(f, area.x, area.y, area.width, area.height, top_gc, bottom_gc, t);
    if (inside.width > 0 && inside.height > 0)
        XFillRectangle(x_display(f), x_text_window(f), x_data(f)->toolbar_gcs.background, inside.x,
                       inside.y, unsigned(inside.width), unsigned(inside.height));
}

static void draw_blank(frame* f, const toolbar_area& area, bool raised)
{
    const x_toolbar_gcs& gcs = x_data(f)->toolbar_gcs;
    draw_box(f, area, raised ? gcs.top_shadow : gcs.background,
             raised ? gcs.bottom_shadow : gcs.background);
}

static void draw_picture(frame* f, const image_instance* image, const toolbar_area& inside)
{
    const frame_widget_part& part = frame_part(x_data(f)->frame_widget);
    int width = std::min(image->pixmap.width, inside.width);
    int height = std::min(image->pixmap.height, inside.height);
    x_draw_image(f, image,
                 {0, 0, width, height, inside.x + (inside.width - width) / 2,
                  inside.y + (inside.height - height) / 2},
                 part.foreground_pixel, part.background_toolbar_pixel);
}

static void draw_caption(window* w, Lisp_Object string, const toolbar_area& inside)
{
    // Looking up the index also updates the default face in the cache. Drawing the text needs that.
    const font_instance* font =
        face_cache_font(w, face_cache_index_for_face(w, default_face_object));
    int spare = inside.height - font->ascent_px - font->descent_px;
    screen_line line{};
    line.line_ascent = font->ascent_px;
    line.line_descent = font->descent_px;
    line.baseline_y = int16_t(inside.y + font->ascent_px + std::max(spare, 0) / 2);
    line.clipped_height = uint16_t(std::max(-spare, 0));
    const lisp_string& text = as_string(string);
    x_draw_text(w, line,
                {.string = x_string_in_face(w, default_face_index, {text.data, size_t(text.size)}),
                 .x = inside.x,
                 .width = inside.width,
                 .face_index = default_face_index});
}

static void draw_glyph(frame* f, Lisp_Object glyph, const toolbar_area& inside)
{
    Lisp_Object instance = glyph_instance_in_window(glyph, f->last_nonmini_win, true);
    if (!is<image_instance>(instance))
        return;
    const image_instance* image = as<image_instance>(instance);
    if (image->is_picture() && x_data(image))
        draw_picture(f, image, inside);
    else if (image->instance_type == image_type::text)
        draw_caption(as<window>(f->last_nonmini_win), image->text.text_string, inside);
}

static void x_draw_toolbar_button(frame* f, Lisp_Object x)
{
    auto* button = as<toolbar_button>(x);
    const x_toolbar_gcs& gcs = x_data(f)->toolbar_gcs;
    toolbar_area area{button->x, button->y, button->width, button->height};
    if (!button->enabled)
        draw_box(f, area, gcs.background, gcs.background);
    else if (button->down)
        draw_box(f, area, gcs.bottom_shadow, gcs.top_shadow);
    else
        draw_box(f, area, gcs.top_shadow, gcs.bottom_shadow);
    Lisp_Object glyph = toolbar_button_glyph(as<window>(f->last_nonmini_win), button);
    if (glyph != nil)
        draw_glyph(f, glyph, area.without_edge(shadow_thickness(f)));
    button->dirty = false;
}

// ---- A whole toolbar

constexpr int toolbar_blank_default_size = 8;

static int button_length(frame* f, toolbar_position position, const toolbar_button* b,
                         bool vertical)
{
    int toolbar_size = f->toolbar_px[int(position)], edges = 2 * shadow_thickness(f);
    if (b->blank) {
        int size =
            is_integer(b->down_glyph) ? unbox_int(b->down_glyph) : toolbar_blank_default_size;
        return size ? size + edges : toolbar_size;
    }
    Lisp_Object glyph = toolbar_button_glyph(as<window>(f->last_nonmini_win), b);
    int size = glyph == nil ? 0
                            : (vertical ? glyph_pixel_height : glyph_pixel_width)(
                                  glyph, default_face_index, f->last_nonmini_win);
    return size ? size + edges : toolbar_size;
}

static void place_button(frame* f, toolbar_button* b, const toolbar_area& area)
{
    bool moved =
        b->x != area.x || b->y != area.y || b->width != area.width || b->height != area.height;
    if ((!moved && !b->dirty) || area.width <= 0 || area.height <= 0)
        return;
    b->x = area.x;
    b->y = area.y;
    b->width = area.width;
    b->height = area.height;
    if (!b->blank && b->up_glyph != nil)
        return x_draw_toolbar_button(f, to_lisp(b));
    draw_blank(f, area, b->up_glyph == t);
    b->dirty = false;
}

// The area of a toolbar, including the pixels around its buttons.
static XRectangle whole_area(frame* f, toolbar_position position)
{
    toolbar_rectangle r = frame_toolbar_rectangle(f, position, false);
    if (!r.vertical)
        return {0, short(r.y), Dimension(f->px_width), Dimension(std::max(r.height, 0))};
    return {short(position == left ? 0 : r.x), short(r.y), Dimension(std::max(r.width, 0)),
            Dimension(std::max(r.height + (position == left), 0))};
}

static void x_clear_area(const frame* f, const XRectangle& area)
{
    if (area.width && area.height)
        XClearArea(x_display(f), x_text_window(f), area.x, area.y, area.width, area.height, False);
}

static void x_draw_toolbar(frame* f, toolbar_position position)
{
    if (XRectangle& drawn = x_data(f)->toolbar_drawn[int(position)]; !drawn.width) {
        x_clear_area(f, drawn = whole_area(f, position));
        for_each_button(f, position, [](toolbar_button* b) { b->dirty = true; });
    }
    toolbar_rectangle r = frame_toolbar_rectangle(f, position, true);
    int place = r.vertical ? r.y : r.x, end = place + (r.vertical ? r.height : r.width);
    auto area = [&](int from, int length) {
        return r.vertical ? toolbar_area{r.x, from, r.width, length}
                          : toolbar_area{from, r.y, length, r.height};
    };
    int length_at_end = 0;
    for_each_button(f, position, [&](const toolbar_button* b) {
        int length = button_length(f, position, b, r.vertical); // also makes the glyph's image
        length_at_end += b->pushright ? length : 0;
    });
    auto place_buttons = [&](bool pushright) {
        for_each_button(f, position, [&](toolbar_button* b) {
            if (b->pushright != pushright || place >= end)
                return;
            int length = std::min(button_length(f, position, b, r.vertical), end - place);
            place_button(f, b, area(place, length));
            place += length;
        });
    };
    place_buttons(false);
    if (int start = std::max(end - length_at_end, place); start > place) {
        draw_blank(f, area(place, start - place), true);
        place = start;
    }
    place_buttons(true);
    XFlush(x_display(f));
}

static void x_draw_frame_toolbars(frame* f)
{
    lisp_assert(is_x_frame(f));
    for (toolbar_position position : all_positions) {
        XRectangle area = whole_area(f, position), &drawn = x_data(f)->toolbar_drawn[int(position)];
        if (std::memcmp(&area, &drawn, sizeof area))
            x_clear_area(f, std::exchange(drawn, {}));
    }
    for (toolbar_position position : all_positions)
        if (is_shown(f, position))
            x_draw_toolbar(f, position);
}

// ---- Repairs

static bool overlap(int start, int length, int other_start, int other_length)
{
    return start <= other_start + other_length && other_start <= start + length;
}

static void x_repair_toolbars(frame* f, int x, int y, int width, int height)
{
    lisp_assert(is_x_frame(f));
    for (toolbar_position position : all_positions) {
        if (!is_shown(f, position))
            continue;
        toolbar_rectangle r = frame_toolbar_rectangle(f, position, true);
        if (!overlap(r.x, r.width, x, width) || !overlap(r.y, r.height, y, height))
            continue;
        for_each_button(f, position, [&](toolbar_button* b) {
            b->dirty |= r.vertical ? overlap(b->y, b->height, y, height)
                                   : overlap(b->x, b->width, x, width);
        });
        x_draw_toolbar(f, position);
    }
}

static void x_redraw_all_toolbars(frame* f)
{
    if (XtWindow(x_data(f)->shell))
        x_repair_toolbars(f, 0, 0, f->px_width, f->px_height);
}

// ---- Changes of size: the frame grows or shrinks, and the text keeps its size

static void fit_container(frame* f, toolbar_position position, int old_size, int new_size,
                          Lisp_Object old_visibility)
{
    Widget container = x_data(f)->container;
    Lisp_Object& size = f->cached[int(frame_value::top_toolbar_size) + int(position)];
    Lisp_Object& visibility = f->cached[int(frame_value::top_toolbar_visible_p) + int(position)];
    Lisp_Object kept_size = std::exchange(size, box_int(old_size)), kept_visibility = visibility;
    if (old_visibility != unbound_marker)
        visibility = old_visibility;
    XtWidgetGeometry request{}, preferred{};
    XtQueryGeometry(container, &request, &preferred); // computed with the old values
    size = kept_size;
    visibility = kept_visibility;

    int change = new_size - old_size;
    bool is_width = position == left || position == right;
    mark_frame_changed(f, change_kind::window_tree);
    manager_change_size(container, Dimension(preferred.width + (is_width ? change : 0)),
                        Dimension(preferred.height + (is_width ? 0 : change)));
}

static void x_toolbar_size_changed(frame* f, toolbar_position position, Lisp_Object old_visibility)
{
    constexpr const char* resources[] = {"topToolBarHeight", "bottomToolBarHeight",
                                         "leftToolBarWidth", "rightToolBarWidth"};
    x_frame_data* data = x_data(f);
    if (!data)
        return;
    bool visible = f->cached[int(frame_value::top_toolbar_visible_p) + int(position)] != nil;
    Lisp_Object size = size_of(f, position);
    int new_size = visible && is_integer(size) ? unbox_int(size) : 0;
    int old_size = data->toolbar_sizes[int(position)];
    if (new_size == old_size)
        return;
    x_nested change(frame_specifier_change_depth);
    if (!frame_resource_setting_depth)
        XtVaSetValues(data->frame_widget, resources[int(position)], new_size, nullptr);
    if (XtIsRealized(data->container))
        fit_container(f, position, old_size, new_size, old_visibility);
    data->toolbar_sizes[int(position)] = new_size;
}

// ---- Start-up

void x_toolbar_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.toolbar_size_changed_op = unless_lost<[](frame* f, int position, Lisp_Object) {
        x_toolbar_size_changed(f, toolbar_position(position), unbound_marker);
    }>;
    ops.toolbar_visible_changed_op =
        unless_lost<[](frame* f, int position, Lisp_Object old_visibility) {
            x_toolbar_size_changed(f, toolbar_position(position), old_visibility);
        }>;
    ops.toolbar_output_frame_op = unless_lost<x_draw_frame_toolbars>;
    ops.toolbar_init_frame_op = unless_lost<x_init_frame_toolbars>;
    ops.toolbar_free_frame_op = even_if_lost<x_release_frame_toolbars>;
    ops.toolbar_output_button_op = unless_lost<x_draw_toolbar_button>;
    ops.toolbar_redraw_frame_op = unless_lost<x_redraw_all_toolbars>;
    ops.toolbar_redraw_exposed_op = unless_lost<x_repair_toolbars>;
}
