// Relaxation: the variable parts of the fragments find their sizes, the fragments their addresses.
#pragma once

#include "object_file.hpp"
#include "sections.hpp"

void relax_sections();

// Tell what is wrong with the size that was found.
void check_settled_size(fragS* fragment);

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

// The words whose long jumps stand in TABLE.
template <class F> void for_words_of(const fragS* table, F use)
{
    for (broken_word* word = table->fr_words; word && word->dispfrag == table;
         word = word->next_broken_word)
        use(word);
}
