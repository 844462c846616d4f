// Sections, and the numbered subsegments in which their bytes are collected.
#pragma once

#include "fragments.hpp"

// What the assembler remembers of a section.
struct segment_info_type {
    frchainS* frchainP; // the section's first chain
    bool bss;           // has no contents
    unsigned dot;       // bytes in a section of debugging strings so far
    fixS* fix_root;     // once the chains are joined
    fixS* fix_tail;
    segT bfd_section;
    symbolS* sym; // the section's symbol, made when it is needed
    char* stabu;  // the first entry of a section of debugging entries
};

void subsegs_begin();

segment_info_type* seg_info(segT segment);
void subseg_change(segT segment, int subsegment); // only names the place
void subseg_set(segT segment, int subsegment);
segT subseg_get(const char* name);                 // finds or makes the section
segT subseg_new(const char* name, int subsegment); // the same, and goes there
symbolS* section_symbol(segT segment);
void subsegs_print_statistics(FILE* stream);

// Goes back to the subsegment that was current when it was made.
class section_keeper {
public:
    ~section_keeper() { subseg_set(segment, subsegment); }
    segT segment = now_seg;
    int subsegment = now_subseg;
};
