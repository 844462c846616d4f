// Finds where the lines of a window start, even those that are not on the screen.
//
// Each window caches the starts and heights of consecutive lines. The cache can grow at both ends.
// Lines are measured by generating them without drawing them.

#include "core/errors.hpp"
#include "display/redisplay.hpp"
#include "display/redisplay_variables.hpp"
#include "text/columns.hpp"
#include "text/extent_fragment.hpp"
#include "text/letters.hpp"
#include "text/line_scan.hpp"
#include "text/text.hpp"

#include <algorithm>

using line_starts = Dynarr<line_start_cache_entry>;

// The lines measured last, which are then merged into a cache.
static constinit line_starts new_lines{};

void clear_line_start_cache(window* w)
{
    w->start_line_cache->clear();
}

namespace {
// Gives access to the cache of a window, and clears it if it is outdated. These objects can be
// nested: inner ones do not clear the cache, because the outer ones still refer to its entries.
struct cache_use {
    window* w;
    const buffer* b;
    line_starts& lines;

    explicit cache_use(window* w)
        : w(w), b(as<buffer>(w->shown_buffer)), lines(*w->start_line_cache)
    {
        if (w->line_cache_users++ == 0 &&
            (w->line_cache_tick < b->text->modify_count || w->line_cache_buffer != b->uid ||
             w->line_cache_width != w->width_px || w->line_cache_hscroll != w->hscroll_cols ||
             frame_of(w)->changes & change_bits(change_kind::clip, change_kind::faces))) {
            lines.clear();
            w->line_cache_buffer = b->uid;
            w->line_cache_width = w->width_px;
            // Line starts depend on this: a window scrolled sideways does not wrap its lines.
            w->line_cache_hscroll = w->hscroll_cols;
        }
    }
    ~cache_use() { --w->line_cache_users; }
    cache_use(const cache_use&) = delete;

    bool empty() const { return lines.cur == 0; }
    int start() const { return lines[0].start; }
    int end() const { return lines[lines.cur - 1].end; }
    bool reaches_text_start() const { return start() <= b->begv_char; }
    bool reaches_text_end() const { return end() >= b->zv_char; }
};
} // namespace

// ---- Filling

namespace {
struct refill_scope {
    bool outer = refilling_line_starts;
    refill_scope() { refilling_line_starts = true; }
    ~refill_scope() { refilling_line_starts = outer; }
};
} // namespace

static void collect_lines(const screen_lines& lines)
{
    new_lines.clear();
    for (const screen_line& line : lines)
        if (!line.is_modeline)
            new_lines.append({line.bufpos, line.end_bufpos, line.line_ascent + line.line_descent});
}

// Whether the first cached line is only a part of LINE, for example because the text was narrowed.
static bool begins_within(const cache_use& cache, const line_start_cache_entry& line)
{
    return line.start < cache.start() && cache.start() <= line.end;
}

static void merge_new_lines(cache_use& cache)
{
    line_starts& lines = cache.lines;
    if (new_lines.cur == 0)
        return;
    const line_start_cache_entry &first = new_lines[0], &last = new_lines[new_lines.cur - 1];
    int before = 0;
    while (!cache.empty() && before < new_lines.cur && new_lines[before].start < cache.start())
        ++before;
    if (cache.empty() || last.end + 1 < cache.start() || first.start > cache.end() + 1 ||
        (before > 0 && begins_within(cache, new_lines[before - 1]))) {
        lines.clear();
        lines.append(new_lines.data, new_lines.cur);
        return;
    }
    int after = new_lines.cur;
    while (after > 0 && new_lines[after - 1].start > cache.end())
        --after;
    lines.append(new_lines.data + after, new_lines.cur - after);
    dynarr_insert_range(&lines, new_lines.data, before, 0);
}

static void measure_lines(cache_use& cache, int start)
{
    regenerate_window_lines(cache.w, start, cache.b->point_char, MOTION_LINES);
    collect_lines(motion_lines);
}

// Whether the text at START, the beginning of a line, belongs to the screen line before it, because the
// newline between them or the whole line at START is hidden.
static bool continues_line(const buffer* b, int start)
{
    Lisp_Object indentation = b->selective_display;
    return is_hidden_at(b, start - 1) || (is_integer(indentation) && unbox_int(indentation) > 0 &&
                                          indentation_width_at(b, start) >= unbox_int(indentation));
}

