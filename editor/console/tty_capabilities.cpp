// What the terminal database says about a terminal, including its function keys.

#include "console/keymap.hpp"
#include "console/tty_console.hpp"
#include "core/allocate.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "lisp/catch.hpp"
#include "system/terminal_modes.hpp"

#include <csignal>
#include <cstring>
#include <string>
#include <termcap.h>

struct capability_string {
    const char* name;
    char* tty_capabilities::* place;
};

constexpr capability_string capability_strings[] = {
    {"cm", &tty_capabilities::move_to},
    {"up", &tty_capabilities::up},
    {"do", &tty_capabilities::down},
    {"le", &tty_capabilities::left},
    {"nd", &tty_capabilities::right},
    {"cl", &tty_capabilities::clear_screen},
    {"ce", &tty_capabilities::clear_line_end},
    {"so", &tty_capabilities::standout_on},
    {"se", &tty_capabilities::standout_off},
    {"us", &tty_capabilities::underline_on},
    {"ue", &tty_capabilities::underline_off},
    {"mb", &tty_capabilities::blink_on},
    {"md", &tty_capabilities::bold_on},
    {"mh", &tty_capabilities::dim_on},
    {"me", &tty_capabilities::all_attributes_off},
    {"vb", &tty_capabilities::visible_bell},
    {"bl", &tty_capabilities::audible_bell},
    {"ve", &tty_capabilities::cursor_normal},
    {"ti", &tty_capabilities::start_motion},
    {"te", &tty_capabilities::end_motion},
    {"ks", &tty_capabilities::keypad_on},
    {"ke", &tty_capabilities::keypad_off},
};

static char* capability_text(const char* name)
{
    return tgetstr(name, nullptr); // the library owns this text
}

// ---- Function keys

struct function_key {
    const char *capability, *key;
};

constexpr function_key function_keys[] = {
    {"kh", "home"},       {"kl", "left"},       {"ku", "up"},         {"kr", "right"},
    {"kd", "down"},       {"%8", "prior"},      {"%5", "next"},       {"@7", "end"},
    {"@1", "begin"},      {"*6", "select"},     {"%9", "print"},      {"@4", "execute"},
    {"&8", "undo"},       {"%0", "redo"},       {"%7", "menu"},       {"@0", "find"},
    {"@2", "cancel"},     {"%1", "help"},       {"&4", "reset"},      {"kE", "clearline"},
    {"kA", "insertline"}, {"kL", "deleteline"}, {"kI", "insertchar"}, {"kD", "delete"},
    {"kB", "backtab"},    {"@8", "kp-enter"},   {"K4", "kp-1"},       {"K5", "kp-3"},
    {"K2", "kp-5"},       {"K1", "kp-7"},       {"K3", "kp-9"},       {"k1", "f1"},
    {"k2", "f2"},         {"k3", "f3"},         {"k4", "f4"},         {"k5", "f5"},
    {"k6", "f6"},         {"k7", "f7"},         {"k8", "f8"},         {"k9", "f9"},
    {"k;", "f10"},
};

// OTHER is bound if the database lacks the capability USUAL.
constexpr struct {
    const char* usual;
    function_key other;
} other_function_keys[] = {
    {"%5", {"kN", "next"}},    {"%8", {"kP", "prior"}},   {"kD", {"kI", "insert"}},
    {"kB", {"KO", "backtab"}}, {"@4", {"kJ", "execute"}}, {"@4", {"kc", "execute"}},
    {"%7", {"ki", "menu"}},    {"@7", {"kw", "end"}},     {"F1", {"k<", "f11"}},
    {"F2", {"k>", "f12"}},     {"%1", {"kq", "help"}},    {"*6", {"kU", "select"}},
};

static void bind_function_key(Lisp_Object keymap, const function_key& key)
{
    if (const char* text = capability_text(key.capability))
        define_key(keymap, string_from_zstring(text), vector_of_one(intern_zstring(key.key)));
}

