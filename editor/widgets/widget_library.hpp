// Menus, dialogs and scrollbars, described as trees of items instead of widgets. A tree is known by
// a number; the library makes widgets for it, keeps them up to date with what is merged into the
// tree, and tells the callbacks which item was chosen.
#pragma once

#include "display/scrollbar.hpp"
#include "x11/x_headers.hpp"

enum wlib_type : int {
    UNSPECIFIED_TYPE,
    BUTTON_TYPE,
    TOGGLE_TYPE,
    RADIO_TYPE,
    TEXT_TYPE, // a label, or in a dialog a text field
    SEPARATOR_TYPE,
    CASCADE_TYPE,     // a submenu
    PUSHRIGHT_TYPE,   // what follows goes to the right end of the menubar
    INCREMENTAL_TYPE, // a submenu that is filled when it opens
};

// How much of an item, or of its later siblings, has changed since the widgets were updated.
enum class wlib_change : int { none, invisible, visible, structural };

struct wlib_value {
    wlib_type type;
    char* name; // also that of its widget
    char* value;
    char* key; // shown beside it
    bool enabled, selected;
    bool edited; // by the user
    wlib_change change;
    wlib_value* contents;
    void* call_data;
    wlib_value* next;
    void* toolkit_data;
    bool free_toolkit_data;
    wlib_scrollbar_values* scrollbar_data;
    wlib_value* next_free; // null while it is in use
};

using wlib_callback = void (*)(Widget widget, int id, void* call_data);

struct wlib_instance;

struct wlib_entry {
    char *type_name, *widget_name;
    int id;
    wlib_value* tree;
    bool busy;
    wlib_callback pre_activate, selection, post_activate;
    wlib_instance* instances; // newest first
    wlib_entry* next;
};

struct wlib_instance {
    Widget widget; // null once it is destroyed
    Widget parent;
    bool popup;
    wlib_entry* entry;
    wlib_instance* next;
};

// ---- Items

wlib_value* wlib_make_value();
void wlib_free_value(wlib_value* item); // without what hangs on it
void wlib_free_value_tree(wlib_value* item);
wlib_value* wlib_copy_value_tree(const wlib_value* item, wlib_change change);
void wlib_replace_value(wlib_value* item, const wlib_value* tree);
wlib_value* wlib_merge_value(wlib_value* old_item, const wlib_value* new_item, int depth);
int wlib_map_values(int id, int (*function)(wlib_value* item, void* argument), void* argument);

// ---- Widgets

Widget wlib_create_widget(const char* type_name, const char* widget_name, int id,
                          const wlib_value* tree, Widget parent, bool popup,
                          wlib_callback pre_activate, wlib_callback selection,
                          wlib_callback post_activate);
void wlib_register_widget(const char* type_name, const char* widget_name, int id,
                          const wlib_value* tree, wlib_callback pre_activate,
                          wlib_callback selection, wlib_callback post_activate);
Widget wlib_make_widget(int id, Widget parent, bool popup);
Widget wlib_get_widget(int id, Widget parent, bool popup);
wlib_entry* wlib_find_entry(int id);
void wlib_modify_values(int id, wlib_value* items, bool deep);
void wlib_destroy_widget(Widget widget);
void wlib_destroy_all(int id);
void wlib_destroy_everything();
void wlib_destroy_all_popups();
Widget wlib_raise_popups(); // the first one raised
void wlib_pop_up_all(int id);
void wlib_pop_down_all(int id);
void wlib_popup_menu(Widget widget, XEvent* event);
bool wlib_get_values(int id, wlib_value* items);
wlib_value* wlib_get_all_values(int id);
wlib_value* wlib_value_for_widget(wlib_instance* instance, Widget widget);
Widget wlib_name_to_widget(wlib_instance* instance, const char* name);
void wlib_update_other_instances(Widget widget, wlib_instance* instance);
int wlib_get_widget_id(Widget widget);
void wlib_show_busy(Widget widget, bool busy);
void wlib_set_keyboard_focus(Widget parent, Widget widget);
bool wlib_dialog_type(const char* type_name);
