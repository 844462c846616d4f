// Faces, and each window's cache of their values.
#pragma once

#include "core/dynarr.hpp"
#include "display/specifier.hpp"

struct extent_span_view;

enum class face_property {
    foreground,
    background,
    font,
    display_table,
    background_pixmap,
    underline,
    strikethru,
    highlight,
    dim,
    blinking,
    reverse,
    count,
};

struct face : lcrecord_head {
    Lisp_Object face_name, face_doc;
    int32_t face_flags; // bit 0: changed since the last redisplay
    Lisp_Object property_specs[int(face_property::count)];
    Lisp_Object face_plist;
    Lisp_Object font_warned;
    static record_type_pair type;
};

constexpr int property_bit(face_property property)
{
    return 1 << int(property);
}

// Return the bit of a boolean property in face_cache_element::attribute_bits.
constexpr uint8_t attribute_of(face_property property)
{
    return uint8_t(1 << (int(property) - int(face_property::underline)));
}
enum face_attribute : uint8_t {
    attribute_underline = attribute_of(face_property::underline),
    attribute_strikethru = attribute_of(face_property::strikethru),
    attribute_highlight = attribute_of(face_property::highlight),
    attribute_dim = attribute_of(face_property::dim),
    attribute_blinking = attribute_of(face_property::blinking),
    attribute_reverse = attribute_of(face_property::reverse),
};

// The look of text in one face, or in several merged ones. Missing values are the unbound marker.
struct face_cache_element {
    Lisp_Object cached_face; // the unbound marker for merged faces
    Lisp_Object fg_color, bg_color, font_inst, display_table_instance, bg_pixmap_instance;
    Dynarr<int> merged_indices; // of the merged elements, highest priority first
    uint16_t specified_bits;    // the properties that the face itself specifies (property_bit)
    uint8_t attribute_bits;
    bool changed;      // since the window was last drawn
    bool updated;      // looked up in this pass of redisplay
    bool font_current; // the font was looked up in this pass of redisplay

    bool has(face_attribute attribute) const { return attribute_bits & attribute; }
    // The colours to draw with on window systems. Terminals reverse colours themselves.
    Lisp_Object foreground() const { return has(attribute_reverse) ? bg_color : fg_color; }
    Lisp_Object background() const { return has(attribute_reverse) ? fg_color : bg_color; }
};
using face_cache = Dynarr<face_cache_element>;

constexpr int default_face_index = 0, modeline_face_index = 1;

extern Lisp_Object default_face_object, modeline_face_object, left_margin_face_object,
    right_margin_face_object, text_cursor_face_object, pointer_face_object;

Lisp_Object find_face(Lisp_Object face_or_name);
Lisp_Object get_face(Lisp_Object face_or_name);
Lisp_Object make_face(Lisp_Object name, Lisp_Object doc, Lisp_Object temporary);
face_property face_property_of(Lisp_Object symbol); // face_property::count if there is none
inline bool is_boolean_property(face_property property)
{
    return property >= face_property::underline && property <= face_property::reverse;
}
// Return the value of a face property in DOMAIN. If even the fallback has no font, warn once and
// return null_font_instance.
Lisp_Object instantiate_face_property(Lisp_Object face, face_property property,
                                      Lisp_Object matchspec, Lisp_Object domain, errb_mode errb,
                                      bool no_fallback, int depth);
void note_face_property_changed(Lisp_Object face, Lisp_Object property, Lisp_Object locale);
void refresh_frame_face_properties(frame* f); // passes the default face's properties to the widget
inline Lisp_Object face_spec(Lisp_Object f, face_property property)
{
    return as<face>(f)->property_specs[int(property)];
}

int face_cache_index_for_face(window* w, Lisp_Object face);
int face_cache_index_for_extents(window* w, extent_span_view* view);
struct font_instance* face_cache_font(window* w, int index); // updates the font first
void reset_face_cache(window* w);
void mark_face_cache_not_updated(window* w); // call before the window is redrawn
void mark_face_cache_clean(window* w);       // call after the window is redrawn
void mark_all_faces_unchanged();             // call after a complete pass of redisplay
void mark_face_cache(face_cache* cache, mark_function mark);
void free_face_cache(face_cache* cache);
void define_face_cache_symbols();
void default_face_metrics(Lisp_Object domain, int* ascent, int* descent, int* height, int* width,
                          bool* proportional); // each pointer may be null
void default_face_char_metrics(Lisp_Object domain, int* height, int* width);
// These call the Lisp library to set up faces.
void init_global_faces();          // for the first device on a window system
void init_device_faces(device* d); // for each new device
void init_frame_faces(frame* f);
