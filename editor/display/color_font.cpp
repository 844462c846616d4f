// Colour and font instances, and the specifiers that faces store them in.

#include "display/color_font.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/hash_tables.hpp"
#include "core/shared_symbols.hpp"
#include "display/face.hpp"
#include "display/frame.hpp"
#include "display/specifier_owner.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/printer.hpp"
#include "lisp/suspension.hpp"

Lisp_Object null_color_instance, null_font_instance;

static constinit struct {
    symbol_global color_instance_p{"color-instance-p"}, font_instance_p{"font-instance-p"};
} symbols;

// Return the operations of DEVICE's console type. For nil, all of them are null.
static const console_type_ops& ops_of(Lisp_Object device)
{
    static constinit console_type_ops none{};
    return device == nil ? none : *as<::device>(device)->ops;
}

void refuse_dump_of_window_system_object(Lisp_Object object)
{
    signal_error_with_object("Can't dump a quill containing window system objects", object);
}

// ---- What colours and fonts share

template <class Instance> static Instance* new_instance(Lisp_Object name, Lisp_Object device)
{
    Instance* i = new_lcrecord_of<Instance>();
    i->instance_name = name;
    i->instance_device = device;
    return i;
}

template <class Instance, auto mark_op>
static Lisp_Object mark_instance(Lisp_Object x, mark_function mark)
{
    Instance* i = as<Instance>(x);
    mark(i->instance_name);
    if (auto mark_data = ops_of(i->instance_device).*mark_op)
        mark_data(i, mark);
    return i->instance_device;
}

template <class Instance, auto finalize_op>
static void finalize_instance(void* record, bool for_disksave)
{
    Instance* i = static_cast<Instance*>(record);
    if (i->instance_device == nil)
        return;
    if (for_disksave)
        refuse_dump_of_window_system_object(to_lisp(i));
    if (auto finalize = ops_of(i->instance_device).*finalize_op)
        finalize(i);
}

template <class Instance>
static void print_instance(const char* kind, Instance* i,
                           void (*print_data)(Instance*, Lisp_Object, bool), Lisp_Object target,
                           bool escape_name)
{
    refuse_to_print_readably(kind, i);
    print_c_text("#<", target);
    print_c_text(kind, target);
    print_c_text(" ", target);
    print_object(i->instance_name, target, escape_name);
    print_c_text(" on ", target);
    print_object(i->instance_device, target, false);
    if (print_data)
        print_data(i, target, false);
    print_end_with_id(i, target);
}

// ---- Colours

static void print_color(Lisp_Object x, Lisp_Object target, bool)
{
    color_instance* c = as<color_instance>(x);
    print_instance("color-instance", c, ops_of(c->instance_device).color_print_op, target, false);
}

static bool colors_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    color_instance *first = as<color_instance>(a), *second = as<color_instance>(b);
    auto equal_data = ops_of(first->instance_device).color_equal_op;
    return first->instance_device == second->instance_device &&
           (equal_data ? equal_data(first, second, depth) : first == second);
}

static uint32_t hash_color(Lisp_Object x, int depth)
{
    color_instance* c = as<color_instance>(x);
    auto hash_data = ops_of(c->instance_device).color_hash_op;
    return (c->instance_device == nil ? 0 : c->instance_device.word) * 65599 +
           (hash_data ? hash_data(c, depth) : x.word);
}

constinit record_type_pair color_instance::type{
    {.type_name = "color-instance",
     .mark_method = mark_instance<color_instance, &console_type_ops::color_mark_op>,
     .print_method = print_color,
     .finalize_method = finalize_instance<color_instance, &console_type_ops::color_finalize_op>,
     .equal_method = colors_equal,
     .hash_method = hash_color,
     .fixed_size = sizeof(color_instance)}};

static color_instance* color_argument(Lisp_Object x)
{
    if (!is<color_instance>(x))
        signal_wrong_type(symbols.color_instance_p, x);
    return as<color_instance>(x);
}

