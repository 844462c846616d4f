// Fixups: values that are not known when their bytes are emitted. When the object is written, each
// becomes a number or a relocation for the linker.
#pragma once

#include "expressions.hpp"
#include "fragments.hpp"

struct fixS {
    fixS* fx_next;
    fragS* fx_frag;
    int fx_where; // offset in the fragment's fixed part
    uint8_t fx_size;
    bool fx_pcrel; // the value is a distance from the end of the field
    bool fx_done;  // needs no relocation
    int fx_r_type; // a relocation code of the object library
    symbolS* fx_addsy;
    symbolS* fx_subsy;
    offsetT fx_offset;
    unsigned fx_line;
    const char* fx_file;
};

// The warning for `jmp x` if the symbol x is a number, and for `jmp b-a` if a and b are labels.
constexpr char target_is_distance[] = "target is used as a distance, not as an address";

extern int n_fixups;
// True once the fragments of each section are joined into one list. Later fixups are added to the
// section, not to a subsegment.
extern bool frags_chained;

fixS* fix_new(fragS* fragment, int where, int size, symbolS* add_symbol, offsetT offset, bool pcrel,
              int r_type);
fixS* fix_new_exp(fragS* fragment, int where, int size, const expressionS* value, bool pcrel,
                  int r_type);

// The stages of writing a section's fixups: choose the symbols that they refer to, then store known
// values and make relocations for the rest.
void adjust_reloc_syms(segT segment);
void write_relocs(segT segment);

void print_fixup(const fixS* fixup); // for -D and a debugger, to standard error
