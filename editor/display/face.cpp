// Faces: named bundles of specifiers, one for each property that text can be drawn with.

#include "display/face.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "display/change_flags.hpp"
#include "display/color_font.hpp"
#include "display/frame.hpp"
#include "display/image.hpp"
#include "display/specifier_owner.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"
#include "lisp/reader.hpp"
#include "text/buffer.hpp"

Lisp_Object default_face_object, modeline_face_object, left_margin_face_object,
    right_margin_face_object, text_cursor_face_object, pointer_face_object;

// Hash tables from names to faces. The garbage collector removes temporary faces that nothing else
// refers to.
static Lisp_Object permanent_faces, temporary_faces;

static constinit struct {
    symbol_global facep{"facep"}, face_boolean{"face-boolean"},
        init_face_from_resources{"init-face-from-resources"};
} symbols;

constexpr int property_count = int(face_property::count);

static constinit struct property_symbols {
    symbol_global foreground{"foreground"}, background{"background"}, font{"font"},
        display_table{"display-table"}, background_pixmap{"background-pixmap"},
        underline{"underline"}, strikethru{"strikethru"}, highlight{"highlight"}, dim{"dim"},
        blinking{"blinking"}, reverse{"reverse"};
} property_symbols; // in the order of face_property
static_assert(sizeof property_symbols == property_count * sizeof(symbol_global));

static const symbol_global& name_of(face_property property)
{
    return (&property_symbols.foreground)[int(property)];
}

face_property face_property_of(Lisp_Object symbol)
{
    for (int i = 0; i < property_count; ++i)
        if (name_of(face_property(i)) == symbol)
            return face_property(i);
    return face_property::count;
}

// ---- The record type

static Lisp_Object mark_face(Lisp_Object x, mark_function mark)
{
    face* f = as<face>(x);
    mark(f->face_name);
    mark(f->face_doc);
    mark(f->font_warned);
    for (Lisp_Object specifier : f->property_specs)
        mark(specifier);
    return f->face_plist;
}

static void print_face(Lisp_Object x, Lisp_Object target, bool)
{
    const face* f = as<face>(x);
    print_c_text(print_readably ? "#s(face name " : "#<face ", target);
    print_object(f->face_name, target, true);
    if (!print_readably && f->face_doc != nil) {
        print_c_text(" ", target);
        print_object(f->face_doc, target, true);
    }
    print_c_text(print_readably ? ")" : ">", target);
}

static bool faces_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    const face *first = as<face>(a), *second = as<face>(b);
    for (int i = 0; i < property_count; ++i)
        if (!equal_recursive(first->property_specs[i], second->property_specs[i], depth + 1))
            return false;
    return !property_lists_differ(first->face_plist, second->face_plist, false, false, depth + 2);
}

static uint32_t hash_face(Lisp_Object x, int depth)
{
    uint32_t hash = 0;
    for (face_property property :
         {face_property::foreground, face_property::background, face_property::font})
        hash = hash * 65599 + hash_object_for_equal(face_spec(x, property), depth + 1);
    return hash;
}

static Lisp_Object face_getprop(Lisp_Object x, Lisp_Object property)
{
    if (face_property built_in = face_property_of(property); built_in != face_property::count)
        return face_spec(x, built_in);
    if (property == shared.doc_string)
        return as<face>(x)->face_doc;
    return plist_lookup_unchecked(&as<face>(x)->face_plist, property);
}

static bool face_putprop(Lisp_Object x, Lisp_Object property, Lisp_Object value)
{
    if (face_property_of(property) != face_property::count)
        return false;
    if (property == shared.doc_string) {
        if (value != nil)
            check_string(value);
        as<face>(x)->face_doc = value;
    } else {
        plist_store_unchecked(&as<face>(x)->face_plist, property, value);
    }
    return true;
}

static bool face_remprop(Lisp_Object x, Lisp_Object property)
{
    if (face_property_of(property) != face_property::count)
        signal_error_with_object("Can't remove property from object", property);
    if (property != shared.doc_string)
        return plist_remove_unchecked(&as<face>(x)->face_plist, property);
    as<face>(x)->face_doc = nil;
    return true;
}

