// Recording changes in buffer-undo-list, newest first, and undoing them.
//
// The entries: nil between two commands; (START . END) for inserted text; (TEXT . POSITION) for
// deleted text, POSITION being negative when point was at its end; an integer for point before a
// command; (t HIGH . LOW), the visited file's time, for the first change since it was saved; an
// extent that was attached; (EXTENT START END) for one that was detached. A list of t records
// nothing. What a program changes has no records: undoing leaves it alone.
#pragma once

#include "core/object.hpp"

struct buffer;

extern int undo_in_progress;

// Who changes the texts: a command of the user, a program such as a process that writes, or one that
// a command waits for, whose changes are the command's.
enum class change_author { command, program, awaited_program };
void bind_change_author(change_author next); // until the binding stack is unwound

// The text that a change of [START, END) is about to remove. Copying its properties may run Lisp
// that changes or kills the buffer: START and END then tell what is left of the range.
Lisp_Object copy_text_for_undo(buffer* b, int* start, int* end);

Lisp_Object undo_boundary(); // between two commands
void undo_record_insertion(buffer* b, int start, int length);
void undo_record_deletion(buffer* b, int start, Lisp_Object text);
void undo_record_replacement(buffer* b, int start, Lisp_Object text);
void undo_record_extent(const extent* e, bool attached);
// The file was written again within the second that stands for the text it had: no older state of B is
// the saved one any more.
void undo_forget_saved_states(buffer* b);
// LIST without what is too old to keep, both sizes in bytes. Works on marked lists.
Lisp_Object trim_undo_list(Lisp_Object list, int minimum, int maximum);
