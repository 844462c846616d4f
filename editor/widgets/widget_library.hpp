// Menus, dialogs and scrollbars, described as trees of items instead of widgets. A number
// identifies each tree. The library makes widgets for the tree, updates them when items are merged
// into it, and passes the chosen item to the callbacks.
#pragma once

#include "display/scrollbar.hpp"
#include "x11/x_headers.hpp"

#include <memory>
#include <optional>
#include <string>

enum wlib_type : int {
    UNSPECIFIED_TYPE,
    BUTTON_TYPE,
    TOGGLE_TYPE,
    RADIO_TYPE,
    TEXT_TYPE, // a label, or in a dialog a text field
    SEPARATOR_TYPE,
    CASCADE_TYPE,     // a submenu
    PUSHRIGHT_TYPE,   // the items after it go to the right end of the menubar
    INCREMENTAL_TYPE, // a submenu that is filled when it opens
};

// How much an item or its later siblings have changed since the widgets were updated.
enum class wlib_change : int { none, invisible, visible, structural };

struct wlib_value;
using wlib_tree = std::unique_ptr<wlib_value>; // an item with its contents and later siblings

struct wlib_value {
    wlib_type type = UNSPECIFIED_TYPE;
    std::string name; // also the name of its widget
    std::string value;
    std::string key; // shown beside the name
    bool enabled = false, selected = false;
    bool edited = false; // the value was read from its widget
    wlib_change change = wlib_change::none;
    void* call_data = nullptr;
    std::optional<std::string> label; // text that a menu shows; set when it is first needed
    std::optional<wlib_scrollbar_values> scrollbar;
    wlib_tree contents, next;

    wlib_value() = default;
    wlib_value(wlib_value&&) = default;
    wlib_value& operator=(wlib_value&&) = default;
    ~wlib_value()
    {
        while (next) // not recursive, because a menu may be long
            next = std::move(next->next);
    }
};

using wlib_callback = void (*)(Widget widget, int id, void* call_data);

struct wlib_instance;

struct wlib_entry {
    std::string type_name, widget_name;
    int id;
    wlib_tree tree;
    bool busy;
    wlib_callback pre_activate, selection, post_activate;
    wlib_instance* instances; // newest first
    wlib_entry* next;
};

struct wlib_instance {
    Widget widget; // null after it is destroyed
    Widget parent;
    bool popup;
    wlib_entry* entry;
    wlib_instance* next;
};

// ---- Items

wlib_tree wlib_copy_tree(const wlib_value* item, wlib_change change);
// Update the tree at PLACE to match NEW_ITEM's tree, and set the `change' of its items. Contents more
// than DEPTH levels down stay as they are.
void wlib_merge_tree(wlib_tree& place, const wlib_value* new_item, int depth);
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
Widget wlib_raise_popups(Display* display); // returns the first widget raised
void wlib_pop_up_all(int id);
void wlib_pop_down_all(int id);
void wlib_popup_menu(Widget widget, XEvent* event);
void wlib_set_window_type(Display* display, Window window, const char* type); // for window managers
bool wlib_get_values(int id, wlib_value* items);
wlib_value* wlib_get_all_values(int id);
wlib_value* wlib_value_for_widget(wlib_instance* instance, Widget widget);
Widget wlib_name_to_widget(wlib_instance* instance, const std::string& name);
void wlib_update_other_instances(Widget widget, wlib_instance* instance);
int wlib_get_widget_id(Widget widget);
void wlib_show_busy(Widget widget, bool busy);
void wlib_set_keyboard_focus(Widget parent, Widget widget);
bool wlib_dialog_type(const char* type_name);
