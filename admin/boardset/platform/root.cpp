#include "root.hpp"

#include <cstdlib>

std::string system_root()
{
    // A caller must not redirect a program that has more rights.
    const char* root = secure_getenv("__BOARDSET_ROOT");
    return root && *root ? root : "/";
}

std::string at(const std::string& path)
{
    const std::string root = system_root();
    return root == "/" ? path : root + path;
}
