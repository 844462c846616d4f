// The lines of a window: all of them from a start on, or only those that a small change concerns.

#include "core/start_up.hpp"
#include "display/line_writer.hpp"
#include "display/redisplay.hpp"
#include "display/redisplay_variables.hpp"
#include "text/changes.hpp"
#include "text/marker.hpp"

#include <algorithm>

bool refilling_line_starts;

static void put_marker(Lisp_Object marker, int position, window* w)
{
    place_marker(marker, box_int(position), w->shown_buffer, false);
}

static int first_text_line(const screen_lines& lines)
{
    return lines.cur > 0 && lines[0].is_modeline;
}

// ---- Whether a position is on the lines

static bool is_on_line(const screen_line& line, int position)
{
    return line.bufpos + line.offset <= position && position <= line.end_bufpos + line.offset;
}

bool point_in_window_lines(window* w, int point, line_kind kind)
{
    const screen_lines& lines = *window_lines_of_kind(w, kind);
    int first = first_text_line(lines);
    if (first >= lines.cur || point < lines[first].bufpos + lines[first].offset ||
        point >= as<buffer>(w->shown_buffer)->text->end_char - w->end_pos[kind])
        return false;
    const screen_line& last = lines[lines.cur - 1];
    return w->is_minibuffer() || !scroll_on_clipped_lines || last.clipped_height == 0 ||
           !is_on_line(last, point);
}

// ---- The modeline

static bool has_modeline_line(window* w)
{
    return !w->is_minibuffer() &&
           (w->cached[window_value::has_modeline_p] != nil || window_edge_specifier_width(w) == 0);
}

bool ensure_modeline_line(window* w, line_kind kind)
{
    if (!has_modeline_line(w))
        return false;
    screen_lines* lines = window_lines_of_kind(w, kind);
    screen_line* line = line_to_fill(lines, 0);
    lines->cur = std::max(lines->cur, 1);
    build_modeline_line(w, line, kind);
    return true;
}

bool rebuild_modeline(window* w, line_kind kind)
{
    screen_line& line = (*window_lines_of_kind(w, kind))[0];
    int height = line.line_ascent + line.line_descent;
    build_modeline_line(w, &line, kind);
    return line.line_ascent + line.line_descent == height;
}

// For a text that begins above it, only its height counts, and that is as before unless its face
// has changed.
static bool reserve_modeline(window* w, screen_lines* lines, line_kind kind)
{
    if (!has_modeline_line(w))
        return false;
    screen_line* line = line_to_fill(lines, 0);
    bool is_known = line->is_modeline && line->line_ascent > 0 && !w->flags.regenerate &&
                    !(frame_of(w)->changes & change_bits(change_kind::faces));
    if (kind == MOTION_LINES) {
        line->is_modeline = true;
        lines->cur = 1;
        return true;
    }
    if (is_known)
        lines->cur = 1;
    else
        ensure_modeline_line(w, kind);
    return true;
}

int motion_modeline_height(window* w)
{
    for (per_kind<Lisp_Object>* marks : {&w->start_marks, &w->point_marks})
        if (marker* current = as<marker>((*marks)[CURRENT_LINES]); current->owner)
            put_marker((*marks)[MOTION_LINES], marker_char_pos(current), w);
        else
            put_marker((*marks)[MOTION_LINES], 1, w);
    motion_lines.clear();
    if (!ensure_modeline_line(w, MOTION_LINES))
        return 0;
    return motion_lines[0].line_ascent + motion_lines[0].line_descent;
}

// ---- All lines

// The prompt of the minibuffer comes before its text.
static void add_prompt(window* w, int start, pending_items* items)
{
    if (to_lisp(w) != minibuffer_window_global || !is_string(minibuffer_prompt) ||
        (echo_area_shows_text() && !asks_for_other_frame(w)) ||
        as<buffer>(w->shown_buffer)->begv_char != start || w->shown_buffer == echo_area_buffer)
        return;
    const lisp_string& prompt = as_string(minibuffer_prompt);
    for (int i = 0; i < prompt.size; ++i)
        items->append({pending_item::prompt_byte, (unsigned char)prompt.data[i], nil});
}

// The last line may have no room for all of its height.
static bool is_kept_when_clipped(window* w, const screen_line& line)
{
    int visible = line.line_ascent + line.line_descent - line.clipped_height;
    if (refilling_line_starts)
        return visible >= 0;
    return !is_terminal_frame(frame_of(w)) && visible >= pixel_vertical_clip_threshold;
}

static void note_cursor(window* w, screen_line* line, int index, line_kind kind)
{
    if (line->cursor_rune < 0)
        return;
    if (w->cursor_line_index[kind] < 0) {
        w->cursor_line_index[kind] = index;
        w->cursor_rune_index[kind] = line->cursor_rune;
    } else {
        (*display_block_of_kind(line, block_kind::text)->runes)[line->cursor_rune].cursor =
            cursor_kind::suppressed;
        line->cursor_rune = -1;
    }
}

