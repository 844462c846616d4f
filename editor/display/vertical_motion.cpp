// Moves by screen lines, using the line starts that each window caches.

#include "core/errors.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "display/window.hpp"
#include "text/text.hpp"

#include <algorithm>

int line_start_after_motion(window* w, int position, int count, int* moved)
{
    int index = line_start_cache_index(w, position, std::abs(count));
    if (index < 0) { // the window has no lines
        if (moved)
            *moved = 0;
        return position;
    }
    const Dynarr<line_start_cache_entry>& lines = *w->start_line_cache;
    int end = as<buffer>(w->shown_buffer)->zv_char;
    int target = std::clamp(index + count, 0, lines.cur - 1);
    int start = index + count > target ? end : lines[target].start;
    while (start > end && target > index)
        start = lines[--target].start;
    if (moved)
        *moved = target - index;
    return start;
}

// (vertical-motion LINES &optional WINDOW)
// Move point of WINDOW's buffer down by LINES screen lines, to the start of the line.
// A negative LINES moves it up. Return the number of lines moved.
static Lisp_Object vertical_motion(Lisp_Object lines, Lisp_Object window)
{
    check_integer(lines);
    ::window* w = resolve_window_or_selected(window);
    buffer* b = as<buffer>(w->shown_buffer);
    int moved;
    move_buffer_point(b, line_start_after_motion(w, b->point_char, unbox_int(lines), &moved));
    return box_int(moved);
}

constinit primitive vertical_motion_primitives[] = {
    {"vertical-motion", vertical_motion, required(1)},
};

void register_symbols_vertical_motion()
{
    define_primitives(vertical_motion_primitives);
}
