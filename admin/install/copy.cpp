#include "copy.hpp"

#include "messages.hpp"
#include "paths.hpp"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A descriptor, and the name of a temporary file that goes with it unless it was cleared.
struct open_file {
    int descriptor;
    std::string temporary_name = {};

    ~open_file()
    {
        if (descriptor >= 0)
            close(descriptor);
        if (!temporary_name.empty())
            unlink(temporary_name.c_str());
    }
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

// Where the directory lets no file be made or replaced, its file is written anew.
int overwrite(int copy, const std::string& destination)
{
    open_file output{open(destination.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600)};
    if (output.descriptor < 0 || lseek(copy, 0, SEEK_SET) < 0)
        return system_error(destination);
    return copy_data(copy, destination, output.descriptor, destination);
}

// CREATED tells whether the destination is a new file, which belongs to this process already.
int copy_contents(const std::string& source, const std::string& destination,
                  const copy_settings& settings, bool& created)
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
    std::string name = directory_part(destination) + "/.installXXXXXX";
    open_file copy{mkostemp(name.data(), O_CLOEXEC)};
    if (copy.descriptor >= 0)
        copy.temporary_name = name;
    else if (replaces)
        copy.descriptor = open(P_tmpdir, O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    if (copy.descriptor < 0)
        return system_error(destination);
    if (copy_data(input.descriptor, source, copy.descriptor, destination) != 0)
        return 1;

    if (replaces && settings.backups != backup_kind::none) {
        const std::string backup = backup_name_for(destination, settings.backups, settings.suffix);
        if (rename(destination.c_str(), backup.c_str()) != 0 && errno != ENOENT) {
            report_error(0, errno, gettext("cannot backup `%s'"), destination.c_str());
            return 1;
        }
    }
    created = !copy.temporary_name.empty() && rename(name.c_str(), destination.c_str()) == 0;
    if (!created)
        return overwrite(copy.descriptor, destination);
    copy.temporary_name.clear();
    return 0;
}

int apply_owner_and_mode(const std::string& path, const copy_settings& settings, bool owned)
{
    int error = 0;
    if (!owned && chown(path.c_str(), settings.owner, settings.group) != 0)
        error = errno;
    if (chmod(path.c_str(), settings.mode) != 0)
        error = errno;
    if (error == 0)
        return 0;
    report_error(0, error, "%s", path.c_str());
    return 1;
}

// False when the program could not be started; what it makes of the file is its own affair.
bool run_strip(const std::string& path)
{
    std::string operand = path.starts_with('-') ? "./" + path : path;
    char command[] = "strip";
    char* const arguments[] = {command, operand.data(), nullptr};
    pid_t child;
    const int error = posix_spawnp(&child, command, nullptr, nullptr, arguments, environ);
    if (error == EAGAIN || error == ENOMEM)
        report_error(0, error, gettext("fork system call failed"));
    else if (error != 0)
        report_error(0, 0, gettext("cannot run strip"));
    else
        while (waitpid(child, nullptr, 0) < 0 && errno == EINTR)
            continue;
    return error == 0;
}

} // namespace

int copy_to_destination(const std::string& source, const std::string& destination,
                        const copy_settings& settings)
{
    bool created;
    if (copy_contents(source, destination, settings, created) != 0)
        return 1;
    const bool stripped = !settings.strip || run_strip(destination);
    const int result =
        apply_owner_and_mode(destination, settings, created && !settings.owner_given);
    if (!stripped)
        std::exit(EXIT_FAILURE);
    return result;
}

int copy_into_directory(std::string source, const std::string& directory,
                        const copy_settings& settings)
{
    const std::string name = last_component(source);
    return copy_to_destination(source, directory + "/" + name, settings);
}
