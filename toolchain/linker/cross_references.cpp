#include "cross_references.hpp"

#include "map_file.hpp"
#include "messages.hpp"
#include "script_commands.hpp"

#include <algorithm>
#include <cstring>
#include <unordered_map>

namespace {

struct cref_ref {
    bfd* abfd;
    bool def;
};

// The files that mention each symbol, in the order they were read. Tables show them in reverse.
std::unordered_map<std::string, std::vector<cref_ref>> crefs;

constexpr size_t file_column = 50;

bfd_link_hash_entry* find_symbol(const std::string& name)
{
    bfd_link_hash_entry* h = bfd_link_hash_lookup(link_info.hash, name.c_str(), false, false, true);
    if (!h)
        einfo("%P: symbol `%T' missing from main hash table\n", name.c_str());
    return h;
}

// Whether the symbol is in a discarded section, or only shared objects define and use it.
bool is_left_out(const bfd_link_hash_entry* h, const std::vector<cref_ref>& refs)
{
    if (!is_defined(h))
        return false;
    const asection* section = h->u.def.section;
    const bfd* owner = section->owner;
    if (!owner || !(owner->flags & DYNAMIC))
        return !section->output_section || discarded_section(section);
    return std::all_of(refs.begin(), refs.end(),
                       [](const cref_ref& ref) { return ref.abfd->flags & DYNAMIC; });
}

void print_files(FILE* stream, const std::vector<cref_ref>& refs, bool defining, size_t* used)
{
    for (auto ref = refs.rbegin(); ref != refs.rend(); ++ref)
        if (ref->def == defining) {
            pad_to_column(stream, *used, file_column);
            finfo(stream, "%B\n", ref->abfd);
            *used = 0;
        }
}

} // namespace

void add_cref(const char* name, bfd* file, asection* section)
{
    std::vector<cref_ref>& refs = crefs[name];
    auto ref = std::find_if(refs.begin(), refs.end(),
                            [&](const cref_ref& known) { return known.abfd == file; });
    if (ref == refs.end())
        ref = refs.insert(refs.end(), {file, false});
    ref->def |= !bfd_is_und_section(section) && !bfd_is_com_section(section);
}

void forget_crefs(const bfd* file)
{
    for (auto entry = crefs.begin(); entry != crefs.end();) {
        std::vector<cref_ref>& refs = entry->second;
        refs.erase(std::remove_if(refs.begin(), refs.end(),
                                  [&](const cref_ref& ref) { return ref.abfd == file; }),
                   refs.end());
        entry = refs.empty() ? crefs.erase(entry) : std::next(entry);
    }
}

void output_cref(FILE* stream)
{
    finfo(stream, "\nCross Reference Table\n\n%-50sFile\n", "Symbol");
    if (crefs.empty()) {
        finfo(stream, "No symbols\n");
        return;
    }
    std::vector<std::pair<std::string, const std::string*>> names;
    for (const auto& entry : crefs)
        names.emplace_back(demangle(entry.first.c_str()), &entry.first);
    std::sort(names.begin(), names.end(), [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : *a.second < *b.second;
    });
    for (const auto& [readable, name] : names) {
        const std::vector<cref_ref>& refs = crefs[*name];
        if (is_left_out(find_symbol(*name), refs))
            continue;
        finfo(stream, "%s ", readable.c_str());
        size_t used = readable.size() + 1;
        print_files(stream, refs, true, &used);
        print_files(stream, refs, false, &used);
    }
}

using section_names = std::vector<const char*>;

static bool names_section(const section_names& list, const asection* output)
{
    return std::any_of(list.begin(), list.end(),
                       [&](const char* name) { return strcmp(name, output->name) == 0; });
}

// The section that defines SYMBOL, which an input file mentions.
static const asection* definition_of(const asymbol* symbol)
{
    if (symbol->flags & (BSF_LOCAL | BSF_SECTION_SYM))
        return symbol->section;
    const bfd_link_hash_entry* h = bfd_wrapped_link_hash_lookup(state.output_bfd, &link_info,
                                                                symbol->name, false, false, true);
    return h && is_defined(h) ? h->u.def.section : symbol->section;
}

// The output sections in LIST must not refer to each other. Reports each place in FILE where they
// do.
static void check_refs(bfd* file, const section_names& list)
{
    for (asection* section = file->sections; section; section = section->next) {
        const asection* output = section->output_section;
        if (!output || !names_section(list, output) || !(section->flags & SEC_RELOC))
            continue;
        for (const arelent* reloc : relocs_of(file, section, symbols_of(file))) {
            const asymbol* symbol = *reloc->sym_ptr_ptr;
            const asection* definition = definition_of(symbol)->output_section;
            if (definition && definition != output && names_section(list, definition))
                einfo("%X%C: prohibited cross reference from %s to `%T' in %s\n", file, section,
                      reloc->address, output->name, symbol->name, definition->name);
        }
    }
}

void check_nocrossrefs()
{
    for (const section_names& list : nocrossref_lists)
        for (const input_statement* entry : file_chain)
            if (!(entry->the_bfd->flags & DYNAMIC) && !entry->just_syms_flag)
                check_refs(entry->the_bfd, list);
}
