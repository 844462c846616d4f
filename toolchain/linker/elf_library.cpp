#include "elf_library.hpp"

#include "messages.hpp"

namespace {

// The library requires these options for x86 programs.
struct x86_parameters {
    uint32_t features = 0; // one bit for each requested feature
    uint32_t isa_level = 0;
    uint32_t missing_property_reports[3 + ISA_REPORTS] = {};
    uint32_t call_nop_byte = 0x67; // padding before a call that became one byte shorter
    uint32_t later_members[10] = {};
};

using function = void (*)();
using setup_function = bfd* (*)(bfd_link_info*);

} // namespace

extern "C" {
bfd* _bfd_x86_elf_merge_gnu_properties();
bfd* _bfd_x86_elf_link_fixup_gnu_properties();
bool _bfd_elf_linker_x86_set_options(bfd_link_info* info, x86_parameters* parameters);
}

void setup_elf_link()
{
    static x86_parameters parameters;
    _bfd_elf_linker_x86_set_options(&link_info, &parameters);

    // The library does not export its setup function. In the target's table of functions, it is
    // between two functions that are exported.
    constexpr size_t longest_record = 256;
    auto record = static_cast<const function*>(state.output_bfd->xvec->backend_data);
    for (size_t n = 0; n < longest_record; ++n)
        if (record[n] == function(_bfd_x86_elf_merge_gnu_properties)) {
            check(record[n + 2] == function(_bfd_x86_elf_link_fixup_gnu_properties));
            reinterpret_cast<setup_function>(record[n + 1])(&link_info);
            return;
        }
    fatal("%P%F: can not link for target %s\n", state.output_bfd->xvec->name);
}
