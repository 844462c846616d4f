// Script commands for memory regions, program headers, overlays, sections that must not refer to
// each other, and symbol versions.
#pragma once

#include "statements.hpp"

struct memory_region {
    const char* name;
    addressT origin;
    addressT length;
    addressT current;       // the next free address
    addressT load_distance; // a section's load address minus its address; kept for the next one
    bool is_declared;       // declared by MEMORY, not only mentioned
};

constexpr char default_region[] = "*default*";

extern std::vector<memory_region*> memory_regions;

// Finds the region NAME, or creates one that covers all addresses.
memory_region* lang_memory_region_lookup(const char* name);
void check_regions_are_declared();
memory_region* region_of(const output_section_statement* os);
void lang_check_attributes(const char* letters);
void reset_memory_regions();
void reset_load_addresses();
// Sets the load address of OS from its program header, its region or AT(...) in the script.
void set_load_address(output_section_statement* os, lang_phase_type phase);

struct lang_phdr {
    const char* name;
    addressT type;
    bool filehdr;
    bool phdrs;
    etree_type* at;
    etree_type* flags;

    // lang_record_phdrs() sets `load_address` and `first`, for PT_LOAD headers with `at`.
    addressT load_address;
    const asection* first;
    addressT load_distance; // added to the sections' load addresses; 0 until an overlay changes it
};

void lang_new_phdr(lang_phdr header);
bool has_program_headers();
// Passes the program headers and their sections to the library.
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