static void reset_empty_caches(window* w)
{
    if (noninteractive)
        return;
    if (w->face_cache->cur == 0)
        reset_face_cache(w);
    if (w->glyph_cache->cur == 0)
        reset_glyph_cache(w);
}

// Behind the modeline, as many as it leaves room for.
static void generate_text_lines(window* w, screen_lines* lines, int start, line_kind kind)
{
    static constinit line_rest rest{};
    const buffer* b = as<buffer>(w->shown_buffer);
    w->cursor_line_index[kind] = w->cursor_rune_index[kind] = -1;
    int y = w->top_px + window_top_edge_reserve_height(w);
    int bottom = w->top_px + w->height_px - window_bottom_edge_reserve_height(w);
    line_edges edges = compute_window_margin_bounds(w, false);
    rest.clear();
    add_prompt(w, start, &rest.items);

    int widest = 0;
    while (y < bottom) {
        screen_line* line = line_to_fill(lines, lines->cur);
        line->edges = edges;
        int next = generate_window_line(w, line, true, start, w->hscroll_cols, &rest, kind);
        line->baseline_y = int16_t(y + line->line_ascent);
        y += line->line_ascent + line->line_descent;
        line->clipped_height = uint16_t(std::max(y - bottom, 0));
        if (y > bottom && !is_kept_when_clipped(w, *line))
            break;
        note_cursor(w, line, lines->cur, kind);
        widest = std::max(widest, line->char_count);
        ++lines->cur;
        start = next;
        if (start > b->zv_char)
            break;
    }
    if (kind == DESIRED_LINES)
        w->max_line_chars = widest;
    w->end_pos[kind] = b->text->end_char - start;
}

void regenerate_window_lines(window* w, int start, int point, line_kind kind)
{
    screen_lines* lines = window_lines_of_kind(w, kind);
    lines->clear();
    reset_empty_caches(w);
    put_marker(w->start_marks[kind], start, w);
    put_marker(w->point_marks[kind], point, w);

    bool has_modeline = reserve_modeline(w, lines, kind);
    generate_text_lines(w, lines, start, kind);
    if (has_modeline && kind != MOTION_LINES && !rebuild_modeline(w, kind)) {
        lines->cur = 1;
        generate_text_lines(w, lines, start, kind);
        rebuild_modeline(w, kind);
    }
}

// ---- Small changes

static int line_with_position(const screen_lines& lines, int position)
{
    for (int i = first_text_line(lines); i < lines.cur; ++i)
        if (is_on_line(lines[i], position))
            return i;
    return -1;
}

static bool starts_at(const screen_lines& lines, int start)
{
    int first = first_text_line(lines);
    return first < lines.cur && lines[first].bufpos + lines[first].offset == start;
}

static void record_ticks(window* w, int start, int point)
{
    const buffer* b = as<buffer>(w->shown_buffer);
    w->seen_modify_tick[DESIRED_LINES] = box_int(b->text->modify_count);
    w->seen_face_tick[DESIRED_LINES] = box_int(b->extent_change_count);
    put_marker(w->seen_start_marks[DESIRED_LINES], start, w);
    put_marker(w->seen_point_marks[DESIRED_LINES], point, w);
}

// Generates a line again; false when that concerns more than this line.
static bool regenerate_line(window* w, screen_line* line, int index)
{
    static constinit line_rest rest{};
    if (line->carried_over || line->is_continued)
        return false;
    // Where it has been moved since, only the current lines know.
    bool had_cursor = w->cursor_line_index[CURRENT_LINES] == index;
    int ascent = line->line_ascent, descent = line->line_descent;
    rest.clear();
    generate_window_line(w, line, false, line->bufpos + line->offset, w->hscroll_cols, &rest,
                         DESIRED_LINES);
    if (!rest.empty() || line->is_continued || line->line_ascent != ascent ||
        line->line_descent != descent || (line->cursor_rune >= 0) != had_cursor)
        return false;
    if (had_cursor) {
        w->cursor_line_index[DESIRED_LINES] = index;
        w->cursor_rune_index[DESIRED_LINES] = line->cursor_rune;
    }
    return true;
}

static bool agree(const screen_line& a, const screen_line& b)
{
    return a.bufpos == b.bufpos && a.end_bufpos == b.end_bufpos && a.offset == b.offset;
}

namespace {
struct change_bounds {
    int first = -1, last = -1; // -1: nothing changed
};
} // namespace

static change_bounds bounds_of(const buffer* b, int unchanged_at_start, int unchanged_at_end)
{
    if (unchanged_at_start < 0 || unchanged_at_end < 0)
        return {};
    return {unchanged_at_start + 1, b->text->end_char - unchanged_at_end};
}

// What begins a continued line may now fit on the one before, and the glyph of an extent that begins there
// may be on it.
static bool may_concern_line_before(const screen_lines& lines, int index, int first_change)
{
    return index > 0 && lines.data[index - 1].is_continued &&
           first_change <= lines.data[index].bufpos + lines.data[index].offset;
}

