// Memory regions and program headers.
#include "messages.hpp"
#include "script_commands.hpp"
#include "segments.hpp"

#include <cctype>
#include <cstring>

std::vector<memory_region*> memory_regions;
static std::vector<lang_phdr> program_headers;
static constexpr addressT loaded = 1; // the type PT_LOAD

memory_region* lang_memory_region_lookup(const char* name)
{
    for (memory_region* region : memory_regions)
        if (strcmp(region->name, name) == 0)
            return region;
    auto region = make<memory_region>();
    *region = {keep(name), 0, 0xffffffff, 0, 0, false};
    memory_regions.push_back(region);
    return region;
}

// Warns about undeclared regions: a misspelt name would place sections at address 0.
void check_regions_are_declared()
{
    for (const memory_region* region : memory_regions)
        if (!region->is_declared && strcmp(region->name, default_region) != 0)
            einfo("%P: warning: memory region %s is not declared\n", region->name);
}

memory_region* region_of(const output_section_statement* os)
{
    return os->region ? os->region : lang_memory_region_lookup(default_region);
}

// The attributes have no effect, but must be valid.
void lang_check_attributes(const char* letters)
{
    for (; *letters; ++letters) {
        if (*letters == '!' && letters[1])
            ++letters;
        if (!strchr("RWXLI", toupper(uint8_t(*letters))))
            fatal("%P%F: invalid syntax in flags\n");
    }
}

void reset_memory_regions()
{
    for (memory_region* region : memory_regions)
        region->current = region->origin;
    reset_load_addresses();
}

void reset_load_addresses()
{
    for (memory_region* region : memory_regions)
        region->load_distance = 0;
    for (lang_phdr& header : program_headers)
        header.load_distance = 0;
}

// The start of HEADER's segment. If it includes the file's headers, it starts at the page that
// contains them.
static addressT start_of(const lang_phdr& header)
{
    auto start = addressT(header.first->vma);
    if (!header.filehdr && !header.phdrs)
        return start;
    start -= headers_size();
    return start - start % addressT(link_info.maxpagesize);
}

void set_load_address(output_section_statement* os, lang_phase_type phase)
{
    lang_phdr* header = os->loaded_by;
    addressT address = section_address(os);
    if (header)
        address += header->load_address - start_of(*header);
    addressT& distance = header ? header->load_distance : region_of(os)->load_distance;
    if (os->load_base && (!header || os->is_overlaid)) {
        etree_value_type value = exp_fold_tree(os->load_base, abs_output_section, phase, 0);
        if (value.valid)
            distance = value.value + section_address(value.section) - address;
        else if (phase == lang_final_phase_enum)
            fatal("%F%S non constant expression for load base\n");
    } else if (os->addr_tree && !header) {
        distance = 0;
    }
    os->bfd_section->lma = address + distance;
}

void lang_new_phdr(lang_phdr header)
{
    program_headers.push_back(header);
}

bool has_program_headers()
{
    return !program_headers.empty();
}

// Sections that only contain data from the script get their flags when their sizes are computed.
// Until then, their statements show whether they will be in memory.
static bool will_be_in_memory(output_section_statement* os)
{
    if (os->bfd_section->flags & SEC_ALLOC || os->bfd_section->linker_has_input)
        return os->bfd_section->flags & SEC_ALLOC;
    for (const statement* s = os->children.head; s; s = s->next)
        if (s->type == lang_data_statement_enum || s->type == lang_reloc_statement_enum ||
            (s->type == lang_assignment_statement_enum &&
             strcmp(static_cast<const assignment_statement*>(s)->exp->name, ".") == 0))
            return true;
    return false;
}

static std::vector<output_section_statement*> sections_in_order()
{
    std::vector<output_section_statement*> sections;
    lang_for_each_statement([&](statement* s) {
        if (s->type == lang_output_section_statement_enum)
            sections.push_back(static_cast<output_section_statement*>(s));
    });
    return sections;
}

// The sections in HEADER. A section without a list of headers uses that of the section before it. A
// section that the script does not mention is only in PT_LOAD headers.
static std::vector<asection*> sections_in(const lang_phdr& header,
                                          const std::vector<output_section_statement*>& plan)
{
    std::vector<asection*> sections;
    std::vector<phdr_name>* names = nullptr;
    for (output_section_statement* os : plan) {
        if (!os->phdrs.empty())
            names = &os->phdrs;
        else if (os->sectype == noload_section || !os->bfd_section || !will_be_in_memory(os) ||
                 (os->unnamed && header.type != loaded))
            continue;
        if (!os->bfd_section || os->bfd_section->flags & SEC_EXCLUDE || !names)
            continue;
        for (phdr_name& entry : *names)
            if (strcmp(entry.name, header.name) == 0) {
                sections.push_back(os->bfd_section);
                entry.used = true;
            }
    }
    return sections;
}

void lang_record_phdrs()
{
    std::vector<output_section_statement*> plan;
    if (!program_headers.empty())
        plan = sections_in_order();
    for (lang_phdr& header : program_headers) {
        std::vector<asection*> sections = sections_in(header, plan);
        addressT flags = exp_get_vma(header.flags, 0, "phdr flags", lang_final_phase_enum);
        addressT at = exp_get_vma(header.at, 0, "phdr load address", lang_final_phase_enum);
        if (!bfd_record_phdr(state.output_bfd, header.type, header.flags, flags, header.at, at,
                             header.filehdr, header.phdrs, unsigned(sections.size()),
                             sections.data()))
            fatal("%F%P: bfd_record_phdr failed: %E\n");
        if (header.at && header.type == loaded && !sections.empty()) {
            header.load_address = at;
            header.first = sections.front();
            for (asection* section : sections)
                static_cast<output_section_statement*>(section->userdata)->loaded_by = &header;
        }
    }
    link_info.user_phdrs = !program_headers.empty();

    for (output_section_statement* os : output_sections)
        for (const phdr_name& entry : os->phdrs)
            if (os->bfd_section && !entry.used && strcmp(entry.name, "NONE") != 0)
                einfo("%X%P: section `%s' assigned to non-existent phdr `%s'\n", os->name,
                      entry.name);
}
