// Sections, and the numbered subsegments that collect their bytes.
#pragma once

#include "fragments.hpp"

// The assembler's own data for a section.
struct segment_info_type {
    frchainS* frchainP; // the section's first chain
    bool bss;           // has no contents
    unsigned dot;       // size so far, for a section of stab strings
    fixS* fix_root;     // the section's fixups, once the chains are joined
    fixS* fix_tail;
    segT bfd_section;
    symbolS* sym; // the section's symbol, made when it is needed
    char* stabu;  // the header entry of a .stab section, or null; elf_frob_file() completes it
};

void subsegs_begin();

segment_info_type* seg_info(segT segment);
void subseg_change(segT segment, int subsegment); // sets now_seg and now_subseg, not frag_now
void subseg_set(segT segment, int subsegment);
segT subseg_get(const char* name);                 // finds or makes the section
segT subseg_new(const char* name, int subsegment); // also makes the subsegment current
symbolS* section_symbol(segT segment);
void subsegs_print_statistics(FILE* stream);

// On destruction, returns to the subsegment that was current on construction.
class section_keeper {
public:
    ~section_keeper() { subseg_set(segment, subsegment); }
    segT segment = now_seg;
    int subsegment = now_subseg;
};
