// Which sections the object-file library can find source lines for.
#pragma once

// Include bfd.h before this header.

// Stabs have line numbers for code only. For data, the library would return a wrong line.
inline bool has_source_lines(bfd* file, const asection* section)
{
    return section->flags & SEC_CODE || !bfd_get_section_by_name(file, ".stab");
}
