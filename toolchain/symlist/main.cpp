// symlist: lists the symbols of object files, programs and archives. The object-file library reads
// the files; this program selects, sorts and prints symbols.

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <getopt.h>
#include <malloc.h>
#include <memory>
#include <span>
#include <standard_streams.hpp>
#include <string>
#include <string_view>
#include <target_names.hpp>
#include <unordered_map>
#include <vector>

#define PACKAGE "symlist" // bfd.h requires PACKAGE and PACKAGE_VERSION
#define PACKAGE_VERSION "2.8.1"
#include <bfd.h>
#include <libiberty/demangle.h>
#include <source_lines.hpp>

namespace {

const char* program_name;

bool print_debug_syms;
bool filename_per_symbol;
bool do_demangle;
bool dynamic;
bool external_only;
bool line_numbers;
bool sort_numerically;
bool no_sort;
bool reverse_sort;
bool print_armap;
bool undefined_only;
bool defined_only;
bool sort_by_size;
bool show_stats;
bool show_version;
bool filename_per_file;
const char* target;

// set_print_radix() changes the last letter of each format.
char value_format[] = "%08lx";
char other_format[] = "%02x";
char desc_format[] = "%04x";

using symbols = std::vector<asymbol*>;

template <class T> using allocated = std::unique_ptr<T, decltype(&std::free)>;

void bfd_nonfatal(const char* text)
{
    std::fflush(stdout);
    std::fprintf(stderr, "%s: %s: %s\n", program_name, text, bfd_errmsg(bfd_get_error()));
}

[[noreturn]] void bfd_fatal(const char* text)
{
    bfd_nonfatal(text);
    std::exit(EXIT_FAILURE);
}

// ---- Names

void print_symname(const char* pattern, const char* name, bfd* object)
{
    const allocated<char> demangled(do_demangle && *name != '\0'
                                        ? bfd_demangle(object, name, DMGL_PARAMS | DMGL_ANSI)
                                        : nullptr,
                                    std::free);
    std::printf(pattern, demangled != nullptr ? demangled.get() : name);
}

void print_value(const symbol_info& info)
{
    if (info.type == 'U')
        std::fputs("        ", stdout);
    else
        std::printf(value_format, static_cast<unsigned long>(info.value));
}

// ---- Layouts

struct output_fns {
    void (*print_object_filename)(bfd* object);
    void (*print_archive_filename)(bfd* archive);
    void (*print_archive_member)(bfd* archive, bfd* member);
    void (*print_symbol_filename)(bfd* archive, bfd* object); // ARCHIVE can be null
    void (*print_symbol_info)(bfd* object, const symbol_info& info);
};

void print_nothing(bfd*) {}

void print_object_filename_bsd(bfd* object)
{
    if (filename_per_file && !filename_per_symbol)
        std::printf("\n%s:\n", bfd_get_filename(object));
}

void print_archive_filename_bsd(bfd* archive)
{
    if (filename_per_file)
        std::printf("\n%s:\n", bfd_get_filename(archive));
}

void print_archive_member_bsd(bfd*, bfd* member)
{
    if (!filename_per_symbol)
        std::printf("\n%s:\n", bfd_get_filename(member));
}

void print_symbol_filename_bsd(bfd* archive, bfd* object)
{
    if (!filename_per_symbol)
        return;
    if (archive != nullptr)
        std::printf("%s:", bfd_get_filename(archive));
    std::printf("%s:", bfd_get_filename(object));
}

void print_symbol_info_bsd(bfd* object, const symbol_info& info)
{
    print_value(info);
    std::printf(" %c", info.type);
    if (info.type == '-') {
        std::putchar(' ');
        std::printf(other_format, static_cast<unsigned char>(info.stab_other));
        std::putchar(' ');
        std::printf(desc_format, static_cast<unsigned short>(info.stab_desc));
        std::printf(" %5s", info.stab_name);
    }
    print_symname(" %s", info.name, object);
}

constexpr char sysv_header[] =
    "Name                  Value   Class        Type         Size   Line  Section\n\n";

void print_object_filename_sysv(bfd* object)
{
    std::printf("\n\n%s from %s:\n\n%s", undefined_only ? "Undefined symbols" : "Symbols",
                bfd_get_filename(object), sysv_header);
}

void print_archive_member_sysv(bfd* archive, bfd* member)
{
    std::printf("\n\n%s from %s[%s]:\n\n%s", undefined_only ? "Undefined symbols" : "Symbols",
                bfd_get_filename(archive), bfd_get_filename(member), sysv_header);
}

void print_symbol_info_sysv(bfd* object, const symbol_info& info)
{
    print_symname("%-20s|", info.name, object);
    print_value(info);
    std::printf("|   %c  |", info.type);
    if (info.type == '-') {
        std::printf("%18s|  ", info.stab_name);
        std::printf(desc_format, static_cast<unsigned short>(info.stab_desc));
        std::fputs("|     |", stdout);
    } else
        std::fputs("                  |      |     |", stdout);
}

void print_object_filename_posix(bfd* object)
{
    if (filename_per_file && !filename_per_symbol)
        std::printf("%s:\n", bfd_get_filename(object));
}

void print_archive_member_posix(bfd* archive, bfd* member)
{
    if (!filename_per_symbol)
        std::printf("%s[%s]:\n", bfd_get_filename(archive), bfd_get_filename(member));
}

void print_symbol_filename_posix(bfd* archive, bfd* object)
{
    if (!filename_per_symbol)
        return;
    if (archive != nullptr)
        std::printf("%s[%s]: ", bfd_get_filename(archive), bfd_get_filename(object));
    else
        std::printf("%s: ", bfd_get_filename(object));
}

void print_symbol_info_posix(bfd* object, const symbol_info& info)
{
    print_symname("%s ", info.name, object);
    std::printf("%c ", info.type);
    print_value(info);
}

constexpr output_fns formats[] = {
    {print_object_filename_bsd, print_archive_filename_bsd, print_archive_member_bsd,
     print_symbol_filename_bsd, print_symbol_info_bsd},
    {print_object_filename_sysv, print_nothing, print_archive_member_sysv,
     print_symbol_filename_bsd, print_symbol_info_sysv},
    {print_object_filename_posix, print_nothing, print_archive_member_posix,
     print_symbol_filename_posix, print_symbol_info_posix},
};
const output_fns* format = &formats[0];

// ---- Selection

bool is_wanted(const asymbol* symbol)
{
    const bool undefined = bfd_is_und_section(symbol->section);
    if (undefined_only && !undefined)
        return false;
    if (!undefined_only && external_only && !undefined && !bfd_is_com_section(symbol->section) &&
        (symbol->flags & (BSF_GLOBAL | BSF_WEAK | BSF_GNU_UNIQUE)) == 0)
        return false;
    if (!print_debug_syms && (symbol->flags & BSF_DEBUGGING) != 0)
        return false;
    if (sort_by_size && (undefined || bfd_is_abs_section(symbol->section)))
        return false;
    return !defined_only || !undefined;
}

void filter_symbols(symbols& list)
{
    std::erase_if(list, [](const asymbol* symbol) { return !is_wanted(symbol); });
}

// ---- Sorting

// Symbols are sorted by name. To order them by address or size, a second sort follows. It keeps
// symbols with the same address or size in the order of their names.
//
// Each sort first copies the data that it compares into an array. This is faster, since symbols are
// scattered in memory.

struct name_key {
    std::uint64_t text; // eight characters of the name, with zeros after its end
    const char* rest;
    asymbol* symbol;
};

void read_characters(name_key& key)
{
    key.text = 0;
    for (int shift = 56; shift >= 0 && *key.rest != '\0'; shift -= 8)
        key.text |= std::uint64_t(static_cast<unsigned char>(*key.rest++)) << shift;
}

// Compares eight characters at a time, since C++ names have long common prefixes.
void sort_names(std::span<name_key> keys)
{
    if (keys.size() < 2)
        return;
    const auto ended = [](const name_key& key) { return (key.text & 0xff) == 0; };
    const auto all_equal = [&] {
        return std::ranges::all_of(
            keys, [&](const name_key& key) { return key.text == keys.front().text; });
    };
    do
        std::ranges::for_each(keys, read_characters);
    while (!ended(keys.front()) && all_equal());

    std::ranges::stable_sort(keys, {}, &name_key::text);
    for (auto first = keys.begin(); first != keys.end();) {
        const auto last = std::find_if(
            first, keys.end(), [=](const name_key& key) { return key.text != first->text; });
        if (!ended(*first))
            sort_names({first, last});
        first = last;
    }
}

void sort_by_name(symbols& list)
{
    std::vector<name_key> keys;
    keys.reserve(list.size());
    for (asymbol* symbol : list)
        keys.push_back({0, symbol->name, symbol});
    sort_names(keys);
    std::ranges::transform(keys, list.begin(), &name_key::symbol);
}

// Undefined symbols come first.
void sort_by_address(symbols& list)
{
    struct address_key {
        bool defined;
        bfd_vma address;
        asymbol* symbol;
    };
    std::vector<address_key> keys;
    keys.reserve(list.size());
    for (asymbol* symbol : list) {
        const bool defined = !bfd_is_und_section(symbol->section);
        keys.push_back({defined, defined ? bfd_asymbol_value(symbol) : 0, symbol});
    }
    std::ranges::stable_sort(
        keys, {}, [](const address_key& key) { return std::pair(key.defined, key.address); });
    std::ranges::transform(keys, list.begin(), &address_key::symbol);
}

bool is_compiler_mark(const asymbol* symbol)
{
    return std::strstr(symbol->name, "norvik_compiled") != nullptr ||
           std::strstr(symbol->name, "zeal2_compiled") != nullptr;
}

bool is_file(const asymbol* symbol)
{
    const std::string_view name = symbol->name;
    return (symbol->flags & BSF_FILE) != 0 || name.ends_with(".o") || name.ends_with(".a");
}

struct size_sym {
    asymbol* symbol;
    unsigned section;
    bfd_vma value;
    bfd_vma size;
};

// Orders symbols by section and address. Of several symbols at the same address, only the last gets
// a size, so compilers' marks and file names come first.
bool size_forward1(const size_sym* a, const size_sym* b)
{
    if (a->section != b->section)
        return a->section < b->section;
    if (a->value != b->value)
        return a->value < b->value;
    if (const bool mark = is_compiler_mark(a->symbol); mark != is_compiler_mark(b->symbol))
        return mark;
    if (const bool file = is_file(a->symbol); file != is_file(b->symbol))
        return file;
    return a < b; // A and B point into an array that is sorted by name
}

// LIST must be sorted by name. Returns the sizes, and removes symbols of size 0 from LIST.
std::vector<bfd_vma> sort_symbols_by_size(symbols& list)
{
    std::vector<size_sym> entries;
    entries.reserve(list.size());
    for (asymbol* symbol : list)
        entries.push_back({symbol, symbol->section->id, symbol->value, 0});
    std::vector<size_sym*> places;
    places.reserve(list.size());
    for (size_sym& entry : entries)
        places.push_back(&entry);
    std::ranges::sort(places, size_forward1);
    for (size_t i = 0; i < places.size(); ++i) {
        size_sym& here = *places[i];
        const asection* section = here.symbol->section;
        const bool last = i + 1 == places.size() || places[i + 1]->section != here.section;
        const bfd_vma end = last ? bfd_section_size(section) : places[i + 1]->value;
        if (bfd_is_com_section(section))
            here.size = here.value;
        else if (end > here.value)
            here.size = end - here.value;
    }

    std::erase_if(entries, [](const size_sym& entry) { return entry.size == 0; });
    std::ranges::stable_sort(entries, {}, &size_sym::size);
    list.resize(entries.size());
    std::ranges::transform(entries, list.begin(), &size_sym::symbol);
    std::vector<bfd_vma> sizes(entries.size());
    std::ranges::transform(entries, sizes.begin(), &size_sym::size);
    return sizes;
}

// The whole symbol table of OBJECT, followed by null entries.
symbols read_symbol_table(bfd* object)
{
    const long size = bfd_get_symtab_upper_bound(object);
    if (size < 0)
        bfd_fatal(bfd_get_filename(object));
    symbols table(size / sizeof(asymbol*) + 1);
    if (bfd_canonicalize_symtab(object, table.data()) < 0)
        bfd_fatal(bfd_get_filename(object));
    return table;
}

// ---- Line numbers

struct line_reader {
    struct use {
        asection* section;
        arelent* relocation;
    };

