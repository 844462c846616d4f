#include "text/undo.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/changes.hpp"
#include "text/excursions.hpp"
#include "text/extent.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <cstdlib>

int undo_in_progress;

static Lisp_Object last_undo_buffer;             // the buffer in which the last change was recorded
static Lisp_Object undo_buffer, pending_records; // where the next undo command continues
static change_author author;

static constinit struct {
    symbol_global inhibit_read_only{"inhibit-read-only"}, detach_extent{"detach-extent"},
        set_extent_endpoints{"set-extent-endpoints"};
} symbols;

// ---- Recording

// A record (t HIGH . LOW) contains the time of the visited file. This value of HIGH, which no time has, tells undo to
// leave the buffer modified.
constexpr int stays_modified = 1 << 16;

static bool is_at_boundary(const buffer* b)
{
    return b->undo_list == nil || (is_cons(b->undo_list) && car_of(b->undo_list) == nil);
}

static void push_record(buffer* b, Lisp_Object record)
{
    b->undo_list = cons(record, b->undo_list);
}

static Lisp_Object restore_change_author(Lisp_Object saved)
{
    author = change_author(unbox_int(saved));
    return nil;
}

void bind_change_author(change_author next)
{
    push_unwind_handler(restore_change_author, box_int(int(author)));
    // While a command waits for a program, AUTHOR is awaited_program. The code that handles the program's output then
    // calls this function with `program'. Keep awaited_program, because the changes belong to the command.
    if (next == change_author::command || author == change_author::command)
        author = next;
}

static void push_boundary(buffer* b)
{
    if (!is_at_boundary(b))
        push_record(b, nil);
}

// Returns false if B records nothing.
static bool begin_record(buffer* b)
{
    if (b->undo_list == t)
        return false;
    if (last_undo_buffer != to_lisp(b)) {
        push_boundary(b);
        last_undo_buffer = to_lisp(b);
    }
    if (!is_modified(b))
        push_record(b, cons(t, cons(box_int(int(b->visited.lisp_date() >> 16)),
                                    box_int(int(b->visited.lisp_date() & 0xffff)))));
    return true;
}

Lisp_Object copy_text_for_undo(buffer* b, int* start, int* end)
{
    if (b->undo_list == t)
        return nil;
    int changes = b->text->modify_count;
    Lisp_Object text = buffer_range_to_string(b, *start, *end - *start);
    if (!b->live()) {
        *end = *start;
        return nil;
    }
    if (b->text->modify_count == changes && b->begv_char <= *start && *end <= b->zv_char)
        return text;
    *start = std::clamp(*start, b->begv_char, b->zv_char);
    *end = std::clamp(*end, *start, b->zv_char);
    return text_to_string(b, *start, *end - *start);
}

// ---- Changes by programs

namespace {
// Undo does not revert changes by programs, so they get no records. But they move text: adjust_records() corrects
// the positions in the existing records, as if the program's change had come before the recorded ones.
struct change_by_program {
    // The range of the removed text. adjust_records() goes from the newest record to the oldest. After each record, it
    // converts START and END to positions in the text as it was before the recorded change.
    int start, end;
    int inserted = 0; // the length of the text inserted at START

    // Returns the new position of PLACE. Text inserted exactly there moves it only if INSERTED_BEFORE is true.
    int moved(int place, bool inserted_before = true) const
    {
        if (place < start || (place == start && !inserted_before))
            return place;
        return place < end ? start : place + inserted - (end - start);
    }
    void move_range(Lisp_Object& from, Lisp_Object& to) const
    {
        int new_from = moved(unbox_int(from));
        to = box_int(std::max(new_from, moved(unbox_int(to), false)));
        from = box_int(new_from);
    }
};
} // namespace

