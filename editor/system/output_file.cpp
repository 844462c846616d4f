// Replaces the text of a file. If that fails, the old text stays, unless it had to be written over.

#include "system/output_file.hpp"

#include "core/quit.hpp"
#include "core/services.hpp"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <linux/magic.h>
#include <linux/openat2.h>
#include <poll.h>
#include <string_view>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

using std::string;
using std::string_view;

// ---- Owner, permissions and attributes

static bool copy_attributes(int from, int to)
{
    // TO may have inherited an access list from its directory.
    constexpr const char* access_list = "system.posix_acl_access";
    if (fgetxattr(from, access_list, nullptr, 0) < 0)
        fremovexattr(to, access_list);
    auto read_all = [](auto read) {
        string text;
        ssize_t size = read(nullptr, 0);
        if (size > 0) {
            text.resize(size_t(size));
            text.resize(size_t(std::max<ssize_t>(read(text.data(), text.size()), 0)));
        }
        return text;
    };
    string names = read_all([=](char* text, size_t size) { return flistxattr(from, text, size); });
    for (size_t at = 0; at < names.size(); at = names.find('\0', at) + 1) {
        const char* name = names.c_str() + at;
        auto value_in = [=](int descriptor) {
            return read_all(
                [=](char* text, size_t size) { return fgetxattr(descriptor, name, text, size); });
        };
        string value = value_in(from);
        if (value != value_in(to) && fsetxattr(to, name, value.data(), value.size(), 0) != 0)
            return false;
    }
    return true;
}

static bool take_owner(int file, const struct stat& old)
{
    struct stat fresh;
    return fstat(file, &fresh) == 0 &&
           ((fresh.st_uid == old.st_uid && fresh.st_gid == old.st_gid) ||
            fchown(file, old.st_uid, old.st_gid) == 0);
}

// Some file systems give all files the same permissions, and refuse to set them.
static bool take_permissions(int file, const struct stat& old)
{
    struct stat fresh;
    return fchmod(file, old.st_mode & 07777) == 0 ||
           (fstat(file, &fresh) == 0 && fresh.st_mode == old.st_mode);
}

static bool take_identity(int from, int to, const struct stat& old)
{
    return take_owner(to, old) && take_permissions(to, old) && copy_attributes(from, to);
}

// Lets those who can read FROM also read TO, if TO can get the same group and access list.
static void admit_readers(int from, int to)
{
    struct stat old;
    if (fstat(from, &old) == 0 && (take_owner(to, old) || fchown(to, uid_t(-1), old.st_gid) == 0) &&
        copy_attributes(from, to))
        fchmod(to, (old.st_mode & 0777) | 0600);
}

// ---- Files that are being written

static constinit output_file* innermost = nullptr;

output_file::output_file() : outer(innermost)
{
    innermost = this;
}

output_file::~output_file()
{
    give_up();
    innermost = outer;
}

void give_up_output_files()
{
    for (output_file* file = innermost; file; file = file->outer)
        file->give_up();
}

// ---- Opening

