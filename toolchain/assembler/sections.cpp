// The fragments of each subsegment form a chain. All chains are in one list, those of a section
// side by side.
#include "sections.hpp"

#include "arena.hpp"
#include "input_stack.hpp"
#include "symbols.hpp"

segT text_section, data_section, bss_section, reg_section, expr_section;
frchainS* frchain_root;
frchainS* frchain_now;
segT now_seg;
int now_subseg;

static frchainS** frchain_end;    // the null pointer that ends the list
static frchainS absolute_frchain; // has no room for bytes, so frag_grow() reports every attempt
static segment_info_type* abs_seg_info;
static segment_info_type* und_seg_info;

void subsegs_begin()
{
    frchain_root = frchain_now = nullptr;
    frchain_end = &frchain_root;
    absolute_frchain = {};
    absolute_frchain.frch_seg = absolute_section;
    absolute_frchain.frch_root = absolute_frchain.frch_last = &zero_address_frag;
    now_seg = nullptr;
}

// The library shares the absolute and the undefined section between all files, so we cannot use
// their userdata.
static segment_info_type*& seg_info_slot(segT segment)
{
    if (segment == absolute_section)
        return abs_seg_info;
    if (segment == undefined_section)
        return und_seg_info;
    return reinterpret_cast<segment_info_type*&>(segment->userdata);
}

segment_info_type* seg_info(segT segment)
{
    return seg_info_slot(segment);
}

static void need_seg_info(segT segment)
{
    segment_info_type*& info = seg_info_slot(segment);
    if (!info) {
        info = notes.make<segment_info_type>();
        info->bfd_section = segment;
    }
}

void subseg_change(segT segment, int subsegment)
{
    now_seg = segment;
    now_subseg = subsegment;
    need_seg_info(segment);
}

static frchainS* find_or_make_chain(segT segment, int subsegment)
{
    frchainS*& first = seg_info(segment)->frchainP;
    for (frchainS* c = first; c && c->frch_seg == segment; c = c->frch_next)
        if (c->frch_subseg == subsegment)
            return c;
    frchainS** place = first ? &frchain_root : frchain_end;
    while (*place != first)
        place = &(*place)->frch_next;
    while (*place && (*place)->frch_seg == segment && (*place)->frch_subseg < subsegment)
        place = &(*place)->frch_next;

    auto chain = notes.make<frchainS>();
    chain->frch_seg = segment;
    chain->frch_name = notes.copy(segment->name);
    chain->frch_subseg = subsegment;
    chain->frch_next = *place;
    if (*place == first)
        first = chain;
    if (!*place)
        frchain_end = &chain->frch_next;
    return *place = chain;
}

static void subseg_set_rest(segT segment, int subsegment)
{
    mri_common_symbol = nullptr;
    if (frchain_now && now_seg != absolute_section && now_seg != undefined_section)
        koda_check(frchain_now->frch_last == frag_now);
    subseg_change(segment, subsegment);
    if (segment == absolute_section) {
        frchain_now = &absolute_frchain;
        frag_now = &zero_address_frag;
        return;
    }
    frchain_now = find_or_make_chain(segment, subsegment);
    if (!frchain_now->frch_last)
        return frag_open_chain();
    frag_now = frchain_now->frch_last;
    if (frag_now_fix() == 0) // messages about the fragment name the line where it gets its bytes
        koda_where(&frag_now->fr_file, &frag_now->fr_line);
}

void subseg_set(segT segment, int subsegment)
{
    if (segment != now_seg || subsegment != now_subseg)
        subseg_set_rest(segment, subsegment);
    mri_common_symbol = nullptr;
}

segT subseg_get(const char* name)
{
    if (now_seg && strcmp(now_seg->name, name) == 0)
        return now_seg;
    segT segment = bfd_get_section_by_name(stdoutput, name);
    if (!segment) {
        // The library keeps the pointer and does not copy the name.
        segment = bfd_make_section_old_way(stdoutput, notes.copy(name));
        if (!segment)
            koda_fatal("can't make section %s: %s", name, bfd_errmsg(bfd_get_error()));
    }
    if (!seg_info(segment))
        segment->output_section = segment;
    need_seg_info(segment);
    return segment;
}

segT subseg_new(const char* name, int subsegment)
{
    segT segment = subseg_get(name);
    subseg_set_rest(segment, subsegment);
    return segment;
}

symbolS* section_symbol(segT segment)
{
    segment_info_type* info = seg_info(segment);
    koda_check(info != nullptr);
    if (info->sym)
        return info->sym;
    auto make = symbol_table_frozen ? symbol_create : symbol_new;
    symbolS* symbol = make(segment->name, segment, 0, &zero_address_frag);
    S_CLEAR_EXTERNAL(symbol);
    if (segment->owner)
        symbol->bsym = segment->symbol;
    return info->sym = symbol;
}

void subsegs_print_statistics(FILE* stream)
{
    fputs("frag chains:\n", stream);
    for (frchainS* chain = frchain_root; chain; chain = chain->frch_next) {
        if (chain->frch_subseg != 0 || chain->frch_name[0] == '*')
            continue;
        int count = 0;
        for (fragS* fragment = chain->frch_root; fragment; fragment = fragment->fr_next)
            ++count;
        fprintf(stream, "\n\t%p %-10s\t%10d frags\n", static_cast<void*>(chain), chain->frch_name,
                count);
    }
}
