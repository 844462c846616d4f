#include "object_view.hpp"

#include <gelf.h>

namespace {

[[noreturn]] void library_error()
{
    throw symbol_error{"", elf_errmsg(-1)};
}

// Returns an error message, or an empty text.
std::string read_symbols(Elf* file, Elf_Scn* table, std::vector<object_symbol>& symbols)
{
    GElf_Shdr header;
    Elf_Data* data;
    if (gelf_getshdr(table, &header) == nullptr || (data = elf_getdata(table, nullptr)) == nullptr)
        return elf_errmsg(-1);
    if (data->d_size == 0)
        return "Symbol table is empty";
    GElf_Sym symbol;
    for (int i = 1; gelf_getsym(data, i, &symbol) != nullptr; ++i) {
        const int type = GELF_ST_TYPE(symbol.st_info);
        if (symbol.st_name == 0 || (type != STT_NOTYPE && type != STT_OBJECT && type != STT_FUNC))
            continue;
        const char* name = elf_strptr(file, header.sh_link, symbol.st_name);
        if (name == nullptr)
            return elf_errmsg(-1);
        symbols.push_back(
            {name, symbol.st_value, symbol.st_shndx, unsigned(GELF_ST_BIND(symbol.st_info))});
    }
    return "";
}

object_view read_elf_object(Elf* file)
{
    object_view view;
    GElf_Ehdr header;
    size_t segments;
    if (gelf_getehdr(file, &header) == nullptr || elf_getphdrnum(file, &segments) != 0)
        library_error();
    view.type = header.e_type;
    for (size_t i = 0; i < segments; ++i) {
        GElf_Phdr segment;
        if (gelf_getphdr(file, i, &segment) == nullptr)
            library_error();
        view.segments.push_back(
            {segment.p_type == PT_LOAD, segment.p_vaddr, segment.p_offset, segment.p_filesz});
    }
    Elf_Scn* table = nullptr;
    view.sections.emplace_back(); // the null section, which elf_nextscn skips
    for (Elf_Scn* section = nullptr; (section = elf_nextscn(file, section)) != nullptr;) {
        GElf_Shdr entry;
        if (gelf_getshdr(section, &entry) == nullptr)
            library_error();
        view.sections.push_back(
            {entry.sh_type != SHT_NOBITS, entry.sh_addr, entry.sh_offset, entry.sh_size});
        if (entry.sh_type == SHT_SYMTAB && table == nullptr)
            table = section;
    }
    view.symbols_error =
        table == nullptr ? "Symbol table not found" : read_symbols(file, table, view.symbols);
    return view;
}

} // namespace

std::optional<object_view> read_object(Elf* file)
{
    if (elf_kind(file) == ELF_K_ELF)
        return read_elf_object(file);
    size_t size;
    const char* image = elf_kind(file) == ELF_K_NONE ? elf_rawfile(file, &size) : nullptr;
    if (image == nullptr)
        return std::nullopt;
    return read_coff_object({reinterpret_cast<const unsigned char*>(image), size});
}
