#include "text_files.hpp"

#include <cerrno>
#include <cstdio>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

std::optional<text_lines> read_lines(const std::string& path)
{
    std::ifstream file(path);
    if (!file)
        return {};
    text_lines lines;
    for (std::string line; std::getline(file, line);)
        lines.push_back(line);
    if (file.bad())
        return {};
    return lines;
}

static bool write_all(const std::string& path, const text_lines& lines)
{
    FILE* file = std::fopen(path.c_str(), "we");
    if (!file)
        return false;
    bool is_written = true;
    for (const std::string& line : lines)
        is_written = is_written && std::fwrite(line.data(), 1, line.size(), file) == line.size() &&
                     std::fputc('\n', file) != EOF;
    is_written = is_written && !std::fflush(file) && !fsync(fileno(file));
    const int reason = errno;
    if (std::fclose(file) || !is_written) {
        errno = is_written ? errno : reason;
        return false;
    }
    return true;
}

bool write_lines(const std::string& path, const text_lines& lines)
{
    const std::string fresh = path + "+";
    struct stat before;
    unlink(fresh.c_str());
    if (!stat(path.c_str(), &before) && write_all(fresh, lines) &&
        !chown(fresh.c_str(), before.st_uid, before.st_gid) &&
        !chmod(fresh.c_str(), before.st_mode & 07777) && !rename(fresh.c_str(), path.c_str()))
        return true;
    const int reason = errno;
    unlink(fresh.c_str());
    errno = reason;
    return false;
}
