// The keyboard focus of a window system. When it moves to another frame, the cursors change at once. That frame is
// selected later, after all earlier events: keys typed before the change still go to the old frame.

#include "console/device.hpp"
#include "console/event_source.hpp"
#include "core/collector.hpp"
#include "core/define.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"

static constinit struct {
    symbol_global select_frame_hook{"select-frame-hook"},
        deselect_frame_hook{"deselect-frame-hook"};
} symbols;

void define_focus_symbols()
{
    define_symbol_globals(symbols);
}

struct focus_change {
    Lisp_Object frame;
    device* d;
    bool gained;

    explicit focus_change(Lisp_Object change)
        : frame(car_of(change)), d(as<device>(car_of(cdr_of(change)))),
          gained(cdr_of(cdr_of(change)) != nil)
    {
    }
};

static bool is_live_frame(Lisp_Object x)
{
    return is<frame>(x) && as<frame>(x)->live();
}

static void redraw_cursor(Lisp_Object f)
{
    if (is_live_frame(f))
        redraw_frame_cursor(as<frame>(f), true);
}

void apply_focus_change(Lisp_Object data)
{
    focus_change change(data);
    device* d = change.d;
    if (!d->live())
        return;
    d->focus_given_frame = nil;
    Lisp_Object previous = d->focus_frame;
    if (!change.gained) {
        d->focus_frame = nil;
        redraw_cursor(previous);
        return;
    }
    if (!is_live_frame(change.frame))
        return;
    if (Lisp_Object minibuffer = as<frame>(change.frame)->minibuf_win; is_window(minibuffer))
        mark_window_for_regeneration(as<window>(minibuffer));
    if (previous == change.frame)
        return;
    d->focus_frame = nil;
    redraw_cursor(previous);
    d->focus_frame = change.frame;
    redraw_cursor(change.frame);
}

static void select_its_window(Lisp_Object f)
{
    select_window(frame_selected_window(f));
}

static Lisp_Object restore_after_focus_select(Lisp_Object f)
{
    if (is_live_frame(f))
        select_its_window(f);
    return nil;
}

void apply_focus_change_deferred(Lisp_Object data)
{
    gc_protect guard(data);
    focus_change change(data);
    device* d = change.d;
    if (!d->live())
        return;
    Lisp_Object previous = d->focus_selected_frame;
    if (!change.gained) {
        d->focus_selected_frame = nil;
        if (previous != nil)
            run_hook_symbol(symbols.deselect_frame_hook);
        return;
    }
    if (!is_live_frame(change.frame))
        return;
    d->focus_selected_frame = change.frame;
    if (previous != change.frame && is_live_frame(previous)) {
        int depth = binding_depth();
        push_unwind_handler(restore_after_focus_select, change.frame);
        select_its_window(previous);
        run_hook_symbol(symbols.deselect_frame_hook);
        unwind_to_depth(depth);
    } else {
        select_its_window(change.frame);
    }
    if (previous != change.frame)
        run_hook_symbol(symbols.select_frame_hook);
}
