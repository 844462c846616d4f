// Clears areas on X displays, redraws what the server lost, and rings the bell.

#include "x11/x_output.hpp"

#include "display/redisplay.hpp"
#include "display/toolbar.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_gc_cache.hpp"
#include "x11/x_letters.hpp"
#include "x11/x_lost_display.hpp"

#include <algorithm>
#include <poll.h>

// ---- Backgrounds

static void fill_with(const frame* f, Lisp_Object foreground, Lisp_Object background,
                      Lisp_Object pixmap, int x, int y, int width, int height)
{
    if (width <= 0 || height <= 0)
        return;
    const image_instance* image = x_background_pixmap(pixmap);
    GC gc = image && image->pixmap.depth == 0
                ? x_get_gc(device_of(f), {.foreground = foreground,
                                          .background = background,
                                          .background_pixmap = pixmap})
                : x_get_gc(device_of(f), {.foreground = background, .background_pixmap = pixmap});
    XFillRectangle(x_display(f), x_text_window(f), gc, x, y, unsigned(width), unsigned(height));
}

void x_fill_background(window* w, int face_index, int x, int y, int width, int height)
{
    const face_cache_element& face = (*w->face_cache)[face_index];
    fill_with(frame_of(w), face.foreground(), face.background(), face.bg_pixmap_instance, x, y,
              width, height);
}

static Lisp_Object default_face_value(frame* f, face_property property)
{
    return instantiate_specifier_quietly(face_spec(default_face_object, property), to_lisp(f));
}

static int toolbar_size(const frame* f, toolbar_position side)
{
    return f->toolbar_px[int(side)];
}

// Return whether a point is in the area of the editor's windows. Around this area, the frame shows
// the background of its X widget, which XClearArea restores.
static bool in_text_area(frame* f, int x, int y)
{
    return x >= f->border_px + toolbar_size(f, toolbar_position::left) &&
           x < f->px_width - space_right_of_windows(f) - toolbar_size(f, toolbar_position::right) &&
           y >= f->border_px + toolbar_size(f, toolbar_position::top) &&
           y < f->px_height - space_below_windows(f) - toolbar_size(f, toolbar_position::bottom);
}

void x_clear_rectangle(Lisp_Object window_or_frame, int face_index, int x, int y, int width,
                       int height)
{
    bool has_window = is<window>(window_or_frame);
    lisp_assert(has_window || is<frame>(window_or_frame));
    frame* f = has_window ? frame_of(as<window>(window_or_frame)) : as<frame>(window_or_frame);
    if (width <= 0 || height <= 0)
        return;
    if (!in_text_area(f, x, y))
        XClearArea(x_display(f), x_text_window(f), x, y, unsigned(width), unsigned(height), False);
    else if (has_window)
        x_fill_background(as<window>(window_or_frame), face_index, x, y, width, height);
    else
        fill_with(f, default_face_value(f, face_property::foreground),
                  default_face_value(f, face_property::background),
                  default_face_value(f, face_property::background_pixmap), x, y, width, height);
}

static void x_clear_window_tail(window* w, int top, int bottom)
{
    frame* f = frame_of(w);
    Lisp_Object window = to_lisp(w);
    int height = bottom - top;
    line_edges edges = compute_window_margin_bounds(w, false);
    line_edges all = compute_window_margin_bounds(w, !window_has_right_divider_p(w));
    auto clear = [&](int face_index, int from, int to) {
        x_clear_rectangle(window, face_index, from, top, to - from, height);
    };
    if (window_touches_left_edge(w)) {
        int left = toolbar_size(f, toolbar_position::left);
        clear(default_face_index, left, left + f->border_px);
    }
    // Clear the place of the scrollbar. It is on one side only; on the other, the width is 0.
    clear(default_face_index, all.left_out, edges.left_out);
    clear(default_face_index, edges.right_out, all.right_out);
    if (edges.left_in > edges.left_out)
        clear(face_cache_index_for_face(w, left_margin_face_object), edges.left_out, edges.left_in);
    clear(default_face_index, edges.left_in, edges.right_in);
    if (edges.right_out > edges.right_in)
        clear(face_cache_index_for_face(w, right_margin_face_object), edges.right_in,
              edges.right_out);
    if (window_touches_right_edge(w)) {
        int right = w->left_px + w->width_px;
        clear(default_face_index, right, right + space_right_of_windows(f));
    }
}

static bool has_background_picture(frame* f)
{
    for (Lisp_Object face :
         {default_face_object, left_margin_face_object, right_margin_face_object})
        if (instantiate_specifier_quietly(face_spec(face, face_property::background_pixmap),
                                          to_lisp(f)) != unbound_marker)
            return true;
    return false;
}

static void x_clear_whole_frame(frame* f)
{
    int left = toolbar_size(f, toolbar_position::left),
        top = toolbar_size(f, toolbar_position::top);
    int width = f->px_width - left - toolbar_size(f, toolbar_position::right);
    int height = f->px_height - top - toolbar_size(f, toolbar_position::bottom);
    if (width > 0 && height > 0)
        XClearArea(x_display(f), x_text_window(f), left, top - 1, unsigned(width),
                   unsigned(height + 1), False);
    if (has_background_picture(f))
        for_each_window(f, [](window* w) {
            x_clear_window_tail(w, w->top_px + window_top_edge_reserve_height(w),
                                w->top_px + w->height_px - window_bottom_edge_reserve_height(w));
        });
    XFlush(x_display(f));
}

