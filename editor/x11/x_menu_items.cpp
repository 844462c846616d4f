// Functions for menus, dialogs and scrollbars. They number the widgets, convert items from Lisp,
// and queue the command of a chosen item.

#include "console/keymap.hpp"
#include "console/menubar.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/gui_items.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_menu.hpp"

int popup_up_p;
static int popup_id_counter;
static Lisp_Object Vpopup_callbacks; // ((ID . popup-data) ...)

static constinit struct {
    symbol_global menu_no_selection_hook{"menu-no-selection-hook"}, run_hooks{"run-hooks"},
        call_interactively{"call-interactively"},
        substitute_command_keys{"substitute-command-keys"}, signal{"signal"}, quote{"quote"};
} symbols;

int next_widget_id()
{
    return ++popup_id_counter;
}

// ---- Keeping callbacks

// Mark the callbacks, which only the items of the widget library refer to.
static Lisp_Object popup_data_mark(Lisp_Object x, mark_function mark)
{
    const popup_data* data = as<popup_data>(x);
    if (wlib_find_entry(data->id))
        wlib_map_values(
            data->id,
            [](wlib_value* item, void* mark) {
                if (item->call_data)
                    (*static_cast<mark_function*>(mark))(item_lisp_object(item->call_data));
                return 0;
            },
            &mark);
    return data->last_menubar_buffer;
}

constinit record_type_pair popup_data::type{
    {.type_name = "popup-data", .mark_method = popup_data_mark, .fixed_size = sizeof(popup_data)}};

Lisp_Object make_popup_data(int id)
{
    auto* data = new_lcrecord_of<popup_data>();
    data->id = id;
    data->last_menubar_buffer = nil;
    return to_lisp(data);
}

static Lisp_Object entry_of_popup(int id)
{
    return assq_unchecked(box_int(id), Vpopup_callbacks);
}

void protect_popup_callbacks(int id)
{
    lisp_assert(entry_of_popup(id) == nil);
    Vpopup_callbacks = cons(cons(box_int(id), make_popup_data(id)), Vpopup_callbacks);
}

void unprotect_popup_callbacks(int id)
{
    Lisp_Object entry = entry_of_popup(id);
    lisp_assert(entry != nil);
    Vpopup_callbacks = delq_unchecked(entry, Vpopup_callbacks);
}

bool popup_id_live_p(int id)
{
    return entry_of_popup(id) == nil;
}

void close_popups_of_frame(const frame* f)
{
    for (Lisp_Object rest = Vpopup_callbacks; is_cons(rest); rest = cdr_of(rest)) {
        int id = unbox_int(car_of(car_of(rest)));
        if (!wlib_get_widget(id, x_data(f)->shell, true))
            continue;
        unprotect_popup_callbacks(id);
        --popup_up_p;
        wlib_destroy_all(id);
    }
}

// ---- Separators: hyphens or equals signs, alone or before "!" or ":STYLE"

static const char* text_after_line(const char* text)
{
    char sign = *text;
    if (sign != '-' && sign != '=')
        return nullptr;
    while (*text == sign)
        ++text;
    return text;
}

bool separator_label_p(const char* text)
{
    const char* rest = text ? text_after_line(text) : nullptr;
    return rest && (!*rest || *rest == '!' || *rest == ':');
}

std::string separator_style_of(const char* text)
{
    const char* rest = text_after_line(text);
    if (rest && *rest == ':')
        return rest + 1;
    bool double_line = rest && *text == '=' && (!*rest || *rest == '!');
    return double_line ? "shadowDoubleEtchedIn" : "";
}

// ---- Button descriptors: [NAME CALLBACK ACTIVE], [NAME CALLBACK ACTIVE SUFFIX] or
// [NAME CALLBACK :KEYWORD VALUE ...]

static bool is_keyword(Lisp_Object x)
{
    return is_symbol(x) && as_symbol(x).name->size > 0 && as_symbol(x).name->data[0] == ':';
}

namespace {
struct button_descriptor {
    Lisp_Object name, callback;
    Lisp_Object active = t, suffix = nil, keys = nil, style = nil, config = nil;
    Lisp_Object selected = unbound_marker, included = unbound_marker; // forms, if given
};
} // namespace

static void take_keyword(button_descriptor* button, Lisp_Object key, Lisp_Object value,
                         Lisp_Object descriptor)
{
    const auto& keys = gui_item_symbols;
    const struct {
        const symbol_global& key;
        Lisp_Object& place;
    } places[] = {
        {keys.active, button->active},     {keys.suffix, button->suffix},
        {keys.keys, button->keys},         {keys.style, button->style},
        {keys.selected, button->selected}, {keys.included, button->included},
        {keys.config, button->config},
    };
    if (!is_keyword(key))
        signal_error_with_two_objects("not a keyword", key, descriptor);
    if (key == keys.filter)
        signal_error_with_object(":filter keyword not permitted on leaf nodes", descriptor);
    for (const auto& p : places)
        if (key == p.key) {
            p.place = value;
            return;
        }
    signal_error_with_two_objects("unknown menu item keyword", key, descriptor);
}

