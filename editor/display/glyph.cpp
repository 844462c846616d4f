// Glyphs: images or texts that can look different in each window. A glyph has specifiers for its
// image, for its baseline, and for whether it can make its line higher.

#include "display/glyph.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/shared_symbols.hpp"
#include "display/change_flags.hpp"
#include "display/face.hpp"
#include "display/frame.hpp"
#include "display/image_types.hpp"
#include "display/specifier_owner.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/printer.hpp"
#include "lisp/suspension.hpp"

#include <algorithm>
#include <optional>

static constinit struct {
    symbol_global glyphp{"glyphp"}, icon{"icon"}, contrib_p{"contrib-p"}, baseline{"baseline"};
} symbols;

static Lisp_Object glyph_kind_symbol(glyph_kind kind)
{
    return kind == glyph_kind::buffer    ? shared.buffer
           : kind == glyph_kind::pointer ? shared.pointer
                                         : symbols.icon;
}

// ---- Specifiers of images
//
// Their type data are the owner data (specifier_owner.hpp) and the mask of allowed image types. If
// the mask is nil, all types are allowed.

enum { allowed_mask = owner_data_size, image_data_size };

int image_specifier_mask(Lisp_Object x)
{
    Lisp_Object mask = as<specifier>(x)->type_data[allowed_mask];
    return mask == nil ? any_image_type : unbox_int(mask);
}

// When an instantiator is added, convert it to its canonical form for each console type that its tags allow.
static Lisp_Object going_to_add_image(Lisp_Object x, Lisp_Object, Lisp_Object tag_set,
                                      Lisp_Object instantiator)
{
    Lisp_Object wanted = nil, added = nil;
    Lisp_Object types = console_type_list();
    for (Lisp_Object rest = types; is_cons(rest); rest = cdr_of(rest))
        if (memq_unchecked(car_of(rest), tag_set) != nil)
            wanted = cons(car_of(rest), wanted);
    if (wanted == nil)
        wanted = types;
    else if (cdr_of(wanted) != nil)
        return nil; // no device has all the console types that the tags name
    gc_protect guard(wanted, added, tag_set, instantiator);
    for (; is_cons(wanted); wanted = cdr_of(wanted)) {
        Lisp_Object type = car_of(wanted);
        Lisp_Object canonical = call_suppressing_errors(nil, shared.image, errb_mode::quiet, [&] {
            return canonicalize_image_instantiator(instantiator, type, image_specifier_mask(x));
        });
        if (canonical == nil)
            continue;
        Lisp_Object tags = memq_unchecked(type, tag_set) != nil ? tag_set : cons(type, tag_set);
        added = cons(cons(tags, canonical), added);
    }
    return added;
}

constinit specifier_type_methods image_specifier_type{
    .specifier_type_name = "image",
    .specifier_type_extra_data_size = image_data_size,
    .specifier_type_validate = validate_image_instantiator,
    .specifier_type_instantiate = image_specifier_instantiate,
    .specifier_type_going_to_add = going_to_add_image,
    .specifier_type_after_change = notify_specifier_owner};

// ---- The record type

static Lisp_Object mark_glyph(Lisp_Object x, mark_function mark)
{
    glyph* g = as<glyph>(x);
    for (Lisp_Object field :
         {g->image_specifier, g->contrib_p_specifier, g->baseline_specifier, g->face})
        mark(field);
    return g->plist;
}

static void print_glyph(Lisp_Object x, Lisp_Object target, bool)
{
    const glyph* g = as<glyph>(x);
    refuse_to_print_readably("glyph", g);
    print_c_text("#<glyph (", target);
    print_object(glyph_kind_symbol(g->glyph_type), target, false);
    print_c_text(") ", target);
    print_object(g->image_specifier, target, true);
    print_end_with_id(g, target, "");
}

static bool glyphs_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    const glyph *first = as<glyph>(a), *second = as<glyph>(b);
    return equal_recursive(first->image_specifier, second->image_specifier, depth + 1) &&
           equal_recursive(first->contrib_p_specifier, second->contrib_p_specifier, depth + 1) &&
           equal_recursive(first->baseline_specifier, second->baseline_specifier, depth + 1) &&
           equal_recursive(first->face, second->face, depth + 1) &&
           !property_lists_differ(first->plist, second->plist, false, false, depth + 2);
}

