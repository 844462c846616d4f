// What redisplay has to know about the extents at a position, to draw the text up to the next place
// where that changes.
#pragma once

#include "core/dynarr.hpp"

struct extent;
struct window;

struct glyph_block {
    Lisp_Object glyph, extent;
};

// Lives for one pass of redisplay, which must not collect garbage.
struct extent_span_view {
    Lisp_Object object; // the buffer or string
    Lisp_Object frame;
    int32_t pos;
    int32_t end; // the next position where an extent begins or ends, or the end of the accessible
                 // region

    // What dresses the character at `pos', the lowest priority first: faces and lists of faces.
    struct covering_face {
        Lisp_Object face;
        int32_t priority;
    };
    Dynarr<covering_face> faces;
    Dynarr<glyph_block> begin_glyphs; // of the extents that begin at `pos'
    Dynarr<glyph_block> end_glyphs;   // of those that end there

    struct {
        bool invisible, invisible_ellipses; // the second: an ellipsis stands for the hidden text
        bool previously_invisible;          // at the position before
        bool ellipses_pending; // the ellipsis of this hidden text has been asked for, or drawn
    } flags;
};

// Whether text is that has VALUE, which is not nil, as its `invisible' property.
bool is_hidden(Lisp_Object value, Lisp_Object invisibility_spec);

extent_span_view* new_extent_fragment(Lisp_Object buffer_or_string, Lisp_Object frame);
void free_extent_fragment(extent_span_view* view);
// Makes VIEW describe POSITION; returns the index, in the face cache of W, of all its faces merged.
int update_extent_fragment(window* w, extent_span_view* view, int position);
