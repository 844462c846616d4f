#include "mounts.hpp"

#include "guarded_calls.hpp"
#include "messages.hpp"
#include "platform/proc_files.hpp"
#include "scan.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cstdio>
#include <fcntl.h>
#include <unistd.h>
#include <unordered_map>

static constexpr char mount_table[] = "/proc/self/mountinfo";

static void enter_mount(const mount_point& mount)
{
    const std::optional<std::string> directory = Readlink(mount.directory);
    if (!directory) {
        if (!Fwarn)
            std::fprintf(stderr, "      Output information may be incomplete.\n");
        return;
    }
    mount_record record{0, *directory, mount.special, "", 0, 0, 0, mount.type};
    struct stat status;
    if (statsafely(directory->c_str(), status) == 0) {
        record.device = kernel_device(status.st_dev);
        record.raw_device = kernel_device(status.st_rdev);
        record.inode = status.st_ino;
        record.mode = status.st_mode;
    } else {
        warn("WARNING: can't stat() %s file system %s\n", mount.type.c_str(), directory->c_str());
        // The mount table has the device number, even if the file system doesn't answer.
        record.device = mount.device;
        record.mode = S_IFDIR | 0777;
        if (!Fwarn)
            std::fprintf(stderr,
                         "      Output information may be incomplete.\n"
                         "      assuming \"dev=%x\" from %s\n",
                         mount.device, mount_table);
    }
    Mtab.push_back(std::move(record));
}

bool readmnt()
{
    std::vector<mount_point> mounts;
    const int process = open("/proc/self", O_PATH | O_CLOEXEC);
    const bool is_read = process >= 0 && read_mount_points(process, mounts);
    if (process >= 0)
        close(process);
    if (!is_read) {
        complain("can't access %s\n", mount_table);
        return false;
    }
    for (const mount_point& mount : mounts) {
        if (mount.type == "lo" || mount.type == "ignore")
            continue;
        try {
            // An argument that names a mount in Mtab selects all files of its file system. So
            // mounts that show only a part of a file system go to Mtparts instead.
            if (mount.is_whole())
                enter_mount(mount);
            else
                Mtparts.push_back(mount);
        } catch (const std::bad_alloc&) {
            complain("no space for %s mount at %s (%s)\n", mount.type.c_str(),
                     mount.directory.c_str(), mount.special.c_str());
            return false;
        }
    }
    std::reverse(Mtab.begin(), Mtab.end());
    const auto is_proc = [](const mount_record& record) { return record.type == "proc"; };
    if (std::count_if(Mtab.begin(), Mtab.end(), is_proc) == 1)
        Mtprocfs = &*std::find_if(Mtab.begin(), Mtab.end(), is_proc);
    return true;
}

void resolve_devices()
{
    for (mount_record& mount : Mtab)
        if (!Fblock && mount.special.starts_with('/'))
            mount.special_target = Readlink(mount.special).value_or("");
}

static std::unordered_map<kernel::address, vfs_record> Lvfs;

vfs_record* readvfs(kernel::address place, const kernel::vfs* copy)
{
    if (!place && !copy)
        return nullptr;
    if (const auto known = Lvfs.find(place); known != Lvfs.end())
        return &known->second;
    kernel::vfs vfs;
    if (copy)
        vfs = *copy;
    else if (!read_record(place, vfs))
        return nullptr;
    vfs_record& record = with_memory([&]() -> vfs_record& { return Lvfs[place]; },
                                     "PID %d, no space for vfs\n", Lp->process_id);
    char text[longest_name_text];
    if (vfs.directory && read_text(vfs.directory, text, sizeof text))
        record.directory = text;
    if (vfs.special && read_text(vfs.special, text, sizeof text))
        record.special = text;
    if (vfs.part && read_text(vfs.part, text, sizeof text))
        record.part = text;
    completevfs(record, vfs.device);
    return &record;
}

void completevfs(vfs_record& record, std::uint32_t device)
{
    if (Selinet || !record.directory.empty())
        return;
    for (const mount_record& mount : Mtab) {
        if (mount.device == device) {
            record.directory = mount.directory;
            record.special = mount.special;
            record.inode = mount.inode;
            return;
        }
    }
}

void forget_vfs_records()
{
    Lvfs.clear();
}
