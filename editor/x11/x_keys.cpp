// Keyboards: the names of keys, the modifiers, and sticky modifiers.

#include "core/allocate.hpp"
#include "core/symbols.hpp"
#include "lisp/calls.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"

#include <X11/extensions/XKB.h>

#include <cctype>
#include <string>
#include <string_view>
#include <utility>

using namespace std::string_view_literals;

static bool modifier_keys_are_sticky;

static constinit struct {
    symbol_global key_mapping{"key-mapping"};
} symbols;

// ---- Keysyms

KeySym x_keysym_of_key(const device* d, KeyCode key, int column)
{
    const x_keyboard& keyboard = x_data(d)->keyboard;
    int row = key - keyboard.minimum_keycode;
    if (row < 0 || row >= keyboard.keycode_count || column >= keyboard.keysyms_per_keycode)
        return NoSymbol;
    return keyboard.keysym_map[row * keyboard.keysyms_per_keycode + column];
}

template <class Function>
static void for_each_keysym(const device* d, KeyCode key, Function function)
{
    for (int column = 0; column < x_data(d)->keyboard.keysyms_per_keycode; ++column)
        function(x_keysym_of_key(d, key, column));
}

// The answer can depend on the other keys held down. For example, if Super and the space bar switch the
// keyboard layout, the space bar counts as a modifier key while Super is held down.
bool x_is_modifier_key(XKeyEvent key)
{
    char text[8];
    KeySym keysym = NoSymbol;
    XLookupString(&key, text, sizeof text, &keysym, nullptr);
    return IsModifierKey(keysym);
}

static Lisp_Object symbol_of_keysym(KeySym keysym)
{
    const char* known = XKeysymToString(keysym);
    if (!known || !*known) {
        char unknown[40];
        std::snprintf(unknown, sizeof unknown, "unknown_keysym_0x%lX", keysym);
        return intern_zstring(unknown);
    }
    if (!known[1])
        return box_char(static_cast<unsigned char>(known[0]));
    std::string name = known;
    if (keysym >= 0xff00 && keysym <= 0xffff) // function keys, cursor keys, the keypad
        for (char& c : name)
            c = c == '_' ? '-' : char(std::tolower(static_cast<unsigned char>(c)));
    return intern_zstring(name.c_str());
}

Lisp_Object x_keysym_to_lisp(KeySym keysym, bool simple)
{
    if (keysym > 32 && keysym < 127)
        return box_char(static_cast<unsigned char>(keysym));
    switch (keysym) {
    case NoSymbol:
        return nil;
    case XK_space:
        return event_symbol.space;
    case XK_BackSpace:
        return event_symbol.backspace;
    case XK_Tab:
        return event_symbol.tab;
    case XK_Linefeed:
        return event_symbol.linefeed;
    case XK_Return:
        return event_symbol.return_;
    case XK_Escape:
        return event_symbol.escape;
    case XK_Delete:
        return event_symbol.delete_;
    }
    return simple ? nil : symbol_of_keysym(keysym);
}

// ---- Keyboards of other scripts

static bool is_in_other_script(KeySym keysym)
{
    return (keysym >= 0x400 && keysym < 0x800) || (keysym >= 0xc00 && keysym < 0xf00) ||
           keysym >= 0x1000370; // Unicode keysyms: Greek and later scripts
}

// The characters on a Latin PC keyboard, from keycode 10 on: without Shift, and with it.
constexpr std::string_view latin_keys[] = {
    "1234567890-=\0\0qwertyuiop[]\0\0asdfghjkl;'`\0\\zxcvbnm,./"sv,
    "!@#$%^&*()_+\0\0QWERTYUIOP{}\0\0ASDFGHJKL:\"~\0|ZXCVBNM<>?"sv,
};

static char latin_key(const XKeyEvent& key, int shifted)
{
    size_t place = size_t(key.keycode) - 10;
    return place < latin_keys[shifted].size() ? latin_keys[shifted][place] : '\0';
}

// Return the keysym of a key without modifiers, in the current keyboard layout.
static KeySym plain_keysym(XKeyEvent key, unsigned keycode)
{
    char text[8];
    KeySym keysym = NoSymbol;
    key.keycode = keycode;
    key.state = XkbBuildCoreState(0, XkbGroupForCoreState(key.state));
    XLookupString(&key, text, sizeof text, &keysym, nullptr);
    return keysym;
}

