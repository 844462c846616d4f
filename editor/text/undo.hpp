// Recording changes in `buffer-undo-list' (see its documentation in buffer_slots.cpp), and undoing them. Changes by
// subprocesses and timeouts are recorded only while a command waits for them.
#pragma once

#include "core/object.hpp"

struct buffer;

extern int undo_in_progress;

// Who changes text: a user's command, or a program such as a process that writes output. If a command waits
// for the program, the changes belong to the command.
enum class change_author { command, program, awaited_program };
void bind_change_author(change_author next); // until the binding stack is unwound

// Returns the text that a change of [START, END) will remove. Copying its properties may run Lisp that
// changes or kills the buffer, so START and END are updated.
Lisp_Object copy_text_for_undo(buffer* b, int* start, int* end);

Lisp_Object undo_boundary(); // marks the end of a command's changes
void undo_record_insertion(buffer* b, int start, int length);
void undo_record_deletion(buffer* b, int start, Lisp_Object text);
void undo_record_replacement(buffer* b, int start, Lisp_Object text);
void undo_record_extent(const extent* e, bool attached);
// Call this when the contents of the visited file change. Then undo does not mark B as unmodified when it restores a
// text that was saved earlier.
void undo_forget_saved_states(buffer* b);
// Removes the oldest records from LIST. MINIMUM works like `undo-threshold', MAXIMUM like `undo-high-threshold'.
// Can be called while the collector marks LIST.
Lisp_Object trim_undo_list(Lisp_Object list, int minimum, int maximum);
