// The log is standard error. Several processes append to the same file, so each line is one write.

#pragma once

#include "descriptor.hpp"

#include <string>

inline void logText(const std::string& text)
{
    // A failure to write the log can't be reported anywhere.
    [[maybe_unused]] ssize_t written = write(2, text.data(), text.size());
}

inline void logLine(const std::string& line)
{
    logText(line + "\n");
}

// Redirects standard error to the file. Returns false if the file can't be opened.
inline bool openLog(const std::string& path, mode_t mode)
{
    Descriptor file(open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, mode));
    return file && dup2(file.get(), 2) == 2;
}
