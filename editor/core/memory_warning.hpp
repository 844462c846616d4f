// Tells the user that the heap fills up.
#pragma once

// For set_memory_limit_warning. It is called in the middle of an allocation and only remembers
// TEXT.
void memory_warning_text(const char* text);

// Makes a Lisp warning of what was remembered. Call it after each collection: Lisp cannot fill the
// heap without one.
void queue_memory_warning();
