// If possible, a copy gets its name only when it is complete. So other programs see either the old
// file or the new one. Owner and mode are set through the descriptor, because another user could
// replace a named file with a link.

#include "copy.hpp"

#include "messages.hpp"
#include "paths.hpp"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <random>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

struct open_file {
    int descriptor;

    explicit open_file(int descriptor) : descriptor(descriptor) {}
    open_file(const open_file&) = delete;
    open_file& operator=(const open_file&) = delete;
    ~open_file()
    {
        if (descriptor >= 0)
            close(descriptor);
    }
};

// Blocks signals while the object exists, for steps that must not be left half done.
class held_signals {
public:
    held_signals()
    {
        sigset_t all;
        sigfillset(&all);
        sigprocmask(SIG_BLOCK, &all, &before);
    }
    ~held_signals() { sigprocmask(SIG_SETMASK, &before, nullptr); }
    held_signals(const held_signals&) = delete;
    held_signals& operator=(const held_signals&) = delete;

    sigset_t before;
};

int system_error(const std::string& path)
{
    report_error(0, errno, "%s", path.c_str());
    return 1;
}

ssize_t read_retrying(int descriptor, char* buffer, size_t size)
{
    ssize_t count;
    do
        count = read(descriptor, buffer, size);
    while (count < 0 && errno == EINTR);
    return count;
}

bool write_all(int descriptor, const char* data, size_t length)
{
    while (length > 0) {
        const ssize_t count = write(descriptor, data, length);
        if (count < 0 && errno != EINTR)
            return false;
        if (count > 0) {
            data += count;
            length -= count;
        }
    }
    return true;
}

int copy_data(int from, const std::string& source, int to, const std::string& destination)
{
    static char buffer[32768];
    ssize_t count;
    while ((count = read_retrying(from, buffer, sizeof buffer)) > 0)
        if (!write_all(to, buffer, count))
            return system_error(destination);
    return count < 0 ? system_error(source) : 0;
}

// --- The copy ---

// The file that a signal handler must remove, or null.
const char* volatile unfinished = nullptr;

void remove_unfinished(int signal)
{
    if (unfinished != nullptr)
        unlink(unfinished);
    raise(signal);
}

void remove_at_signals(const char* name)
{
    unfinished = name;
    struct sigaction action = {};
    struct sigaction before;
    action.sa_handler = remove_unfinished;
    action.sa_flags = SA_RESETHAND | SA_NODEFER;
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM})
        if (sigaction(signal, nullptr, &before) == 0 && before.sa_handler == SIG_DFL)
            sigaction(signal, &action, nullptr);
}

// The new file for the destination. Until it is complete, it has no name, unless the system
// requires one.
class fresh_file {
public:
    explicit fresh_file(const std::string& destination)
        : folder(directory_part(destination)),
          file(access("/proc/self/fd", X_OK) != 0
                   ? -1
                   : open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600))
    {
        if (file.descriptor >= 0)
            return;
        name = folder + "/.installXXXXXX";
        remove_at_signals(name.c_str());
        file.descriptor = mkostemp(name.data(), O_CLOEXEC);
        if (file.descriptor < 0)
            name.clear();
    }
    ~fresh_file()
    {
        if (!name.empty())
            unlink(name.c_str());
        unfinished = nullptr;
    }

    // Gives the file a temporary name beside the destination. Returns false if that fails.
    bool take_name()
    {
        std::random_device random;
        const std::string self = "/proc/self/fd/" + std::to_string(file.descriptor);
        while (name.empty()) {
            const std::string wanted = folder + "/.install" + std::to_string(random());
            if (linkat(AT_FDCWD, self.c_str(), AT_FDCWD, wanted.c_str(), AT_SYMLINK_FOLLOW) == 0)
                name = wanted;
            else if (errno != EEXIST)
                return false;
        }
        return true;
    }

    std::string folder, name;
    open_file file;
};

std::string temporary_folder()
{
    const char* chosen = std::getenv("TMPDIR");
    return chosen != nullptr && access(chosen, W_OK | X_OK) == 0 ? chosen : P_tmpdir;
}

