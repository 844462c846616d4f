// Converts X events. Keys, buttons and motion become events of the editor. Other events of a frame
// are stored, and handled when their turn comes (x_magic_events.cpp).

#include "x11/x_events.hpp"

#include "console/console.hpp"
#include "core/allocate.hpp"

#include "widgets/menu_widget.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_frame.hpp"

static bool allow_synthetic_events;

// ---- Modifiers

static uint8_t other_modifiers(unsigned state, const x_keyboard& keyboard)
{
    const struct {
        unsigned mask;
        key_modifier_bits modifier;
    } table[] = {
        {ControlMask, modifier_control},       {keyboard.meta_mask, modifier_meta},
        {keyboard.super_mask, modifier_super}, {keyboard.hyper_mask, modifier_hyper},
        {keyboard.alt_mask, modifier_alt},
    };
    uint8_t result = 0;
    for (const auto& row : table)
        if (state & row.mask)
            result |= row.modifier;
    return result;
}

// Caps Lock counts as Shift. It is ignored, and removed from STATE, in two cases: the event comes from
// the mouse, or a modifier other than Shift is down.
static uint8_t modifiers_of(unsigned* state, bool is_mouse, const x_keyboard& keyboard)
{
    uint8_t modifiers = other_modifiers(*state, keyboard);
    if (modifiers || is_mouse)
        *state &= ~unsigned(LockMask);
    if (*state & (ShiftMask | LockMask))
        modifiers |= modifier_shift;
    return modifiers;
}

static bool is_letter(int c)
{
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
           (c >= 192 && c <= 254 && c != 215 && c != 223 && c != 247);
}

// Whether the event keeps the Shift modifier. The modifier is dropped if Shift has changed the
// keysym, for example from a to A.
static bool shift_matters(const device* d, const XKeyEvent& key, Lisp_Object keysym)
{
    const x_keyboard& keyboard = x_data(d)->keyboard;
    if ((key.state & LockMask) && !(key.state & ShiftMask)) {
        if (!is_integer(keysym))
            return false;
        if (!is_letter(unbox_int(keysym)) && keyboard.lock_keysym != XK_Shift_Lock)
            return false;
    }
    int column = keyboard.mode_switch_mask & key.state ? 2 : 0;
    KeySym plain = x_keysym_of_key(d, KeyCode(key.keycode), column);
    KeySym shifted = x_keysym_of_key(d, KeyCode(key.keycode), column + 1);
    return plain == NoSymbol || shifted == NoSymbol || plain == shifted;
}

// ---- Keys, buttons, motion

static void fill_key(const device* d, const XKeyEvent& key, Lisp_Object keysym, uint8_t modifiers,
                     Lisp_Object command_keysym, event* to)
{
    to->type_code = event_type_code::key_press;
    to->channel = d->console;
    to->timestamp = uint32_t(key.time);
    to->key = {keysym, modifiers, command_keysym};
}

// Produce one key event for each byte of the letter, like a terminal.
static void convert_letter(const device* d, const XKeyEvent& key, const std::string& bytes,
                           Lisp_Object command_keysym, event* to)
{
    for (size_t i = 0; i < bytes.size(); ++i) {
        bool is_last = i == bytes.size() - 1;
        Lisp_Object before = is_last ? nil : make_event();
        fill_key(d, key, box_char(static_cast<unsigned char>(bytes[i])), 0,
                 is_last || command_keysym == box_int(0) ? command_keysym : nil,
                 is_last ? to : as_event(before));
        if (!is_last)
            x_queue_event(before);
    }
}

static bool convert_key(device* d, XKeyEvent& key, event* to)
{
    uint8_t modifiers = modifiers_of(&key.state, false, x_data(d)->keyboard);
    bool has_modifier = modifiers & ~modifier_shift;
    if (x_is_modifier_key(key) || x_key_begins_letter(d, &key, has_modifier))
        return false;
    std::string text;
    KeySym pressed = x_look_up_key(d, &key, &text);
    Lisp_Object command_keysym = x_keysym_to_lisp(x_keysym_of_command(d, key, pressed), false);
    bool is_letter = !text.empty() && ((text[0] & 0x80) || pressed == NoSymbol);
    if (is_letter && !has_modifier && x_data(d)->types_utf_8) {
        convert_letter(d, key, text, pressed == NoSymbol ? box_int(0) : command_keysym, to);
        return true;
    }
    Lisp_Object keysym = has_modifier ? command_keysym : x_keysym_to_lisp(pressed, false);
    if (keysym == nil)
        return false;
    bool is_composed = key.keycode == 0;
    if ((modifiers & modifier_shift) && (is_composed || !shift_matters(d, key, keysym)))
        modifiers &= ~modifier_shift;
    fill_key(d, key, keysym, modifiers, keysym == command_keysym ? box_int(0) : command_keysym, to);
    return true;
}

