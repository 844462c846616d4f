// The object-file library, and what all parts of the linker share: its settings and the state of
// the link.
//
// The library's addresses have 64 bits. Ours have 32, and sums wrap as they do on the target.
#pragma once

#ifndef PACKAGE // bfd.h requires PACKAGE and PACKAGE_VERSION
#define PACKAGE "tether"
#define PACKAGE_VERSION ""
#endif
#include <bfd.h>
extern "C" {
#include <bfdlink.h>
}

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory_resource>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

using addressT = uint32_t;

enum endian_choice { ENDIAN_UNSET, ENDIAN_BIG, ENDIAN_LITTLE };

// Settings from the command line.
struct args_type {
    bool relocateable;
    bool shared;
    bool force_common_definition;
    bool relax;
    const char* interpreter;
    const char* soname;
    std::string rpath;
    std::string rpath_link;
    endian_choice endian;
    bool export_dynamic;
    bool force_exe_suffix;
    bool cref;
    const char* filter_shlib;
    std::vector<const char*> auxiliary_filters;
};

// Other settings. Scripts and errors can change some of them.
struct tether_config_type {
    bool magic_demand_paged = true;
    bool make_executable = true; // false after an error that makes the link fail
    bool dynamic_link;           // libraries that follow may be shared objects
    bool build_constructors = true;
    bool warn_constructors;
    bool warn_common;
    bool warn_once;
    bool warn_multiple_gp;
    bool warn_section_align;
    bool sort_common;
    bool text_read_only = true;
    const char* map_filename; // "-" is the standard output
    FILE* map_file;
    bool stats;
    unsigned split_by_reloc; // 0: off
    bool split_by_file;

    bool split_sections() const { return split_by_reloc || split_by_file; }
};

struct link_state {
    const char* program_name;
    const char* output_filename = "a.out"; // null once the output is complete
    bfd* output_bfd;
    int output_descriptor; // for reading back what was written
    const char* default_target;
    bool trace_files;
    bool trace_file_tries;
    bool version_printed;
    bool whole_archive;
    bool force_make_executable;
    int g_switch_value = 8;
};

extern args_type command_line;
extern tether_config_type config;
extern bfd_link_info link_info;
extern link_state state;

inline bool relocatable_link()
{
    return bfd_link_relocatable(&link_info);
}

inline bool shared_link()
{
    return bfd_link_dll(&link_info);
}

inline bool is_defined(const bfd_link_hash_entry* h)
{
    return h && (h->type == bfd_link_hash_defined || h->type == bfd_link_hash_defweak);
}

// Statements, expressions and their texts are never freed.
extern std::pmr::memory_resource& stat_alloc;

template <class T> T* make()
{
    return new (stat_alloc.allocate(sizeof(T), alignof(T))) T();
}

const char* keep(std::string_view text);

inline std::string environment(const char* name)
{
    const char* value = getenv(name);
    return value ? value : "";
}

// Whether TEXT has wildcards for fnmatch().
inline bool is_pattern(const char* text)
{
    return strpbrk(text, "*?[\\");
}

void add_ysym(const char* name);
void add_wrap(const char* name);
void add_keepsyms_file(const char* filename);

extern const bfd_link_callbacks link_callbacks;
