// Sorts the editor's options by priority, and handles the few that act at once (command_line.hpp). The Lisp
// library handles the others, from `command-line-args'.

#include "core/command_line.hpp"

#include "core/start_up.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>
#include <vector>

const char* initial_console_type;
bool display_arg_given;

struct standard_option {
    const char* short_name;
    const char* long_name;
    int priority; // options with higher priorities move to the front of the command line
    int words;    // number of arguments; they move with the option
};

constexpr standard_option standard_options[] = {
    {"-nl", "--no-shared-memory", 100, 0},
    {"-t", "--terminal", 95, 1},
    {"-nw", "--no-windows", 90, 0},
    {"-batch", "--batch", 85, 0},
    {"-help", "--help", 80, 0},
    {"-flags", "--flags", 80, 0},
    {"-h", nullptr, 80, 0},
    {"-?", nullptr, 80, 0},
    {"-version", "--version", 75, 0},
    {"-V", nullptr, 75, 0},
    {"-d", "--display", 80, 1},
    {"-display", nullptr, 80, 1},
    {"-NXHost", nullptr, 79, 0},
    {"-MachLaunch", nullptr, 79, 0},
    {"-q", "--no-init-file", 50, 0},
    {"-unmapped", nullptr, 50, 0},
    {"-no-init-file", nullptr, 50, 0},
    {"-no-site-file", "--no-site-file", 40, 0},
    {"-u", "--user", 30, 1},
    {"-user", nullptr, 30, 1},
    {"-debug-init", "--debug-init", 20, 0},
    {"-i", "--icon-type", 15, 0},
    {"-itype", nullptr, 15, 0},
    {"-iconic", "--iconic", 15, 0},
    {"-bg", "--background-color", 10, 1},
    {"-background", nullptr, 10, 1},
    {"-fg", "--foreground-color", 10, 1},
    {"-foreground", nullptr, 10, 1},
    {"-bd", "--border-color", 10, 1},
    {"-bw", "--border-width", 10, 1},
    {"-ib", "--internal-border", 10, 1},
    {"-ms", "--mouse-color", 10, 1},
    {"-cr", "--cursor-color", 10, 1},
    {"-fn", "--font", 10, 1},
    {"-font", nullptr, 10, 1},
    {"-g", "--geometry", 10, 1},
    {"-geometry", nullptr, 10, 1},
    {"-T", "--title", 10, 1},
    {"-title", nullptr, 10, 1},
    {"-name", "--name", 10, 1},
    {"-xrm", "--xrm", 10, 1},
    {"-r", "--reverse-video", 5, 0},
    {"-rv", nullptr, 5, 0},
    {"-reverse", nullptr, 5, 0},
    {"-hb", "--horizontal-scroll-bars", 5, 0},
    {"-vb", "--vertical-scroll-bars", 5, 0},
    {"-L", "--directory", 0, 1},
    {"-directory", nullptr, 0, 1},
    {"-l", "--load", 0, 1},
    {"-load", nullptr, 0, 1},
    {"-f", "--funcall", 0, 1},
    {"-funcall", nullptr, 0, 1},
    {"-eval", "--eval", 0, 1},
    {"-insert", "--insert", 0, 1},
    {"-kill", "--kill", -10, 0},
};
static_assert(std::size(standard_options) == 55);

static const standard_option* find_option(const char* argument)
{
    for (const standard_option& option : standard_options)
        if (std::strcmp(option.short_name, argument) == 0)
            return &option;
    if (std::strncmp(argument, "--", 2) != 0)
        return nullptr;
    // A long name may be abbreviated if it remains unique.
    const standard_option* found = nullptr;
    size_t length = std::strcspn(argument, "=");
    for (const standard_option& option : standard_options) {
        if (!option.long_name || std::strncmp(option.long_name, argument, length) != 0)
            continue;
        if (found)
            return nullptr;
        found = &option;
    }
    return found;
}

static bool ends_options(const char* argument)
{
    return std::strcmp(argument, "--") == 0 || std::strcmp(argument, "run-tquill") == 0;
}

