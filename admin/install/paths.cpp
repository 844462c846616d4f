#include "paths.hpp"

#include <sys/stat.h>

bool is_directory(const std::string& path)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

std::string last_component(std::string& path)
{
    if (path.empty())
        return ".";
    const size_t last = path.find_last_not_of('/');
    path.resize(last == path.npos ? 1 : last + 1);
    if (last == path.npos)
        return path;
    return path.substr(path.rfind('/') + 1);
}

std::string directory_part(const std::string& path)
{
    const size_t slash = path.rfind('/');
    if (slash == path.npos)
        return ".";
    const size_t last = path.find_last_not_of('/', slash);
    return last == path.npos ? "/" : path.substr(0, last + 1);
}