    bfd* object;
    symbols table;
    bool has_lines = false;
    bool has_uses = false;
    std::unordered_map<std::string_view, std::vector<use>> uses; // of undefined symbols

    explicit line_reader(bfd* object) : object(object), table(read_symbol_table(object))
    {
        for (const asection* section = object->sections; section; section = section->next)
            has_lines |= (section->flags & SEC_DEBUGGING) != 0;
    }

    void get_relocs()
    {
        has_uses = true;
        for (asection* section = object->sections; section != nullptr; section = section->next) {
            const long size =
                (section->flags & SEC_RELOC) != 0 ? bfd_get_reloc_upper_bound(object, section) : 0;
            if (size < 0)
                bfd_fatal(bfd_get_filename(object));
            if (size == 0)
                continue;
            std::vector<arelent*> list(size / sizeof(arelent*) + 1);
            const long count = bfd_canonicalize_reloc(object, section, list.data(), table.data());
            if (count < 0)
                bfd_fatal(bfd_get_filename(object));
            for (arelent* relocation : std::span(list).first(count))
                if (const asymbol* symbol = *relocation->sym_ptr_ptr;
                    bfd_is_und_section(symbol->section))
                    uses[symbol->name].push_back({section, relocation});
        }
    }

    void print(const asymbol* symbol)
    {
        const char* file = nullptr;
        const char* function;
        unsigned line = 0;
        if (!bfd_is_und_section(symbol->section)) {
            if (has_lines && symbol->section->owner == object &&
                has_source_lines(object, symbol->section) &&
                bfd_find_nearest_line(object, symbol->section, table.data(), symbol->value, &file,
                                      &function, &line) &&
                file != nullptr && line != 0)
                std::printf("\t%s:%u", file, line);
            return;
        }
        if (!has_uses)
            get_relocs();
        for (const use& use : uses[symbol->name])
            if (has_source_lines(object, use.section) &&
                bfd_find_nearest_line(object, use.section, table.data(), use.relocation->address,
                                      &file, &function, &line) &&
                file != nullptr) {
                std::printf("\t%s:%u", file, line);
                return;
            }
    }
};

// ---- Printing

// Prints SIZE, if there is one, instead of the symbol's value.
void print_symbol(bfd* archive, bfd* object, asymbol* symbol, const bfd_vma* size,
                  line_reader* lines)
{
    format->print_symbol_filename(archive, object);
    if (undefined_only)
        print_symname("%s", symbol->name, object);
    else {
        symbol_info info = {};
        info.stab_name = "";
        bfd_get_symbol_info(object, symbol, &info);
        if (size != nullptr)
            info.value = *size;
        format->print_symbol_info(object, info);
    }
    if (lines != nullptr)
        lines->print(symbol);
    std::putchar('\n');
}

// SIZES are those of the symbols, or empty.
void print_symbols(bfd* archive, bfd* object, const symbols& list,
                   const std::vector<bfd_vma>& sizes, line_reader* lines)
{
    // Sorted symbols and their names are scattered in memory: prefetch both.
    constexpr size_t symbols_ahead = 16;
    constexpr size_t names_ahead = 8;
    for (size_t i = 0; i < list.size(); ++i) {
        if (i + symbols_ahead < list.size())
            __builtin_prefetch(list[i + symbols_ahead]);
        if (i + names_ahead < list.size())
            __builtin_prefetch(list[i + names_ahead]->name);
        print_symbol(archive, object, list[i], sizes.empty() ? nullptr : &sizes[i], lines);
    }
}

// ---- Files

// Converts the library's compact symbols. The library fills `spare`, or returns a symbol of its own
// and leaves `spare` for the next one.
symbols read_symbols(bfd* object, void* compact, long count, unsigned size)
{
    symbols list;
    list.reserve(count);
    asymbol* spare = nullptr;
    for (const char* at = static_cast<char*>(compact); count > 0; --count, at += size) {
        if (spare == nullptr && (spare = bfd_make_empty_symbol(object)) == nullptr)
            bfd_fatal(bfd_get_filename(object));
        asymbol* symbol = bfd_minisymbol_to_symbol(object, dynamic, at, spare);
        if (symbol == nullptr)
            bfd_fatal(bfd_get_filename(object));
        if (symbol == spare)
            spare = nullptr;
        if (symbol->name == nullptr)
            symbol->name = "";
        list.push_back(symbol);
    }
    return list;
}

void display_rel_file(bfd* object, bfd* archive)
{
    const char* name = bfd_get_filename(object);
    if (!dynamic && (bfd_get_file_flags(object) & HAS_SYMS) == 0) {
        std::printf("No symbols in \"%s\".\n", name);
        return;
    }
    void* compact = nullptr;
    unsigned size;
    bfd_set_error(bfd_error_no_error);
    const long count = bfd_read_minisymbols(object, dynamic, &compact, &size);
    const allocated<void> owner(compact, std::free);
    const bfd_error_type problem = bfd_get_error();
    // If there is no memory for names, the library still succeeds, but gives all symbols the same
    // name.
    if (problem == bfd_error_no_memory || (count < 0 && problem != bfd_error_no_symbols))
        bfd_fatal(name);
    // The library reports an unreadable table as missing. Reading it again gives the reason.
    if (count < 0 && !dynamic)
        read_symbol_table(object);
    if (count <= 0) {
        std::fflush(stdout);
        std::fprintf(stderr, "%s: no symbols\n", name);
        return;
    }
    symbols list = read_symbols(object, compact, count, size);
    filter_symbols(list);

    std::vector<bfd_vma> sizes;
    if (!no_sort) {
        sort_by_name(list);
        if (sort_by_size)
            sizes = sort_symbols_by_size(list);
        else if (sort_numerically)
            sort_by_address(list);
        if (reverse_sort) {
            std::ranges::reverse(list);
            std::ranges::reverse(sizes);
        }
    }
    const std::unique_ptr<line_reader> lines(line_numbers ? new line_reader(object) : nullptr);
    print_symbols(archive, object, list, sizes, lines.get());
}

void list_matching_formats(char** matching)
{
    std::fprintf(stderr, "%s: Matching formats:", program_name);
    for (char** name = matching; *name != nullptr; ++name)
        std::fprintf(stderr, " %s", *name);
    std::fputc('\n', stderr);
}

// Whether FILE is an object. If not, reports why.
bool is_object(bfd* file)
{
    char** matching = nullptr;
    if (bfd_check_format_matches(file, bfd_object, &matching))
        return true;
    const allocated<char*> owner(matching, std::free);
    const bool ambiguous = bfd_get_error() == bfd_error_file_ambiguously_recognized;
    bfd_nonfatal(bfd_get_filename(file));
    if (ambiguous)
        list_matching_formats(matching);
    return false;
}

void print_symdef_entry(bfd* archive)
{
    carsym* entry;
    const char* heading = "\nArchive index:\n";
    for (symindex i = bfd_get_next_mapent(archive, BFD_NO_MORE_SYMBOLS, &entry);
         i != BFD_NO_MORE_SYMBOLS; i = bfd_get_next_mapent(archive, i, &entry)) {
        std::fputs(heading, stdout);
        heading = "";
        bfd* member = bfd_get_elt_at_index(archive, i);
        if (member == nullptr)
            bfd_fatal("bfd_get_elt_at_index");
        if (entry->name != nullptr) {
            print_symname("%s", entry->name, archive);
            std::printf(" in %s\n", bfd_get_filename(member));
        }
    }
}

void close_file(bfd* file, const char* name)
{
    if (file != nullptr && !bfd_close(file))
        bfd_fatal(name);
}

// The library does not notice that the last member of an archive is truncated.
bool ends_early(bfd* archive, bfd* last_member)
{
    struct stat status;
    return last_member != nullptr && !bfd_is_thin_archive(archive) &&
           bfd_stat_arch_elt(last_member, &status) == 0 &&
           last_member->origin + ufile_ptr(status.st_size) > bfd_get_file_size(archive);
}

void display_archive(bfd* archive)
{
    const char* name = bfd_get_filename(archive);
    format->print_archive_filename(archive);
    if (print_armap)
        print_symdef_entry(archive);
    bfd* member = nullptr;
    while (bfd* next = bfd_openr_next_archived_file(archive, member)) {
        close_file(member, name);
        member = next;
        if (is_object(member)) {
            format->print_archive_member(archive, member);
            display_rel_file(member, archive);
        }
    }
    if (bfd_get_error() == bfd_error_no_more_archived_files && ends_early(archive, member))
        bfd_set_error(bfd_error_file_truncated);
    if (bfd_get_error() != bfd_error_no_more_archived_files)
        bfd_fatal(name);
    close_file(member, name);
}

bool display_file(const char* name)
{
    bfd* file = bfd_openr(name, target);
    if (file == nullptr) {
        bfd_nonfatal(name);
        return false;
    }
    file->flags |= BFD_DECOMPRESS; // needed for line numbers in compressed sections
    bool listed = true;
    if (bfd_check_format(file, bfd_archive))
        display_archive(file);
    else if (is_object(file)) {
        format->print_object_filename(file);
        display_rel_file(file, nullptr);
    } else
        listed = false;
    close_file(file, name);
    return listed;
}

// ---- Options

const char* name_in_library(const char* name)
{
    return std::strcmp(name, target_alias) == 0 ? library_target : name;
}

void set_default_bfd_target()
{
    if (!bfd_set_default_target(library_target))
        bfd_fatal((std::string("can't set BFD default target to `") + target_alias + "'").c_str());
}

void list_supported_targets(std::FILE* stream)
{
    const allocated<const char*> names(bfd_target_list(), std::free);
    std::fprintf(stream, "%s: supported targets:", program_name);
    for (const char** name = names.get(); *name != nullptr; ++name)
        std::fprintf(stream, " %s", *name);
    std::fputc('\n', stream);
}

[[noreturn]] void usage(std::FILE* stream, int status)
{
    std::fprintf(stream,
                 "Usage: %s [-aABCDglnopPrsuvV] [-t radix] [--radix=radix] [--target=bfdname]\n"
                 "       [--debug-syms] [--extern-only] [--print-armap] [--print-file-name]\n"
                 "       [--numeric-sort] [--no-sort] [--reverse-sort] [--size-sort]\n"
                 "       [--undefined-only] [--portability] [-f {bsd,sysv,posix}]\n"
                 "       [--format={bsd,sysv,posix}] [--demangle] [--no-demangle] [--dynamic]\n"
                 "       [--defined-only] [--line-numbers]\n"
                 "       [--version] [--help]\n"
                 "       [file...]\n",
                 program_name);
    list_supported_targets(stream);
    if (status == EXIT_SUCCESS)
        std::fputs("Report bugs to bugs@norvik.example\n", stream);
    std::exit(status);
}

[[noreturn]] void print_version()
{
    std::puts("Norvik symlist 2.8.1\n"
              "It lists what the object-file library of this machine can read.\n"
              "There is no warranty, to the extent permitted by law.");
    std::exit(EXIT_SUCCESS);
}

[[noreturn]] void reject(const char* argument, const char* what)
{
    std::fprintf(stderr, "%s: %s: %s\n", program_name, argument, what);
    std::exit(EXIT_FAILURE);
}

void set_output_format(const char* name)
{
    constexpr std::string_view letters = "bsp";
    const size_t index = letters.find(char(*name | 0x20));
    if (index == letters.npos)
        reject(name, "invalid output format");
    format = &formats[index];
}

void set_print_radix(const char* radix)
{
    if (*radix != 'd' && *radix != 'o' && *radix != 'x')
        reject(radix, "invalid radix");
    value_format[4] = other_format[3] = desc_format[3] = *radix;
}

struct option_row {
    const char* letters; // the first one is the option's code
    const char* name;
    int argument;
    void (*apply)(const char* argument);
};

// The codes \1 to \6 are for options that have only a long name.
constexpr option_row options[] = {
    {"a", "debug-syms", no_argument, [](const char*) { print_debug_syms = true; }},
    {"Ao", "print-file-name", no_argument, [](const char*) { filename_per_symbol = true; }},
    {"B", nullptr, no_argument, [](const char*) { set_output_format("bsd"); }},
    {"C", "demangle", no_argument, [](const char*) { do_demangle = true; }},
    {"D", "dynamic", no_argument, [](const char*) { dynamic = true; }},
    {"e", nullptr, no_argument, [](const char*) {}},
    {"f", "format", required_argument, set_output_format},
    {"g", "extern-only", no_argument, [](const char*) { external_only = true; }},
    {"l", "line-numbers", no_argument, [](const char*) { line_numbers = true; }},
    {"nv", "numeric-sort", no_argument, [](const char*) { sort_numerically = true; }},
    {"p", "no-sort", no_argument, [](const char*) { no_sort = true; }},
    {"P", "portability", no_argument, [](const char*) { set_output_format("posix"); }},
    {"r", "reverse-sort", no_argument, [](const char*) { reverse_sort = true; }},
    {"s", "print-armap", no_argument, [](const char*) { print_armap = true; }},
    {"t", "radix", required_argument, set_print_radix},
    {"u", "undefined-only", no_argument, [](const char*) { undefined_only = true; }},
    {"V", "version", no_argument, [](const char*) { show_version = true; }},
    {"\1", "defined-only", no_argument, [](const char*) { defined_only = true; }},
    {"\2", "help", no_argument, [](const char*) { usage(stdout, EXIT_SUCCESS); }},
    {"\3", "no-cplus", no_argument, [](const char*) { do_demangle = false; }},
    {"\3", "no-demangle", no_argument, [](const char*) { do_demangle = false; }},
    {"\4", "size-sort", no_argument, [](const char*) { sort_by_size = true; }},
    {"\5", "stats", no_argument, [](const char*) { show_stats = true; }},
    {"\6", "target", required_argument, [](const char* name) { target = name_in_library(name); }},
};

// Afterwards, the file names begin at optind.
void read_options(int argc, char** argv)
{
    std::string letters;
    std::vector<option> names;
    for (const option_row& row : options) {
        for (const char* letter = row.letters; *letter >= ' '; ++letter)
            letters.append(1, *letter).append(row.argument == required_argument ? ":" : "");
        if (row.name != nullptr)
            names.push_back({row.name, row.argument, nullptr, *row.letters});
    }
    names.push_back({});
    int code;
    while ((code = getopt_long(argc, argv, letters.c_str(), names.data(), nullptr)) != -1) {
        const auto row = std::ranges::find_if(
            options, [=](const option_row& row) { return std::strchr(row.letters, code); });
        if (row == std::end(options))
            usage(stderr, EXIT_FAILURE);
        row->apply(optarg);
    }
}

} // namespace

int main(int argc, char** argv)
{
    protect_standard_streams();
    program_name = argv[0];
    bfd_init();
    bfd_set_error_program_name(program_name);
    set_default_bfd_target();
    read_options(argc, argv);
    if (show_version)
        print_version();

    char default_file[] = "a.out";
    char* default_files[] = {default_file};
    const std::span files =
        optind < argc ? std::span(argv + optind, argc - optind) : std::span<char*>(default_files);
    filename_per_file = files.size() > 1;
    const auto failures =
        std::ranges::count_if(files, [](char* name) { return !display_file(name); });
    if (std::fflush(stdout) != 0 || std::ferror(stdout) != 0) {
        std::fprintf(stderr, "%s: cannot write the list: %s\n", program_name, std::strerror(errno));
        return EXIT_FAILURE;
    }
    if (show_stats)
        std::fprintf(stderr, "%s: data size %ld\n", program_name,
                     static_cast<long>(mallinfo2().uordblks));
    return std::min<long>(failures, 255); // 256 would look like success
}