static uint32_t hash_glyph(Lisp_Object x, int depth)
{
    return hash_object_for_equal(as<glyph>(x)->image_specifier, depth + 1) * 65599 +
           hash_object_for_equal(as<glyph>(x)->face, depth + 1);
}

static Lisp_Object property_specifier(Lisp_Object x, Lisp_Object property)
{
    const glyph* g = as<glyph>(x);
    return property == shared.image        ? g->image_specifier
           : property == symbols.contrib_p ? g->contrib_p_specifier
           : property == symbols.baseline  ? g->baseline_specifier
                                           : nil;
}

static Lisp_Object glyph_getprop(Lisp_Object x, Lisp_Object property)
{
    if (Lisp_Object specifier = property_specifier(x, property); specifier != nil)
        return specifier;
    return property == shared.face ? as<glyph>(x)->face
                                   : plist_lookup_unchecked(&as<glyph>(x)->plist, property);
}

static void set_glyph_face(Lisp_Object x, Lisp_Object face)
{
    as<glyph>(x)->face = face;
    redraw_where_glyph_is_shown(x);
}

static bool glyph_putprop(Lisp_Object x, Lisp_Object property, Lisp_Object value)
{
    if (property_specifier(x, property) != nil)
        return false;
    if (property == shared.face)
        set_glyph_face(x, get_face(value));
    else
        plist_store_unchecked(&as<glyph>(x)->plist, property, value);
    return true;
}

static bool glyph_remprop(Lisp_Object x, Lisp_Object property)
{
    if (property_specifier(x, property) != nil)
        signal_error_with_object("Can't remove property from object", property);
    if (property != shared.face)
        return plist_remove_unchecked(&as<glyph>(x)->plist, property);
    set_glyph_face(x, nil);
    return true;
}

static Lisp_Object glyph_properties(Lisp_Object x)
{
    const glyph* g = as<glyph>(x);
    Lisp_Object plist = prepend_two(shared.face, g->face, g->plist);
    plist = prepend_two(symbols.baseline, g->baseline_specifier, plist);
    plist = prepend_two(symbols.contrib_p, g->contrib_p_specifier, plist);
    return prepend_two(shared.image, g->image_specifier, plist);
}

constinit record_type_pair glyph::type{{.type_name = "glyph",
                                        .mark_method = mark_glyph,
                                        .print_method = print_glyph,
                                        .equal_method = glyphs_equal,
                                        .hash_method = hash_glyph,
                                        .getprop_method = glyph_getprop,
                                        .putprop_method = glyph_putprop,
                                        .remprop_method = glyph_remprop,
                                        .plist_method = glyph_properties,
                                        .fixed_size = sizeof(glyph)}};

bool is_glyph(Lisp_Object x)
{
    return is<glyph>(x);
}

// ---- Making glyphs

static int allowed_image_types(glyph_kind kind)
{
    int mask = type_mask(image_type::nothing);
    if (kind == glyph_kind::pointer)
        return mask | type_mask(image_type::pointer);
    mask |= type_mask(image_type::mono_pixmap) | type_mask(image_type::color_pixmap);
    if (kind == glyph_kind::buffer)
        mask |= type_mask(image_type::text) | type_mask(image_type::subwindow);
    return mask;
}

Lisp_Object new_glyph(glyph_kind kind,
                      void (*change_callback)(Lisp_Object glyph, Lisp_Object property,
                                              Lisp_Object locale))
{
    glyph* g = new_lcrecord_of<glyph>();
    g->glyph_type = kind;
    g->face = g->plist = nil;
    g->image_specifier = g->contrib_p_specifier = g->baseline_specifier = nil;
    Lisp_Object made = to_lisp(g);
    gc_protect guard(made);
    g->image_specifier =
        make_specifier_with_fallback(shared.image, new_vector_filled(1, shared.nothing));
    as<specifier>(g->image_specifier)->type_data[allowed_mask] = box_int(allowed_image_types(kind));
    g->contrib_p_specifier = make_specifier_with_fallback(shared.boolean, t);
    g->baseline_specifier = make_specifier_with_fallback(shared.generic, nil);
    g->change_callback = change_callback;
    set_specifier_owner(g->image_specifier, made, shared.image);
    set_specifier_owner(g->contrib_p_specifier, made, symbols.contrib_p);
    set_specifier_owner(g->baseline_specifier, made, symbols.baseline);
    return made;
}

