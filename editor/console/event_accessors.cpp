#include "console/console_type.hpp"
#include "console/event.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "display/toolbar.hpp"
#include "text/buffer.hpp"
#include "text/letters.hpp"

using enum event_type_code;

// Returns OBJECT if TEST accepts its type. Otherwise signals an error; the debugger may return another object.
template <class Test>
static const event* checked_event(Lisp_Object object, Lisp_Object predicate, Test test)
{
    while (!test(as_event(ensure_live_event(object))->type_code))
        object = signal_wrong_type_for_test(predicate, object);
    return as_event(object);
}

static bool is_button(event_type_code type)
{
    return type == button_press || type == button_release;
}
static bool is_mouse(event_type_code type)
{
    return is_button(type) || type == pointer_motion;
}

static const event* key_argument(Lisp_Object object)
{
    return checked_event(object, event_symbol.key_press_event_p,
                         [](event_type_code type) { return type == key_press; });
}
static const event* button_argument(Lisp_Object object)
{
    return checked_event(object, event_symbol.button_event_p, is_button);
}
static const event* mouse_argument(Lisp_Object object)
{
    return checked_event(object, event_symbol.mouse_event_p, is_mouse);
}
static const event* function_event_argument(Lisp_Object object)
{
    return checked_event(
        object, intern_zstring("timeout-or-eval-event-p"), [](event_type_code type) {
            return type == timeout || type == event_type_code::eval || type == misc_user;
        });
}

// ---- Fields

// (event-type EVENT)
// Return the type of EVENT, or nil for an empty one.
// It is `key-press', `button-press', `button-release', `motion', `process',
// `timeout', `magic', `eval' or `misc-user'.
static Lisp_Object event_type(Lisp_Object object)
{
    switch (as_event(ensure_live_event(object))->type_code) {
    case key_press:
        return event_symbol.key_press;
    case button_press:
        return event_symbol.button_press;
    case button_release:
        return event_symbol.button_release;
    case pointer_motion:
        return shared.motion;
    case event_type_code::process:
        return shared.process;
    case timeout:
        return shared.timeout;
    case magic:
    case magic_eval:
        return shared.magic;
    case event_type_code::eval:
        return shared.eval;
    case misc_user:
        return event_symbol.misc_user;
    default:
        return nil;
    }
}

// (event-timestamp EVENT)
// Return the window system's time of EVENT in milliseconds, 0 for input of terminals.
// Only the bits that fit into an integer are kept.
static Lisp_Object event_timestamp(Lisp_Object object)
{
    return box_int(as_event(ensure_live_event(object))->timestamp & 0x7ffffff);
}

// (event-key EVENT)
// Return the key of the key-press event EVENT: a character, or the symbol of a function key.
static Lisp_Object event_key(Lisp_Object object)
{
    return key_argument(object)->key.keysym;
}

// Without a window system there are no mouse buttons.
static bool mouse_is_known()
{
    return lookup_console_type(shared.x, errb_mode::quiet) != nullptr;
}

// (event-button EVENT)
// Return the number of the mouse button of EVENT.
static Lisp_Object event_button(Lisp_Object object)
{
    const event* e = button_argument(object);
    return box_int(mouse_is_known() ? e->button.button : 0);
}

static int modifier_bits(Lisp_Object object)
{
    const event* e =
        checked_event(object, intern_zstring("key-or-mouse-event-p"),
                      [](event_type_code type) { return type == key_press || is_mouse(type); });
    return e->type_code == key_press        ? e->key.modifiers
           : e->type_code == pointer_motion ? e->motion.modifiers
                                            : e->button.modifiers;
}

// (event-modifier-bits EVENT)
// Return the modifiers of the key or mouse event EVENT as a number.
// It is the sum of 1 for control, 2 for meta, 4 for super, 8 for hyper, 16
// for alt and 32 for shift.
static Lisp_Object event_modifier_bits(Lisp_Object object)
{
    return box_int(modifier_bits(object));
}