Lisp_Object make_color_instance(Lisp_Object name, Lisp_Object device, errb_mode errb)
{
    auto initialize = ops_of(device).color_init_op;
    if (!initialize)
        return nil;
    // If instance_device is set, the finalizer releases the colour. So set it only after success.
    Lisp_Object color = to_lisp(new_instance<color_instance>(name, nil));
    gc_protect guard(color);
    if (!initialize(as<color_instance>(color), name, device, errb))
        return nil;
    as<color_instance>(color)->instance_device = device;
    return color;
}

// (make-color-instance NAME &optional DEVICE NO-ERROR)
// Return the colour called NAME on DEVICE, by default the selected device.
// If there is none, signal an error. With NO-ERROR t, return nil instead; with
// any other non-nil value, also show a warning.
static Lisp_Object make_color(Lisp_Object name, Lisp_Object device, Lisp_Object no_error)
{
    check_string(name);
    return make_color_instance(name, to_lisp(resolve_device_arg(device)),
                               error_behavior_from_lisp(no_error));
}

// (color-instance-p OBJECT)
// Return t if OBJECT is a colour instance.
static Lisp_Object color_instance_p(Lisp_Object object)
{
    return box_bool(is<color_instance>(object));
}

// (color-instance-name COLOR-INSTANCE)
// Return the name that COLOR-INSTANCE was made from.
static Lisp_Object color_instance_name(Lisp_Object x)
{
    return color_argument(x)->instance_name;
}

// (color-instance-rgb-components COLOR-INSTANCE)
// Return the red, green and blue components of COLOR-INSTANCE as a list, or nil if unknown.
static Lisp_Object color_instance_rgb_components(Lisp_Object x)
{
    color_instance* c = color_argument(x);
    auto components = ops_of(c->instance_device).color_rgb_op;
    return components ? components(c) : nil;
}

// (valid-color-name-p COLOR &optional DEVICE)
// Return t if COLOR is the name of a colour on DEVICE, by default the selected device.
static Lisp_Object valid_color_name_p(Lisp_Object name, Lisp_Object device)
{
    ::device* d = resolve_device_arg(device);
    check_string(name);
    return box_bool(d->ops->color_name_valid_op && d->ops->color_name_valid_op(d, name));
}

// ---- Fonts

static Lisp_Object font_truename(font_instance* f, errb_mode errb)
{
    auto truename = ops_of(f->instance_device).font_truename_op;
    return truename ? truename(f, errb) : f->instance_name;
}

static void print_font(Lisp_Object x, Lisp_Object target, bool)
{
    font_instance* f = as<font_instance>(x);
    print_instance("font-instance", f, ops_of(f->instance_device).font_print_op, target, true);
}

static bool fonts_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    return equal_recursive(font_truename(as<font_instance>(a), errb_mode::quiet),
                           font_truename(as<font_instance>(b), errb_mode::quiet), depth + 1);
}

static uint32_t hash_font(Lisp_Object x, int depth)
{
    return hash_object_for_equal(font_truename(as<font_instance>(x), errb_mode::quiet), depth + 1);
}

constinit record_type_pair font_instance::type{
    {.type_name = "font-instance",
     .mark_method = mark_instance<font_instance, &console_type_ops::font_mark_op>,
     .print_method = print_font,
     .finalize_method = finalize_instance<font_instance, &console_type_ops::font_finalize_op>,
     .equal_method = fonts_equal,
     .hash_method = hash_font,
     .fixed_size = sizeof(font_instance)}};

static font_instance* font_argument(Lisp_Object x)
{
    if (!is<font_instance>(x))
        signal_wrong_type(symbols.font_instance_p, x);
    return as<font_instance>(x);
}

Lisp_Object make_font_instance(Lisp_Object name, Lisp_Object device, errb_mode errb)
{
    auto initialize = ops_of(device).font_init_op;
    if (!initialize)
        return nil;
    font_instance* f = new_instance<font_instance>(name, nil);
    f->ascent_px = f->width_px = f->height_px = 1;
    Lisp_Object font = to_lisp(f);
    gc_protect guard(font);
    if (!initialize(f, name, device, errb))
        return nil;
    f->instance_device = device;
    return font;
}