void note_glyph_property_changed(Lisp_Object x, Lisp_Object property, Lisp_Object locale)
{
    if (as<glyph>(x)->change_callback)
        as<glyph>(x)->change_callback(x, property, locale);
    redraw_where_glyph_is_shown(x);
}

static std::optional<glyph_kind> glyph_kind_named(Lisp_Object symbol)
{
    for (glyph_kind kind : {glyph_kind::buffer, glyph_kind::pointer, glyph_kind::icon})
        if (glyph_kind_symbol(kind) == symbol)
            return kind;
    return std::nullopt;
}

// (make-glyph-internal &optional TYPE)
// Return a new glyph without an image; TYPE is `buffer' (the default), `pointer' or `icon'.
Lisp_Object make_glyph_internal(Lisp_Object type)
{
    if (type == nil)
        return new_glyph(glyph_kind::buffer, nullptr);
    check_symbol(type);
    std::optional<glyph_kind> kind = glyph_kind_named(type);
    if (!kind)
        signal_error_with_object("Invalid glyph type", type);
    return new_glyph(*kind, nullptr);
}

// (glyphp OBJECT)
// Return t if OBJECT is a glyph.
static Lisp_Object glyphp(Lisp_Object object)
{
    return box_bool(is<glyph>(object));
}

static Lisp_Object glyph_argument(Lisp_Object x)
{
    if (!is<glyph>(x))
        signal_wrong_type(symbols.glyphp, x);
    return x;
}

// (glyph-type GLYPH)
// Return the type of GLYPH: `buffer', `pointer' or `icon'.
static Lisp_Object glyph_type(Lisp_Object x)
{
    return glyph_kind_symbol(as<glyph>(glyph_argument(x))->glyph_type);
}

// (valid-glyph-type-p OBJECT)
// Return t if OBJECT is the name of a glyph type.
static Lisp_Object valid_glyph_type_p(Lisp_Object object)
{
    return box_bool(glyph_kind_named(object).has_value());
}

// (glyph-type-list)
// Return a list of the names of the glyph types.
static Lisp_Object glyph_type_list()
{
    return list_of_three(shared.buffer, shared.pointer, symbols.icon);
}

// ---- Values

Lisp_Object glyph_instance_in_window(Lisp_Object x, Lisp_Object domain, bool no_quit,
                                     errb_mode errb)
{
    return instantiate_specifier(as<glyph>(x)->image_specifier, unbound_marker, domain, errb,
                                 no_quit, false, 0);
}

static Lisp_Object quiet_instance(Lisp_Object specifier, Lisp_Object domain)
{
    return instantiate_specifier(specifier, unbound_marker, domain, errb_mode::quiet, true, false,
                                 0);
}

Lisp_Object glyph_baseline_instance(Lisp_Object x, Lisp_Object domain)
{
    Lisp_Object baseline =
        is<glyph>(x) ? quiet_instance(as<glyph>(x)->baseline_specifier, domain) : nil;
    return is_integer(baseline) ? box_int(std::clamp(unbox_int(baseline), 0, 100)) : nil;
}

int picture_top_in_line(Lisp_Object x, Lisp_Object window, int line_ascent)
{
    Lisp_Object baseline = glyph_baseline_instance(x, window);
    if (baseline == nil)
        return 0;
    Lisp_Object instance = glyph_instance_in_window(x, window, true);
    if (!is<image_instance>(instance) || !as<image_instance>(instance)->is_picture())
        return 0;
    return line_ascent - as<image_instance>(instance)->pixmap.height * unbox_int(baseline) / 100;
}

bool glyph_contrib_p_instance(Lisp_Object x, Lisp_Object domain)
{
    return is<glyph>(x) && quiet_instance(as<glyph>(x)->contrib_p_specifier, domain) != nil;
}

// ---- Sizes

template <int (*size)(Lisp_Object glyph, int face_index, Lisp_Object window)>
static Lisp_Object glyph_size(Lisp_Object x, Lisp_Object window)
{
    return box_int(
        size(glyph_argument(x), default_face_index, to_lisp(resolve_window_or_selected(window))));
}

// ---- Start-up

