// Relaxation: finds the sizes of variable parts and the addresses of fragments.
#pragma once

#include "object_file.hpp"
#include "sections.hpp"

void relax_sections();

// Reports an error if the size of the variable part is invalid.
void check_final_size(fragS* fragment);

inline fragS* first_fragment(segT segment)
{
    frchainS* chain = seg_info(segment)->frchainP;
    return chain ? chain->frch_root : nullptr;
}

template <class F> void for_sections(F use)
{
    for (segT segment = stdoutput->sections; segment; segment = segment->next)
        use(segment);
}

// TABLE is a table of long jumps for .words (see broken_word). Calls USE for each .word that
// belongs to TABLE, even if that .word needs no jump.
template <class F> void for_words_of(const fragS* table, F use)
{
    for (broken_word* word = table->fr_words; word && word->dispfrag == table;
         word = word->next_broken_word)
        use(word);
}
