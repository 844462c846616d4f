// The image has the fixed records first, then the processes and their files, then the name cache.

#include "kernel_image.hpp"

#include "file_system_types.hpp"
#include "kernel_memory.hpp"
#include "mounted_paths.hpp"
#include "proc_files.hpp"
#include "stream_nodes.hpp"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <iterator>
#include <memory>
#include <string>
#include <unistd.h>

using kernel::address;

namespace {

// The scan warns if no driver is called "clone". Linux has no such driver, so the image adds one.
// Linux drivers have major numbers below 4096, so 4096 is free.
constexpr std::size_t clone_major = 4096;

// The kernel variables that have symbols. The image starts with them.
struct fixed_records {
    kernel::var v;
    address practive;
    std::int32_t cdevswsz;
    address ncache;
    std::int32_t ncsize;
    std::uint32_t segvn_ops;
    kernel::cdevsw cdevsw[clone_major + 1];
    char clone_name[8];
};

constexpr struct {
    std::string_view name;
    std::size_t offset;
} symbols[] = {
    {"v", offsetof(fixed_records, v)},
    {"practive", offsetof(fixed_records, practive)},
    {"cdevswsz", offsetof(fixed_records, cdevswsz)},
    {"ncache", offsetof(fixed_records, ncache)},
    {"ncsize", offsetof(fixed_records, ncsize)},
    {"segvn_ops", offsetof(fixed_records, segvn_ops)},
    {"cdevsw", offsetof(fixed_records, cdevsw)},
};

address lay_out_fixed_records(kernel_memory& memory)
{
    auto fixed = std::make_unique<fixed_records>();
    fixed->cdevswsz = std::size(fixed->cdevsw);
    fixed->cdevsw[clone_major].name = kernel_memory::base + offsetof(fixed_records, clone_name);
    std::strcpy(fixed->clone_name, "clone");
    return memory.put(*fixed);
}

struct descriptor_closer {
    int number;
    ~descriptor_closer()
    {
        if (number >= 0)
            close(number);
    }
};

class image_builder {
public:
    explicit image_builder(std::vector<char>& storage)
        : memory(storage), fixed(lay_out_fixed_records(memory)), streams(memory, paths)
    {
    }

    void build(std::span<const int> process_ids);

private:
    kernel_memory memory;
    address fixed;
    address last_process = 0;

    mounted_paths paths{memory};
    stream_nodes streams;

    std::unordered_map<std::string, address> nodes;  // by path, device and inode
    std::unordered_map<std::string, address> mapped; // by text from "maps": device, inode, path

    std::string text; // content of the /proc file being read

    void add_process(int id);
    void link_process(kernel::proc process);
    address space_of(int process, std::string_view size);
    void add_segment(address vnode, kernel::as& space, address& last);
    void add_descriptors(int process, int process_id, kernel::proc& record);
    address file_of(int descriptors, int information, const char* name, int process,
                    int process_id);
    void add_locks(address vnode, std::string_view information, int process_id);

    address linked_file(int process, const char* name);
    address make_vnode(const std::string& path, const struct statx& status, int process,
                       const std::string& descriptor, std::uint32_t mode);
    void add_real_vnode(kernel::vnode& file, std::uint64_t number);
    address process_entry(const mounted& mount, const std::string& path);
};

void image_builder::build(std::span<const int> process_ids)
{
    std::vector<int> found(process_ids.begin(), process_ids.end());
    if (found.empty()) {
        const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir("/proc"), closedir);
        while (const dirent* entry = directory ? readdir(directory.get()) : nullptr)
            if (std::isdigit(static_cast<unsigned char>(entry->d_name[0])))
                found.push_back(number_in(entry->d_name));
    }
    std::sort(found.begin(), found.end());

    // The scan reports an error if there is no process or no cached name. So add a name, and a
    // system process, which is never listed.
    kernel::proc scheduler{};
    scheduler.flags = kernel::system_process;
    link_process(scheduler);
    paths.add_name(fixed, 0, program_invocation_short_name);
    for (const int id : found)
        add_process(id);