constinit primitive glyph_primitives[] = {
    // (image-specifier-p OBJECT)
    // Return t if OBJECT is a specifier whose values are images.
    {"image-specifier-p", specifier_of_type_p<image_specifier_type>},
    {"glyphp", glyphp},
    {"glyph-type", glyph_type},
    {"valid-glyph-type-p", valid_glyph_type_p},
    {"glyph-type-list", glyph_type_list},
    {"make-glyph-internal", make_glyph_internal, required(0)},
    // (glyph-width GLYPH &optional WINDOW)
    // Return the width of GLYPH in WINDOW, by default the selected one, in pixels.
    {"glyph-width", glyph_size<glyph_pixel_width>, required(1)},
    // (glyph-ascent GLYPH &optional WINDOW)
    // Return how far GLYPH reaches above the baseline in WINDOW, in pixels.
    // WINDOW is by default the selected one.
    {"glyph-ascent", glyph_size<glyph_pixel_ascent>, required(1)},
    // (glyph-descent GLYPH &optional WINDOW)
    // Return how far GLYPH reaches below the baseline in WINDOW, in pixels.
    // WINDOW is by default the selected one.
    {"glyph-descent", glyph_size<glyph_pixel_descent>, required(1)},
    // (glyph-height GLYPH &optional WINDOW)
    // Return the height of GLYPH in WINDOW, by default the selected one, in pixels.
    {"glyph-height", glyph_size<glyph_pixel_height>, required(1)},
};

void register_symbols_glyphs()
{
    define_symbol_globals(symbols);
    define_image_primitives();
    define_image_format_primitives();
    define_primitives(glyph_primitives);
}

void register_specifier_types_glyphs()
{
    register_specifier_type(&image_specifier_type);
}

Lisp_Object built_in_glyphs[int(built_in_glyph::count)];
static Lisp_Object tessel_logo, current_display_table;

constinit forwarded_variable early_glyph_variables[] = {
    // The glyph shown before the octal digits of a character.
    {"octal-escape-glyph", built_in_glyphs[int(built_in_glyph::octal_escape)]},
    // The glyph shown before the letter of a control character.
    {"control-arrow-glyph", built_in_glyphs[int(built_in_glyph::control_arrow)]},
    // The glyph of the ellipsis that replaces hidden text.
    {"invisible-text-glyph", built_in_glyphs[int(built_in_glyph::invisible_text)]},
    // The glyph shown for text that is scrolled off the left edge of a window.
    {"hscroll-glyph", built_in_glyphs[int(built_in_glyph::hscroll)]},
};

constinit forwarded_variable late_glyph_variables[] = {
    // The glyph at the end of a truncated line.
    {"truncation-glyph", built_in_glyphs[int(built_in_glyph::truncation)]},
    // The glyph at the end of a line that continues on the next screen line.
    {"continuation-glyph", built_in_glyphs[int(built_in_glyph::continuation)]},
    // The glyph with the editor's logo. The editor itself does not show it.
    {"tessel-logo", tessel_logo},
};

constinit forwarded_variable display_table_variables[] = {
    // The display table: nil, or a vector of 256 elements, one for each character.
    // An element is what to show instead of its character: a character, a string, a glyph
    // or a vector of these. If it is nil, the character is shown as usual.
    // This is a specifier; use `set-specifier' to change it.
    {"current-display-table", value_kind::const_specifier, &current_display_table},
};

static void make_built_in(built_in_glyph which)
{
    built_in_glyphs[int(which)] = new_glyph(glyph_kind::buffer, display_change_callback);
}

void register_variables_glyphs()
{
    std::fill_n(built_in_glyphs, int(built_in_glyph::count), nil);
    for (built_in_glyph which : {built_in_glyph::octal_escape, built_in_glyph::control_arrow,
                                 built_in_glyph::invisible_text, built_in_glyph::hscroll})
        make_built_in(which);
    define_forwarded_variables(early_glyph_variables);
}

void register_late_variables_glyphs()
{
    current_display_table = make_cached_specifier(
        shared.generic, nil, {window_value::current_display_table, window_cached_spec_changed});
    define_forwarded_variables(display_table_variables);
}

void late_setup_glyphs()
{
    make_built_in(built_in_glyph::truncation);
    make_built_in(built_in_glyph::continuation);
    tessel_logo = new_glyph(glyph_kind::buffer, nullptr);
    define_forwarded_variables(late_glyph_variables);
}