// (event-modifiers EVENT)
// Return the list of the modifiers of the key or mouse event EVENT.
static Lisp_Object event_modifiers(Lisp_Object object)
{
    int bits = modifier_bits(object);
    const char* const names[] = {"control", "meta", "super", "hyper", "alt", "shift"};
    Lisp_Object result = nil;
    for (int i = 5; i >= 0; --i)
        if (bits & 1 << i)
            result = cons(intern_zstring(names[i]), result);
    return result;
}

// (event-channel EVENT)
// Return the console, frame or window that EVENT came from, or nil.
static Lisp_Object event_channel(Lisp_Object object)
{
    return as_event(ensure_live_event(object))->channel;
}

// (event-process EVENT)
// Return the process that EVENT is about.
// EVENT must be a process event. It means that the process has output to
// read, or that its output has ended.
static Lisp_Object event_process(Lisp_Object object)
{
    const event* e = checked_event(object, event_symbol.process_event_p, [](event_type_code type) {
        return type == event_type_code::process;
    });
    return e->process.process;
}

// (event-function EVENT)
// Return the function that the timeout, eval or misc-user event EVENT calls.
static Lisp_Object event_function(Lisp_Object object)
{
    const event* e = function_event_argument(object);
    return e->type_code == timeout ? e->timeout.function : e->eval.function;
}

// (event-object EVENT)
// Return the argument that the timeout, eval or misc-user event EVENT calls its function with.
static Lisp_Object event_object(Lisp_Object object)
{
    const event* e = function_event_argument(object);
    return e->type_code == timeout ? e->timeout.object : e->eval.object;
}

// ---- Where the pointer is

bool event_pixel_position(const event* e, int* x, int* y, bool relative_to_window)
{
    if (!is_mouse(e->type_code))
        return false;
    bool is_motion = e->type_code == pointer_motion;
    *x = is_motion ? e->motion.x : e->button.x;
    *y = is_motion ? e->motion.y : e->button.y;
    if (!is<frame>(e->channel) || !as<frame>(e->channel)->live())
        return true;
    frame* f = as<frame>(e->channel);
    if (!relative_to_window) {
        *y -= f->toolbar_px[int(toolbar_position::top)];
        *x -= f->toolbar_px[int(toolbar_position::left)];
    } else if (window* w = window_at_pixel(*x, *y, f->root_win)) {
        *x -= w->left_px;
        *y -= w->top_px;
    }
    return true;
}

static pixel_location event_locate_in_frame(Lisp_Object object)
{
    const event* e = mouse_argument(object);
    if (!is<frame>(e->channel) || !as<frame>(e->channel)->live())
        return {location_code::outside, 0, 0, 0, 0, nullptr, 0, 0, -1, nil, nil};
    bool is_motion = e->type_code == pointer_motion;
    pixel_location found =
        locate_pixel_in_frame(as<frame>(e->channel), is_motion ? e->motion.x : e->button.x,
                              is_motion ? e->motion.y : e->button.y);
    if (found.code == location_code::outside || found.code == location_code::nothing)
        found.position = 0;
    else if (found.over && found.over->shown_buffer == nil)
        found.over = nullptr;
    return found;
}

static Lisp_Object pixel_position(Lisp_Object object, bool relative_to_window, bool vertical)
{
    int x, y;
    event_pixel_position(mouse_argument(object), &x, &y, relative_to_window);
    return box_int(vertical ? y : x);
}

// (event-window-x-pixel EVENT)
// Return the column of pixels of the mouse event EVENT within the window that it is over.
static Lisp_Object event_window_x_pixel(Lisp_Object event)
{
    return pixel_position(event, true, false);
}

// (event-window-y-pixel EVENT)
// Return the row of pixels of the mouse event EVENT within the window that it is over.
static Lisp_Object event_window_y_pixel(Lisp_Object event)
{
    return pixel_position(event, true, true);
}

// (event-x-pixel EVENT)
// Return the column of pixels of the mouse event EVENT within its frame, not counting toolbars.
static Lisp_Object event_x_pixel(Lisp_Object event)
{
    return pixel_position(event, false, false);
}

