// Markers (marker.hpp). Each buffer has a chain of its markers. Changes of the text update them.

#include "text/marker.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/typed_blocks.hpp"
#include "lisp/printer.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <cstdio>

static marker* marker_argument(Lisp_Object m)
{
    if (!is_marker(m))
        signal_wrong_type(predicates.markerp, m);
    return as<marker>(m);
}

static bool is_point_marker(const marker* m)
{
    return m->owner && m->owner->point_marker == to_lisp(m);
}

static void set_advancing(marker* m, bool advancing)
{
    if (m->owner)
        m->owner->advancing_markers += int(advancing) - m->insertion_type;
    m->insertion_type = advancing;
}

// ---- The chain

static void link_marker(marker* m, buffer* b)
{
    marker* head = b->marker_chain;
    m->next = head;
    m->previous = nullptr;
    m->owner = b;
    if (head)
        head->previous = m;
    b->marker_chain = m;
    b->advancing_markers += m->insertion_type;
}

void unlink_marker(marker* m)
{
    buffer* b = m->owner;
    if (!b)
        return;
    lisp_assert(b->live() && !is_point_marker(m));
    if (m->previous)
        m->previous->next = m->next;
    else
        b->marker_chain = m->next;
    if (m->next)
        m->next->previous = m->previous;
    b->advancing_markers -= m->insertion_type;
    m->owner = nullptr;
}

void release_marker(marker* m)
{
    unlink_marker(m);
    marker_blocks.release(m);
}

void setup_buffer_markers(buffer* b)
{
    b->mark = make_marker();
    b->marker_chain = nullptr;
    b->advancing_markers = 0;
    b->point_marker = make_marker();
    as<marker>(b->point_marker)->memory_index = 1;
    link_marker(as<marker>(b->point_marker), b);
}

void release_buffer_markers(buffer* b)
{
    for (marker* m = b->marker_chain; m;) {
        marker* next = m->next;
        m->owner = nullptr;
        m->next = m->previous = nullptr;
        m = next;
    }
    b->marker_chain = nullptr;
    b->advancing_markers = 0;
}

// ---- Positions

static const buffer_text_store* text_of(const marker* m)
{
    if (!m->owner)
        signal_error_with_object("Marker does not point anywhere", to_lisp(m));
    return m->owner->text;
}

int marker_char_pos(const marker* m)
{
    const buffer_text_store* text = text_of(m);
    int position = memory_index_to_position(text, m->memory_index);
    lisp_assert(1 <= position && position <= text->end_byte);
    return position;
}

int integer_or_position(Lisp_Object x)
{
    while (!is_integer(x) && !is_marker(x))
        x = signal_wrong_type_continuable(predicates.integer_or_marker_p, x);
    return is_integer(x) ? unbox_int(x) : marker_char_pos(as<marker>(x));
}

void marker_set_char_pos(marker* m, int position)
{
    m->memory_index = position_to_memory_index(text_of(m), position);
}

static Lisp_Object point_nowhere(marker* m)
{
    if (is_point_marker(m))
        signal_error_with_object("can't make point-marker point nowhere", to_lisp(m));
    if (m->owner)
        note_marker_released();
    unlink_marker(m);
    return to_lisp(m);
}

Lisp_Object place_marker(Lisp_Object object, Lisp_Object position, Lisp_Object buffer, bool clamp)
{
    marker* m = marker_argument(object);
    if (position == nil || (is_marker(position) && !as<marker>(position)->owner))
        return point_nowhere(m);
    int wanted = integer_or_position(position);
    if (buffer != nil && !is<::buffer>(buffer))
        signal_wrong_type(predicates.bufferp, buffer);
    ::buffer* b = buffer == nil ? current_buffer_record : as<::buffer>(buffer);
    bool is_point = is_point_marker(m);
    if (!b->live()) {
        if (is_point)
            signal_error_with_object("can't move point-marker in a killed buffer", object);
        unlink_marker(m);
        return object;
    }
    if (is_point && m->owner != b)
        signal_error_with_object("can't change buffer of point-marker", object);

    int low = clamp ? b->begv_char : 1, high = clamp ? b->zv_char : b->text->end_char;
    int place = std::clamp(wanted, low, high);
    if (is_point) {
        move_buffer_point(b, std::clamp(place, b->begv_char, b->zv_char));
        return object;
    }
    if (m->owner != b) {
        unlink_marker(m);
        link_marker(m, b);
    }
    marker_set_char_pos(m, place);
    return object;
}

