#include "display/toolbar_descriptors.hpp"

#include "core/define.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/variables.hpp"
#include "display/gui_items.hpp"
#include "display/specifier.hpp"
#include "lisp/suspension.hpp"

static constinit struct {
    symbol_global flat{"2D"}, raised{"3D"}, flat_small{"2d"}, raised_small{"3d"}, size{":size"};
} symbols;

[[noreturn]] static void refuse(const char* message, Lisp_Object descriptor)
{
    signal_error_with_object(message, descriptor);
}

// ---- Blanks

static bool is_keyword(Lisp_Object x)
{
    return is_symbol(x) && as_symbol(x).name->data[0] == ':';
}

toolbar_blank toolbar_blank_of(Lisp_Object descriptor)
{
    toolbar_blank blank{true, nil};
    const lisp_vector& parts = as_vector(descriptor);
    for (int i = 0; i + 1 < parts.size; i += 2) {
        Lisp_Object value = parts.contents[i + 1];
        if (parts.contents[i] == gui_item_symbols.style)
            blank.raised = value == symbols.raised || value == symbols.raised_small;
        else if (parts.contents[i] == symbols.size)
            blank.size = value;
    }
    return blank;
}

static void check_blank(Lisp_Object descriptor)
{
    const lisp_vector& parts = as_vector(descriptor);
    bool has_style = false;
    for (int i = 0; i < parts.size; i += 2) {
        Lisp_Object keyword = parts.contents[i], value = parts.contents[i + 1];
        if (!is_keyword(keyword))
            signal_error_with_two_objects("not a keyword", keyword, descriptor);
        if (keyword == gui_item_symbols.style) {
            if (value != symbols.flat && value != symbols.raised && value != symbols.flat_small &&
                value != symbols.raised_small)
                refuse("unrecognized toolbar blank style", descriptor);
            has_style = true;
        } else if (keyword == symbols.size) {
            if (!is_integer(value) || unbox_int(value) < 0)
                refuse("invalid toolbar blank size", descriptor);
        } else {
            refuse("invalid toolbar blank keyword", descriptor);
        }
    }
    if (!has_style)
        refuse("must specify toolbar blank style", descriptor);
    if (parts.size == 4 && parts.contents[0] == parts.contents[2])
        refuse("duplicate keywords in toolbar button blank description", descriptor);
}

// ---- Buttons and toolbars

static void check_glyphs(Lisp_Object glyphs, Lisp_Object descriptor)
{
    int count = unbox_int(length(glyphs));
    if (count < 1)
        refuse("toolbar button glyph list must have at least 1 entry", descriptor);
    if (count > 6)
        refuse("toolbar button glyph list can have at most 6 entries", descriptor);
    for (Lisp_Object rest = glyphs; is_cons(rest); rest = cdr_of(rest)) {
        bool may_be_nil = rest != glyphs;
        if (!is_glyph(car_of(rest)) && !(may_be_nil && car_of(rest) == nil))
            refuse("all elements of toolbar button glyph list must be glyphs.", descriptor);
    }
}

static void check_descriptor(Lisp_Object descriptor)
{
    if (!is_vector(descriptor))
        refuse("toolbar button descriptors must be vectors", descriptor);
    const lisp_vector& parts = as_vector(descriptor);
    if (parts.size == 2)
        return check_blank(descriptor);
    if (parts.size != 4)
        refuse("toolbar button descriptors must be 2 or 4 long", descriptor);

    Lisp_Object glyphs =
        is_cons(parts.contents[0]) ? parts.contents[0] : symbol_value(parts.contents[0]);
    if (!is_cons(glyphs)) {
        if (!is_keyword(parts.contents[0]))
            refuse("first element of button must be a list (of glyphs)", descriptor);
        return check_blank(descriptor);
    }
    check_glyphs(glyphs, descriptor);
    if (parts.contents[3] != nil && !is_string(parts.contents[3]))
        refuse("toolbar button help echo string must be a string", descriptor);
}

void check_toolbar_description(Lisp_Object list)
{
    if (!is_list(list))
        refuse("toolbar spec must be list or nil", list);
    bool partition = false;
    Lisp_Object rest = list;
    for (int count = unbox_int(safe_length(list)); count > 0; --count, rest = cdr_of(rest)) {
        if (car_of(rest) != nil) {
            check_descriptor(car_of(rest));
            continue;
        }
        if (partition)
            refuse("more than one partition (nil) in instantiator description", list);
        partition = true;
    }
    if (rest != nil)
        refuse("bad list in toolbar spec", list);
}

// (check-toolbar-button-syntax BUTTON &optional NOERROR)
// Return t if BUTTON is a valid descriptor of a toolbar button; see `default-toolbar'.
// Otherwise signal an error. With NOERROR t, return nil instead; with any other
// non-nil value, also show a warning.
static Lisp_Object check_toolbar_button_syntax(Lisp_Object button, Lisp_Object no_error)
{
    return call_suppressing_errors(nil, shared.toolbar, error_behavior_from_lisp(no_error), [&] {
        check_descriptor(button);
        return t;
    });
}

constinit primitive toolbar_descriptor_primitives[] = {
    {"check-toolbar-button-syntax", check_toolbar_button_syntax, required(1)},
};

void define_toolbar_descriptor_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(toolbar_descriptor_primitives);
}
