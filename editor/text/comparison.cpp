// Lisp functions that compare characters and texts, and the function `format'.

#include "core/errors.hpp"
#include "lisp/format.hpp"
#include "text/buffer.hpp"
#include "text/case_tables.hpp"
#include "text/characters.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>

// The number of equal characters at the start of two texts.
static int common_length(const buffer* first, int first_from, const buffer* second, int second_from,
                         int length, const unsigned char* canonical)
{
    auto equal = [canonical](unsigned char a, unsigned char b) {
        return canonical ? canonical[a] == canonical[b] : a == b;
    };
    int done = 0;
    while (done < length) {
        text_run a = runs_between(first, first_from + done, first_from + length).first,
                 b = runs_between(second, second_from + done, second_from + length).first;
        size_t size = std::min(a.size(), b.size());
        auto end = a.begin() + ptrdiff_t(size);
        auto mismatch = std::mismatch(a.begin(), end, b.begin(), equal).first;
        done += int(mismatch - a.begin());
        if (mismatch != end)
            break;
    }
    return done;
}

// (compare-buffer-substrings BUFFER1 START1 END1 BUFFER2 START2 END2)
// Compare two parts of buffers.
// If a buffer is nil, use the current one. If a start or end is nil, use the
// start or end of its buffer's accessible region.
// Return 0 if they are equal. Otherwise return the number of the first character
// that differs, counting from 1, as a negative number if the first part is less.
// Ignore case if `case-fold-search' is non-nil in the current buffer.
static Lisp_Object compare_buffer_substrings(Lisp_Object buffer_1, Lisp_Object start_1,
                                             Lisp_Object end_1, Lisp_Object buffer_2,
                                             Lisp_Object start_2, Lisp_Object end_2)
{
    buffer *first = buffer_from_arg(buffer_1, true), *second = buffer_from_arg(buffer_2, true);
    int from_1, to_1, from_2, to_2;
    buffer_range_from_args(first, start_1, end_1, &from_1, &to_1, position_nil_is_bound);
    buffer_range_from_args(second, start_2, end_2, &from_2, &to_2, position_nil_is_bound);
    int length_1 = to_1 - from_1, length_2 = to_2 - from_2, shorter = std::min(length_1, length_2);
    const unsigned char* canonical = current_buffer_record->case_fold_search != nil
                                         ? case_bytes(current_buffer_record->case_canonical_table)
                                         : nullptr;
    int equal = common_length(first, from_1, second, from_2, shorter, canonical);
    int order = length_1 - length_2;
    if (equal < shorter) {
        int a = text_byte(first, from_1 + equal), b = text_byte(second, from_2 + equal);
        order = canonical ? canonical[a] - canonical[b] : a - b;
    }
    return box_int(order < 0 ? -(equal + 1) : order > 0 ? equal + 1 : 0);
}

// (char-equal C1 C2 &optional BUFFER)
// Return t if the characters C1 and C2 are equal.
// Ignore case if `case-fold-search' is non-nil in BUFFER.
static Lisp_Object char_equal(Lisp_Object first, Lisp_Object second, Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    auto folded = [b](Lisp_Object character) {
        int code = unbox_int(character_argument(character));
        return b->case_fold_search != nil && 0 <= code && code <= 255
                   ? downcase_byte(b, (unsigned char)code)
                   : code;
    };
    int a = folded(first);
    return box_bool(a == folded(second));
}

// (format STRING &rest OBJECTS)
// Return STRING with its %-sequences replaced by the OBJECTS.
// %s prints an object like `princ', %S like `prin1', %c a character, %d, %i, %o,
// %u, %x and %X an integer, %e, %E, %f, %g and %G a number, %% a percent sign. A
// sequence may contain the number of its object as N$, the flags -, +, space, 0
// and #, a width and a precision.
static Lisp_Object format(int count, Lisp_Object* args)
{
    check_string(args[0]);
    return format_to_lisp_string_lisp_args(nullptr, args[0], -1, count - 1, args + 1);
}

constinit primitive comparison_primitives[] = {
    {"compare-buffer-substrings", compare_buffer_substrings},
    {"char-equal", char_equal, required(2)},
    {"format", format, required(1)},
};

void define_text_comparison_primitives()
{
    define_primitives(comparison_primitives);
}
