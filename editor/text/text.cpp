// The gap in a buffer's text, point, and copying text (text.hpp).

#include "text/text.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/text_memory.hpp"
#include "text/changes.hpp"
#include "text/extent_changes.hpp"
#include "text/marker.hpp"
#include "text/string_extents.hpp"

#include <algorithm>
#include <atomic>
#include <csignal>

void set_up_buffer_text(buffer* b)
{
    constexpr int first_gap = 20;
    buffer_text_store& text = b->own_text;
    text = {};
    if (!relocatable_alloc(&text.data, first_gap))
        signal_memory_exhausted();
    text.gap_size = first_gap;
    text.gap_start = text.end_byte = text.end_char = text.modify_count = text.save_count = 1;
    text.changes =
        static_cast<buffer_text_changes*>(checked_malloc_zeroed(sizeof(buffer_text_changes)));
    b->text = &text;
    b->point_byte = b->point_char = b->begv_byte = b->begv_char = b->zv_byte = b->zv_char = 1;
    b->extent_change_count = 1;
}

void release_buffer_text(buffer* b)
{
    relocatable_free(&b->text->data);
    checked_free(b->text->changes);
    b->text->changes = nullptr;
}

// ---- The gap

int adjust_memory_index(int index, int from, int to, int amount)
{
    if (amount > 0 && to < index && index < to + amount)
        index = to + amount;
    else if (amount <= 0 && from + amount < index && index <= from)
        index = from + amount;
    return from < index && index <= to ? index + amount : index;
}

static void shift_memory_indices(buffer* b, int from, int to, int amount)
{
    for (marker* m = b->marker_chain; m; m = m->next)
        m->memory_index = adjust_memory_index(m->memory_index, from, to, amount);
    shift_extent_indices(to_lisp(b), from, to, amount);
}

// Copies at most the size of the gap at a time. The copied text also stays in its old place until gap_start
// is updated, so a signal handler that saves the text finds all of it.
static void move_gap_by_steps(buffer_text_store* text, int position)
{
    int size = text->gap_size;
    if (size == 0)
        text->gap_start = position;
    for (int at = text->gap_start; at != position;) {
        int step = std::clamp(position - at, -size, size);
        unsigned char* gap = text->data + at - 1;
        if (step < 0)
            std::memcpy(gap + size + step, gap + step, size_t(-step));
        else
            std::memcpy(gap, gap + size, size_t(step));
        at += step;
        std::atomic_signal_fence(std::memory_order_seq_cst);
        text->gap_start = at;
        std::atomic_signal_fence(std::memory_order_seq_cst);
    }
}

// If the user quits during a long move, the gap stays halfway. Markers and extents are adjusted to its new place
// before the quit is signalled.
void move_gap(buffer* b, int position)
{
    constexpr int longest_part = 300000;
    buffer_text_store* text = b->text;
    int start = text->gap_start, size = text->gap_size;
    while (text->gap_start != position && !quit_is_due()) {
        int part = std::clamp(position - text->gap_start, -longest_part, longest_part);
        move_gap_by_steps(text, text->gap_start + part);
    }
    int at = text->gap_start;
    if (at < start)
        shift_memory_indices(b, at, start, size);
    else if (at > start)
        shift_memory_indices(b, start + size, at + size, -size);
    quit_check();
}

// Returns false if there is no memory. Signals are blocked, because the handler of a fatal signal saves the
// text.
static bool widen_gap(buffer_text_store* text, int growth)
{
    sigset_t all, before;
    sigfillset(&all);
    sigprocmask(SIG_SETMASK, &all, &before);
    int old_size = text->gap_size;
    bool resized = relocatable_resize(&text->data, size_t(text->end_byte - 1 + old_size + growth));
    if (resized) {
        unsigned char* tail = text->data + text->gap_start - 1 + old_size;
        std::memmove(tail + growth, tail, size_t(text->end_byte - text->gap_start));
        text->gap_size = old_size + growth;
    }
    sigprocmask(SIG_SETMASK, &before, nullptr);
    return resized;
}

// The gap grows by an additional eighth of the text, so that successive insertions seldom need to grow it.
void grow_gap(buffer* b, int needed)
{
    const buffer_text_store* text = b->text;
    int length = text->end_byte - 1, old_size = text->gap_size;
    int64_t missing = int64_t(needed) - old_size, left = most_positive_integer - length - old_size;
    if (missing > left)
        signal_error_formatted("Buffer exceeds maximum size");
    int growth = int(std::min(missing + 2000 + length / 8, left));
    if (!widen_gap(b->text, growth))
        signal_memory_exhausted();
    shift_memory_indices(b, text->gap_start + old_size, text->end_byte + old_size, growth);
}

// ---- Point

void move_buffer_point(buffer* b, int position)
{
    lisp_assert(b->begv_byte <= position && position <= b->zv_byte);
    if (position == b->point_byte)
        return;
    b->point_byte = b->point_char = position;
    mark_changed_everywhere(change_kind::point);
    as<marker>(b->point_marker)->memory_index = position_to_memory_index(b->text, position);
}

// ---- Copies

void copy_text(const buffer* b, int from, int to, void* destination)
{
    auto [first, second] = runs_between(b, from, to);
    auto* bytes = static_cast<unsigned char*>(destination);
    std::copy(second.begin(), second.end(), std::copy(first.begin(), first.end(), bytes));
}

Lisp_Object text_to_string(const buffer* b, int start, int length)
{
    Lisp_Object result = new_string_uninitialized(length);
    copy_text(b, start, start + length, as_string(result).data);
    return result;
}

Lisp_Object buffer_range_to_string(buffer* b, int start, int length)
{
    // Copy the text first: extents' functions may change the buffer.
    Lisp_Object result = text_to_string(b, start, length);
    gc_protect guard(result);
    add_buffer_extents_to_string(result, b, start, length);
    return result;
}
