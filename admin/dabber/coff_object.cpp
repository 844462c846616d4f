// Reads i386 COFF files, and describes them in ELF terms.

#include "object_view.hpp"

#include <cstring>
#include <elf.h>

namespace {

constexpr size_t file_header_size = 20;
constexpr size_t section_header_size = 40;
constexpr size_t symbol_size = 18;

constexpr unsigned i386_magic = 0x14c;
constexpr unsigned executable_flag = 0x0002;

enum section_flags : unsigned {
    dummy_sections = 0x0001 | 0x0002, // take no space in the file or in memory
    text_section = 0x0020,
    data_section = 0x0040,
    bss_section = 0x0080,
    unloaded_sections = 0x0010 | 0x0400,
    information_section = 0x0200,
    library_section = 0x0800,
};

enum storage_class : unsigned {
    external = 2,
    static_symbol = 3,
    external_definition = 5,
    label = 6,
    undefined_label = 7,
    undefined_static = 14,
    shadowed = 106,
};

using bytes = std::span<const unsigned char>;

[[noreturn]] void coff_error(const char* what)
{
    throw symbol_error{"", std::string("COFF error: ") + what};
}

// The caller checks the bounds.
std::uint32_t get32(bytes data, size_t at)
{
    return data[at] | data[at + 1] << 8 | data[at + 2] << 16 | std::uint32_t(data[at + 3]) << 24;
}

unsigned get16(bytes data, size_t at)
{
    return data[at] | data[at + 1] << 8;
}

bytes part(bytes file, size_t offset, size_t size, const char* what)
{
    if (offset > file.size() || size > file.size() - offset)
        coff_error(what);
    return file.subspan(offset, size);
}

std::string_view text(bytes data)
{
    const char* start = reinterpret_cast<const char*>(data.data());
    return {start, strnlen(start, data.size())};
}

bool is_executable(bytes optional_header, unsigned flags)
{
    if (optional_header.size() < 28 || (flags & executable_flag) == 0)
        return false;
    const unsigned magic = get16(optional_header, 0);
    return magic == 0407 || magic == 0410 || magic == 0413 || magic == 0443;
}

void add_section(object_view& view, bytes header)
{
    const std::uint32_t address = get32(header, 12);
    const std::uint32_t size = get32(header, 16);
    const std::uint32_t offset = get32(header, 20);
    const unsigned flags = get32(header, 36);
    bool allocated = false;
    bool has_data = true;
    if ((flags & (library_section | information_section)) == 0) {
        allocated = (flags & (bss_section | text_section | data_section)) != 0;
        has_data = (flags & bss_section) == 0 || (flags & (text_section | data_section)) != 0;
        if ((flags & unloaded_sections) != 0) {
            allocated = false;
            has_data = true;
        }
        if ((flags & dummy_sections) != 0)
            allocated = has_data = false;
    }
    if (offset == 0 && size != 0)
        has_data = false;
    if (view.type == ET_EXEC && (allocated || (flags & library_section) != 0))
        view.segments.push_back({allocated, address, offset, has_data ? size : 0});
    // In the view of a relocatable file, addresses count from the start of the section, as in ELF.
    view.sections.push_back({has_data, view.type == ET_REL ? 0 : address, offset, size});
}

unsigned binding_of(unsigned storage)
{
    switch (storage) {
    case external:
    case external_definition:
        return STB_GLOBAL;
    case static_symbol:
    case label:
    case undefined_label:
    case undefined_static:
    case shadowed:
        return STB_LOCAL;
    default: // types, blocks and other entries that only debuggers use
        return STB_NUM;
    }
}

// The table starts with its length, which includes these four bytes.
bytes string_table(bytes rest)
{
    if (rest.size() < 4)
        return {};
    const std::uint32_t size = get32(rest, 0);
    if (size > rest.size())
        coff_error("strtab size");
    return rest.first(size);
}

// Returns an error message, or an empty text.
std::string read_symbols(object_view& view, bytes table, bytes strings, bytes section_headers)
{
    std::vector<object_symbol> globals;
    for (size_t at = 0; at < table.size(); at += symbol_size) {
        const bytes entry = table.subspan(at, symbol_size);
        const unsigned storage = entry[16];
        at += entry[17] * symbol_size; // auxiliary entries
        const unsigned binding = binding_of(storage);
        if (binding == STB_NUM)
            continue;

        std::string_view name = text(entry.first(8));
        if (get32(entry, 0) == 0) {
            const std::uint32_t offset = get32(entry, 4);
            if (offset != 0 && offset >= strings.size())
                return "COFF error: symbol string index";
            name = offset < 4 ? "" : text(strings.subspan(offset));
        }
        std::uint32_t value = get32(entry, 8);
        unsigned section = get16(entry, 12);
        if (section >= view.sections.size())
            section = SHN_ABS;
        else if (section == 0 && storage != static_symbol && value != 0)
            section = SHN_COMMON;
        else if (section != 0 && view.type == ET_REL)
            value -= get32(section_headers, (section - 1) * section_header_size + 12);
        if (!name.empty())
            (binding == STB_LOCAL ? view.symbols : globals)
                .push_back({name, value, section, binding});
    }
    // As in ELF, local symbols come first.
    view.symbols.insert(view.symbols.end(), globals.begin(), globals.end());
    return "";
}

} // namespace

std::optional<object_view> read_coff_object(bytes file)
{
    if (file.size() < file_header_size || get16(file, 0) != i386_magic)
        return std::nullopt;
    const size_t section_count = get16(file, 2);
    const size_t table_offset = get32(file, 8);
    const size_t symbol_count = get32(file, 12);
    const size_t optional_size = get16(file, 16);

    bytes table, strings;
    const bool has_symbols = table_offset != 0 && symbol_count != 0;
    if (has_symbols) {
        const bytes rest =
            part(file, table_offset, file.size() - table_offset, "symtab file offset");
        table = part(rest, 0, symbol_count * symbol_size, "symtab size");
        strings = string_table(rest.subspan(table.size()));
    }
    const bytes optional_header = part(file, file_header_size, optional_size, "optional header");
    const bytes section_headers = part(file, file_header_size + optional_size,
                                       section_count * section_header_size, "section headers");

    object_view view;
    view.type = is_executable(optional_header, get16(file, 18)) ? ET_EXEC : ET_REL;
    view.sections.emplace_back(); // section numbers start at 1
    for (size_t i = 0; i < section_count; ++i)
        add_section(view, section_headers.subspan(i * section_header_size, section_header_size));
    view.symbols_error = has_symbols ? read_symbols(view, table, strings, section_headers)
                                     : "Symbol table not found";
    return view;
}