// (make-font-instance NAME &optional DEVICE NO-ERROR)
// Return the font called NAME on DEVICE, by default the selected device.
// If there is none, signal an error. With NO-ERROR t, return nil instead; with
// any other non-nil value, also show a warning.
static Lisp_Object make_font(Lisp_Object name, Lisp_Object device, Lisp_Object no_error)
{
    if (no_error != nil && !is_string(name))
        return nil;
    check_string(name);
    return make_font_instance(name, to_lisp(resolve_device_arg(device)),
                              error_behavior_from_lisp(no_error));
}

// (font-instance-p OBJECT)
// Return t if OBJECT is a font instance.
static Lisp_Object font_instance_p(Lisp_Object object)
{
    return box_bool(is<font_instance>(object));
}

// (font-instance-name FONT-INSTANCE)
// Return the name that FONT-INSTANCE was made from.
static Lisp_Object font_instance_name(Lisp_Object x)
{
    return font_argument(x)->instance_name;
}

template <uint16_t font_instance::* size> static Lisp_Object font_size(Lisp_Object x)
{
    return box_int(font_argument(x)->*size);
}

// (font-instance-proportional-p FONT-INSTANCE)
// Return t if the characters of FONT-INSTANCE differ in width.
static Lisp_Object font_instance_proportional_p(Lisp_Object x)
{
    return box_bool(font_argument(x)->is_proportional);
}

// (font-instance-truename FONT-INSTANCE)
// Return the full name of FONT-INSTANCE, even if it was made from a pattern.
static Lisp_Object font_instance_truename(Lisp_Object x)
{
    return font_truename(font_argument(x), errb_mode::signal);
}

// (font-instance-properties FONT-INSTANCE)
// Return an alist of the properties of FONT-INSTANCE, or nil if it is not an X font.
static Lisp_Object font_instance_properties(Lisp_Object x)
{
    font_instance* f = font_argument(x);
    auto properties = ops_of(f->instance_device).font_properties_op;
    return properties ? properties(f) : nil;
}

// (list-fonts PATTERN &optional DEVICE)
// Return a list of the names of fonts that match PATTERN on DEVICE, by default the selected device.
static Lisp_Object list_fonts(Lisp_Object pattern, Lisp_Object device)
{
    check_string(pattern);
    ::device* d = resolve_device_arg(device);
    return d->ops->font_list_op ? d->ops->font_list_op(pattern, to_lisp(d)) : nil;
}

// ---- Specifiers that belong to faces

// INSTANTIATOR is [FACE PROPERTY ...] or [FACE]. Return the specifier of FACE for PROPERTY.
// [FACE] means the same property as X: if X is the foreground of a face, return the foreground of FACE.
static Lisp_Object inherited_property(Lisp_Object x, Lisp_Object instantiator,
                                      const char* unattached)
{
    const lisp_vector& parts = as_vector(instantiator);
    Lisp_Object property =
        parts.size > 1 ? parts.contents[1] : as<specifier>(x)->type_data[property_of_owner];
    if (property == nil)
        signal_error_formatted(unattached);
    return face_spec(get_face(parts.contents[0]), face_property_of(property));
}

static Lisp_Object inherited_instance(Lisp_Object property, Lisp_Object domain, int depth)
{
    return instantiate_specifier(property, unbound_marker, domain, errb_mode::signal, true, false,
                                 depth);
}

// Return the instance called NAME from the cache of a device, or make it. Failures are cached too.
static Lisp_Object cached_instance(Lisp_Object name, Lisp_Object device, Lisp_Object cache,
                                   Lisp_Object (*make)(Lisp_Object name, Lisp_Object device,
                                                       errb_mode errb))
{
    Lisp_Object instance = gethash(name, cache, unbound_marker);
    if (instance == unbound_marker) {
        instance = call_suppressing_errors(nil, shared.specifier, errb_mode::quiet,
                                           [&] { return make(name, device, errb_mode::quiet); });
        puthash(name, instance, cache);
    }
    return instance == nil ? unbound_marker : instance;
}

