// The extent record: its states, its position, and notifying redisplay (extent.hpp).

#include "text/extent.hpp"

#include "core/allocate.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/services.hpp"
#include "core/weak_lists.hpp"
#include "lisp/eval.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/extent_list.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"
#include "text/undo.hpp"

#include <algorithm>
#include <cstdio>
#include <string>

static constinit extent_auxiliary default_extent_auxiliary{};

static constinit struct {
    symbol_global extentp{"extentp"}, extent_live_p{"extent-live-p"},
        buffer_or_string_p{"buffer-or-string-p"}, buffer_live_p{"buffer-live-p"};
} symbols;

// ---- Parents and the auxiliary record

const extent_auxiliary& extent_aux(const extent* e)
{
    return e->flags.has_aux ? *as<extent_auxiliary>(car_of(e->plist)) : default_extent_auxiliary;
}

static Lisp_Object new_auxiliary(const extent_auxiliary& values)
{
    auto* record = new_lcrecord_of<extent_auxiliary>();
    lcrecord_head head = *record;
    *record = values;
    static_cast<lcrecord_head&>(*record) = head;
    return to_lisp(record);
}

extent_auxiliary& extent_aux_force(extent* e)
{
    if (!e->flags.has_aux) {
        e->plist = cons(new_auxiliary(default_extent_auxiliary), e->plist);
        e->flags.has_aux = 1;
    }
    return *as<extent_auxiliary>(car_of(e->plist));
}

Lisp_Object* extent_plist_place(extent* e)
{
    return e->flags.has_aux ? &cdr_of(e->plist) : &e->plist;
}

extent* extent_root_ancestor(const extent* e)
{
    while (e->flags.has_parent)
        e = as<extent>(extent_aux(e).parent);
    return const_cast<extent*>(e);
}

Lisp_Object extent_root_plist_get(const extent* e, Lisp_Object property)
{
    Lisp_Object value =
        plist_lookup_unchecked(extent_plist_place(extent_root_ancestor(e)), property);
    return value == unbound_marker ? nil : value;
}

void add_child_to_parent(extent* e)
{
    extent_auxiliary& parent = extent_aux_force(as<extent>(extent_aux(e).parent));
    if (parent.children == nil)
        parent.children = new_weak_list(weak_list_kind::simple);
    weak_list* children = as<weak_list>(parent.children);
    children->list = cons(to_lisp(e), children->list);
}

void set_parent_of_extent(extent* e, extent* parent)
{
    extent_auxiliary& own = extent_aux_force(e);
    if (e->flags.has_parent) {
        weak_list* siblings = as<weak_list>(extent_aux(as<extent>(own.parent)).children);
        siblings->list = delq_unchecked(to_lisp(e), siblings->list);
    }
    own.parent = parent ? to_lisp(parent) : nil;
    e->flags.has_parent = parent != nullptr;
    if (parent)
        add_child_to_parent(e);
}

// ---- Arguments

void check_extent(Lisp_Object x)
{
    if (!is<extent>(x))
        signal_wrong_type(symbols.extentp, x);
}

extent* extent_from_arg(Lisp_Object x, extent_need need)
{
    check_extent(x);
    extent* e = as<extent>(x);
    if (extent_destroyed_p(e))
        signal_wrong_type(symbols.extent_live_p, x);
    if (is_killed_buffer(e->object))
        e->object = nil;
    lisp_assert(e->object != nil || extent_detached_p(e));
    if (need != extent_need::nothing && e->object == nil)
        signal_error_with_object("extent doesn't belong to a buffer or string", x);
    if (need == extent_need::attachment && extent_detached_p(e))
        signal_error_with_object("extent cannot be detached", x);
    return e;
}

Lisp_Object buffer_or_string_from_arg(Lisp_Object x)
{
    if (x == nil)
        return current_buffer();
    if (is_string(x))
        return x;
    if (!is<buffer>(x))
        signal_wrong_type(symbols.buffer_or_string_p, x);
    if (is_killed_buffer(x))
        signal_wrong_type(symbols.buffer_live_p, x);
    return x;
}

// ---- Notifying redisplay

void notify_extent_display_change(extent* e, bool descendants, bool invisibility)
{
    check_native_stack();
    if (descendants && extent_aux(e).children != nil)
        for (Lisp_Object rest = as<weak_list>(extent_aux(e).children)->list; rest != nil;
             rest = cdr_of(rest))
            notify_extent_display_change(as<extent>(car_of(rest)), true, invisibility);
    if (!is<buffer>(e->object) || extent_detached_p(e))
        return;
    ++as<buffer>(e->object)->extent_change_count;
    mark_changed_everywhere(change_kind::extents);
    if (invisibility)
        mark_changed_everywhere(change_kind::clip);
}

