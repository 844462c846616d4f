// Memory for buffer text: large blocks, each with one pointer to it (its anchor), which is updated when
// the block moves.
//
// In a dumped program each block is a separate mapping, so killing a buffer returns its memory at once.
// Blocks made before the dump are on the heap. The functions below accept both kinds.
#pragma once

#include <cstddef>

// Must be called in every run, before the first buffer is created.
void startup_relocating_allocator();

// Both functions return the block's address, or null if there is no memory. In that case, relocatable_alloc
// has set the anchor to null, and relocatable_resize has changed nothing.
unsigned char* relocatable_alloc(unsigned char** anchor, size_t size);
unsigned char* relocatable_resize(unsigned char** anchor, size_t size);

void relocatable_free(unsigned char** anchor); // sets the anchor to null

extern int mmap_hysteresis; // extra bytes for each mapping

// Statistics of the mappings, in the order in which they are reported.
struct mapping_counters {
    long times_mapped, pages_mapped, times_unmapped, times_remapped;
    long didnt_copy;      // blocks that were resized within their pages
    long pages_copied;    // pages that were moved to a larger mapping
    long average_bumpval; // the mean change of size in bytes
    long wastage;         // bytes mapped but not asked for
    long live_pages;
    long had_to_look_up_address;
    long hash_table_worked; // look-ups that did not search the list of mappings
    long addrlist_size;
};
extern mapping_counters text_mapping_counters;
