#include "text_files.hpp"

#include "platform/files.hpp"

#include <fstream>

std::optional<std::string> read_text(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    std::string text;
    for (char block[65536]; file;) {
        file.read(block, sizeof block);
        text.append(block, static_cast<size_t>(file.gcount()));
    }
    if (!file.is_open() || file.bad())
        return {};
    return text;
}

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

int write_lines(const std::string& path, const text_lines& lines, std::optional<mode_t> mode)
{
    std::string text;
    for (const std::string& line : lines)
        text += line + '\n';
    return replace_file(path, text, mode);
}
