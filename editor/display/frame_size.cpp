// The size of a frame, in characters and in pixels, and the part of it that its windows get. Size
// changes wait while a frame is drawn, and during garbage collection.

#include "core/collector.hpp"
#include "core/errors.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "display/toolbar.hpp"

#include <algorithm>

int frame_display_in_progress;

static int cached_number(frame* f, frame_value which)
{
    Lisp_Object value = f->cached[which];
    return is_integer(value) ? std::max(unbox_int(value), 0) : 0;
}

// Return the pixels that F reserves for the toolbar at SIDE, even if it has no buttons.
static int toolbar_size(frame* f, toolbar_position side)
{
    if (!f->has_toolbars() || f->cached[int(frame_value::top_toolbar_visible_p) + int(side)] == nil)
        return 0;
    return cached_number(f, frame_value(int(frame_value::top_toolbar_size) + int(side)));
}

struct frame_metrics {
    int height, width; // of a character
    int line_end;      // width of the last column, which also shows truncation glyphs

    explicit frame_metrics(frame* f)
    {
        default_face_char_metrics(to_lisp(f), &height, &width);
        height = std::max(height, 1);
        line_end = width = std::max(width, 1);
        if (is_terminal_frame(f))
            return; // all columns have the same width
        for (built_in_glyph glyph : {built_in_glyph::truncation, built_in_glyph::continuation})
            line_end = std::max(line_end, glyph_pixel_width(built_in_glyphs[int(glyph)],
                                                            default_face_index, f->selected_win));
    }
};

// ---- Changing the size

// Return the pixels that are reserved for the toolbar but not used by it. The text gets them.
// Negative if the toolbar is larger than the reserved space.
static int unused_toolbar_size(frame* f, toolbar_position side)
{
    return toolbar_size(f, side) - f->toolbar_px[int(side)];
}

void place_windows_beside_toolbars(frame* f)
{
    for (int side = 0; side < 4; ++side)
        f->toolbar_px[side] =
            shown_toolbar_size(as<window>(f->last_nonmini_win), toolbar_position(side));
    int left = f->border_px + f->toolbar_px[int(toolbar_position::left)];
    as<window>(f->root_win)->left_px = left;
    as<window>(f->root_win)->top_px = f->border_px + f->toolbar_px[int(toolbar_position::top)];
    if (f->has_minibuffer)
        as<window>(f->minibuf_win)->left_px = left;
}

static void set_text_height(frame* f, int height, int line_height)
{
    window* root = as<window>(f->root_win);
    if (!f->has_minibuffer || f->minibuffer_only()) {
        resize_window_height(f->root_win, height, false);
        return;
    }
    resize_window_height(f->root_win, height - line_height, false);
    as<window>(f->minibuf_win)->top_px = root->top_px + height - line_height;
    resize_window_height(f->minibuf_win, line_height, false);
}

static void set_text_width(frame* f, int width)
{
    resize_window_width(f->root_win, width, false);
    if (f->has_minibuffer && !f->minibuffer_only())
        resize_window_width(f->minibuf_win, width, false);
}

static int text_width(frame* f, int columns)
{
    frame_metrics character(f);
    int scrollbar = is_window_system_frame(f) ? cached_number(f, frame_value::scrollbar_width) : 0;
    return (columns - 1) * character.width + character.line_end + scrollbar +
           unused_toolbar_size(f, toolbar_position::left) +
           unused_toolbar_size(f, toolbar_position::right);
}

static void change_frame_size_now(frame* f, int rows, int cols)
{
    lisp_assert(!frame_display_in_progress);
    frame_metrics character(f);
    f->pending_rows = f->pending_cols = 0;
    int height = rows * character.height;
    if (is_window_system_frame(f))
        height += cached_number(f, frame_value::scrollbar_height);
    place_windows_beside_toolbars(f);
    height += unused_toolbar_size(f, toolbar_position::top) +
              unused_toolbar_size(f, toolbar_position::bottom);
    int least_rows = 0, least_cols = 0;
    clamp_frame_size(f, &least_rows, &least_cols);
    height = std::max(height, least_rows * character.height);
    int width = std::max(text_width(f, cols), least_cols * character.width);

    set_text_height(f, height, character.height);
    set_text_width(f, width);
    f->rows = rows;
    f->cols = cols;
    if (is_terminal_frame(f)) {
        // Clear the screen: it may be larger than the frame, and no window draws the rest.
        f->clear |= f->px_height != rows || f->px_width != cols;
        f->px_height = rows;
        f->px_width = cols;
    }
    mark_frame_changed(f, change_kind::toolbar);
    mark_frame_changed(f, change_kind::frame);
}

void request_frame_size(frame* f, int rows, int cols, bool delay)
{
    clamp_frame_size(f, &rows, &cols);
    if (delay || frame_display_in_progress || gc_in_progress) {
        mark_frame_changed(f, change_kind::size);
        f->size_change_pending = true;
        f->pending_rows = rows;
        f->pending_cols = cols;
        return;
    }
    f->size_change_pending = false;
    if (!is_terminal_frame(f)) {
        change_frame_size_now(f, rows, cols);
        return;
    }
    // The frames of a terminal share its screen.
    for (Lisp_Object x = device_of(f)->frame_list; is_cons(x); x = cdr_of(x))
        change_frame_size_now(as<frame>(car_of(x)), rows, cols);
}

void request_frame_char_size(frame* f, int cols, int rows, bool pretend)
{
    if (!pretend && f->type_ops->frame_set_char_size_op)
        f->type_ops->frame_set_char_size_op(f, cols, rows);
    else
        request_frame_size(f, rows, cols, false);
}

