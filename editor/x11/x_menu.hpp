// Menubars, menus that pop up, and what they share with dialogs and scrollbars.
#pragma once

#include "widgets/widget_library.hpp"
#include "x11/x_records.hpp"

// ---- Items and callbacks (x_menu_items.cpp)

extern int popup_up_p; // how many menus and dialogs are up

int next_widget_id();

struct popup_data : lcrecord_head {
    int32_t id; // 0: its widgets are gone
    // Of a frame's menubar: the buffer whose menus it shows, and whether all of their items are
    // there.
    Lisp_Object last_menubar_buffer;
    bool complete;
    static record_type_pair type;
};
Lisp_Object make_popup_data(int id); // keeps the callbacks of that menu

// The callbacks of a menu or dialog live as long as it is up.
void protect_popup_callbacks(int id);
void unprotect_popup_callbacks(int id);
bool popup_id_live_p(int id); // true: it is down already
void close_popups_of_frame(const frame* f);
bool separator_label_p(const char* text);
std::string separator_style_of(const char* text); // empty: the usual one
// By the values of `:config' and `:included'; the unbound marker for one that is not given.
bool menu_part_is_left_out(Lisp_Object config, Lisp_Object included);
// False: its conditions leave it out.
bool button_descriptor_to_item(Lisp_Object descriptor, wlib_value* item, bool allow_text_field,
                               bool no_keys);
// On a slow line a menu opens before the text is selected that the user wants to copy. Whether ITEM is on is
// then seen when the choice has waited for that.
void decide_when_chosen(Lisp_Object descriptor, wlib_value* item);
void item_selection_callback(Widget widget, int id, void* call_data);

inline void* item_call_data(Lisp_Object x)
{
    return reinterpret_cast<void*>(uintptr_t(x.word));
}
inline Lisp_Object item_lisp_object(const void* call_data)
{
    return {uint32_t(reinterpret_cast<uintptr_t>(call_data))};
}

// ---- Menubars (x_menubar.cpp)

bool initialize_frame_menubar(frame* f); // true: it is to be shown
void x_let_keys_close_menus(Display* display);
