#include "selection.hpp"

#include "guarded_calls.hpp"
#include "listing.hpp"
#include "messages.hpp"
#include "mounts.hpp"
#include "scan.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <strings.h>

namespace {

struct sfile {
    std::string name;             // shown in the NAME column
    std::string file_system_name; // for a mount point: its device, shown after name; else empty
    std::uint32_t device;
    mode_t mode;
    bool is_plain;
    std::uint64_t inode;
    bool found;
    const mount_point* part; // the partial mount (see Mtparts) on this directory, or null
};

struct named_process {
    int id;
    bool found;
};

std::vector<sfile> Sfile; // in reverse order of the file arguments
bool Procsrch;            // a file argument is the mount point of the process file system
bool Procfound;           // an open file belongs to the process file system
std::vector<named_process> Procfsid;

bool is_special(mode_t mode)
{
    return S_ISBLK(mode) || S_ISCHR(mode);
}

void enter_file_systems(const std::vector<const mount_record*>& matches)
{
    for (const mount_record* mount : matches) {
        if (mount == Mtprocfs) {
            Procsrch = true;
            continue;
        }
        const std::uint32_t device = is_special(mount->mode) ? mount->raw_device : mount->device;
        Sfile.insert(Sfile.begin(), {mount->directory, mount->special, device, mount->mode & S_IFMT,
                                     false, mount->inode, false, nullptr});
    }
}

// Returns the process that a path in /proc names, or 0 for any other file. If /proc itself was an
// earlier argument, always returns 0.
int process_of_path(const std::string& path, std::uint32_t device)
{
    if (Procsrch)
        return 0;
    for (const mount_record& mount : Mtab)
        if (mount.device == device)
            return mount.type == "proc" ? std::atoi(path.c_str() + path.rfind('/') + 1) : 0;
    return 0;
}

const mount_point* part_on(const std::string& directory)
{
    const auto found = std::find_if(Mtparts.rbegin(), Mtparts.rend(), [&](const mount_point& part) {
        return part.directory == directory;
    });
    return found == Mtparts.rend() ? nullptr : &*found;
}

bool enter_file(const std::string& path, const std::string& mount_table_path)
{
    struct stat status;
    if (statsafely(path.c_str(), status) != 0) {
        complain("status error on %s: %s\n", path.c_str(), std::strerror(errno));
        return false;
    }
    const std::uint32_t device = kernel_device(status.st_dev);
    if (const int process = process_of_path(path, device)) {
        with_memory([&] { Procfsid.push_back({process, false}); }, "no space for proc ID: %s\n",
                    path.c_str());
        return true;
    }
    const mount_point* part = S_ISDIR(status.st_mode) ? part_on(mount_table_path) : nullptr;
    Sfile.insert(Sfile.begin(),
                 {part ? part->directory : path, part ? part->special : "",
                  is_special(status.st_mode) ? kernel_device(status.st_rdev) : device,
                  status.st_mode & S_IFMT, true, status.st_ino, false, part});
    return true;
}

// If the file system on the device `path` is mounted only in part, selects its files. Otherwise
// returns false.
bool enter_device_of_parts(const std::string& path, const std::string& whole)
{
    const auto part = std::find_if(Mtparts.begin(), Mtparts.end(), [&](const mount_point& mount) {
        return mount.special.starts_with('/') &&
               (mount.special == whole || (!Fblock && Readlink(mount.special) == whole));
    });
    if (part == Mtparts.end())
        return false;
    Sfile.insert(Sfile.begin(), {path, "", part->device, S_IFDIR, false, 0, false, nullptr});
    return true;
}

// Makes a path absolute, like those in the mount table. The caller must resolve links first.
std::string absolute(const std::string& path)
{
    std::error_code problem;
    std::string whole = std::filesystem::absolute(path, problem).lexically_normal();
    if (whole.size() > 1 && whole.ends_with('/'))
        whole.pop_back();
    return problem ? path : whole;
}

bool enter_argument(const std::string& argument)
{
    std::optional<std::string> path = Readlink(argument);
    if (!path)
        return false;
    if (path->size() > 1 && path->ends_with('/'))
        path->pop_back();
    // The `special` of a mount can be a word that is not a path, such as "tmpfs". The argument
    // "tmpfs" means a file with this name, not the mount.
    const bool is_path = path->find('/') != std::string::npos;
    const std::string whole = absolute(*path);
    std::vector<const mount_record*> matches;
    for (const mount_record& mount : Mtab)
        if (mount.directory == whole || (!whole.empty() && mount.special_target == whole) ||
            (is_path && mount.special == *path))
            matches.push_back(&mount);
    if (matches.empty())
        return enter_device_of_parts(*path, whole) || enter_file(*path, whole);
    enter_file_systems(matches);
    return true;
}

bool is_match(const sfile& named, int vnode_type)
{
    if (Lf->stream)
        return HaveCloneMaj && kernel::major_of(named.device) == CloneMaj && Lf->device_known &&
               kernel::major_of(Lf->device) == kernel::minor_of(named.device);
    // Two mounts can show the same part of a file system. A file matches only the mount through
    // which it was opened.
    if (named.part && Lf->mount_directory)
        return Lf->mount_part && named.part->root == Lf->mount_part &&
               named.part->device == Lf->file_system_device &&
               named.part->directory == Lf->mount_directory;
    const bool is_same_device = Lf->device_known && Lf->device == named.device;
    if (named.is_plain)
        return is_same_device && Lf->inode_kind == inode_number && Lf->inode == named.inode;
    // A file's device number can differ from that of its file system, for example on an overlay.
    return Lf->file_system_device == named.device ||
           (is_same_device && (vnode_type != kernel::VCHR || S_ISCHR(named.mode)));
}

// The wanted address has only 4 bytes, because -i takes no IPv6 addresses.
bool is_same_address(const unsigned char (&wanted)[4], const in6_addr& address)
{
    constexpr unsigned char any[4] = {};
    return !std::memcmp(wanted, any, 4) ||
           (IN6_IS_ADDR_V4MAPPED(&address) && !std::memcmp(wanted, &address.s6_addr[12], 4));
}

bool is_nw_addr(const in6_addr& address, int port)
{
    return std::any_of(Nwad.begin(), Nwad.end(), [&](const nwad& wanted) {
        return (!wanted.protocol || !strcasecmp(wanted.protocol, Lf->protocol)) &&
               is_same_address(wanted.address, address) &&
               (wanted.first_port == -1 || (port >= wanted.first_port && port <= wanted.last_port));
    });
}

} // namespace

