#include "cached_paths.hpp"

#include "guarded_calls.hpp"
#include "messages.hpp"
#include "mounts.hpp"
#include "scan.hpp"
#include "settings.hpp"

#include <algorithm>
#include <bit>
#include <climits>
#include <string_view>
#include <unordered_set>
#include <vector>

using kernel::address;

namespace {

struct local_entry {
    address vnode;
    address parent_vnode;
    const local_entry* parent;
    std::string_view name;
};

bool Ncfirst = true;
std::vector<kernel::name_entry> kernel_copy; // owns the names in Ncache
std::vector<local_entry> Ncache;
std::vector<const local_entry*> Nchash; // open addressing; extra slots at the end avoid wrapping
std::uint32_t Mch;
std::unordered_set<address> known_roots;

std::uint32_t hash(address vnode)
{
    return (static_cast<std::int32_t>(vnode) >> 2) * 31415U & Mch;
}

const local_entry* ncache_addr(address vnode)
{
    if (!Nchash.empty())
        for (std::uint32_t slot = hash(vnode); slot < Nchash.size() && Nchash[slot]; slot++)
            if (Nchash[slot]->vnode == vnode)
                return Nchash[slot];
    return nullptr;
}

void build_hash()
{
    const std::uint32_t slots =
        std::max(2 * std::bit_ceil(static_cast<std::uint32_t>(Ncache.size())), 2U);
    Mch = slots - 1;
    Nchash.assign(slots + Ncache.size() + 1, nullptr);
    for (const local_entry& entry : Ncache) {
        std::uint32_t slot = hash(entry.vnode);
        const auto is_same = [&](const local_entry& other) {
            return other.vnode == entry.vnode && other.parent_vnode == entry.parent_vnode &&
                   other.name == entry.name;
        };
        while (Nchash[slot] && !is_same(*Nchash[slot]))
            slot++;
        if (!Nchash[slot])
            Nchash[slot] = &entry;
    }
    for (local_entry& entry : Ncache)
        if (entry.parent_vnode)
            entry.parent = ncache_addr(entry.parent_vnode);
}

// Copies the kernel's entries. Returns false if they can't be read.
bool copy_entries()
{
    address size_place = 0;
    address table_place = 0;
    std::int32_t size = 0;
    address table = 0;
    get_Nl_value("ncsize", size_place);
    get_Nl_value("ncache", table_place);
    if (!read_record(size_place, size)) {
        warn("WARNING: can't read name cache size: %#x\n", size_place);
        Fncache = 0;
        return false;
    }
    if (size < 1) {
        if (Ncfirst) {
            warn("WARNING: kernel name cache size: %d\n", size);
            if (!Fwarn)
                std::fprintf(stderr, "      Cache size assumed to be: %d\n", 1024);
        }
        size = 1024;
    }
    if (!read_record(table_place, table) || !table) {
        warn("WARNING: can't read name cache ptr: %#x\n", table_place);
        Fncache = 0;
        return false;
    }
    const std::size_t bytes = size * sizeof(kernel::name_entry);
    with_memory([&] { kernel_copy.resize(size); }, "can't allocate name cache space: %d\n",
                static_cast<int>(bytes));
    if (kread(table, kernel_copy.data(), bytes) != 0) {
        warn("WARNING: can't read kernel's name cache: %#x\n", table);
        return false;
    }
    return true;
}

bool is_flagged_root(address place)
{
    kernel::vnode vnode;
    return read_record(place, vnode) && vnode.type == kernel::VDIR &&
           vnode.flags & kernel::root_of_file_system;
}

// Whether the current file is found at `path` below its mount point.
bool leads_to_file(const std::string& path)
{
    if (Lf->inode_kind != inode_number || !Lf->mount_directory)
        return false;
    const std::string directory = Lf->mount_directory;
    for (const mount_record& mount : Mtab) {
        if (mount.directory != directory || !mount.inode)
            continue;
        const std::string whole = directory + (directory.ends_with('/') ? "" : "/") + path;
        struct stat status;
        return whole.size() <= 1024 && statsafely(whole.c_str(), status) == 0 &&
               status.st_ino == Lf->inode;
    }
    return false;
}

bool ncache_isroot(address vnode, const std::string& path)
{
    if (!vnode)
        return false;
    if (known_roots.contains(vnode))
        return true;
    if (!is_flagged_root(vnode) && !leads_to_file(path))
        return false;
    with_memory([&] { known_roots.insert(vnode); }, "no space for root vnode table\n");
    return true;
}

} // namespace

void ncache_load()
{
    Ncache.clear();
    Nchash.clear();
    known_roots.clear();
    if (!Fncache)
        return;
    const bool is_copied = copy_entries();
    Ncfirst = false;
    if (!is_copied)
        return;

    with_memory([&] { Ncache.reserve(kernel_copy.size()); },
                "no space for %d byte local name cache\n",
                static_cast<int>(kernel_copy.size() * sizeof(local_entry)));
    for (const kernel::name_entry& entry : kernel_copy) {
        if (!entry.vnode || entry.length < 1 || entry.length > kernel::longest_name)
            continue;
        const std::string_view name(entry.name, entry.length);
        if (name != "." && name != "..")
            Ncache.push_back({entry.vnode, entry.parent, nullptr, name});
    }
    if (Ncache.empty()) {
        warn("WARNING: unusable name cache size: %d\n", static_cast<int>(kernel_copy.size()));
        return;
    }
    with_memory(build_hash, "no space for %d name cache hash pointers\n",
                static_cast<int>(3 * Ncache.size()));
}

std::optional<std::string> ncache_lookup(bool& full)
{
    full = false;
    if (const local_entry* entry = ncache_addr(Lf->node)) {
        // A damaged cache can link entries in a circle: PATH_MAX ends the loop.
        std::string path(entry->name);
        while (entry->parent && path.size() + entry->parent->name.size() + 1 < PATH_MAX) {
            entry = entry->parent;
            path.insert(0, 1, '/').insert(0, entry->name);
        }
        full = !entry->parent && ncache_isroot(entry->parent_vnode, path);
        return path;
    }
    kernel::vnode vnode;
    // No check for a directory: a regular file can be a mount point too.
    if (read_record(Lf->node, vnode) && vnode.flags & kernel::root_of_file_system)
        return "";
    if (Lf->mount_directory && Lf->device_known && Lf->inode_kind == inode_number)
        for (const mount_record& mount : Mtab)
            if (mount.device == Lf->device && mount.inode == Lf->inode &&
                mount.directory == Lf->mount_directory)
                return "";
    return std::nullopt;
}
