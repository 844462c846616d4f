// The operations that change buffer text (changes.hpp). Each one performs all steps of a change, in the order
// on which the rest of the program relies.

#include "text/changes.hpp"

#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "text/extent_changes.hpp"
#include "text/marker.hpp"
#include "text/string_extents.hpp"
#include "text/text.hpp"
#include "text/undo.hpp"

#include <algorithm>
#include <cstring>

// Updating the markers after a change can separate the point marker from point. This puts it back.
static void settle_point_marker(buffer* b)
{
    as<marker>(b->point_marker)->memory_index = position_to_memory_index(b->text, b->point_byte);
}

static void set_point(buffer* b, int position)
{
    b->point_byte = b->point_char = position;
}

static void move_ends(buffer* b, int amount)
{
    b->zv_byte += amount;
    b->zv_char += amount;
    b->text->end_byte += amount;
    b->text->end_char += amount;
}

// ---- Insertion

struct text_source {
    const unsigned char* bytes; // null: use the string
    Lisp_Object string;
    int offset, length;

    // Garbage collections move the text of strings, so its address is determined for each use.
    const unsigned char* text() const
    {
        return (bytes ? bytes : reinterpret_cast<unsigned char*>(as_string(string).data)) + offset;
    }
};

static text_source checked_source(const unsigned char* bytes, Lisp_Object string, int offset,
                                  int length)
{
    lisp_assert(bytes ? string == nil : is_string(string));
    int size = !bytes       ? as_string(string).size
               : length < 0 ? int(std::strlen(reinterpret_cast<const char*>(bytes)))
                            : offset + length;
    if (length < 0)
        length = size - offset;
    lisp_assert(offset >= 0 && length >= 0 && offset + length <= size);
    return {bytes, string, offset, length};
}

// Moves the gap to POSITION. C-g can stop move_gap early and enter the debugger. If the user continues from
// there, the loop calls move_gap again.
static bool place_gap_for_insertion(buffer* b, int* position, int length)
{
    for (;;) {
        if (!b->live())
            return false;
        *position = std::clamp(*position, b->begv_char, b->zv_char);
        if (b->text->gap_start == *position)
            break;
        move_gap(b, *position);
    }
    if (b->text->gap_size < length)
        grow_gap(b, length);
    return true;
}

static void advance_markers(buffer* b, int position, int length, bool all)
{
    if (!all && b->advancing_markers == 0)
        return;
    for (marker* m = b->marker_chain; m; m = m->next)
        if (m->memory_index == position && (all || m->insertion_type))
            m->memory_index += length;
}

int insert_text_at(buffer* b, int position, const unsigned char* bytes, Lisp_Object string,
                   int offset, int requested_length, int flags)
{
    if (!b->live())
        return 0;
    text_source source = checked_source(bytes, string, offset, requested_length);
    int length = source.length;
    bool at_point = position == -1;
    bool before_markers = flags & insert_before_markers_flag;
    if (at_point)
        position = b->point_char;
    if (length == 0) {
        check_buffer_modifiable(b, position, position);
        return 0;
    }
    if (int64_t(b->text->end_char) + length > most_positive_integer)
        signal_error_formatted("maximum buffer size exceeded");
    Lisp_Object buffer = to_lisp(b);
    gc_protect guard(buffer, string);

    int end = position;
    if (!announce_change(b, &position, &end, !(flags & insert_no_lock)) ||
        !place_gap_for_insertion(b, &position, length))
        return 0;
    undo_record_insertion(b, position, length);
    ++b->text->modify_count;
    mark_changed_everywhere(change_kind::buffers);

    std::memcpy(b->text->data + position - 1, source.text(), size_t(length));
    b->text->gap_size -= length;
    b->text->gap_start += length;
    move_ends(b, length);

    stretch_extents_for_insertion(buffer, position, length);
    advance_markers(b, position, length, before_markers);
    if (b->point_byte > position || (b->point_byte == position && before_markers))
        set_point(b, b->point_byte + length);
    settle_point_marker(b);
    if (at_point)
        move_buffer_point(b, position + length);

    if (string != nil)
        add_string_extents_to_buffer(string, b, position, length, offset);
    if (b->live())
        run_after_change_hooks(b, position, position, position + length);
    return length;
}

