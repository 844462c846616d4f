#include "elf-library.hpp"

#include "tethermisc.hpp"

extern "C" {
bfd* _bfd_x86_elf_merge_gnu_properties();
bfd* _bfd_x86_elf_link_fixup_gnu_properties();
bool _bfd_elf_linker_x86_set_options(bfd_link_info* info, void* parameters);
}

void setup_elf_link()
{
    static uint32_t parameters[64];
    _bfd_elf_linker_x86_set_options(&link_info, parameters);

    using function = void (*)();
    using setup_function = bfd* (*)(bfd_link_info*);
    auto record = static_cast<const function*>(state.output_bfd->xvec->backend_data);
    constexpr size_t longest_record = 256;
    for (size_t n = 1; n < longest_record; ++n)
        if (record[n - 1] == function(_bfd_x86_elf_merge_gnu_properties)) {
            reinterpret_cast<setup_function>(record[n])(&link_info);
            return;
        }
    check(false);
}
