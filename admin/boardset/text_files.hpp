// Text files of the system as lines.

#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

using text_lines = std::vector<std::string>;

// The whole file; nothing when it cannot be read, as with directories.
std::optional<std::string> read_text(const std::string& path);

// Without their newlines; nothing when the file cannot be read.
std::optional<text_lines> read_lines(const std::string& path);

// As replace_file in platform/files.hpp: 0 or an error number.
int write_lines(const std::string& path, const text_lines& lines, std::optional<mode_t> mode = {});
