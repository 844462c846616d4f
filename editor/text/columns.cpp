#include "text/columns.hpp"

#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "lisp/calls.hpp"
#include "text/changes.hpp"
#include "text/insertion.hpp"
#include "text/letters.hpp"
#include "text/scan_runs.hpp"
#include "text/start_up_steps.hpp"

#include <algorithm>

static bool indent_tabs_mode;

static constinit struct {
    symbol_global invisible{"invisible"}, extent_at{"extent-at"},
        previous_single_property_change{"previous-single-property-change"};
} symbols;

// The column of point when it was last computed. A buffer's uid, unlike its address, is not reused.
static struct {
    uint32_t buffer_uid;
    int point, modify_count, column;
} cache;

void invalidate_column_cache()
{
    cache.point = -1;
}

static int remember_column(const buffer* b, int column)
{
    cache = {b->uid, b->point_char, b->text->modify_count, column};
    return column;
}

int first_printable_code(const buffer* b)
{
    if (is_integer(b->ctl_arrow))
        return unbox_int(b->ctl_arrow);
    return b->ctl_arrow == t || b->ctl_arrow == nil ? 256 : 160;
}

static int tab_width(const buffer* b)
{
    int width = is_integer(b->tab_width) ? unbox_int(b->tab_width) : 0;
    return 1 <= width && width <= 1000 ? width : 8;
}

static int column_after(unsigned char byte, int column, int width)
{
    return byte == '\t' ? (column / width + 1) * width : column + 1;
}

// If `selective-display' is t, a carriage return hides the rest of a line.
static auto line_end_test(const buffer* b)
{
    return [hides = b->selective_display == t](unsigned char byte) {
        return byte == '\n' || (hides && byte == '\r');
    };
}

static int line_start(const buffer* b, int position)
{
    return after_last_with(b, b->begv_char, position, line_end_test(b));
}

// Returns the first position from POSITION to END where a letter of several bytes may start.
// Returns END if there is none.
static int next_letter(const buffer* b, int position, int end)
{
    int limit = std::min(end + 1, b->zv_char);
    int found = first_with(b, position, limit, [](unsigned char byte) { return byte >= 128; });
    if (found > position && found < limit)
        return found - 1; // FOUND may be a combining mark, which belongs to the letter before it
    return std::min(found, end);
}

static int column_after_range(const buffer* b, int from, int to, int column, int width)
{
    auto [first, second] = runs_between(b, from, to);
    for (text_run run : {first, second})
        for (unsigned char byte : run)
            column = column_after(byte, column, width);
    return column;
}

int column_at_position(buffer* b, int position, bool cache)
{
    int column = 0, width = tab_width(b), place = line_start(b, position);
    bool has_letters = shows_letters(b);
    while (place < position) {
        int plain_end = has_letters ? next_letter(b, place, position) : position;
        column = column_after_range(b, place, plain_end, column, width);
        place = plain_end;
        if (place == position)
            break;
        letter_size letter = letter_at(b, place);
        if (place + letter.bytes > position) // inside a letter
            break;
        column = letter.bytes > 1 ? column + letter.columns
                                  : column_after_range(b, place, place + 1, column, width);
        place += letter.bytes;
    }
    return cache ? remember_column(b, column) : column;
}

int buffer_current_column(buffer* b)
{
    if (cache.buffer_uid == b->uid && cache.point == b->point_char &&
        cache.modify_count == b->text->modify_count)
        return cache.column;
    return column_at_position(b, b->point_char, true);
}

int indentation_width_at(const buffer* b, int position)
{
    int column = 0;
    first_with(b, position, b->zv_char, [&, width = tab_width(b)](unsigned char byte) {
        if (byte != ' ' && byte != '\t')
            return true;
        column = column_after(byte, column, width);
        return false;
    });
    return column;
}

// (current-column &optional BUFFER)
// Return the column of point, counting from 0.
static Lisp_Object current_column(Lisp_Object buffer)
{
    return box_int(buffer_current_column(buffer_from_arg(buffer, true)));
}

static bool is_invisible(const buffer* b, int position)
{
    return call_lisp(symbols.extent_at, box_int(position), to_lisp(b), symbols.invisible) != nil;
}

// (current-indentation &optional BUFFER)
// Return the column at which the text of point's line starts, or 0 if the start of the line is invisible.
static Lisp_Object current_indentation(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    int start = line_start(b, b->point_char);
    return box_int(is_invisible(b, start) ? 0 : indentation_width_at(b, start));
}

