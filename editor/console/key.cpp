// Converts Lisp keys such as (control x) to key events, and back.

#include "console/console.hpp"
#include "console/keymap.hpp"
#include "console/tty_console.hpp"
#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/define.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "display/frame.hpp"

#include <cstring>
#include <string>

// The names of the modifiers, in their order in keys such as (meta control x).
struct modifier_name {
    int bits;
    symbol_global symbol;
};
static constinit modifier_name modifier_names[] = {
    {modifier_meta, "meta"},   {modifier_control, "control"}, {modifier_super, "super"},
    {modifier_hyper, "hyper"}, {modifier_alt, "alt"},         {modifier_shift, "shift"},
    {modifier_alt, "symbol"}, // accepted, but never returned
};

// The keysyms for pressing and releasing each mouse button. The buttons 1 to 3 have older names, too.
static constinit symbol_global buttons[] = {"button0", "button1", "button2", "button3",
                                            "button4", "button5", "button6", "button7"};
static constinit symbol_global buttons_up[] = {"button0up", "button1up", "button2up", "button3up",
                                               "button4up", "button5up", "button6up", "button7up"};
static constinit symbol_global mouse_buttons[] = {"mouse-1", "mouse-2", "mouse-3"};
static constinit symbol_global mouse_buttons_down[] = {"down-mouse-1", "down-mouse-2",
                                                       "down-mouse-3"};

static constinit struct {
    symbol_global menu_selection{"menu-selection"}, call_interactively{"call-interactively"},
        eval{"eval"}, ascii_character{"ascii-character"};
} symbols;

void define_key_symbols()
{
    define_symbol_globals(symbols);
    for (modifier_name& row : modifier_names)
        define_symbol_global(&row.symbol.symbol, row.symbol.name);
    define_symbol_global_array(buttons, std::size(buttons));
    define_symbol_global_array(buttons_up, std::size(buttons_up));
    define_symbol_global_array(mouse_buttons, std::size(mouse_buttons));
    define_symbol_global_array(mouse_buttons_down, std::size(mouse_buttons_down));
}

static int modifier_bits_of(Lisp_Object symbol)
{
    for (const modifier_name& row : modifier_names)
        if (symbol == row.symbol)
            return row.bits;
    return 0;
}

key_data key_of_event(const event* e)
{
    switch (e->type_code) {
    case event_type_code::key_press:
        return {e->key.keysym, e->key.modifiers};
    case event_type_code::button_press:
    case event_type_code::button_release: {
        auto& names = e->type_code == event_type_code::button_press ? buttons : buttons_up;
        int number = e->button.button;
        return {names[number >= 1 && number <= 7 ? number : 0], e->button.modifiers};
    }
    default:
        signal_wrong_type(string_from_zstring("unable to bind this type of event"), to_lisp(e));
    }
}

// ---- Parsing

static const char* name_of(Lisp_Object symbol)
{
    return as_symbol(symbol).name->data;
}

static Lisp_Object canonical_keysym(Lisp_Object keysym)
{
    if (!is_symbol(keysym))
        return keysym;
    const char* name = name_of(keysym);
    if (name[0] && !name[1])
        return box_char(static_cast<unsigned char>(name[0]));
    for (int i = 0; i < 3; ++i) {
        if (keysym == mouse_buttons_down[i])
            return buttons[i + 1];
        if (keysym == mouse_buttons[i])
            return buttons_up[i + 1];
    }
    if (std::strncmp(name, "kp_", 3) == 0)
        return intern_soft(string_from_zstring(("kp-" + std::string(name + 3)).c_str()), nil);
    return keysym;
}

static key_data checked_key(Lisp_Object keysym, int modifiers)
{
    keysym = canonical_keysym(keysym);
    if (is_integer(keysym)) {
        if (unbox_int(keysym) < 32 || unbox_int(keysym) > 255)
            signal_error_with_object("keysym must be in the range 32 - 255", keysym);
        if (modifiers & modifier_shift)
            signal_error_with_object("the `shift' modifier may not be applied to ASCII keysyms",
                                     keysym);
        // Events have the keysyms `space' and `delete' for the characters 32 and 127.
        for (const named_key& row : named_keys)
            if (keysym == box_int(row.character))
                return {row.keysym, modifiers};
        return {keysym, modifiers};
    }
    if (!is_symbol(keysym))
        signal_error_with_object("unknown keysym specifier", keysym);
    // Descriptions such as C-x and RET are no keysyms.
    const char* name = name_of(keysym);
    bool description = name[0] && name[1] == '-';
    for (const named_key& row : named_keys)
        description |= std::strcmp(name, row.brief_name) == 0;
    if (description)
        signal_error_with_object("invalid keysym (see doc of define-key)", keysym);
    return {keysym, modifiers};
}

