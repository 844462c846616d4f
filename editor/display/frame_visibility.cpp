// Shows, hides and stacks frames, and finds and moves the mouse. The console type does the work.
// Terminals implement little of it, because they have no mouse and show one frame.

#include "console/event.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "display/frame.hpp"
#include "display/image.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"

static constinit struct {
    symbol_global hidden{"hidden"}, image_instance_p{"image-instance-p"},
        pointer_image_instance_p{"pointer-image-instance-p"};
} symbols;

using frame_operation = void (*console_type_ops::*)(frame* f);

template <frame_operation... operations> static void ask_console_type(frame* f)
{
    ((f->type_ops->*operations ? (f->type_ops->*operations)(f) : void()), ...);
}

// ---- Visibility

// (make-frame-visible &optional FRAME)
// Show FRAME, by default the selected one.
// Return FRAME.
Lisp_Object make_frame_visible(Lisp_Object frame)
{
    ask_console_type<&console_type_ops::frame_show_op>(resolve_frame_arg(frame));
    return frame;
}

// (deiconify-frame &optional FRAME)
// Show FRAME, by default the selected one, even if it is an icon.
// Return FRAME.
static Lisp_Object deiconify_frame(Lisp_Object frame)
{
    return make_frame_visible(frame);
}

// (make-frame-invisible &optional FRAME FORCE)
// Remove FRAME, by default the selected one, from the screen.
// Signal an error if no other frame is visible or an icon, unless FORCE is non-nil.
static Lisp_Object make_frame_invisible(Lisp_Object frame, Lisp_Object force)
{
    ::frame* f = resolve_frame_arg(frame);
    if (force == nil && !other_visible_frame_p(f))
        signal_error_formatted("Attempt to make invisible the sole visible or iconified frame");
    move_questions(f->minibuf_win, device_of(f)->selected_frame); // F can't show them any more
    ask_console_type<&console_type_ops::frame_hide_op>(f);
    return nil;
}

// (iconify-frame &optional FRAME)
// Turn FRAME, by default the selected one, into an icon.
static Lisp_Object iconify_frame(Lisp_Object frame)
{
    ::frame* f = resolve_frame_arg(frame);
    move_questions(f->minibuf_win, device_of(f)->selected_frame); // an icon can't show them
    ask_console_type<&console_type_ops::frame_iconify_op>(f);
    return nil;
}

// (raise-frame &optional FRAME)
// Show FRAME, by default the selected one, in front of the others.
static Lisp_Object raise_frame(Lisp_Object frame)
{
    ask_console_type<&console_type_ops::frame_show_op, &console_type_ops::frame_raise_op>(
        resolve_frame_arg(frame));
    return nil;
}

// (lower-frame &optional FRAME)
// Put FRAME, by default the selected one, behind the others.
static Lisp_Object lower_frame(Lisp_Object frame)
{
    ask_console_type<&console_type_ops::frame_lower_op>(resolve_frame_arg(frame));
    return nil;
}

// (frame-visible-p &optional FRAME)
// Return t if FRAME, by default the selected one, is on the screen.
// Return `hidden' if other windows cover it, and nil if it is not on the screen.
static Lisp_Object frame_visible_p(Lisp_Object frame)
{
    ::frame* f = resolve_frame_arg(frame);
    auto ask = f->type_ops->frame_visible_p_op;
    int visibility = ask ? ask(f) : f->visibility;
    return visibility < 0 ? symbols.hidden : box_bool(visibility > 0);
}

// (frame-totally-visible-p &optional FRAME)
// Return t if nothing covers FRAME, by default the selected one.
static Lisp_Object frame_totally_visible_p(Lisp_Object frame)
{
    ::frame* f = resolve_frame_arg(frame);
    auto ask = f->type_ops->frame_fully_visible_p_op;
    return box_bool(ask ? ask(f) : f->visibility != 0);
}

// (frame-iconified-p &optional FRAME)
// Return t if FRAME, by default the selected one, is an icon.
static Lisp_Object frame_iconified_p(Lisp_Object frame)
{
    ::frame* f = resolve_frame_arg(frame);
    if (f->visibility != 0)
        return nil;
    auto ask = f->type_ops->frame_iconified_p_op;
    f->iconified = ask && ask(f);
    return box_bool(f->iconified);
}

// (visible-frame-list &optional DEVICE)
// Return a list of the visible frames of DEVICE, or of all devices if it is nil.
static Lisp_Object visible_frame_list(Lisp_Object device)
{
    Lisp_Object result = nil;
    for_every_frame([&](frame* f) {
        if (f->visibility != 0 && (device == nil || f->owner_device == device))
            result = cons(to_lisp(f), result);
    });
    return result;
}

// (set-frame-position FRAME XOFFSET YOFFSET)
// Move FRAME to XOFFSET, YOFFSET on the screen, in pixels.
// Negative values count from the right and bottom edges.
static Lisp_Object set_frame_position(Lisp_Object frame, Lisp_Object x, Lisp_Object y)
{
    ::frame* f = resolve_frame_arg(frame);
    check_integer(x);
    check_integer(y);
    if (f->type_ops->frame_set_position_op)
        f->type_ops->frame_set_position_op(f, unbox_int(x), unbox_int(y));
    return t;
}

// ---- The mouse

struct mouse_place {
    int answer; // 1: the mouse is on `frame'; 0: it is on no frame; -1: not known
    Lisp_Object frame = nil;
    int x = 0, y = 0;
    window* over = nullptr;
};