// (event-y-pixel EVENT)
// Return the row of pixels of the mouse event EVENT within its frame, not counting toolbars.
static Lisp_Object event_y_pixel(Lisp_Object event)
{
    return pixel_position(event, false, true);
}

// (event-over-text-area-p EVENT)
// Return t if the mouse event EVENT is over the text area of a window.
static Lisp_Object event_over_text_area_p(Lisp_Object event)
{
    location_code code = event_locate_in_frame(event).code;
    return box_bool(code == location_code::text || code == location_code::nothing);
}

// (event-over-modeline-p EVENT)
// Return t if the mouse event EVENT is over a mode line.
Lisp_Object event_over_modeline_p(Lisp_Object event)
{
    return box_bool(event_locate_in_frame(event).code == location_code::modeline);
}

// (event-over-border-p EVENT)
// Return t if the mouse event EVENT is over the inner border of its frame.
static Lisp_Object event_over_border_p(Lisp_Object event)
{
    return box_bool(event_locate_in_frame(event).code == location_code::border);
}

// (event-over-toolbar-p EVENT)
// Return t if the mouse event EVENT is over a toolbar.
Lisp_Object event_over_toolbar_p(Lisp_Object event)
{
    return box_bool(event_locate_in_frame(event).code == location_code::toolbar);
}

// (event-window EVENT)
// Return the window that the mouse event EVENT is over, or nil.
Lisp_Object event_window(Lisp_Object event)
{
    window* w = event_locate_in_frame(event).over;
    return w ? to_lisp(w) : nil;
}

// Returns the start of the letter at POSITION. If the text has changed since it was drawn, POSITION may be in the
// middle of a letter.
static Lisp_Object letter_at(const pixel_location& found, int position)
{
    if (!found.over || !position)
        return nil;
    const buffer* b = as<buffer>(found.over->shown_buffer);
    return box_int(position > b->begv_char ? letter_beginning(b, position) : position);
}

// (event-point EVENT)
// Return the position in the buffer of the character that the mouse event EVENT is over, or nil.
Lisp_Object event_point(Lisp_Object event)
{
    pixel_location found = event_locate_in_frame(event);
    return letter_at(found, found.position);
}

// (event-closest-point EVENT)
// Return the position in the buffer that is closest to the mouse event EVENT, or nil.
static Lisp_Object event_closest_point(Lisp_Object event)
{
    pixel_location found = event_locate_in_frame(event);
    return letter_at(found, found.closest_position);
}

// (event-x EVENT)
// Return the column of the character that the mouse event EVENT is over, in its window.
static Lisp_Object event_x(Lisp_Object event)
{
    return box_int(event_locate_in_frame(event).column);
}

// (event-y EVENT)
// Return the line of the character that the mouse event EVENT is over, in its window.
static Lisp_Object event_y(Lisp_Object event)
{
    return box_int(event_locate_in_frame(event).row);
}

// (event-modeline-position EVENT)
// Return the position in a mode line's text that the mouse event EVENT is over, or nil.
// The first character has position 1. Blanks added as padding have position 0.
Lisp_Object event_modeline_position(Lisp_Object event)
{
    int position = event_locate_in_frame(event).modeline_position;
    return position < 0 ? nil : box_int(position);
}

// (event-glyph EVENT)
// Return the glyph that the mouse event EVENT is over, or nil.
static Lisp_Object event_glyph(Lisp_Object event)
{
    pixel_location found = event_locate_in_frame(event);
    return found.over && is_glyph(found.glyph) ? found.glyph : nil;
}

// (event-glyph-extent EVENT)
// Return the extent of the glyph that the mouse event EVENT is over, or nil.
Lisp_Object event_glyph_extent(Lisp_Object event)
{
    pixel_location found = event_locate_in_frame(event);
    return found.over && is<extent>(found.extent) ? found.extent : nil;
}

static Lisp_Object position_in_glyph(Lisp_Object event, int pixel_location::* coordinate)
{
    pixel_location found = event_locate_in_frame(event);
    return found.over && is<extent>(found.extent) ? box_int(found.*coordinate) : nil;
}

