#include "text/excursions.hpp"

#include "core/allocate.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/bindings.hpp"
#include "lisp/eval.hpp"
#include "text/buffer.hpp"
#include "text/columns.hpp"
#include "text/marker.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>

// ---- Point, mark and the current buffer

// STATE is a list of two transient markers, for point and the mark.
static Lisp_Object restore_excursion(Lisp_Object state)
{
    if (state == nil)
        return nil;
    Lisp_Object rest = cdr_of(state), point = car_of(state), mark = car_of(rest);
    if (buffer* b = as<marker>(point)->owner) {
        make_buffer_current(b);
        goto_char(point, nil);
        set_marker(b->mark, mark, buffer_to_lisp(as<marker>(mark)->owner));
    }
    release_marker(as<marker>(point));
    release_marker(as<marker>(mark));
    release_cons(rest);
    release_cons(state);
    return nil;
}

void push_saved_excursion()
{
    Lisp_Object state = nil;
    if (!preparing_for_armageddon) {
        const buffer* b = current_buffer_record;
        state = transient_cons(copy_marker_transient(b->mark, nil), nil);
        state = transient_cons(copy_marker_transient(b->point_marker, nil), state);
    }
    push_unwind_handler(restore_excursion, state);
}

// (save-excursion &rest BODY)
// Evaluate the forms of BODY, then restore the current buffer, its point and its mark.
// Return the value of the last form.
static Lisp_Object save_excursion(Lisp_Object body)
{
    int depth = binding_depth();
    push_saved_excursion();
    return unwind_to_depth(depth, progn(body));
}

// ---- The accessible region

static bool set_accessible_region(buffer* b, int start, int end)
{
    if (b->begv_char == start && b->zv_char == end)
        return false;
    b->begv_byte = b->begv_char = start;
    b->zv_byte = b->zv_char = end;
    invalidate_column_cache();
    return true;
}

void narrow_buffer(buffer* b, int start, int end)
{
    set_accessible_region(b, start, end);
    move_buffer_point(b, std::clamp(b->point_char, start, end));
    mark_changed_everywhere(change_kind::clip);
}

void widen_buffer(buffer* b, bool quiet)
{
    if (set_accessible_region(b, 1, b->text->end_char) && !quiet)
        mark_changed_everywhere(change_kind::clip);
}

// (narrow-to-region START END &optional BUFFER)
// Make only the text between START and END accessible.
// Motion and editing stay within this text.
static Lisp_Object narrow_to_region(Lisp_Object start, Lisp_Object end, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    int from, to;
    buffer_range_from_args(b, start, end, &from, &to, position_whole_text);
    narrow_buffer(b, from, to);
    zquill_region_stays = false;
    return nil;
}

// (widen &optional BUFFER)
// Make the whole text accessible.
static Lisp_Object widen(Lisp_Object buffer)
{
    widen_buffer(buffer_from_arg(buffer, true));
    zquill_region_stays = false;
    return nil;
}

// STATE is (BUFFER HEAD . TAIL): HEAD characters are before the accessible region, and TAIL after it. So the
// region includes text that was inserted into it.
static Lisp_Object restore_restriction(Lisp_Object state)
{
    Lisp_Object distances = cdr_of(state);
    buffer* b = as<buffer>(car_of(state));
    int head = unbox_int(car_of(distances)), tail = unbox_int(cdr_of(distances));
    release_cons(distances);
    release_cons(state);
    if (!b->live())
        return nil;
    int end = b->text->end_char;
    if (head + tail > end - 1)
        head = tail = 0;
    if (set_accessible_region(b, head + 1, end - tail))
        mark_changed_everywhere(change_kind::clip);
    move_buffer_point(b, std::clamp(b->point_char, b->begv_char, b->zv_char));
    return nil;
}

void push_saved_restriction()
{
    const buffer* b = current_buffer_record;
    Lisp_Object distances =
        transient_cons(box_int(b->begv_char - 1), box_int(b->text->end_char - b->zv_char));
    push_unwind_handler(restore_restriction, transient_cons(to_lisp(b), distances));
}

// (save-restriction &rest BODY)
// Evaluate the forms of BODY, then restore the narrowing of the current buffer.
// Return the value of the last form.
static Lisp_Object save_restriction(Lisp_Object body)
{
    int depth = binding_depth();
    push_saved_restriction();
    return unwind_to_depth(depth, progn(body));
}

constinit primitive excursion_primitives[] = {
    {"save-excursion", save_excursion, special_form(0)},
    {"save-restriction", save_restriction, special_form(0)},
    {"narrow-to-region", narrow_to_region, required(2), interactive("r")},
    {"widen", widen, required(0), interactive("")},
};

void define_excursion_primitives()
{
    define_primitives(excursion_primitives);
}
