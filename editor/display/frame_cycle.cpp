// The cyclic order of frames, and which frames and devices take part in it.

#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "display/frame.hpp"
#include "display/start_up_steps.hpp"

static constinit struct {
    symbol_global visible{"visible"}, iconic{"iconic"}, invisible{"invisible"},
        visible_iconic{"visible-iconic"}, invisible_iconic{"invisible-iconic"}, nomini{"nomini"},
        visible_nomini{"visible-nomini"}, iconic_nomini{"iconic-nomini"},
        invisible_nomini{"invisible-nomini"}, visible_iconic_nomini{"visible-iconic-nomini"},
        invisible_iconic_nomini{"invisible-iconic-nomini"}, window_system{"window-system"};
} symbols;

enum frame_state {
    is_visible = 1,
    is_not_visible = 2, // iconified or invisible
    is_iconic = 4,
    is_invisible = 8,
    any_state = 15
};

static const struct {
    const symbol_global& name;
    int states;
    bool minibuffer_only_too;
} frame_types[] = {
    {symbols.visible, is_visible, true},
    {symbols.iconic, is_iconic, true},
    {symbols.invisible, is_invisible, true},
    {symbols.visible_iconic, is_visible | is_iconic, true},
    {symbols.invisible_iconic, is_not_visible, true},
    {symbols.nomini, any_state, false},
    {symbols.visible_nomini, is_visible, false},
    {symbols.iconic_nomini, is_iconic, false},
    {symbols.invisible_nomini, is_invisible, false},
    {symbols.visible_iconic_nomini, is_visible | is_iconic, false},
    {symbols.invisible_iconic_nomini, is_not_visible, false},
};

static int states_of(const frame* f)
{
    int states = f->visibility != 0 ? is_visible : is_not_visible;
    if (f->iconified)
        return states | is_iconic;
    return f->visibility != 0 ? states : states | is_invisible;
}

static bool frame_qualifies_for_cycle(frame* f, Lisp_Object type)
{
    if (is_window(type)) {
        window* w = resolve_window_or_selected(type);
        return f->minibuf_win == type &&
               (w->owner_frame == to_lisp(f) || w->owner_frame == f->focus_target);
    }
    if (type == nil)
        type = symbols.nomini;
    else if (type == box_int(0))
        type = symbols.visible_iconic;
    for (const auto& row : frame_types)
        if (type == row.name)
            return (states_of(f) & row.states) &&
                   (row.minibuffer_only_too || !f->minibuffer_only());
    return true;
}

bool device_matches_frame_spec(Lisp_Object frame, Lisp_Object device, Lisp_Object spec)
{
    const ::device* d = as<::device>(device);
    Lisp_Object type = d->ops->console_type_symbol;
    if (spec == symbols.window_system)
        return type == shared.x;
    if (spec == nil)
        spec = device_of(as<::frame>(frame))->console;
    if (is<::device>(spec))
        return spec == device;
    if (is<console>(spec))
        return spec == d->console;
    return !is_symbol(spec) || !valid_console_type_p(spec) || type == spec;
}

// Call FUNCTION for the frames of all matching devices, until it returns true. Skip the frame of a stream console,
// which nobody sees, unless it is START.
template <class Function>
static bool visit_frames(frame* start, Lisp_Object device_spec, Function function)
{
    bool done = false;
    for_each_device([&](device* d) {
        if (done || (d->ops == &stream_console_type && !is_stream_frame(start)) ||
            !device_matches_frame_spec(to_lisp(start), to_lisp(d), device_spec))
            return;
        for (Lisp_Object f = d->frame_list; is_cons(f) && !done; f = cdr_of(f))
            done = function(as<frame>(car_of(f)));
    });
    return done;
}

// (next-frame &optional FRAME FRAMETYPE DEVICE-SPEC)
// Return the frame after FRAME, by default the selected one, in the cyclic order.
// FRAMETYPE selects frames by their state: `visible', `iconic', `invisible',
// `visible-iconic' or `invisible-iconic'. Append `-nomini' to exclude frames
// that have only a minibuffer. `nomini' and nil exclude only such frames. 0
// means `visible-iconic', t means all frames, and a window means the frames
// that use it as their minibuffer. DEVICE-SPEC is a device, a console, a
// console type, `window-system', nil for the console of FRAME, or t for all
// devices.
Lisp_Object step_frame_cycle(Lisp_Object frame, Lisp_Object frame_type, Lisp_Object device_spec)
{
    ::frame* start = resolve_frame_arg(frame);
    bool passed = false;
    Lisp_Object found = nil;
    auto is_next = [&](::frame* f) {
        if (!passed) {
            passed = f == start;
            return false;
        }
        if (f == start || frame_qualifies_for_cycle(f, frame_type))
            found = to_lisp(f);
        return found != nil;
    };
    if (!visit_frames(start, device_spec, is_next))
        visit_frames(start, device_spec, is_next);
    return found;
}

// (previous-frame &optional FRAME FRAMETYPE DEVICE-SPEC)
// Return the frame before FRAME in the cyclic order.
// The arguments are those of `next-frame'.
Lisp_Object step_frame_cycle_back(Lisp_Object frame, Lisp_Object frame_type,
                                  Lisp_Object device_spec)
{
    ::frame* start = resolve_frame_arg(frame);
    if (device_spec == symbols.window_system && !valid_console_type_p(shared.x))
        return nil;
    Lisp_Object last = nil;
    visit_frames(start, device_spec, [&](::frame* f) {
        if (f == start && last != nil)
            return true;
        if (frame_qualifies_for_cycle(f, frame_type))
            last = to_lisp(f);
        return false;
    });
    return last != nil ? last : to_lisp(start);
}

bool other_visible_frame_p(frame* f)
{
    Lisp_Object type = is_stream_frame(f) ? t : Lisp_Object(symbols.visible_iconic_nomini);
    return step_frame_cycle(to_lisp(f), type, t) != to_lisp(f);
}

constinit primitive frame_cycle_primitives[] = {
    {"next-frame", step_frame_cycle, required(0)},
    {"previous-frame", step_frame_cycle_back, required(0)},
};

void define_frame_cycle_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(frame_cycle_primitives);
}
