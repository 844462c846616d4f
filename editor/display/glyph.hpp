// Glyphs: images or texts drawn instead of characters, or beside them.
#pragma once

#include "core/dynarr.hpp"
#include "core/errors.hpp"

struct window;

enum class glyph_kind : int32_t { buffer = 1, pointer, icon };

struct glyph : lcrecord_head {
    glyph_kind glyph_type;
    Lisp_Object image_specifier, contrib_p_specifier, baseline_specifier;
    Lisp_Object face;
    Lisp_Object plist;
    void (*change_callback)(Lisp_Object glyph, Lisp_Object property, Lisp_Object locale);
    static record_type_pair type;
};

struct glyph_cache_entry {
    Lisp_Object glyph;
    uint16_t width, ascent, descent;
};
using glyph_cache = Dynarr<glyph_cache_entry>;

// The first entries of every window's glyph cache.
enum class built_in_glyph {
    continuation,
    truncation,
    hscroll,
    control_arrow,
    octal_escape,
    invisible_text,
    count,
};
extern Lisp_Object built_in_glyphs[int(built_in_glyph::count)];

Lisp_Object new_glyph(glyph_kind kind,
                      void (*change_callback)(Lisp_Object glyph, Lisp_Object property,
                                              Lisp_Object locale));
Lisp_Object make_glyph_internal(Lisp_Object type);
// Return the glyph's image instance, or the unbound marker when there is none.
Lisp_Object glyph_instance_in_window(Lisp_Object glyph, Lisp_Object domain, bool no_quit,
                                     errb_mode errb = errb_mode::quiet);
// These return 0 for an object that is not a glyph, and for a glyph without an image.
int glyph_pixel_width(Lisp_Object glyph, int face_index, Lisp_Object window);
int glyph_pixel_height(Lisp_Object glyph, int face_index, Lisp_Object window);
int glyph_pixel_ascent(Lisp_Object glyph, int face_index, Lisp_Object window);
int glyph_pixel_descent(Lisp_Object glyph, int face_index, Lisp_Object window);
// Return the percentage of GLYPH's height that is above the baseline, or nil if none is set.
Lisp_Object glyph_baseline_instance(Lisp_Object glyph, Lisp_Object domain);
// Pixels from the top of the line down to the top of GLYPH's image. May be negative.
int picture_top_in_line(Lisp_Object glyph, Lisp_Object window, int line_ascent);
bool glyph_contrib_p_instance(Lisp_Object glyph, Lisp_Object domain);
int glyph_cache_index(window* w, Lisp_Object glyph);
const glyph_cache_entry& built_in_glyph_metrics(window* w, built_in_glyph which);
void reset_glyph_cache(window* w);
void refresh_builtin_glyph_cache_entries(window* w); // call before the window is redrawn
void mark_glyph_cache(glyph_cache* cache, mark_function mark);
// Return the display table for text in a face: a vector of 256 elements, or nil.
Lisp_Object display_table_for_face(window* w, int face_index);
void note_glyph_property_changed(Lisp_Object glyph, Lisp_Object property, Lisp_Object locale);
void redraw_where_glyph_is_shown(Lisp_Object glyph);
void display_change_callback(Lisp_Object glyph, Lisp_Object property, Lisp_Object locale);
