// Everything that depends on the target system is in a table of hooks, the emulation. It is chosen
// by name before the command line is parsed.
#pragma once

#include "statements.hpp"

#include <type_traits>

// Hooks that are null do nothing and return false. choose_target and get_script must be set.
struct tether_emulation_xfer_struct {
    void (*before_parse)();
    void (*syslib)(const char* name);
    void (*hll)(const char* name);
    void (*after_parse)();
    void (*after_open)();
    void (*after_allocation)();
    void (*set_output_arch)();
    const char* (*choose_target)();
    void (*before_allocation)();
    std::string (*get_script)(bool* isfile); // the text, or the name of a file
    const char* emulation_name;
    const char* target_name;
    void (*finish)();
    void (*create_output_section_statements)();
    bool (*open_dynamic_archive)(const char* arch, const char* search, input_statement* entry);
    bool (*place_orphan)(input_statement* file, asection* section);
    void (*set_symbols)();
    bool (*parse_args)(int argc, char** argv);
    bool (*unrecognized_file)(input_statement* entry);
};

extern const tether_emulation_xfer_struct* tether_emulation;

void tetheremul_choose_mode(const char* name);
std::string tetheremul_list_emulations(); // separated by blanks
void print_supported_emulations();        // one per line

void syslib_default(const char* name);
void hll_default(const char* name);
void set_output_arch_default();
const char* tetheremul_default_target();

void tetherversion(bool noisy);

template <class R, class... A> R call_hook(R (*hook)(A...), std::type_identity_t<A>... arguments)
{
    return hook ? hook(arguments...) : R();
}

inline void tetheremul_before_parse()
{
    call_hook(tether_emulation->before_parse);
}
inline void tetheremul_syslib(const char* name)
{
    call_hook(tether_emulation->syslib, name);
}
inline void tetheremul_hll(const char* name)
{
    call_hook(tether_emulation->hll, name);
}
inline void tetheremul_after_parse()
{
    call_hook(tether_emulation->after_parse);
}
inline void tetheremul_after_open()
{
    call_hook(tether_emulation->after_open);
}
inline void tetheremul_after_allocation()
{
    call_hook(tether_emulation->after_allocation);
}
inline void tetheremul_set_output_arch()
{
    call_hook(tether_emulation->set_output_arch);
}
inline const char* tetheremul_choose_target()
{
    return tether_emulation->choose_target();
}
inline void tetheremul_before_allocation()
{
    call_hook(tether_emulation->before_allocation);
}
inline std::string tetheremul_get_script(bool* isfile)
{
    return tether_emulation->get_script(isfile);
}
inline void tetheremul_finish()
{
    call_hook(tether_emulation->finish);
}
inline void tetheremul_create_output_section_statements()
{
    call_hook(tether_emulation->create_output_section_statements);
}
inline bool tetheremul_open_dynamic_archive(const char* arch, const char* search,
                                            input_statement* entry)
{
    return call_hook(tether_emulation->open_dynamic_archive, arch, search, entry);
}
inline bool tetheremul_place_orphan(input_statement* file, asection* section)
{
    return call_hook(tether_emulation->place_orphan, file, section);
}
inline void tetheremul_set_symbols()
{
    call_hook(tether_emulation->set_symbols);
}
inline bool tetheremul_parse_args(int argc, char** argv)
{
    return call_hook(tether_emulation->parse_args, argc, argv);
}
inline bool tetheremul_unrecognized_file(input_statement* entry)
{
    return call_hook(tether_emulation->unrecognized_file, entry);
}