bool is_mount_point(const char* path)
{
    struct statx status;
    return statx(AT_FDCWD, path, 0, 0, &status) == 0 &&
           status.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

static int open_without_links(const char* path, int flags, int mode)
{
    open_how how = {};
    how.flags = unsigned(flags);
    how.mode = flags & O_CREAT ? unsigned(mode) : 0;
    how.resolve = RESOLVE_NO_SYMLINKS;
    int file;
    do
        file = int(syscall(SYS_openat2, AT_FDCWD, path, &how, sizeof how));
    while (file < 0 && errno == EINTR);
    bool unknown = file < 0 && (errno == ENOSYS || errno == EPERM);
    return unknown ? os_open(path, flags | O_NOFOLLOW, mode) : file;
}

// Uses O_CREAT only if the file does not exist: in directories like /tmp, O_CREAT fails for existing files of other
// users.
template <class Open> static int open_or_make(Open open, int flags)
{
    int file = open(flags);
    // Another process may have a lease on the file, and need a moment to release it.
    for (int attempt = 0; file < 0 && errno == EWOULDBLOCK && attempt < 200; ++attempt) {
        poll(nullptr, 0, 10);
        file = open(flags);
    }
    return file < 0 && errno == ENOENT ? open(flags | O_CREAT) : file;
}

// Opens a new file beside PATH for writing. Only its owner can read it.
bool output_file::open_beside(const string& path, bool through_links)
{
    size_t slash = path.rfind('/') + 1;
    string folder = slash ? path.substr(0, slash) : ".";
    int flags = O_PATH | O_DIRECTORY;
    owned_descriptor(through_links ? os_open(folder.c_str(), flags)
                                   : open_without_links(folder.c_str(), flags, 0))
        .swap(directory);
    constexpr size_t longest_start = 240; // a name has 255 bytes at most
    int fresh;
    do {
        // Set BESIDE before the file exists: if a signal ends the program, the file of this name is deleted.
        beside = path.substr(slash, longest_start) + ".new-" + random_name_end();
        fresh = openat(directory, beside.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
    } while (fresh < 0 && (errno == EEXIST || errno == EINTR));
    if (fresh < 0) {
        beside.clear();
        return false;
    }
    owned_descriptor(fresh).swap(descriptor);
    name = path.substr(slash);
    return true;
}

void output_file::give_up_beside()
{
    if (!beside.empty())
        unlinkat(directory, beside.c_str(), 0);
    beside.clear();
}

static bool is_on_network_file_system(int file)
{
    struct statfs system;
    constexpr long network_types[] = {NFS_SUPER_MAGIC, SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC,
                                      SMB2_SUPER_MAGIC};
    return fstatfs(file, &system) == 0 &&
           std::find(std::begin(network_types), std::end(network_types), long(system.f_type)) !=
               std::end(network_types);
}

// Whether another program has the file open for writing. Closes FILE for the check, because the editor's own descriptor
// would count, too. If the result is true, FILE is open again.
static bool others_write_to(owned_descriptor& file)
{
    auto open_again = [](int known, int flags) {
        string path = "/proc/self/fd/" + std::to_string(known);
        return os_open(path.c_str(), flags | O_NONBLOCK | O_NOCTTY);
    };
    owned_descriptor reading(open_again(file, O_RDONLY));
    // The check below uses a lease. On a network file system, a lease does not show whether other programs have the
    // file open.
    if (reading < 0 || is_on_network_file_system(reading))
        return false;
    file.close();
    // The system refuses a read lease on a file that is open for writing. If another program opens the file during the
    // lease, the system sends a signal to the editor. Choose SIGURG, which is ignored by default.
    fcntl(reading, F_SETSIG, SIGURG);
    bool refused = fcntl(reading, F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
    fcntl(reading, F_SETLEASE, F_UNLCK);
    if (refused)
        owned_descriptor(open_again(reading, O_WRONLY)).swap(file);
    return file >= 0;
}

// Opens a new file that will replace the old one. PATH is the old file's name, or a link to it. Returns false if the
// old file must be overwritten instead.
bool output_file::write_beside(const char* path, bool is_true_name)
{
    if (old.st_size == 0 || old.st_nlink != 1 || old.st_mode & (S_ISUID | S_ISGID) ||
        is_mount_point(path))
        return false;
    char* resolved = is_true_name ? nullptr : realpath(path, nullptr);
    if (!is_true_name && !resolved)
        return false;
    string target = is_true_name ? path : resolved;
    free(resolved);

    owned_descriptor existing(descriptor.release());
    struct stat named;
    if (open_beside(target, false) &&
        fstatat(directory, name.c_str(), &named, AT_SYMLINK_NOFOLLOW) == 0 &&
        named.st_dev == old.st_dev && named.st_ino == old.st_ino &&
        take_identity(existing, descriptor, old) && !others_write_to(existing)) {
        existing.close(); // a file server may change the file's date now, so read it again
        fstatat(directory, name.c_str(), &old, AT_SYMLINK_NOFOLLOW);
        return true;
    }
    give_up_beside();
    descriptor.swap(existing);
    return false;
}

// The open descriptor of this program that PATH names, or -1.
static int own_descriptor(string_view path)
{
    constexpr std::pair<string_view, int> streams[] = {{"/dev/stdout", STDOUT_FILENO},
                                                       {"/dev/stderr", STDERR_FILENO}};
    for (auto [name, number] : streams)
        if (path == name)
            return number;
    for (string_view folder : {"/dev/fd/", "/proc/self/fd/"}) {
        int number = -1;
        if (path.starts_with(folder) &&
            std::from_chars(path.data() + folder.size(), path.end(), number).ptr == path.end())
            return number;
    }
    return -1;
}

bool output_file::create(const char* path, int mode, bool is_true_name)
{
    // If PATH is an open descriptor, such as /dev/stdout, duplicate it. Opening PATH would start at the beginning of
    // the file and overwrite earlier output.
    if (int own = own_descriptor(path); own >= 0) {
        std::fflush(stdout);
        owned_descriptor(fcntl(own, F_DUPFD_CLOEXEC, STDERR_FILENO + 1)).swap(descriptor);
        return descriptor >= 0;
    }
    // Links below /proc are always followed. Users cannot create links there, and a link such as /proc/123/fd/4 may be
    // the only name of an open file.
    bool in_proc = string_view(path).starts_with("/proc/");
    auto open = [=](int flags) {
        return is_true_name && !in_proc ? open_without_links(path, flags, mode)
                                        : os_open(path, flags, mode);
    };
    // With O_NONBLOCK, opening a pipe that nobody reads is an error instead of an endless wait.
    owned_descriptor(open_or_make(open, O_WRONLY | O_NONBLOCK | O_NOCTTY)).swap(descriptor);
    if (descriptor < 0 || fstat(descriptor, &old) != 0)
        return false;
    name = path;
    in_place = S_ISREG(old.st_mode) && (in_proc || !write_beside(path, is_true_name));
    if (in_place && !in_proc && others_changed_old_text()) {
        in_place = false; // so that `give_up' does not cut the others' text
        errno = ESTALE;
        return false;
    }
    return true;
}

bool output_file::create_anew(const char* path, int original)
{
    if (!open_beside(path, true))
        return false;
    if (original >= 0)
        admit_readers(original, descriptor);
    return true;
}

bool output_file::append_to(const char* path)
{
    if (own_descriptor(path) >= 0)
        return false; // the caller then uses `create', which appends to own descriptors
    auto open = [=](int flags) { return os_open(path, flags, 0666); };
    owned_descriptor(open_or_make(open, O_WRONLY | O_APPEND | O_NONBLOCK | O_NOCTTY))
        .swap(descriptor);
    return descriptor >= 0;
}

// ---- Writing

bool output_file::make_room(int64_t size)
{
    if (!in_place || size <= old.st_size)
        return true;
    // Where the file system cannot reserve space, posix_fallocate writes NULs, but fallocate only fails. Files in
    // /proc must not get NULs. Their size is 0, so use fallocate for empty files.
    if (old.st_size > 0)
        errno = posix_fallocate(descriptor, old.st_size, size - old.st_size);
    else if (fallocate(descriptor, 0, 0, size) == 0)
        errno = 0;
    if (errno == 0 || errno == EINVAL || errno == EOPNOTSUPP)
        return true;
    int reason = errno;
    [[maybe_unused]] int result = ftruncate(descriptor, old.st_size); // drops what was reserved
    errno = reason;
    return false;
}

// Short texts go out in one write, because a file in /proc treats each write as a complete text.
bool output_file::write(const void* data, size_t size)
{
    constexpr size_t short_text = 65536;
    const char* bytes = static_cast<const char*>(data);
    if (digest)
        digest->add(bytes, size);
    if (waiting.size() + size > short_text)
        return write_waiting() && write_at_once(bytes, size);
    waiting.append(bytes, size);
    return true;
}

bool output_file::write_waiting()
{
    string text = std::move(waiting);
    waiting.clear();
    return write_at_once(text.data(), text.size());
}

bool output_file::write_at_once(const char* bytes, size_t size)
{
    while (size > 0) {
        ssize_t count = ::write(descriptor, bytes, size);
        if (count >= 0) {
            bytes += count;
            size -= size_t(count);
            continue;
        }
        // If a pipe or terminal is full, wait until it has room.
        pollfd room = {descriptor, POLLOUT, 0};
        if (errno == EAGAIN)
            poll(&room, 1, -1);
        else if (errno != EINTR)
            return false;
        if (quit_is_due()) {
            errno = EINTR;
            return false;
        }
    }
    return true;
}

bool output_file::end_text()
{
    if (!write_waiting())
        return false;
    if (in_place && ftruncate(descriptor, lseek(descriptor, 0, SEEK_CUR)) != 0)
        return false;
    in_place = false;
    return true;
}

// Some file servers cannot rename a file to the name of another. There, the old file is deleted first.
bool output_file::take_name()
{
    if (renameat(directory, beside.c_str(), directory, name.c_str()) == 0)
        return true;
    if (errno != EPERM && errno != EEXIST)
        return false;
    // If a signal ends the program, the file that `beside' names is deleted. So clear `beside' before the new file
    // becomes the only copy.
    string complete = std::exchange(beside, "");
    if (unlinkat(directory, name.c_str(), 0) == 0)
        return renameat(directory, complete.c_str(), directory, name.c_str()) == 0;
    beside = complete;
    return false;
}

// Whether others have saved the file while the new text was written, which can take many seconds on a busy disk. Don't
// compare inode numbers or fractions of seconds: on some file systems, they change by themselves.
bool output_file::others_changed_old_text()
{
    struct stat now;
    int links = in_place ? 0 : AT_SYMLINK_NOFOLLOW;
    return old.st_ino != 0 && fstatat(directory, name.c_str(), &now, links) == 0 &&
           (now.st_size != old.st_size || now.st_mtime != old.st_mtime);
}

bool output_file::finish(bool forced)
{
    bool replaces = !beside.empty();
    if (!end_text() || fstat(descriptor, &state) != 0)
        return false;
    // EINVAL: the file is not on a disk, like those in /proc.
    if (forced && S_ISREG(state.st_mode) && fsync(descriptor) != 0 && errno != EINVAL)
        return false;
    if (!forced && replaces)
        sync_file_range(descriptor, 0, 0, SYNC_FILE_RANGE_WRITE);
    if (descriptor.close() != 0)
        return false;
    if (!replaces)
        return true;
    if (others_changed_old_text()) {
        errno = ESTALE;
        return false;
    }
    if (!take_name())
        return false;
    beside.clear();
    // Without this, a power failure may bring the old text back. Errors are ignored: some directories cannot be read.
    if (forced)
        fsync(owned_descriptor(openat(directory, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
    return true;
}

void output_file::give_up()
{
    give_up_beside();
    // If nothing was overwritten yet, drop the space that was reserved after the old text.
    if (in_place && descriptor >= 0 && lseek(descriptor, 0, SEEK_CUR) == 0) [[maybe_unused]]
        int result = ftruncate(descriptor, old.st_size);
    in_place = false;
}
