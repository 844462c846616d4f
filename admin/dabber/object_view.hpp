// What finding a symbol's place takes from an object file, in ELF's terms (<elf.h>).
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
    std::string_view name; // lives in the open file
    std::uint64_t value;
    unsigned section;
    unsigned binding;
};

struct object_view {
    unsigned type;
    std::vector<object_section> sections; // by section index
    std::vector<object_segment> segments;
    std::vector<object_symbol> symbols; // named places only: no files, no sections
    std::string symbols_error;          // why there is nothing to search, or empty
};

// Why a symbol has no place; NAME is empty when the whole file is to blame.
struct symbol_error {
    std::string name;
    std::string message;
};

// Nothing when the open file is neither ELF nor COFF.
std::optional<object_view> read_object(Elf* file);

// Nothing when the file is no i386 COFF file.
std::optional<object_view> read_coff_object(std::span<const unsigned char> file);
