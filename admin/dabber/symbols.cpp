#include "symbols.hpp"

#include "object_view.hpp"

#include <algorithm>
#include <limits>
#include <memory>

namespace {

constexpr std::uint64_t member_header_size = 60;
constexpr std::uint64_t first_member = 8;
constexpr std::uint64_t highest_address = std::numeric_limits<std::uint32_t>::max();

using elf_file = std::unique_ptr<Elf, int (*)(Elf*)>;

elf_file open_elf(int descriptor, Elf* archive)
{
    elf_file file(elf_begin(descriptor, ELF_C_READ_MMAP, archive), elf_end);
    if (file == nullptr)
        throw symbol_error{"", elf_errmsg(-1)};
    return file;
}

std::uint64_t target_address(const patch_request& request, const object_symbol& symbol)
{
    std::uint64_t address = symbol.value;
    if (request.offset != 0 && address <= highest_address) {
        address = std::uint32_t(symbol.value + request.offset);
        // Address 0 counts as out of range.
        if (address == 0)
            address = highest_address;
    }
    if (address + request.byte_count() > highest_address)
        throw symbol_error{request.location, "Offset too big"};
    return address;
}

const object_symbol* find_symbol(const object_view& object, const patch_request& request)
{
    const object_symbol* match = nullptr;
    for (const object_symbol& symbol : object.symbols) {
        if (symbol.name != request.location)
            continue;
        if (symbol.section == SHN_UNDEF)
            throw symbol_error{request.location, "Symbol belongs to another file"};
        if (symbol.binding == STB_GLOBAL) {
            if (request.unindexed)
                throw symbol_error{request.location, "Missed from archive globals"};
            return &symbol;
        }
        // If request.section is set, an earlier member of the archive has a symbol of that name.
        if (match != nullptr || request.section != 0)
            throw symbol_error{request.location, "More than one local of that name"};
        match = &symbol;
    }
    return match;
}

// Throws if another symbol is at the patched address, or between that address and the named symbol.
void check_nearest_symbol(const object_view& object, const patch_request& request,
                          const object_symbol& match)
{
    const auto is_closer = [&](const object_symbol& symbol) {
        if (symbol.binding == STB_LOCAL && match.binding != STB_LOCAL)
            return false;
        // In a relocatable file, the addresses of every section begin at 0. So addresses in
        // different sections cannot be compared.
        if (object.type == ET_REL && symbol.section != match.section)
            return false;
        return request.address >= match.value
                   ? match.value < symbol.value && symbol.value <= request.address
                   : request.address <= symbol.value && symbol.value < match.value;
    };
    if (request.offset != 0 && std::ranges::any_of(object.symbols, is_closer))
        throw symbol_error{request.location, "Closer symbol must be used"};
}

void lookup_symbol(const object_view& object, patch_request& request, std::uint64_t member)
{
    const object_symbol* match = find_symbol(object, request);
    if (match == nullptr) {
        if (request.unindexed)
            return; // another member may have it
        throw symbol_error{request.location, "Not found in symbol table"};
    }
    request.address = target_address(request, *match);
    request.section = match->section;
    request.member = member;
    check_nearest_symbol(object, request, *match);
}

void map_to_file_offset(const object_view& object, patch_request& request)
{
    const auto fail_unless = [&](bool condition, const char* message) {
        if (!condition)
            throw symbol_error{request.location, message};
    };
    constexpr const char* no_data = "No data there to be patched";
    const std::uint64_t start = request.address;
    const std::uint64_t end = start + request.byte_count();
    fail_unless(request.section < SHN_LORESERVE, no_data);
    fail_unless(request.section < object.sections.size(), "Invalid section index");
    const object_section& section = object.sections[request.section];
    fail_unless(section.has_data && start >= section.address &&
                    end <= section.address + section.size,
                no_data);
    if (!object.segments.empty()) {
        const auto segment = std::ranges::find_if(object.segments, [&](const object_segment& s) {
            return s.loadable && s.address <= start && end <= s.address + s.file_size;
        });
        fail_unless(segment != object.segments.end(), no_data);
        fail_unless(segment->address - segment->offset == section.address - section.offset,
                    "Shdr inconsistent with Phdr");
    }
    request.address = request.member + section.offset + (start - section.address);
    request.located = true;
}

void locate(const object_view& object, patch_request& request, std::uint64_t member)
{
    lookup_symbol(object, request, member);
    if (!request.located && request.section != 0)
        map_to_file_offset(object, request);
}

void require_symbols(const object_view& object)
{
    if (!object.symbols_error.empty())
        throw symbol_error{"", object.symbols_error};
}

// Locates the requested symbols that the archive's index lists; marks the others as unindexed.
void resolve_indexed(int descriptor, Elf* archive, std::vector<patch_request>& requests)
{
    size_t count;
    const Elf_Arsym* index = elf_getarsym(archive, &count);
    if (index == nullptr)
        throw symbol_error{"", elf_errmsg(-1)};
    const std::span entries(index, count - 1); // the last one is empty
    if (entries.empty())
        throw symbol_error{"", "Archive symbol table is empty"};
    for (patch_request& request : requests) {
        if (request.located)
            continue;
        const auto entry = std::ranges::find_if(
            entries, [&](const Elf_Arsym& e) { return request.location == e.as_name; });
        if (entry == entries.end()) {
            request.unindexed = true;
            continue;
        }
        if (elf_rand(archive, entry->as_off) != entry->as_off)
            throw symbol_error{"", elf_errmsg(-1)};
        const elf_file member = open_elf(descriptor, archive);
        const auto object = read_object(member.get());
        if (!object)
            throw symbol_error{request.location, "Neither ELF nor COFF format"};
        require_symbols(*object);
        locate(*object, request, entry->as_off + member_header_size);
    }
}

// Searches every member for the unindexed symbols, which must be local.
void resolve_locals(int descriptor, Elf* archive, std::vector<patch_request>& requests)
{
    if (elf_rand(archive, first_member) != first_member)
        throw symbol_error{"", elf_errmsg(-1)};
    for (Elf_Cmd next = ELF_C_READ_MMAP; next != ELF_C_NULL;) {
        const elf_file member = open_elf(descriptor, archive);
        if (const auto object = read_object(member.get()); object && object->symbols_error.empty())
            for (patch_request& request : requests)
                if (request.unindexed)
                    locate(*object, request, elf_getbase(member.get()));
        next = elf_next(member.get());
    }
}

void resolve_in_archive(int descriptor, Elf* archive, std::vector<patch_request>& requests)
{
    resolve_indexed(descriptor, archive, requests);
    if (std::ranges::any_of(requests, &patch_request::unindexed))
        resolve_locals(descriptor, archive, requests);
    for (const patch_request& request : requests)
        if (!request.located)
            throw symbol_error{request.location, "Not found in symbol table"};
}

} // namespace

void resolve_symbols(int descriptor, std::vector<patch_request>& requests, bool kernel)
{
    if (elf_version(EV_CURRENT) == EV_NONE)
        throw symbol_error{"libelf", "Incompatible version"};
    const elf_file file = open_elf(descriptor, nullptr);
    const bool archive = elf_kind(file.get()) == ELF_K_AR;
    const auto object = archive ? std::nullopt : read_object(file.get());
    if (!archive && !object)
        throw symbol_error{"", "Neither ELF nor COFF format"};
    if (kernel && (archive || object->type != ET_EXEC))
        throw symbol_error{"", "Unsuitable for -n option"};
    if (archive)
        return resolve_in_archive(descriptor, file.get(), requests);
    require_symbols(*object);
    for (patch_request& request : requests) {
        if (request.located)
            continue;
        lookup_symbol(*object, request, 0);
        if (!kernel)
            map_to_file_offset(*object, request);
    }
}
