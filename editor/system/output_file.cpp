// Replacing the text of a file without losing the old one to a failure.

#include "system/output_file.hpp"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

using std::string;

// Access lists are among them.
static bool copy_attributes(int from, int to)
{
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

static bool is_mount_point(const char* path)
{
    struct statx status;
    return statx(AT_FDCWD, path, 0, 0, &status) == 0 &&
           status.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

static bool take_identity(int from, int to, const struct stat& old)
{
    struct stat fresh;
    return fstat(to, &fresh) == 0 &&
           ((fresh.st_uid == old.st_uid && fresh.st_gid == old.st_gid) ||
            fchown(to, old.st_uid, old.st_gid) == 0) &&
           fchmod(to, old.st_mode & 07777) == 0 && copy_attributes(from, to);
}

bool output_file::write_beside(const char* path, const struct stat& old)
{
    if (!S_ISREG(old.st_mode) || old.st_size == 0 || old.st_nlink != 1 ||
        old.st_mode & (S_ISUID | S_ISGID) || is_mount_point(path))
        return false;
    char* target = realpath(path, nullptr);
    if (!target)
        return false;
    string name = target;
    free(target);
    string fresh_name = unused_file_name(name.substr(0, name.rfind('/') + 1) + ".new-");
    owned_descriptor fresh(os_open(fresh_name.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600));
    if (fresh < 0)
        return false;
    if (!take_identity(descriptor, fresh, old)) {
        unlink(fresh_name.c_str());
        return false;
    }
    descriptor.swap(fresh);
    replaced = name;
    beside = fresh_name;
    return true;
}

bool output_file::create(const char* path, int mode)
{
    // The old text stays while it is not known where the new one will go.
    owned_descriptor(os_open(path, O_WRONLY | O_CREAT, mode)).swap(descriptor);
    struct stat old;
    if (descriptor < 0 || fstat(descriptor, &old) != 0)
        return false;
    return write_beside(path, old) || !S_ISREG(old.st_mode) || ftruncate(descriptor, 0) == 0;
}

bool output_file::append_to(const char* path)
{
    owned_descriptor(os_open(path, O_WRONLY | O_APPEND)).swap(descriptor);
    return descriptor >= 0;
}

bool output_file::finish()
{
    if (descriptor.close() != 0)
        return false;
    if (!beside.empty() && std::rename(beside.c_str(), replaced.c_str()) != 0)
        return false;
    beside.clear();
    return true;
}

output_file::~output_file()
{
    if (!beside.empty())
        unlink(beside.c_str());
}
