// The program's heap. Its `malloc' and related functions serve shared libraries too.
//
// The arena is a range of addresses after the program's data. All are below 2^28, as the addresses
// of Lisp objects must be. A dump writes the arena to the new program file. `malloc' allocates in the
// arena too, except large blocks if `large_blocks_outside' is set.
#pragma once

#include <cstddef>

// Allocates a block in the arena, even a large one. Returns null if the arena is full. Do not
// `realloc' the block: that can move it out of the arena.
void* arena_malloc(size_t size);

// The numbers of used and unused bytes in the arena.
size_t arena_use();
size_t arena_room();

// Returns the pages of large free ranges to the system.
void give_back_free_memory();

// Releases a block from arena_malloc() or `malloc'. Do not use `free' for blocks from
// arena_malloc(): with the address sanitizer, it cannot release them.
void heap_free(void* block);

// The end of the used part of the arena.
char* current_break();

// Call this first at every start, also when the program starts from a dump.
void startup_heap();

// Whether `malloc' places blocks of 1 MB and more outside the arena. The program that makes a dump
// must not do this, because a dump contains only the arena.
extern bool large_blocks_outside;

// Calls WARN when the heap exceeds 75, 85 and 95 percent of the range from DATA_START (null: the
// program's first data) to the arena's end. Above 95 percent, calls WARN each time the heap grows.
// WARN runs during an allocation, so it should only store the text.
void set_memory_limit_warning(const char* data_start, void (*warn)(const char* text));

// ---- Hooks

// A hook that is set replaces the function it is named after. None is set at start-up.
extern void* (*malloc_hook)(size_t size);
extern void* (*realloc_hook)(void* block, size_t size);
extern void (*free_hook)(void* block);

// Moves the end of the heap by INCREMENT bytes and returns the old end; null: refused.
extern void* (*more_core)(ptrdiff_t increment);
extern void (*after_more_core_hook)(); // called after the heap has grown
