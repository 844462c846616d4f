// Changes text files of the system. The new text is complete on the disk before it takes the old
// one's place, with its owner and mode.

#pragma once

#include <optional>
#include <string>
#include <vector>

using text_lines = std::vector<std::string>;

// Without their newlines; nothing when the file cannot be read.
std::optional<text_lines> read_lines(const std::string& path);

// False with errno set, and the file as it was, when it cannot be written.
bool write_lines(const std::string& path, const text_lines& lines);