// Returns false if strip can't be started. Its exit status does not matter.
bool run_strip(std::string path, const sigset_t& signals)
{
    char command[] = "strip";
    char* const arguments[] = {command, path.data(), nullptr};
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK);
    posix_spawnattr_setsigmask(&attributes, &signals);
    pid_t child;
    const int error = posix_spawnp(&child, command, nullptr, &attributes, arguments, environ);
    posix_spawnattr_destroy(&attributes);
    if (error == EAGAIN || error == ENOMEM)
        report_error(0, error, gettext("fork system call failed"));
    else if (error != 0)
        report_error(0, 0, gettext("cannot run strip"));
    else
        while (waitpid(child, nullptr, 0) < 0 && errno == EINTR)
            continue;
    return error == 0;
}

// Strips an open file. strip needs a name and replaces the file, so it works on a copy in a
// directory that no other user can enter. Sets strip_ran to whether it could be started.
int strip_file(int file, const std::string& destination, bool& strip_ran)
{
    const held_signals signals;
    std::string folder = temporary_folder() + "/installXXXXXX", path = destination;
    if (mkdtemp(folder.data()) == nullptr)
        return system_error(folder);
    path = folder + "/" + last_component(path);
    int result = 1;
    const open_file copy{open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)};
    if (copy.descriptor < 0 || lseek(file, 0, SEEK_SET) < 0)
        system_error(path);
    else if (copy_data(file, destination, copy.descriptor, path) == 0) {
        strip_ran = run_strip(path, signals.before);
        const open_file stripped{open(path.c_str(), O_RDONLY | O_CLOEXEC)};
        if (stripped.descriptor < 0 || lseek(file, 0, SEEK_SET) < 0 || ftruncate(file, 0) != 0)
            system_error(path);
        else
            result = copy_data(stripped.descriptor, path, file, destination);
    }
    std::error_code problem;
    std::filesystem::remove_all(folder, problem);
    return result;
}

int apply_owner_and_mode(int file, const std::string& path, const copy_settings& settings,
                         bool owned)
{
    int error = 0;
    if (!owned && fchown(file, settings.owner, settings.group) != 0)
        error = errno;
    if (fchmod(file, settings.mode) != 0)
        error = errno;
    if (error == 0)
        return 0;
    report_error(0, error, "%s", path.c_str());
    return 1;
}

// --- Putting the copy into place ---

// Reserves disk space for size bytes. Returns false if the disk is too full. File systems that
// can't reserve space count as having enough.
bool reserve(int file, off_t old_size, off_t size)
{
    if (size == 0 || fallocate(file, FALLOC_FL_KEEP_SIZE, 0, size) == 0 ||
        (errno != ENOSPC && errno != EDQUOT))
        return true;
    const int reason = errno;
    if (ftruncate(file, old_size) == 0) // frees the space reserved beyond the end
        errno = reason;
    return false;
}

// Writes over the existing file, for places where it can't be replaced.
int overwrite(int copy, const std::string& destination, int flags, const copy_settings& settings)
{
    const held_signals until_done;
    const open_file output{open(destination.c_str(), O_WRONLY | O_CLOEXEC | flags)};
    struct stat before, now;
    if (output.descriptor < 0 || fstat(output.descriptor, &before) != 0 || fstat(copy, &now) != 0 ||
        lseek(copy, 0, SEEK_SET) < 0 || !reserve(output.descriptor, before.st_size, now.st_size))
        return system_error(destination);
    if (copy_data(copy, destination, output.descriptor, destination) != 0)
        return 1;
    if (ftruncate(output.descriptor, now.st_size) != 0)
        return system_error(destination);
    return apply_owner_and_mode(output.descriptor, destination, settings, false);
}

// Renames the old file to its backup name. If another process has just made a backup with the same
// number, tries the next number.
bool keep_backup(const std::string& old, const std::string& destination,
                 const copy_settings& settings)
{
    for (;;) {
        const backup_name name = backup_name_for(destination, settings.backups, settings.suffix);
        const char *from = old.c_str(), *to = name.path.c_str();
        if (name.is_numbered && renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0)
            return true;
        if (name.is_numbered && errno == EEXIST)
            continue;
        return rename(from, to) == 0;
    }
}

