// The properties of an extent: built-in ones are stored in the record, all others in its property list. Lisp
// accesses all of them by name.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "text/extent.hpp"
#include "text/start_up_steps.hpp"

static constinit struct {
    symbol_global detached{"detached"}, destroyed{"destroyed"}, start_open{"start-open"},
        end_open{"end-open"}, start_closed{"start-closed"}, end_closed{"end-closed"},
        unique{"unique"}, duplicable{"duplicable"}, detachable{"detachable"}, priority{"priority"},
        read_only{"read-only"}, invisible{"invisible"}, mouse_face{"mouse-face"},
        glyph_layout{"glyph-layout"}, begin_glyph_layout{"begin-glyph-layout"},
        end_glyph_layout{"end-glyph-layout"}, begin_glyph{"begin-glyph"}, end_glyph{"end-glyph"},
        outside_margin{"outside-margin"}, inside_margin{"inside-margin"}, whitespace{"whitespace"},
        glyphp{"glyphp"}, keymapp{"keymapp"};
} symbols;

// ---- Faces
//
// The stored value is nil, a face, or a list of faces. Extents with equal lists share one, so that redisplay
// can compare them by identity. Lisp gets the faces' names.

static Lisp_Object face_lists_by_names; // weak: lists that no extent uses are collected
static Lisp_Object names_by_face_list;

static Lisp_Object canonical_face_list(Lisp_Object faces)
{
    Lisp_Object names = nil, rest = faces;
    for (int count = unbox_int(safe_length(faces)); count > 0; --count, rest = cdr_of(rest))
        names = cons(face_name(get_face(car_of(rest))), names);
    if (rest != nil)
        signal_error_with_object("Invalid list format", faces);
    names = nreverse(names);
    Lisp_Object result = gethash(names, face_lists_by_names, nil);
    if (result != nil) {
        release_list(names);
        return result;
    }
    result = copy_sequence(names);
    for (rest = result; rest != nil; rest = cdr_of(rest))
        car_of(rest) = get_face(car_of(rest));
    puthash(names, result, face_lists_by_names);
    puthash(result, names, names_by_face_list);
    return result;
}

static Lisp_Object canonical_face_value(Lisp_Object value)
{
    if (value == nil)
        return nil;
    return is_cons(value) ? canonical_face_list(value) : get_face(value);
}

static Lisp_Object face_value_names(Lisp_Object stored)
{
    if (stored == nil)
        return nil;
    return is_cons(stored) ? gethash(stored, names_by_face_list, nil) : face_name(stored);
}

Lisp_Object property_filter_value(Lisp_Object property, Lisp_Object value)
{
    return property == shared.face || property == symbols.mouse_face
               ? face_value_names(canonical_face_value(value))
               : value;
}

static void store_face(extent* e, Lisp_Object face)
{
    extent* root = extent_root_ancestor(e);
    root->face = canonical_face_value(face);
    notify_extent_display_change(root, true, false);
}

static void store_mouse_face(extent* e, Lisp_Object face)
{
    extent* root = extent_root_ancestor(e);
    face = canonical_face_value(face);
    extent_aux_force(root).mouse_face = face;
    if (!extent_destroyed_p(root))
        notify_extent_display_change(root, true, false);
}

// ---- Glyphs

static Lisp_Object layout_name(glyph_layout layout)
{
    const symbol_global* names[] = {&shared.text, &symbols.outside_margin, &symbols.inside_margin,
                                    &symbols.whitespace};
    return *names[int(layout)];
}

static glyph_layout layout_from_arg(Lisp_Object name)
{
    if (name == nil)
        return glyph_layout::text;
    check_symbol(name);
    for (int layout = 0; layout < 4; ++layout)
        if (name == layout_name(glyph_layout(layout)))
            return glyph_layout(layout);
    signal_error_with_object("unknown glyph layout type", name);
}

enum class extent_side { begin, end };

static glyph_layout stored_layout(const extent* e, extent_side side)
{
    auto flags = extent_root_ancestor(e)->flags;
    return side == extent_side::begin ? flags.begin_glyph_layout : flags.end_glyph_layout;
}

static void store_layout(extent* root, extent_side side, glyph_layout layout)
{
    if (side == extent_side::begin)
        root->flags.begin_glyph_layout = layout;
    else
        root->flags.end_glyph_layout = layout;
}

