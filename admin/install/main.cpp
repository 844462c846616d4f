// install copies files into place, or creates directories, with exact mode, owner and group. This
// file reads the options.

#include "copy.hpp"
#include "directories.hpp"
#include "messages.hpp"
#include "modes.hpp"
#include "paths.hpp"
#include "standard_streams.hpp"

#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <getopt.h>
#include <grp.h>
#include <new>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

struct request {
    copy_settings copy;
    bool backups = false;
    bool directories = false;
    bool help = false;
    bool version = false;
    const char* version_control = "";
    const char* mode = nullptr;
    const char* owner = nullptr;
    const char* group = nullptr;
};

struct option_row {
    int letter; // from 256 on, the option has only a long name
    const char* name;
    const char* argument;
    const char* help;
    void (*apply)(request&, const char* argument);
};

constexpr option_row options[] = {
    {'b', "backup", nullptr, "make backup before removal",
     [](request& r, const char*) { r.backups = true; }},
    {'c', nullptr, nullptr, "(ignored)", [](request&, const char*) {}},
    {'d', "directory", nullptr, "create [leading] directories, mandatory for 3rd format",
     [](request& r, const char*) { r.directories = true; }},
    {'g', "group", "GROUP", "set group ownership, instead of process' current group",
     [](request& r, const char* argument) { r.group = argument; }},
    {'m', "mode", "MODE", "set permission mode (as in chmod), instead of rwxr-xr-x",
     [](request& r, const char* argument) { r.mode = argument; }},
    {'o', "owner", "OWNER", "set ownership (super-user only)",
     [](request& r, const char* argument) { r.owner = argument; }},
    {'s', "strip", nullptr, "strip symbol tables, only for 1st and 2nd formats",
     [](request& r, const char*) { r.copy.strip = true; }},
    {'S', "suffix", "SUFFIX", "override the usual backup suffix",
     [](request& r, const char* argument) { r.copy.suffix = argument; }},
    {'V', "version-control", "WORD", "override the usual version control",
     [](request& r, const char* argument) { r.version_control = argument; }},
    {256, "help", nullptr, "display this help and exit",
     [](request& r, const char*) { r.help = true; }},
    {257, "version", nullptr, "output version information and exit",
     [](request& r, const char*) { r.version = true; }},
};

[[noreturn]] void show_usage(int status)
{
    if (status != 0) {
        std::fprintf(stderr, gettext("Try `%s --help' for more information.\n"), program_name);
        std::exit(status);
    }
    std::printf(gettext("Usage: %s [OPTION]... SOURCE DEST           (1st format)\n"
                        "  or:  %s [OPTION]... SOURCE... DIRECTORY   (2nd format)\n"
                        "  or:  %s -d [OPTION]... DIRECTORY...       (3rd format)\n"),
                program_name, program_name, program_name);
    std::fputs(gettext("In first two formats, copy SOURCE to DEST or multiple SOURCE(s) to\n"
                       "DIRECTORY, while setting permission modes and owner/group.  In third\n"
                       "format, make all components of the given DIRECTORY(ies).\n\n"),
               stdout);
    for (const option_row& row : options) {
        std::string names = row.letter < 256 ? std::string("  -") + char(row.letter) : "    ";
        if (row.name != nullptr)
            names += std::string(row.letter < 256 ? ", --" : "  --") + row.name;
        if (row.argument != nullptr)
            names += std::string("=") + row.argument;
        std::printf("%-30s%s\n", names.c_str(), gettext(row.help));
    }
    std::fputs(gettext("\nThe backup suffix is ~, unless set with SIMPLE_BACKUP_SUFFIX.  The\n"
                       "version control may be set with VERSION_CONTROL, values are:\n\n"
                       "  t, numbered     make numbered backups\n"
                       "  nil, existing   numbered if numbered backups exist, simple otherwise\n"
                       "  never, simple   always make simple backups\n"),
               stdout);
    std::fputs(gettext("\nReport bugs to bugs@norvik.example\n"), stdout);
    std::exit(EXIT_SUCCESS);
}

