// The file system types of the kernel image, numbered from 1.

#pragma once

enum file_system_type {
    ufs = 1,
    s5,
    vxfs,
    xnamfs,
    xenix,
    memfs,
    nfs,
    fifofs,
    namefs,
    proc_fs,
    specfs
};

inline constexpr const char* file_system_types[] = {
    "ufs", "s5", "vxfs", "xnamfs", "XENIX", "memfs", "nfs", "fifofs", "namefs", "proc", "specfs",
};
