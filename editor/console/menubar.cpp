#include "console/menubar.hpp"

#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/features.hpp"
#include "core/pure_space.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "display/glyph.hpp"
#include "display/specifier.hpp"

Lisp_Object current_menubar, menubar_configuration, menubar_pointer_glyph, blank_menubar;
bool menubar_show_keybindings, popup_menu_titles;
static Lisp_Object activate_menubar_hook, menubar_visible_p;

void refresh_frame_menubar(frame* f)
{
    if ((f->changes & change_bits(change_kind::menubar, change_kind::windows)) &&
        f->type_ops->menubar_update_frame_op)
        f->type_ops->menubar_update_frame_op(f);
    f->changes &= ~change_bits(change_kind::menubar);
    clear_marked_everywhere(); // F has lost its mark
}

// (popup-menu MENU-DESCRIPTION &optional EVENT)
// Pop up the menu that MENU-DESCRIPTION describes.
// It appears where the mouse button event EVENT happened. By default, EVENT is the click that ran the
// current command. If there was no such click, the menu appears at the mouse pointer.
// On terminals, nothing happens, because they have no menus.
static Lisp_Object popup_menu(Lisp_Object description, Lisp_Object event)
{
    if (auto pop_up = selected_frame_or_error()->type_ops->frame_popup_menu_op)
        pop_up(description, event);
    return nil;
}

// ---- Start-up

static void menus_change(Lisp_Object, Lisp_Object*, Lisp_Object, int)
{
    mark_changed_everywhere(change_kind::menubar);
}

constinit primitive menubar_primitives[] = {
    {"popup-menu", popup_menu, required(1)},
};

constinit forwarded_variable menubar_variables[] = {
    // What the menubar holds: a list of menus, each a list of its name and its items; nil for none.
    // An item is a string, another menu, or a vector: [NAME COMMAND ENABLED-P], [NAME COMMAND ENABLED-P SUFFIX]
    // or [NAME COMMAND :KEYWORD VALUE ...].
    {"current-menubar", current_menubar, menus_change},
    // A list of symbols for the keyword `:config' of menu items.
    // An item with this keyword is shown only if the list contains the keyword's value.
    {"menubar-configuration", menubar_configuration, menus_change},
    // Functions to call before a menu of the menubar is shown.
    // They may change `current-menubar'.
    {"activate-menubar-hook", activate_menubar_hook},
    // *Non-nil means that menus show the keys of their commands.
    {"menubar-show-keybindings", menubar_show_keybindings},
    // *Non-nil shows the titles of pop-up menus.
    {"popup-menu-titles", popup_menu_titles},
    // The mouse pointer over the menubar, a glyph.
    {"menubar-pointer-glyph", menubar_pointer_glyph},
};

constinit forwarded_variable menubar_specifiers[] = {
    // Whether the menubar is shown.
    // This is a specifier; use `set-specifier' to change it.
    {"menubar-visible-p", value_kind::const_specifier, &menubar_visible_p},
};

void register_symbols_menubar()
{
    define_primitives(menubar_primitives);
}

void register_variables_menubar()
{
    current_menubar = menubar_configuration = activate_menubar_hook = menubar_pointer_glyph = nil;
    menubar_show_keybindings = popup_menu_titles = true;
    define_forwarded_variables(menubar_variables);
    Lisp_Object item = vector_of_three(string_from_zstring(""), nil, nil);
    blank_menubar =
        purecopy(list_of_one(list_of_two(string_from_zstring("No active menubar"), item)));
    register_static_root(&blank_menubar);
    provide(shared.menubar);
}

void register_specifier_variables_menubar()
{
    define_forwarded_variables(menubar_specifiers);
    menubar_visible_p = make_cached_specifier(
        shared.boolean, t,
        {window_value::menubar_visible_p,
         [](Lisp_Object, window*, Lisp_Object) { mark_changed_everywhere(change_kind::menubar); },
         frame_value::menubar_visible_p,
         [](Lisp_Object, frame* f, Lisp_Object) { refresh_frame_menubar(f); }});
}

void menubar_create_pointer_glyph()
{
    menubar_pointer_glyph = make_glyph_internal(shared.pointer);
}

void register_variables_dialog()
{
    provide(intern_zstring("dialog"));
}

void register_variables_window_system()
{
    provide(shared.window_system);
}
