#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

using text_lines = std::vector<std::string>;

// Returns the whole file, or nothing if it can't be read.
std::optional<std::string> read_text(const std::string& path);

// Returns the lines without newlines, or nothing if the file can't be read.
std::optional<text_lines> read_lines(const std::string& path);

// Writes the lines with replace_file() (platform/files.hpp). Returns 0 or an error number.
int write_lines(const std::string& path, const text_lines& lines, std::optional<mode_t> mode = {});