    const std::vector<kernel::name_entry>& names = paths.all_names();
    const address cache = memory.put(*names.data(), names.size());
    fixed_records& records = memory.at<fixed_records>(fixed);
    records.v.processes = found.size() + 1;
    records.ncache = cache;
    records.ncsize = names.size();
}

void image_builder::link_process(kernel::proc process)
{
    const address place = memory.put(process);
    if (last_process)
        memory.at<kernel::proc>(last_process).next = place;
    else
        memory.at<fixed_records>(fixed).practive = place;
    last_process = place;
}

// The kernel keeps 15 characters of a command's name; the command line has the rest.
void complete_command(int process, std::string& command)
{
    constexpr std::size_t kept = 15;
    std::string line;
    if (command.size() != kept || !read_beginning(process, "cmdline", line))
        return;
    const std::string first = line.c_str(); // a zero byte follows each argument
    const std::string name = first.substr(first.rfind('/') + 1);
    if (name.starts_with(command))
        command = name;
}

// Returns the part of /proc/PID/stat after "(COMMAND)". The command itself can contain a ')'.
std::string_view after_command(std::string_view text)
{
    return text.substr(text.rfind(')') + 1);
}

bool has_ended(std::string_view text)
{
    const std::string_view rest = after_command(text);
    return rest.starts_with(" Z") || rest.starts_with(" X");
}

// When the first thread of a process has ended, /proc/PID no longer shows the open files. The
// directories of the other threads still do.
void go_to_living_thread(descriptor_closer& process, std::string& text)
{
    const int directory = openat(process.number, "task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(
        directory < 0 ? nullptr : fdopendir(directory), closedir);
    while (const dirent* entry = listing ? readdir(listing.get()) : nullptr) {
        if (!std::isdigit(static_cast<unsigned char>(entry->d_name[0])))
            continue;
        descriptor_closer thread{
            openat(directory, entry->d_name, O_PATH | O_DIRECTORY | O_CLOEXEC)};
        std::string other;
        if (read_beginning(thread.number, "stat", other) && !has_ended(other)) {
            std::swap(process.number, thread.number);
            text = other;
            return;
        }
    }
}

void image_builder::add_process(int id)
{
    const std::string path = "/proc/" + std::to_string(id);
    descriptor_closer process{open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)};
    if (process.number < 0 || !read_beginning(process.number, "stat", text))
        return;

    const std::size_t begin = text.find('(') + 1;
    const std::size_t end = text.rfind(')');
    if (begin == 0 || end == std::string::npos || end < begin)
        return;
    // Copy the process's name now: go_to_living_thread() puts another thread's data into `text`.
    std::string command = text.substr(begin, end - begin);
    if (has_ended(text))
        go_to_living_thread(process, text);

    std::string_view rest = after_command(text);
    std::string_view fields[21];
    for (std::string_view& field : fields)
        field = next_part(rest, ' ');
    constexpr std::uint64_t kernel_thread = 0x200000;
    kernel::proc record{};
    if (number_in(fields[6]) & kernel_thread)
        record.flags |= kernel::system_process;
    if (fields[0] == "Z" || fields[0] == "X")
        record.flags |= kernel::ended_process;
    if (record.flags) {
        link_process(record);
        return;
    }
    record.parent_id = number_in(fields[1]);
    record.process_group = memory.put(kernel::pid{static_cast<std::int32_t>(number_in(fields[2]))});
    record.process_id = memory.put(kernel::pid{id});
    complete_command(process.number, command);
    kernel::user user{};
    command.copy(user.command, sizeof user.command - 1);
    record.user_area = memory.put(user);
    const std::string size(fields[20]);

    if (!read_beginning(process.number, "status", text))
        return;
    const std::size_t line = text.find("\nUid:");
    if (line == std::string::npos)
        return;
    std::string_view users = std::string_view(text).substr(line + 6);
    next_part(users, '\t');
    record.credentials =
        memory.put(kernel::cred{static_cast<std::uint32_t>(number_in(next_part(users, '\t')))});

    record.current_directory = linked_file(process.number, "cwd");
    record.root_directory = linked_file(process.number, "root");
    record.address_space = space_of(process.number, size);
    add_descriptors(process.number, id, record);
    link_process(record);
}