void notify_extent_display_change_if_shown(extent* e, bool descendants, bool invisibility)
{
    const extent* root = extent_root_ancestor(e);
    const extent_auxiliary& aux = extent_aux(root);
    if (invisibility || root->face != nil || aux.begin_glyph != nil || aux.end_glyph != nil ||
        aux.mouse_face != nil || aux.invisible != nil)
        notify_extent_display_change(e, descendants, invisibility);
}

static void notify_about_place(extent* e)
{
    notify_extent_display_change_if_shown(e, false, root_aux(e).invisible != nil);
}

// ---- Position, copying

static int position_at(const extent* e, int index)
{
    lisp_assert(!extent_destroyed_p(e));
    lisp_assert(!extent_detached_p(e));
    return memory_index_to_position(e->object, index);
}
int extent_start_pos(const extent* e)
{
    return position_at(e, e->start);
}
int extent_end_pos(const extent* e)
{
    return position_at(e, e->end);
}

static void attach_at_indices(extent* e, int start_index, int end_index)
{
    extent_info* info = object_extent_info_creating(e->object);
    info->extents.make_room();
    info->stack.extents.make_room();
    e->start = start_index;
    e->end = end_index;
    extent_list_add(*info, e);
    notify_about_place(e);
}

static int index_at(const extent* e, int position)
{
    return position_to_memory_index(e->object, position);
}

void attach_extent(extent* e, int start, int end)
{
    attach_at_indices(e, index_at(e, start), index_at(e, end));
}

void detach_extent(extent* e)
{
    if (extent_detached_p(e))
        return;
    notify_about_place(e);
    extent_list_remove(*object_extent_info(e->object), e);
    e->start = e->end = -1;
}

void move_extent_ends(extent* e, int start_index, int end_index)
{
    if (start_index == e->start && end_index == e->end)
        return;
    detach_extent(e);
    attach_at_indices(e, start_index, end_index);
}

void undo_record_if_duplicable(const extent* e, bool attached)
{
    if (extent_root_ancestor(e)->flags.duplicable && is<buffer>(e->object))
        undo_record_extent(e, attached);
}

void place_extent(extent* e, int start, int end, Lisp_Object object)
{
    if (e->object != object) {
        detach_extent(e);
        e->object = object;
    }
    if (!extent_detached_p(e)) {
        move_extent_ends(e, index_at(e, start), index_at(e, end));
        return;
    }
    attach_extent(e, start, end);
    undo_record_if_duplicable(e, true);
}

void store_extent_openness(extent* e, bool start_open, bool end_open)
{
    extent* root = extent_root_ancestor(e);
    root->flags.start_open = start_open;
    root->flags.end_open = end_open;
}

extent* copy_extent_internal(extent* source, int start, int end, Lisp_Object object)
{
    extent* e = as<extent>(new_extent_record());
    e->object = object;
    e->plist = copy_sequence(source->plist);
    e->face = source->face;
    e->flags = source->flags;
    if (e->flags.has_aux) {
        car_of(e->plist) = new_auxiliary(extent_aux(source));
        extent_aux_force(e).children = nil; // they stay children of SOURCE
    }
    if (e->flags.has_parent)
        add_child_to_parent(e);
    if (start >= 0)
        attach_extent(e, start, end);
    return e;
}

// ---- The record type

static Lisp_Object mark_extent(Lisp_Object x, mark_function mark)
{
    const extent* e = as<extent>(x);
    mark(e->object);
    mark(e->face);
    return e->plist;
}

static std::string extent_description(extent* e)
{
    extent* root = extent_root_ancestor(e);
    const extent_auxiliary& aux = extent_aux(root);
    std::string text = aux.begin_glyph != nil ? "*" : "";
    text += root->flags.start_open ? '(' : '[';
    text += extent_detached_p(e)
                ? "detached"
                : std::to_string(extent_start_pos(e)) + ", " + std::to_string(extent_end_pos(e));
    text += root->flags.end_open ? ')' : ']';
    text += aux.end_glyph != nil ? "* " : " ";

    size_t before_letters = text.size();
    if (aux.read_only != nil)
        text += '%';
    if (aux.mouse_face != nil)
        text += 'H';
    if (root->flags.unique)
        text += 'U';
    else if (root->flags.duplicable)
        text += 'D';
    if (aux.invisible != nil)
        text += 'I';
    if (text.size() > before_letters)
        text += ' ';

    for (Lisp_Object rest = *extent_plist_place(root); is_cons(rest) && is_cons(cdr_of(rest));
         rest = cdr_of(cdr_of(rest)))
        if (car_of(cdr_of(rest)) != nil && is_symbol(car_of(rest)))
            text += std::string(as_symbol(car_of(rest)).name->data) + ' ';
    char address[20];
    std::snprintf(address, sizeof address, "0x%x", to_lisp(e).word & value_mask);
    return text + address;
}

