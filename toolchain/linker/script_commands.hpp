// What scripts say about the output besides its sections: memory regions, program headers,
// overlays, sections that must not refer to each other, and symbol versions.
#pragma once

#include "statements.hpp"

struct memory_region {
    const char* name;
    addressT origin;
    addressT length;
    addressT current;       // the next free address
    addressT load_distance; // from the last section's address to its load address
    bool is_declared;       // by MEMORY, not only mentioned
};

constexpr char default_region[] = "*default*";

extern std::vector<memory_region*> memory_regions;

// The region of that name; the first mention makes one of all addresses.
memory_region* lang_memory_region_lookup(const char* name);
void check_regions_are_declared();
memory_region* region_of(const output_section_statement* os);
void lang_check_attributes(const char* letters);
void reset_memory_regions();
void reset_load_addresses();
// Where the section is loaded: what the script says, or at its address, or in line behind the one
// before in its region.
void set_load_address(output_section_statement* os, lang_phase_type phase);

struct lang_phdr {
    const char* name;
    addressT type;
    bool filehdr;
    bool phdrs;
    etree_type* at;
    etree_type* flags;

    // Known when the headers are recorded, of those that have "at".
    addressT load_address;
    const asection* first;
    addressT load_distance; // by which what follows an overlay is loaded later
};

void lang_new_phdr(lang_phdr header);
bool has_program_headers();
// Tells the library which sections each program header has.
void lang_record_phdrs();

extern std::vector<std::vector<const char*>> nocrossref_lists;
void lang_add_nocrossref(std::vector<const char*> sections);

void lang_enter_overlay(etree_type* vma, etree_type* lma, bool nocrossrefs);
void lang_enter_overlay_section(const char* name);
void lang_leave_overlay_section(addressT fill, std::vector<phdr_name> phdrs);
void lang_leave_overlay(addressT fill, const char* memspec, std::vector<phdr_name> phdrs);

using version_patterns = std::vector<const char*>;
void lang_register_vers_node(const char* name, const version_patterns& globals,
                             const version_patterns& locals,
                             const std::vector<const char*>& depends);
