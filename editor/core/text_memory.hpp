// Memory for the text of buffers: large blocks, each known by the one pointer to it (its anchor),
// which follows the block when it moves. It knows no Lisp.
//
// In a dumped program each block is a mapping of its own, so that killing a buffer gives its memory
// back at once. Blocks made before the dump lie on the heap; both kinds are released and resized
// alike.
#pragma once

#include <cstddef>

// Call this in every run, before the first buffer is made.
void startup_relocating_allocator();

// Both return the block's address, or null when there is no memory: then a new block's anchor is
// null, and a block that was to be resized is as it was.
unsigned char* relocatable_alloc(unsigned char** anchor, size_t size);
unsigned char* relocatable_resize(unsigned char** anchor, size_t size);

void relocatable_free(unsigned char** anchor); // leaves the anchor null

extern int mmap_hysteresis; // extra bytes for each mapping

// What the mappings did so far, in the order in which it is reported.
struct mapping_counters {
    long times_mapped, pages_mapped, times_unmapped, times_remapped;
    long didnt_copy;      // resized within the pages they had
    long pages_copied;    // carried over into a larger mapping
    long average_bumpval; // the mean change of size in bytes
    long wastage;         // bytes mapped but not asked for
    long live_pages;
    long had_to_look_up_address;
    long hash_table_worked; // look-ups that needed no walk
    long addrlist_size;
};
extern mapping_counters text_mapping_counters;
