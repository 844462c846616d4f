#include "devices.hpp"

#include "guarded_calls.hpp"
#include "messages.hpp"
#include "scan.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <memory>
#include <tuple>

void device_table::sort()
{
    sorted.clear();
    for (dev_entry& entry : entries)
        sorted.push_back(&entry);
    std::stable_sort(sorted.begin(), sorted.end(), [](const dev_entry* a, const dev_entry* b) {
        return std::tie(a->raw_device, a->inode) < std::tie(b->raw_device, b->inode);
    });
}

void discard_device_tables()
{
    for (device_table* table : {&Devtp, &BDevtp}) {
        table->entries.clear();
        table->sorted.clear();
    }
    Clone.clear();
}

static void enter_device(const std::string& path, const struct stat& status)
{
    const bool is_block = S_ISBLK(status.st_mode);
    const std::uint32_t device = kernel_device(status.st_rdev);
    with_memory(
        [&] { (is_block ? BDevtp : Devtp).entries.push_back({device, status.st_ino, path}); },
        is_block ? "no space for block device\n" : "no space for character device\n");
    if (!is_block && HaveCloneMaj && kernel::major_of(device) == CloneMaj)
        with_memory([] { Clone.insert(Clone.begin(), Devtp.entries.size() - 1); },
                    "no space for clone device: %s\n", path.c_str());
}

static void walk_directory(const std::string& directory, std::vector<std::string>& waiting)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(directory.c_str()), closedir);
    if (!listing) {
        warn("WARNING: can't open %s\n", directory.c_str());
        return;
    }
    while (const dirent* entry = readdir(listing.get())) {
        if (entry->d_ino == 0 || entry->d_name[0] == '.')
            continue;
        const std::string path = directory + "/" + entry->d_name;
        // Only warn, because any user can create such long names in /dev/shm.
        if (path.size() > 512) {
            warn("/dev entry name too long: %s\n", entry->d_name);
            continue;
        }
        // Do not follow links: /dev/fd leads into this process and would never end.
        struct stat status;
        if (lstat(path.c_str(), &status) != 0) {
            if (errno != ENOENT)
                warn("can't stat %s: %s\n", path.c_str(), std::strerror(errno));
        } else if (S_ISDIR(status.st_mode)) {
            with_memory([&] { waiting.push_back(path); }, "no space for directory stack at %s\n",
                        path.c_str());
        } else if (S_ISCHR(status.st_mode) || S_ISBLK(status.st_mode)) {
            enter_device(path, status);
        }
    }
}

static void walk_devices()
{
    discard_device_tables();
    std::vector<std::string> waiting{"/dev"};
    while (!waiting.empty()) {
        const std::string directory = std::move(waiting.back());
        waiting.pop_back();
        walk_directory(directory, waiting);
    }
    // A container may have no block devices, but every system has character devices.
    if (Devtp.entries.empty())
        fatal("no character devices found\n");
    with_memory([] { BDevtp.sort(); }, "no space for block device pointers\n");
    with_memory([] { Devtp.sort(); }, "no space for character device pointers\n");
}

void readdev(bool skip_cache)
{
    if (!Devtp.entries.empty())
        return;
    const bool may_read = DCstate == cache_read || DCstate == cache_update;
    if (!skip_cache && may_read && read_dcache())
        return;
    walk_devices();
    if (DCstate == cache_build || DCstate == cache_update)
        write_dcache();
}

void rereaddev()
{
    discard_device_tables();
    readdev(true);
    DCunsafe = false;
}

bool is_current(const dev_entry& entry)
{
    // statsafely() is not needed: /dev is never on a file server, so lstat() cannot hang.
    struct stat status;
    return lstat(entry.path.c_str(), &status) == 0 &&
           kernel_device(status.st_rdev) == entry.raw_device && status.st_ino == entry.inode;
}

bool vfy_dev(dev_entry& entry)
{
    if (!DCunsafe || entry.verified)
        return true;
    if (is_current(entry)) {
        entry.verified = true;
        return true;
    }
    rereaddev();
    return false;
}

// Finds the first entry with this device and inode. A null inode matches any.
static dev_entry* search(const device_table& table, std::uint32_t device,
                         const std::uint64_t* inode)
{
    const auto comes_before = [&](const dev_entry* entry, std::uint64_t number) {
        return std::tie(entry->raw_device, entry->inode) < std::tie(device, number);
    };
    const auto found = std::lower_bound(table.sorted.begin(), table.sorted.end(),
                                        inode ? *inode : 0, comes_before);
    if (found == table.sorted.end() || (*found)->raw_device != device ||
        (inode && (*found)->inode != *inode))
        return nullptr;
    return *found;
}

static dev_entry* lookup(const device_table& table, std::uint32_t device, bool match_inode,
                         bool reread)
{
    readdev(false);
    const std::uint64_t* inode =
        match_inode && Lf->inode_kind == inode_number ? &Lf->inode : nullptr;
    for (;;) {
        dev_entry* entry = search(table, device, inode);
        if (entry && vfy_dev(*entry))
            return entry;
        if (entry)
            continue;
        if (!DCunsafe || !reread)
            return nullptr;
        rereaddev();
    }
}

dev_entry* lkupdev(std::uint32_t device, bool match_inode, bool reread)
{
    return lookup(Devtp, device, match_inode, reread);
}

dev_entry* lkupbdev(std::uint32_t device, bool match_inode, bool reread)
{
    return lookup(BDevtp, device, match_inode, reread);
}

dev_entry* find_clone(std::uint32_t device)
{
    readdev(false);
    for (std::size_t i = 0; i < Clone.size();) {
        dev_entry& entry = Devtp.entries[Clone[i]];
        if (kernel::minor_of(entry.raw_device) != kernel::major_of(device))
            i++;
        else if (vfy_dev(entry))
            return &entry;
        else
            i = 0;
    }
    return nullptr;
}

static void take_inode(const dev_entry* entry)
{
    if (!entry)
        return;
    Lf->inode = entry->inode;
    if (Lf->inode_kind == inode_none)
        Lf->inode_kind = inode_number;
}

void find_ch_ino()
{
    take_inode(lkupdev(Lf->device, false, false));
}

void find_bl_ino()
{
    take_inode(lkupbdev(Lf->device, false, false));
}

static std::string path_of(const dev_entry* entry)
{
    return entry ? entry->path : "";
}

std::string character_device_path(std::uint32_t device)
{
    const dev_entry* entry = Lf->stream ? find_clone(device) : nullptr;
    return path_of(entry ? entry : lkupdev(device, true, true));
}

std::string block_device_path(std::uint32_t device)
{
    return path_of(lkupbdev(device, true, true));
}