// ---- Primitives

// (marker-buffer MARKER)
// Return the buffer that MARKER points into, or nil if it points nowhere.
static Lisp_Object marker_buffer(Lisp_Object m)
{
    return buffer_to_lisp(marker_argument(m)->owner);
}

// (marker-position MARKER)
// Return the position of MARKER, or nil if it points nowhere.
Lisp_Object marker_position(Lisp_Object m)
{
    return marker_argument(m)->owner ? box_int(marker_char_pos(as<marker>(m))) : nil;
}

// (set-marker MARKER POSITION &optional BUFFER)
// Make MARKER point to POSITION, an integer or a marker, in BUFFER (default: the current buffer).
// If POSITION is nil, MARKER points nowhere. Return MARKER.
Lisp_Object set_marker(Lisp_Object m, Lisp_Object position, Lisp_Object buffer)
{
    return place_marker(m, position, buffer, false);
}

static Lisp_Object copy_into(Lisp_Object (*make)(), Lisp_Object source, Lisp_Object insertion_type)
{
    while (!is_integer(source) && !is_marker(source))
        source = signal_wrong_type_continuable(predicates.integer_or_marker_p, source);
    Lisp_Object copy = make();
    set_marker(copy, source, is_marker(source) ? buffer_to_lisp(as<marker>(source)->owner) : nil);
    set_advancing(as<marker>(copy), insertion_type != nil);
    return copy;
}

// (copy-marker MARKER-OR-INTEGER &optional TYPE)
// Return a new marker with the same position as MARKER-OR-INTEGER.
// An integer means a position in the current buffer. If TYPE is non-nil, the new
// marker moves to the end of text inserted at it.
Lisp_Object copy_marker(Lisp_Object source, Lisp_Object insertion_type)
{
    return copy_into(make_marker, source, insertion_type);
}

Lisp_Object copy_marker_transient(Lisp_Object source, Lisp_Object insertion_type)
{
    return copy_into(transient_marker, source, insertion_type);
}

// (marker-insertion-type MARKER)
// Return t if MARKER moves to the end of text inserted at it, else nil.
static Lisp_Object marker_insertion_type(Lisp_Object m)
{
    return box_bool(marker_argument(m)->insertion_type);
}

// (set-marker-insertion-type MARKER TYPE)
// If TYPE is non-nil, make MARKER move to the end of text inserted at it, else stay before the text.
// Return TYPE.
Lisp_Object set_marker_insertion_type(Lisp_Object m, Lisp_Object type)
{
    set_advancing(marker_argument(m), type != nil);
    return type;
}

// ---- The record type

static Lisp_Object mark_marker(Lisp_Object x, mark_function)
{
    return buffer_to_lisp(as<marker>(x)->owner);
}

static void print_marker(Lisp_Object x, Lisp_Object target, bool)
{
    const marker* m = as<marker>(x);
    if (print_readably)
        signal_error_formatted("printing unreadable object #<marker>");
    if (!m->owner) {
        print_c_text("#<marker in no buffer>", target);
        return;
    }
    char text[40];
    std::snprintf(text, sizeof text, "#<marker at %d in ", marker_char_pos(m));
    print_c_text(text, target);
    print_object(m->owner->name, target, false);
    print_c_text(">", target);
}

static bool markers_are_equal(Lisp_Object x, Lisp_Object y, int)
{
    const marker *a = as<marker>(x), *b = as<marker>(y);
    return a->owner == b->owner && (!a->owner || a->memory_index == b->memory_index);
}

static uint32_t hash_marker(Lisp_Object x, int)
{
    const marker* m = as<marker>(x);
    return m->owner ? m->owner.raw() * 65599 + uint32_t(m->memory_index) : 0;
}

constinit record_type_pair marker::type{{.type_name = "marker",
                                         .mark_method = mark_marker,
                                         .print_method = print_marker,
                                         .equal_method = markers_are_equal,
                                         .hash_method = hash_marker,
                                         .fixed_size = sizeof(marker),
                                         .is_basic = true}};

constinit primitive marker_primitives[] = {
    {"marker-buffer", marker_buffer},
    {"marker-position", marker_position},
    {"set-marker", set_marker, required(2)},
    {"copy-marker", copy_marker, required(1)},
    {"marker-insertion-type", marker_insertion_type},
    {"set-marker-insertion-type", set_marker_insertion_type},
};

void register_symbols_marker()
{
    define_primitives(marker_primitives);
}
