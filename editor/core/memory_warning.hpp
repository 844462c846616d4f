// Warns the user when the heap is nearly full.
#pragma once

// For set_memory_limit_warning. It runs during an allocation, so it only stores TEXT.
void memory_warning_text(const char* text);

// Makes a Lisp warning from the stored text. Call it after each collection.
void queue_memory_warning();
