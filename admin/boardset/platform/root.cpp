#include "root.hpp"

#include <cstdlib>

std::string system_root()
{
    // A program that runs with more rights than its caller is not told where to look by him.
    const char* root = secure_getenv("__BOARDSET_ROOT");
    return root && *root ? root : "/";
}

std::string at(const std::string& path)
{
    const std::string root = system_root();
    return root == "/" ? path : root + path;
}
