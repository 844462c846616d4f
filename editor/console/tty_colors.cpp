// Colours and fonts on terminals. The only font is "normal".

#include "console/start_up_steps.hpp"
#include "console/tty_console.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/symbols.hpp"
#include "display/color_font.hpp"

#include <string_view>

static Lisp_Object tty_color_alist; // ((NAME FOREGROUND . BACKGROUND) ...)

static Lisp_Object color_symbol(Lisp_Object name)
{
    check_string(name);
    return intern(name, nil);
}

static Lisp_Object entry_of(Lisp_Object symbol)
{
    return assq_unchecked(symbol, tty_color_alist);
}

// ---- Primitives

// (register-tty-color NAME FG-STRING BG-STRING)
// Make NAME a colour on terminals.
// FG-STRING and BG-STRING select it as foreground and background when they are
// sent to a terminal.
static Lisp_Object register_tty_color(Lisp_Object name, Lisp_Object foreground,
                                      Lisp_Object background)
{
    check_string(name);
    check_string(foreground);
    check_string(background);
    Lisp_Object symbol = color_symbol(name);
    tty_color_alist = cons(cons(symbol, cons(foreground, background)),
                           remassq_unchecked(symbol, tty_color_alist));
    return nil;
}

// (unregister-tty-color NAME)
// Remove NAME from the colours on terminals.
static Lisp_Object unregister_tty_color(Lisp_Object name)
{
    tty_color_alist = remassq_unchecked(color_symbol(name), tty_color_alist);
    return nil;
}

// (find-tty-color NAME)
// Return a list of the two strings that `register-tty-color' was given for NAME, or nil.
static Lisp_Object find_tty_color(Lisp_Object name)
{
    Lisp_Object entry = entry_of(color_symbol(name));
    return entry == nil ? nil : list_of_two(car_of(cdr_of(entry)), cdr_of(cdr_of(entry)));
}

// (tty-color-list)
// Return a list of the names of all colours on terminals.
static Lisp_Object tty_color_list()
{
    Lisp_Object names = nil;
    for (Lisp_Object rest = tty_color_alist; is_cons(rest); rest = cdr_of(rest)) {
        const lisp_string& name = symbol_name_of(car_of(car_of(rest)));
        names = cons(string_from_bytes(name.data, name.size), names);
    }
    return nreverse(names);
}

constinit primitive tty_color_primitives[] = {
    {"register-tty-color", register_tty_color},
    {"unregister-tty-color", unregister_tty_color},
    {"find-tty-color", find_tty_color},
    {"tty-color-list", tty_color_list},
};

// ---- Colour instances. Their data is the symbol that names the colour.

static Lisp_Object symbol_of(const color_instance* c)
{
    return {uint32_t(reinterpret_cast<uintptr_t>(c->console_data))};
}

tty_color_strings tty_color_of(Lisp_Object instance)
{
    Lisp_Object entry = entry_of(symbol_of(as<color_instance>(instance)));
    if (entry == nil)
        return {nil, nil};
    return {car_of(cdr_of(entry)), cdr_of(cdr_of(entry))};
}

bool tty_color_init(color_instance* c, Lisp_Object name, Lisp_Object, errb_mode)
{
    Lisp_Object symbol = color_symbol(name);
    if (entry_of(symbol) == nil)
        return false;
    c->console_data = reinterpret_cast<void*>(uintptr_t(symbol.word));
    return true;
}

void tty_color_mark(color_instance* c, mark_function mark)
{
    if (c->console_data)
        mark(symbol_of(c));
}

bool tty_color_equal(color_instance* a, color_instance* b, int)
{
    return a->console_data == b->console_data;
}

uint32_t tty_color_hash(color_instance* c, int)
{
    return symbol_of(c).word;
}

bool tty_color_name_valid(device*, Lisp_Object name)
{
    return entry_of(color_symbol(name)) != nil;
}

static constexpr std::string_view only_font = "normal";

bool tty_font_init(font_instance* f, Lisp_Object name, Lisp_Object, errb_mode)
{
    if (std::string_view(as_string(name).data, size_t(as_string(name).size)) != only_font)
        return false;
    f->ascent_px = f->width_px = f->height_px = 1;
    f->descent_px = 0;
    f->is_proportional = false;
    return true;
}

Lisp_Object tty_font_list(Lisp_Object, Lisp_Object)
{
    return list_of_one(string_from_bytes(only_font.data(), int(only_font.size())));
}

void register_symbols_tty_objects()
{
    define_primitives(tty_color_primitives);
}

void register_variables_tty_objects()
{
    tty_color_alist = nil;
    register_static_root(&tty_color_alist);
}