// Lists the files that a process has mapped: first its program, then each other file once.
address image_builder::space_of(int process, std::string_view size)
{
    kernel::as space{number_in(size), 0, 0};
    address last = 0;
    std::unordered_set<address> seen;
    if (const address program = linked_file(process, "exe")) {
        seen.insert(program);
        add_segment(program, space, last);
    }

    std::string maps;
    read_file(process, "maps", maps);
    std::string_view rest = maps;
    std::string_view previous;
    while (!rest.empty()) {
        std::string_view line = next_part(rest, '\n');
        std::string_view range = next_part(line, ' ');
        next_part(line, ' ');
        next_part(line, ' ');
        if (line == previous || line.find('/') == line.npos)
            continue;
        previous = line;
        const auto [place, is_new] = mapped.try_emplace(std::string(line), 0);
        if (is_new) {
            std::string_view device = next_part(line, ' ');
            const std::uint64_t number = number_in(next_part(line, ' '));
            line.remove_prefix(std::min(line.find('/'), line.size()));
            const std::string path(line);

            // A link in map_files leads to the file, but only root can follow it: others use the
            // path. The link's name has no leading zeros, unlike the addresses in maps.
            const std::uint64_t start = number_in(next_part(range, '-'), 16);
            char link[64];
            std::snprintf(link, sizeof link, "map_files/%lx-%lx", start, number_in(range, 16));
            struct statx status{};
            if (!cached_status(process, link, status) &&
                !(cached_path_status(path.c_str(), status) && status.stx_ino == number)) {
                status = {};
                status.stx_mode = S_IFREG;
                status.stx_ino = number;
                status.stx_dev_major = number_in(next_part(device, ':'), 16);
                status.stx_dev_minor = number_in(device, 16);
                status.stx_size = kernel::size_unknown;
            }
            place->second = make_vnode(path, status, process, link, 0);
        }
        if (seen.insert(place->second).second)
            add_segment(place->second, space, last);
    }
    return space.segments ? memory.put(space) : 0;
}

void image_builder::add_segment(address vnode, kernel::as& space, address& last)
{
    const address data = memory.put(kernel::segvn_data{vnode, 1});
    const address operations = fixed + offsetof(fixed_records, segvn_ops);
    const address segment = memory.put(kernel::seg{0, operations, data});
    (last ? memory.at<kernel::seg>(last).next : space.segments) = segment;
    last = segment;
}

