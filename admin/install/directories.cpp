#include "directories.hpp"

#include "messages.hpp"
#include "paths.hpp"

#include <algorithm>
#include <cerrno>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

enum class outcome { made, existed, failed };

// Other installations may be making the same directory at this moment.
outcome make_directory(const std::string& path, mode_t mode)
{
    if (is_directory(path))
        return outcome::existed;
    if (mkdir(path.c_str(), mode) == 0)
        return outcome::made;
    const int error = errno;
    if (error == EEXIST && is_directory(path))
        return outcome::existed;
    if (error == EEXIST)
        report_error(0, 0, gettext("`%s' exists but is not a directory"), path.c_str());
    else
        report_error(0, error, gettext("cannot create directory `%s'"), path.c_str());
    return outcome::failed;
}

int system_result(int result, const std::string& path)
{
    if (result == 0)
        return 0;
    report_error(0, errno, "%s", path.c_str());
    return 1;
}

} // namespace

int create_directory_path(const std::string& path, mode_t mode, uid_t owner, gid_t group)
{
    const auto own = [&](const std::string& directory) {
        return system_result(chown(directory.c_str(), owner, group), directory);
    };
    const auto set_mode = [&](const std::string& directory) {
        return system_result(chmod(directory.c_str(), mode), directory);
    };
    if (is_directory(path))
        return own(path) | set_mode(path);

    // A change of owner clears the special bits, and nothing can be made below a parent that its
    // user may not write or search: such modes are set at the end.
    const bool mode_later = (mode & 0300) != 0300 || (mode & 07000) != 0;
    std::vector<std::string> unfinished;
    int result = 0;
    size_t end = 0;
    do {
        end = std::min(path.find('/', path.find_first_not_of('/', end)), path.size());
        const std::string part = path.substr(0, end);
        const outcome made = make_directory(part, mode_later ? 0700 : mode);
        if (made == outcome::failed)
            return 1;
        if (made == outcome::made) {
            result |= own(part);
            if (mode_later)
                unfinished.push_back(part);
        }
    } while (path.find_first_not_of('/', end) != path.npos);

    // The innermost first: a parent may become closed.
    for (; !unfinished.empty(); unfinished.pop_back())
        result |= set_mode(unfinished.back());
    return result;
}