static void change_layout(extent* e, extent_side side, Lisp_Object layout)
{
    extent* root = extent_root_ancestor(e);
    store_layout(root, side, layout_from_arg(layout));
    notify_extent_display_change_if_shown(root, true, false);
}

static void store_extent_glyph(Lisp_Object extent, extent_side side, Lisp_Object glyph,
                               Lisp_Object layout)
{
    ::extent* root = extent_root_ancestor(extent_from_arg(extent, extent_need::object));
    glyph_layout code = layout_from_arg(layout);
    if (glyph != nil && !is_glyph(glyph))
        signal_wrong_type(symbols.glyphp, glyph);
    extent_auxiliary& aux = extent_aux_force(root);
    (side == extent_side::begin ? aux.begin_glyph : aux.end_glyph) = glyph;
    store_layout(root, side, code);
    notify_extent_display_change(root, true, false);
}

// ---- The other built-in properties

static void store_priority(extent* e, Lisp_Object priority)
{
    check_integer(priority);
    extent* root = extent_root_ancestor(e);
    extent_aux_force(root).priority = unbox_int(priority);
    notify_extent_display_change_if_shown(root, true, false);
}

static void store_invisible(extent* e, Lisp_Object value)
{
    if (root_aux(e).invisible == value)
        return;
    extent* root = extent_root_ancestor(e);
    extent_aux_force(root).invisible = value;
    notify_extent_display_change(root, true, true);
}

static void store_detached(extent* e, Lisp_Object value)
{
    if (value == nil)
        signal_error_formatted("can only set `detached' to t");
    detach_extent_recording(e);
}

static void store_destroyed(extent* e, Lisp_Object value)
{
    if (value == nil)
        signal_error_formatted("can only set `destroyed' to t");
    destroy_extent(e);
}

static bool is_start_open(const extent* e)
{
    return extent_root_ancestor(e)->flags.start_open;
}
static bool is_end_open(const extent* e)
{
    return extent_root_ancestor(e)->flags.end_open;
}
static void store_start_open(extent* e, bool open)
{
    store_extent_openness(e, open, is_end_open(e));
}
static void store_end_open(extent* e, bool open)
{
    store_extent_openness(e, is_start_open(e), open);
}

struct built_in_property {
    const symbol_global& name;
    Lisp_Object (*get)(extent* e);
    void (*set)(extent* e, Lisp_Object value);
};

static constinit const built_in_property built_in_properties[] = {
    {symbols.detached, [](extent* e) { return box_bool(extent_detached_p(e)); }, store_detached},
    {symbols.destroyed, [](extent* e) { return box_bool(extent_destroyed_p(e)); }, store_destroyed},
    {symbols.start_open, [](extent* e) { return box_bool(is_start_open(e)); },
     [](extent* e, Lisp_Object value) { store_start_open(e, value != nil); }},
    {symbols.start_closed, [](extent* e) { return box_bool(!is_start_open(e)); },
     [](extent* e, Lisp_Object value) { store_start_open(e, value == nil); }},
    {symbols.end_open, [](extent* e) { return box_bool(is_end_open(e)); },
     [](extent* e, Lisp_Object value) { store_end_open(e, value != nil); }},
    {symbols.end_closed, [](extent* e) { return box_bool(!is_end_open(e)); },
     [](extent* e, Lisp_Object value) { store_end_open(e, value == nil); }},
    {symbols.unique, [](extent* e) { return box_bool(extent_root_ancestor(e)->flags.unique); },
     [](extent* e, Lisp_Object value) { extent_root_ancestor(e)->flags.unique = value != nil; }},
    {symbols.duplicable,
     [](extent* e) { return box_bool(extent_root_ancestor(e)->flags.duplicable); },
     [](extent* e, Lisp_Object value) {
         extent_root_ancestor(e)->flags.duplicable = value != nil;
     }},
    {symbols.detachable,
     [](extent* e) { return box_bool(extent_root_ancestor(e)->flags.detachable); },
     [](extent* e, Lisp_Object value) {
         extent_root_ancestor(e)->flags.detachable = value != nil;
     }},
    {symbols.priority, [](extent* e) { return box_int(root_aux(e).priority); }, store_priority},
    {symbols.read_only, [](extent* e) { return root_aux(e).read_only; },
     [](extent* e, Lisp_Object value) {
         extent_aux_force(extent_root_ancestor(e)).read_only = value;
     }},
    {symbols.invisible, [](extent* e) { return root_aux(e).invisible; }, store_invisible},
    {shared.face, [](extent* e) { return face_value_names(extent_root_ancestor(e)->face); },
     store_face},
    {symbols.mouse_face, [](extent* e) { return face_value_names(root_aux(e).mouse_face); },
     store_mouse_face},
    {shared.highlight, [](extent* e) { return box_bool(root_aux(e).mouse_face != nil); },
     [](extent* e, Lisp_Object) { store_mouse_face(e, shared.highlight); }},
    {symbols.begin_glyph, [](extent* e) { return root_aux(e).begin_glyph; },
     [](extent* e, Lisp_Object value) {
         store_extent_glyph(to_lisp(e), extent_side::begin, value, nil);
     }},
    {symbols.end_glyph, [](extent* e) { return root_aux(e).end_glyph; },
     [](extent* e, Lisp_Object value) {
         store_extent_glyph(to_lisp(e), extent_side::end, value, nil);
     }},
    {symbols.begin_glyph_layout,
     [](extent* e) { return layout_name(stored_layout(e, extent_side::begin)); },
     [](extent* e, Lisp_Object value) { change_layout(e, extent_side::begin, value); }},
    {symbols.glyph_layout,
     [](extent* e) { return layout_name(stored_layout(e, extent_side::begin)); },
     [](extent* e, Lisp_Object value) { change_layout(e, extent_side::begin, value); }},
    {symbols.end_glyph_layout,
     [](extent* e) { return layout_name(stored_layout(e, extent_side::end)); },
     [](extent* e, Lisp_Object value) { change_layout(e, extent_side::end, value); }},
};

