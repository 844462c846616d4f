// What the layers below are told while nothing is displayed: there are no frames, and changes need
// not be remembered for redisplay.

#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "display/window.hpp"

int in_display;
// No consoles, until there is a module for them.
[[gnu::weak]] Lisp_Object console_list_value, selected_console_value;
[[gnu::weak]] bool valid_console_type_p(Lisp_Object)
{
    return false;
}

void mark_changed_everywhere(change_kind) {}
void mark_clip_changed_everywhere(Lisp_Object, Lisp_Object*, Lisp_Object, int) {}

int line_start_cache_index(window*, int, int)
{
    return -1;
}
void mark_window_shadows(mark_function) {}
void adjust_syntax_cache_after_change(buffer*, int, int, int) {}
void reset_syntax_cache_for_buffer(buffer*) {}
void invalidate_pixel_location_caches() {}
