// The properties of a frame. Some are its fields, some belong to the console type, and some are the
// values of specifiers, glyphs and faces on the frame. The others are in a property list.

#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/variables.hpp"
#include "display/frame.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/calls.hpp"

static constinit struct {
    symbol_global frame_property_alias{"frame-property-alias"}, minibuffer{"minibuffer"},
        unsplittable{"unsplittable"}, buffer_predicate{"buffer-predicate"},
        const_specifier{"const-specifier"}, const_glyph_variable{"const-glyph-variable"},
        set_specifier{"set-specifier"}, specifier_instance{"specifier-instance"},
        set_glyph_image{"set-glyph-image"}, set_face_property{"set-face-property"},
        face_property_instance{"face-property-instance"}, glyphp{"glyphp"};
} symbols;

static Lisp_Object resolve_alias(Lisp_Object property)
{
    for (;;) {
        Lisp_Object alias =
            is_symbol(property) ? get(property, symbols.frame_property_alias, nil) : nil;
        if (alias == nil)
            return property;
        quit_check();
        property = alias;
    }
}

static bool names_specifier(Lisp_Object property)
{
    return is_symbol(property) && built_in_variable_type(property) == symbols.const_specifier;
}

static bool names_glyph(Lisp_Object property)
{
    return is_symbol(property) && get(property, symbols.const_glyph_variable, nil) != nil;
}

// Whether PROPERTY has the form [FACE FACE-PROPERTY].
static bool names_face_property(Lisp_Object property)
{
    return is_vector(property) && as_vector(property).size == 2;
}

static bool is_internal(frame* f, Lisp_Object property)
{
    for (const symbol_global* name : {&symbols.minibuffer, &symbols.unsplittable,
                                      &symbols.buffer_predicate, &shared.height, &shared.width})
        if (property == *name)
            return true;
    return names_specifier(property) || names_glyph(property) || names_face_property(property) ||
           (f->type_ops->frame_internal_property_p_op &&
            f->type_ops->frame_internal_property_p_op(f, property));
}

// ---- Setting

void set_frame_minibuffer_property(frame* f, Lisp_Object value)
{
    bool own_minibuffer = f->has_minibuffer || f->minibuffer_only();
    if (is_window(value)) {
        if (!resolve_window_or_selected(value)->is_minibuffer())
            signal_error_with_object("Surrogate minibuffer windows must be minibuffer windows",
                                     value);
        if (own_minibuffer)
            signal_error_with_object(
                "Can't change the surrogate minibuffer of a frame with its own minibuffer",
                to_lisp(f));
        f->minibuf_win = value;
    } else if (value == t) {
        if (own_minibuffer)
            signal_error_with_object("Frame already has its own minibuffer", to_lisp(f));
        create_minibuffer_window(f);
        request_frame_size(f, f->rows, f->cols, true);
    }
}

static void set_property(frame* f, Lisp_Object property, Lisp_Object value)
{
    Lisp_Object frame = to_lisp(f);
    if (property == symbols.minibuffer) {
        set_frame_minibuffer_property(f, value);
    } else if (property == symbols.unsplittable) {
        f->unsplittable = value != nil;
    } else if (property == symbols.buffer_predicate) {
        f->buffer_pred = value;
    } else if (names_face_property(property)) {
        const lisp_vector& pair = as_vector(property);
        check_symbol(pair.contents[1]);
        call_lisp(symbols.set_face_property, get_face(pair.contents[0]), pair.contents[1], value,
                  frame);
    } else {
        if (names_specifier(property))
            call_lisp(symbols.set_specifier, symbol_value(property), value, frame);
        if (names_glyph(property))
            call_lisp(symbols.set_glyph_image, symbol_value(property), value, frame);
    }
}