static bool convert_button(device* d, XButtonEvent button, event* to)
{
    uint8_t modifiers = modifiers_of(&button.state, true, x_data(d)->keyboard);
    frame* f = x_frame_of_window(d, button.window);
    if (!f)
        return false;
    to->type_code = button.type == ButtonPress ? event_type_code::button_press
                                               : event_type_code::button_release;
    to->channel = to_lisp(f);
    to->timestamp = uint32_t(button.time);
    to->button = {int32_t(button.button), modifiers, button.x, button.y};
    return true;
}

static bool convert_motion(device* d, XMotionEvent motion, event* to)
{
    frame* f = x_frame_of_window(d, motion.window);
    if (!f)
        return false;
    // Use the current position of the pointer, because events may be late.
    Window root, child;
    int root_x, root_y, x, y;
    unsigned state;
    if (XQueryPointer(motion.display, motion.window, &root, &child, &root_x, &root_y, &x, &y,
                      &state)) {
        motion.x = x;
        motion.y = y;
        motion.state = state;
    }
    x_data(d)->mouse_timestamp = motion.time;
    uint8_t modifiers = modifiers_of(&motion.state, true, x_data(d)->keyboard);
    to->type_code = event_type_code::pointer_motion;
    to->channel = to_lisp(f);
    to->timestamp = uint32_t(motion.time);
    to->motion = {motion.x, motion.y, modifiers};
    return true;
}

// ---- Magic events

// Call KEEP for each field that is needed to handle the event later. The editor's event record has
// no room for a whole X event.
template <class Function> static void for_each_kept_field(XEvent& e, Function keep)
{
    auto keep_all = [&](auto&... fields) { (keep(fields), ...); };
    keep_all(e.xany.send_event, e.xany.window);
    switch (e.type) {
    case EnterNotify:
    case LeaveNotify:
        return keep_all(e.xcrossing.mode, e.xcrossing.detail);
    case FocusIn:
    case FocusOut:
        return keep_all(e.xfocus.mode, e.xfocus.detail);
    case Expose:
    case GraphicsExpose: // has the same layout
        return keep_all(e.xexpose.x, e.xexpose.y, e.xexpose.width, e.xexpose.height);
    case VisibilityNotify:
        return keep_all(e.xvisibility.state);
    case UnmapNotify:
        return keep_all(e.xunmap.window);
    case MapNotify:
        return keep_all(e.xmap.window);
    case DestroyNotify:
        return keep_all(e.xdestroywindow.window);
    case ConfigureNotify:
        return keep_all(e.xconfigure.window, e.xconfigure.x, e.xconfigure.y);
    case PropertyNotify:
        return keep_all(e.xproperty.atom, e.xproperty.time, e.xproperty.state);
    case SelectionClear:
        return keep_all(e.xselectionclear.selection, e.xselectionclear.time);
    case SelectionRequest:
        return keep_all(e.xselectionrequest.requestor, e.xselectionrequest.selection,
                        e.xselectionrequest.target, e.xselectionrequest.property,
                        e.xselectionrequest.time);
    case SelectionNotify:
        return keep_all(e.xselection.selection, e.xselection.target, e.xselection.property,
                        e.xselection.time);
    case ClientMessage:
        keep_all(e.xclient.message_type, e.xclient.format);
        for (long& word : e.xclient.data.l)
            keep(word);
        return;
    }
}

void keep_x_event(const XEvent& from, event* to)
{
    XEvent copy = from;
    uint32_t* word = to->magic_data;
    *word++ = uint32_t(from.type);
    for_each_kept_field(copy, [&](auto& field) { *word++ = uint32_t(field); });
}

XEvent kept_x_event(const event* e)
{
    XEvent result{};
    const uint32_t* word = e->magic_data;
    result.type = int(*word++);
    for_each_kept_field(result, [&]<class T>(T& field) {
        field = T(std::is_signed_v<T> ? int32_t(*word) : int64_t(*word));
        ++word;
    });
    result.xany.display = x_display(as<frame>(e->channel));
    return result;
}

