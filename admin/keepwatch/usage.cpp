#include "devices.hpp"
#include "messages.hpp"
#include "options.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <string>
#include <utility>

namespace {

constexpr char revision[] = "1.0";
constexpr char location[] = "the collection's source tree";

void put(const char* text)
{
    std::fputs(text, stderr);
}

constexpr std::size_t longest_line = 72;

void print_summary()
{
    std::fprintf(stderr, "%s %s (latest revision at %s)\n", Pn, revision, location);
    // In the order a, A, b, B.
    std::vector<option> options = known_options();
    std::ranges::sort(options, {}, [](const option& row) {
        return std::pair(std::tolower(row.letter), std::isupper(row.letter) != 0);
    });
    std::string line = " usage: [-";
    for (const option& row : options)
        if (row.apply && !row.argument)
            line += row.letter;
    line += ']';
    for (const option& row : options) {
        if (!row.argument)
            continue;
        const std::string part = std::string(" [-") + row.letter + ' ' + row.argument + ']';
        if (line.size() + part.size() > longest_line) {
            std::fprintf(stderr, "%s\n", line.c_str());
            line.clear();
        }
        line += part;
    }
    std::fprintf(stderr, "%s [-U] [--] [names]\n", line.c_str());
}

void print_options()
{
    constexpr const char* thirds[] = {"  %-23s", "  %-25s", "  %s\n"};
    constexpr const char* halves[] = {"  %-36s", "  %s\n"};
    const std::vector<option> options = known_options();
    int place = 0;
    for (const option& row : options)
        if (!row.argument)
            std::fprintf(stderr, thirds[place++ % 3], row.help.c_str());
    put(R"(Defaults are enclosed in parentheses.  Separate individual items in a set (s)
by commas and separate ranges by dashes.
)");
    place = 0;
    for (const option& row : options)
        if (row.argument && row.help.ends_with('\n'))
            std::fprintf(stderr, "  %s", row.help.c_str());
        else if (row.argument)
            std::fprintf(stderr, halves[place++ % 2], row.help.c_str());
    put(R"(  names  select named files or files on named file systems
Anyone can list all files.  Inaccessible /dev warnings are enabled.
)");
    const std::string cache = default_cache_path();
    if (!cache.empty())
        std::fprintf(stderr, "%s is the default device cache file read path.\n", cache.c_str());
}

void print_fields()
{
    std::fprintf(stderr, "%s:\tID    field description\n", Pn);
    for (const field& row : FieldSel)
        if (row.description)
            std::fprintf(stderr, "\t %c    %s\n", row.id, row.description);
}

// Don't add the build's date or host name: the same source must always give the same program.
void print_version()
{
    std::fprintf(stderr, "%s version information:\n", Pn);
    std::fprintf(stderr, "\trevision: %s -- find the latest revision at:\n\t\t%s\n", revision,
                 location);
    put("\tcompiler: g++\n"
        "\tcompiler version: " __VERSION__ "\n"
        "\tcompiler flags: " COMPILER_FLAGS "\n"
        "\tsystem info: " SYSTEM_INFO "\n");
}

} // namespace

void usage(int exit_code, bool field_help, bool version)
{
    if (Fhelp || exit_code)
        print_summary();
    if (exit_code && !Fhelp) {
        put("Use the ``-h'' option to get more help information.\n");
        if (!field_help)
            Exit(exit_code);
    }
    if (Fhelp)
        print_options();
    if (field_help)
        print_fields();
    if (DChelp)
        print_cache_paths();
    if (version)
        print_version();
    Exit(exit_code);
}