// The capabilities F1 to F9, FA to FZ and Fa to Fr are for the keys f11 to f63.
static void bind_higher_function_keys(Lisp_Object keymap)
{
    int number = 11;
    for (const char* last : {"19", "AZ", "ar"})
        for (char c = last[0]; c <= last[1]; ++c, ++number) {
            char capability[] = {'F', c, 0};
            bind_function_key(keymap, {capability, ("f" + std::to_string(number)).c_str()});
        }
}

static void bind_function_keys(Lisp_Object keymap)
{
    for (const function_key& key : function_keys)
        bind_function_key(keymap, key);
    bind_function_key(keymap, {"k0", capability_text("k;") ? "f0" : "f10"});
    bind_higher_function_keys(keymap);
    for (const auto& row : other_function_keys)
        if (!capability_text(row.usual))
            bind_function_key(keymap, row.other);
}

// ---- Reading an entry

static bool load_entry(const char* terminal_type)
{
    // The library may set the terminal's modes, which stops a program in the background.
    sigset_t output_signal, saved;
    sigemptyset(&output_signal);
    sigaddset(&output_signal, SIGTTOU);
    sigprocmask(SIG_BLOCK, &output_signal, &saved);
    char entry[4096];
    int result = tgetent(entry, terminal_type);
    sigprocmask(SIG_SETMASK, &saved, nullptr);
    return result > 0;
}

static void read_strings(tty_capabilities& can)
{
    for (const capability_string& row : capability_strings)
        if (const char* text = capability_text(row.name))
            can.*row.place = checked_strdup(text);
    if (!can.audible_bell)
        can.audible_bell = checked_strdup("\a");
    // Use reverse video for standout text, which some terminals would show in italics.
    const char* reverse = capability_text("mr");
    if (reverse && can.standout_on && can.all_attributes_off &&
        strcmp(reverse, can.standout_on) != 0) {
        checked_free(can.standout_on);
        checked_free(can.standout_off);
        can.standout_on = checked_strdup(reverse);
        can.standout_off = checked_strdup(can.all_attributes_off);
    }
    can.attributes_glitch = tgetnum("sg") > 0;
    can.underline_glitch = tgetnum("ug") > 0;
    can.wraps_at_once = tgetflag("am") > 0 && tgetflag("xn") <= 0;
}

void tty_free_capabilities(tty_console_data* tty)
{
    for (const capability_string& row : capability_strings)
        checked_free(tty->can.*row.place);
}

tty_capability_result tty_read_capabilities(device* d, const char* terminal_type)
{
    const console* c = as<console>(d->console);
    tty_console_data* tty = tty_data(c);
    if (!load_entry(terminal_type))
        return tty_capability_result::no_entry;
    terminal_window_size(tty->infd, &tty->columns, &tty->rows);
    if (tty->columns <= 0)
        tty->columns = tgetnum("co");
    if (tty->rows <= 0)
        tty->rows = tgetnum("li");
    if (tty->columns <= 0 || tty->rows <= 0)
        return tty_capability_result::no_size;

    tty_capabilities& can = tty->can;
    read_strings(can);
    if (!can.move_to && !(can.up && can.down && can.left && can.right))
        return tty_capability_result::no_cursor_motion;
    tty->meta_mode = tty_meta_mode::none;
    if (terminal_has_eight_bits(tty->infd))
        tty->meta_mode = tgetflag("km") > 0 || tgetflag("MT") > 0 ? tty_meta_mode::eighth_bit
                                                                  : tty_meta_mode::characters;
    d->device_class = capability_text("AB") && capability_text("AF") ? Lisp_Object(shared.color)
                                                                     : intern_zstring("mono");
    // Binding fails if the characters of one key are the beginning of another's. The remaining keys
    // then stay unbound.
    bool failed;
    call_with_every_error_caught(
        [c] {
            bind_function_keys(c->function_key_map);
            return nil;
        },
        &failed);
    return tty_capability_result::ok;
}
