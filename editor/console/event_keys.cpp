// Conversion between bytes of a keyboard, characters and key events.

#include "console/console.hpp"
#include "console/event.hpp"
#include "console/keymap.hpp"
#include "console/tty_console.hpp"
#include "core/equality.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"

#include <string>

using enum event_type_code;

static Lisp_Object character_set_property;

static bool is_lower(int c)
{
    return c >= 'a' && c <= 'z';
}
static bool is_upper(int c)
{
    return c >= 'A' && c <= 'Z';
}

void byte_to_key_event(int byte, event* e, console* c, bool use_console_meta)
{
    if (e->type_code == dead)
        signal_error_formatted("character-to-event called with a deallocated event!");
    byte &= 255;
    int modifiers = 0;
    if (byte & 128) {
        tty_meta_mode mode = tty_meta_mode::eighth_bit;
        if (use_console_meta && c && is_tty_console(c))
            mode = tty_data(c)->meta_mode;
        if (mode == tty_meta_mode::eighth_bit)
            modifiers = modifier_meta;
        if (mode != tty_meta_mode::characters)
            byte &= 127;
    }
    if (byte < 32) {
        byte += 64;
        modifiers |= modifier_control;
    }
    Lisp_Object keysym = box_int(byte);
    if (modifiers & modifier_control) {
        if (byte == 'I')
            keysym = event_symbol.tab;
        else if (byte == 'J')
            keysym = event_symbol.linefeed;
        else if (byte == 'M')
            keysym = event_symbol.return_;
        else if (byte == '[')
            keysym = event_symbol.escape;
        else if (is_upper(byte))
            keysym = box_int(byte + 32);
        if (is_symbol(keysym))
            modifiers &= ~modifier_control;
    } else if (byte == 127) {
        keysym = event_symbol.delete_;
    } else if (byte == 32) {
        keysym = event_symbol.space;
    }
    e->type_code = key_press;
    e->timestamp = 0;
    e->channel = c ? to_lisp(c) : nil;
    e->key.keysym = keysym;
    e->key.modifiers = uint8_t(modifiers);
}

static int character_of_keysym(Lisp_Object keysym, bool allow_non_ascii)
{
    if (is_integer(keysym))
        return unbox_int(keysym);
    if (allow_non_ascii && character_set_property != nil) {
        Lisp_Object code = get(keysym, character_set_property, nil);
        if (is_integer(code))
            return unbox_int(code);
    }
    Lisp_Object code = get(keysym, event_symbol.ascii_character, nil);
    return is_integer(code) ? unbox_int(code) : -1;
}

int key_event_char_code(const event* e, bool allow_extra_modifiers, bool allow_meta,
                        bool allow_non_ascii)
{
    if (e->type_code != key_press) {
        lisp_assert(e->type_code != dead);
        return -1;
    }
    int modifiers = e->key.modifiers;
    if (!allow_extra_modifiers && modifiers & (modifier_super | modifier_hyper | modifier_alt))
        return -1;
    int code = character_of_keysym(e->key.keysym, allow_non_ascii);
    if (code < 0)
        return -1;
    if (modifiers & modifier_control) {
        if (is_lower(code))
            code -= 32;
        else if (is_upper(code) && !allow_extra_modifiers)
            return -1;
        if (code >= 64 && code <= 95)
            code -= 64;
        else if (code == ' ')
            code = 0;
        else if (!allow_extra_modifiers)
            return -1;
    }
    if (modifiers & modifier_meta) {
        if (!allow_meta || code & 128)
            return -1;
        code |= 128;
    }
    return code;
}

// (event-to-character EVENT &optional ALLOW-EXTRA-MODIFIERS ALLOW-META ALLOW-NON-ASCII)
// Return the character that the key-press event EVENT stands for, or nil.
// With ALLOW-EXTRA-MODIFIERS, modifiers that no character has are ignored.
// With ALLOW-META, the meta modifier sets the character's eighth bit. With
// ALLOW-NON-ASCII, a function key may have a character outside ASCII; see
// `character-set-property'.
Lisp_Object event_to_character(Lisp_Object event, Lisp_Object allow_extra_modifiers,
                               Lisp_Object allow_meta, Lisp_Object allow_non_ascii)
{
    ensure_live_event(event);
    int code = key_event_char_code(as_event(event), allow_extra_modifiers != nil, allow_meta != nil,
                                   allow_non_ascii != nil);
    return code < 0 ? nil : box_int(code);
}

// (character-to-event CHARACTER &optional EVENT CONSOLE USE-CONSOLE-META-FLAG)
// Return the event of the key that types CHARACTER.
// CHARACTER may also be a key's description for `define-key', such as `f1'
// or (control meta ?x). If EVENT is non-nil, change and return that event
// instead of a new one. The event belongs to CONSOLE, by default the selected
// one. The eighth bit of CHARACTER means the meta modifier. With a non-nil
// USE-CONSOLE-META-FLAG, that bit means what `set-input-mode' has set for
// CONSOLE.
static Lisp_Object character_to_event(Lisp_Object character, Lisp_Object event, Lisp_Object console,
                                      Lisp_Object use_console_meta)
{
    bool is_too_early = console == nil && !is<struct console>(selected_console_value);
    struct console* c = is_too_early ? nullptr : resolve_console_arg(console);
    event = event == nil ? make_event() : ensure_live_event(event);
    if (is_cons(character) || is_symbol(character)) {
        key_description_to_event(character, event, true);
    } else {
        while (!is_integer(character))
            character = signal_wrong_type_continuable(predicates.characterp, character);
        byte_to_key_event(unbox_int(character), as_event(event), c, use_console_meta != nil);
    }
    return event;
}

