// Warns the user when the heap is nearly full.
#pragma once

// A callback for set_memory_limit_warning(). Only stores TEXT, because it runs during an allocation.
void memory_warning_text(const char* text);

// Makes a Lisp warning from the stored text. Call it after each collection.
void queue_memory_warning();
