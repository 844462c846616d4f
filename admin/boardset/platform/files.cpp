#include "files.hpp"

#include <cerrno>
#include <fcntl.h>
#include <string_view>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

static int write_whole(int file, std::string_view text)
{
    while (!text.empty()) {
        const ssize_t written = write(file, text.data(), text.size());
        if (written < 0 && errno != EINTR)
            return errno;
        text.remove_prefix(written > 0 ? written : 0);
    }
    return fsync(file) ? errno : 0;
}

int replace_file(const std::string& path, const std::string& text, std::optional<mode_t> mode)
{
    struct stat before;
    if (!mode && stat(path.c_str(), &before))
        return errno;
    const std::string fresh = path + "+";
    unlink(fresh.c_str());
    const int file = open(fresh.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0)
        return errno;
    int status = write_whole(file, text);
    if (!status && ((!mode && fchown(file, before.st_uid, before.st_gid)) ||
                    fchmod(file, mode ? *mode : before.st_mode & 07777)))
        status = errno;
    if (close(file) && !status)
        status = errno;
    if (!status && rename(fresh.c_str(), path.c_str()))
        status = errno;
    if (status)
        unlink(fresh.c_str());
    return status;
}

int make_folder(const std::string& path)
{
    for (size_t end = 0; end != std::string::npos;) {
        end = path.find('/', end + 1);
        const std::string folder = path.substr(0, end);
        if (!mkdir(folder.c_str(), 0755))
            chmod(folder.c_str(), 0755);
        else if (errno != EEXIST)
            return errno;
    }
    return 0;
}

int file_lock::take(const std::string& path)
{
    drop();
    descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (descriptor < 0)
        return errno;
    if (!fchmod(descriptor, 0600) && !flock(descriptor, LOCK_EX | LOCK_NB))
        return 0;
    const int status = errno == EWOULDBLOCK ? EBUSY : errno;
    drop();
    return status;
}

void file_lock::drop()
{
    if (descriptor >= 0)
        close(descriptor);
    descriptor = -1;
}
