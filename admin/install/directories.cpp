// Opens each directory from its parent, and sets its owner and mode through the descriptor. Names
// are not safe: another user who can write to the parent could replace the directory with a link.

#include "directories.hpp"

#include "messages.hpp"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

struct directory {
    int descriptor;
    std::string path;
    bool is_new = false;

    directory(int descriptor, std::string path, bool is_new)
        : descriptor(descriptor), path(std::move(path)), is_new(is_new)
    {
    }
    directory(directory&& other) noexcept
        : descriptor(std::exchange(other.descriptor, -1)), path(std::move(other.path)),
          is_new(other.is_new)
    {
    }
    ~directory()
    {
        if (descriptor >= 0)
            close(descriptor);
    }
};

constexpr int as_directory = O_PATH | O_DIRECTORY | O_CLOEXEC;

// Whether it is safe to follow `link` to the directory `target`. With a link, another user could
// make this program change a directory that only the current user may change.
bool is_harmless(const struct stat& link, int target)
{
    struct stat status;
    const uid_t self = geteuid();
    return link.st_uid == 0 || link.st_uid == self ||
           (fstat(target, &status) == 0 &&
            (status.st_uid == link.st_uid || (self != 0 && status.st_uid != self)));
}

int enter(int above, const char* name)
{
    const int found = openat(above, name, as_directory | O_NOFOLLOW);
    if (found >= 0 || errno != ENOTDIR)
        return found;
    const directory link{openat(above, name, O_PATH | O_NOFOLLOW | O_CLOEXEC), name, false};
    char text[PATH_MAX];
    struct stat status;
    const ssize_t length = readlinkat(link.descriptor, "", text, sizeof text - 1);
    if (length < 0 || fstat(link.descriptor, &status) != 0) {
        errno = ENOTDIR;
        return -1;
    }
    text[length] = '\0';
    const int target = openat(above, text, as_directory);
    if (target < 0 || is_harmless(status, target))
        return target;
    close(target);
    errno = ELOOP;
    return -1;
}

// Creates `name` in the directory `above`. Another process may be creating it too.
directory make_directory(int above, const char* name, const std::string& path, mode_t mode)
{
    int found = enter(above, name);
    if (found >= 0 || errno != ENOENT)
        return {found, path, false};
    if (mkdirat(above, name, mode) == 0)
        return {openat(above, name, as_directory | O_NOFOLLOW), path, true};
    if (errno == EEXIST && (found = enter(above, name)) < 0 && errno == ENOENT)
        errno = ENOTDIR; // a link without a target
    return {found, path, false};
}

int system_result(int result, const std::string& path)
{
    if (result == 0)
        return 0;
    report_error(0, errno, "%s", path.c_str());
    return 1;
}

int own(const directory& place, uid_t owner, gid_t group)
{
    return system_result(fchownat(place.descriptor, "", owner, group, AT_EMPTY_PATH), place.path);
}

int set_mode(const directory& place, mode_t mode)
{
    const int readable = openat(place.descriptor, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (readable < 0) { // the old mode may forbid reading
        const std::string same = "/proc/self/fd/" + std::to_string(place.descriptor);
        return system_result(chmod(same.c_str(), mode), place.path);
    }
    const int result = system_result(fchmod(readable, mode), place.path);
    close(readable);
    return result;
}

} // namespace

int create_directory_path(const std::string& path, mode_t mode, uid_t owner, gid_t group)
{
    // Set some modes at the end: without 0300, nothing could be created in the directory, and
    // mkdirat() ignores the set-ID bits.
    const bool mode_later = (mode & 0300) != 0300 || (mode & 07000) != 0;
    std::vector<directory> chain;
    chain.emplace_back(open(path.starts_with('/') ? "/" : ".", as_directory), "", false);
    int result = 0;
    size_t end = 0;
    do {
        const size_t start = std::min(path.find_first_not_of('/', end), path.size());
        end = std::min(path.find('/', start), path.size());
        const std::string part = path.substr(0, end),
                          name = start == end && end > 0 ? "." : path.substr(start, end - start);
        chain.push_back(
            make_directory(chain.back().descriptor, name.c_str(), part, mode_later ? 0700 : mode));
        if (chain.back().descriptor < 0 && errno == ENOTDIR)
            report_error(0, 0, gettext("`%s' exists but is not a directory"), part.c_str());
        else if (chain.back().descriptor < 0)
            report_error(0, errno, gettext("cannot create directory `%s'"), part.c_str());
        if (chain.back().descriptor < 0)
            return 1;
        if (chain.back().is_new)
            result |= own(chain.back(), owner, group);
    } while (path.find_first_not_of('/', end) != path.npos);

    if (!chain.back().is_new) { // it existed before, or is the "." of a new directory
        result |= own(chain.back(), owner, group);
        result |= set_mode(chain.back(), mode);
    }
    for (; mode_later && !chain.empty(); chain.pop_back())
        if (chain.back().is_new)
            result |= set_mode(chain.back(), mode);
    return result;
}
