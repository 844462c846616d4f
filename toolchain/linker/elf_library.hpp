// Declares the object-file library's functions for ELF linkers, since the library's own header for
// them is not installed.
#pragma once

#include "tether.hpp"

struct bfd_link_needed_list {
    bfd_link_needed_list* next;
    bfd* by;
    const char* name;
};

// How a shared object came into the link.
enum dynamic_lib_link_class : int {
    DYN_NORMAL = 0,
    DYN_AS_NEEDED = 1, // not linked until something needs it
    DYN_DT_NEEDED = 2, // only another shared object needs it
    DYN_NO_ADD_NEEDED = 4,
    DYN_NO_NEEDED = 8,
};

extern "C" {
bool bfd_elf_record_link_assignment(bfd* output, bfd_link_info* info, const char* name,
                                    bool provide, bool hidden);
bool bfd_elf_size_dynamic_sections(bfd* output, const char* soname, const char* rpath,
                                   const char* filter_shlib, const char* audit,
                                   const char* depaudit, const char* const* auxiliary_filters,
                                   bfd_link_info* info, asection** interpreter);
int bfd_elf_add_dt_needed_tag(bfd* file, bfd_link_info* info); // negative: failed
bfd_link_needed_list* bfd_elf_get_needed_list(bfd* output, bfd_link_info* info);
void bfd_elf_set_dt_needed_name(bfd* file, const char* name);
const char* bfd_elf_get_dt_soname(bfd* file);
void bfd_elf_set_dyn_lib_class(bfd* file, dynamic_lib_link_class how);
dynamic_lib_link_class bfd_elf_get_dyn_lib_class(bfd* file);
asection* _bfd_elf_tls_setup(bfd* output, bfd_link_info* info);
bool bfd_elf_size_dynsym_hash_dynstr(bfd* output, bfd_link_info* info);
int bfd_elf_discard_info(bfd* output, bfd_link_info* info); // negative: failed
// Returns bfd_vma(-1) if the data at OFFSET in SECTION was dropped.
bfd_vma _bfd_elf_section_offset(bfd* output, bfd_link_info* info, asection* section,
                                bfd_vma offset);
}

// Creates the sections that all ELF links on x86 need. Call it after opening the inputs.
void setup_elf_link();

inline bool is_elf(const bfd* file)
{
    return file && bfd_get_flavour(file) == bfd_target_elf_flavour;
}

// Whether FILE is a shared library that nothing has needed so far: it is open, but not linked.
inline bool is_unneeded(bfd* file)
{
    return is_elf(file) && bfd_elf_get_dyn_lib_class(file) & DYN_AS_NEEDED;
}