// Exchanges the old file and the new one, so that the destination always exists.
bool replace_with_backup(const std::string& fresh, const std::string& destination,
                         const copy_settings& settings)
{
    const char *name = fresh.c_str(), *place = destination.c_str();
    if (renameat2(AT_FDCWD, name, AT_FDCWD, place, RENAME_EXCHANGE) == 0) {
        if (keep_backup(fresh, destination, settings))
            return true;
        const int reason = errno;
        rename(name, place);
        errno = reason;
        return false;
    }
    // ENOENT: the old file is gone. EINVAL or ENOSYS: the file system can't exchange files.
    return (errno == ENOENT || ((errno == EINVAL || errno == ENOSYS) &&
                                keep_backup(destination, destination, settings))) &&
           rename(name, place) == 0;
}

int put_into_place(fresh_file& copy, const std::string& destination, bool replaces,
                   const copy_settings& settings)
{
    const held_signals until_done;
    if (!copy.take_name())
        return system_error(destination);
    if (replaces && settings.backups != backup_kind::none) {
        if (replace_with_backup(copy.name, destination, settings))
            return 0;
        report_error(0, errno, gettext("cannot backup `%s'"), destination.c_str());
        return 1;
    }
    if (rename(copy.name.c_str(), destination.c_str()) == 0)
        return 0;
    // A mount point can't be replaced, nor another user's file in a directory like /tmp. So write
    // into the file, but follow no link, because another user may have put it there.
    if (!replaces || (errno != EBUSY && errno != EPERM && errno != EACCES))
        return system_error(destination);
    return overwrite(copy.file.descriptor, destination, O_NOFOLLOW, settings);
}

int install_file(const std::string& source, const std::string& destination,
                 const copy_settings& settings, bool& strip_ran)
{
    struct stat from, to;
    if (stat(source.c_str(), &from) != 0)
        return system_error(source);
    if (S_ISDIR(from.st_mode)) {
        report_error(0, 0, gettext("`%s' is a directory"), source.c_str());
        return 1;
    }
    const bool replaces = stat(destination.c_str(), &to) == 0;
    if (replaces && !S_ISREG(to.st_mode)) {
        report_error(0, 0, gettext("`%s' is not a regular file"), destination.c_str());
        return 1;
    }
    if (replaces && from.st_dev == to.st_dev && from.st_ino == to.st_ino) {
        report_error(0, 0, gettext("`%s' and `%s' are the same file"), source.c_str(),
                     destination.c_str());
        return 1;
    }

    const open_file input{open(source.c_str(), O_RDONLY | O_CLOEXEC)};
    if (input.descriptor < 0)
        return system_error(source);
    fresh_file copy(destination);
    const bool is_beside_destination = copy.file.descriptor >= 0;
    if (!is_beside_destination && replaces) {
        if (settings.backups != backup_kind::none) {
            report_error(0, errno, gettext("cannot backup `%s'"), destination.c_str());
            return 1;
        }
        copy.file.descriptor =
            open(temporary_folder().c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    }
    const int file = copy.file.descriptor;
    if (file < 0)
        return system_error(destination);
    if (copy_data(input.descriptor, source, file, destination) != 0 ||
        (settings.strip && strip_file(file, destination, strip_ran) != 0))
        return 1;
    if (!is_beside_destination)
        return overwrite(file, destination, 0, settings);
    const int result = apply_owner_and_mode(file, destination, settings, !settings.owner_given);
    // Starts writing the new file to the disk, so that a power failure is less likely to leave an
    // empty file in place of the old one. Doesn't wait for the disk, because that would be slow.
    if (replaces)
        sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE);
    return put_into_place(copy, destination, replaces, settings) | result;
}

} // namespace

int copy_to_destination(const std::string& source, const std::string& destination,
                        const copy_settings& settings)
{
    bool strip_ran = true;
    const int result = install_file(source, destination, settings, strip_ran);
    if (!strip_ran)
        std::exit(EXIT_FAILURE);
    return result;
}

int copy_into_directory(std::string source, const std::string& directory,
                        const copy_settings& settings)
{
    const std::string name = last_component(source);
    return copy_to_destination(source, directory + "/" + name, settings);
}
