#include "output_check.hpp"

#include <sys/stat.h>
#include <unistd.h>

std::string overwritten_input(const char* output, const std::vector<std::string>& inputs)
{
    struct stat target, source;
    if (stat(output, &target) != 0 || !S_ISREG(target.st_mode))
        return {};
    for (const std::string& input : inputs) {
        bool standard = input.empty() || input == "-";
        int failed = standard ? fstat(0, &source) : stat(input.c_str(), &source);
        if (!failed && source.st_dev == target.st_dev && source.st_ino == target.st_ino)
            return standard ? "{standard input}" : input;
    }
    return {};
}

void remove_output(const char* name)
{
    struct stat status;
    if (lstat(name, &status) == 0 && S_ISREG(status.st_mode))
        unlink(name);
}
