// The data of an object file that is needed to locate symbols, in ELF terms (<elf.h>).
#pragma once

#include <cstdint>
#include <libelf.h>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct object_section {
    bool has_data;
    std::uint64_t address;
    std::uint64_t offset;
    std::uint64_t size;
};

struct object_segment {
    bool loadable;
    std::uint64_t address;
    std::uint64_t offset;
    std::uint64_t file_size;
};

struct object_symbol {
    std::string_view name; // points into the open file
    std::uint64_t value;
    unsigned section;
    unsigned binding;
};

struct object_view {
    unsigned type;
    std::vector<object_section> sections; // by section index
    std::vector<object_segment> segments;
    std::vector<object_symbol> symbols; // of data and code, including undefined ones
    std::string symbols_error;          // why there are no symbols, or empty
};

// Why a symbol can't be located. name is empty if the whole file is at fault.
struct symbol_error {
    std::string name;
    std::string message;
};

// Returns nothing if the file is neither ELF nor COFF.
std::optional<object_view> read_object(Elf* file);

// Returns nothing if the file is not i386 COFF.
std::optional<object_view> read_coff_object(std::span<const unsigned char> file);