static const built_in_property* find_built_in(Lisp_Object name)
{
    for (const built_in_property& property : built_in_properties)
        if (name == property.name)
            return &property;
    return nullptr;
}

// ---- All properties

Lisp_Object extent_property_value(extent* e, Lisp_Object property, Lisp_Object default_value)
{
    if (const built_in_property* built_in = find_built_in(property))
        return built_in->get(e);
    Lisp_Object value =
        plist_lookup_unchecked(extent_plist_place(extent_root_ancestor(e)), property);
    return value == unbound_marker ? default_value : value;
}

Lisp_Object store_extent_property(extent* e, Lisp_Object property, Lisp_Object value)
{
    if (const built_in_property* built_in = find_built_in(property)) {
        built_in->set(e, value);
        return value;
    }
    if (property == shared.keymap)
        while (value != nil && keymapp(value) == nil)
            value = signal_wrong_type_continuable(symbols.keymapp, value);
    plist_store_unchecked(extent_plist_place(extent_root_ancestor(e)), property, value);
    return value;
}

Lisp_Object extent_property_list(extent* e)
{
    if (extent_destroyed_p(e))
        return list_of_two(symbols.destroyed, t);
    extent* root = extent_root_ancestor(e);
    const extent_auxiliary& aux = extent_aux(root);
    auto flags = root->flags;
    Lisp_Object list = *extent_plist_place(root);
    auto add = [&](bool condition, const symbol_global& name, Lisp_Object value) {
        if (condition)
            list = prepend_two(name, value, list);
    };
    auto add_value = [&](const symbol_global& name, Lisp_Object value) {
        add(value != nil, name, value);
    };
    bool begin_layout = flags.begin_glyph_layout != glyph_layout::text;
    add_value(shared.face, face_value_names(root->face));
    add_value(symbols.mouse_face, face_value_names(aux.mouse_face));
    add(begin_layout, symbols.glyph_layout, layout_name(flags.begin_glyph_layout));
    add(begin_layout, symbols.begin_glyph_layout, layout_name(flags.begin_glyph_layout));
    add(flags.end_glyph_layout != glyph_layout::text, symbols.end_glyph_layout,
        layout_name(flags.end_glyph_layout));
    add_value(symbols.end_glyph, aux.end_glyph);
    add_value(symbols.begin_glyph, aux.begin_glyph);
    add(aux.priority != 0, symbols.priority, box_int(aux.priority));
    add_value(symbols.invisible, aux.invisible);
    add_value(symbols.read_only, aux.read_only);
    add(flags.end_open, symbols.end_open, t);
    add(flags.start_open, symbols.start_open, t);
    add(flags.detachable, symbols.detachable, t);
    add(flags.duplicable, symbols.duplicable, t);
    add(flags.unique, symbols.unique, t);
    add(extent_detached_p(e), symbols.detached, t);
    return list;
}

