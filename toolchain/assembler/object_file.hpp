// Writes the fragments to the object file.
#pragma once

#include "expressions.hpp"
#include "fragments.hpp"

// A .word with the distance from the symbol `sub` to the symbol `add`. If that does not fit into 16
// bits, the assembler adds a long jump to `add`, and the word gets the distance from `sub` to this
// jump. The jumps are in a table before the next label.
struct broken_word {
    broken_word* next_broken_word;
    segT segment;
    fragS* frag;
    char* word_goes_here;
    fragS* dispfrag; // the fragment with the jump table; reserve_broken_words() sets it
    symbolS* add;
    symbolS* sub;
    offsetT addnum;
    int added; // 0: it fits; 1: has its own jump; 2: shares that of `use_jump`
    broken_word* use_jump;
    addressT jump; // address of its own jump
    const char* file;
    unsigned line;
};

void queue_broken_word(char* bytes, const expressionS& difference);
void reserve_broken_words(); // call before each label: makes room for the jumps of earlier .words

void write_object_file();
void write_print_statistics();

void record_alignment(segT segment, int power);
// Stores the low COUNT bytes of VALUE. Bytes after the fourth repeat its sign.
void number_to_chars_littleendian(char* bytes, offsetT value, int count);
