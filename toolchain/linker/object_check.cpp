// Reads relocations and symbols directly from the file, which is faster than through the library.
#include "object_check.hpp"

#include "elf_library.hpp"
#include "messages.hpp"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <elf.h>

#ifndef bfd_read // before the library's version 2.42, this is a macro for old programs
#define bfd_bread bfd_read
#endif

// The number of bytes that a relocation changes.
static addressT width_of(unsigned type)
{
    switch (type) {
    case R_386_NONE:
    case R_386_TLS_DESC_CALL:
    case 250: // markers that change nothing
    case 251:
        return 0;
    case R_386_8:
    case R_386_PC8:
        return 1;
    case R_386_16:
    case R_386_PC16:
        return 2;
    default:
        return 4;
    }
}

// Calls VISIT with each entry of a table. Returns false if the file ends early. Reads in pieces,
// since COUNT may be wrong and huge in a damaged file.
template <typename Visitor>
static bool for_each_entry(bfd* file, file_ptr position, size_t count, size_t size, Visitor visit)
{
    constexpr size_t most = 4096;
    std::vector<bfd_byte> piece;
    if (bfd_seek(file, position, SEEK_SET) != 0)
        return false;
    for (size_t left = count; left > 0; left -= piece.size() / size) {
        piece.resize(std::min(left, most) * size);
        if (bfd_bread(piece.data(), piece.size(), file) != piece.size())
            return false;
        for (size_t at = 0; at < piece.size(); at += size)
            visit(&piece[at]);
    }
    return true;
}

static void check_relocations(bfd* file, asection* section)
{
    // If the library has shortened the section, rawsize is its size in the file.
    uint64_t size = section->rawsize ? section->rawsize : section->size;
    auto check = [=](const bfd_byte* entry) {
        uint64_t offset = bfd_getl32(entry);
        unsigned type = ELF32_R_TYPE(unsigned(bfd_getl32(entry + 4)));
        if (offset + width_of(type) > size)
            fatal("%F%P: %B: a relocation of section %A is outside of it, at 0x%v\n", file, section,
                  offset);
    };
    if (!for_each_entry(file, section->rel_filepos, section->reloc_count,
                        section->use_rela_p ? sizeof(Elf32_Rela) : sizeof(Elf32_Rel), check))
        fatal("%F%P: %B: can't read the relocations of section %A: %E\n", file, section);
}

// Local symbols must come before all others. Otherwise the library's functions would disagree about
// which symbols are local: some go by the order, others by the binding of each symbol.
static void check_symbols(bfd* file)
{
    Elf32_Ehdr head;
    std::vector<Elf32_Shdr> sections;
    auto keep_head = [&](const bfd_byte* entry) { std::memcpy(&head, entry, sizeof head); };
    auto keep_section = [&](const bfd_byte* entry) {
        std::memcpy(&sections.emplace_back(), entry, sizeof(Elf32_Shdr));
    };
    bool is_read =
        for_each_entry(file, 0, 1, sizeof head, keep_head) &&
        for_each_entry(file, head.e_shoff, head.e_shnum, sizeof(Elf32_Shdr), keep_section);
    auto symbol_count = [&](size_t table) {
        return table < sections.size() ? sections[table].sh_size / sizeof(Elf32_Sym) : 0;
    };
    for (size_t i = 0; i < sections.size(); ++i) {
        const Elf32_Shdr& section = sections[i];
        if (section.sh_type == SHT_GROUP && section.sh_info >= symbol_count(section.sh_link))
            fatal("%F%P: %B: a section group has no symbol\n", file);
        if (section.sh_type != SHT_SYMTAB)
            continue;
        size_t number = 0;
        auto check = [&](const bfd_byte* entry) {
            bool is_local = ELF32_ST_BIND(entry[offsetof(Elf32_Sym, st_info)]) == STB_LOCAL;
            if (is_local != (number++ < section.sh_info))
                fatal("%F%P: %B: local symbols must come before all others\n", file);
        };
        is_read = is_read && for_each_entry(file, section.sh_offset, symbol_count(i),
                                            sizeof(Elf32_Sym), check);
    }
    if (!is_read)
        fatal("%F%P: %B: can't read the symbols: %E\n", file);
}

void check_object(bfd* file)
{
    // The checks know only i386 symbols and relocations. lang_check() reports files for other
    // processors.
    if (!is_elf(file) || file->flags & DYNAMIC ||
        !bfd_arch_get_compatible(file, state.output_bfd, false))
        return;
    check_symbols(file);
    for (asection* section = file->sections; section; section = section->next)
        if (section->flags & SEC_RELOC && section->reloc_count)
            check_relocations(file, section);
}
