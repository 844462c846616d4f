#include "devices.hpp"
#include "messages.hpp"
#include "options.hpp"
#include "settings.hpp"

#include <cstdio>
#include <cstring>
#include <string>

namespace {

// What the build says of itself; a blank text is not printed. Date, builder and host stay blank, so
// that the same source always gives the same program.
constexpr char revision[] = "1.0";
constexpr char location[] = "the collection's source tree";
constexpr char build_date[] = "";
constexpr char builder[] = "";
constexpr char build_host[] = "";
constexpr char compiler[] = "g++";
constexpr char compiler_version[] = __VERSION__;
constexpr char compiler_flags[] = COMPILER_FLAGS;
constexpr char loader_flags[] = "";
constexpr char system_info[] = SYSTEM_INFO;

// The text after its leading blanks; null when nothing is left.
const char* isnullstr(const char* text)
{
    if (!text)
        return nullptr;
    text += std::strspn(text, " \t");
    return *text ? text : nullptr;
}

void put(const char* text)
{
    std::fputs(text, stderr);
}

void print_summary()
{
    std::fprintf(stderr, "%s %s (latest revision at %s)\n", Pn, revision, location);
    std::fprintf(stderr, " usage: [-?ab%shlnNoOP%sstUvw%s]", "C", "R", "");
    put(" [-c c] [-d s]");
    put(" [-D D]");
    put(" [-F [f]] [-g [s]]\n [-i i]");
    put(" [-k k]");
    put(" [-m m]");
    put(" [-p s] [-r [t]] [-S [t]] [-u s] [-U] [--] [names]\n");
}

void print_flags()
{
    constexpr const char* rows[][3] = {
        {"-? list help", "-a AND selections (OR)", "-b avoid kernel blocks"},
        {"-C no kernel name cache", "-h list help", "-i select Internet files"},
        {"-l list UID numbers", "-n no host names", "-N select NFS files"},
        {"-o list file offset", "-O avoid overhead *RISKY*", "-P no port names"},
    };
    for (const auto& row : rows) {
        std::fprintf(stderr, "  %-23.23s", row[0]);
        std::fprintf(stderr, "  %-25.25s", row[1]);
        std::fprintf(stderr, "  %s\n", row[2]);
    }
    std::fprintf(stderr, "  %-23.23s", "-R list paRent PID");
    std::fprintf(stderr, "  %-23.23s", "-s list file size");
    std::fprintf(stderr, "  %s\n", "  -t terse listing");
    std::fprintf(stderr, "  %-23.23s", "-U select Unix socket");
    std::fprintf(stderr, "  %-23.23s", "-v display version info");
    std::fprintf(stderr, "    -w %s warnings\n", "disable");
}

void print_values()
{
    put("Defaults are enclosed in parentheses.");
    put("  Separate individual items in a set (s)\n");
    put("by commas and separate ranges by dashes.\n");
    std::fprintf(stderr, "  %-36.36s", "-c c   list command c");
    std::fprintf(stderr, "  %s%s\n", "-D D  ", Setuidroot ? "?|i|r" : "?|i|b|r|u[path]");
    std::fprintf(stderr, "  %-36.36s", "-d s   select by FD set");
    std::fprintf(stderr, "  %s\n", "-F [f] select fields (-F? for help)");
    put("  -g [s] select by process group ID set and print");
    put(" process group IDs\n");
    put("  -i i   select by Internet address:");
    put(" [proto][@host|addr][:svc_list|port_list]\n");
    std::fprintf(stderr, "  -k k   kernel symbol file (%s)\n", Nmlst ? Nmlst : "/stand/unix");
    std::fprintf(stderr, "  -m m   kernel memory file (%s)\n", "/dev/kmem");
    std::fprintf(stderr, "  %-36.36s", "-p s   select by PID set");
    std::fprintf(stderr, "  -r [t] repeat every t seconds (%d)\n", 15);
    char limit[64];
    std::snprintf(limit, sizeof limit, "-S [t] t second stat timeout (%d)", 15);
    std::fprintf(stderr, "  %-36.36s", limit);
    std::fprintf(stderr, "  %s\n", "-u s   exclude(^)/select login/UID set");
    put("  names  select named files or files on named file systems\n");
    std::fprintf(stderr, "%s can list all files.", "Anyone");
    std::fprintf(stderr, "  Inaccessible /dev warnings are %s.\n", "enabled");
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

void print_version()
{
    std::fprintf(stderr, "%s version information:\n", Pn);
    std::fprintf(stderr, "\trevision: %s -- find the latest revision at:\n\t", revision);
    std::fprintf(stderr, "\t%s\n", location);
    if (const char* date = isnullstr(build_date))
        std::fprintf(stderr, "\tconstructed: %s\n", date);
    const char* who = isnullstr(builder);
    const char* where = isnullstr(build_host);
    if (who || where)
        std::fprintf(stderr, "\tconstructed %s: %s%s%s\n",
                     who && where ? "by and on"
                     : where      ? "on"
                                  : "by",
                     who ? who : "", who ? "@" : "", where ? where : "");
    constexpr const char* texts[][2] = {
        {"\tcompiler: %s\n", compiler},
        {"\tcompiler version: %s\n", compiler_version},
        {"\tcompiler flags: %s\n", compiler_flags},
        {"\tloader flags: %s\n", loader_flags},
        {"\tsystem info: %s\n", system_info},
    };
    for (const auto& [format, value] : texts)
        if (const char* text = isnullstr(value))
            std::fprintf(stderr, format, text);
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
    if (Fhelp) {
        print_flags();
        print_values();
    }
    if (field_help)
        print_fields();
    if (DChelp)
        print_cache_paths();
    if (version)
        print_version();
    Exit(exit_code);
}
