#include "display/modeline_constructs.hpp"

#include "core/services.hpp"
#include "display/redisplay.hpp"
#include "display/redisplay_variables.hpp"
#include "text/changes.hpp"
#include "text/columns.hpp"
#include "text/line_scan.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <charconv>

static char scratch[64];

static std::string_view text_of(Lisp_Object string)
{
    return is_string(string)
               ? std::string_view(as_string(string).data, size_t(as_string(string).size))
               : std::string_view();
}

static std::string_view number_text(int number)
{
    return {scratch, size_t(std::to_chars(scratch, std::end(scratch), number).ptr - scratch)};
}

// ---- Line numbers

// The line whose number was computed last. `position` is its start. The next number is counted from
// there, not from the start of the text, unless the text before it has changed.
static constinit struct {
    uint32_t buffer_uid;
    int accessible_start, modify_count;
    int position, line;
} known_line{};

static bool only_changed_after(const buffer* b, int position)
{
    return b->unchanged_at_start >= position - 1;
}

static bool is_known_line_good(const buffer* b)
{
    return known_line.buffer_uid == b->uid && known_line.accessible_start == b->begv_char &&
           (known_line.modify_count == b->text->modify_count ||
            only_changed_after(b, known_line.position));
}

void keep_known_line_number(const buffer* b)
{
    if (known_line.buffer_uid != b->uid)
        return;
    if (is_known_line_good(b))
        known_line.modify_count = b->text->modify_count;
    else
        known_line = {};
}

// The inner loop counts at most 255 newlines, which fit in a single byte, so that the compiler can
// vectorise it.
static int count_newlines(text_run run)
{
    int count = 0;
    for (size_t i = 0; i < run.size(); i += 255) {
        unsigned char newlines = 0;
        for (unsigned char byte : run.subspan(i, std::min<size_t>(run.size() - i, 255)))
            newlines += byte == '\n';
        count += newlines;
    }
    return count;
}

static int count_newlines(const buffer* b, int from, int to)
{
    auto [first, second] = runs_between(b, from, to);
    return count_newlines(first) + count_newlines(second);
}

static int line_number(buffer* b, int position)
{
    int start = scan_to_newline_quiet(b, position, -1);
    if (!is_known_line_good(b))
        known_line = {b->uid, b->begv_char, 0, b->begv_char, 1};
    int from = known_line.position;
    known_line.line +=
        start >= from ? count_newlines(b, from, start) : -count_newlines(b, start, from);
    known_line.position = start;
    known_line.modify_count = b->text->modify_count;
    return known_line.line;
}

// ---- The position of the window in its text

static int displayed_end(window* w, line_kind kind)
{
    return as<buffer>(w->shown_buffer)->text->end_char - w->end_pos[kind];
}

static std::string_view percentage(const buffer* b, int position, const char* before)
{
    int64_t size = b->zv_char - b->begv_char;
    int64_t percent = size > 0 ? ((position - b->begv_char) * int64_t{100} + size - 1) / size : 0;
    int length = std::snprintf(scratch, sizeof scratch, "%s%2d%%", before,
                               int(std::min<int64_t>(percent, 99)));
    return {scratch, size_t(length)};
}

static std::string_view start_in_text(window* w, line_kind kind)
{
    const buffer* b = as<buffer>(w->shown_buffer);
    int start = marker_char_pos(as<marker>(w->start_marks[kind]));
    if (displayed_end(w, kind) >= b->zv_char)
        return start <= b->begv_char ? "All" : "Bottom";
    return start <= b->begv_char ? "Top" : percentage(b, start, "");
}

static std::string_view end_in_text(window* w, line_kind kind)
{
    const buffer* b = as<buffer>(w->shown_buffer);
    int start = marker_char_pos(as<marker>(w->start_marks[kind]));
    int end = std::max(displayed_end(w, kind), start);
    if (end >= b->zv_char)
        return start <= b->begv_char ? "All" : "Bottom";
    return percentage(b, end, start <= b->begv_char ? "Top" : "");
}

// ---- Constructs

static std::string_view recursion_depth(char bracket)
{
    if (command_loop_level > 5)
        return bracket == '[' ? "[[[... " : "...]]]";
    std::fill_n(scratch, std::max(command_loop_level, 0), bracket);
    return {scratch, size_t(std::max(command_loop_level, 0))};
}

static std::string_view process_status_text(const buffer* b)
{
    std::string_view status = buffer_process_status(b);
    return status.empty() ? "no process" : status;
}

std::string_view decode_modeline_construct(window* w, char construct, line_kind kind)
{
    buffer* b = as<buffer>(w->shown_buffer);
    bool read_only = b->read_only != nil;
    switch (construct) {
    case 'b':
        return text_of(b->name);
    case 'f':
        return text_of(b->file_name);
    case 'm':
        return text_of(b->mode_name);
    case 'c': {
        int column = b == current_buffer_record && is_selected_window(w)
                         ? buffer_current_column(b)
                         : column_at_position(b, point_of(w), false);
        return number_text(column + column_number_start_at_one);
    }
    case 'l':
        return number_text(line_number(b, point_of(w)));
    case 'n':
        return b->begv_char > 1 || b->zv_char < b->text->end_char ? " Narrow" : "";
    case '*':
        return read_only ? "%" : is_modified(b) ? "*" : "-";
    case '&':
        return is_modified(b) ? "*" : "-";
    case '+':
        return is_modified(b) ? "*" : read_only ? "%" : "-";
    case '%':
        return "%";
    case 's':
        return process_status_text(b);
    case 'S':
        return text_of(frame_of(w)->frame_name);
    case 't':
        return "T";
    case 'p':
        return start_in_text(w, kind);
    case 'P':
        return end_in_text(w, kind);
    case '[':
    case ']':
        return recursion_depth(construct);
    default:
        return {};
    }
}
