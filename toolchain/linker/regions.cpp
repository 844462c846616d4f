// Memory regions and program headers.
#include "messages.hpp"
#include "script_commands.hpp"

#include <cctype>
#include <cstring>

std::vector<memory_region*> memory_regions;
static std::vector<lang_phdr> program_headers;

memory_region* lang_memory_region_lookup(const char* name)
{
    for (memory_region* region : memory_regions)
        if (strcmp(region->name, name) == 0)
            return region;
    auto region = make<memory_region>();
    *region = {keep(name), 0, 0xffffffff, 0};
    memory_regions.push_back(region);
    return region;
}

memory_region* region_of(const output_section_statement* os)
{
    return os->region ? os->region : lang_memory_region_lookup(default_region);
}

// Nothing depends on the attributes, but they have to be some.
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
}

void lang_new_phdr(lang_phdr header)
{
    program_headers.push_back(header);
}

// The sections in HEADER. One that names no headers has those of the section before it.
static std::vector<asection*> sections_in(const lang_phdr& header)
{
    std::vector<asection*> sections;
    std::vector<phdr_name>* names = nullptr;
    for (output_section_statement* os : output_sections) {
        if (!os->phdrs.empty())
            names = &os->phdrs;
        else if (os->sectype == noload_section || !os->bfd_section ||
                 !(os->bfd_section->flags & SEC_ALLOC))
            continue;
        if (!os->bfd_section || !names)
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
    for (const lang_phdr& header : program_headers) {
        std::vector<asection*> sections = sections_in(header);
        addressT flags = exp_get_vma(header.flags, 0, "phdr flags", lang_final_phase_enum);
        addressT at = exp_get_vma(header.at, 0, "phdr load address", lang_final_phase_enum);
        if (!bfd_record_phdr(state.output_bfd, header.type, header.flags, flags, header.at, at,
                             header.filehdr, header.phdrs, unsigned(sections.size()),
                             sections.data()))
            fatal("%F%P: bfd_record_phdr failed: %E\n");
    }
    link_info.user_phdrs = !program_headers.empty();

    for (output_section_statement* os : output_sections)
        for (const phdr_name& entry : os->phdrs)
            if (os->bfd_section && !entry.used && strcmp(entry.name, "NONE") != 0)
                einfo("%X%P: section `%s' assigned to non-existent phdr `%s'\n", os->name,
                      entry.name);
}