static void adjust_records(Lisp_Object records, change_by_program change)
{
    for (Lisp_Object cell = records; is_cons(cell); cell = cdr_of(cell)) {
        if (is_integer(car_of(cell)))
            car_of(cell) = box_int(change.moved(unbox_int(car_of(cell))));
        if (!is_cons(car_of(cell)))
            continue;
        Lisp_Object &first = car_of(car_of(cell)), &rest = cdr_of(car_of(cell));
        if (is_integer(first) && is_integer(rest)) {
            int from = unbox_int(first), to = unbox_int(rest);
            change.move_range(first, rest);
            if (change.inserted > 0 && from < change.start && change.start < to) {
                // The program inserted text in the middle of the user's text, so each half gets its own record.
                // The record of the second half comes first: undoing it does not move the first half.
                first = box_int(change.start + change.inserted);
                cell = cdr_of(cell) =
                    cons(cons(box_int(from), box_int(change.start)), cdr_of(cell));
            }
            for (int* place : {&change.start, &change.end})
                *place -= std::clamp(*place - from, 0, to - from);
        } else if (is_string(first) && is_integer(rest)) {
            int place = std::abs(unbox_int(rest)), size = as_string(first).size;
            rest = box_int(unbox_int(rest) < 0 ? -change.moved(place) : change.moved(place));
            if (change.start < place && place < change.end) {
                // For example, the text was `abc'. The user deleted b, and then the program removed a and c. The older
                // records refer to `abc'. There, a and c are two ranges, but CHANGE can describe only one. So drop the
                // older records.
                cdr_of(cell) = nil;
            } else if (place < change.start || (place == change.start && place < change.end)) {
                change.start += size;
                change.end += size;
            }
        } else if (first == t && is_cons(rest)) {
            car_of(rest) = box_int(stays_modified); // the text differs from the file's
        } else if (is<extent>(first) && is_cons(rest) && is_cons(cdr_of(rest))) {
            change.move_range(car_of(rest), car_of(cdr_of(rest)));
        }
    }
}

// Unlike copy_tree, this never runs Lisp, which could change the text in the middle of a change.
static Lisp_Object copy_records(Lisp_Object records)
{
    Lisp_Object copy = nil;
    for (Lisp_Object* end = &copy; is_cons(records); records = cdr_of(records)) {
        *end = cons(car_of(records), nil);
        for (Lisp_Object* part = &car_of(*end); is_cons(*part); part = &cdr_of(*part))
            *part = cons(car_of(*part), cdr_of(*part));
        end = &cdr_of(*end);
    }
    return copy;
}

static void note_change_by_program(buffer* b, const change_by_program& change)
{
    if (undo_buffer == to_lisp(b)) {
        // Without a copy, records that are also in undo_list would be adjusted twice.
        pending_records = copy_records(pending_records);
        adjust_records(pending_records, change);
    }
    adjust_records(b->undo_list, change);
}

// ---- Changes by the user

void undo_record_insertion(buffer* b, int start, int length)
{
    if (author == change_author::program)
        return note_change_by_program(b, {start, start, length});
    if (!begin_record(b))
        return;
    Lisp_Object newest = is_cons(b->undo_list) ? car_of(b->undo_list) : nil;
    if (is_cons(newest) && is_integer(car_of(newest)) && cdr_of(newest) == box_int(start))
        cdr_of(newest) = box_int(start + length);
    else
        push_record(b, cons(box_int(start), box_int(start + length)));
}

// If an equal text was deleted just before, returns that one instead of TEXT. This saves memory when a command
// replaces the same word in many places.
static Lisp_Object shared_text(const buffer* b, Lisp_Object text)
{
    constexpr int deletion_and_insertion = 2;
    Lisp_Object tail = b->undo_list;
    for (int i = 0; i < deletion_and_insertion && is_cons(tail); ++i, tail = cdr_of(tail)) {
        Lisp_Object entry = car_of(tail);
        if (is_cons(entry) && is_string(car_of(entry)) && as_string(text).plist == nil &&
            as_string(car_of(entry)).plist == nil && string_equal(car_of(entry), text) != nil)
            return car_of(entry);
    }
    return text;
}

void undo_record_deletion(buffer* b, int start, Lisp_Object text)
{
    if (text == nil)
        return;
    if (author == change_author::program)
        return note_change_by_program(b, {start, start + int(as_string(text).size)});
    if (!begin_record(b))
        return;
    bool starts_command = is_at_boundary(b);
    int position = b->point_char == start + as_string(text).size ? -start : start;
    if (starts_command && to_lisp(b) == command_start_buffer && command_start_point != position)
        push_record(b, box_int(command_start_point));
    push_record(b, cons(shared_text(b, text), box_int(position)));
}

