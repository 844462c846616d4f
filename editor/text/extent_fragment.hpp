// How extents affect the display of a piece of text in which no extent starts or ends.
#pragma once

#include "core/dynarr.hpp"

struct buffer;
struct extent;
struct window;

struct glyph_block {
    Lisp_Object glyph, extent;
};

// Nothing protects the Lisp objects in this record from the collector, so it is used only during redisplay,
// which does not collect.
struct extent_span_view {
    Lisp_Object object; // the buffer or string
    Lisp_Object frame;
    int32_t pos;
    int32_t end; // where the next extent starts or ends, or the accessible region ends

    // Faces and lists of faces for the character at `pos', in order of increasing priority.
    struct covering_face {
        Lisp_Object face;
        int32_t priority;
    };
    Dynarr<covering_face> faces;
    Dynarr<glyph_block> begin_glyphs; // of extents that start at `pos'
    Dynarr<glyph_block> end_glyphs;   // of extents that end at `pos'

    struct {
        bool invisible;
        bool invisible_ellipses;   // an ellipsis must be drawn for the hidden text
        bool previously_invisible; // the value of `invisible' at the previous position
        bool ellipses_pending;     // this hidden text already has its ellipsis: don't draw another
    } flags;
};

// Whether text is hidden if its `invisible' property is VALUE, which is not nil.
bool is_hidden(Lisp_Object value, Lisp_Object invisibility_spec);
// Whether the character at POSITION has a property `invisible' that hides it.
bool is_hidden_at(const buffer* b, int position);

extent_span_view* new_extent_fragment(Lisp_Object buffer_or_string, Lisp_Object frame);
void free_extent_fragment(extent_span_view* view);
// Makes VIEW describe POSITION. Returns the index of the merged faces in the face cache of W.
int update_extent_fragment(window* w, extent_span_view* view, int position);
