#include "output_check.hpp"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <random>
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

// Returns the first 512 bytes of the file NAME, or an empty string if it is not a regular file.
// Objects and programs have NUL characters there, but text has none.
static std::string beginning_of(const char* name)
{
    std::error_code problem;
    std::string text(512, 0);
    if (!std::filesystem::is_regular_file(name, problem))
        return {};
    text.resize(size_t(std::ifstream(name).read(text.data(), 512).gcount()));
    return text;
}

bool holds_text(const char* name)
{
    std::string beginning = beginning_of(name);
    return !beginning.empty() && beginning.find('\0') == std::string::npos;
}

bool holds_source(const char* name)
{
    std::string suffix = std::filesystem::path(name).extension();
    return !suffix.empty() && suffix != ".o" && suffix != ".out" && holds_text(name);
}

bool holds_object(const char* name)
{
    return beginning_of(name).find('\0') != std::string::npos;
}

// Whether an output may replace NAME. Also true if there is no such file. Reads the type only once,
// since another run may replace the file at any time.
static bool can_be_removed(const char* name)
{
    using std::filesystem::file_type;
    std::error_code problem;
    if (access(name, W_OK) != 0 && errno != ENOENT)
        return false;
    file_type type = std::filesystem::symlink_status(name, problem).type();
    if (type == file_type::symlink)
        return std::filesystem::is_regular_file(name, problem) &&
               !std::filesystem::read_symlink(name, problem).native().starts_with("/proc/");
    return type == file_type::regular || type == file_type::not_found;
}

static const char* unfinished_output;

void remove_output_when_interrupted(const char* name)
{
    if (!can_be_removed(name))
        return;
    unfinished_output = name;
    struct sigaction action = {};
    action.sa_flags = SA_RESETHAND;
    action.sa_handler = [](int number) {
        unlink(unfinished_output);
        raise(number); // takes effect when the handler returns
    };
    for (int number : {SIGHUP, SIGINT, SIGQUIT, SIGPIPE, SIGTERM, SIGXCPU, SIGXFSZ}) {
        struct sigaction old;
        if (sigaction(number, nullptr, &old) == 0 && old.sa_handler != SIG_IGN)
            sigaction(number, &action, nullptr);
    }
}

// The temporary name of the output; empty if the output is written in place.
static std::string temporary_name;

void remove_output(const char* name)
{
    if (!temporary_name.empty())
        unlink(temporary_name.c_str());
    if (can_be_removed(name))
        unlink(name);
}

int create_output(const char* name, int access)
{
    // Remove the old output first: the new one may need its disk space.
    if (can_be_removed(name) && (unlink(name) == 0 || errno == ENOENT)) {
        std::string unfinished = ".unfinished-" + std::to_string(std::random_device()());
        temporary_name = std::filesystem::path(name).replace_filename(unfinished).native();
        remove_output_when_interrupted(temporary_name.c_str());
        int file = open(temporary_name.c_str(), access | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (file >= 0)
            return file;
        temporary_name.clear();
    }
    return open(name, access | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
}

bool name_output(const char* name, bool executable)
{
    if (temporary_name.empty())
        return true;
    struct stat status;
    if (executable && stat(temporary_name.c_str(), &status) == 0) {
        mode_t mask = umask(0);
        umask(mask);
        chmod(temporary_name.c_str(), status.st_mode | (0111 & ~mask));
    }
    if (rename(temporary_name.c_str(), name) != 0)
        return false;
    temporary_name.clear();
    return true;
}
