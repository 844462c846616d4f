// Handles the X events stored in magic events, such as focus, visibility, exposure and selections.

#include "console/event_source.hpp"
#include "core/allocate.hpp"
#include "display/change_flags.hpp"
#include "lisp/calls.hpp"

#include "widgets/menu_widget.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_output.hpp"
#include "x11/x_scrollbar.hpp"
#include "x11/x_selection.hpp"
#include "x11/x_selection_data.hpp"

static constinit struct {
    symbol_global mouse_enter_frame_hook{"mouse-enter-frame-hook"},
        mouse_leave_frame_hook{"mouse-leave-frame-hook"}, map_frame_hook{"map-frame-hook"},
        unmap_frame_hook{"unmap-frame-hook"}, frame_iconified_p{"frame-iconified-p"},
        delete_frame{"delete-frame"};
} symbols;

void define_x_magic_event_symbols()
{
    define_symbol_globals(symbols);
}

// ---- Visibility

// 1: visible; -1: covered by other windows; 0: not on the screen.
static void set_frame_visibility_state(frame* f, int visibility)
{
    int old = f->visibility;
    if (old == visibility)
        return;
    f->visibility = visibility;
    if (visibility > 0 || old == 0)
        mark_frame_changed(f, change_kind::window_tree);
    run_hook_with_values(visibility ? symbols.map_frame_hook : symbols.unmap_frame_hook,
                         to_lisp(f));
}

static void note_visibility(frame* f, const XVisibilityEvent& e)
{
    if (e.window != XtWindow(x_data(f)->shell))
        return;
    x_data(f)->fully_visible = e.state == VisibilityUnobscured;
    set_frame_visibility_state(f, e.state == VisibilityFullyObscured ? -1 : 1);
}

static void note_unmapped(frame* f)
{
    x_data(f)->fully_visible = false;
    x_stop_scrollbars(f);
    set_frame_visibility_state(f, 0);
    if (f->live())
        call_lisp(symbols.frame_iconified_p, to_lisp(f));
}

static void note_mapped(frame* f, const XMapEvent& e)
{
    XWindowAttributes attributes;
    if (XGetWindowAttributes(e.display, e.window, &attributes) &&
        attributes.map_state == IsViewable) {
        x_data(f)->fully_visible = true;
        set_frame_visibility_state(f, 1);
    } else {
        call_lisp(symbols.frame_iconified_p, to_lisp(f));
    }
}

// The toolkit does not notice when the window manager moves the shell.
static void note_position(frame* f, const XConfigureEvent& e)
{
    Widget shell = x_data(f)->shell;
    if (e.window != XtWindow(shell) || (e.x == 0 && e.y == 0 && !e.send_event))
        return;
    shell->core.x = Position(e.x);
    shell->core.y = Position(e.y);
}

// ---- Focus and the window manager

static void change_focus(frame* f, bool gained)
{
    x_data(device_of(f))->sticky = {};
    Lisp_Object change = cons(to_lisp(f), cons(f->owner_device, box_bool(gained)));
    gc_protect guard(change);
    apply_focus_change(change);
    queue_magic_eval_event(apply_focus_change_deferred, change);
}

// A click on another program's window closes an open menu. On Wayland desktops, the editor does not see this click, only
// that the focus is gone.
static void close_menu_without_focus(const frame* f)
{
    Display* display = x_display(f);
    if (!xzw_menu_is_open(display))
        return;
    Window focus;
    int revert_to;
    XGetInputFocus(display, &focus, &revert_to);
    if (focus != PointerRoot && !x_frame_of_any_window(device_of(f), focus))
        xzw_menu_close_open(display);
}

static void x_on_client_message(frame* f, const XClientMessageEvent& e)
{
    const x_device_data* data = x_data(device_of(f));
    if (e.message_type != data->WM_PROTOCOLS)
        return;
    Atom protocol = Atom(e.data.l[0]);
    if (protocol == data->WM_DELETE_WINDOW)
        queue_misc_user_event(to_lisp(f), shared.eval,
                              list_of_three(symbols.delete_frame, to_lisp(f), t));
    else if (protocol == data->WM_TAKE_FOCUS)
        change_focus(f, true);
}

// ---- Dispatch

void x_dispatch_magic_event(event* e)
{
    frame* f = as<frame>(e->channel);
    if (!f->live() || !x_data(f))
        return;
    XEvent x = kept_x_event(e);
    switch (x.type) {
    case EnterNotify:
    case LeaveNotify:
        // Ignore the events of windows inside of the shell.
        if (x.xcrossing.detail != NotifyInferior &&
            x.xcrossing.window == XtWindow(x_data(f)->shell))
            run_hook_with_values(x.type == EnterNotify ? symbols.mouse_enter_frame_hook
                                                       : symbols.mouse_leave_frame_hook,
                                 to_lisp(f));
        return;
    case FocusOut:
        close_menu_without_focus(f);
        [[fallthrough]];
    case FocusIn:
        return change_focus(f, x.type == FocusIn);
    case Expose:
    case GraphicsExpose:
        return x_repair_area(f, x.xexpose.x, x.xexpose.y, x.xexpose.width, x.xexpose.height);
    case VisibilityNotify:
        return note_visibility(f, x.xvisibility);
    case UnmapNotify:
        return note_unmapped(f);
    case MapNotify:
        return note_mapped(f, x.xmap);
    case ConfigureNotify:
        return note_position(f, x.xconfigure);
    case DestroyNotify:
        return selection_partner::note_destroyed(x.xdestroywindow);
    case PropertyNotify:
        return x_on_property_notify(&x.xproperty);
    case SelectionClear:
        return x_on_selection_clear(&x.xselectionclear);
    case SelectionRequest:
        return x_on_selection_request(&x.xselectionrequest);
    case SelectionNotify:
        return x_on_selection_notify(&x.xselection);
    case ClientMessage:
        return x_on_client_message(f, x.xclient);
    }
}