// Return the start of the first screen line of the text around POSITION, which may itself be hidden.
static int line_start(const cache_use& cache, int position)
{
    const buffer* b = cache.b;
    int start = scan_to_newline_quiet(b, position, -1);
    while (start > b->begv_char && continues_line(b, start))
        start = scan_to_newline_quiet(b, start - 1, -1);
    return start;
}

// Add the screen lines before the cached ones, starting with the buffer line that contains FROM.
static void extend_back_to(cache_use& cache, int from)
{
    int start = line_start(cache, from), end = cache.start();
    static constinit line_starts collected{};
    collected.clear();
    while (start < end) {
        measure_lines(cache, start);
        for (const line_start_cache_entry& line : new_lines)
            if (line.start < end)
                collected.append(line);
        int next = new_lines.cur ? new_lines[new_lines.cur - 1].end + 1 : start;
        if (next <= start)
            break;
        start = next;
    }
    if (collected.cur && begins_within(cache, collected[collected.cur - 1]))
        cache.lines.clear();
    dynarr_insert_range(&cache.lines, collected.data, collected.cur, 0);
}

static void extend_forward_to(cache_use& cache, int to)
{
    while (cache.end() < to) {
        int end = cache.end();
        measure_lines(cache, end + 1);
        merge_new_lines(cache);
        if (cache.end() <= end)
            break;
    }
}

static void cover_range(cache_use& cache, int from, int to)
{
    const buffer* b = cache.b;
    from = std::clamp(from, b->begv_char, b->zv_char);
    to = std::clamp(to, b->begv_char, b->zv_char);
    if (to < from)
        return;
    if (!cache.empty() && (to + 1 < cache.start() || from > cache.end() + 1))
        cache.lines.clear();
    refill_scope refill;
    cache.w->line_cache_tick = b->text->modify_count;
    if (cache.empty()) {
        measure_lines(cache, line_start(cache, from));
        cache.lines.append(new_lines.data, new_lines.cur);
    }
    if (!cache.empty()) {
        if (from < cache.start()) {
            // extend_back_to may drop the cached lines. Then extend_forward_to measures them again.
            to = std::max(to, cache.end());
            extend_back_to(cache, from);
        }
        extend_forward_to(cache, to);
    }
}

void refresh_line_start_cache_range(window* w, int from, int to, bool from_desired_lines)
{
    cache_use cache(w);
    if (!from_desired_lines) {
        cover_range(cache, from, to);
        return;
    }
    if (!cache.empty() && cache.start() <= from && to <= cache.end())
        return;
    w->line_cache_tick = cache.b->text->modify_count;
    collect_lines(*window_lines_of_kind(w, DESIRED_LINES));
    merge_new_lines(cache);
}

// ---- Finding entries

static int window_lines(const cache_use& cache)
{
    return std::max(window_line_count(cache.w, false), 1);
}

static void extend_backward(cache_use& cache, int buffer_lines)
{
    int from = line_start(cache, cache.start());
    for (; buffer_lines > 0 && from > cache.b->begv_char; --buffer_lines)
        from = line_start(cache, from - 1);
    cover_range(cache, from, cache.start());
}

static void extend_forward(cache_use& cache, int buffer_lines)
{
    int to = scan_to_newline_quiet(cache.b, cache.end() + 1, buffer_lines);
    cover_range(cache, cache.end(), std::max(to, cache.end() + 1));
}

static void fill_around(cache_use& cache, int position)
{
    int to = scan_to_newline_quiet(cache.b, position, window_lines(cache));
    cover_range(cache, position, std::max(position, to - 1));
}

static int find_entry(const cache_use& cache, int position)
{
    const line_starts& lines = cache.lines;
    auto entry = std::upper_bound(
        lines.begin(), lines.end(), position,
        [](int position, const line_start_cache_entry& line) { return position < line.start; });
    int index = int(entry - lines.begin()) - 1;
    return index >= 0 && position <= lines[index].end ? index : -1;
}

static int entry_with_context(cache_use& cache, int position, int context)
{
    int limit = context == -1 ? INT32_MAX : redisplay_cache_adjustment;
    context = context == -1 ? 0 : std::abs(context);
    if (cache.empty())
        fill_around(cache, position);
    for (int step = 0;
         step < limit && !cache.empty() && position < cache.start() && !cache.reaches_text_start();
         ++step)
        extend_backward(cache, window_lines(cache));
    for (int step = 0;
         step < limit && !cache.empty() && position > cache.end() && !cache.reaches_text_end();
         ++step)
        extend_forward(cache, window_lines(cache));
    if (cache.empty() || position < cache.start() || position > cache.end()) {
        cache.lines.clear();
        fill_around(cache, position);
    }

    int index = find_entry(cache, position);
    if (index < 0)
        return -1;
    if (index < context && !cache.reaches_text_start()) {
        extend_backward(cache, context);
        index = find_entry(cache, position);
    }
    while (cache.lines.cur - 1 - index < context && !cache.reaches_text_end()) {
        int end = cache.end();
        extend_forward(cache, std::max(context, 1));
        if (cache.end() <= end)
            break;
    }
    return index;
}