static Lisp_Object face_properties(Lisp_Object x)
{
    Lisp_Object plist = as<face>(x)->face_plist;
    for (int i = property_count - 1; i >= 0; --i)
        plist = prepend_two(name_of(face_property(i)), as<face>(x)->property_specs[i], plist);
    return plist;
}

constinit record_type_pair face::type{{.type_name = "face",
                                       .mark_method = mark_face,
                                       .print_method = print_face,
                                       .equal_method = faces_equal,
                                       .hash_method = hash_face,
                                       .getprop_method = face_getprop,
                                       .putprop_method = face_putprop,
                                       .remprop_method = face_remprop,
                                       .plist_method = face_properties,
                                       .fixed_size = sizeof(face)}};

// ---- Finding faces

// (facep OBJECT)
// Return t if OBJECT is a face.
static Lisp_Object facep(Lisp_Object object)
{
    return box_bool(is<face>(object));
}

// (find-face FACE-OR-NAME)
// Return the face called FACE-OR-NAME, or nil if there is none.
// If FACE-OR-NAME is a face, return it.
Lisp_Object find_face(Lisp_Object face_or_name)
{
    if (is<face>(face_or_name))
        return face_or_name;
    check_symbol(face_or_name);
    Lisp_Object found = gethash(face_or_name, permanent_faces, nil);
    return found != nil ? found : gethash(face_or_name, temporary_faces, nil);
}

// (get-face FACE-OR-NAME)
// Return the face called FACE-OR-NAME; signal an error if there is none.
// If FACE-OR-NAME is a face, return it.
Lisp_Object get_face(Lisp_Object face_or_name)
{
    Lisp_Object found = find_face(face_or_name);
    if (found == nil)
        signal_error_with_object("No such face", face_or_name);
    return found;
}

// (face-name FACE)
// Return the name of FACE, a symbol.
Lisp_Object face_name(Lisp_Object x)
{
    return as<face>(get_face(x))->face_name;
}

// (built-in-face-specifiers)
// Return a list of the face properties that are stored as specifiers.
static Lisp_Object built_in_face_specifiers()
{
    Lisp_Object names = nil;
    for (int i = property_count - 1; i >= 0; --i)
        names = cons(name_of(face_property(i)), names);
    return names;
}

template <class Function> static void for_each_face(Function function)
{
    for (Lisp_Object table : {permanent_faces, temporary_faces})
        hashtable_map_c(
            [](Lisp_Object, Lisp_Object x, void* data) { (*static_cast<Function*>(data))(x); },
            table, &function);
}

// (face-list &optional TEMPORARY)
// Return a list of the names of all permanent faces.
// If TEMPORARY is t, list the temporary faces instead; if it is any other
// non-nil value, list both.
static Lisp_Object face_list(Lisp_Object temporary)
{
    Lisp_Object names = nil;
    auto add_names = [&names](Lisp_Object table) {
        hashtable_map_c(
            [](Lisp_Object name, Lisp_Object, void* data) {
                Lisp_Object& names = *static_cast<Lisp_Object*>(data);
                names = cons(name, names);
            },
            table, &names);
    };
    if (temporary != nil)
        add_names(temporary_faces);
    if (temporary != t)
        add_names(permanent_faces);
    return names;
}

// ---- Making faces

static Lisp_Object new_property_specifier(Lisp_Object x, face_property property)
{
    Lisp_Object name = name_of(property);
    bool is_color = property == face_property::foreground || property == face_property::background;
    Lisp_Object type = is_color                                       ? shared.color
                       : property == face_property::font              ? shared.font
                       : property == face_property::display_table     ? shared.generic
                       : property == face_property::background_pixmap ? shared.image
                                                                      : symbols.face_boolean;
    Lisp_Object specifier = make_specifier(type);
    set_specifier_owner(specifier, x, name);
    return specifier;
}

