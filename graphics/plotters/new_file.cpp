#include "new_file.hpp"

#include <cerrno>
#include <cstdlib>
#include <memory>
#include <sys/stat.h>

static std::string without_links(const std::string& name)
{
    const std::unique_ptr<char, decltype(&std::free)> real(realpath(name.c_str(), nullptr),
                                                           std::free);
    return real ? real.get() : name;
}

new_file::new_file(const std::string& given) : name(without_links(given)), written(name)
{
    struct stat old;
    const bool exists = !stat(name.c_str(), &old);
    if (!exists || S_ISREG(old.st_mode))
        written += "+";
    file = std::fopen(written.c_str(), "w");
    if (!file && exists && written != name) { // in a folder where nothing new may be made
        written = name;
        file = std::fopen(written.c_str(), "w");
    } else if (file && exists && written != name) {
        chmod(written.c_str(), old.st_mode & 0777);
    }
}

bool new_file::finish()
{
    if (file) {
        const bool complete = !std::ferror(file);
        if (!std::fclose(file) && complete &&
            (written == name || !std::rename(written.c_str(), name.c_str())))
            return true;
        const int reason = errno;
        if (written != name)
            std::remove(written.c_str());
        errno = reason;
    }
    std::perror(name.c_str());
    return false;
}
