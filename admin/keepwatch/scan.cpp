// Reads the kernel's records of processes, descriptors and files. They come from saved memory or,
// for the running system, from an image that platform/kernel_image.cpp builds from /proc.

#include "scan.hpp"

#include "cached_paths.hpp"
#include "guarded_calls.hpp"
#include "messages.hpp"
#include "mounts.hpp"
#include "platform/kernel_image.hpp"
#include "selection.hpp"
#include "settings.hpp"
#include "vnodes.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <nlist.h>
#include <optional>
#include <unistd.h>
#include <unordered_set>

namespace {

constexpr struct {
    const char* nickname;
    const char* symbol;
} Drive_Nl[] = {
    {"cdev", "cdevsw"},   {"ncdev", "cdevswsz"},    {"ncache", "ncache"}, {"ncsize", "ncsize"},
    {"proc", "practive"}, {"sgvnops", "segvn_ops"}, {"var", "v"},
};

int Kd = -1; // the memory file of -m
std::optional<kernel_image> running_system;
std::vector<struct nlist> Nl;
kernel::var Var;
kernel::address Pract;
kernel::address Sgvnops;

std::vector<kernel::proc> P;

// While this object exists, files are opened with the rights of the real user.
class as_real_user {
public:
    as_real_user() : effective(geteuid())
    {
        if (seteuid(getuid()) != 0)
            fatal("can't setuid(%u): %s\n", Myuid, std::strerror(errno));
    }
    ~as_real_user()
    {
        if (seteuid(effective) != 0)
            _exit(1);
    }

private:
    uid_t effective;
};

void open_memory()
{
    if (!Memory) {
        running_system.emplace();
        return;
    }
    dropgid();
    const as_real_user rights;
    Kd = open(Memory, O_RDONLY | O_CLOEXEC);
    if (Kd < 0)
        fatal("can't open %s: %s\n", Memory, std::strerror(errno));
}

void build_Nl()
{
    for (const auto& row : Drive_Nl) {
        struct nlist entry{};
        entry.n_name = const_cast<char*>(row.symbol);
        entry.n_value = kernel_image::symbol(row.symbol);
        Nl.push_back(entry);
    }
    Nl.push_back({});
    if (!Nmlst)
        return;
    dropgid();
    const as_real_user rights;
    if (nlist(Nmlst, Nl.data()) == -1)
        fatal("can't read kernel name list from %s\n", Nmlst);
}

// Finds the major number of clone devices. Their minor number is the major number of the real
// driver.
void find_clone_major()
{
    kernel::address table = 0;
    kernel::address count_address = 0;
    std::int32_t count = 0;
    get_Nl_value("cdev", table);
    get_Nl_value("ncdev", count_address);
    constexpr int majors = 1 << 13;
    if (table && read_record(count_address, count) && count > 0 && count <= majors) {
        std::vector<kernel::cdevsw> devices = with_memory(
            [&] { return std::vector<kernel::cdevsw>(count); },
            "can't allocate %d bytes for cdevsw\n", static_cast<int>(count * sizeof devices[0]));
        if (kread(table, devices.data(), count * sizeof devices[0]) == 0) {
            for (int major = 0; major < count && !HaveCloneMaj; major++) {
                char name[32] = "";
                if (devices[major].name && read_text(devices[major].name, name, sizeof name) &&
                    !std::strcmp(name, "clone")) {
                    CloneMaj = major;
                    HaveCloneMaj = true;
                }
            }
        }
    }
    if (!HaveCloneMaj)
        warn("WARNING; can't identify major clone device number\n");
}

void get_kernel_access()
{
    open_memory();
    with_memory(build_Nl, "can't allocate %d bytes to kernel name list structure\n",
                static_cast<int>(sizeof(struct nlist) * (std::size(Drive_Nl) + 1)));
    dropgid();

    kernel::address address = 0;
    get_Nl_value("var", address);
    if (!read_record(address, Var))
        fatal("can't read system configuration info\n");
    get_Nl_value("proc", Pract);
    if (!Pract)
        fatal("can't find active process chain pointer\n");
    get_Nl_value("sgvnops", Sgvnops);
    find_clone_major();
}

void readfsinfo()
{
    const int count = kernel_sysfs(GETNFSTYP);
    if (count == -1)
        fatal("sysfs(GETNFSTYP) error: %s\n", std::strerror(errno));
    for (int index = 1; index <= count; index++) {
        char name[17] = "";
        if (kernel_sysfs(GETFSTYP, index, name) == -1)
            fatal("sysfs(GETFSTYP) error: %s\n", std::strerror(errno));
        with_memory([&] { Fsinfo.emplace_back(name); }, "no space for file system entry %s\n",
                    name);
    }
}

// Copies the process chain. Returns false if it can't be read or is too short.
bool copy_proc_chain()
{
    P.clear();
    kernel::address next = 0;
    if (!read_record(Pract, next) || !next) {
        warn("active proc chain ptr error; addr=%#x, val=%#x\n", Pract, next);
        return false;
    }
    // The limit ends circular chains.
    const std::size_t longest_chain = 16 * (static_cast<std::size_t>(Var.processes) + 32);
    kernel::proc process;
    for (std::size_t seen = 0; next && seen < longest_chain; seen++) {
        if (!read_record(next, process))
            break;
        next = process.next;
        if (process.flags & (kernel::system_process | kernel::ended_process) ||
            !process.process_id || !process.process_group || !process.credentials ||
            !process.user_area)
            continue;
        with_memory([&] { P.push_back(process); }, "can't realloc %d proc table entries (%d)\n",
                    static_cast<int>(P.size() + 32), static_cast<int>(sizeof process));
    }
    // Every system has at least three processes. If a memory file seems to have fewer, it was not
    // read correctly. But keepwatch can run in a container, and see only one or two.
    return running_system || P.size() >= 3;
}

void read_proc()
{
    if (Var.processes < 1)
        fatal("bad proc table size: %d\n", Var.processes);
    for (int attempt = 0; attempt < 5; attempt++)
        if (copy_proc_chain())
            return;
    fatal("can't read proc table\n");
}

// Adds a file without a descriptor: a directory in use or a mapped file.
void process_vnode(const char* name, kernel::address vnode)
{
    alloc_lfile(name, -1);
    process_node(vnode);
    if (Lf->selection_flags)
        link_lfile();
}

void process_text(kernel::address space_address)
{
    kernel::as space;
    if (!read_record(space_address, space)) {
        alloc_lfile(" txt", -1);
        enter_nm("can't read text segment list (%#x)", space_address);
        if (Lf->selection_flags)
            link_lfile();
        return;
    }
    constexpr int most_segments = 1 << 20; // ends circular lists
    std::unordered_set<kernel::address> seen;
    kernel::address next = space.segments;
    for (int count = 0; next && count < most_segments; count++) {
        kernel::seg segment;
        if (!read_record(next, segment))
            return;
        kernel::segvn_data data;
        if (segment.operations == Sgvnops && read_record(segment.data, data) && data.vnode &&
            data.mapped && seen.insert(data.vnode).second)
            process_vnode(" txt", data.vnode);
        next = segment.next;
        if (next == space.segments)
            return;
    }
}

// Returns false if the table can't be read.
bool process_descriptors(const kernel::proc& process)
{
    static std::vector<kernel::descriptor> table;
    if (!process.descriptors || process.descriptor_count < 1)
        return false;
    const std::size_t count = process.descriptor_count;
    if (table.size() < count)
        with_memory([&] { table.resize(count); }, "PID %d; no space for %d file descriptors\n",
                    Lp->process_id, process.descriptor_count);
    if (kread(process.descriptors, table.data(), count * sizeof table[0]) != 0)
        return false;
    for (std::size_t i = 0; i < count; i++) {
        if (!table[i].file || !(table[i].flags & kernel::descriptor_in_use))
            continue;
        alloc_lfile(nullptr, table[i].number);
        process_file(table[i].file);
        if (Lf->selection_flags)
            link_lfile();
    }
    return true;
}

// Returns true if no more processes are needed.
bool process_process(const kernel::proc& process)
{
    kernel::pid id;
    kernel::pid group;
    kernel::cred credentials;
    kernel::user user;
    unsigned short state;
    unsigned short flags;
    if (!read_record(process.process_id, id) || !read_record(process.process_group, group) ||
        !read_record(process.credentials, credentials) ||
        is_proc_excl(id.id, group.id, credentials.user_id, state, flags) ||
        !read_record(process.user_area, user))
        return false;
    user.command[sizeof user.command - 1] = '\0';
    if (is_cmd_excl(user.command, state, flags))
        return false;

    alloc_lproc(id.id, group.id, process.parent_id, credentials.user_id, user.command, state,
                flags);
    if (process.current_directory)
        process_vnode(" cwd", process.current_directory);
    if (process.root_directory)
        process_vnode(" rtd", process.root_directory);
    if (Sgvnops && process.address_space)
        process_text(process.address_space);
    return process_descriptors(process) && examine_lproc();
}

} // namespace

