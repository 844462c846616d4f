// What the object-file library offers to linkers of ELF files. It exports these, but the header
// that would declare them is not installed.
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
    DYN_AS_NEEDED = 1, // linked only when needed, and it was not yet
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
// Where what stands at OFFSET of an input goes. All ones: it was dropped.
bfd_vma _bfd_elf_section_offset(bfd* output, bfd_link_info* info, asection* section,
                                bfd_vma offset);
}

// Creates the sections that all ELF links on x86 need. Call it when the inputs are open.
void setup_elf_link();

inline bool is_elf(const bfd* file)
{
    return file && bfd_get_flavour(file) == bfd_target_elf_flavour;
}

// A library that nothing has needed so far is not in the link, though its file is open.
inline bool is_left_out(bfd* file)
{
    return is_elf(file) && bfd_elf_get_dyn_lib_class(file) & DYN_AS_NEEDED;
}