void undo_record_replacement(buffer* b, int start, Lisp_Object text)
{
    if (text == nil)
        return;
    if (author == change_author::program)
        return undo_forget_saved_states(b);
    undo_record_deletion(b, start, text);
    // Don't call undo_record_insertion() here: it could record a saved state between the deletion and the insertion,
    // and undo may stop there.
    push_record(b, cons(box_int(start), box_int(start + as_string(text).size)));
}

void undo_forget_saved_states(buffer* b)
{
    for (Lisp_Object tail = b->undo_list; is_cons(tail); tail = cdr_of(tail)) {
        Lisp_Object entry = car_of(tail);
        if (is_cons(entry) && car_of(entry) == t && is_cons(cdr_of(entry)))
            car_of(cdr_of(entry)) = box_int(stays_modified);
    }
}

void undo_record_extent(const extent* e, bool attached)
{
    buffer* b = as<buffer>(e->object);
    if (author == change_author::program || !begin_record(b))
        return;
    auto position = [&](int index) { return box_int(memory_index_to_position(b->text, index)); };
    push_record(b, attached ? to_lisp(e)
                            : list_of_three(to_lisp(e), position(e->start), position(e->end)));
}

// ---- Trimming

// The collector trims lists while it marks, so the mark bit of elements may be set.
static Lisp_Object element_of(Lisp_Object cell)
{
    return {car_of(cell).word & ~mark_bit};
}

static int64_t size_of_element(Lisp_Object element)
{
    if (!is_cons(element))
        return sizeof(lisp_cons);
    Lisp_Object text = element_of(element);
    return int64_t(2 * sizeof(lisp_cons)) + (is_string(text) ? as_string(text).size + 11 : 0);
}

Lisp_Object trim_undo_list(Lisp_Object list, int minimum, int maximum)
{
    if ((minimum <= 0 && maximum <= 0) || !is_cons(list))
        return list;
    int64_t size = 0;
    Lisp_Object last = nil, keep_up_to = nil; // the previous cell, and the last cell to keep
    Lisp_Object slow = list;                  // at half the speed, to detect a circular list
    int passed = 0;
    for (Lisp_Object cell = list; is_cons(cell); last = cell, cell = cdr_of(cell)) {
        if (cell == slow && passed > 0)
            return list;
        if (passed++ % 2 != 0)
            slow = cdr_of(slow);
        bool is_boundary = element_of(cell) == nil && cell != list;
        if (is_boundary) {
            // The newest group is kept, whatever its size.
            bool too_much = maximum > 0 && size > maximum && keep_up_to != nil;
            if (!too_much)
                keep_up_to = last;
            if (too_much || (minimum > 0 && size > minimum)) {
                cdr_of(keep_up_to) = nil;
                return list;
            }
        }
        size += size_of_element(element_of(cell));
    }
    return list;
}

// ---- Undoing

static void check_visible(const buffer* b, int start, int end)
{
    if (start < b->begv_char || end > b->zv_char)
        signal_error_formatted("Changes to be undone are outside visible portion of buffer");
}

static void delete_inserted_text(buffer* b, int start, int end)
{
    check_visible(b, start, end);
    goto_char(box_int(start), nil);
    delete_text_range(b, start, end, 0);
}

static void insert_deleted_text(buffer* b, Lisp_Object text, int position)
{
    int place = std::abs(position);
    check_visible(b, place, place);
    goto_char(box_int(place), nil);
    insert_lisp_string_at(b, -1, text, 0);
    if (position >= 0)
        goto_char(box_int(place), nil);
}

// Undo has come back to a state in which the buffer was unmodified, and its file had the date (HIGH . LOW).
// If the buffer knows no other date since then, marks it as unmodified and returns true.
static bool restore_unmodified_state(buffer* b, Lisp_Object high, Lisp_Object low)
{
    check_integer(high);
    check_integer(low);
    if (high == box_int(stays_modified) ||
        b->visited.lisp_date() != (uint32_t(unbox_int(high)) << 16) + uint32_t(unbox_int(low)))
        return false;
    unlock_buffer_if_modified(b);
    set_buffer_modified_p(nil, nil);
    return true;
}