// After this call, the operands start at optind.
request read_options(int argc, char** argv)
{
    request result;
    if (const char* suffix = std::getenv("SIMPLE_BACKUP_SUFFIX"))
        result.copy.suffix = suffix;
    if (const char* word = std::getenv("VERSION_CONTROL"))
        result.version_control = word;

    std::string letters;
    std::vector<option> names;
    for (const option_row& row : options) {
        if (row.letter < 256)
            letters.append(1, char(row.letter)).append(row.argument != nullptr ? ":" : "");
        if (row.name != nullptr)
            names.push_back({row.name, row.argument != nullptr, nullptr, row.letter});
    }
    names.push_back({});

    int letter;
    while ((letter = getopt_long(argc, argv, letters.c_str(), names.data(), nullptr)) != -1) {
        if (letter == '?')
            show_usage(EXIT_FAILURE);
        for (const option_row& row : options)
            if (row.letter == letter)
                row.apply(result, optarg);
    }
    if (result.copy.suffix.empty()) // a backup would have the name of the replaced file
        result.copy.suffix = "~";
    return result;
}

// Parses a decimal, octal (0...) or hexadecimal (0x...) number. Returns -1 for other text.
long parse_id_number(const char* text)
{
    char* end;
    if (*text < '0' || *text > '9')
        return -1;
    const long number = std::strtol(text, &end, 0);
    return *end == '\0' ? number : -1;
}

id_t id_from_number(const char* text, const char* message)
{
    constexpr long highest = 0x7fff;
    const long number = parse_id_number(text);
    if (number < 0 || number > highest)
        report_error(EXIT_FAILURE, 0, message, text);
    return number;
}

void resolve_owner_group(request& request)
{
    copy_settings& copy = request.copy;
    copy.owner_given = request.owner != nullptr || request.group != nullptr;
    copy.owner = getuid();
    copy.group = getgid();
    if (request.owner != nullptr) {
        const passwd* user = getpwnam(request.owner);
        copy.owner = user != nullptr ? user->pw_uid
                                     : id_from_number(request.owner, gettext("invalid user `%s'"));
    }
    if (request.group != nullptr) {
        const group* entry = getgrnam(request.group);
        copy.group = entry != nullptr
                         ? entry->gr_gid
                         : id_from_number(request.group, gettext("invalid group `%s'"));
    }
}

} // namespace

int main(int argc, char** argv)
{
    protect_standard_streams();
    program_name = argv[0];
    std::set_new_handler(
        [] { report_error(EXIT_FAILURE, 0, gettext("virtual memory exhausted")); });
    std::setlocale(LC_ALL, "");
    bindtextdomain("filekit", "/usr/local/lib/locale");
    textdomain("filekit");
    umask(0);

    request request = read_options(argc, argv);
    copy_settings& copy = request.copy;
    if (request.version) {
        std::puts("install (Norvik filekit) 3.15");
        return EXIT_SUCCESS;
    }
    if (request.help)
        show_usage(EXIT_SUCCESS);
    if (request.directories && copy.strip)
        report_error(EXIT_FAILURE, 0,
                     gettext("the strip option may not be used when installing a directory"));
    if (request.backups)
        copy.backups = backup_kind_from_word(request.version_control);

    const std::vector<std::string> operands(argv + optind, argv + argc);
    if (operands.size() < (request.directories ? 1 : 2)) {
        report_error(0, 0, gettext("too few arguments"));
        show_usage(EXIT_FAILURE);
    }
    if (request.mode != nullptr) {
        const auto steps = parse_mode_spec(request.mode);
        if (!steps)
            report_error(EXIT_FAILURE, 0, gettext("invalid mode `%s'"), request.mode);
        copy.mode = apply_mode_changes(request.directories ? S_IFDIR : 0, *steps);
    }
    resolve_owner_group(request);

    int status = EXIT_SUCCESS;
    if (request.directories) {
        for (const std::string& path : operands)
            status |= create_directory_path(path, copy.mode, copy.owner, copy.group);
        return status;
    }
    const std::string& target = operands.back();
    const bool into_directory = is_directory(target);
    if (operands.size() == 2 && !into_directory)
        return copy_to_destination(operands.front(), target, copy);
    if (!into_directory)
        show_usage(EXIT_FAILURE);
    for (size_t i = 0; i + 1 < operands.size(); ++i)
        status |= copy_into_directory(operands[i], target, copy);
    return status;
}
