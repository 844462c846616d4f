// Menubars and pop-up menus. Usually a menubar has only the names of its menus. The items of all
// menus are made when the user opens the menubar. But if a menu has a `:filter', its items are made
// when that menu opens.

#include "console/command_loop.hpp"
#include "console/menubar.hpp"
#include "core/allocate.hpp"
#include "core/features.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "core/weak_lists.hpp"
#include "display/change_flags.hpp"
#include "display/gui_items.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"

#include "widgets/frame_widget.hpp"
#include "widgets/menu_widget.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_menu.hpp"

#include <utility>

static constinit struct {
    symbol_global activate_menubar_hook{"activate-menubar-hook"}, lambda{"lambda"},
        select_frame{"select-frame"}, framep{"framep"}, mouse_event_p{"mouse-event-p"},
        current_menubar{"current-menubar"};
} symbols;

// ---- From Lisp descriptions to items

static Lisp_Object reported_mistakes; // a weak list of menubar parts whose error was reported

enum class menu_kind { menubar, submenu, popup };

struct menu_conversion {
    menu_kind kind;
    bool deep;            // also convert the contents of the menubar's menus
    bool filters_at_once; // otherwise, a submenu's `:filter' runs when it opens

    bool convert(Lisp_Object description, wlib_value* item, int depth) const;
    bool convert_list(Lisp_Object description, wlib_value* item, int depth) const;
    void convert_items(Lisp_Object items, wlib_tree* place, bool is_menubar, int depth) const;
};

static wlib_value* add_item(wlib_tree* place, wlib_type type, const std::string& name)
{
    *place = std::make_unique<wlib_value>();
    wlib_value* item = place->get();
    item->type = type;
    item->name = name;
    item->enabled = true;
    return item;
}

static void convert_string(Lisp_Object string, wlib_value* item)
{
    const char* text = as_string(string).data;
    if (separator_label_p(text)) {
        item->type = SEPARATOR_TYPE;
        item->value = separator_style_of(text);
    } else {
        item->type = TEXT_TYPE;
        item->name = text;
        item->enabled = true;
    }
}

namespace {
struct submenu_options {
    Lisp_Object included = unbound_marker, config = nil, filter = nil;
};
} // namespace

// Store the options that REST begins with, and return the list after them.
static Lisp_Object take_submenu_options(Lisp_Object rest, submenu_options* options)
{
    const auto& keys = gui_item_symbols;
    while (is_cons(rest) && is_symbol(car_of(rest)) &&
           as_symbol(car_of(rest)).name->data[0] == ':') {
        Lisp_Object key = car_of(rest);
        if (!is_cons(cdr_of(rest)))
            signal_error_with_object("keyword in menu lacks a value", rest);
        Lisp_Object value = car_of(cdr_of(rest));
        if (key == keys.included)
            options->included = value;
        else if (key == keys.config)
            options->config = value;
        else if (key == keys.filter)
            options->filter = value;
        else
            signal_error_with_object("unknown menu cascade keyword", rest);
        rest = cdr_of(cdr_of(rest));
    }
    return rest;
}

// Convert a menu. Return false if its options leave it out, or if `deep` is set and the menu is empty.
bool menu_conversion::convert_list(Lisp_Object description, wlib_value* item, int depth) const
{
    bool is_menubar = kind == menu_kind::menubar && depth == 0;
    item->type = CASCADE_TYPE;
    item->enabled = true;
    wlib_tree* place = &item->contents;
    Lisp_Object rest = description;
    if (is_string(car_of(description))) {
        item->name = as_string(car_of(description)).data;
        submenu_options options;
        rest = take_submenu_options(cdr_of(description), &options);
        if (menu_part_is_left_out(options.config, options.included))
            return false;
        if (options.filter != nil && !filters_at_once && depth > 0) {
            add_item(place, INCREMENTAL_TYPE, item->name)->call_data = item_call_data(description);
            return true;
        }
        if (options.filter != nil) {
            rest = call_lisp_1_trapping_errors("Error in menubar filter", options.filter, rest);
            if (rest == unbound_marker)
                rest = nil;
        }
        if (kind == menu_kind::popup && popup_menu_titles && depth == 0) {
            place = &add_item(place, TEXT_TYPE, item->name)->next;
            wlib_value* line = add_item(place, SEPARATOR_TYPE, "");
            line->value = separator_style_of("==");
            place = &line->next;
        }
    } else if (is_menubar) {
        item->name = "menubar";
    } else {
        signal_error_with_object("menu name (first element) must be a string", description);
    }
    if (deep || is_menubar)
        convert_items(rest, place, is_menubar, depth);
    return !deep || item->contents != nullptr;
}

