// Fragments: every byte that the assembler emits is appended to the open fragment of the current
// subsegment.
//
// A fragment is a header, followed by its fixed bytes and by room for a variable part, whose size
// is decided when the object is written. Closed fragments do not move.
#pragma once

#include "messages.hpp"
#include "object_library.hpp"

struct symbolS;
struct fixS;
struct broken_word;
struct list_info_struct;

enum relax_stateT : uint8_t {
    rs_open = 0,              // the fixed part is still growing
    rs_fill = 1,              // fr_var bytes, repeated fr_offset times
    rs_align = 2,             // align to 2^fr_offset by repeating fr_var bytes
    rs_align_code = 3,        // align to 2^fr_offset with instructions that do nothing
    rs_org = 4,               // pad up to fr_symbol + fr_offset
    rs_broken_word = 5,       // room for jumps to labels that are too far for a .word
    rs_machine_dependent = 6, // a jump that may grow
    rs_space = 7,             // one byte, repeated fr_symbol times
};

struct fragS {
    addressT fr_address; // of its first byte in its section; final after relaxation
    int fr_fix;          // number of fixed bytes
    fragS* fr_next;
    union {
        symbolS* fr_symbol;
        // For rs_broken_word: the last .word that may need a jump in this fragment (see
        // broken_word). Its next_broken_word is the .word before it.
        broken_word* fr_words;
    };
    int fr_var; // size of one unit of the variable part
    offsetT fr_offset;
    char* fr_opcode; // first byte of a jump, or of a table of jumps
    list_info_struct* line;
    relax_stateT fr_type;
    bool fr_targ;      // the padding is for 16-bit code
    unsigned fr_order; // index in its section, set before relaxation
    // For alignment: padding longer than this is left out; 0: no limit. For a jump: the index in
    // md_relax_table. For rs_org and rs_space: how often the size has changed.
    unsigned fr_subtype;
    // Fragments with the same number fr_run have known distances from each other. fr_run_offset is
    // the distance from the first of them.
    unsigned fr_run;
    addressT fr_run_offset;
    unsigned fr_line;
    const char* fr_file; // with fr_line: the source line of the variable part
    char fr_literal[];
};

// The fragments of one subsegment.
struct frchainS {
    fragS* frch_root;
    fragS* frch_last;
    frchainS* frch_next; // a section's chains are adjacent, ordered by number
    segT frch_seg;
    const char* frch_name; // the section's name; the statistics need it after the section is freed
    int frch_subseg;
    fixS* fix_root; // its fixups; when a section's chains are joined, they move to the section
    fixS* fix_tail;
    char* next_free; // end of the open fragment's bytes
    char* limit;     // end of the open fragment's block
};

extern frchainS* frchain_root;
extern frchainS* frchain_now;
extern fragS* frag_now;
extern segT now_seg;
extern int now_subseg;
extern symbolS* mri_common_symbol;  // the symbol of the open MRI common section, if any
extern addressT abs_section_offset; // location counter of the absolute section
extern fragS zero_address_frag;     // for symbols that are in no other fragment

void frag_init();

void frag_open_chain(); // opens the first fragment of a new chain
void frag_grow_slowly(int count);
void frag_new(int variable_size); // closes the open fragment and opens another
void frag_wane(fragS* fragment);  // removes its variable part

// Makes sure that the next COUNT bytes are in one fragment.
inline void frag_grow(int count)
{
    if (frchain_now->limit - frchain_now->next_free < count || mri_common_symbol) [[unlikely]]
        frag_grow_slowly(count);
}

// Appends COUNT uninitialized bytes to the fixed part.
inline char* frag_more(int count)
{
    frag_grow(count);
    char* bytes = frchain_now->next_free;
    frchain_now->next_free += count;
    return bytes;
}

inline void frag_append_1_char(int byte)
{
    *frag_more(1) = char(byte);
}

// Offset of the next byte in the open fragment, or in the absolute section.
inline addressT frag_now_fix()
{
    if (now_seg == absolute_section)
        return abs_section_offset;
    return addressT(frchain_now->next_free - frag_now->fr_literal);
}

// Ends the open fragment with a variable part. Returns its MAX_CHARS reserved bytes.
char* frag_var(relax_stateT type, int max_chars, int var, unsigned subtype, symbolS* symbol,
               offsetT offset, char* opcode);

// Aligns to 2^POWER bytes, unless the padding is longer than MAX bytes. MAX 0 means no limit.
void frag_align(int power, int fill, unsigned max);
void frag_align_pattern(int power, const char* pattern, int length, unsigned max);