void make_room_for_line_ends()
{
    for_every_frame([](frame* f) {
        if (is_window_system_frame(f) && f->created &&
            as<window>(f->root_win)->width_px != text_width(f, f->cols))
            request_frame_char_size(f, f->cols, f->rows, false);
    });
}

int space_right_of_windows(const frame* f)
{
    if (!is_window_system_frame(f))
        return 0;
    const window* root = as<window>(f->root_win);
    int end = f->px_width - f->toolbar_px[int(toolbar_position::right)];
    return std::max(end - root->left_px - root->width_px, 0);
}

int space_below_windows(const frame* f)
{
    if (!is_window_system_frame(f))
        return 0;
    const window* lowest = as<window>(f->has_minibuffer ? f->minibuf_win : f->root_win);
    int end = f->px_height - f->toolbar_px[int(toolbar_position::bottom)];
    return std::max(end - lowest->top_px - lowest->height_px, 0);
}

void begin_frame_display()
{
    frame_display_in_progress = 1;
}

void end_frame_display(frame* f)
{
    frame_display_in_progress = 0;
    if (f->size_change_pending)
        request_frame_size(f, f->pending_rows, f->pending_cols, false);
}

void end_all_frame_displays()
{
    for_every_frame(end_frame_display);
}

// ---- Pixels and characters

struct pixel_size {
    int width, height;
};

// The pixels of a frame that are not for text: borders, scrollbars and toolbars.
static pixel_size space_besides_text(frame* f)
{
    auto toolbars = [f](toolbar_position a, toolbar_position b) {
        return toolbar_size(f, a) + toolbar_size(f, b);
    };
    return {2 * f->border_px + cached_number(f, frame_value::scrollbar_width) +
                toolbars(toolbar_position::left, toolbar_position::right),
            2 * f->border_px + cached_number(f, frame_value::scrollbar_height) +
                toolbars(toolbar_position::top, toolbar_position::bottom)};
}

void frame_pixels_to_chars(frame* f, int width, int height, int* columns, int* rows)
{
    frame_metrics character(f);
    pixel_size rest = space_besides_text(f);
    *columns = (width - character.line_end - rest.width) / character.width + 1;
    *rows = (height - rest.height) / character.height;
}

void frame_chars_to_pixels(frame* f, int columns, int rows, int* width, int* height)
{
    frame_metrics character(f);
    pixel_size rest = space_besides_text(f);
    *width = character.line_end + character.width * (columns - 1) + rest.width;
    *height = rows * character.height + rest.height;
}

void round_frame_pixel_size(frame* f, int width, int height, int* rounded_width,
                            int* rounded_height)
{
    int columns, rows;
    frame_pixels_to_chars(f, width, height, &columns, &rows);
    frame_chars_to_pixels(f, columns, rows, rounded_width, rounded_height);
}

// ---- Primitives

// Keeps the size in pixels from overflowing.
constexpr int largest_size = 32767;

static int size_argument(Lisp_Object size)
{
    check_integer(size);
    return std::min(unbox_int(size), largest_size);
}

// (set-frame-height FRAME LINES &optional PRETEND)
// Make FRAME, by default the selected one, LINES lines high.
// Return the frame. With PRETEND non-nil, do not resize its X window.
static Lisp_Object set_frame_height(Lisp_Object frame, Lisp_Object lines, Lisp_Object pretend)
{
    ::frame* f = resolve_frame_arg(frame);
    request_frame_char_size(f, f->cols, size_argument(lines), pretend != nil);
    return to_lisp(f);
}

// (set-frame-width FRAME COLS &optional PRETEND)
// Make FRAME, by default the selected one, COLS columns wide.
// Return the frame. With PRETEND non-nil, do not resize its X window.
static Lisp_Object set_frame_width(Lisp_Object frame, Lisp_Object columns, Lisp_Object pretend)
{
    ::frame* f = resolve_frame_arg(frame);
    request_frame_char_size(f, size_argument(columns), f->rows, pretend != nil);
    return to_lisp(f);
}

// (set-frame-size FRAME COLS ROWS &optional PRETEND)
// Make FRAME, by default the selected one, COLS columns wide and ROWS lines high.
// Return the frame. With PRETEND non-nil, do not resize its X window.
static Lisp_Object set_frame_size(Lisp_Object frame, Lisp_Object columns, Lisp_Object rows,
                                  Lisp_Object pretend)
{
    ::frame* f = resolve_frame_arg(frame);
    request_frame_char_size(f, size_argument(columns), size_argument(rows), pretend != nil);
    return to_lisp(f);
}

template <int32_t frame::* field> static Lisp_Object frame_number(Lisp_Object frame)
{
    return box_int(resolve_frame_arg(frame)->*field);
}

constinit primitive frame_size_primitives[] = {
    {"set-frame-height", set_frame_height, required(2)},
    {"set-frame-width", set_frame_width, required(2)},
    {"set-frame-size", set_frame_size, required(3)},
    // (frame-pixel-height &optional FRAME)
    // Return the height of FRAME in pixels; on a terminal, in lines.
    {"frame-pixel-height", frame_number<&frame::px_height>, required(0)},
    // (frame-pixel-width &optional FRAME)
    // Return the width of FRAME in pixels; on a terminal, in columns.
    {"frame-pixel-width", frame_number<&frame::px_width>, required(0)},
};

void define_frame_size_primitives()
{
    define_primitives(frame_size_primitives);
}
