// The ELF side of dumping (dump.hpp).
//
// The data segment ends in .bss, whose last part is the heap. In the new file, a second .data section
// holds the current content of .bss up to the heap's break. The unused rest becomes the new .bss. What
// precedes .bss keeps its place, what follows it moves.

#include "core/dump.hpp"

#include "core/heap.hpp"
#include "core/start_up.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <elf.h>
#include <fcntl.h>
#include <string_view>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

using bytes = unsigned char;

extern "C" char __data_start[]; // the start of this program's .data

static uint64_t round_up(uint64_t value, uint64_t unit)
{
    return (value + unit - 1) / unit * unit;
}

struct elf_view {
    bytes* start;
    size_t size;

    Elf64_Ehdr& header() const { return *reinterpret_cast<Elf64_Ehdr*>(start); }
    Elf64_Phdr* segments() const { return reinterpret_cast<Elf64_Phdr*>(start + header().e_phoff); }
    Elf64_Shdr* sections() const { return reinterpret_cast<Elf64_Shdr*>(start + header().e_shoff); }
    std::string_view name(const Elf64_Shdr& section) const
    {
        return reinterpret_cast<char*>(start + sections()[header().e_shstrndx].sh_offset) +
               section.sh_name;
    }
    bool has_sections() const
    {
        return size >= sizeof(Elf64_Ehdr) && std::memcmp(start, ELFMAG, SELFMAG) == 0 &&
               header().e_ident[EI_CLASS] == ELFCLASS64 && header().e_shoff < size &&
               header().e_shnum <= (size - header().e_shoff) / sizeof(Elf64_Shdr) &&
               header().e_shstrndx < header().e_shnum;
    }
    const Elf64_Shdr* find(std::string_view wanted) const
    {
        for (int i = 1; has_sections() && i < header().e_shnum; ++i)
            if (name(sections()[i]) == wanted)
                return &sections()[i];
        return nullptr;
    }
};

// ---- Files

[[noreturn]] static void fail(const char* format, const char* file)
{
    exit_with_fatal_message(format, file, errno);
}

static elf_view map_old_file(const char* name)
{
    int descriptor = open(name, O_RDONLY | O_CLOEXEC);
    if (descriptor < 0)
        fail("Can't open %s for reading: errno %d\n", name);
    struct stat status;
    if (fstat(descriptor, &status) < 0)
        fail("Can't fstat (%s): errno %d\n", name);
    void* memory = mmap(nullptr, size_t(status.st_size), PROT_READ, MAP_PRIVATE, descriptor, 0);
    if (memory == MAP_FAILED)
        fail("Can't mmap (%s): errno %d\n", name);
    if (close(descriptor) < 0)
        fail("Can't close (%s): errno %d\n", name);
    return {static_cast<bytes*>(memory), size_t(status.st_size)};
}

