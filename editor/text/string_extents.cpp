// Copying extents with text (string_extents.hpp). Between strings, all extents are copied. Between a buffer and a
// string, an extent is copied if it is duplicable and has no function that forbids this.

#include "text/string_extents.hpp"

#include "core/collector.hpp"
#include "core/define.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/extent.hpp"
#include "text/extent_map.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/undo.hpp"

#include <algorithm>

static constinit struct {
    symbol_global copy_function{"copy-function"}, paste_function{"paste-function"};
} symbols;

// Extents that share a character with the range, and empty ones inside it.
constexpr int map_overlapping = map_all_extents_open | map_end_closed;

static bool is_duplicable(const extent* e)
{
    return extent_root_ancestor(e)->flags.duplicable;
}

// Calls the function in E's PROPERTY, if there is one, and returns whether it agrees. If OBJECT is a buffer,
// it is current during the call.
static bool extent_function_agrees(extent* e, Lisp_Object property, int from, int to,
                                   Lisp_Object object)
{
    Lisp_Object function = extent_property_value(e, property, nil);
    if (function == nil)
        return true;
    Lisp_Object call[] = {function, to_lisp(e), box_int(from), box_int(to)};
    gc_protect_array guard(call, 4);
    Lisp_Object answer = is<buffer>(object) ? call_lisp_in_buffer(as<buffer>(object), 4, call)
                                            : funcall_core(4, call);
    return answer != nil && !extent_destroyed_p(e);
}

static bool run_copy_function(extent* e, int from, int to)
{
    return extent_function_agrees(e, symbols.copy_function, from, to, e->object);
}

static bool run_paste_function(extent* e, int from, int to, Lisp_Object object)
{
    return extent_function_agrees(e, symbols.paste_function, from, to, object);
}

void add_buffer_extents_to_string(Lisp_Object string, buffer* b, int start, int length)
{
    map_extents(to_lisp(b), start, start + length, map_overlapping, [=](extent* e) {
        if (!is_duplicable(e))
            return false;
        int from = std::max(extent_start_pos(e) - start, 0);
        int to = std::min(extent_end_pos(e) - start, length);
        // FROM is greater than TO if the copy function of an earlier extent has changed the text, so that E is now
        // outside the range.
        if (from <= to && run_copy_function(e, from + start, to + start))
            copy_extent_internal(e, from, to, string);
        return false;
    });
}

// Whether an extent equal to E already covers the range. This is so if undo restores text inside an extent.
static bool is_covered_by_equal(extent* e, int from, int to, Lisp_Object object)
{
    bool covered = false;
    map_extents(object, from, to, map_overlapping, [&](extent* other) {
        return covered = extent_start_pos(other) <= from && to <= extent_end_pos(other) &&
                         extents_have_equal_properties(e, other);
    });
    return covered;
}

void add_string_extents_to_buffer(Lisp_Object string, buffer* b, int position, int length,
                                  int offset)
{
    // Unlike typed text, text restored by undo must not inherit the text properties of its neighbours.
    if (undo_in_progress)
        drop_inherited_text_properties(to_lisp(b), position, length, string, offset);
    map_extents(string, offset, offset + length, map_overlapping, [=](extent* e) {
        int from = std::max(e->start + position - offset, position);
        int to = std::min(e->end + position - offset, position + length);
        if (from >= to || !is_duplicable(e))
            return false;
        // Undo does not call extents' functions, but text properties must still be restored.
        bool wants_no_copy = undo_in_progress ? paste_text_property(e, from, to, to_lisp(b)) ||
                                                    is_covered_by_equal(e, from, to, to_lisp(b))
                                              : !run_paste_function(e, from, to, to_lisp(b));
        if (wants_no_copy)
            return false;
        // The function may have changed the buffer.
        if (!b->live())
            return true;
        to = std::min(to, text_absolute_end(to_lisp(b)));
        if (from < to)
            copy_extent_internal(e, from, to, to_lisp(b));
        return false;
    });
}

void copy_substring_extents(Lisp_Object target, Lisp_Object source, int offset, int start,
                            int length)
{
    if (as_string(source).plist == nil) // the usual case
        return;
    map_extents(source, start, start + length, map_overlapping, [=](extent* e) {
        int from = std::max(e->start, start), to = std::min(e->end, start + length);
        if (from < to)
            copy_extent_internal(e, from - start + offset, to - start + offset, target);
        return false;
    });
}

static extent* insert_extent_internal(extent* e, int from, int to, Lisp_Object object,
                                      bool run_hooks)
{
    if (e->object == object && !extent_detached_p(e)) {
        int start = extent_start_pos(e), end = extent_end_pos(e);
        if (start <= to && from <= end) {
            place_extent(e, std::min(start, from), std::max(end, to), object);
            return e;
        }
    }
    if (run_hooks && !run_paste_function(e, from, to, object))
        return nullptr;
    // The function may have changed the buffer.
    if (is_killed_buffer(object))
        return nullptr;
    to = std::min(to, text_absolute_end(object));
    from = std::min(from, to);
    if (e->object != object || !extent_detached_p(e))
        return copy_extent_internal(e, from, to, object);
    place_extent(e, from, to, object);
    return e;
}

// (insert-extent EXTENT &optional START END NO-HOOKS BUFFER-OR-STRING)
// Make EXTENT cover the text between START and END of BUFFER-OR-STRING (default: the current buffer).
// If EXTENT already overlaps or touches that text, extend it. If it is detached
// and belongs to BUFFER-OR-STRING, attach it. Otherwise attach a copy of it.
// Return the extent that was extended or attached.
// Unless NO-HOOKS is non-nil, the `paste-function' of EXTENT is called with EXTENT,
// START and END before anything is attached. If it returns nil, nothing is attached,
// and the result is nil.
static Lisp_Object insert_extent(Lisp_Object extent, Lisp_Object start, Lisp_Object end,
                                 Lisp_Object no_hooks, Lisp_Object object)
{
    ::extent* e = extent_from_arg(extent);
    object = buffer_or_string_from_arg(object);
    gc_protect guard(object);
    int from, to;
    text_range_from_args(object, start, end, &from, &to, position_whole_text);
    ::extent* result = insert_extent_internal(e, from, to, object, no_hooks == nil);
    if (!result)
        return nil;
    if (result != e)
        undo_record_if_duplicable(result, true);
    return to_lisp(result);
}

constinit primitive string_extent_primitives[] = {
    {"insert-extent", insert_extent, required(1)},
};

void define_string_extent_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(string_extent_primitives);
}