// By how much the text has grown. That its end has moved away from the last line shown tells.
static int growth_since_drawn(window* w)
{
    const screen_lines& lines = *window_lines_of_kind(w, CURRENT_LINES);
    const screen_line& last = lines[lines.cur - 1];
    int old_end = last.end_bufpos + last.offset + 1 + w->end_pos[CURRENT_LINES];
    return as<buffer>(w->shown_buffer)->text->end_char - old_end;
}

static bool was_point_moved(window* w, int point)
{
    const marker* seen = as<marker>(w->seen_point_marks[CURRENT_LINES]);
    return seen->owner != as<buffer>(w->shown_buffer) || marker_char_pos(seen) != point;
}

bool update_changed_lines(window* w, int start, int point)
{
    const buffer* b = as<buffer>(w->shown_buffer);
    const buffer_change_record& record = *b->change_record;
    const screen_lines& current = *window_lines_of_kind(w, CURRENT_LINES);
    screen_lines& desired = *window_lines_of_kind(w, DESIRED_LINES);
    // A line that is indented further may now be hidden.
    if (w->is_minibuffer() || current.cur != desired.cur || is_integer(b->selective_display))
        return false;
    change_bounds text = bounds_of(b, record.unchanged_at_start, record.unchanged_at_end);
    change_bounds extents =
        bounds_of(b, record.extent_unchanged_at_start, record.extent_unchanged_at_end);
    if (text.first < 0)
        return update_extent_changed_lines(w, start, point, extents.first, extents.last);
    if (record.newline_deleted || !starts_at(current, start) || point < start || text.first < start)
        return false;
    int index = line_with_position(current, text.first);
    if (index < 0)
        return update_extent_changed_lines(w, start, point, extents.first, extents.last);

    screen_line& line = desired[index];
    int start_of_letter = text.first;
    if (may_begin_letter(b, line.bufpos + line.offset)) // or a mark on the line before
        start_of_letter -= longest_letter;
    if (may_concern_line_before(desired, index, start_of_letter))
        return false;
    int end = line.end_bufpos + line.offset + growth_since_drawn(w);
    if (!agree(current[index], line) || !regenerate_line(w, &line, index) ||
        !is_on_line(line, text.last) || line.end_bufpos != end)
        return false;
    // Several commands may have run: one has changed this line, another has moved point elsewhere.
    if (line.cursor_rune < 0 && was_point_moved(w, point))
        return false;
    record_ticks(w, start, point);
    output_line_range(w, index, index, true);
    clear_line_start_cache(w);

    if (record.extent_unchanged_at_start < 0)
        return true;
    // Where extents had changed before the text did, that has moved them.
    change_bounds both =
        bounds_of(b, std::min(record.unchanged_at_start, record.extent_unchanged_at_start),
                  std::min(record.unchanged_at_end, record.extent_unchanged_at_end));
    if (is_on_line(line, both.first) && is_on_line(line, both.last))
        return !may_concern_line_before(desired, index, both.first);
    return update_extent_changed_lines(w, start, point, both.first, both.last);
}

static bool has_cursor(window* w)
{
    return w->cursor_line_index[CURRENT_LINES] >= 0 && w->cursor_rune_index[CURRENT_LINES] >= 0;
}

bool update_extent_changed_lines(window* w, int start, int point, int first, int last)
{
    const buffer* b = as<buffer>(w->shown_buffer);
    const screen_lines& current = *window_lines_of_kind(w, CURRENT_LINES);
    screen_lines& desired = *window_lines_of_kind(w, DESIRED_LINES);
    if (!point_in_window_lines(w, start, CURRENT_LINES) || current.cur != desired.cur ||
        unbox_int(w->seen_modify_tick[CURRENT_LINES]) < b->text->modify_count)
        return false;
    bool moved = was_point_moved(w, point);
    if (moved && has_cursor(w) && !move_cursor_in_window(w, point, is_terminal_frame(frame_of(w))))
        return false;
    if (moved && !has_cursor(w) && is_selected_on_device(w))
        return false;
    // It may be known that extents have changed, but not where.
    if (first < 0 || last < 0)
        return unbox_int(w->seen_face_tick[CURRENT_LINES]) >= b->extent_change_count;
    if (!starts_at(current, start) || point < start)
        return false;
    if (last < start)
        return !moved;
    int index = line_with_position(current, std::max(first, start));
    if (index < 0)
        return !moved;
    if (may_concern_line_before(desired, index, first))
        return false;

    int end = index;
    for (;; ++end) {
        screen_line& line = desired[end];
        screen_line before = line;
        int runes = display_block_of_kind(&line, block_kind::text)->runes->cur;
        if (!regenerate_line(w, &line, end) || line.bufpos != before.bufpos + before.offset ||
            line.end_bufpos != before.end_bufpos + before.offset ||
            display_block_of_kind(&line, block_kind::text)->runes->cur != runes)
            return false;
        if (end == desired.cur - 1 || last <= line.end_bufpos)
            break;
    }
    record_ticks(w, start, point);
    output_line_range(w, index, end, true);
    return true;
}
