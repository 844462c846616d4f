// The kinds of consoles that this program has.

#include "console/console_type.hpp"

#include "console/console_parts.hpp"
#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/define.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"

#include <string>

constinit console_type_ops dead_console_type{.console_type_name = "dead"};

constexpr int most_console_types = 3;
static console_type_ops* registered_types[most_console_types];
static int registered_count;

static void fill_in_symbols(console_type_ops* type)
{
    type->console_type_symbol = intern_zstring(type->console_type_name);
    type->console_type_predicate =
        intern_zstring((std::string("console-") + type->console_type_name + "-p").c_str());
    register_static_root(&type->console_type_symbol);
    register_static_root(&type->console_type_predicate);
    type->image_conversion_list = nil;
    register_static_root(&type->image_conversion_list);
}

void register_console_type(console_type_ops* type)
{
    lisp_assert(registered_count < most_console_types);
    fill_in_symbols(type);
    registered_types[registered_count++] = type;
}

void for_each_console_type(void (*function)(console_type_ops* type, void* data), void* data)
{
    for (int i = 0; i < registered_count; ++i)
        function(registered_types[i], data);
}

console_type_ops* lookup_console_type(Lisp_Object symbol, errb_mode errb)
{
    for (int i = 0; i < registered_count; ++i)
        if (registered_types[i]->console_type_symbol == symbol)
            return registered_types[i];
    signal_error_with_object_per_behavior("Invalid console type", symbol, shared.console, errb);
    return nullptr;
}

bool valid_console_type_p(Lisp_Object symbol)
{
    return lookup_console_type(symbol, errb_mode::quiet);
}

// (valid-console-type-p CONSOLE-TYPE)
// Return t if CONSOLE-TYPE is a kind of console that this program has.
// There are `stream' (standard input and output), `tty' (a character
// terminal) and, except in tessel-tty, `x' (an X display).
static Lisp_Object valid_console_type(Lisp_Object type)
{
    return box_bool(valid_console_type_p(type));
}

// (console-type-list)
// Return a list of the kinds of console that this program has.
Lisp_Object console_type_list()
{
    Lisp_Object result = nil;
    for (int i = 0; i < registered_count; ++i)
        result = cons(registered_types[i]->console_type_symbol, result);
    return result;
}

constinit primitive console_type_primitives[] = {
    {"valid-console-type-p", valid_console_type},
    {"console-type-list", console_type_list},
};

void define_console_type_primitives()
{
    define_primitives(console_type_primitives);
}

void console_type_registry_create()
{
    fill_in_symbols(&dead_console_type);
}