int line_start_cache_index(window* w, int position, int context)
{
    cache_use cache(w);
    return entry_with_context(cache, position, context);
}

// ---- What is visible

static int text_height(window* w)
{
    return w->height_px - window_top_edge_reserve_height(w) - window_bottom_edge_reserve_height(w);
}

// Whether the last line counts as shown when only ROOM pixels are left for it.
static bool counts_when_partial(window* w, int room)
{
    if (refilling_line_starts)
        return room >= 0;
    return is_window_system_frame(frame_of(w)) && !scroll_on_clipped_lines &&
           room >= pixel_vertical_clip_threshold;
}

// Return the last line shown when the window starts at START. If no line fits, return the line
// before START, or null.
static const line_start_cache_entry* last_visible_line(cache_use& cache, int start)
{
    start = std::clamp(start, cache.b->begv_char, cache.b->zv_char);
    int index = entry_with_context(cache, start, 0);
    if (index < 0) // the window has no room for text
        return nullptr;
    int room = text_height(cache.w);
    for (;; ++index) {
        if (index == cache.lines.cur && !cache.reaches_text_end())
            extend_forward(cache, window_lines(cache));
        if (index >= cache.lines.cur)
            break;
        int height = cache.lines[index].height;
        if (height > room) {
            index += counts_when_partial(cache.w, room);
            break;
        }
        room -= height;
    }
    return index > 0 ? &cache.lines[index - 1] : nullptr;
}

bool line_start_cache_visible(window* w, int start, int position)
{
    const buffer* b = as<buffer>(w->shown_buffer);
    if (position < start || start < b->begv_char || position > b->zv_char)
        return false;
    cache_use cache(w);
    const line_start_cache_entry* last = last_visible_line(cache, start);
    return last && position <= last->end;
}

int vertical_motion_by_lines(window* w, int start)
{
    cache_use cache(w);
    const line_start_cache_entry* line = last_visible_line(cache, start);
    return line ? line->start : cache.b->begv_char;
}

int window_end_from_cache(window* w, int start)
{
    cache_use cache(w);
    const line_start_cache_entry* line = last_visible_line(cache, start);
    return line ? letter_beginning(cache.b, line->end) : cache.b->zv_char;
}

// ---- Window starts

int start_for_point_at_pixel(window* w, int point, int row)
{
    cache_use cache(w);
    int room = row - w->top_px - window_top_edge_reserve_height(w);
    int index = entry_with_context(cache, point, 0);
    if (index < 0)
        return point;
    int own_height = cache.lines[index].height;
    for (;;) {
        room -= cache.lines[index].height;
        if (room < 0) {
            bool keep = -room <= own_height || index + 1 == cache.lines.cur;
            return cache.lines[keep ? index : index + 1].start;
        }
        if (index == 0) {
            if (cache.reaches_text_start())
                return cache.b->begv_char;
            int start = cache.start();
            extend_backward(cache, window_lines(cache));
            index = find_entry(cache, start);
            if (index <= 0) // no whole line was added
                return index < 0 ? start : cache.start();
        }
        --index;
    }
}

int line_start_cache_seek(window* w, int position, int n)
{
    cache_use cache(w);
    if (n >= 0) {
        int index = entry_with_context(cache, position, n);
        return index < 0 ? position : cache.lines[std::max(index - n, 0)].start;
    }
    int below = -n - 1;
    int index = entry_with_context(cache, position, below);
    if (index < 0)
        return position;
    int row = w->top_px + w->height_px - window_bottom_edge_reserve_height(w);
    row -= scroll_on_clipped_lines ? cache.lines[index].height : 1;
    int target = index + below;
    if (target >= cache.lines.cur) {
        int missing = target - (cache.lines.cur - 1), height, width;
        default_face_char_metrics(to_lisp(w), &height, &width);
        target = cache.lines.cur - 1;
        row = std::max(row - missing * height, w->top_px + window_top_edge_reserve_height(w));
    }
    return start_for_point_at_pixel(w, cache.lines[target].start, row);
}