// ---- Exposures

static void x_repair_window(window* w, int left, int top, int right, int bottom)
{
    left = std::max(left, w->left_px);
    top = std::max(top, w->top_px);
    right = std::min(right, w->left_px + w->width_px);
    bottom = std::min(bottom, w->top_px + w->height_px);
    if (left > right || top > bottom)
        return;
    if (window_has_right_divider_p(w))
        x_draw_vertical_divider(w, false);
    screen_lines* lines = window_lines_of_kind(w, CURRENT_LINES);
    for (int i = 0; i < lines->cur; ++i) {
        screen_line& line = (*lines)[i];
        int bevel = line.is_modeline ? modeline_shadow_pixels(w) : 0;
        if (line.baseline_y + line.line_descent + bevel < top)
            continue;
        if (line.baseline_y - line.line_ascent - bevel > bottom) {
            // The modeline is the first of LINES, but below the text.
            if (i == 0)
                continue;
            break;
        }
        redraw_line_range(w, &line, left, right);
    }
    if (w->face_cache->high_water > 0)
        clear_window_below_lines(w, lines, top, bottom);
}

void x_repair_area(frame* f, int x, int y, int width, int height)
{
    if (auto redraw_toolbars = f->type_ops->toolbar_redraw_exposed_op)
        redraw_toolbars(f, x, y, width, height);
    // After a reset, the lines refer to faces that are gone. Redraw the frame later.
    if (f->face_cache_reset) {
        mark_frame_changed(f, change_kind::frame);
        return;
    }
    // With this bit, the modelines also draw their bevels.
    uint32_t changes = f->changes;
    f->changes |= change_bits(change_kind::window_tree);
    for_each_window(f, [=](window* w) { x_repair_window(w, x, y, x + width, y + height); });
    f->changes = changes;
    XFlush(x_display(f));
}

// ---- Bells

// Invert the colours of the frame for a moment.
static bool x_visible_bell(device* d)
{
    constexpr int milliseconds = 100;
    frame* f = device_selected_frame_or_error(d);
    Dimension width = 0, height = 0;
    XtVaGetValues(x_data(f)->shell, XtNwidth, &width, XtNheight, &height, nullptr);
    XGCValues values = blank_gc_values();
    values.function = GXxor;
    values.foreground = x_pixel_of_color(default_face_value(f, face_property::foreground)) ^
                        x_pixel_of_color(default_face_value(f, face_property::background));
    GC gc =
        gc_cache_lookup(x_data(d)->gcs, values, GCFunction | GCForeground | GCGraphicsExposures);
    auto invert = [&] {
        XFillRectangle(x_display(d), x_text_window(f), gc, 0, 0, width, height);
        XSync(x_display(d), False);
    };
    invert();
    poll(nullptr, 0, milliseconds);
    invert();
    return true;
}

static void x_audible_bell(device* d, int volume, int pitch, int duration)
{
    Display* display = x_display(d);
    int percentage = std::clamp(volume, 0, 100) * 2 - 100;
    if (pitch < 0 && duration < 0) {
        XBell(display, percentage);
        XFlush(display);
        return;
    }
    XSync(display, False);
    XKeyboardState state;
    XGetKeyboardControl(display, &state);
    XKeyboardControl usual{}, wanted{};
    usual.bell_pitch = int(state.bell_pitch);
    usual.bell_duration = int(state.bell_duration);
    wanted.bell_pitch = pitch >= 0 ? pitch : usual.bell_pitch;
    wanted.bell_duration = duration >= 0 ? duration : usual.bell_duration;
    XChangeKeyboardControl(display, KBBellPitch | KBBellDuration, &wanted);
    XBell(display, percentage);
    XChangeKeyboardControl(display, KBBellPitch | KBBellDuration, &usual);
    XSync(display, False);
}

// ---- Start-up

void x_redisplay_set_methods()
{
    define_x_output_symbols();
    console_type_ops& ops = x_console_ops;
    ops.text_width_op = unless_lost<x_measure_text>;
    ops.first_letter_op = first_letter_of_fonts;
    ops.output_block_op = unless_lost<x_draw_display_block>;
    ops.divider_width_op = [] { return x_divider_pixels; };
    ops.divider_height_op = [] { return 1; };
    ops.eol_cursor_width_op = [] { return x_eol_cursor_pixels; };
    ops.output_vertical_divider_op = unless_lost<x_draw_vertical_divider>;
    ops.clear_to_window_end_op = unless_lost<x_clear_window_tail>;
    ops.clear_region_op = unless_lost<x_clear_rectangle>;
    ops.clear_frame_op = unless_lost<x_clear_whole_frame>;
    ops.output_begin_op = [](device*) {};
    ops.output_end_op = [](device* d) { XFlush(x_display(d)); };
    ops.flash_op = unless_lost<x_visible_bell>;
    ops.ring_bell_op = unless_lost<x_audible_bell>;
}