bool ck_file_arg(int first, int argc, char** argv)
{
    bool all_known = true;
    resolve_devices();
    for (int i = first; i < argc; i++)
        all_known &= with_memory([&] { return enter_argument(argv[i]); },
                                 "no space for argument file name %s\n", argv[i]);
    return all_known;
}

bool is_file_named(int vnode_type)
{
    if (Procsrch && Lf->device_known && Lf->device == Mtprocfs->device) {
        Procfound = true;
        return true;
    }
    // Several names can match the same file; all of them count as found.
    bool is_named = false;
    for (sfile& named : Sfile) {
        if (!is_match(named, vnode_type))
            continue;
        named.found = true;
        if (is_named)
            continue;
        is_named = true;
        if (Lf->stream)
            continue;
        if (named.file_system_name.empty())
            enter_nm("%s", named.name.c_str());
        else
            enter_nm("%s (%s)", named.name.c_str(), named.file_system_name.c_str());
    }
    return is_named;
}

bool is_process_named(int pid, std::uint32_t device)
{
    bool is_named = Procsrch;
    Procfound |= Procsrch;
    for (named_process& named : Procfsid) {
        if (named.id == pid)
            is_named = named.found = true;
    }
    for (sfile& named : Sfile) {
        if (!named.is_plain && named.device == device)
            is_named = named.found = true;
    }
    return is_named;
}

bool all_names_found()
{
    const auto found = [](const auto& named) { return named.found; };
    return Procsrch == Procfound && std::all_of(Sfile.begin(), Sfile.end(), found) &&
           std::all_of(Procfsid.begin(), Procfsid.end(), found);
}

bool is_proc_excl(int pid, int pgrp, uid_t uid, unsigned short& state, unsigned short& flags)
{
    state = 0;
    flags = 0;
    for (const user_id& user : Suid)
        if (user.excluded && user.id == uid)
            return true;
    if (Selall) {
        state = process_selected;
        flags = select_everything;
        return false;
    }

    const auto lists = [](const std::vector<int>& ids, int id) {
        return std::find(ids.begin(), ids.end(), id) != ids.end();
    };
    const auto includes_user = [&] {
        return std::any_of(Suid.begin(), Suid.end(),
                           [&](const user_id& user) { return !user.excluded && user.id == uid; });
    };
    constexpr int process_kinds = select_group | select_process | select_user;
    if (Selflags & select_group && lists(Spgrp, pgrp))
        flags |= select_group;
    if (Selflags & select_process && lists(Spid, pid))
        flags |= select_process;
    if (Selflags & select_user && includes_user())
        flags |= select_user;
    if (flags)
        state = process_selected;

    if (Fand)
        return flags != (Selflags & process_kinds);
    // A process that does not match may still have a wanted command or file.
    const bool others_may_match = Selflags & ~process_kinds;
    return !flags && !others_may_match;
}

bool is_cmd_excl(const char* command, unsigned short& state, unsigned short& flags)
{
    if (!(Selflags & select_command) || Selall)
        return false;
    for (const std::string& beginning : Cmdl) {
        if (!std::strncmp(command, beginning.c_str(), beginning.size())) {
            state |= process_selected;
            flags |= select_command;
            return false;
        }
    }
    return Fand || Selflags == select_command;
}

bool is_file_sel(const lfile& file)
{
    if (!file.selection_flags)
        return false;
    return Selall || !Fand || (file.selection_flags & Selflags) == Selflags;
}

bool examine_lproc()
{
    if (RptTm)
        return false;
    const bool is_requested = Lp->selection_flags & select_process && !Selall &&
                              (Selflags == select_process || (Fand && Selflags & select_process));
    if (is_requested)
        Npuns--;
    if (is_requested && Lp->selection_state && Spid.size() == 1) {
        print_proc();
        Lp->selection_state = 0;
    }
    if (!Lp->selection_state)
        Lproc.pop_back();
    return is_requested && Npuns <= 0;
}

void ent_inaddr(const in6_addr* local_address, int local_port, const in6_addr* foreign_address,
                int foreign_port)
{
    if (local_address)
        Lf->local_address = {true, local_port, *local_address};
    if (foreign_address)
        Lf->foreign_address = {true, foreign_port, *foreign_address};
    if (Selflags & select_address &&
        ((foreign_address && is_nw_addr(*foreign_address, foreign_port)) ||
         (local_address && is_nw_addr(*local_address, local_port))))
        Lf->selection_flags |= select_address;
}
