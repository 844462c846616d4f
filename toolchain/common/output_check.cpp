#include "output_check.hpp"

#include <filesystem>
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
    std::error_code problem;
    if (std::filesystem::is_regular_file(name, problem) &&
        !std::filesystem::read_symlink(name, problem).native().starts_with("/proc/"))
        unlink(name);
}
