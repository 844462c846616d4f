#include "root.hpp"

#include <cstdlib>

std::string system_root()
{
    // A program with more rights than its user must ignore the variable.
    const char* root = secure_getenv("__BOARDSET_ROOT");
    return root && *root ? root : "/";
}

std::string at(const std::string& path)
{
    const std::string root = system_root();
    return root == "/" ? path : root + path;
}
