// Extents: ranges of a buffer's or string's text that have properties and move with the text.
//
// An extent's object is its buffer or string, or t if the extent is destroyed. A detached extent has no range, but
// may have an object. The properties of an extent with a parent are read from and written to the root of its chain of
// parents. Each extent has its own range, object, parent and children.
#pragma once

#include "core/object.hpp"

// Rare properties. An extent gets this record when one of them is set.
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
// E's own record, or one with default values.
const extent_auxiliary& extent_aux(const extent* e);
extent_auxiliary& extent_aux_force(extent* e);
Lisp_Object* extent_plist_place(extent* e); // the place of E's own property list
inline const extent_auxiliary& root_aux(const extent* e)
{
    return extent_aux(extent_root_ancestor(e));
}
Lisp_Object extent_root_plist_get(const extent* e, Lisp_Object property); // nil if absent

// ---- Arguments of primitives

enum class extent_need { nothing, object, attachment };
extent* extent_from_arg(Lisp_Object x, extent_need need = extent_need::nothing);
void check_extent(Lisp_Object x);                     // accepts destroyed ones
Lisp_Object buffer_or_string_from_arg(Lisp_Object x); // nil: the current buffer

// ---- Placing extents

// Makes E cover this range, and records that for undo if E was detached or in another object. The caller must
// check the positions.
void place_extent(extent* e, int start, int end, Lisp_Object object);
void attach_extent(extent* e, int start, int end); // E must be detached; attaches it to its object
void detach_extent(extent* e);
// E must be attached. The new ends are memory indices.
void move_extent_ends(extent* e, int start_index, int end_index);
void undo_record_if_duplicable(const extent* e, bool attached);
void store_extent_openness(extent* e, bool start_open, bool end_open);
void set_parent_of_extent(extent* e, extent* parent);
void add_child_to_parent(extent* e); // E's parent must be set already

// Whether A and B have equal properties. Ignores their ranges, `mouse-face', `invisible' and `read-only'.
bool extents_have_equal_properties(extent* a, extent* b, int depth = 0);

// A new extent of OBJECT with SOURCE's properties. If START is -1, it is detached.
extent* copy_extent_internal(extent* source, int start, int end, Lisp_Object object);

// Call this after undo has copied text from OFFSET in STRING to POSITION in BUFFER. Removes the text properties that
// the copy has, but the text in STRING does not.
void drop_inherited_text_properties(Lisp_Object buffer, int position, int length,
                                    Lisp_Object string, int offset);

// If E stores a text property, adds this property to the text between START and END. Returns whether E stores one.
bool paste_text_property(extent* e, int start, int end, Lisp_Object object);

// ---- Redisplay

// Makes redisplay draw E again, and with DESCENDANTS also the extents that share its properties.
void notify_extent_display_change(extent* e, bool descendants, bool invisibility);
// The same, but does nothing if E has no visible effect.
void notify_extent_display_change_if_shown(extent* e, bool descendants, bool invisibility);

// The extent that currently shows its mouse face, or nil.
extern Lisp_Object highlighted_extent_memo;
extern int mouse_highlight_priority;

// ---- Properties. The caller must check the extent

Lisp_Object extent_property_value(extent* e, Lisp_Object property, Lisp_Object default_value);
Lisp_Object extent_property_list(extent* e);
// Returns VALUE. If VALUE causes an error, the user can replace it in the debugger: then returns the new value.
Lisp_Object store_extent_property(extent* e, Lisp_Object property, Lisp_Object value);
// Converts the VALUE of a face property to the form that extent_property_value returns, for comparisons.
Lisp_Object property_filter_value(Lisp_Object property, Lisp_Object value);
void detach_extent_recording(extent* e); // detaches E, and records this for undo
void destroy_extent(extent* e);