static button_descriptor parse_descriptor(Lisp_Object descriptor)
{
    const lisp_vector& v = as_vector(descriptor);
    if (v.size < 3)
        signal_error_with_object("button descriptors must be at least 3 long", descriptor);
    button_descriptor button{v.contents[0], v.contents[1]};
    if (v.size <= 4 && !is_keyword(v.contents[2])) {
        button.active = v.contents[2];
        if (v.size == 4)
            button.suffix = v.contents[3];
        return button;
    }
    if (v.size % 2 != 0)
        signal_error_with_object("button descriptor has an odd number of keywords and values",
                                 descriptor);
    for (int i = 2; i < v.size; i += 2)
        take_keyword(&button, v.contents[i], v.contents[i + 1], descriptor);
    return button;
}

// A form that signals an error counts as nil.
static bool form_holds(Lisp_Object form)
{
    if (form == nil || form == t)
        return form == t;
    Lisp_Object value =
        eval_in_buffer_trapping_errors("Error in form of menu item", current_buffer_record, form);
    return value != nil && value != unbound_marker;
}

bool menu_part_is_left_out(Lisp_Object config, Lisp_Object included)
{
    return (config != nil && memq(config, menubar_configuration) == nil) ||
           (included != unbound_marker && !form_holds(included));
}

static std::string text_of_keys(const button_descriptor& button)
{
    if (button.keys != nil) {
        check_string(button.keys);
        Lisp_Object text = call_lisp(symbols.substitute_command_keys, button.keys);
        return is_string(text) ? as_string(text).data : "";
    }
    char text[1024] = "";
    if (is_symbol(button.callback))
        first_key_for_command_text(button.callback, text, sizeof text);
    return text;
}

static wlib_type type_of_item(const button_descriptor& button, Lisp_Object descriptor)
{
    Lisp_Object style = button.style;
    check_symbol(style);
    if (style == nil)
        return separator_label_p(as_string(button.name).data) ? SEPARATOR_TYPE : BUTTON_TYPE;
    if (style == shared.button)
        return BUTTON_TYPE;
    if (style == gui_item_symbols.toggle)
        return TOGGLE_TYPE;
    if (style == gui_item_symbols.radio)
        return RADIO_TYPE;
    if (style == shared.text)
        return TEXT_TYPE;
    signal_error_with_two_objects("unknown style", style, descriptor);
}

bool button_descriptor_to_item(Lisp_Object descriptor, wlib_value* item, bool allow_text_field,
                               bool no_keys)
{
    button_descriptor button = parse_descriptor(descriptor);
    if (menu_part_is_left_out(button.config, button.included))
        return false;
    check_string(button.name);
    item->name = as_string(button.name).data;
    if (button.suffix != nil) {
        check_string(button.suffix);
        item->value = as_string(button.suffix).data;
    }
    item->enabled = form_holds(button.active);
    item->selected = button.selected != unbound_marker && form_holds(button.selected);
    item->call_data = item_call_data(button.callback);
    if (!no_keys && menubar_show_keybindings)
        item->key = text_of_keys(button);
    item->type = type_of_item(button, descriptor);
    if (item->type == SEPARATOR_TYPE) {
        item->value = separator_style_of(item->name.c_str());
    } else if (item->type == TEXT_TYPE) {
        if (!allow_text_field)
            signal_error_with_object("text field not allowed in this context", descriptor);
        if (button.selected != unbound_marker)
            signal_error_with_object(
                ":selected only makes sense with :style toggle, radio or button", descriptor);
    }
    return true;
}

// ---- Choices

static Lisp_Object quoted(Lisp_Object x)
{
    return list_of_two(symbols.quote, x);
}

static void queue_choice(frame* f, void* call_data)
{
    Lisp_Object function = shared.eval, object;
    if (reinterpret_cast<intptr_t>(call_data) == -1) {
        function = symbols.run_hooks;
        object = symbols.menu_no_selection_hook;
    } else {
        object = item_lisp_object(call_data);
        if (is_symbol(object))
            function = symbols.call_interactively;
        else if (!is_cons(object))
            object = list_of_three(
                symbols.signal, quoted(errors.error),
                quoted(list_of_two(string_from_zstring("illegal popup callback"), object)));
    }
    x_take_time_from_toolkit(device_of(f));
    x_queue_user_event(to_lisp(f), function, object);
}

void item_selection_callback(Widget widget, int, void* call_data)
{
    frame* f = x_frame_of_widget(x_device_from_display(XtDisplayOfObject(widget)), widget);
    if (f && call_data)
        queue_choice(f, call_data);
}

// (popup-up-p)
// Return t while a pop-up menu or a dialog box is open.
static Lisp_Object popup_up()
{
    return box_bool(popup_up_p != 0);
}

// ---- Start-up

constinit primitive x_gui_primitives[] = {
    {"popup-up-p", popup_up},
};

void register_symbols_x_gui()
{
    define_symbol_globals(symbols);
    define_primitives(x_gui_primitives);
}

void register_variables_x_gui()
{
    popup_id_counter = 0x10000;
    Vpopup_callbacks = nil;
    register_static_root(&Vpopup_callbacks);
    set(symbols.menu_no_selection_hook, nil);
}