void sort_command_line_args(int argc, char** argv)
{
    struct item {
        int first, words, priority;
    };
    std::vector<item> items;
    bool options = true;
    for (int i = 1; i < argc; ++i) {
        options = options && !ends_options(argv[i]);
        const standard_option* option =
            options && argv[i][0] == '-' ? find_option(argv[i]) : nullptr;
        if (!option) {
            items.push_back({i, 0, 0});
            continue;
        }
        bool has_value = std::strncmp(argv[i], "--", 2) == 0 && std::strchr(argv[i], '=');
        int words = has_value ? 0 : option->words;
        if (i + words >= argc)
            exit_with_fatal_message("Option `%s' requires an argument\n", argv[i]);
        items.push_back({i, words, option->priority});
        i += words;
    }
    std::stable_sort(items.begin(), items.end(),
                     [](const item& a, const item& b) { return a.priority > b.priority; });
    std::vector<char*> sorted;
    for (const item& item : items)
        sorted.insert(sorted.end(), argv + item.first, argv + item.first + 1 + item.words);
    std::copy(sorted.begin(), sorted.end(), argv + 1);
}

// ---- The options that act at once

// Whether the option at POSITION is SHORT_NAME, or at least the first MINIMUM characters of LONG_NAME.
// Sets WORDS to the number of words that the option and its value take.
static bool match_option(const command_line& line, int position, const char* short_name,
                         const char* long_name, size_t minimum, const char** value, int* words)
{
    if (position >= line.argc)
        return false;
    const char* argument = line.argv[position];
    size_t length = std::strcspn(argument, "=");
    bool is_long = long_name && length >= minimum && std::strncmp(argument, long_name, length) == 0;
    if (!is_long && std::strcmp(argument, short_name) != 0)
        return false;
    bool has_value = argument[length] == '=';
    *words = value && !has_value ? 2 : 1;
    if (!value)
        return !has_value;
    *value = has_value ? argument + length + 1 : line.argv[position + 1];
    return *value;
}

static void use_terminal(const char* file)
{
    close(0);
    close(1);
    if (open(file, O_RDWR) != 0)
        exit_with_fatal_message("%s: %s", file, std::strerror(errno));
    if (dup(0) != 1 || !isatty(0))
        exit_with_fatal_message("%s: not a tty", file);
    print_to_stderr("Using %s", ttyname(0));
}

static bool match_display_option(const command_line& line, int position, const char** value,
                                 int* words)
{
    return match_option(line, position, "-d", "--display", 3, value, words) ||
           match_option(line, position, "-display", nullptr, 0, value, words);
}

// Replaces the display option by "-d VALUE", the form that the window system accepts.
static bool rewrite_display_option(command_line& line, int position)
{
    const char* value;
    int words;
    if (!match_display_option(line, position, &value, &words))
        return false;
    if (words == 1) {
        char** longer = static_cast<char**>(std::malloc((size_t(line.argc) + 2) * sizeof(char*)));
        std::copy_n(line.argv, position + 1, longer);
        std::copy(line.argv + position + 1, line.argv + line.argc + 1, longer + position + 2);
        longer[position + 1] = const_cast<char*>(value);
        line.argv = longer;
        ++line.argc;
    }
    static char short_name[] = "-d";
    line.argv[position] = short_name;
    return true;
}

command_line handle_early_options(int argc, char** argv, bool supports_displays)
{
    command_line line{argc, argv, 0};
    const char* terminal = nullptr;
    int words, next = 1;
    bool wants_terminal = false;
    if (match_option(line, next, "-t", "--terminal", 4, &terminal, &words)) {
        use_terminal(terminal);
        wants_terminal = true;
        next += words;
    }
    if (match_option(line, next, "-nw", "--no-windows", 6, nullptr, &words)) {
        wants_terminal = true;
        ++next;
    }
    if (match_option(line, next, "-batch", "--batch", 5, nullptr, &words)) {
        noninteractive = true;
        ++next;
    }
    struct row {
        const char *short_name, *long_name;
        size_t minimum;
    };
    // These options ask for information. Lisp answers them, so they stay on the command line.
    constexpr row questions[] = {{"-help", "--help", 3},       {"-h", nullptr, 0},
                                 {"-?", nullptr, 0},           {"-flags", "--flags", 6},
                                 {"-version", "--version", 3}, {"-V", nullptr, 0}};
    // The display option may precede them.
    const char* display;
    int question = match_display_option(line, next, &display, &words) ? next + words : next;
    for (const row& r : questions)
        if (match_option(line, question, r.short_name, r.long_name, r.minimum, nullptr, &words))
            noninteractive = true;

    initial_console_type = noninteractive ? "stream" : "tty";
    if (supports_displays && !noninteractive && !wants_terminal) {
        display = std::getenv("DISPLAY");
        display_arg_given = rewrite_display_option(line, next);
        if (display_arg_given || (display && *display))
            initial_console_type = "x";
    }
    line.consumed = next - 1;
    return line;
}
