// Menubars, menus that pop up, and what they share with dialogs and scrollbars.
#pragma once

#include "widgets/widget_library.hpp"
#include "x11/x_records.hpp"

// ---- Items and callbacks (x_menu_items.cpp)

extern int popup_up_p; // how many menus and dialogs are up

int next_widget_id();
wlib_value* alloc_item_value();
void free_item_tree(wlib_value* item); // one that the editor built; null: nothing
Lisp_Object item_tree_unwind(Lisp_Object opaque);
// The callbacks of a menu or dialog live as long as it is up.
void protect_popup_callbacks(int id);
void unprotect_popup_callbacks(int id);
bool popup_id_live_p(int id); // true: it is down already
// False: its conditions leave it out.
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

bool initialize_frame_menubar(frame* f); // true: it is to be shown
