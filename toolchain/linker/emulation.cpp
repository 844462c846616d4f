#include "emulation.hpp"

#include "file_search.hpp"
#include "messages.hpp"

#include <cstring>

extern const tether_emulation_xfer_struct tether_elf_i386_emulation;

static const tether_emulation_xfer_struct* const tether_emulations[] = {
    &tether_elf_i386_emulation,
};

const tether_emulation_xfer_struct* tether_emulation;

void tetheremul_choose_mode(const char* name)
{
    constexpr std::string_view prefix = "ntether";
    const char* wanted = name;
    if (strncmp(wanted, prefix.data(), prefix.size()) == 0)
        wanted += prefix.size();
    for (const tether_emulation_xfer_struct* emulation : tether_emulations)
        if (strcmp(emulation->emulation_name, wanted) == 0) {
            tether_emulation = emulation;
            return;
        }
    einfo("%P: unrecognised emulation mode: %s\n", name);
    fatal("Supported emulations: %s%F\n", tetheremul_list_emulations().c_str());
}

std::string tetheremul_list_emulations()
{
    std::string names;
    for (const tether_emulation_xfer_struct* emulation : tether_emulations)
        names += (names.empty() ? "" : " ") + std::string(emulation->emulation_name);
    return names;
}

void print_supported_emulations()
{
    info_msg("  Supported emulations:\n");
    for (const tether_emulation_xfer_struct* emulation : tether_emulations)
        info_msg("   %s\n", emulation->emulation_name);
}

void syslib_default(const char*)
{
    info_msg("%S SYSLIB ignored\n");
}

void hll_default(const char*)
{
    info_msg("%S HLL ignored\n");
}

void set_output_arch_default()
{
    bfd_set_arch_mach(state.output_bfd, tetherfile_output_architecture, tetherfile_output_machine);
}

const char* tetheremul_default_target()
{
    const char* chosen = getenv("NORVIKTARGET");
    return chosen ? chosen : tether_emulation->target_name;
}

void tetherversion(bool noisy)
{
    info_msg("Norvik tether version %s (with BFD %s)\n", TETHER_VERSION, BFD_LIBRARY_VERSION);
    if (noisy)
        print_supported_emulations();
}