// (make-face NAME &optional DOC-STRING TEMPORARY)
// Return the face called NAME, a symbol; make it if it does not exist.
// DOC-STRING describes the new face. A TEMPORARY face exists only while
// something refers to it.
Lisp_Object make_face(Lisp_Object name, Lisp_Object doc, Lisp_Object temporary)
{
    check_symbol(name);
    if (doc != nil)
        check_string(doc);
    if (Lisp_Object known = find_face(name); known != nil)
        return known;

    face* f = new_lcrecord_of<face>();
    f->face_name = name;
    f->face_doc = doc;
    f->face_plist = f->font_warned = nil;
    for (Lisp_Object& specifier : f->property_specs)
        specifier = nil;
    Lisp_Object made = to_lisp(f);
    gc_protect guard(made);
    for (int i = 0; i < property_count; ++i)
        f->property_specs[i] = new_property_specifier(made, face_property(i));
    if (default_face_object != nil)
        for (int i = 0; i < property_count; ++i)
            set_specifier_fallback(f->property_specs[i],
                                   as<face>(default_face_object)->property_specs[i]);
    puthash(name, made, temporary == nil ? permanent_faces : temporary_faces);
    if (initialized && !noninteractive)
        call_lisp(symbols.init_face_from_resources, name);
    return made;
}

// (copy-face OLD-FACE NEW-NAME &optional LOCALE TAG-SET EXACT-P HOW-TO-ADD)
// Copy the properties of OLD-FACE to the face called NEW-NAME, and return NEW-NAME.
// If that face does not exist, make it; it is temporary if OLD-FACE is. The
// other arguments select what to copy and how, as for `copy-specifier'.
static Lisp_Object copy_face(Lisp_Object old_face, Lisp_Object new_name, Lisp_Object locale,
                             Lisp_Object tag_set, Lisp_Object exact_p, Lisp_Object how)
{
    Lisp_Object from = get_face(old_face);
    how_to_add_code(how);
    tag_set = resolve_tag_set_arg(tag_set);
    locale = resolve_locale_list_arg(locale);
    gc_protect guard(from, tag_set, locale);
    Lisp_Object to = find_face(new_name);
    if (to == nil) {
        bool permanent = gethash(as<face>(from)->face_name, permanent_faces, nil) == from;
        to = make_face(new_name, nil, box_bool(!permanent));
    }
    gc_protect guard_new(to);
    for (int i = 0; i < property_count; ++i)
        copy_specifier(as<face>(from)->property_specs[i], as<face>(to)->property_specs[i], locale,
                       tag_set, exact_p, how);
    as<face>(to)->face_plist = copy_sequence(as<face>(from)->face_plist);
    return new_name;
}

// ---- Changes

static bool is_frame_resource(face_property property)
{
    return property == face_property::foreground || property == face_property::background ||
           property == face_property::font;
}

// Pass a property of the default face to the frame's widget on the window system.
static void refresh_frame_face_property(frame* f, face_property property)
{
    auto update = f->type_ops->frame_default_face_op;
    if (!update)
        return;
    if (property == face_property::background) {
        mark_frame_changed(f, change_kind::window_tree);
        mark_frame_changed(f, change_kind::frame);
    }
    Lisp_Object instance = instantiate_face_property(default_face_object, property, nil, to_lisp(f),
                                                     errb_mode::quiet, false, 0);
    if (instance == unbound_marker || instance == null_color_instance ||
        instance == null_font_instance)
        return;
    update(f, name_of(property), instance);
    if (property == face_property::background && f->type_ops->toolbar_redraw_frame_op)
        f->type_ops->toolbar_redraw_frame_op(f);
    if (property == face_property::font)
        request_frame_char_size(f, f->cols, f->rows, false); // keep the size in characters
}

void refresh_frame_face_properties(frame* f)
{
    for (face_property property :
         {face_property::foreground, face_property::background, face_property::font})
        refresh_frame_face_property(f, property);
}

static void refresh_frames_in_locale(Lisp_Object locale, face_property property)
{
    if (is<window>(locale) || is<buffer>(locale))
        return;
    for_every_frame([&](frame* f) {
        if (is_symbol(locale) || locale == to_lisp(f) || locale == f->owner_device)
            refresh_frame_face_property(f, property);
    });
}