// Whether KEYSYM is a punctuation mark from a key that has a letter on Latin keyboards. For
// example, the w key types ' on Hebrew keyboards. Commands get the letter instead of the mark.
// Marks typed with Shift or AltGr do not count, because there may be no other key for them.
static bool is_mark_for_letter(const XKeyEvent& key, KeySym keysym)
{
    constexpr unsigned place_of_a = 38;
    return keysym > XK_space && keysym <= XK_asciitilde && std::ispunct(int(keysym)) &&
           std::isalpha(latin_key(key, 0)) && plain_keysym(key, key.keycode) == keysym &&
           is_in_other_script(plain_keysym(key, place_of_a));
}

KeySym x_keysym_of_command(const device* d, const XKeyEvent& key, KeySym keysym)
{
    if (!is_in_other_script(keysym) && !is_mark_for_letter(key, keysym))
        return keysym;
    int shifted = key.state & ShiftMask ? 1 : 0; // every second column is for Shift
    for (int column = shifted; column < x_data(d)->keyboard.keysyms_per_keycode; column += 2) {
        KeySym other = x_keysym_of_key(d, KeyCode(key.keycode), column);
        if (other > XK_space && other <= XK_asciitilde && other != keysym)
            return other;
    }
    char latin = latin_key(key, shifted);
    return latin ? KeySym(latin) : keysym;
}

// ---- Which keys are modifiers

constexpr int first_free_modifier = 3; // after Shift, Lock and Control

static const char* modifier_name(int index)
{
    constexpr const char* names[] = {"ModShift", "ModLock", "ModControl", "Mod1",
                                     "Mod2",     "Mod3",    "Mod4",       "Mod5"};
    return index >= 0 && index < int(std::size(names)) ? names[index] : "???";
}

template <class... Argument> static void warn(const char* format, const Argument&... arguments)
{
    queue_warning_formatted(symbols.key_mapping, shared.warning, format, arguments...);
}

// The modifiers that the editor looks for among Mod1 to Mod5.
enum named_modifier { meta, super_, hyper, alt, mode_switch, named_modifiers };

struct modifier_search {
    device* d;
    int index[named_modifiers] = {};           // of the server's modifier; 0: not assigned
    bool two_keys = false, predefined = false; // problems to explain to the user

    void note_key(int modifier, KeyCode key, KeySym keysym);
    void note_named(named_modifier which, int modifier, KeyCode key, KeySym keysym);
    void complain_nonsense(int modifier, KeyCode key, KeySym keysym);
    void read_map();
    void settle();
    void explain() const;
};

constexpr const char* modifier_titles[] = {"Meta", "Super", "Hyper", "Alt"};

void modifier_search::complain_nonsense(int modifier, KeyCode key, KeySym keysym)
{
    warn("Tessel:  %s (0x%x) generates %s, which is nonsensical.", XKeysymToString(keysym), key,
         modifier_name(modifier));
    predefined = true;
}

void modifier_search::note_named(named_modifier which, int modifier, KeyCode key, KeySym keysym)
{
    if (index[which] && index[which] != modifier)
        warn("Tessel:  %s (0x%x) generates both %s and %s, which is nonsensical.",
             XKeysymToString(keysym), key, modifier_name(index[which]), modifier_name(modifier));
    if (modifier < first_free_modifier)
        return complain_nonsense(modifier, key, keysym);
    if (which == mode_switch) {
        index[which] = modifier;
        return;
    }
    for (named_modifier other : {meta, super_, hyper, alt})
        if (other != which && index[other] == modifier && index[which] != modifier) {
            warn("Tessel:  %s (0x%x) generates %s, which is generated by %s.",
                 XKeysymToString(keysym), key, modifier_name(modifier), modifier_titles[other]);
            two_keys = true;
            return;
        }
    index[which] = modifier;
}

// On some keyboards, pressing both Shift keys together sets Caps Lock. There, each Shift key also has
// the keysym Caps_Lock, and may belong to the Lock modifier.
static bool has_caps_lock(const device* d, KeyCode key)
{
    bool result = false;
    for_each_keysym(d, key, [&](KeySym keysym) { result |= keysym == XK_Caps_Lock; });
    return result;
}

