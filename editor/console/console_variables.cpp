// Variables with a value for each console.

#include "console/console_parts.hpp"

#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/services.hpp"
#include "core/variables.hpp"

#include <algorithm>

console* console_defaults;
slot_family console_slot_family;
static Lisp_Object defaults_root; // protects console_defaults from the collector

// `always_local': each console has its own value of the variable.
// `follows_default': a console has the default value until the variable is set there. The number 1 is the variable's
// bit in the console's local_flags, so a second variable of this kind would need another number.
constexpr Lisp_Object always_local = box_int(-1), follows_default = box_int(1);

constinit console console_local_slot_modes = [] {
    console modes{};
    modes.overriding_terminal_local_map = modes.prefix_arg = always_local;
    modes.defining_kbd_macro = modes.last_kbd_macro = always_local;
    modes.default_minibuffer_frame = always_local;
    modes.function_key_map = follows_default;
    return modes;
}();

static constexpr auto in_console = value_kind::selected_console;
static constexpr console& slots = console_local_slot_modes;

constinit forwarded_variable console_slot_variables[] = {
    // A keymap that replaces most others on this console, or nil.
    // Only `overriding-local-map' and the global keymap stay active.
    {"overriding-terminal-local-map", in_console, &slots.overriding_terminal_local_map},
    // The raw prefix argument for the next command.
    // It is nil, a number, `-', or, after C-u, a list of one number.
    {"prefix-arg", in_console, &slots.prefix_arg},
    // Non-nil while a keyboard macro is being recorded on this console.
    {"defining-kbd-macro", in_console, &slots.defining_kbd_macro},
    // The keyboard macro that was recorded last on this console: a vector of events, or nil.
    {"last-kbd-macro", in_console, &slots.last_kbd_macro},
    // The frame whose minibuffer serves the frames of this console that have none.
    {"default-minibuffer-frame", in_console, &slots.default_minibuffer_frame},
    // A keymap that translates a terminal's characters into function keys.
    // Characters that have a binding of their own are not translated.
    {"function-key-map", in_console, &slots.function_key_map},
    // The `function-key-map' of consoles that have none of their own.
    {"default-function-key-map", value_kind::default_console, &slots.function_key_map},
};

console* selected_console_or_null()
{
    return selected_console_value == nil ? console_defaults : as<console>(selected_console_value);
}

static void for_each_live_console(void (*function)(void* record, void* data), void* data)
{
    for_each_console([=](console* c) { function(c, data); });
}

void register_local_variables_console()
{
    console_defaults = new_lcrecord_of<console>();
    std::ranges::fill(slots_of(console_defaults), nil);
    console_defaults->ops = &dead_console_type;
    defaults_root = to_lisp(console_defaults);
    register_static_root(&defaults_root);

    console* modes = &console_local_slot_modes;
    int flags_offset =
        int(reinterpret_cast<char*>(&modes->local_flags) - reinterpret_cast<char*>(modes));
    console_slot_family = {modes, console_defaults, flags_offset, for_each_live_console};
    define_forwarded_variables(console_slot_variables);
}