static key_data parse_key_list(Lisp_Object list)
{
    int modifiers = 0;
    Lisp_Object rest = list;
    for (int left = unbox_int(safe_length(list)); left > 1; --left, rest = cdr_of(rest)) {
        int bits = modifier_bits_of(car_of(rest));
        if (!bits)
            signal_error_with_object("unknown modifier", car_of(rest));
        modifiers |= bits;
    }
    if (cdr_of(rest) != nil)
        signal_error_with_object("dotted list", list);
    if (modifier_bits_of(car_of(rest)))
        signal_error_with_object("nothing but modifiers here", list);
    return checked_key(car_of(rest), modifiers);
}

key_data parse_key_spec(Lisp_Object specification)
{
    if (is_integer(specification)) {
        event e;
        clear_event_record(&e);
        byte_to_key_event(unbox_int(specification), &e, selected_console_or_null(), false);
        return {e.key.keysym, e.key.modifiers};
    }
    if (is<event>(specification))
        return key_of_event(as<event>(specification));
    if (is_symbol(specification)) {
        if (modifier_bits_of(specification))
            signal_error_with_object("Key is a modifier name", specification);
        return checked_key(specification, 0);
    }
    if (is_cons(specification))
        return parse_key_list(specification);
    signal_error_with_object("unknown key-sequence specifier", specification);
}

Lisp_Object key_to_lisp(const key_data& key, bool characters_as_symbols)
{
    Lisp_Object keysym = key.keysym;
    if (characters_as_symbols && is_integer(keysym)) {
        char name[] = {char(unbox_int(keysym)), 0};
        keysym = intern_zstring(name);
    }
    if (!key.modifiers)
        return keysym;
    Lisp_Object result = list_of_one(keysym);
    for (int i = 5; i >= 0; --i)
        if (key.modifiers & modifier_names[i].bits)
            result = cons(modifier_names[i].symbol, result);
    return result;
}

// ---- Keys and events

void fill_key_event(event* e, const key_data& key)
{
    clear_event_record(e);
    e->type_code = event_type_code::key_press;
    e->channel = selected_console_value;
    e->key.keysym = key.keysym;
    e->key.modifiers = uint8_t(key.modifiers);
}

static bool is_button(Lisp_Object keysym)
{
    for (size_t i = 0; i < std::size(buttons); ++i)
        if (keysym == buttons[i] || keysym == buttons_up[i])
            return true;
    return false;
}

void key_description_to_event(Lisp_Object specification, Lisp_Object target, bool menu_selections)
{
    event* e = as<event>(target);
    if (menu_selections && is_cons(specification) &&
        car_of(specification) == symbols.menu_selection) {
        Lisp_Object arguments = cdr_of(specification);
        if (!is_cons(arguments) || cdr_of(arguments) != nil)
            signal_error_with_object("invalid menu event desc", specification);
        Lisp_Object function = car_of(arguments);
        Lisp_Object next = e->next;
        clear_event_record(e);
        e->next = next;
        e->type_code = event_type_code::misc_user;
        e->channel = selected_frame();
        e->misc_user.function = is_symbol(function) ? symbols.call_interactively : symbols.eval;
        e->misc_user.object = function;
        return;
    }
    key_data key = parse_key_spec(specification);
    if (is_button(key.keysym))
        signal_error_formatted("Mouse-clicks can't appear in saved keyboard macros.");
    Lisp_Object next = e->next;
    fill_key_event(e, key);
    e->next = next;
}

bool event_matches_key(event* e, Lisp_Object specification)
{
    if (e->type_code != event_type_code::key_press || specification == nil)
        return false;
    if (is_integer(specification) && unbox_int(specification) >= 0)
        return key_event_char_code(e, false, false, false) == unbox_int(specification);
    event other;
    fill_key_event(&other, parse_key_spec(specification));
    if (is<console>(e->channel) && is_tty_console(as<console>(e->channel))) {
        int code = key_event_char_code(e, false, false, false);
        return code >= 0 && code == key_event_char_code(&other, false, false, false);
    }
    return e->key.keysym == other.key.keysym && e->key.modifiers == other.key.modifiers;
}

bool is_meta_prefix(const key_data& key)
{
    event e;
    fill_key_event(&e, key);
    return event_matches_key(&e, meta_prefix_char);
}
