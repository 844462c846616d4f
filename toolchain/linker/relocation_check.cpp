// The entries are read as they stand in the file, which costs less than having the library do it.
#include "relocation_check.hpp"

#include "elf_library.hpp"
#include "messages.hpp"

#include <algorithm>
#include <elf.h>

// How many bytes of the section a relocation changes.
static addressT width_of(unsigned type)
{
    switch (type) {
    case R_386_NONE:
    case R_386_TLS_DESC_CALL:
    case 250: // marks of classes that nothing uses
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

// A damaged file may claim more entries than it has, so they are read in pieces.
static void check_section(bfd* file, asection* section)
{
    constexpr size_t most = 4096;
    size_t entry_size = section->use_rela_p ? sizeof(Elf32_Rela) : sizeof(Elf32_Rel);
    // What the library has shortened already, such as .stab, still has its size in the file.
    uint64_t size = section->rawsize ? section->rawsize : section->size;
    std::vector<bfd_byte> piece;
    bool is_read = bfd_seek(file, section->rel_filepos, SEEK_SET) == 0;
    for (size_t left = section->reloc_count; left > 0; left -= piece.size() / entry_size) {
        piece.resize(std::min(left, most) * entry_size);
        if (!is_read || bfd_bread(piece.data(), piece.size(), file) != piece.size())
            fatal("%F%P: %B: can't read the relocations of section %A: %E\n", file, section);
        for (size_t at = 0; at < piece.size(); at += entry_size) {
            uint64_t offset = bfd_getl32(&piece[at]);
            unsigned type = ELF32_R_TYPE(unsigned(bfd_getl32(&piece[at + 4])));
            if (offset + width_of(type) > size)
                fatal("%F%P: %B: a relocation of section %A lies outside of it, at 0x%v\n", file,
                      section, offset);
        }
    }
}

void check_relocation_places(bfd* file)
{
    // Files for other processors have entries of another form; lang_check tells of them.
    if (!is_elf(file) || file->flags & DYNAMIC ||
        !bfd_arch_get_compatible(file, state.output_bfd, false))
        return;
    for (asection* section = file->sections; section; section = section->next)
        if (section->flags & SEC_RELOC && section->reloc_count)
            check_section(file, section);
}
