// Converts events of the X server to editor events, and tracks the state of keyboards.
#pragma once

#include "console/event.hpp"
#include "core/shared_symbols.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/debugger.hpp"
#include "x11/x_records.hpp"

#include <string>

extern XtAppContext x_application_context; // every display is opened in it

// Run BODY, and catch errors and quits without calling the debugger. Return the error, or nil.
// Callbacks use this, so that the functions that call them can finish their work.
template <class Body> Lisp_Object error_within(Body body)
{
    int depth = binding_depth();
    keep_debugger_out();
    Lisp_Object error = call_with_handlers(
        t,
        [&] {
            body();
            return nil;
        },
        nullptr);
    return unwind_to_depth(depth, error);
}
template <class Body> void call_with_errors_as_warnings(Body body)
{
    if (Lisp_Object error = error_within(body); error != nil)
        queue_warning(shared.x, shared.warning, error);
}

// ---- The event source (xt_event_source.cpp)

void x_widget_event_handler(Widget widget, XtPointer closure, XEvent* event, Boolean* go_on);
void x_queue_event(Lisp_Object event);
void x_poll_for_quit(const device* silent); // skips SILENT, a display that does not answer
void x_queue_user_event(Lisp_Object channel, Lisp_Object function, Lisp_Object object);

// Acts on a magic event (x_magic_events.cpp).
void x_dispatch_magic_event(event* e);

// ---- Conversion (x_events.cpp)

bool x_event_to_editor_event(XEvent* from, event* to); // false: the editor ignores the event
Time x_time_of_event(const XEvent& e);                 // 0: it has none
// A magic event stores the parts of its X event that are needed to act on it.
void keep_x_event(const XEvent& from, event* to);
XEvent kept_x_event(const event* e);
const char* x_event_type_name(int type);
// Record the time of the toolkit's last key or button event, for claiming selections and the focus.
// Menus, dialogs and scrollbars call this, because the editor does not see their events.
void x_take_time_from_toolkit(const device* d);

// ---- Keys (x_keys.cpp)

// Return a character, the symbol of a key, or nil. SIMPLE: return nil for keys without an ASCII
// character.
Lisp_Object x_keysym_to_lisp(KeySym keysym, bool simple);
// Return the keysym for a key in a command: on keyboards for non-Latin scripts, the key's
// Latin letter.
KeySym x_keysym_of_command(const device* d, const XKeyEvent& key, KeySym keysym);
bool x_is_modifier_key(XKeyEvent key); // depends on the modifiers that are held down
KeySym x_keysym_of_key(const device* d, KeyCode key, int column);
void x_load_keyboard_mapping(device* d);
void x_rebuild_modifier_masks(device* d);
void x_free_keyboard_mapping(device* d);
void x_mapping_action(Widget widget, XEvent* event, String* parameters, Cardinal* count);
void x_sticky_modifier_step(XEvent* event, device* d); // may add modifiers to the event

// ---- Letters (x_input_method.cpp)

void x_init_letters(const device* d); // call when a display is opened
void x_close_input_method(device* d);
// Return true if KEY is part of a letter that needs several keys, for example an accent. A command
// key cancels an unfinished letter.
bool x_key_begins_letter(const device* d, XKeyEvent* key, bool is_command);
KeySym x_look_up_key(const device* d, XKeyEvent* key, std::string* text); // TEXT is in UTF-8
