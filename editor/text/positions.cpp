#include "text/positions.hpp"

#include "core/errors.hpp"
#include "text/buffer.hpp"
#include "text/marker.hpp"

#include <algorithm>

struct position_bounds {
    Lisp_Object object; // for the error message
    int low, high;
    int flags;
};

static position_bounds bounds_of(buffer* b, int flags)
{
    if (flags & position_whole_text)
        return {to_lisp(b), 1, b->text->end_char, flags};
    return {to_lisp(b), b->begv_char, b->zv_char, flags};
}

static int checked_position(const position_bounds& bounds, int position, Lisp_Object argument)
{
    if (bounds.low <= position && position <= bounds.high)
        return position;
    if (bounds.flags & position_clamp)
        return std::clamp(position, bounds.low, bounds.high);
    if (bounds.flags & position_outside_is_minus_1)
        return -1;
    signal_args_out_of_range(bounds.object, argument);
}

static int buffer_position(const position_bounds& bounds, Lisp_Object argument)
{
    return checked_position(bounds, integer_or_position(argument), argument);
}

static int string_position(const position_bounds& bounds, Lisp_Object argument)
{
    check_integer(argument);
    int position = unbox_int(argument);
    if (position < 0 && bounds.flags & position_negative_from_end)
        position += bounds.high;
    return checked_position(bounds, position, argument);
}

static void decode_range(position_bounds bounds, int (*decode)(const position_bounds&, Lisp_Object),
                         Lisp_Object from, Lisp_Object to, int* start, int* end)
{
    int flags = bounds.flags;
    bool nil_is_bound = flags & position_nil_is_bound;
    bounds.flags |= position_outside_is_minus_1;
    *start = from == nil && nil_is_bound ? bounds.low : decode(bounds, from);
    *end = to == nil && nil_is_bound ? bounds.high : decode(bounds, to);
    if (*start == -1 || *end == -1) {
        if (!(flags & position_outside_is_minus_1))
            signal_args_out_of_range_3(bounds.object, from, to);
    } else if (*start > *end) {
        if (flags & position_no_swap)
            signal_error_with_two_objects("start greater than end", from, to);
        std::swap(*start, *end);
    }
}

int buffer_pos_from_arg(buffer* b, Lisp_Object position, int flags)
{
    return buffer_position(bounds_of(b, flags), position);
}

void buffer_range_from_args(buffer* b, Lisp_Object from, Lisp_Object to, int* start, int* end,
                            int flags)
{
    decode_range(bounds_of(b, flags), buffer_position, from, to, start, end);
}

int string_pos_from_arg(Lisp_Object string, Lisp_Object position, int flags)
{
    return string_position({string, 0, as_string(string).size, flags}, position);
}

void string_range_from_args(Lisp_Object string, Lisp_Object from, Lisp_Object to, int* start,
                            int* end, int flags)
{
    decode_range({string, 0, as_string(string).size, flags}, string_position, from, to, start, end);
}

// ---- Buffers and strings

int text_pos_from_arg(Lisp_Object object, Lisp_Object position, int flags)
{
    return is_string(object) ? string_pos_from_arg(object, position, flags)
                             : buffer_pos_from_arg(as<buffer>(object), position, flags);
}

void text_range_from_args(Lisp_Object object, Lisp_Object from, Lisp_Object to, int* start,
                          int* end, int flags)
{
    if (is_string(object))
        string_range_from_args(object, from, to, start, end, flags);
    else
        buffer_range_from_args(as<buffer>(object), from, to, start, end, flags);
}

int text_start(Lisp_Object object)
{
    return is_string(object) ? 0 : as<buffer>(object)->begv_char;
}
int text_end(Lisp_Object object)
{
    return is_string(object) ? as_string(object).size : as<buffer>(object)->zv_char;
}
int text_absolute_end(Lisp_Object object)
{
    return is_string(object) ? as_string(object).size : as<buffer>(object)->text->end_char;
}