// Turns an error in BODY into a warning. Each PART causes only one, since menubars are made often.
template <class Body> static void convert_part_of_menubar(Lisp_Object part, Body body)
{
    Lisp_Object error = error_within(body);
    Lisp_Object& reported = as<weak_list>(reported_mistakes)->list;
    if (error == nil || memq_unchecked(part, reported) != nil)
        return;
    reported = cons(part, reported);
    queue_warning(shared.x, shared.warning, error);
}

void menu_conversion::convert_items(Lisp_Object items, wlib_tree* place, bool is_menubar,
                                    int depth) const
{
    bool has_partition = false;
    // The list may be circular.
    int left = unbox_int(safe_length(items));
    for (; is_cons(items) && left > 0; items = cdr_of(items), --left) {
        Lisp_Object description = car_of(items);
        wlib_tree item;
        auto convert_one = [&] {
            if (is_menubar && description == nil) {
                if (std::exchange(has_partition, true))
                    signal_error_formatted("more than one partition (nil) in menubar description");
                add_item(&item, PUSHRIGHT_TYPE, "");
                return;
            }
            auto converted = std::make_unique<wlib_value>();
            if (convert(description, converted.get(), depth + 1))
                item = std::move(converted);
        };
        if (kind == menu_kind::popup)
            convert_one();
        else
            convert_part_of_menubar(items, convert_one);
        if (item) {
            *place = std::move(item);
            place = &(*place)->next;
        }
    }
}

bool menu_conversion::convert(Lisp_Object description, wlib_value* item, int depth) const
{
    check_native_stack();
    if (is_string(description))
        convert_string(description, item);
    else if (is_vector(description))
        return button_descriptor_to_item(description, item, true,
                                         kind == menu_kind::menubar && depth < 2);
    else if (is_cons(description))
        return convert_list(description, item, depth);
    else if (description == nil)
        signal_error_formatted("nil may not appear in menu descriptions");
    else
        signal_error_with_object("unrecognized menu descriptor", description);
    return true;
}

static wlib_tree menu_descriptor_to_items(Lisp_Object description,
                                          const menu_conversion& conversion)
{
    int bindings = binding_depth();
    push_unwind_handler(restore_gc_forbidden, box_int(gc_forbidden));
    gc_forbidden = 1; // garbage collection does not see the Lisp objects in the new items
    auto tree = std::make_unique<wlib_value>();
    if (!conversion.convert(description, tree.get(), 0))
        tree = nullptr;
    unwind_to_depth(bindings);
    return tree;
}

// ---- The menubar of a frame

static popup_data* menubar_data(const frame* f)
{
    return is<popup_data>(f->menubar_state) ? as<popup_data>(f->menubar_state) : nullptr;
}

static wlib_tree menubar_items(frame* f, Lisp_Object description, bool deep)
{
    int bindings = binding_depth();
    push_unwind_handler(set_buffer_if_live, current_buffer());
    set_buffer(as<window>(f->selected_win)->shown_buffer);
    wlib_tree tree = menu_descriptor_to_items(description, {menu_kind::menubar, deep, false});
    unwind_to_depth(bindings);
    return tree;
}

static void menubar_pre_activate_callback(Widget widget, int id, void* call_data);