static void validate_color(Lisp_Object x)
{
    if (is<color_instance>(x) || is_string(x))
        return;
    if (!is_vector(x))
        signal_error_with_object("Invalid color instantiator", x);
    const lisp_vector& parts = as_vector(x);
    if (parts.size > 2)
        signal_error_with_object("Inheritance vector must be of size 0 - 2", x);
    if (parts.size > 0)
        get_face(parts.contents[0]);
    if (parts.size > 1) {
        face_property property = face_property_of(parts.contents[1]);
        if (property != face_property::foreground && property != face_property::background)
            signal_error_with_object("Inheritance field must be `foreground' or `background'",
                                     parts.contents[1]);
    }
}

static Lisp_Object instantiate_color(Lisp_Object x, Lisp_Object, Lisp_Object domain,
                                     Lisp_Object instantiator, int depth)
{
    device* d = domain_device(domain);
    if (is<color_instance>(instantiator)) {
        if (as<color_instance>(instantiator)->instance_device == to_lisp(d))
            return instantiator;
        instantiator = as<color_instance>(instantiator)->instance_name;
    }
    if (is_string(instantiator))
        return cached_instance(instantiator, to_lisp(d), d->color_cache, make_color_instance);
    if (instantiator == nil || as_vector(instantiator).size == 0) {
        if (d->ops->console_type_symbol != shared.tty)
            signal_error_with_object("Color instantiator [] only valid on TTY's", to_lisp(d));
        return null_color_instance;
    }
    return inherited_instance(
        inherited_property(x, instantiator, "Color specifier not attached to a face"), domain,
        depth);
}

static void validate_font(Lisp_Object x)
{
    if (is<font_instance>(x) || is_string(x))
        return;
    if (!is_vector(x))
        signal_error_with_object("Must be string, vector, or font-instance", x);
    if (as_vector(x).size != 1)
        signal_error_with_object("Vector length must be one for font inheritance", x);
    get_face(as_vector(x).contents[0]);
}

static Lisp_Object instantiate_font(Lisp_Object, Lisp_Object matchspec, Lisp_Object domain,
                                    Lisp_Object instantiator, int depth)
{
    device* d = domain_device(domain);
    if (is<font_instance>(instantiator)) {
        if (as<font_instance>(instantiator)->instance_device == to_lisp(d))
            return instantiator;
        instantiator = as<font_instance>(instantiator)->instance_name;
    }
    if (is_string(instantiator))
        return cached_instance(instantiator, to_lisp(d), d->font_cache, make_font_instance);
    if (instantiator == nil)
        return unbound_marker;
    return instantiate_face_property(get_face(as_vector(instantiator).contents[0]),
                                     face_property::font, matchspec, domain, errb_mode::signal,
                                     false, depth);
}

static void validate_face_boolean(Lisp_Object x)
{
    if (x == nil || x == t)
        return;
    if (!is_vector(x))
        signal_error_with_object("Face-boolean instantiator must be nil, t, or vector", x);
    const lisp_vector& parts = as_vector(x);
    if (parts.size < 1 || parts.size > 3)
        signal_error_with_object("Wrong length for face-boolean inheritance spec", x);
    get_face(parts.contents[0]);
    if (parts.size > 1 && !is_boolean_property(face_property_of(parts.contents[1])))
        signal_error_with_object("Invalid face-boolean inheritance field", parts.contents[1]);
}

static Lisp_Object instantiate_face_boolean(Lisp_Object x, Lisp_Object, Lisp_Object domain,
                                            Lisp_Object instantiator, int depth)
{
    if (!is_vector(instantiator))
        return instantiator;
    Lisp_Object value = inherited_instance(
        inherited_property(x, instantiator, "Face-boolean specifier not attached to a face"),
        domain, depth);
    const lisp_vector& parts = as_vector(instantiator);
    bool negate = parts.size > 2 && parts.contents[2] != nil;
    return negate && value != unbound_marker ? box_bool(value == nil) : value;
}

