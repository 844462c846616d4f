#include "new_file.hpp"

#include <cerrno>
#include <cstdlib>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

// Resolves symbolic links. The name of a missing file or of a broken link stays as it is.
static std::string without_links(const std::string& name)
{
    if (access(name.c_str(), F_OK))
        return name;
    const std::unique_ptr<char, decltype(&std::free)> real(realpath(name.c_str(), nullptr),
                                                           std::free);
    return real ? real.get() : name;
}

new_file::new_file(const std::string& given) : name(without_links(given)), written(name)
{
    // Replace an old file only if it is a regular file of this user. Otherwise a device or a broken
    // link would become a regular file, and another user's file would get a new owner.
    struct stat old;
    const bool exists = !lstat(name.c_str(), &old);
    if (!exists ||
        (S_ISREG(old.st_mode) && old.st_uid == geteuid() && !access(name.c_str(), W_OK))) {
        written += ".new-" + std::to_string(getpid());
        file = std::fopen(written.c_str(), "wx");
        if (file && exists)
            fchmod(fileno(file), old.st_mode & 0777);
        if (file || errno == ENOSPC || errno == EDQUOT)
            return;
        written = name; // no new file can be created in this folder
    }
    file = std::fopen(name.c_str(), "w");
}

bool new_file::finish()
{
    if (file) {
        // The data must be on the disk before the old file is replaced. Otherwise a power failure
        // could lose both.
        const bool complete =
            !std::ferror(file) && !std::fflush(file) && (written == name || !fsync(fileno(file)));
        if (!std::fclose(file) && complete &&
            (written == name || !std::rename(written.c_str(), name.c_str())))
            return true;
        const int reason = errno;
        if (written != name)
            std::remove(written.c_str());
        errno = reason;
    }
    std::perror(name.c_str());
    return false;
}