static bool undo_entry(Lisp_Object entry)
{
    buffer* b = current_buffer_record;
    if (is_integer(entry)) {
        goto_char(entry, nil);
        return true;
    }
    if (is<extent>(entry)) {
        if (!extent_destroyed_p(as<extent>(entry)))
            call_lisp_1(symbols.detach_extent, entry);
        return true;
    }
    if (is_cons(entry)) {
        Lisp_Object first = car_of(entry), rest = cdr_of(entry);
        if (first == t && is_cons(rest))
            return restore_unmodified_state(b, car_of(rest), cdr_of(rest));
        if (is_integer(first) && is_integer(rest)) {
            delete_inserted_text(b, unbox_int(first), unbox_int(rest));
            return true;
        }
        if (is_string(first) && is_integer(rest)) {
            insert_deleted_text(b, first, unbox_int(rest));
            return true;
        }
        if (is<extent>(first) && is_cons(rest) && is_integer(car_of(rest)) &&
            is_cons(cdr_of(rest)) && is_integer(car_of(cdr_of(rest)))) {
            if (!extent_destroyed_p(as<extent>(first)))
                call_lisp(symbols.set_extent_endpoints, first, car_of(rest), car_of(cdr_of(rest)),
                          to_lisp(b));
            return true;
        }
    }
    signal_error_with_object_continuable("Something rotten in the state of undo:", entry);
    return true;
}

static Lisp_Object restore_undo_in_progress(Lisp_Object saved)
{
    undo_in_progress = unbox_int(saved);
    return nil;
}

// (undo-boundary)
// Mark the end of a command's changes in `buffer-undo-list'.
Lisp_Object undo_boundary()
{
    if (current_buffer_record->undo_list != t)
        push_boundary(current_buffer_record);
    return nil;
}

static bool memory_is_short()
{
    constexpr size_t little = 2 << 20, enough = 16 << 20;
    if (arena_room_before_reserve() >= little)
        return false;
    collect_garbage();
    return arena_room_before_reserve() < enough;
}

static Lisp_Object forget_what_was_undone(Lisp_Object buffer_and_list)
{
    as<buffer>(car_of(buffer_and_list))->undo_list = cdr_of(buffer_and_list);
    return nil;
}

// (primitive-undo N LIST)
// Undo the changes of N commands in the current buffer; LIST starts with their records.
// Return the rest of LIST. The undoing is recorded like any other change. If
// there is too little memory for that, `buffer-undo-list' becomes the rest of LIST.
static Lisp_Object primitive_undo(Lisp_Object n, Lisp_Object list)
{
    check_integer(n);
    int depth = binding_depth();
    buffer* b = current_buffer_record;
    Lisp_Object kept = cons(current_buffer(), list);
    gc_protect guard(list, kept);
    push_unwind_handler(restore_undo_in_progress, box_int(undo_in_progress));
    undo_in_progress = 1;
    // Undo ignores read-only extents, but not a read-only buffer.
    if (b->read_only == nil)
        bind_dynamically(symbols.inhibit_read_only, t);
    for (int left = unbox_int(n); left > 0; --left) {
        for (bool same_group = true; same_group && list != nil;) {
            quit_check();
            if (b->undo_list != t && memory_is_short()) {
                push_unwind_handler(forget_what_was_undone, kept);
                b->undo_list = t;
            }
            Lisp_Object entry = car(list);
            gc_protect entry_guard(entry);
            list = cdr(list);
            same_group = entry != nil && undo_entry(entry);
            cdr_of(kept) = list;
        }
    }
    return unwind_to_depth(depth, list);
}

constinit forwarded_variable undo_variables[] = {
    // The buffer of the last undo command.
    {"undo-buffer", undo_buffer},
    // The records not yet undone. An undo command directly after another one continues with them.
    {"pending-undo-list", pending_records},
};

constinit primitive undo_primitives[] = {
    {"undo-boundary", undo_boundary},
    {"primitive-undo", primitive_undo},
};

void register_symbols_undo()
{
    define_symbol_globals(symbols);
    define_primitives(undo_primitives);
}

void register_variables_undo()
{
    last_undo_buffer = undo_buffer = pending_records = nil;
    register_static_root(&last_undo_buffer);
    define_forwarded_variables(undo_variables);
    undo_in_progress = 0;
    author = change_author::command;
}