// ---- Key sequences

void event_from_sequence_element(Lisp_Object sequence, int index, Lisp_Object event)
{
    lisp_assert(is_string(sequence) || is_vector(sequence));
    lisp_assert(index < unbox_int(length(sequence)));
    Lisp_Object element = is_string(sequence)
                              ? box_char((unsigned char)as_string(sequence).data[index])
                              : as_vector(sequence).contents[index];
    if (is<struct event>(element))
        copy_event(element, event);
    else
        character_to_event(element, event, nil, nil);
}

Lisp_Object events_from_key_sequence(Lisp_Object sequence)
{
    Lisp_Object head = nil, tail = nil;
    int count = unbox_int(length(sequence));
    for (int i = 0; i < count; ++i) {
        Lisp_Object event = make_event();
        event_from_sequence_element(sequence, i, event);
        event_chain_append(event, &head, &tail);
    }
    return head;
}

// ---- Descriptions

constinit const named_key named_keys[7] = {
    {event_symbol.backspace, "BS", 8},  {event_symbol.tab, "TAB", 9},
    {event_symbol.linefeed, "LFD", 10}, {event_symbol.return_, "RET", 13},
    {event_symbol.escape, "ESC", 27},   {event_symbol.space, "SPC", 32},
    {event_symbol.delete_, "DEL", 127},
};

static const char* brief_keysym_name(Lisp_Object keysym)
{
    for (const auto& row : named_keys)
        if (keysym == row.keysym)
            return row.brief_name;
    return nullptr;
}

static const char* fixed_description(const event* e)
{
    switch (e->type_code) {
    case empty:
        return "EMPTY-EVENT";
    case pointer_motion:
        return "motion";
    case event_type_code::process:
        return "process";
    case timeout:
        return "timeout";
    case magic: {
        const char* name = magic_event_type_name ? magic_event_type_name(e) : nullptr;
        return name ? name : "???";
    }
    case magic_eval:
        return "magic-eval";
    case event_type_code::eval:
        return "eval";
    case misc_user:
        return "misc-user";
    case dead:
        return "DEAD-EVENT";
    default:
        return nullptr;
    }
}

static std::string described(const event* e, bool brief)
{
    if (const char* text = fixed_description(e))
        return text;
    lisp_assert(int(e->type_code) < event_types);
    bool is_button = e->type_code != key_press;
    Lisp_Object keysym = is_button ? box_int('0' + e->button.button) : e->key.keysym;
    int modifiers = is_button ? e->button.modifiers : e->key.modifiers;
    if (!is_button && !brief && is_integer(keysym) &&
        modifiers & (modifier_control | modifier_meta | modifier_super | modifier_hyper)) {
        if (is_lower(unbox_int(keysym)))
            keysym = box_int(unbox_int(keysym) - 32);
        else if (is_upper(unbox_int(keysym)))
            modifiers |= modifier_shift;
    }
    constexpr struct {
        int bits;
        const char *brief, *full;
    } prefixes[] = {
        {modifier_control, "C-", "control-"}, {modifier_meta, "M-", "meta-"},
        {modifier_super, "S-", "super-"},     {modifier_hyper, "H-", "hyper-"},
        {modifier_alt, "A-", "alt-"},         {modifier_shift, "Sh-", "shift-"},
    };
    std::string text;
    for (const auto& row : prefixes)
        if (modifiers & row.bits)
            text += brief ? row.brief : row.full;
    if (is_button)
        text += "button";
    if (is_integer(keysym)) {
        text += char(unbox_int(keysym));
    } else {
        lisp_assert(is_symbol(keysym));
        const char* name = brief ? brief_keysym_name(keysym) : nullptr;
        text += name ? name : as_symbol(keysym).name->data;
    }
    if (e->type_code == button_release)
        text += "up";
    return text;
}

void format_event_description(char* buffer, const event* e, bool brief)
{
    // The name of a keysym can be too long for the buffer.
    buffer[described(e, brief).copy(buffer, 255)] = '\0';
}

// ---- Start-up

constinit primitive event_key_primitives[] = {
    {"event-to-character", event_to_character, required(1)},
    {"character-to-event", character_to_event, required(1)},
};

constinit forwarded_variable event_key_variables[] = {
    // The name of the property that holds the character inserted by a key such as `eacute'.
    // If this variable is nil, or the key lacks that property, `ascii-character' is used.
    {"character-set-property", character_set_property},
};

void define_event_key_primitives()
{
    define_primitives(event_key_primitives);
    for (const auto& row : named_keys)
        put(row.keysym, event_symbol.ascii_character, box_int(row.character));
}

void define_event_key_variables()
{
    character_set_property = nil;
    define_forwarded_variables(event_key_variables);
}