static void mark_faces_changed(Lisp_Object locale)
{
    if (is<window>(locale))
        locale = as<window>(locale)->owner_frame;
    if (is<frame>(locale) && as<frame>(locale)->live())
        mark_frame_changed(as<frame>(locale), change_kind::faces);
    else if (is<device>(locale) && as<device>(locale)->live())
        mark_device_changed(as<device>(locale), change_kind::faces);
    else
        mark_changed_everywhere(change_kind::faces);
}

static bool refers_to_face(Lisp_Object instantiator, Lisp_Object face)
{
    if (!is_vector(instantiator) || as_vector(instantiator).size == 0)
        return false;
    Lisp_Object first = as_vector(instantiator).contents[0];
    return first == face || first == as<::face>(face)->face_name;
}

// Whether property A of a face can be inherited from property B of another face.
static bool are_related(face_property a, face_property b)
{
    auto is_color = [](face_property p) {
        return p == face_property::foreground || p == face_property::background;
    };
    return (is_color(a) && is_color(b)) || (is_boolean_property(a) && is_boolean_property(b)) ||
           (a == face_property::font && b == face_property::font);
}

void note_face_property_changed(Lisp_Object x, Lisp_Object name, Lisp_Object locale)
{
    face_property property = face_property_of(name);
    if (x == default_face_object && is_frame_resource(property))
        refresh_frames_in_locale(locale, property);
    mark_faces_changed(locale);
    for_each_face([&](Lisp_Object other) {
        for (int i = 0; i < property_count; ++i)
            if (are_related(property, face_property(i)) &&
                some_instantiator(as<face>(other)->property_specs[i], refers_to_face, x))
                as<face>(other)->face_flags |= 1;
    });
    as<face>(x)->face_flags |= 1;
}

void mark_all_faces_unchanged()
{
    for_each_face([](Lisp_Object x) { as<face>(x)->face_flags &= ~1; });
}

// ---- Values

Lisp_Object instantiate_face_property(Lisp_Object x, face_property property, Lisp_Object matchspec,
                                      Lisp_Object domain, errb_mode errb, bool no_fallback,
                                      int depth)
{
    Lisp_Object instance = instantiate_specifier(face_spec(x, property), matchspec, domain, errb,
                                                 true, no_fallback, depth);
    if (instance != unbound_marker || no_fallback || property != face_property::font)
        return instance;
    face* f = as<face>(x);
    if (memq_unchecked(matchspec, f->font_warned) == nil) {
        f->font_warned = cons(matchspec, f->font_warned);
        queue_warning_formatted(shared.font, shared.warning,
                                "Unable to instantiate font for face %s",
                                as_symbol(f->face_name).name->data);
    }
    return null_font_instance;
}

// ---- #s(face name NAME)

static bool validate_face_name(Lisp_Object, Lisp_Object value, errb_mode errb)
{
    if (is_symbol(value))
        return true;
    signal_condition_per_behavior(errors.wrong_type_argument,
                                  list_of_two(predicates.symbolp, value), shared.face, errb);
    return false;
}

// WHOLE should be (face name NAME).
static bool validate_face_structure(Lisp_Object whole, errb_mode errb)
{
    Lisp_Object data = cdr(whole);
    if (data == nil) {
        signal_error_formatted_per_behavior(shared.face, errb, "No face name given");
        return false;
    }
    if (cdr(cdr(data)) != nil) {
        signal_error_formatted_per_behavior(shared.face, errb, "Duplicate face name given");
        return false;
    }
    Lisp_Object name = car(cdr(data));
    if (find_face(name) != nil)
        return true;
    signal_error_with_object_per_behavior("No such face", name, shared.face, errb);
    return false;
}

static Lisp_Object instantiate_face(Lisp_Object data)
{
    return get_face(car(cdr(data)));
}

// ---- Start-up

constinit primitive face_primitives[] = {
    {"facep", facep},
    {"find-face", find_face},
    {"get-face", get_face},
    {"face-name", face_name},
    {"built-in-face-specifiers", built_in_face_specifiers},
    {"face-list", face_list, required(0)},
    {"make-face", make_face, required(1)},
    {"copy-face", copy_face, required(2)},
};