static constinit specifier_type_methods color_type{
    .specifier_type_name = "color",
    .specifier_type_extra_data_size = owner_data_size,
    .specifier_type_validate = validate_color,
    .specifier_type_instantiate = instantiate_color,
    .specifier_type_after_change = notify_specifier_owner},
    font_type{.specifier_type_name = "font",
              .specifier_type_extra_data_size = owner_data_size,
              .specifier_type_validate = validate_font,
              .specifier_type_instantiate = instantiate_font,
              .specifier_type_after_change = notify_specifier_owner},
    face_boolean_type{.specifier_type_name = "face-boolean",
                      .specifier_type_extra_data_size = owner_data_size,
                      .specifier_type_validate = validate_face_boolean,
                      .specifier_type_instantiate = instantiate_face_boolean,
                      .specifier_type_after_change = notify_specifier_owner};

// ---- Start-up

constinit primitive object_primitives[] = {
    {"make-color-instance", make_color, required(1)},
    {"color-instance-p", color_instance_p},
    {"color-instance-name", color_instance_name},
    {"color-instance-rgb-components", color_instance_rgb_components},
    {"valid-color-name-p", valid_color_name_p, required(1)},
    {"make-font-instance", make_font, required(1)},
    {"font-instance-p", font_instance_p},
    {"font-instance-name", font_instance_name},
    // (font-instance-ascent FONT-INSTANCE)
    // Return how far the characters of FONT-INSTANCE reach above the baseline, in pixels.
    {"font-instance-ascent", font_size<&font_instance::ascent_px>},
    // (font-instance-descent FONT-INSTANCE)
    // Return how far the characters of FONT-INSTANCE reach below the baseline, in pixels.
    {"font-instance-descent", font_size<&font_instance::descent_px>},
    // (font-instance-width FONT-INSTANCE)
    // Return the width in pixels of a typical character of FONT-INSTANCE.
    {"font-instance-width", font_size<&font_instance::width_px>},
    {"font-instance-proportional-p", font_instance_proportional_p},
    {"font-instance-truename", font_instance_truename},
    {"font-instance-properties", font_instance_properties},
    {"list-fonts", list_fonts, required(1)},
    // (color-specifier-p OBJECT)
    // Return t if OBJECT is a specifier whose values are colours.
    // An instantiator is a colour name, a colour instance, [] for the default
    // colour of a terminal, or [FACE] or [FACE PROPERTY] for the colour of a face,
    // where PROPERTY is `foreground' or `background'.
    {"color-specifier-p", specifier_of_type_p<color_type>},
    // (font-specifier-p OBJECT)
    // Return t if OBJECT is a specifier whose values are fonts.
    // An instantiator is a font name, a font instance, or [FACE] for the font of
    // a face.
    {"font-specifier-p", specifier_of_type_p<font_type>},
    // (face-boolean-specifier-p OBJECT)
    // Return t if OBJECT is a specifier for an on-off attribute of faces, such as `underline'.
    // An instantiator is t, nil, or [FACE], [FACE ATTRIBUTE] or [FACE ATTRIBUTE
    // NEGATE] for the value in another face; a non-nil NEGATE inverts it.
    {"face-boolean-specifier-p", specifier_of_type_p<face_boolean_type>},
};

void register_symbols_objects()
{
    define_symbol_globals(symbols);
    define_primitives(object_primitives);
}

void register_specifier_types_objects()
{
    for (specifier_type_methods* type : {&color_type, &font_type, &face_boolean_type})
        register_specifier_type(type);
}

void register_variables_objects()
{
    null_color_instance = to_lisp(new_instance<color_instance>(nil, nil));
    register_static_root(&null_color_instance);
    null_font_instance = to_lisp(new_instance<font_instance>(nil, nil));
    register_static_root(&null_font_instance);
}