void initialize()
{
    get_kernel_access();
    readfsinfo();
}

int kread(kernel::address from, void* to, std::size_t length)
{
    if (running_system)
        return running_system->read(from, to, length);
    if (lseek(Kd, from, SEEK_SET) < 0)
        return -1;
    const ssize_t got = read(Kd, to, length);
    return got == static_cast<ssize_t>(length) ? 0 : 1;
}

bool read_text(kernel::address from, char* text, std::size_t size)
{
    std::size_t length = 0;
    std::size_t piece = 32;
    while (length + 1 < size) {
        const std::size_t wanted = std::min(piece, size - 1 - length);
        if (kread(from + length, text + length, wanted) == 0) {
            if (std::memchr(text + length, '\0', wanted))
                return true;
            length += wanted;
        } else if (piece > 1) {
            piece = 1; // the text may end before unreadable memory: go on byte by byte
        } else {
            return false;
        }
    }
    text[length] = '\0';
    return true;
}

int get_Nl_value(const char* nickname, kernel::address& value)
{
    for (std::size_t row = 0; row < std::size(Drive_Nl) && !Nl.empty(); row++) {
        if (!std::strcmp(Drive_Nl[row].nickname, nickname)) {
            value = Nl[row].n_value;
            return row;
        }
    }
    return -1;
}

