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

void mark_changed_everywhere(change_kind) {}
void mark_clip_changed_everywhere(Lisp_Object, Lisp_Object*, Lisp_Object, int) {}

int line_start_cache_index(window*, int, int)
{
    return -1;
}
bool is_glyph(Lisp_Object)
{
    return false;
}
Lisp_Object get_face(Lisp_Object face_or_name)
{
    signal_error_with_object("No such face", face_or_name);
}
Lisp_Object face_name(Lisp_Object)
{
    lisp_assert(!"a face");
}
int face_cache_index_for_extents(window*, extent_span_view*)
{
    return 0;
}
void mark_window_shadows(mark_function) {}
void remove_dead_specifier_locales() {}
void sweep_specifier_chain(bool (*)(Lisp_Object)) {}
void remove_buffer_specifications(Lisp_Object) {}
void adjust_syntax_cache_after_change(buffer*, int, int, int) {}
void reset_syntax_cache_for_buffer(buffer*) {}
void invalidate_pixel_location_caches() {}
