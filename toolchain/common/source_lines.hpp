// Where the object-file library can be asked for source lines.
#pragma once

// bfd.h comes first, with what it needs.

// Stabs tell the lines of code only, but the library answers for data, too: with those of the code at
// the same offset.
inline bool has_source_lines(bfd* file, const asection* section)
{
    return section->flags & SEC_CODE || !bfd_get_section_by_name(file, ".stab");
}
