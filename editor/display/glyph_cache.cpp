// Measures glyphs, and caches their sizes for each window.

#include "core/start_up.hpp"
#include "display/change_flags.hpp"
#include "display/face.hpp"
#include "display/frame.hpp"
#include "display/glyph.hpp"
#include "display/image.hpp"
#include "display/line_writer.hpp"
#include "display/redisplay.hpp"
#include "display/toolbar.hpp"

// ---- Measuring

static const image_instance* shown_image(Lisp_Object x, Lisp_Object window)
{
    Lisp_Object instance = is<glyph>(x) ? glyph_instance_in_window(x, window, true) : nil;
    return is<image_instance>(instance) ? as<image_instance>(instance) : nullptr;
}

int glyph_pixel_width(Lisp_Object x, int face_index, Lisp_Object window)
{
    const image_instance* i = shown_image(x, window);
    if (!i)
        return 0;
    if (i->is_pixmap())
        return i->pixmap.width;
    if (i->instance_type != image_type::text)
        return 0;
    const lisp_string& string = as_string(i->text.text_string);
    std::string_view text(string.data, size_t(string.size));
    ::window* w = as<::window>(window);
    Lisp_Object face = as<glyph>(x)->face;
    return face != nil ? text_width_in_frame_face(frame_of(w), face, text)
                       : text_width_in_window_face(w, face_index, text);
}

int glyph_pixel_ascent(Lisp_Object x, int face_index, Lisp_Object window)
{
    const image_instance* i = shown_image(x, window);
    if (!i)
        return 0;
    if (i->is_pixmap())
        return i->pixmap.height; // all of it lies above the baseline
    return i->instance_type == image_type::text
               ? measure_face(as<::window>(window), face_index).ascent
               : 0;
}

int glyph_pixel_descent(Lisp_Object x, int face_index, Lisp_Object window)
{
    const image_instance* i = shown_image(x, window);
    return i && i->instance_type == image_type::text
               ? measure_face(as<::window>(window), face_index).descent
               : 0;
}

int glyph_pixel_height(Lisp_Object x, int face_index, Lisp_Object window)
{
    return glyph_pixel_ascent(x, face_index, window) + glyph_pixel_descent(x, face_index, window);
}

// ---- The cache

static glyph_cache_entry measured_glyph(window* w, Lisp_Object x)
{
    Lisp_Object window = to_lisp(w);
    return {x, uint16_t(glyph_pixel_width(x, default_face_index, window)),
            uint16_t(glyph_pixel_ascent(x, default_face_index, window)),
            uint16_t(glyph_pixel_descent(x, default_face_index, window))};
}

int glyph_cache_index(window* w, Lisp_Object x)
{
    if (noninteractive)
        return 0;
    glyph_cache& cache = *w->glyph_cache;
    for (int i = 0; i < cache.cur; ++i)
        if (cache[i].glyph == x && x != nil)
            return i;
    cache.append(measured_glyph(w, x));
    return cache.cur - 1;
}

void reset_glyph_cache(window* w)
{
    w->glyph_cache->clear();
    if (noninteractive)
        return;
    // Each entry must have the same index as its glyph in built_in_glyphs.
    for (Lisp_Object x : built_in_glyphs)
        w->glyph_cache->append(measured_glyph(w, x));
}

void refresh_builtin_glyph_cache_entries(window* w)
{
    glyph_cache& cache = *w->glyph_cache;
    for (int i = 0; i < int(built_in_glyph::count); ++i)
        if (cache[i].glyph != built_in_glyphs[i])
            cache[i] = measured_glyph(w, built_in_glyphs[i]);
}

const glyph_cache_entry& built_in_glyph_metrics(window* w, built_in_glyph which)
{
    if (w->glyph_cache->cur == 0)
        reset_glyph_cache(w);
    return (*w->glyph_cache)[int(which)];
}

void mark_glyph_cache(glyph_cache* cache, mark_function mark)
{
    for (glyph_cache_entry& entry : *cache)
        mark(entry.glyph);
}

static bool is_shown_in(window* w, Lisp_Object glyph)
{
    for (const screen_line& line : *window_lines_of_kind(w, CURRENT_LINES))
        if (line.block_list)
            for (const screen_block& block : *line.block_list)
                for (const screen_cell& cell : *block.runes)
                    if (cell.kind == rune_kind::glyph && cell.glyph.glyph == glyph)
                        return true;
    return false;
}

void redraw_where_glyph_is_shown(Lisp_Object x)
{
    for_every_frame([=](frame* f) {
        bool shown = false;
        for_each_window(f, [&](window* w) { shown = shown || is_shown_in(w, x); });
        // X may look different now. So draw even the lines that have the same glyphs as before.
        if (shown)
            mark_frame_changed(f, change_kind::frame);
        else if (as<glyph>(x)->glyph_type == glyph_kind::buffer)
            // Perhaps it was not shown because it had no image until now.
            mark_frame_changed(f, change_kind::clip);
        redraw_toolbar_buttons_with_glyph(f, x);
    });
}

void display_change_callback(Lisp_Object, Lisp_Object, Lisp_Object)
{
    // Measure all glyphs again.
    for_every_frame(
        [](frame* f) { for_each_window(f, [](window* w) { w->glyph_cache->clear(); }); });
    mark_changed_everywhere(change_kind::clip);
    make_room_for_line_ends();
}

// ---- Display tables

static bool is_display_table(Lisp_Object x)
{
    return is_vector(x) && as_vector(x).size == 256;
}

Lisp_Object display_table_for_face(window* w, int face_index)
{
    for (Lisp_Object table : {(*w->face_cache)[face_index].display_table_instance,
                              w->cached[window_value::current_display_table]})
        if (is_display_table(table))
            return table;
    return nil;
}
