// The text of a buffer, stored with a gap.
//
// Any range of text is at most two contiguous runs of bytes, so that scans need no test for the gap at each byte.
// Runs and addresses are valid only until buffer text is changed or allocated. Any quit check may run
// Lisp code that does this.
#pragma once

#include "core/object.hpp"
#include "text/buffer.hpp"

#include <cstddef>
#include <span>

using text_run = std::span<const unsigned char>;

// A range of text. The second run is empty unless the gap divides the range.
struct text_runs {
    text_run first, second;
};

inline unsigned char* text_address(const buffer_text_store* text, int position)
{
    return text->data + position - 1 + (position < text->gap_start ? 0 : text->gap_size);
}
inline int text_byte(const buffer* b, int position)
{
    return *text_address(b->text, position);
}

inline text_runs runs_between(const buffer* b, int from, int to)
{
    const buffer_text_store* text = b->text;
    auto run = [text](int start, int end) {
        return text_run(text_address(text, start), size_t(end - start));
    };
    if (to <= text->gap_start || from >= text->gap_start)
        return {run(from, to), {}};
    return {run(from, text->gap_start), run(text->gap_start, to)};
}

// Markers and extents store memory indices. Unlike positions, these also count the bytes of the gap.
inline int position_to_memory_index(const buffer_text_store* text, int position)
{
    return position <= text->gap_start ? position : position + text->gap_size;
}
inline int memory_index_to_position(const buffer_text_store* text, int index)
{
    return index <= text->gap_start ? index : index - text->gap_size;
}
// The same for OBJECT, a buffer or a string. A string has no gap.
inline int position_to_memory_index(Lisp_Object object, int position)
{
    return is_string(object) ? position
                             : position_to_memory_index(as<buffer>(object)->text, position);
}
inline int memory_index_to_position(Lisp_Object object, int index)
{
    return is_string(object) ? index : memory_index_to_position(as<buffer>(object)->text, index);
}
// The new value of INDEX after the text between the memory indices FROM and TO has moved by AMOUNT.
int adjust_memory_index(int index, int from, int to, int amount);

void set_up_buffer_text(buffer* b);
void release_buffer_text(buffer* b);
void move_gap(buffer* b, int position);
void grow_gap(buffer* b, int needed);
void move_buffer_point(buffer* b, int position);
void copy_text(const buffer* b, int from, int to, void* destination);
Lisp_Object text_to_string(const buffer* b, int start, int length);
// With text properties; copying them may run Lisp.
Lisp_Object buffer_range_to_string(buffer* b, int start, int length);