// (event-glyph-x-pixel EVENT)
// Return how many pixels the mouse event EVENT is from the left edge of the glyph that it is over.
// Return nil if it is not over the glyph of an extent.
static Lisp_Object event_glyph_x_pixel(Lisp_Object event)
{
    return position_in_glyph(event, &pixel_location::object_x);
}

// (event-glyph-y-pixel EVENT)
// Return how many pixels the mouse event EVENT is from the top edge of the glyph that it is over.
// Return nil if it is not over the glyph of an extent.
static Lisp_Object event_glyph_y_pixel(Lisp_Object event)
{
    return position_in_glyph(event, &pixel_location::object_y);
}

// (event-toolbar-button EVENT)
// Return the button of a toolbar that the mouse event EVENT is over, or nil.
static Lisp_Object event_toolbar_button(Lisp_Object event)
{
    if (!mouse_is_known())
        return nil;
    pixel_location found = event_locate_in_frame(event);
    return found.code == location_code::toolbar ? found.glyph : nil;
}

// (event-properties EVENT)
// Return a property list that describes EVENT.
static Lisp_Object event_properties(Lisp_Object object)
{
    const event* e = as_event(ensure_live_event(object));
    Lisp_Object list = list_of_two(shared.timestamp, event_timestamp(object));
    gc_protect guard(object, list);
    auto push = [&](Lisp_Object property, Lisp_Object value) {
        list = prepend_two(property, value, list);
    };
    switch (e->type_code) {
    case key_press:
        push(shared.modifiers, event_modifiers(object));
        push(shared.key, e->key.keysym);
        break;
    case button_press:
    case button_release:
        push(shared.y, event_y_pixel(object));
        push(shared.x, event_x_pixel(object));
        push(shared.modifiers, event_modifiers(object));
        push(shared.button, event_button(object));
        break;
    case pointer_motion:
        push(shared.modifiers, event_modifiers(object));
        push(shared.y, event_y_pixel(object));
        push(shared.x, event_x_pixel(object));
        break;
    case event_type_code::process:
        push(shared.process, e->process.process);
        break;
    case timeout:
        push(shared.object, e->timeout.object);
        push(shared.function, e->timeout.function);
        push(shared.id, box_int(e->timeout.timeout_id));
        break;
    case event_type_code::eval:
    case misc_user:
        push(shared.object, e->eval.object);
        push(shared.function, e->eval.function);
        break;
    default:
        break;
    }
    push(shared.channel, e->channel);
    return list;
}

constinit primitive event_accessors[] = {
    {"event-type", event_type},
    {"event-timestamp", event_timestamp},
    {"event-key", event_key},
    {"event-button", event_button},
    {"event-modifier-bits", event_modifier_bits},
    {"event-modifiers", event_modifiers},
    {"event-channel", event_channel},
    {"event-process", event_process},
    {"event-function", event_function},
    {"event-object", event_object},
    {"event-window-x-pixel", event_window_x_pixel},
    {"event-window-y-pixel", event_window_y_pixel},
    {"event-x-pixel", event_x_pixel},
    {"event-y-pixel", event_y_pixel},
    {"event-over-text-area-p", event_over_text_area_p},
    {"event-over-modeline-p", event_over_modeline_p},
    {"event-over-border-p", event_over_border_p},
    {"event-over-toolbar-p", event_over_toolbar_p},
    {"event-window", event_window},
    {"event-point", event_point},
    {"event-closest-point", event_closest_point},
    {"event-x", event_x},
    {"event-y", event_y},
    {"event-modeline-position", event_modeline_position},
    {"event-glyph", event_glyph},
    {"event-glyph-extent", event_glyph_extent},
    {"event-glyph-x-pixel", event_glyph_x_pixel},
    {"event-glyph-y-pixel", event_glyph_y_pixel},
    {"event-toolbar-button", event_toolbar_button},
    {"event-properties", event_properties},
};

void define_event_accessors()
{
    define_primitives(event_accessors);
}