// (set-frame-properties FRAME PLIST)
// Change properties of FRAME, by default the selected one.
// PLIST is a property list. The window system defines some properties. The
// following ones work everywhere:
//  minibuffer        t: a minibuffer of its own; a window: the minibuffer of another frame.
//  unsplittable      non-nil: its window cannot be split.
//  buffer-predicate  a function; `other-buffer' skips the buffers for which it returns nil.
//  a variable that holds a specifier: its value on FRAME.
//  a variable that holds a glyph: its image on FRAME.
//  [FACE PROPERTY]: that property of the face on FRAME.
Lisp_Object set_frame_properties(Lisp_Object frame, Lisp_Object plist)
{
    ::frame* f = resolve_frame_arg(frame);
    frame = to_lisp(f);
    gc_protect guard(frame, plist);
    check_valid_plist(plist);
    plist = canonicalize_lax_plist(copy_sequence(plist), nil);
    for (Lisp_Object pair = plist; pair != nil; pair = cdr(cdr(pair)))
        set_property(f, resolve_alias(car(pair)), car(cdr(pair)));
    if (f->type_ops->frame_set_properties_op)
        f->type_ops->frame_set_properties_op(f, plist);

    Lisp_Object* link = &plist;
    while (*link != nil) {
        check_cons(cdr(*link));
        Lisp_Object& rest = cdr_of(cdr_of(*link));
        car_of(*link) = resolve_alias(car_of(*link));
        if (is_internal(f, car_of(*link)))
            *link = rest;
        else
            link = &rest;
    }
    f->prop_list = canonicalize_lax_plist(nconc_two(plist, f->prop_list), nil);
    return nil;
}

// ---- Reading

static Lisp_Object minibuffer_property(const frame* f)
{
    return f->minibuffer_only() ? shared.only : f->has_minibuffer ? t : f->minibuf_win;
}

static Lisp_Object stored_property(frame* f, Lisp_Object property, Lisp_Object default_value)
{
    Lisp_Object value = unbound_marker;
    if (f->type_ops->frame_get_property_op)
        value = f->type_ops->frame_get_property_op(f, property);
    if (value == unbound_marker)
        value = plist_lookup(&f->prop_list, property, true, errb_mode::signal);
    return value == unbound_marker ? default_value : value;
}

// (frame-property FRAME PROPERTY &optional DEFAULT)
// Return the value of PROPERTY on FRAME, or DEFAULT if FRAME has no such property.
// FRAME nil means the selected frame. See `set-frame-properties'.
static Lisp_Object frame_property(Lisp_Object frame, Lisp_Object property,
                                  Lisp_Object default_value)
{
    ::frame* f = resolve_frame_arg(frame);
    frame = to_lisp(f);
    property = resolve_alias(property);
    if (property == shared.name)
        return f->frame_name;
    if (property == shared.height)
        return box_int(f->rows);
    if (property == shared.width)
        return box_int(f->cols);
    if (property == symbols.minibuffer)
        return minibuffer_property(f);
    if (property == symbols.unsplittable)
        return box_bool(f->unsplittable);
    if (property == symbols.buffer_predicate)
        return f->buffer_pred;
    if (names_specifier(property))
        return call_lisp(symbols.specifier_instance, symbol_value(property), frame, default_value);
    if (names_glyph(property)) {
        Lisp_Object glyph = symbol_value(property);
        if (!is<::glyph>(glyph))
            signal_wrong_type(symbols.glyphp, glyph);
        return call_lisp(symbols.specifier_instance, as<::glyph>(glyph)->image_specifier, frame,
                         default_value);
    }
    if (names_face_property(property)) {
        const lisp_vector& pair = as_vector(property);
        check_symbol(pair.contents[1]);
        return call_lisp(symbols.face_property_instance, get_face(pair.contents[0]),
                         pair.contents[1], frame);
    }
    return stored_property(f, property, default_value);
}

// (frame-properties &optional FRAME)
// Return a new property list of the properties of FRAME, by default the selected one.
static Lisp_Object frame_properties(Lisp_Object frame)
{
    ::frame* f = resolve_frame_arg(frame);
    Lisp_Object result = copy_sequence(f->prop_list);
    if (f->type_ops->frame_list_properties_op)
        result = nconc_two(nreverse(f->type_ops->frame_list_properties_op(f)), result);
    if (f->buffer_pred != nil)
        result = prepend_two(symbols.buffer_predicate, f->buffer_pred, result);
    if (f->unsplittable)
        result = prepend_two(symbols.unsplittable, t, result);
    if (minibuffer_property(f) != nil)
        result = prepend_two(symbols.minibuffer, minibuffer_property(f), result);
    result = prepend_two(shared.width, box_int(f->cols), result);
    result = prepend_two(shared.height, box_int(f->rows), result);
    return f->frame_name == nil ? result : prepend_two(shared.name, f->frame_name, result);
}

constinit primitive frame_property_primitives[] = {
    {"set-frame-properties", set_frame_properties},
    {"frame-property", frame_property, required(2)},
    {"frame-properties", frame_properties, required(0)},
};

void define_frame_property_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(frame_property_primitives);
}