static elf_view map_new_file(const char* name, size_t size)
{
    // Do not overwrite an old file: it may be running. But leave devices alone.
    struct stat status;
    if (stat(name, &status) < 0 || S_ISREG(status.st_mode)) // a link may lead nowhere
        unlink(name);
    int descriptor = open(name, O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (descriptor < 0)
        fail("Can't creat (%s): errno %d\n", name);
    // Reserve the space now: on a full disk, writing to the mapped file would be a bus error.
    errno = posix_fallocate(descriptor, 0, off_t(size));
    if (errno != 0)
        fail("Can't ftruncate (%s): errno %d\n", name);
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    if (memory == MAP_FAILED)
        fail("Can't mmap (%s): errno %d\n", name);
    if (close(descriptor) < 0)
        fail("Can't close (%s): errno %d\n", name);
    return {static_cast<bytes*>(memory), size};
}

static void make_executable(const char* name)
{
    struct stat status;
    if (stat(name, &status) < 0)
        fail("Can't stat (%s): errno %d\n", name);
    mode_t mask = umask(0);
    umask(mask);
    if (chmod(name, status.st_mode | (0111 & ~mask)) < 0)
        fail("Can't chmod (%s): errno %d\n", name);
}

// ---- The new layout

struct dump_layout {
    const Elf64_Shdr* bss;
    int bss_index;
    const Elf64_Phdr* data_segment;
    uint64_t end;         // address of the end of the data in the new file
    uint64_t data_offset; // file offset of the added section, which holds .bss up to `end`
    uint64_t old_tail;    // offset of the tail: what follows the data segment in the old file
    uint64_t growth;      // how far the tail moves

    uint64_t moved(uint64_t offset) const { return offset < old_tail ? offset : offset + growth; }
};

static dump_layout plan(const elf_view& old, const char* old_name)
{
    dump_layout layout{};
    layout.bss = old.find(".bss");
    if (!layout.bss)
        exit_with_fatal_message("Can't find .bss in %s.\n", old_name);
    layout.bss_index = int(layout.bss - old.sections());
    layout.end = round_up(reinterpret_cast<uintptr_t>(current_break()), 4096);
    uint64_t bss_start = layout.bss->sh_addr, bss_end = bss_start + layout.bss->sh_size;
    if (layout.end < bss_start)
        exit_with_fatal_message(".bss shrank when undumping???\n");

    for (int i = 0; i < old.header().e_phnum; ++i) {
        const Elf64_Phdr& segment = old.segments()[i];
        if (segment.p_type != PT_LOAD)
            continue;
        if (segment.p_vaddr >= bss_end)
            exit_with_fatal_message("Program segment above .bss in %s\n", old_name);
        if (segment.p_vaddr <= bss_start && bss_end <= segment.p_vaddr + segment.p_memsz)
            layout.data_segment = &segment;
    }
    const Elf64_Phdr* segment = layout.data_segment;
    if (!segment)
        exit_with_fatal_message("Couldn't find segment next to .bss in %s\n", old_name);
    layout.data_offset = segment->p_offset + (bss_start - segment->p_vaddr);
    layout.old_tail = segment->p_offset + segment->p_filesz;
    uint64_t new_tail = segment->p_offset + (layout.end - segment->p_vaddr);
    layout.growth = round_up(new_tail - layout.old_tail, 64);
    return layout;
}

// ---- Writing

static void copy_from_memory(const elf_view& file, uint64_t offset, uint64_t address, uint64_t size)
{
    std::memcpy(file.start + offset, reinterpret_cast<const void*>(address), size);
}

static void write_section_headers(const elf_view& old, const elf_view& fresh,
                                  const dump_layout& layout, const Elf64_Shdr& data)
{
    auto renumbered = [&](uint32_t index) { return index + (index >= uint32_t(layout.bss_index)); };
    std::vector<Elf64_Shdr> headers(old.sections(), old.sections() + old.header().e_shnum);
    for (Elf64_Shdr& header : headers) {
        header.sh_offset = layout.moved(header.sh_offset);
        header.sh_link = renumbered(header.sh_link);
        if (header.sh_type != SHT_SYMTAB && header.sh_type != SHT_DYNSYM)
            header.sh_info = renumbered(header.sh_info);
    }
    Elf64_Shdr& bss = headers[size_t(layout.bss_index)];
    Elf64_Shdr added = data;
    added.sh_addr = bss.sh_addr;
    added.sh_offset = layout.data_offset;
    added.sh_size = layout.end - bss.sh_addr;
    added.sh_addralign = bss.sh_addralign;
    bss.sh_size = bss.sh_addr + bss.sh_size - layout.end;
    bss.sh_addr = layout.end;
    bss.sh_offset = layout.data_offset + added.sh_size;
    headers.insert(headers.begin() + layout.bss_index, added);

    Elf64_Ehdr& header = fresh.header();
    header.e_shoff = round_up(layout.moved(old.header().e_shoff), 8);
    header.e_shnum = uint16_t(headers.size());
    header.e_shstrndx = uint16_t(renumbered(old.header().e_shstrndx));
    std::copy(headers.begin(), headers.end(), fresh.sections());
}

static void adjust_symbols(const elf_view& fresh, const Elf64_Shdr& table,
                           const dump_layout& layout)
{
    auto* symbols = reinterpret_cast<Elf64_Sym*>(fresh.start + table.sh_offset);
    auto* names = reinterpret_cast<char*>(fresh.start + fresh.sections()[table.sh_link].sh_offset);
    for (size_t i = 0; i < table.sh_size / sizeof(Elf64_Sym); ++i) {
        Elf64_Sym& symbol = symbols[i];
        // The added section holds .bss up to layout.end, and has the number that .bss had. The numbers of the
        // rest of .bss and of all later sections are higher by 1.
        bool in_added = symbol.st_shndx == layout.bss_index && symbol.st_value < layout.end;
        if (symbol.st_shndx >= layout.bss_index && symbol.st_shndx < SHN_LORESERVE && !in_added)
            ++symbol.st_shndx;
        if (std::strcmp(names + symbol.st_name, "_edata") == 0)
            symbol.st_value = layout.end;
    }
}

// Copies from the old file those words of .data that the dynamic linker sets at each start.
static void restore_relocated(const elf_view& old, const elf_view& fresh,
                              const Elf64_Shdr& relocations, const Elf64_Shdr& data)
{
    auto* entries = reinterpret_cast<const Elf64_Rela*>(old.start + relocations.sh_offset);
    for (size_t i = 0; i < relocations.sh_size / sizeof(Elf64_Rela); ++i) {
        uint64_t into = entries[i].r_offset - data.sh_addr;
        if (into < data.sh_size)
            std::memcpy(fresh.start + data.sh_offset + into, old.start + data.sh_offset + into, 8);
    }
}

void write_dumped_image(const char* new_name, const char* old_name)
{
    elf_view old = map_old_file(old_name);
    dump_layout layout = plan(old, old_name);
    const Elf64_Shdr* data = old.find(".data");
    if (!data ||
        data->sh_addr != reinterpret_cast<uintptr_t>(__data_start)) // not this program's file
        exit_with_fatal_message("Can't find .data in %s.\n", old_name);

    // Room for one more section header, and for aligning the table.
    size_t size = old.size + layout.growth + sizeof(Elf64_Shdr) + 8;
    elf_view fresh = map_new_file(new_name, size);
    std::memcpy(fresh.start, old.start, layout.old_tail);
    std::memcpy(fresh.start + layout.old_tail + layout.growth, old.start + layout.old_tail,
                old.size - layout.old_tail);
    write_section_headers(old, fresh, layout, *data);
    copy_from_memory(fresh, data->sh_offset, data->sh_addr, data->sh_size);
    copy_from_memory(fresh, layout.data_offset, layout.bss->sh_addr,
                     layout.end - layout.bss->sh_addr);

    Elf64_Phdr& segment = fresh.segments()[layout.data_segment - old.segments()];
    segment.p_filesz = layout.end - segment.p_vaddr;
    for (int i = 1; i < fresh.header().e_shnum; ++i) {
        const Elf64_Shdr& section = fresh.sections()[i];
        if (section.sh_type == SHT_SYMTAB || section.sh_type == SHT_DYNSYM)
            adjust_symbols(fresh, section, layout);
        else if (section.sh_type == SHT_RELA)
            restore_relocated(old, fresh, section, *data);
    }
    munmap(fresh.start, fresh.size);
    munmap(old.start, old.size);
    make_executable(new_name);
}