void register_symbols_faces()
{
    define_symbol_globals(symbols);
    define_symbol_globals(property_symbols);
    define_face_cache_symbols();
    define_primitives(face_primitives);
}

void register_structure_types_faces()
{
    structure_type* type =
        register_structure_type(shared.face, validate_face_structure, instantiate_face);
    register_structure_keyword(type, shared.name, validate_face_name);
}

void register_variables_faces()
{
    permanent_faces = new_hashtable(10, hash_weakness::none, hash_test::eq);
    temporary_faces = new_hashtable(10, hash_weakness::both, hash_test::eq);
    for (Lisp_Object* table : {&permanent_faces, &temporary_faces})
        register_static_root(table);
    for (Lisp_Object* face :
         {&default_face_object, &modeline_face_object, &left_margin_face_object,
          &right_margin_face_object, &text_cursor_face_object, &pointer_face_object}) {
        *face = nil;
        register_static_root(face);
    }
}

// Add ((TYPE) . INSTANTIATOR) to the front of INST_LIST, if this program supports consoles of TYPE.
static Lisp_Object add_for_console_type(Lisp_Object type, Lisp_Object instantiator,
                                        Lisp_Object inst_list)
{
    return valid_console_type_p(type) ? cons(cons(list_of_one(type), instantiator), inst_list)
                                      : inst_list;
}

static void set_default_fallback(face_property property, Lisp_Object inst_list)
{
    set_specifier_fallback(face_spec(default_face_object, property), inst_list);
}

static constexpr const char* window_system_fonts[] = {
    "-*-courier-medium-r-*-*-*-120-*-*-*-*-iso8859-*",
    "-*-courier-*-r-*-*-*-120-*-*-*-*-iso8859-*",
    "-*-*-medium-r-*-*-*-120-*-*-m-*-iso8859-*",
    "-*-*-medium-r-*-*-*-120-*-*-c-*-iso8859-*",
    "-*-*-*-r-*-*-*-120-*-*-m-*-iso8859-*",
    "-*-*-*-r-*-*-*-120-*-*-c-*-iso8859-*",
    "-*-*-*-r-*-*-*-120-*-*-*-*-iso8859-*",
    "-*-*-medium-r-*-*-*-120-*-*-m-*-*-*",
    "-*-*-medium-r-*-*-*-120-*-*-c-*-*-*",
    "-*-*-*-r-*-*-*-120-*-*-m-*-*-*",
    "-*-*-*-r-*-*-*-120-*-*-c-*-*-*",
    "-*-*-*-r-*-*-*-120-*-*-*-*-*-*",
    "-*-*-*-*-*-*-*-120-*-*-*-*-*-*",
    "*",
};

static void set_default_color(face_property property, const char* window_system_color)
{
    Lisp_Object color = string_from_zstring(window_system_color);
    Lisp_Object own_color = new_vector_filled(0, nil);
    set_default_fallback(
        property,
        add_for_console_type(shared.tty, own_color, add_for_console_type(shared.x, color, nil)));
}

static void make_default_face()
{
    default_face_object = make_face(shared.default_, string_from_zstring("default face"), nil);
    set_default_color(face_property::foreground, "black");
    set_default_color(face_property::background, "white");
    Lisp_Object fonts = add_for_console_type(shared.tty, string_from_zstring("normal"), nil);
    for (const char* font : window_system_fonts)
        fonts = add_for_console_type(shared.x, string_from_zstring(font), fonts);
    set_default_fallback(face_property::font, nreverse(fonts));
    for (int i = 0; i < property_count; ++i)
        if (is_boolean_property(face_property(i)))
            set_default_fallback(face_property(i), list_of_one(cons(nil, nil)));
}

void late_setup_faces()
{
    make_default_face();
    auto make = [](const char* name, const char* doc) {
        return make_face(intern_zstring(name), string_from_zstring(doc), nil);
    };
    modeline_face_object = make("modeline", "modeline face");
    left_margin_face_object = make("left-margin", "left margin face");
    right_margin_face_object = make("right-margin", "right margin face");
    text_cursor_face_object = make("text-cursor", "face for text cursor");
    pointer_face_object = make("pointer", "face for foreground/background colors of mouse pointer");
}
