// Where file systems are mounted, and which of them a kernel record of a mounted file system means.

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
    std::string special_target; // the same without links, after resolve_devices()
    std::uint64_t inode;
    mode_t mode;
    std::uint32_t raw_device;
    std::string type;
};

inline std::vector<mount_record> Mtab;   // the newest first
inline std::vector<mount_point> Mtparts; // where a part of a file system is mounted
inline const mount_record* Mtprocfs; // the only process file system; null when there are several

// What is known of a mounted file system for the NAME column; empty texts when it isn't.
struct vfs_record {
    std::string directory;
    std::string special;
    std::string part; // of the file system that is mounted there; empty: all of it
    std::uint64_t inode = 0;
};

bool readmnt();

// Volume managers name their devices by links.
void resolve_devices();

// The record of a mounted file system by its kernel address; null when there is none to read.
vfs_record* readvfs(kernel::address place, const kernel::vfs* copy);

// Fills a record that has no directory yet from the mount table.
void completevfs(vfs_record& record, std::uint32_t device);

// The kernel's addresses change from pass to pass.
void forget_vfs_records();
