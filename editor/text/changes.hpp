// Changing buffer text. All changes use these operations, which run the checks, hooks, undo records and
// updates of markers and extents in a fixed order.
#pragma once

#include "core/object.hpp"
#include "text/text.hpp"

enum insertion_flag {
    insert_before_markers_flag = 0x1, // markers at the position move after the new text
    insert_no_lock = 0x2              // do not lock the visited file
};

// POSITION -1 is point. Returns the number of characters inserted; 0 for a killed buffer.
int insert_text_at(buffer* b, int position, const unsigned char* bytes, Lisp_Object string,
                   int offset, int length, int flags);
int insert_bytes_at(buffer* b, int position, const unsigned char* bytes, int length, int flags);
int insert_lisp_string_at(buffer* b, int position, Lisp_Object string, int flags);
int insert_cstring_at(buffer* b, int position, const char* text, int flags);
int insert_byte_char_at(buffer* b, int position, int character, int flags);
int insert_buffer_substring_at(buffer* b, int position, buffer* source, int start, int length,
                               int flags);
void delete_text_range(buffer* b, int from, int to, int flags);
// If REAL is false, the change is not recorded for undo and does not mark the buffer as modified.
void replace_char_at(buffer* b, int position, int character, bool real = true);

void check_buffer_modifiable(buffer* b, int from, int to); // -1, -1: ignores read-only extents
Lisp_Object erase_buffer(Lisp_Object buffer);

// Call this before every change of [START, END). It checks whether the text is read-only, locks the visited file
// and runs the hooks. Locking may run Lisp that changes the text, so START and END are updated. Returns false if
// the buffer was killed.
bool announce_change(buffer* b, int* start, int* end, bool lock);
void run_before_change_hooks(buffer* b, int start, int end);
void run_after_change_hooks(buffer* b, int start, int old_end, int new_end);
// The change hooks in which an error ends the command. In the other change hooks, an error only removes the function
// from the hook, with a warning. A function that is not defined is removed from any hook.
enum class hook_veto { all, before_changes, none };
void bind_hook_veto(hook_veto next); // until the binding stack is unwound

// Prepares a change of [START, END) in place, for transform_text. Hooks may change the text, so START and END
// are updated. Returns false if nothing remains of the range.
bool begin_replacement(buffer* b, int* start, int* end, bool real);

// Changes text in place, as one change. TRANSFORM is called with the address and length of each run of bytes.
template <class Transform>
void transform_text(buffer* b, int start, int end, Transform transform, bool real = true)
{
    if (!begin_replacement(b, &start, &end, real))
        return;
    auto [first, second] = runs_between(b, start, end);
    for (text_run run : {first, second})
        transform(const_cast<unsigned char*>(run.data()), int(run.size()));
    run_after_change_hooks(b, start, end, end);
}

// Changes between these two calls form a group: the change hooks run only once for all of them. A change outside of
// [START, END) ends the group early: from that change on, the hooks run for each change.
int open_change_group(buffer* b, int start, int end);
void close_change_group(buffer* b, int depth);

struct buffer_text_changes {
    int32_t group_depth;
    int32_t begin; // of the group's range; 0: none
    int32_t old_end, new_end;
    int32_t before_signalled;
};