// (extent-property EXTENT PROPERTY &optional DEFAULT)
// Return EXTENT's value for PROPERTY, or DEFAULT if it has none.
// Built-in properties such as `face' never give DEFAULT. See `set-extent-property'.
static Lisp_Object extent_property(Lisp_Object extent, Lisp_Object property, Lisp_Object fallback)
{
    ::extent* e = extent_from_arg(extent);
    check_symbol(property);
    return extent_property_value(e, property, fallback);
}

// (set-extent-property EXTENT PROPERTY VALUE)
// Change a property of EXTENT.
// PROPERTY may be any symbol; these have a meaning:
//  detached           t removes EXTENT from its buffer or string.
//  destroyed          t deletes EXTENT.
//  priority           if several faces apply to a text, the highest priority wins.
//  start-open         text inserted at the start does not become part of EXTENT.
//  start-closed       it does (the default).
//  end-open           text inserted at the end does not become part of EXTENT (the default).
//  end-closed         it does.
//  read-only          text in EXTENT cannot be changed.
//  detachable         EXTENT is detached when all its text is deleted (the default).
//  duplicable         EXTENT is copied with its text, and undo restores it.
//  unique             has no effect; Lisp programs can use it.
//  invisible          see `buffer-invisibility-spec'.
//  face               a face, or a list of faces, for displaying the text.
//  mouse-face         the same while the mouse is over it.
//  highlight          makes `highlight' the mouse face.
//  begin-glyph        a glyph to show at EXTENT's start.
//  end-glyph          a glyph to show at its end.
//  begin-glyph-layout where to show the glyph at the start: `text', `whitespace',
//                     `inside-margin' or `outside-margin'.
//  end-glyph-layout   the same for the glyph at the end.
//  glyph-layout       another name of `begin-glyph-layout'.
//  keymap             a keymap for keys and mouse buttons in the text.
//  copy-function      called with EXTENT and the positions of its text when
//                     that is copied; if it returns nil, EXTENT is not copied.
//  paste-function     the same when the text is inserted into a buffer.
// Return VALUE.
static Lisp_Object set_extent_property(Lisp_Object extent, Lisp_Object property, Lisp_Object value)
{
    ::extent* e = extent_from_arg(extent);
    check_symbol(property);
    return store_extent_property(e, property, value);
}

// (extent-properties EXTENT)
// Return a property list of all properties that EXTENT has.
static Lisp_Object extent_properties(Lisp_Object extent)
{
    check_extent(extent);
    return extent_property_list(as<::extent>(extent));
}

// ---- Separate primitives for common properties

// (extent-face EXTENT)
// Return the name of the face for EXTENT's text, a list of names, or nil.
static Lisp_Object extent_face(Lisp_Object extent)
{
    check_extent(extent);
    return face_value_names(extent_root_ancestor(as<::extent>(extent))->face);
}

// (set-extent-face EXTENT FACE)
// Display EXTENT's text in FACE: a face, its name, a list of these, or nil.
// Return FACE.
static Lisp_Object set_extent_face(Lisp_Object extent, Lisp_Object face)
{
    store_face(extent_from_arg(extent), face);
    return face;
}

// (extent-mouse-face EXTENT)
// Return the name of the face for EXTENT's text while the mouse is over it.
// The result may be a list of names, or nil.
static Lisp_Object extent_mouse_face(Lisp_Object extent)
{
    check_extent(extent);
    return face_value_names(root_aux(as<::extent>(extent)).mouse_face);
}

// (set-extent-mouse-face EXTENT FACE)
// Display EXTENT's text in FACE while the mouse is over it.
// For FACE, see `set-extent-face'.
static Lisp_Object set_extent_mouse_face(Lisp_Object extent, Lisp_Object face)
{
    check_extent(extent);
    store_mouse_face(as<::extent>(extent), face);
    return face;
}

// (set-extent-begin-glyph EXTENT GLYPH &optional LAYOUT)
// Show GLYPH at the start of EXTENT, or none if it is nil.
// LAYOUT is `text' (the default), `whitespace', `inside-margin' or
// `outside-margin'. Return GLYPH.
static Lisp_Object set_extent_begin_glyph(Lisp_Object extent, Lisp_Object glyph, Lisp_Object layout)
{
    store_extent_glyph(extent, extent_side::begin, glyph, layout);
    return glyph;
}