int insert_bytes_at(buffer* b, int position, const unsigned char* bytes, int length, int flags)
{
    return insert_text_at(b, position, bytes, nil, 0, length, flags);
}

int insert_lisp_string_at(buffer* b, int position, Lisp_Object string, int flags)
{
    lisp_assert(is_string(string));
    return insert_text_at(b, position, nullptr, string, 0, -1, flags);
}

int insert_cstring_at(buffer* b, int position, const char* text, int flags)
{
    return insert_bytes_at(b, position, reinterpret_cast<const unsigned char*>(text), -1, flags);
}

int insert_byte_char_at(buffer* b, int position, int character, int flags)
{
    auto byte = static_cast<unsigned char>(character);
    return insert_bytes_at(b, position, &byte, 1, flags);
}

int insert_buffer_substring_at(buffer* b, int position, buffer* source, int start, int length,
                               int flags)
{
    return insert_lisp_string_at(b, position, buffer_range_to_string(source, start, length), flags);
}

// ---- Deletion

// Returns false if nothing of the range is accessible now.
static bool clamp_range(const buffer* b, int* from, int* to)
{
    *from = std::max(*from, b->begv_char);
    *to = std::min(*to, b->zv_char);
    return *from < *to;
}

// Moves the gap next to or into the range.
static bool place_gap_for_deletion(buffer* b, int* from, int* to)
{
    while (b->live() && clamp_range(b, from, to)) {
        if (b->text->gap_start > *to)
            move_gap(b, *to);
        else if (b->text->gap_start < *from)
            move_gap(b, *from);
        else
            return true;
    }
    return false;
}

static void collapse_markers(buffer* b, int from, int end_index)
{
    for (marker* m = b->marker_chain; m; m = m->next)
        if (from < m->memory_index && m->memory_index <= end_index)
            m->memory_index = from;
}

void delete_text_range(buffer* b, int from, int to, int flags)
{
    if (!b->live() || !clamp_range(b, &from, &to))
        return;
    Lisp_Object buffer = to_lisp(b), removed = nil;
    gc_protect guard(buffer, removed);
    if (!announce_change(b, &from, &to, !(flags & insert_no_lock)) ||
        !place_gap_for_deletion(b, &from, &to))
        return;
    // This can call the `copy-function' of an extent, which may edit the buffer.
    removed = copy_text_for_undo(b, &from, &to);
    if (!place_gap_for_deletion(b, &from, &to))
        return;
    int count = to - from;
    undo_record_deletion(b, from, removed);
    ++b->text->modify_count;
    mark_changed_everywhere(change_kind::buffers);

    if (from < b->point_byte)
        set_point(b, to <= b->point_byte ? b->point_byte - count : from);
    prepare_extents_for_deletion(buffer, from, to);
    collapse_markers(b, from, to + b->text->gap_size);
    settle_extents_after_deletion(buffer, from, to, b->text->gap_size);

    b->text->gap_size += count;
    b->text->gap_start = from;
    move_ends(b, -count);
    settle_point_marker(b);
    run_after_change_hooks(b, from, to, from);
}

// ---- Replacement

bool begin_replacement(buffer* b, int* start, int* end, bool real)
{
    if (!b->live())
        return false;
    Lisp_Object buffer = to_lisp(b), removed = nil;
    gc_protect guard(buffer, removed);
    if (!announce_change(b, start, end, real) || !clamp_range(b, start, end))
        return false;
    if (real) {
        removed = copy_text_for_undo(b, start, end);
        if (!b->live() || *start == *end)
            return false;
        undo_record_replacement(b, *start, removed);
        ++b->text->modify_count;
    }
    mark_changed_everywhere(change_kind::buffers);
    return true;
}

void replace_char_at(buffer* b, int position, int character, bool real)
{
    int end = position + 1;
    if (!begin_replacement(b, &position, &end, real))
        return;
    *text_address(b->text, position) = static_cast<unsigned char>(character);
    run_after_change_hooks(b, position, end, end);
}
