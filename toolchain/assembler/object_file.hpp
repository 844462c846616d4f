// From fragments to the object file.
#pragma once

#include "expressions.hpp"
#include "fragments.hpp"

// A 16-bit difference of two symbols that may turn out too far apart. It then leads to a long
// jump, in a table of such jumps behind the next label.
struct broken_word {
    broken_word* next_broken_word;
    segT segment;
    fragS* frag;
    char* word_goes_here;
    fragS* dispfrag; // the fragment with the jumps; none before the next label
    symbolS* add;
    symbolS* sub;
    offsetT addnum;
    int added;             // 0: it fits; 1: has a jump of its own; 2: uses that of...
    broken_word* use_jump; // ...this one
    addressT jump;         // where its own jump stands
    const char* file;
    unsigned line;
};

void queue_broken_word(char* bytes, const expressionS& difference);
void reserve_broken_words(); // at a label: room for the jumps of the words before it

void write_object_file();
void write_print_statistics();

void record_alignment(segT segment, int power);
// The low COUNT bytes of VALUE; what goes beyond its 32 bits continues with the sign.
void number_to_chars_littleendian(char* bytes, offsetT value, int count);
