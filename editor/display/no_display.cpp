// What the layers below are told while nothing is displayed: there are no frames, and changes need
// not be remembered for redisplay.

#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "display/window.hpp"

int in_display;

void mark_changed_everywhere(change_kind) {}
void mark_clip_changed_everywhere(Lisp_Object, Lisp_Object*, Lisp_Object, int) {}

Lisp_Object selected_frame()
{
    return nil;
}
bool is_frame(Lisp_Object)
{
    return false;
}
frame* selected_frame_or_error()
{
    signal_error_with_object("No frames exist on device", nil);
}
frame* resolve_frame_arg(Lisp_Object frame)
{
    if (frame == nil)
        return selected_frame_or_error();
    signal_wrong_type(intern_zstring("framep"), frame);
}
window* resolve_window_arg(Lisp_Object window)
{
    if (window == nil)
        selected_frame_or_error();
    signal_wrong_type(intern_zstring("windowp"), window);
}
int line_start_cache_index(window*, int, int)
{
    return -1;
}
void for_each_frame(void (*)(frame*, void*), void*) {}
Lisp_Object& frame_buffer_list(frame*)
{
    lisp_assert(!"a frame");
}
Lisp_Object frame_buffer_predicate(frame*)
{
    return nil;
}
Lisp_Object get_buffer_window(Lisp_Object, Lisp_Object, Lisp_Object)
{
    return nil;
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
bool display_object_is_dead(Lisp_Object)
{
    return false;
}
void mark_window_shadows(mark_function) {}
void remove_dead_specifier_locales() {}
void sweep_specifier_chain(bool (*)(Lisp_Object)) {}
void remove_buffer_specifications(Lisp_Object) {}
void replace_buffer_in_windows(Lisp_Object) {}
void adjust_syntax_cache_after_change(buffer*, int, int, int) {}
void reset_syntax_cache_for_buffer(buffer*) {}
void display_temp_output_buffer(Lisp_Object, Lisp_Object) {}
void invalidate_pixel_location_caches() {}
