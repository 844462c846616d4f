#include "devices.hpp"
#include "messages.hpp"
#include "options.hpp"
#include "settings.hpp"

#include <cstdio>
#include <string>

namespace {

constexpr char revision[] = "1.0";
constexpr char location[] = "the collection's source tree";

void put(const char* text)
{
    std::fputs(text, stderr);
}

void print_summary()
{
    std::fprintf(stderr, "%s %s (latest revision at %s)\n", Pn, revision, location);
    put(R"( usage: [-?abChlnNoOPRstUvw] [-c c] [-d s] [-D D] [-F [f]] [-g [s]]
 [-i i] [-k k] [-m m] [-p s] [-r [t]] [-S [t]] [-u s] [-U] [--] [names]
)");
}

void print_options()
{
    put(R"(  -? list help             -a AND selections (OR)     -b avoid kernel blocks
  -C no kernel name cache  -h list help               -i select Internet files
  -l list UID numbers      -n no host names           -N select NFS files
  -o list file offset      -O avoid overhead *RISKY*  -P no port names
  -R list paRent PID       -s list file size          -t terse listing
  -U select Unix socket    -v display version info    -w disable warnings
Defaults are enclosed in parentheses.  Separate individual items in a set (s)
by commas and separate ranges by dashes.
)");
    std::fprintf(stderr, "  -c c   list command c                 -D D  %s\n",
                 Setuidroot ? "?|i|r" : "?|i|b|r|u[path]");
    put(R"(  -d s   select by FD set               -F [f] select fields (-F? for help)
  -g [s] select by process group ID set and print process group IDs
  -i i   select by Internet address: [proto][@host|addr][:svc_list|port_list]
)");
    std::fprintf(stderr, "  -k k   kernel symbol file (%s)\n", Nmlst ? Nmlst : "/stand/unix");
    put("  -m m   kernel memory file (/dev/kmem)\n");
    std::fprintf(stderr,
                 "  -p s   select by PID set              -r [t] repeat every t seconds (%d)\n",
                 default_interval);
    std::fprintf(stderr,
                 "  -S [t] t second stat timeout (%d)     -u s   exclude(^)/select login/UID set\n",
                 default_limit);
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

// Without a date or the name of a machine, so that the same source always gives the same program.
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