// Return true if the menubar is to be shown.
static bool build_frame_menubar(frame* f, bool deep, bool is_new)
{
    if (!is_x_frame(f))
        return false;
    window* w = as<window>(f->last_nonmini_win);
    Lisp_Object description =
        is_new ? current_menubar
               : symbol_value_seen_from_buffer(symbols.current_menubar, w->shown_buffer);
    bool visible = w->cached[window_value::menubar_visible_p] != nil;
    wlib_tree tree;
    if (description != nil)
        convert_part_of_menubar(description, [&] { tree = menubar_items(f, description, deep); });
    if (!tree || !tree->contents) { // no menus, or none that is to be shown
        tree = menubar_items(f, blank_menubar, deep);
        visible = false;
    }

    if (!menubar_data(f))
        f->menubar_state = make_popup_data(next_widget_id());
    popup_data* data = menubar_data(f);
    x_frame_data* x = x_data(f);
    if (!x->menubar) {
        lisp_assert(is_new);
        x->menubar =
            wlib_create_widget("menubar", "menubar", data->id, tree.get(), x->container, false,
                               menubar_pre_activate_callback, item_selection_callback, nullptr);
    } else {
        wlib_modify_values(data->id, tree.get(), deep);
    }
    data->complete = deep;
    data->last_menubar_buffer = w->shown_buffer;
    return visible;
}

bool initialize_frame_menubar(frame* f)
{
    return build_frame_menubar(f, true, true);
}

static void x_update_frame_menubar(frame* f)
{
    lisp_assert(is_x_frame(f));
    x_frame_data* x = x_data(f);
    const popup_data* data = menubar_data(f);
    Lisp_Object buffer = as<window>(f->last_nonmini_win)->shown_buffer;
    bool is_current = data && data->last_menubar_buffer == buffer &&
                      !(f->changes & change_bits(change_kind::menubar));
    if (is_current || !x->menubar)
        return;
    bool visible = build_frame_menubar(f, false, false);
    if (visible == bool(XtIsManaged(x->menubar)))
        return;
    (visible ? XtManageChild : XtUnmanageChild)(x->menubar);
    // Keep the size of the frame. If it were rounded to whole lines here, the frame would
    // shrink whenever the menubar appears or disappears.
    manager_change_size(x->container, 0, 0);
    shell_update_size_hints(x->shell);
}

static void x_free_frame_menubars(frame* f)
{
    lisp_assert(is_x_frame(f));
    popup_data* data = menubar_data(f);
    if (!x_data(f) || !x_data(f)->menubar || !data)
        return;
    close_popups_of_frame(f);
    wlib_destroy_all(std::exchange(data->id, 0));
}

// ---- Opening the menubar, and closing menus with any key

static XtEventDispatchProc dispatch_key;

static Boolean dispatch_key_unless_menu_is_open(XEvent* event)
{
    KeySym keysym = XLookupKeysym(&event->xkey, 0);
    return (!IsModifierKey(keysym) && xzw_menu_close_open(event->xkey.display)) ||
           dispatch_key(event);
}

void x_let_keys_close_menus(Display* display)
{
    dispatch_key = XtSetEventDispatcher(display, KeyPress, dispatch_key_unless_menu_is_open);
}

static void run_activate_menubar_hook()
{
    Lisp_Object hook = symbol_value(symbols.activate_menubar_hook);
    if (hook != nil && (!is_cons(hook) || car_of(hook) == symbols.lambda))
        set(symbols.activate_menubar_hook, list_of_one(hook));
    run_hook_symbol(symbols.activate_menubar_hook);
}

// Whether ITEM still exists. Lisp code may have closed the menu or its frame.
static bool has_item(int id, wlib_value* item)
{
    auto is_it = [](wlib_value* known, void* wanted) { return int(known == wanted); };
    return wlib_find_entry(id) && wlib_map_values(id, is_it, item);
}

static void fill_incremental_item(int id, wlib_value* item)
{
    if (!has_item(id, item))
        return;
    lisp_assert(item->type == INCREMENTAL_TYPE);
    wlib_tree tree;
    Lisp_Object description = item_lisp_object(item->call_data);
    call_with_errors_as_warnings(
        [&] { tree = menu_descriptor_to_items(description, {menu_kind::submenu, true, false}); });
    if (!tree) {
        tree = std::make_unique<wlib_value>();
        add_item(&tree->contents, TEXT_TYPE, "No menu");
    }
    lisp_assert(tree->contents);
    if (has_item(id, item))
        *item = std::move(*wlib_copy_tree(tree->contents.get(), wlib_change::structural));
}