static std::string object_description(Lisp_Object object)
{
    if (is_string(object))
        return "string \"" + std::string(as_string(object).data, size_t(as_string(object).size)) +
               '"';
    if (!is<buffer>(object))
        return "no buffer";
    const buffer* b = as<buffer>(object);
    return b->live() ? std::string("buffer ") + as_string(b->name).data : "Killed Buffer";
}

static void print_extent(Lisp_Object x, Lisp_Object target, bool escape)
{
    extent* e = as<extent>(x);
    if (!escape) {
        if (print_readably)
            signal_error_formatted("printing unreadable object #<extent>");
        print_c_text("#<extent>", target);
        return;
    }
    if (extent_destroyed_p(e)) {
        if (print_readably)
            signal_error_formatted("printing unreadable object #<destroyed extent>");
        print_c_text("#<destroyed extent>", target);
        return;
    }
    std::string text = extent_description(e);
    if (print_readably)
        signal_error_formatted("printing unreadable object #<extent %s>", text.c_str());
    text = "#<extent " + text + (extent_detached_p(e) ? " from " : " in ") +
           object_description(e->object) + ">";
    print_bytes(text.data(), int(text.size()), target);
}

static bool flags_are_equal(const extent* a, const extent* b)
{
    auto x = a->flags, y = b->flags;
    x.has_aux = y.has_aux = 0;
    return x == y;
}

bool extents_have_equal_properties(extent* a, extent* b, int depth)
{
    a = extent_root_ancestor(a);
    b = extent_root_ancestor(b);
    const extent_auxiliary &first = extent_aux(a), &second = extent_aux(b);
    return a->face == b->face && first.priority == second.priority && flags_are_equal(a, b) &&
           equal_recursive(first.begin_glyph, second.begin_glyph, depth + 1) &&
           equal_recursive(first.end_glyph, second.end_glyph, depth + 1) &&
           !property_lists_differ(*extent_plist_place(a), *extent_plist_place(b), false, false,
                                  depth + 1);
}

static bool extents_equal(Lisp_Object x, Lisp_Object y, int depth)
{
    extent *a = as<extent>(x), *b = as<extent>(y);
    return a->start == b->start && a->end == b->end &&
           equal_recursive(a->object, b->object, depth + 1) &&
           extents_have_equal_properties(a, b, depth);
}

static uint32_t hash_extent(Lisp_Object x, int depth)
{
    const extent* e = as<extent>(x);
    return (uint32_t(e->start) * 65599 + uint32_t(e->end)) * 65599 +
           hash_object_for_equal(e->object, depth + 1);
}

static Lisp_Object extent_get_prop(Lisp_Object x, Lisp_Object property)
{
    extent* e = extent_from_arg(x);
    check_symbol(property);
    return extent_property_value(e, property, unbound_marker);
}

static bool extent_put_prop(Lisp_Object, Lisp_Object, Lisp_Object)
{
    signal_error_formatted("Not yet implemented");
}

static bool extent_remove_prop(Lisp_Object, Lisp_Object)
{
    signal_error_formatted("Not yet implemented");
}

static Lisp_Object extent_prop_list(Lisp_Object x)
{
    return extent_property_list(as<extent>(x));
}

constinit record_type_pair extent::type{{.type_name = "extent",
                                         .mark_method = mark_extent,
                                         .print_method = print_extent,
                                         .equal_method = extents_equal,
                                         .hash_method = hash_extent,
                                         .getprop_method = extent_get_prop,
                                         .putprop_method = extent_put_prop,
                                         .remprop_method = extent_remove_prop,
                                         .plist_method = extent_prop_list,
                                         .fixed_size = sizeof(extent),
                                         .is_basic = true}};

static Lisp_Object mark_extent_auxiliary(Lisp_Object x, mark_function mark)
{
    const auto* aux = as<extent_auxiliary>(x);
    for (Lisp_Object value : {aux->begin_glyph, aux->end_glyph, aux->invisible, aux->children,
                              aux->read_only, aux->mouse_face})
        mark(value);
    return aux->parent;
}

constinit record_type_pair extent_auxiliary::type{{.type_name = "extent-auxiliary",
                                                   .mark_method = mark_extent_auxiliary,
                                                   .print_method = print_internal_object,
                                                   .fixed_size = sizeof(extent_auxiliary)}};

void define_extent_symbols()
{
    define_symbol_globals(symbols);
}

void set_up_default_extent_properties()
{
    extent_auxiliary& aux = default_extent_auxiliary;
    aux.begin_glyph = aux.end_glyph = aux.parent = aux.children = aux.invisible = aux.read_only =
        aux.mouse_face = nil;
}