void modifier_search::note_key(int modifier, KeyCode key, KeySym keysym)
{
    switch (keysym) {
    case XK_Shift_L:
    case XK_Shift_R:
        if (modifier != ShiftMapIndex && !(modifier == LockMapIndex && has_caps_lock(d, key)))
            complain_nonsense(modifier, key, keysym);
        return;
    case XK_Control_L:
    case XK_Control_R:
        if (modifier != ControlMapIndex)
            complain_nonsense(modifier, key, keysym);
        return;
    case XK_Caps_Lock:
    case XK_Shift_Lock:
        if (modifier != LockMapIndex)
            complain_nonsense(modifier, key, keysym);
        x_data(d)->keyboard.lock_keysym = keysym;
        return;
    case XK_Meta_L:
    case XK_Meta_R:
        return note_named(meta, modifier, key, keysym);
    case XK_Super_L:
    case XK_Super_R:
        return note_named(super_, modifier, key, keysym);
    case XK_Hyper_L:
    case XK_Hyper_R:
        return note_named(hyper, modifier, key, keysym);
    case XK_Alt_L:
    case XK_Alt_R:
        return note_named(alt, modifier, key, keysym);
    case XK_Mode_switch:
        return note_named(mode_switch, modifier, key, keysym);
    }
}

void modifier_search::read_map()
{
    const XModifierKeymap* map = x_data(d)->keyboard.modifier_map;
    for (int modifier = 0; modifier < 8; ++modifier)
        for (int i = 0; i < map->max_keypermod; ++i) {
            KeyCode key = map->modifiermap[modifier * map->max_keypermod + i];
            KeySym last = NoSymbol;
            for (int column : {0, 2}) {
                KeySym keysym = key ? x_keysym_of_key(d, key, column) : NoSymbol;
                if (keysym != last)
                    note_key(modifier, key, keysym);
                last = keysym;
            }
        }
}

void modifier_search::settle()
{
    if (!index[meta]) {
        index[meta] = index[alt];
        index[alt] = 0;
    }
    for (named_modifier which : {meta, hyper, super_, alt})
        if (index[mode_switch] && index[which] == index[mode_switch]) {
            warn("Tessel:  %s is being used for both Mode_switch and %s.",
                 modifier_name(index[which]), modifier_titles[which]);
            index[which] = 0;
            two_keys = true;
        }
}

void modifier_search::explain() const
{
    if (two_keys)
        warn("\n"
             "\tTwo distinct modifier keys (such as Meta and Hyper) cannot generate\n"
             "\tthe same modifier bit, because Quill won't be able to tell which\n"
             "\tmodifier was actually held down when some other key is pressed.  It\n"
             "\twon't be able to tell Meta-x and Hyper-x apart, for example.  Change\n"
             "\tone of these keys to use some other modifier bit.  If you intend for\n"
             "\tthese keys to have the same behavior, then change them to have the\n"
             "\tsame keysym as well as the same modifier bit.");
    if (predefined)
        warn("\n"
             "\tThe semantics of the modifier bits ModShift, ModLock, and ModControl\n"
             "\tare predefined.  It does not make sense to assign ModControl to any\n"
             "\tkeysym other than Control_L or Control_R, or to assign any modifier\n"
             "\tbits to the \"control\" keysyms other than ModControl.  You can't\n"
             "\tturn a \"control\" key into a \"meta\" key (or vice versa) by simply\n"
             "\tassigning the key a different modifier bit.  You must also make that\n"
             "\tkey generate an appropriate keysym (Control_L, Meta_L, etc).");
    if (two_keys || predefined)
        warn("\n"
             "\tThe meanings of the modifier bits Mod1 through Mod5 are determined\n"
             "\tby the keysyms used to control those bits.  Mod1 does NOT always\n"
             "\tmean Meta, although some non-ICCCM-compliant programs assume that.");
}

static void read_keysym_map(device* d)
{
    x_keyboard& keyboard = x_data(d)->keyboard;
    Display* display = x_display(d);
    int last;
    XDisplayKeycodes(display, &keyboard.minimum_keycode, &last);
    keyboard.keycode_count = last - keyboard.minimum_keycode + 1;
    keyboard.keysym_map =
        XGetKeyboardMapping(display, KeyCode(keyboard.minimum_keycode), keyboard.keycode_count,
                            &keyboard.keysyms_per_keycode);
    if (!keyboard.keysym_map)
        keyboard.keycode_count = 0;
}

void x_free_keyboard_mapping(device* d)
{
    x_keyboard& keyboard = x_data(d)->keyboard;
    if (keyboard.modifier_map)
        XFreeModifiermap(keyboard.modifier_map);
    if (keyboard.keysym_map)
        XFree(keyboard.keysym_map);
    keyboard = {};
}

