// The mount table, and the mounted file systems that kernel records refer to.

#pragma once

#include "platform/kernel_records.hpp"
#include "platform/proc_files.hpp"

#include <string>
#include <sys/types.h>
#include <vector>

struct mount_record {
    std::uint32_t device;
    std::string directory;
    std::string special;
    std::string special_target; // special with links resolved; set by resolve_devices()
    std::uint64_t inode;
    mode_t mode;
    std::uint32_t raw_device;
    std::string type;
};

inline std::vector<mount_record> Mtab;   // newest first
inline std::vector<mount_point> Mtparts; // mounts that show only a part of a file system
inline const mount_record* Mtprocfs; // the process file system; null unless there is exactly one

// A mounted file system, for the NAME column. Unknown texts are empty.
struct vfs_record {
    std::string directory;
    std::string special;
    std::string part; // the mounted part of the file system; empty: all of it
    std::uint64_t inode = 0;
};

bool readmnt();

// Resolves the links that volume managers use as device names.
void resolve_devices();

// Returns the mounted file system at a kernel address, or null if it can't be read.
vfs_record* readvfs(kernel::address place, const kernel::vfs* copy);

// If the record has no directory, fills it in from the mount table.
void completevfs(vfs_record& record, std::uint32_t device);

// Called before each listing, because kernel addresses are valid for one listing only.
void forget_vfs_records();
