// The buffer record: a text, its accessible region, its markers, and slots for the values of per-buffer
// variables.
#pragma once

#include "core/object.hpp"
#include "text/visited_file.hpp"

struct marker;
struct buffer_text_changes;

// Positions start at 1. The gap is before the character at the position gap_start.
struct buffer_text_store {
    unsigned char* data;
    int32_t gap_start;
    int32_t end_byte;
    int32_t end_char;
    int32_t gap_size;
    int32_t modify_count;
    int32_t save_count; // less than modify_count if the text is modified
    buffer_text_changes* changes;
};

// Keep this order, because Lisp sees it: `buffer-local-variables' returns the variables in reverse order.
struct buffer_slots {
    Lisp_Object name; // nil after the buffer was killed
    Lisp_Object file_name, directory, backed_up, saved_size, auto_save_file_name, read_only, mark,
        local_variables, major_mode, mode_name, modeline_format, local_keymap, abbrev_table,
        syntax_table, case_fold_search, tab_width, fill_column, left_margin, auto_fill_function,
        file_type, case_down_table, case_up_table, case_canonical_table, case_equivalence_table,
        truncate_lines, ctl_arrow, selective_display, selective_display_ellipses, overwrite_mode,
        abbrev_mode, undo_list, dedicated_frame, file_format, point_marker, point_before_scroll,
        file_truename, invisibility_spec, generated_modeline_string, modeline_extent_cache;
};
constexpr int buffer_slot_count = sizeof(buffer_slots) / sizeof(Lisp_Object);
static_assert(buffer_slot_count == 40);

struct buffer : lcrecord_head, buffer_slots {
    buffer_text_store own_text;
    buffer_text_store* text;
    int32_t point_byte, point_char;
    int32_t begv_byte, begv_char; // the start of the accessible region
    int32_t zv_byte, zv_char;     // the end of the accessible region
    int32_t extent_change_count;
    int32_t local_flags;        // the bits of the slots that have a local value
    int32_t unchanged_at_start; // characters unchanged since the last redisplay; -1: all
    int32_t unchanged_at_end;   // the same at the end; undefined if all are unchanged
    low_ptr<marker> marker_chain;
    int32_t advancing_markers; // how many markers move forward when text is inserted at them
    Lisp_Object extent_info;
    low_ptr<buffer> base_buffer;
    Lisp_Object indirect_children;
    visited_file visited;
    int64_t autosave_failure_time;
    int32_t autosave_modify_count;
    bool auto_save_begins_anew; // auto-save even if saved_size is negative
    int32_t window_start_memo;
    static record_type_pair type;

    bool live() const { return name != nil; }
};

extern buffer* current_buffer_record;
extern buffer* buffer_default_template; // each slot holds its variable's default value
extern buffer buffer_local_slot_modes;  // each slot holds an integer, explained in buffer_slots.cpp
extern buffer* buffer_slot_symbols;     // each slot holds its variable, or nil
extern Lisp_Object buffer_name_list;    // ((NAME . BUFFER) ...) for all live buffers

inline Lisp_Object buffer_to_lisp(const buffer* b)
{
    return b ? to_lisp(b) : nil;
}
inline bool is_killed_buffer(Lisp_Object x)
{
    return is<buffer>(x) && !as<buffer>(x)->live();
}
inline bool is_modified(const buffer* b)
{
    return b->text->save_count < b->text->modify_count;
}

void make_buffer_current(buffer* b);
// The live buffer that OBJECT is or names. If there is none, signals an error or returns nil.
Lisp_Object lookup_buffer(Lisp_Object object, bool error);
buffer* buffer_from_arg(Lisp_Object object, bool accept_name); // nil: the current one
void reset_buffer_local_slots(buffer* b, bool all);   // ALL false: keep `permanent-local' ones
void fill_buffer_slots(buffer* b, Lisp_Object value); // also clears the other fields

Lisp_Object current_buffer();
Lisp_Object set_buffer(Lisp_Object object);
Lisp_Object get_buffer(Lisp_Object buffer_or_name); // nil if there is none
Lisp_Object get_buffer_create(Lisp_Object name);
Lisp_Object record_buffer(Lisp_Object buffer); // marks it as the most recently used one
Lisp_Object other_buffer(Lisp_Object buffer, Lisp_Object frame, Lisp_Object visible_ok);
Lisp_Object set_buffer_modified_p(Lisp_Object flag, Lisp_Object buffer);
