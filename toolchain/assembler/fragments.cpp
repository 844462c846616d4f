// Each subsegment allocates its fragments in blocks, which are never freed. When a block is full,
// the open fragment is closed, and another one begins in a new block.
#include "fragments.hpp"

#include "input_stack.hpp"
#include "listing.hpp"
#include "sections.hpp"

#include <algorithm>
#include <cstring>
#include <libiberty/libiberty.h>

fragS zero_address_frag;
fragS* frag_now;
symbolS* mri_common_symbol;
addressT abs_section_offset;

constexpr int chunksize = 5000; // least number of bytes in a block of fragments

void frag_init()
{
    zero_address_frag.fr_type = rs_fill;
}

// Rounds POSITION up to the alignment of a fragment header.
static char* header_place(char* position)
{
    auto address = reinterpret_cast<uintptr_t>(position);
    return position + (-address & (alignof(fragS) - 1));
}

// A run is a row of fragments with known distances. FRAGMENT continues the run of LAST, or starts a
// new one if the size of LAST is not known yet.
static void continue_run(fragS* fragment, const fragS* last)
{
    static unsigned runs;
    if (last && last->fr_type == rs_fill) {
        fragment->fr_run = last->fr_run;
        fragment->fr_run_offset = last->fr_run_offset + addressT(last->fr_fix) +
                                  addressT(last->fr_offset) * addressT(last->fr_var);
    } else {
        fragment->fr_run = ++runs;
    }
}

// Appends an empty fragment that has room for COUNT bytes.
static void open_frag(int count)
{
    frchainS* chain = frchain_now;
    char* place = chain->next_free ? header_place(chain->next_free) : nullptr;
    auto needed = ptrdiff_t(sizeof(fragS)) + count;
    if (!place || chain->limit - place < needed) {
        size_t size = std::max<size_t>(chunksize, sizeof(fragS) + size_t(count) * 2);
        place = static_cast<char*>(xmalloc(size));
        chain->limit = place + size;
    }
    auto fragment = new (place) fragS();
    chain->next_free = fragment->fr_literal;
    koda_where(&fragment->fr_file, &fragment->fr_line);
    fragment->line = listing_tail;
    continue_run(fragment, chain->frch_last);
    if (chain->frch_last)
        chain->frch_last->fr_next = fragment;
    else
        chain->frch_root = fragment;
    chain->frch_last = frag_now = fragment;
}

void frag_open_chain()
{
    open_frag(0);
}

void frag_new(int variable_size)
{
    koda_check(frag_now == frchain_now->frch_last && frag_now->fr_type != rs_open);
    frag_now->fr_fix = int(frag_now_fix()) - variable_size;
    open_frag(1);
}

void frag_wane(fragS* fragment)
{
    fragment->fr_type = rs_fill;
    fragment->fr_offset = 0;
    fragment->fr_var = 0;
}

// The absolute section and common sections cannot hold bytes.
static void leave_section_without_bytes()
{
    if (now_seg == absolute_section) {
        koda_bad("attempt to allocate data in absolute section");
        subseg_set(text_section, 0);
    }
    if (mri_common_symbol) {
        koda_bad("attempt to allocate data in common section");
        mri_common_symbol = nullptr;
    }
}

void frag_grow_slowly(int count)
{
    leave_section_without_bytes();
    if (frchain_now->limit - frchain_now->next_free >= count)
        return;
    frag_wane(frag_now);
    frag_now->fr_fix = int(frag_now_fix());
    open_frag(count);
}

char* frag_var(relax_stateT type, int max_chars, int var, unsigned subtype, symbolS* symbol,
               offsetT offset, char* opcode)
{
    char* bytes = frag_more(max_chars);
    frag_now->fr_var = var;
    frag_now->fr_type = type;
    frag_now->fr_subtype = subtype;
    frag_now->fr_symbol = symbol;
    frag_now->fr_offset = offset;
    frag_now->fr_opcode = opcode;
    koda_where(&frag_now->fr_file, &frag_now->fr_line);
    frag_new(max_chars);
    return bytes;
}

void frag_align_pattern(int power, const char* pattern, int length, unsigned max)
{
    if (now_seg == absolute_section) {
        addressT aligned = (abs_section_offset + (1u << power) - 1) & -(1u << power);
        if (max == 0 || aligned - abs_section_offset <= max)
            abs_section_offset = aligned;
        return;
    }
    memcpy(frag_var(rs_align, length, length, max, nullptr, power, nullptr), pattern,
           size_t(length));
}

void frag_align(int power, int fill, unsigned max)
{
    char byte = char(fill);
    frag_align_pattern(power, &byte, 1, max);
}
