// Extents: ranges of a buffer's or string's text that have properties and stay with their text.
//
// An extent is attached, detached (no range; it may still belong to a buffer or string) or
// destroyed (its object is t). One with a parent looks like its parent: all its properties are read
// from and written to the root of the chain of parents. Its range, its object, its parent and its
// children are its own.
#pragma once

#include "core/object.hpp"

// The rarer properties; an extent has this record once one of them was set.
struct extent_auxiliary : lcrecord_head {
    Lisp_Object begin_glyph, end_glyph, parent, children, invisible, read_only, mouse_face;
    int32_t priority;
    static record_type_pair type;
};

inline bool extent_detached_p(const extent* e)
{
    return e->start < 0;
}
inline bool extent_destroyed_p(const extent* e)
{
    return e->object == t;
}
int extent_start_pos(const extent* e);
int extent_end_pos(const extent* e);

extent* extent_root_ancestor(const extent* e);
// E's own record, or one with the default values.
const extent_auxiliary& extent_aux(const extent* e);
extent_auxiliary& extent_aux_force(extent* e);
Lisp_Object* extent_plist_place(extent* e); // of E's own property list
inline const extent_auxiliary& root_aux(const extent* e)
{
    return extent_aux(extent_root_ancestor(e));
}
Lisp_Object extent_root_plist_get(const extent* e, Lisp_Object property); // nil when absent

// ---- Arguments of primitives

enum class extent_need { nothing, object, attachment };
extent* extent_from_arg(Lisp_Object x, extent_need need = extent_need::nothing);
void check_extent(Lisp_Object x);                     // destroyed ones included
Lisp_Object buffer_or_string_from_arg(Lisp_Object x); // nil: the current buffer

// ---- Placing extents

// The caller has checked the positions. Only place_extent records an attachment for undo.
void place_extent(extent* e, int start, int end, Lisp_Object object);
void attach_extent(extent* e, int start, int end); // a detached one, in its object
void detach_extent(extent* e);
void move_extent_ends(extent* e, int start_index,
                      int end_index); // memory indices, of an attached one
void undo_record_if_duplicable(const extent* e, bool attached);
void store_extent_openness(extent* e, bool start_open, bool end_open);
void set_parent_of_extent(extent* e, extent* parent);
void add_child_to_parent(extent* e); // that E has as its parent already

// Whether they look and behave the same, wherever they are.
bool extents_have_equal_properties(extent* a, extent* b, int depth = 0);

// SOURCE's properties on a new extent of OBJECT, detached when START is -1.
extent* copy_extent_internal(extent* source, int start, int end, Lisp_Object object);

// Text that was put into BUFFER at POSITION loses the text properties that came from its neighbours,
// unless all of it has them in STRING, where it stands at OFFSET.
void drop_inherited_text_properties(Lisp_Object buffer, int position, int length,
                                    Lisp_Object string, int offset);

// Gives the text the text property of E, so that it joins the runs around it. False: E carries
// none.
bool paste_text_property(extent* e, int start, int end, Lisp_Object object);

// ---- Redisplay

// With DESCENDANTS also for all that look like E.
void notify_extent_display_change(extent* e, bool descendants, bool invisibility);
// Nothing when E shows nothing.
void notify_extent_display_change_if_shown(extent* e, bool descendants, bool invisibility);

// The extent that shows its mouse face now, or nil.
extern Lisp_Object highlighted_extent_memo;
extern int mouse_highlight_priority;

// ---- Properties, with E already checked

Lisp_Object extent_property_value(extent* e, Lisp_Object property, Lisp_Object default_value);
Lisp_Object extent_property_list(extent* e);
// The value, or the one that an error handler put in its place.
Lisp_Object store_extent_property(extent* e, Lisp_Object property, Lisp_Object value);
// VALUE as extent_property_value gives it, to be compared with that.
Lisp_Object property_filter_value(Lisp_Object property, Lisp_Object value);
void detach_extent_recording(extent* e); // for undo
void destroy_extent(extent* e);
