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
void remove_dead_specifier_locales() {}
void sweep_specifier_chain(bool (*)(Lisp_Object)) {}
void remove_buffer_specifications(Lisp_Object) {}
void adjust_syntax_cache_after_change(buffer*, int, int, int) {}
void reset_syntax_cache_for_buffer(buffer*) {}