static bool is_within_invisible_text(const buffer* b, int position)
{
    bool follows_visible =
        position == 1 || (position > b->begv_char && !is_invisible(b, position - 1));
    return !follows_visible && is_invisible(b, position);
}

// If point is inside invisible text, moves it to the start of that text, where indentation is inserted.
// Returns the distance.
static int leave_invisible_text(buffer* b)
{
    int point = b->point_char;
    if (!is_within_invisible_text(b, point))
        return 0;
    Lisp_Object change = call_lisp(symbols.previous_single_property_change, box_int(point),
                                   symbols.invisible, to_lisp(b));
    if (!is_integer(change) || unbox_int(change) < b->begv_char)
        signal_error_formatted("Visible portion of buffer not modifiable");
    move_buffer_point(b, unbox_int(change));
    return point - unbox_int(change);
}

// (indent-to COLUMN &optional MINIMUM BUFFER)
// Insert spaces to move point to COLUMN, and by at least MINIMUM columns.
// If `indent-tabs-mode' is non-nil, insert tabs too. Return the resulting
// column.
Lisp_Object indent_to(Lisp_Object column, Lisp_Object minimum, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    check_integer(column);
    if (minimum == nil)
        minimum = box_int(0);
    check_integer(minimum);
    int from = buffer_current_column(b);
    int target = std::max(unbox_int(column), from + unbox_int(minimum));
    if (target <= from)
        return box_int(from);
    Lisp_Object indented = to_lisp(b);
    gc_protect guard(indented);
    int invisible = leave_invisible_text(b);
    int width = tab_width(b), tabs = target / width - from / width;
    if (indent_tabs_mode && tabs > 0) {
        insert_chars(b, '\t', tabs);
        from = target / width * width;
    }
    insert_chars(b, ' ', target - from);
    if (!b->live())
        return box_int(target);
    remember_column(b, target);
    if (invisible > 0)
        move_buffer_point(b, std::min(b->point_char + invisible, b->zv_char));
    return box_int(target);
}

// (move-to-column COLUMN &optional FORCE BUFFER)
// Move point to COLUMN in its line, or to the end of a shorter line.
// Return the resulting column. If FORCE is non-nil, a tab that spans COLUMN is
// converted to spaces, and a short line is extended to COLUMN.
static Lisp_Object move_to_column(Lisp_Object column, Lisp_Object force, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    check_natnum(column);
    int goal = unbox_int(column);
    while (b->live()) {
        quit_check();
        int reached = buffer_current_column(b), position = b->point_char;
        if (reached > goal) {
            reached = 0;
            position = line_start(b, position);
        }
        bool spans = false; // a tab starts before the goal and ends after it
        auto is_line_end = line_end_test(b);
        bool has_letters = shows_letters(b);
        for (int width = tab_width(b); reached < goal && position < b->zv_char;) {
            auto byte = (unsigned char)text_byte(b, position);
            if (is_line_end(byte))
                break;
            letter_size letter = has_letters ? letter_at(b, position) : letter_size{1, 1};
            reached =
                letter.bytes > 1 ? reached + letter.columns : column_after(byte, reached, width);
            spans = byte == '\t' && reached > goal;
            position += letter.bytes;
        }
        // Point must not be inside a letter, even if its bytes are shown one by one.
        if (position < b->zv_char && letter_beginning(b, position) < position) {
            int end = letter_end(b, position);
            reached += end - position;
            position = end;
        }
        move_buffer_point(b, position);
        remember_column(b, reached);
        if (force == nil || (reached >= goal && !spans))
            return box_int(reached);
        if (!spans)
            return indent_to(column, nil, to_lisp(b));
        delete_text_range(b, position - 1, position, 0);
        indent_to(box_int(reached - 1), nil, to_lisp(b));
        insert_chars(b, ' ', 1);
    }
    return nil;
}

constinit primitive column_primitives[] = {
    {"current-column", current_column, required(0)},
    {"current-indentation", current_indentation, required(0)},
    {"indent-to", indent_to, required(1), interactive("NIndent to column: ")},
    {"move-to-column", move_to_column, required(1)},
};

constinit forwarded_variable column_variables[] = {
    // *Non-nil means that indentation may use tabs.
    {"indent-tabs-mode", indent_tabs_mode},
};

void register_symbols_indent()
{
    define_symbol_globals(symbols);
    define_primitives(column_primitives);
}

void register_variables_indent()
{
    indent_tabs_mode = true;
    invalidate_column_cache();
    define_forwarded_variables(column_variables);
}