void x_rebuild_modifier_masks(device* d)
{
    x_free_keyboard_mapping(d);
    x_keyboard& keyboard = x_data(d)->keyboard;
    read_keysym_map(d);
    keyboard.modifier_map = XGetModifierMapping(x_display(d));

    modifier_search search{d};
    if (keyboard.modifier_map)
        search.read_map();
    search.settle();
    search.explain();
    auto mask = [&](named_modifier which) {
        return search.index[which] ? 1U << search.index[which] : 0;
    };
    keyboard.meta_mask = mask(meta);
    keyboard.super_mask = mask(super_);
    keyboard.hyper_mask = mask(hyper);
    keyboard.alt_mask = mask(alt);
    keyboard.mode_switch_mask = mask(mode_switch);
}

void x_load_keyboard_mapping(device* d)
{
    x_rebuild_modifier_masks(d);
}

void x_mapping_action(Widget, XEvent* event, String*, Cardinal*)
{
    device* d = x_device_from_display(event->xany.display);
    // Not only for MappingModifier: new keysyms can also change which modifier is Meta, for example.
    if (event->xmapping.request != MappingPointer)
        x_rebuild_modifier_masks(d);
}

// ---- Sticky modifiers: one that is pressed and released alone applies to the next key

static unsigned sticky_mask(const x_keyboard& keyboard, KeySym keysym)
{
    switch (keysym) {
    case XK_Shift_L:
    case XK_Shift_R:
        return ShiftMask;
    case XK_Control_L:
    case XK_Control_R:
        return ControlMask;
    case XK_Meta_L:
    case XK_Meta_R:
        return keyboard.meta_mask;
    case XK_Alt_L:
    case XK_Alt_R:
        return keyboard.alt_mask;
    case XK_Super_L:
    case XK_Super_R:
        return keyboard.super_mask;
    case XK_Hyper_L:
    case XK_Hyper_R:
        return keyboard.hyper_mask;
    }
    return 0;
}

static void tap_modifier(device* d, const XKeyEvent& key)
{
    x_sticky_modifiers& sticky = x_data(d)->sticky;
    if (sticky.last_key) {
        sticky.last_key = 0;
        sticky.add_mask = 0;
    }
    // Several keysyms of a key can mean the same modifier. Combine their masks first, so that one tap counts once.
    unsigned masks = 0;
    for_each_keysym(d, KeyCode(key.keycode),
                    [&](KeySym keysym) { masks |= sticky_mask(x_data(d)->keyboard, keysym); });
    if (key.type == KeyPress) {
        sticky.down_mask |= masks & ~sticky.add_mask; // a second tap cancels the first
        sticky.add_mask &= ~masks;
    } else {
        unsigned released = masks & sticky.down_mask;
        sticky.down_mask &= ~released;
        if (!std::exchange(sticky.was_used, false))
            sticky.add_mask |= released;
    }
}

static void press_key(x_sticky_modifiers& sticky, const XKeyEvent& key)
{
    // Sticky modifiers apply to one key, and to its repeats while it is held down. A repeated press has
    // the same time as the release before it.
    if (!sticky.last_key) {
        sticky.last_key = KeyCode(key.keycode);
    } else if (sticky.last_key != key.keycode || key.time != sticky.release_time) {
        sticky.add_mask = 0;
        sticky.last_key = 0;
    }
    sticky.release_time = 0;
    sticky.down_mask = 0;
}

void x_sticky_modifier_step(XEvent* event, device* d)
{
    if (!modifier_keys_are_sticky)
        return;
    bool is_key = event->type == KeyPress || event->type == KeyRelease;
    if (is_key && x_is_modifier_key(event->xkey))
        return tap_modifier(d, event->xkey);

    x_sticky_modifiers& sticky = x_data(d)->sticky;
    if (event->type == KeyPress)
        press_key(sticky, event->xkey);
    else if (event->type == ButtonPress)
        sticky = {.release_time = sticky.release_time};
    (is_key ? event->xkey.state : event->xbutton.state) |= sticky.add_mask;
    if (event->type == KeyRelease && sticky.last_key == event->xkey.keycode)
        sticky.release_time = event->xkey.time;
}

// ---- Start-up

constinit forwarded_variable x_keyboard_variables[] = {
    // *Non-nil means that a modifier key applies to the next key even if it was released before.
    {"modifier-keys-are-sticky", modifier_keys_are_sticky},
};

void register_symbols_x_event()
{
    define_symbol_globals(symbols);
    define_x_magic_event_symbols();
}

void define_x_keyboard_variables()
{
    define_forwarded_variables(x_keyboard_variables);
}