void gather_proc_info()
{
    Lproc.clear();
    forget_vfs_records();
    if (running_system) {
        // If only the processes listed with -p can be reported, read no others.
        const bool only_listed =
            Selflags & select_process && (Fand || Selflags == select_process) && !Selall;
        with_memory([&] { running_system->refresh(only_listed ? Spid : std::vector<int>()); },
                    "no space for %d proc structures\n", Var.processes);
        kernel::address address = 0;
        get_Nl_value("var", address);
        read_record(address, Var);
    }
    ncache_load();
    read_proc();
    for (const kernel::proc& process : P)
        if (process_process(process))
            break;
}

void alloc_lproc(int pid, int pgrp, int ppid, uid_t uid, const char* command, unsigned short state,
                 unsigned short flags)
{
    with_memory([&] { Lproc.push_back({command, flags, state, pid, pgrp, ppid, uid, {}}); },
                "no realloc space for %d local proc structures\n",
                static_cast<int>(Lproc.size() + 128));
    Lp = &Lproc.back();
}

// Whether the user named the descriptor with -d, by its displayed text or its number.
static bool is_listed_descriptor(const char* text, int number)
{
    if (Fdl.names.empty() && Fdl.ranges.empty())
        return false;
    if (number < 0)
        return Fdl.names.contains(text + std::strspn(text, " "));
    for (const auto& [low, high] : Fdl.ranges)
        if (number >= low && number <= high)
            return true;
    return Fdl.names.contains(std::to_string(number));
}

void alloc_lfile(const char* name, int number)
{
    static lfile record;
    record = lfile();
    Lf = &record;
    if (name)
        std::snprintf(record.descriptor, sizeof record.descriptor, "%s", name);
    else if (number > 9999)
        std::snprintf(record.descriptor, sizeof record.descriptor, "*%03d", number % 1000);
    else if (number >= 0)
        std::snprintf(record.descriptor, sizeof record.descriptor, "%4d", number);
    if (Lp->selection_state & process_selected)
        record.selection_flags = Lp->selection_flags;
    if (is_listed_descriptor(record.descriptor, number))
        record.selection_flags |= select_descriptor;
}

void link_lfile()
{
    Lp->selection_state |= process_has_files;
    with_memory([] { Lp->files.push_back(std::move(*Lf)); }, "no local file space at PID %d\n",
                Lp->process_id);
}

void process_file(kernel::address address)
{
    kernel::file file;
    if (!read_record(address, file)) {
        enter_nm("can't read file struct from %#x", address);
        return;
    }
    Lf->offset = file.offset;
    if (file.references == 0) {
        enter_nm("no more information");
        return;
    }
    constexpr char access[] = {' ', 'r', 'w', 'u'};
    Lf->access = access[file.mode & (kernel::open_for_reading | kernel::open_for_writing)];
    process_node(file.vnode);
}

void enter_nm(const char* format, ...)
{
    char text[longest_name_text];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (*text)
        with_memory([&] { Lf->name = text; }, "no more nm space at PID %d\n", Lp->process_id);
}

void enter_dev_ch(kernel::address address)
{
    char text[16];
    std::snprintf(text, sizeof text, "0x%08x", address);
    with_memory([&] { Lf->device_text = text; }, "no more dev_ch space at PID %d\n",
                Lp->process_id);
}
