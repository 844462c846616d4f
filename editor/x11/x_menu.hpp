// Menubars, pop-up menus, and what they share with dialogs and scrollbars.
#pragma once

#include "widgets/widget_library.hpp"
#include "x11/x_records.hpp"

// ---- Items and callbacks (x_menu_items.cpp)

extern int popup_up_p; // number of open pop-up menus and dialogs

int next_widget_id();

struct popup_data : lcrecord_head {
    int32_t id; // 0 after its widgets were destroyed
    // For a menubar: the buffer whose menus it shows, and whether all of their items were made.
    Lisp_Object last_menubar_buffer;
    bool complete;
    static record_type_pair type;
};
// The garbage collector keeps the callbacks of menu ID as long as it keeps the returned record.
Lisp_Object make_popup_data(int id);

// Protect the callbacks of a menu or dialog from garbage collection while it is open.
void protect_popup_callbacks(int id);
void unprotect_popup_callbacks(int id);
bool popup_id_live_p(int id); // despite the name, true if the menu or dialog is closed
void close_popups_of_frame(const frame* f);
bool separator_label_p(const char* text);
std::string separator_style_of(const char* text); // empty: the default style
// The arguments are the values of `:config' and `:included'. INCLUDED is unbound_marker if missing.
bool menu_part_is_left_out(Lisp_Object config, Lisp_Object included);
// Convert DESCRIPTOR to ITEM. Return false if its conditions exclude it.
bool button_descriptor_to_item(Lisp_Object descriptor, wlib_value* item, bool allow_text_field,
                               bool no_keys);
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

bool initialize_frame_menubar(frame* f); // returns whether to show it
void x_let_keys_close_menus(Display* display);
