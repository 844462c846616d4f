// The file systems that processes see, and the name cache for their files.

#pragma once

#include "kernel_memory.hpp"
#include "proc_files.hpp"

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// A mounted file system with its kernel records.
struct mounted {
    mount_point facts{};
    kernel::address vfs = 0;
    kernel::address process_vfs = 0; // replaces vfs for directories like /proc/123
};

class mounted_paths {
public:
    explicit mounted_paths(kernel_memory& memory) : memory(memory) {}

    // Returns the mount through which a process uses a file.
    const mounted& mount_of(const struct statx& status, int process);

    // Adds a path to the name cache, component by component up to the mount point.
    void add_path(const mounted& mount, const std::string& path, kernel::address vnode);
    void add_name(kernel::address vnode, kernel::address parent, std::string_view name);

    const std::vector<kernel::name_entry>& all_names() const { return names; }

private:
    kernel_memory& memory;
    // The keys are mount IDs. On kernels that report none, they are -1 minus the device number.
    std::unordered_map<std::int64_t, mounted> mounts;
    std::unordered_set<std::uint64_t> name_spaces; // whose mount points have been read
    std::unordered_map<std::string, kernel::address> directories; // by mount ID and path
    std::vector<kernel::name_entry> names;

    void load_mounts(int process);
    void enter_root();
    void enter_mounts(int process);
    kernel::address directory_node(const mounted& mount, std::string_view path);
};