static void menubar_pre_activate_callback(Widget widget, int id, void* call_data)
{
    frame* f = x_frame_of_widget(x_device_from_display(XtDisplay(widget)), widget);
    if (!f)
        return;
    Lisp_Object frame = to_lisp(f);
    gc_protect guard(frame); // Lisp may delete it
    call_with_errors_as_warnings([=] { call_lisp(symbols.select_frame, frame); });
    if (call_data)
        return fill_incremental_item(id, static_cast<wlib_value*>(call_data));
    call_with_errors_as_warnings(run_activate_menubar_hook);
    call_with_errors_as_warnings([=] {
        if (f->live() && menubar_data(f))
            build_frame_menubar(f, true, false);
    });
}

// ---- Pop-up menus

static int last_popup_selection_id;

static void popup_choice_callback(Widget widget, int id, void* call_data)
{
    last_popup_selection_id = id;
    item_selection_callback(widget, id, call_data);
}

static void popup_closed_callback(Widget widget, int id, void*)
{
    if (popup_id_live_p(id))
        return;
    lisp_assert(popup_up_p > 0);
    unprotect_popup_callbacks(id);
    --popup_up_p;
    if (last_popup_selection_id != id)
        item_selection_callback(widget, id, reinterpret_cast<void*>(-1L)); // nothing was chosen
    wlib_destroy_all(id);
}

static bool is_button_event(Lisp_Object x)
{
    return is_event(x) && (as_event(x)->type_code == event_type_code::button_press ||
                           as_event(x)->type_code == event_type_code::button_release);
}

static Lisp_Object event_for_popup(Lisp_Object event)
{
    if (event == nil)
        return is_button_event(current_command_keys.tail) ? current_command_keys.tail : nil;
    while (!is_button_event(ensure_live_event(event)))
        event = signal_wrong_type_for_test(symbols.mouse_event_p, event);
    return event;
}

// Make the button press for the menu: that of EVENT, or one at the pointer's current position.
static XEvent make_fake_button_event(const frame* f, Lisp_Object event)
{
    XEvent result{};
    XButtonEvent& b = result.xbutton;
    b.type = ButtonPress;
    b.display = x_display(f);
    b.window = x_text_window(f);
    if (event != nil) {
        const ::event* e = as_event(event);
        b.time = e->timestamp;
        b.button = unsigned(e->button.button);
        b.x = e->button.x;
        b.y = e->button.y;
        b.root = RootWindowOfScreen(XtScreen(x_data(f)->shell));
        XTranslateCoordinates(b.display, b.window, b.root, b.x, b.y, &b.x_root, &b.y_root,
                              &b.subwindow);
    } else {
        b.time = x_data(device_of(f))->mouse_timestamp;
        XQueryPointer(b.display, b.window, &b.root, &b.subwindow, &b.x_root, &b.y_root, &b.x, &b.y,
                      &b.state);
    }
    return result;
}

static void x_popup_menu(Lisp_Object description, Lisp_Object event)
{
    const frame* f = resolve_x_frame(nil);
    XEvent press = make_fake_button_event(f, event_for_popup(event));
    if (is_symbol(description))
        description = symbol_value(description);
    check_cons(description);
    check_string(car_of(description));
    wlib_tree tree = menu_descriptor_to_items(description, {menu_kind::popup, true, true});
    if (!tree)
        signal_error_formatted("no menu");
    int id = next_widget_id();
    Widget menu = wlib_create_widget("popup", "popup", id, tree.get(), x_data(f)->shell, true,
                                     nullptr, popup_choice_callback, popup_closed_callback);
    protect_popup_callbacks(id);
    xzw_menu_close_open(x_display(f));
    if (zquill_regions)
        zquill_region_stays = true;
    ++popup_up_p;
    wlib_popup_menu(menu, &press);
    XFlush(x_display(f));
}

// ---- Start-up

void register_symbols_x_menubar()
{
    define_symbol_globals(symbols);
}

void x_menubar_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.menubar_update_frame_op = unless_lost<x_update_frame_menubar>;
    ops.menubar_free_frame_op = even_if_lost<x_free_frame_menubars>;
    ops.frame_popup_menu_op = unless_lost<x_popup_menu>;
}

void register_variables_x_menubar()
{
    last_popup_selection_id = -1;
    reported_mistakes = new_weak_list(weak_list_kind::simple);
    register_static_root(&reported_mistakes);
    provide(intern_zstring("lumo-menubars"));
}
