#include "mounted_paths.hpp"

#include "file_system_types.hpp"

#include <algorithm>
#include <fcntl.h>
#include <iterator>
#include <unistd.h>

using kernel::address;

static constexpr std::string_view network_types[] = {
    "9p",         "afs",    "beegfs", "ceph", "cifs", "coda",  "fuse.glusterfs",
    "fuse.sshfs", "lustre", "nfs",    "nfs4", "smb3", "smbfs",
};

const mounted& mounted_paths::mount_of(const struct statx& status, int process)
{
    const std::uint32_t device = kernel::device_number(status.stx_dev_major, status.stx_dev_minor);
    const std::int64_t id = status.stx_mask & STATX_MNT_ID
                                ? static_cast<std::int64_t>(status.stx_mnt_id)
                                : -1 - std::int64_t{device};
    if (!mounts.contains(id))
        load_mounts(process);
    const auto [place, is_unknown] = mounts.try_emplace(id);
    if (is_unknown) {
        place->second.facts.id = static_cast<int>(id);
        place->second.vfs = memory.put(kernel::vfs{ufs, device, 0, 0});
    }
    return place->second;
}

void mounted_paths::load_mounts(int process)
{
    struct stat name_space;
    if (fstatat(process, "ns/mnt", &name_space, 0) != 0 ||
        !name_spaces.insert(name_space.st_ino).second)
        return;
    // The kernel reports the paths of open files as keepwatch sees them. After chroot, a process sees
    // its mounts at other paths. enter_mounts() keeps the first path of each mount, so begin with
    // keepwatch's own mounts.
    if (name_spaces.size() == 1) {
        const int own = open("/proc/self", O_PATH | O_DIRECTORY | O_CLOEXEC);
        enter_mounts(own);
        close(own);
        enter_root();
    }
    enter_mounts(process);
}

// After chroot, the root directory may not be a mount point. Then the list of mounts lacks it, or
// other processes have its mount at another path.
void mounted_paths::enter_root()
{
    struct statx root{};
    if (!cached_status(AT_FDCWD, "/", root) || !(root.stx_mask & STATX_MNT_ID))
        return;
    const auto [place, is_missing] = mounts.try_emplace(static_cast<std::int64_t>(root.stx_mnt_id));
    if (is_missing) {
        const std::uint32_t device = kernel::device_number(root.stx_dev_major, root.stx_dev_minor);
        place->second.facts.id = static_cast<int>(root.stx_mnt_id);
        place->second.facts.directory = "/";
        place->second.vfs = memory.put(kernel::vfs{ufs, device, memory.put_text("/"), 0});
    }
}

void mounted_paths::enter_mounts(int process)
{
    std::vector<mount_point> found;
    read_mount_points(process, found);
    for (mount_point& facts : found) {
        if (mounts.contains(facts.id))
            continue;
        const bool remote = std::find(std::begin(network_types), std::end(network_types),
                                      facts.type) != std::end(network_types);
        kernel::vfs vfs{remote ? nfs : ufs, facts.device, memory.put_text(facts.directory),
                        memory.put_text(facts.special),
                        facts.is_whole() ? 0 : memory.put_text(facts.root)};
        mounted mount{std::move(facts), memory.put(vfs), 0};
        if (mount.facts.type == "proc") {
            vfs.type = proc_fs;
            mount.process_vfs = memory.put(vfs);
        }
        mounts.emplace(mount.facts.id, std::move(mount));
    }
}

void mounted_paths::add_path(const mounted& mount, const std::string& path, address vnode)
{
    if (path[0] != '/')
        return;
    if (path == mount.facts.directory) {
        memory.at<kernel::vnode>(vnode).flags |= kernel::root_of_file_system;
        return;
    }
    const std::size_t slash = path.rfind('/');
    add_name(vnode, directory_node(mount, std::string_view(path).substr(0, slash)),
             std::string_view(path).substr(slash + 1));
}

// Returns the vnode of a directory in MOUNT. PATH is its full path, but "" stands for "/".
address mounted_paths::directory_node(const mounted& mount, std::string_view path)
{
    std::string_view top = mount.facts.directory;
    if (top == "/")
        top = "";
    if (path.empty() && !top.empty())
        return 0; // "/" is above the mount point, so it is not in MOUNT
    std::string key = std::to_string(mount.facts.id);
    key.append(1, ':').append(path);
    if (const auto known = directories.find(key); known != directories.end())
        return known->second;

    kernel::vnode vnode{};
    vnode.type = kernel::VDIR;
    vnode.vfs = mount.vfs;
    const bool is_root = path == top && !mount.facts.directory.empty();
    if (is_root)
        vnode.flags = kernel::root_of_file_system;
    const address place = memory.put(vnode);
    directories[key] = place;
    const std::size_t slash = path.rfind('/');
    if (!is_root && slash != path.npos)
        add_name(place, directory_node(mount, path.substr(0, slash)), path.substr(slash + 1));
    return place;
}

void mounted_paths::add_name(address vnode, address parent, std::string_view name)
{
    if (name.size() > kernel::longest_name)
        return;
    kernel::name_entry& entry = names.emplace_back();
    entry.vnode = vnode;
    entry.parent = parent;
    entry.length = name.size();
    name.copy(entry.name, name.size());
}