// (set-extent-end-glyph EXTENT GLYPH &optional LAYOUT)
// Show GLYPH at the end of EXTENT, or none if it is nil.
// For LAYOUT, see `set-extent-begin-glyph'.
static Lisp_Object set_extent_end_glyph(Lisp_Object extent, Lisp_Object glyph, Lisp_Object layout)
{
    store_extent_glyph(extent, extent_side::end, glyph, layout);
    return glyph;
}

// (extent-begin-glyph EXTENT)
// Return the glyph at the start of EXTENT, or nil.
static Lisp_Object extent_begin_glyph(Lisp_Object extent)
{
    return root_aux(extent_from_arg(extent)).begin_glyph;
}

// (extent-end-glyph EXTENT)
// Return the glyph at the end of EXTENT, or nil.
static Lisp_Object extent_end_glyph(Lisp_Object extent)
{
    return root_aux(extent_from_arg(extent)).end_glyph;
}

// (set-extent-begin-glyph-layout EXTENT LAYOUT)
// Set the layout of the glyph at EXTENT's start.
// For LAYOUT, see `set-extent-begin-glyph'. Return LAYOUT.
static Lisp_Object set_extent_begin_glyph_layout(Lisp_Object extent, Lisp_Object layout)
{
    change_layout(extent_from_arg(extent), extent_side::begin, layout);
    return layout;
}

// (set-extent-end-glyph-layout EXTENT LAYOUT)
// Set the layout of the glyph at EXTENT's end.
// For LAYOUT, see `set-extent-begin-glyph'. Return LAYOUT.
static Lisp_Object set_extent_end_glyph_layout(Lisp_Object extent, Lisp_Object layout)
{
    change_layout(extent_from_arg(extent), extent_side::end, layout);
    return layout;
}

// (extent-begin-glyph-layout EXTENT)
// Return the layout of the glyph at EXTENT's start.
static Lisp_Object extent_begin_glyph_layout(Lisp_Object extent)
{
    return layout_name(stored_layout(extent_from_arg(extent), extent_side::begin));
}

// (extent-end-glyph-layout EXTENT)
// Return the layout of the glyph at EXTENT's end.
static Lisp_Object extent_end_glyph_layout(Lisp_Object extent)
{
    return layout_name(stored_layout(extent_from_arg(extent), extent_side::end));
}

// (set-extent-priority EXTENT PRIORITY)
// Set the priority of EXTENT's faces to the integer PRIORITY.
// If the faces of several extents apply to a text, those with the higher
// priority win. Return PRIORITY.
static Lisp_Object set_extent_priority(Lisp_Object extent, Lisp_Object priority)
{
    store_priority(extent_from_arg(extent), priority);
    return priority;
}

// (extent-priority EXTENT)
// Return the priority of EXTENT's faces; the default is 0.
static Lisp_Object extent_priority(Lisp_Object extent)
{
    return box_int(root_aux(extent_from_arg(extent)).priority);
}

constinit primitive extent_property_primitives[] = {
    {"extent-property", extent_property, required(2)},
    {"set-extent-property", set_extent_property},
    {"extent-properties", extent_properties},
    {"extent-face", extent_face},
    {"set-extent-face", set_extent_face},
    {"extent-mouse-face", extent_mouse_face},
    {"set-extent-mouse-face", set_extent_mouse_face},
    {"set-extent-begin-glyph", set_extent_begin_glyph, required(2)},
    {"set-extent-end-glyph", set_extent_end_glyph, required(2)},
    {"extent-begin-glyph", extent_begin_glyph},
    {"extent-end-glyph", extent_end_glyph},
    {"set-extent-begin-glyph-layout", set_extent_begin_glyph_layout},
    {"set-extent-end-glyph-layout", set_extent_end_glyph_layout},
    {"extent-begin-glyph-layout", extent_begin_glyph_layout},
    {"extent-end-glyph-layout", extent_end_glyph_layout},
    {"set-extent-priority", set_extent_priority},
    {"extent-priority", extent_priority},
};

void define_extent_property_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(extent_property_primitives);
}

void late_setup_extents()
{
    face_lists_by_names = new_hashtable(100, hash_weakness::value, hash_test::equal);
    names_by_face_list = new_hashtable(100, hash_weakness::key, hash_test::eq);
    register_static_root(&face_lists_by_names);
    register_static_root(&names_by_face_list);
}