static mouse_place ask_for_mouse(Lisp_Object device)
{
    ::device* d = resolve_device_arg(device);
    mouse_place place{-1};
    if (d->ops->frame_get_pointer_pos_op)
        place.answer = d->ops->frame_get_pointer_pos_op(d, &place.frame, &place.x, &place.y);
    if (place.answer < 0) {
        place.frame = d->selected_frame;
        if (place.frame != nil)
            place.over = as<window>(as<frame>(place.frame)->selected_win);
    } else if (place.answer > 0) {
        place.over = window_at_pixel(place.x, place.y, as<frame>(place.frame)->root_win);
    }
    return place;
}

static Lisp_Object mouse_list(const mouse_place& place, Lisp_Object x, Lisp_Object y)
{
    return cons(place.over ? to_lisp(place.over) : nil, cons(x, y));
}

static Lisp_Object mouse_list_in_pixels(const mouse_place& place)
{
    if (place.answer <= 0 || !place.over)
        return mouse_list(place, nil, nil);
    return mouse_list(place, box_int(place.x - place.over->left_px),
                      box_int(place.y - place.over->top_px));
}

// (mouse-pixel-position &optional DEVICE)
// Return the position of the mouse, in pixels from the corner of its window: (WINDOW X . Y).
// All three are nil if the mouse is over no window. If its position is not known, as on
// terminals, WINDOW is the selected window, and X and Y are nil.
static Lisp_Object mouse_pixel_position(Lisp_Object device)
{
    return mouse_list_in_pixels(ask_for_mouse(device));
}

// (mouse-position &optional DEVICE)
// Return the position of the mouse, in characters from the corner of its window: (WINDOW X . Y).
// Where the window shows no text, X and Y are in pixels. Values that are not known are nil.
static Lisp_Object mouse_position(Lisp_Object device)
{
    mouse_place place = ask_for_mouse(device);
    if (place.answer <= 0 || !place.over)
        return mouse_list(place, nil, nil);
    pixel_location location = locate_pixel_in_frame(frame_of(place.over), place.x, place.y);
    if (location.code == location_code::nothing)
        return mouse_list_in_pixels(place);
    return mouse_list(place, box_int(location.column), box_int(location.row));
}

// (mouse-position-as-motion-event &optional DEVICE)
// Return a motion event for the current position of the mouse, or nil if it is on no frame.
static Lisp_Object mouse_position_as_motion_event(Lisp_Object device)
{
    mouse_place place = ask_for_mouse(device);
    if (place.answer <= 0)
        return nil;
    Lisp_Object result = make_event();
    event* e = as_event(result);
    e->type_code = event_type_code::pointer_motion;
    e->channel = place.frame;
    e->motion = {place.x, place.y, 0};
    return result;
}

static Lisp_Object warp_mouse(Lisp_Object window, Lisp_Object x, Lisp_Object y, bool pixels)
{
    ::window* w = resolve_window_or_selected(window);
    check_integer(x);
    check_integer(y);
    int pixel_x = unbox_int(x), pixel_y = unbox_int(y);
    if (!pixels)
        window_cell_to_pixel(w, pixel_x, pixel_y, &pixel_x, &pixel_y);
    if (auto warp = frame_of(w)->type_ops->frame_set_pointer_pos_op)
        warp(w, pixel_x, pixel_y);
    return nil;
}

// (set-mouse-position WINDOW X Y)
// Move the mouse to the character in column X, line Y of WINDOW.
static Lisp_Object set_mouse_position(Lisp_Object window, Lisp_Object x, Lisp_Object y)
{
    return warp_mouse(window, x, y, false);
}

// (set-mouse-pixel-position WINDOW X Y)
// Move the mouse to X, Y in WINDOW, in pixels from its upper left corner.
static Lisp_Object set_mouse_pixel_position(Lisp_Object window, Lisp_Object x, Lisp_Object y)
{
    return warp_mouse(window, x, y, true);
}

// (set-frame-pointer FRAME IMAGE-INSTANCE)
// Use IMAGE-INSTANCE as the mouse pointer on FRAME, by default the selected one.
static Lisp_Object set_frame_pointer(Lisp_Object frame, Lisp_Object image)
{
    ::frame* f = resolve_frame_arg(frame);
    if (!is<image_instance>(image))
        signal_wrong_type(symbols.image_instance_p, image);
    if (as<image_instance>(image)->instance_type != image_type::pointer)
        image = signal_wrong_type_continuable(symbols.pointer_image_instance_p, image);
    if (image != f->pointer_instance) {
        f->pointer_instance = image;
        ask_console_type<&console_type_ops::frame_set_pointer_op>(f);
    }
    return nil;
}

constinit primitive frame_visibility_primitives[] = {
    {"make-frame-visible", make_frame_visible, required(0)},
    {"deiconify-frame", deiconify_frame, required(0)},
    {"make-frame-invisible", make_frame_invisible, required(0)},
    {"iconify-frame", iconify_frame, required(0), interactive("")},
    {"raise-frame", raise_frame, required(0), interactive("")},
    {"lower-frame", lower_frame, required(0), interactive("")},
    {"frame-visible-p", frame_visible_p, required(0)},
    {"frame-totally-visible-p", frame_totally_visible_p, required(0)},
    {"frame-iconified-p", frame_iconified_p, required(0)},
    {"visible-frame-list", visible_frame_list, required(0)},
    {"set-frame-position", set_frame_position},
    {"mouse-pixel-position", mouse_pixel_position, required(0)},
    {"mouse-position", mouse_position, required(0)},
    {"mouse-position-as-motion-event", mouse_position_as_motion_event, required(0)},
    {"set-mouse-position", set_mouse_position},
    {"set-mouse-pixel-position", set_mouse_pixel_position},
    {"set-frame-pointer", set_frame_pointer},
};

void define_frame_visibility_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(frame_visibility_primitives);
}