void image_builder::add_descriptors(int process, int process_id, kernel::proc& record)
{
    const int directory = openat(process, "fd", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const descriptor_closer information{openat(process, "fdinfo", O_PATH | O_CLOEXEC)};
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(
        directory < 0 ? nullptr : fdopendir(directory), closedir);
    std::vector<kernel::descriptor> table;
    const bool is_self = process_id == getpid();
    while (const dirent* entry = listing ? readdir(listing.get()) : nullptr) {
        if (!std::isdigit(static_cast<unsigned char>(entry->d_name[0])))
            continue;
        // Skip the descriptors that this scan itself uses.
        const int number = number_in(entry->d_name);
        if (is_self && (number == directory || number == information.number || number == process))
            continue;
        if (const address file =
                file_of(directory, information.number, entry->d_name, process, process_id))
            table.push_back({file, kernel::descriptor_in_use, number});
    }
    if (!table.empty()) {
        record.descriptors = memory.put(*table.data(), table.size());
        record.descriptor_count = table.size();
    }
}

address image_builder::file_of(int descriptors, int information, const char* name, int process,
                               int process_id)
{
    std::string path;
    if (!read_link(descriptors, name, path))
        return 0;
    kernel::file file{kernel::open_for_reading | kernel::open_for_writing, 1, 0, 0, 0};
    std::uint64_t mount_id = 0;
    std::string locks;
    // fdinfo has nothing useful about sockets.
    if (!path.starts_with("socket:[") && read_beginning(information, name, text)) {
        std::string_view rest = text;
        const auto next_value = [&rest] {
            next_part(rest, '\t');
            return next_part(rest, '\n');
        };
        file.offset = number_in(next_value());
        const std::uint64_t flags = number_in(next_value(), 8);
        file.mode = flags & O_PATH ? 0 : ((flags & O_ACCMODE) + 1) & O_ACCMODE;
        mount_id = number_in(next_value());
        locks = text.substr(std::min(text.find("\nlock:"), text.size() - 1) + 1);
    }
    struct statx status{};
    if (!cached_status(descriptors, name, status)) {
        // The file's status is unavailable, but its path is known.
        status.stx_mask = mount_id ? STATX_MNT_ID : 0;
        status.stx_mnt_id = mount_id;
        status.stx_size = kernel::size_unknown;
    }
    file.vnode = make_vnode(path, status, process, std::string("fd/") + name, file.mode);
    add_locks(file.vnode, locks, process_id);
    return memory.put(file);
}

// A line is like "lock:\t1: POSIX ADVISORY WRITE 86 fe:00:123 0 EOF". The last four fields are the
// owner, the file, the first byte and the last byte.
void image_builder::add_locks(address vnode, std::string_view information, int process_id)
{
    while (information.starts_with("lock:\t")) {
        std::string_view line = next_part(information, '\n');
        std::string_view fields[8];
        for (std::string_view& field : fields)
            field = next_part(line, ' ');
        if (fields[1] == "LEASE" || fields[1] == "DELEG")
            continue;
        kernel::lock lock{};
        lock.next = memory.at<kernel::vnode>(vnode).locks;
        lock.process_id = process_id;
        lock.type = fields[3] == "WRITE" ? kernel::lock_writes : kernel::lock_reads;
        lock.start = number_in(fields[6]);
        lock.length = fields[7] == "EOF" ? 0 : number_in(fields[7]) - lock.start + 1;
        const address place = memory.put(lock);
        memory.at<kernel::vnode>(vnode).locks = place;
    }
}

// Returns the node of the file behind a link like /proc/1/cwd, or 0 if the link can't be followed.
address image_builder::linked_file(int process, const char* name)
{
    std::string path;
    struct statx status{};
    if (!read_link(process, name, path) || !cached_status(process, name, status))
        return 0;
    return make_vnode(path, status, process, name, 0);
}

int type_of(const struct statx& status)
{
    switch (status.stx_mode & S_IFMT) {
    case S_IFREG:
        return kernel::VREG;
    case S_IFDIR:
        return kernel::VDIR;
    case S_IFBLK:
        return kernel::VBLK;
    case S_IFCHR:
        return kernel::VCHR;
    case S_IFLNK:
        return kernel::VLNK;
    case S_IFIFO:
        return kernel::VFIFO;
    default:
        return status.stx_mask & STATX_TYPE ? kernel::VNON : kernel::VBAD;
    }
}

// For character devices and named pipes, the scan expects the inode in a second vnode. So this
// function copies `file`, which has the inode, and makes `file` refer to the copy.
void image_builder::add_real_vnode(kernel::vnode& file, std::uint64_t number)
{
    if (file.type == kernel::VCHR)
        file.data = memory.put(kernel::snode{memory.put(file), 0});
    else if (file.type == kernel::VFIFO)
        file.data = memory.put(kernel::fifonode{number, memory.put(file), 0, 0, 0});
}

// The kernel appends " (deleted)" to removed names, but a file can really have such a name.
bool is_deleted(const std::string& path, const struct statx& file)
{
    struct statx found{};
    return path.ends_with(" (deleted)") &&
           !(cached_path_status(path.c_str(), found) && found.stx_ino == file.stx_ino);
}

address image_builder::make_vnode(const std::string& path, const struct statx& status, int process,
                                  const std::string& descriptor, std::uint32_t mode)
{
    const std::uint32_t device = kernel::device_number(status.stx_dev_major, status.stx_dev_minor);
    std::string key = path;
    key.append(1, '\0').append(reinterpret_cast<const char*>(&device), sizeof device);
    key.append(reinterpret_cast<const char*>(&status.stx_ino), sizeof status.stx_ino);
    if (path.starts_with("pipe:["))
        return streams.pipe_end(key, status, mode);
    if (const auto known = nodes.find(key); known != nodes.end())
        return known->second;

    if (path.starts_with("socket:["))
        return nodes[key] = streams.socket_node(descriptor, status, process);
    if (path.starts_with("anon_inode:")) {
        std::string driver = path.substr(std::strlen("anon_inode:"));
        if (driver.starts_with('[') && driver.ends_with(']'))
            driver = driver.substr(1, driver.size() - 2);
        return nodes[key] = streams.anonymous_node(driver, status);
    }

    const mounted& mount = paths.mount_of(status, process);
    if (const address entry = S_ISDIR(status.stx_mode) ? process_entry(mount, path) : 0)
        return nodes[key] = entry;

    kernel::vnode vnode{};
    vnode.vfs = mount.vfs;
    vnode.raw_device = kernel::device_number(status.stx_rdev_major, status.stx_rdev_minor);
    vnode.type = type_of(status);
    if (memory.at<kernel::vfs>(mount.vfs).type == nfs) {
        vnode.data = memory.put(kernel::rnode{status.stx_ino, status.stx_size, device, 0});
    } else {
        const bool is_disk = vnode.type == kernel::VBLK;
        vnode.data = memory.put(
            kernel::inode{status.stx_ino, status.stx_size, is_disk ? vnode.raw_device : device, 0});
        add_real_vnode(vnode, status.stx_ino);
    }
    const address place = memory.put(vnode);
    nodes[key] = place;
    if (!is_deleted(path, status))
        paths.add_path(mount, path, place);
    return place;
}

// Returns a node for a process's directory in /proc; 0 for other paths and ended processes.
address image_builder::process_entry(const mounted& mount, const std::string& path)
{
    const std::size_t slash = path.rfind('/');
    const std::string_view name = std::string_view(path).substr(slash + 1);
    if (!mount.process_vfs || std::max<std::size_t>(slash, 1) != mount.facts.directory.size() ||
        name.empty() || name.find_first_not_of("0123456789") != name.npos)
        return 0;
    std::string stat;
    if (!read_file(AT_FDCWD, (path + "/stat").c_str(), stat))
        return 0;
    std::string_view rest = after_command(stat);
    for (int skipped = 0; skipped < 20; skipped++)
        next_part(rest, ' ');
    kernel::proc process{};
    process.process_id = memory.put(kernel::pid{static_cast<std::int32_t>(number_in(name))});
    process.address_space = memory.put(kernel::as{number_in(next_part(rest, ' ')), 0, 0});
    kernel::vnode vnode{};
    vnode.type = kernel::VDIR;
    vnode.vfs = mount.process_vfs;
    vnode.data = memory.put(kernel::prnode{memory.put(process)});
    return memory.put(vnode);
}

} // namespace

kernel_image::kernel_image()
{
    kernel_memory laid_out(memory);
    lay_out_fixed_records(laid_out);
}

void kernel_image::refresh(std::span<const int> process_ids)
{
    image_builder(memory).build(process_ids);
}

int kernel_image::read(address from, void* to, std::size_t length) const
{
    if (from < kernel_memory::base)
        return -1;
    const std::size_t offset = from - kernel_memory::base;
    if (offset > memory.size() || length > memory.size() - offset)
        return 1;
    std::memcpy(to, &memory[offset], length);
    return 0;
}

address kernel_image::symbol(std::string_view name)
{
    for (const auto& symbol : symbols)
        if (symbol.name == name)
            return kernel_memory::base + symbol.offset;
    return 0;
}

int kernel_sysfs(int request, int index, char* name)
{
    const int count = std::size(file_system_types);
    if (request == GETNFSTYP)
        return count;
    if (request != GETFSTYP || index < 1 || index > count) {
        errno = EINVAL;
        return -1;
    }
    std::strcpy(name, file_system_types[index - 1]);
    return 0;
}