// Return the window that the event is about. xany.window may be its parent.
static Window concerned_window(const XEvent& e)
{
    switch (e.type) {
    case UnmapNotify:
        return e.xunmap.window;
    case MapNotify:
        return e.xmap.window;
    case ConfigureNotify:
        return e.xconfigure.window;
    default:
        return e.xany.window;
    }
}

static void add_timestamp_to_focus_offer(const device* d, XClientMessageEvent& message)
{
    const x_device_data* data = x_data(d);
    if (message.message_type == data->WM_PROTOCOLS &&
        Atom(message.data.l[0]) == data->WM_TAKE_FOCUS && message.data.l[1] == 0)
        message.data.l[1] = long(data->last_server_timestamp);
}

static bool convert_other(device* d, XEvent& e, event* to)
{
    if (e.type == ClientMessage)
        add_timestamp_to_focus_offer(d, e.xclient);
    frame* f = x_frame_of_any_window(d, concerned_window(e));
    // While a selection is exchanged, these events can come from the inbox or the other program's window. Don't drop
    // them: pass them on with the selected frame.
    if (!f && (e.type == PropertyNotify || e.type == DestroyNotify || e.type == SelectionNotify) &&
        d->selected_frame != nil)
        f = as<frame>(d->selected_frame);
    if (!f)
        return false;
    to->type_code = event_type_code::magic;
    to->channel = to_lisp(f);
    keep_x_event(e, to);
    return true;
}

// ---- All events

Time x_time_of_event(const XEvent& e)
{
    switch (e.type) {
    case KeyPress:
    case KeyRelease:
        return e.xkey.time;
    case ButtonPress:
    case ButtonRelease:
        return e.xbutton.time;
    case MotionNotify:
        return e.xmotion.time;
    case EnterNotify:
    case LeaveNotify:
        return e.xcrossing.time;
    case PropertyNotify:
        return e.xproperty.time;
    case SelectionClear:
        return e.xselectionclear.time;
    case SelectionRequest:
        return e.xselectionrequest.time;
    case SelectionNotify:
        return e.xselection.time;
    default:
        return 0;
    }
}

void x_take_time_from_toolkit(const device* d)
{
    x_device_data* data = x_data(d);
    data->mouse_timestamp = XtLastTimestampProcessed(data->display);
}

bool x_event_to_editor_event(XEvent* from, event* to)
{
    device* d = x_device_from_display(from->xany.display);
    x_device_data* data = x_data(d);
    if (Time time = x_time_of_event(*from))
        data->last_server_timestamp = time;
    switch (from->type) {
    case KeyPress:
    case ButtonPress:
    case ButtonRelease:
        if (from->xany.send_event && !allow_synthetic_events)
            return false;
        if (from->type != KeyPress && xzw_menu_was_double_clicked(from->xbutton))
            return false;
        data->mouse_timestamp = x_time_of_event(*from);
        x_sticky_modifier_step(from, d);
        return from->type == KeyPress ? convert_key(d, from->xkey, to)
                                      : convert_button(d, from->xbutton, to);
    case KeyRelease:
        x_sticky_modifier_step(from, d);
        return false;
    case MotionNotify:
        return convert_motion(d, from->xmotion, to);
    default:
        return convert_other(d, *from, to);
    }
}

const char* x_event_type_name(int type)
{
    constexpr const char* names[] = {
        "0: ERROR!",      "1: REPLY",       "KeyPress",         "KeyRelease",
        "ButtonPress",    "ButtonRelease",  "MotionNotify",     "EnterNotify",
        "LeaveNotify",    "FocusIn",        "FocusOut",         "KeymapNotify",
        "Expose",         "GraphicsExpose", "NoExpose",         "VisibilityNotify",
        "CreateNotify",   "DestroyNotify",  "UnmapNotify",      "MapNotify",
        "MapRequest",     "ReparentNotify", "ConfigureNotify",  "ConfigureRequest",
        "GravityNotify",  "ResizeRequest",  "CirculateNotify",  "CirculateRequest",
        "PropertyNotify", "SelectionClear", "SelectionRequest", "SelectionNotify",
        "ColormapNotify", "ClientMessage",  "MappingNotify",    "LASTEvent",
    };
    return type >= 0 && type < int(std::size(names)) ? names[type] : nullptr;
}

constinit forwarded_variable x_event_variables[] = {
    // Non-nil means accept key and button events that other programs send.
    {"x-allow-sendevents", allow_synthetic_events},
};

void define_x_event_variables()
{
    define_forwarded_variables(x_event_variables);
}
