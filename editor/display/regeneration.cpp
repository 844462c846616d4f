// Generates the lines of a window from its start.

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
    return line.bufpos <= position && position <= line.end_bufpos;
}

bool point_in_window_lines(window* w, int point, line_kind kind)
{
    const screen_lines& lines = *window_lines_of_kind(w, kind);
    int first = first_text_line(lines);
    if (first >= lines.cur || point < lines[first].bufpos ||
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

static int height_of(const screen_line& line)
{
    return line.line_ascent + line.line_descent;
}

static bool rebuild_modeline(window* w, line_kind kind)
{
    screen_line& line = (*window_lines_of_kind(w, kind))[0];
    int height = height_of(line);
    build_modeline_line(w, &line, kind);
    return height_of(line) == height;
}

bool modeline_keeps_height(window* w)
{
    const screen_line& shown = (*window_lines_of_kind(w, CURRENT_LINES))[0];
    return height_of((*window_lines_of_kind(w, DESIRED_LINES))[0]) == height_of(shown);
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
    return height_of(motion_lines[0]);
}

// ---- All lines

// Add the prompt that a minibuffer shows before its text.
static void add_prompt(window* w, int start, pending_items* items)
{
    const question* q = question_in(w->shown_buffer);
    if (!q || (echo_area_shows_text() && !asks_for_other_frame(w)) ||
        as<buffer>(w->shown_buffer)->begv_char != start || !w->is_minibuffer())
        return;
    const lisp_string& prompt = as_string(q->prompt);
    for (int i = 0; i < prompt.size; ++i)
        items->append({pending_item::prompt_byte, (unsigned char)prompt.data[i], nil});
}

// Whether to show LINE, the last one, although its bottom is cut off.
static bool is_kept_when_clipped(window* w, const screen_line& line)
{
    int visible = line.line_ascent + line.line_descent - line.clipped_height;
    if (refilling_line_starts)
        return visible >= 0;
    return !is_terminal_frame(frame_of(w)) && visible >= pixel_vertical_clip_threshold;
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

// Append lines of text to LINES until the window is full or the text ends.
static void generate_text_lines(window* w, screen_lines* lines, int start, line_kind kind)
{
    static constinit line_rest rest{};
    const buffer* b = as<buffer>(w->shown_buffer);
    int y = w->top_px + window_top_edge_reserve_height(w);
    int bottom = w->top_px + w->height_px - window_bottom_edge_reserve_height(w);
    line_edges edges = compute_window_margin_bounds(w, false);
    rest.clear();
    add_prompt(w, start, &rest.items);

    int widest = 0;
    bool has_cursor = false;
    while (y < bottom) {
        screen_line* line = line_to_fill(lines, lines->cur);
        line->edges = edges;
        int next = generate_window_line(w, line, start, w->hscroll_cols, &rest, kind);
        line->baseline_y = int16_t(y + line->line_ascent);
        y += line->line_ascent + line->line_descent;
        line->clipped_height = uint16_t(std::max(y - bottom, 0));
        if (y > bottom && !is_kept_when_clipped(w, *line))
            break;
        if (has_cursor) // a character on two lines has the cursor only on the first one
            line->cursor_rune = -1;
        has_cursor |= line->cursor_rune >= 0;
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

    bool has_modeline = has_modeline_line(w);
    if (has_modeline) {
        // The modeline is rebuilt after the text. Until then, the text leaves room for its old height.
        line_to_fill(lines, 0)->is_modeline = true;
        lines->cur = 1;
    }
    generate_text_lines(w, lines, start, kind);
    if (has_modeline && kind != MOTION_LINES && !rebuild_modeline(w, kind)) {
        lines->cur = 1;
        generate_text_lines(w, lines, start, kind);
        rebuild_modeline(w, kind);
    }
}
