// The program's heap: `malloc' and its relatives for everything that is linked in, shared libraries
// included, and the low storage of Lisp objects. It knows no Lisp.
//
// Blocks lie in the arena, a range behind the program's data and below 2^28 that is written out
// with it when the program is dumped. A dumped program gets blocks of 1 MB and more from the system
// instead.
#pragma once

#include <cstddef>

// A block that lies in the arena whatever its size; null when the arena is full. Do not `realloc'
// it.
void* arena_malloc(size_t size);

// How many bytes of the arena are in use, and how many are not.
size_t arena_use();
size_t arena_room();

// Lets the system have the pages of large free ranges; they come back when they are used.
void give_back_free_memory();

// Releases a block of either kind. Plain `free' does the same, but not in a build with the address
// sanitizer, which keeps the system's `malloc' beside the arena.
void heap_free(void* block);

// The end of the used part of the arena. All behind it is unused, up to the program's `_end'.
char* current_break();

// Call this first in every run, dumped or not.
void startup_heap();

// Set in a dumped program only: mappings are not part of a dump.
extern bool large_blocks_outside;

// Has WARN called when the heap passes 75, 85 and 95 percent of what lies between DATA_START (null:
// the program's first data) and the arena's end. WARN runs in the middle of an allocation, maybe of
// a Lisp object and on any thread: let it remember the text, and tell the user later.
void set_memory_limit_warning(const char* data_start, void (*warn)(const char* text));

// ---- Hooks

// Each does the work of its function when it is set. A run starts with none.
extern void* (*malloc_hook)(size_t size);
extern void* (*realloc_hook)(void* block, size_t size);
extern void (*free_hook)(void* block);

// Moves the end of the heap by INCREMENT bytes and returns where it was; null: refused.
extern void* (*more_core)(ptrdiff_t increment);
extern void (*after_more_core_hook)(); // the heap has grown
