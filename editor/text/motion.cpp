// Moving by characters and lines, and deleting characters.

#include "core/errors.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "text/changes.hpp"
#include "text/excursions.hpp"
#include "text/line_scan.hpp"
#include "text/start_up_steps.hpp"

#include <algorithm>

bool signal_error_on_buffer_boundary;

static constinit struct {
    symbol_global kill_forward_chars{"kill-forward-chars"};
} symbols;

static int count_argument(Lisp_Object count)
{
    if (count == nil)
        return 1;
    check_integer(count);
    return unbox_int(count);
}

// ---- Characters

static Lisp_Object move_by_characters(buffer* b, int count)
{
    int target = b->point_char + count, reached = std::clamp(target, b->begv_char, b->zv_char);
    move_buffer_point(b, reached);
    if (target != reached && signal_error_on_buffer_boundary)
        signal(target < reached ? errors.beginning_of_buffer : errors.end_of_buffer, nil);
    return nil;
}

// (forward-char &optional COUNT BUFFER)
// Move point COUNT characters forward, or -COUNT backward.
// Stop at the limit of the accessible region; there, signal an error if
// `signal-error-on-buffer-boundary' is non-nil.
static Lisp_Object forward_char(Lisp_Object count, Lisp_Object buffer)
{
    return move_by_characters(buffer_from_arg(buffer, true), count_argument(count));
}

// (backward-char &optional COUNT BUFFER)
// Move point COUNT characters backward, or -COUNT forward.
// See `forward-char'.
static Lisp_Object backward_char(Lisp_Object count, Lisp_Object buffer)
{
    return move_by_characters(buffer_from_arg(buffer, true), -count_argument(count));
}

// (delete-char COUNT &optional KILLFLAG)
// Delete COUNT characters after point; if COUNT is negative, delete before point.
// If KILLFLAG is non-nil, kill them.
static Lisp_Object delete_char(Lisp_Object count_or_nil, Lisp_Object kill)
{
    int count = count_argument(count_or_nil);
    if (kill != nil) {
        call_lisp_1(symbols.kill_forward_chars, box_int(count));
        return nil;
    }
    buffer* b = current_buffer_record;
    int point = b->point_char, target = point + count;
    if (target < b->begv_char)
        signal_condition_noreturn(errors.beginning_of_buffer, nil);
    if (target > b->zv_char)
        signal_condition_noreturn(errors.end_of_buffer, nil);
    delete_text_range(b, std::min(point, target), std::max(point, target), 0);
    return nil;
}

// (delete-backward-char COUNT &optional KILLFLAG)
// Delete COUNT characters before point; if COUNT is negative, delete after point.
// If KILLFLAG is non-nil, kill them.
static Lisp_Object delete_backward_char(Lisp_Object count, Lisp_Object kill)
{
    return delete_char(box_int(-count_argument(count)), kill);
}

// ---- Lines

struct line_motion {
    int position;
    int missing; // how many of the requested lines do not exist
};

static line_motion move_over_lines(buffer* b, int from, int count)
{
    int missing;
    int position = scan_for_char(b, '\n', from, 0, count > 0 ? count : count - 1, &missing, true);
    // The end of a last line without newline counts as the start of a line.
    bool is_line_end = count > 0 && position != from && position > b->begv_char &&
                       text_byte(b, position - 1) != '\n';
    if (missing > 0 && (count <= 0 || is_line_end))
        --missing;
    return {position, missing};
}

// (forward-line &optional COUNT BUFFER)
// Move point to the start of the line COUNT lines below, or -COUNT above.
// If COUNT is 0, move to the start of this line. Return the number of missing
// lines, negative if they were missing above. The end of a last line without
// newline counts as the start of a line.
static Lisp_Object forward_line(Lisp_Object count_or_nil, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    int count = count_argument(count_or_nil);
    auto [position, missing] = move_over_lines(b, b->point_char, count);
    move_buffer_point(b, position);
    return box_int(count > 0 ? missing : -missing);
}

static int line_beginning(buffer* b, Lisp_Object count)
{
    return move_over_lines(b, b->point_char, count_argument(count) - 1).position;
}

static int line_end(buffer* b, Lisp_Object count_or_nil)
{
    int count = count_argument(count_or_nil);
    return find_line_end_position(b, b->point_char, 0, count > 0 ? count : count - 1);
}

// (point-at-bol &optional COUNT BUFFER)
// Return the position at the beginning of point's line.
// COUNT 1 means this line, 2 the next line, 0 the previous line, and so on.
static Lisp_Object point_at_bol(Lisp_Object count, Lisp_Object buffer)
{
    return box_int(line_beginning(buffer_from_arg(buffer, true), count));
}

// (beginning-of-line &optional COUNT BUFFER)
// Move point to the beginning of its line.
// COUNT 1 means this line, 2 the next line, 0 the previous line, and so on.
static Lisp_Object beginning_of_line(Lisp_Object count, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    move_buffer_point(b, line_beginning(b, count));
    return nil;
}

// (point-at-eol &optional COUNT BUFFER)
// Return the position at the end of point's line.
// COUNT 1 means this line, 2 the next line, 0 the previous line, and so on.
static Lisp_Object point_at_eol(Lisp_Object count, Lisp_Object buffer)
{
    return box_int(line_end(buffer_from_arg(buffer, true), count));
}

// (end-of-line &optional COUNT BUFFER)
// Move point to the end of its line.
// COUNT 1 means this line, 2 the next line, 0 the previous line, and so on.
static Lisp_Object end_of_line(Lisp_Object count, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    move_buffer_point(b, line_end(b, count));
    return nil;
}

constinit primitive motion_primitives[] = {
    {"forward-char", forward_char, required(0), interactive("_p")},
    {"backward-char", backward_char, required(0), interactive("_p")},
    {"delete-char", delete_char, required(1), interactive("*p\nP")},
    {"delete-backward-char", delete_backward_char, required(1), interactive("*p\nP")},
    {"forward-line", forward_line, required(0), interactive("_p")},
    {"point-at-bol", point_at_bol, required(0)},
    {"beginning-of-line", beginning_of_line, required(0), interactive("_p")},
    {"point-at-eol", point_at_eol, required(0)},
    {"end-of-line", end_of_line, required(0), interactive("_p")},
};

constinit forwarded_variable motion_variables[] = {
    // *Non-nil means that moving or scrolling beyond the limits of the buffer is an error.
    // This applies to `forward-char', `backward-char', `scroll-up' and `scroll-down'.
    {"signal-error-on-buffer-boundary", signal_error_on_buffer_boundary},
};

void register_symbols_basic_commands()
{
    define_symbol_globals(symbols);
    define_primitives(motion_primitives);
    define_self_insertion_primitives();
}

void register_variables_basic_commands()
{
    signal_error_on_buffer_boundary = true;
    define_forwarded_variables(motion_variables);
    define_self_insertion_variables();
}
