// The mouse pointer during garbage collection.

#include "core/collector.hpp"
#include "core/define.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "display/frame.hpp"
#include "display/glyph.hpp"
#include "display/image.hpp"
#include "display/start_up_steps.hpp"

static Lisp_Object gc_pointer_glyph;

static bool is_pointer(Lisp_Object x)
{
    return is<image_instance>(x) && as<image_instance>(x)->instance_type == image_type::pointer;
}

void show_mouse_pointer(Lisp_Object x, Lisp_Object pointer)
{
    frame* f = as<frame>(x);
    if (!f->live() || f->pointer_instance == pointer)
        return;
    f->pointer_instance = pointer;
    if (f->type_ops->frame_set_pointer_op)
        f->type_ops->frame_set_pointer_op(f);
}

Lisp_Object show_collection_pointer(Lisp_Object x)
{
    frame* f = as<frame>(x);
    if (!is_window_system_frame(f) || !is<glyph>(gc_pointer_glyph))
        return nil;
    Lisp_Object wanted = glyph_instance_in_window(gc_pointer_glyph, f->selected_win, true);
    Lisp_Object shown = f->pointer_instance;
    if (!is_pointer(wanted) || !is_pointer(shown))
        return nil;
    show_mouse_pointer(x, wanted);
    return shown;
}

constinit forwarded_variable collection_pointer_variables[] = {
    // The glyph for the mouse pointer during garbage collection.
    {"gc-pointer-glyph", gc_pointer_glyph},
};

void late_setup_alloc()
{
    gc_pointer_glyph = make_glyph_internal(shared.pointer);
    define_forwarded_variables(collection_pointer_variables);
}
