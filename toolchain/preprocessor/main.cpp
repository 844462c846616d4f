#include "premac.hpp"

#include <algorithm>
#include <getopt.h>
#include <legal_notice.hpp>
#include <standard_streams.hpp>

bool alternate;
bool mri;
char comment_char;
bool copysource;
bool print_line_number;
bool stats;
bool unreasonable;

static const char* program_name;
static const char program_version[] = "1.0";

static void show_version(const char*)
{
    printf("Norvik assembler pre-processor %s\n%s", program_version, legal_notice);
    exit(0);
}

static void do_define(const char* argument)
{
    std::string_view text = argument;
    size_t end = std::min(text.find('='), text.size());
    int value = 1;
    if (end < text.size()) {
        sb expression;
        sb_add_buffer(expression, text.data() + end + 1, text.size() - end - 1);
        check_end(exp_get_abs("Invalid expression on command line.\n", 0, expression, value),
                  expression);
    }
    hash_add_to_int_table(vars, text.substr(0, end), value);
}

template <bool& flag> static void set(const char*)
{
    flag = true;
}

static void show_help(const char*);

struct option_row {
    char letter;
    const char* name;
    int argument;
    void (*apply)(const char* argument);
    const char* help;
};

static constexpr option_row options[] = {
    {'a', "alternate", no_argument, set<alternate>,
     "  [-a]      [--alternate]         enter alternate macro mode\n"},
    {'c', "commentchar", required_argument, [](const char* text) { comment_char = *text; },
     "  [-c char] [--commentchar char]  change the comment character from !\n"
     "                                  (-c '#' for output that koda reads)\n"},
    {'d', "debug", no_argument, set<stats>,
     "  [-d]      [--debug]             print some debugging info\n"},
    {'h', "help", no_argument, show_help, "  [-h]      [--help]              print this message\n"},
    {'M', "mri", no_argument, set<mri>,
     "  [-M]      [--mri]               enter MRI compatibility mode\n"},
    {'o', "output", required_argument, keep_output_for,
     "  [-o out]  [--output out]        set the output file\n"},
    {'p', "print", no_argument, set<print_line_number>,
     "  [-p]      [--print]             print line numbers\n"},
    {'s', "copysource", no_argument, set<copysource>,
     "  [-s]      [--copysource]        copy source through as comments \n"},
    {'u', "unreasonable", no_argument, set<unreasonable>,
     "  [-u]      [--unreasonable]      allow unreasonable nesting\n"},
    {'v', "version", no_argument, show_version,
     "  [-v]      [--version]           print the program version\n"},
    {'D', "define", required_argument, do_define,
     "  [-Dname=value]                  create preprocessor variable called name, with value\n"
     "            [--define name=value] the same\n"},
    {'I', "include", required_argument, [](const char* path) { include_path.push_back(path); },
     "  [-Ipath]                        add to include path list\n"
     "            [--include path]      the same\n"},
};

static void show_usage(FILE* stream)
{
    fprintf(stream, "Usage: %s \n", program_name);
    for (const option_row& row : options)
        fputs(row.help, stream);
    fputs("  [in-file]\n", stream);
}

static void show_help(const char*)
{
    printf("%s: Norvik Assembler Macro Preprocessor\n", program_name);
    show_usage(stdout);
    printf("\nReport bugs to bugs@norvik.example\n");
    exit(0);
}

static void parse_options(int argc, char** argv)
{
    std::string letters;
    std::vector<option> names;
    for (const option_row& row : options) {
        letters.append(1, row.letter).append(row.argument == required_argument ? ":" : "");
        names.push_back({row.name, row.argument, nullptr, row.letter});
    }
    names.push_back({});
    int letter;
    while ((letter = getopt_long(argc, argv, letters.c_str(), names.data(), nullptr)) != -1) {
        const auto row = std::ranges::find(options, letter, &option_row::letter);
        if (row == std::end(options)) {
            show_usage(stderr);
            exit(1);
        }
        row->apply(optarg);
    }
    if (!comment_char)
        comment_char = mri ? ';' : '!';
}

int main(int argc, char** argv)
{
    program_name = argv[0];
    protect_standard_streams();
    parse_options(argc, argv);
    macro_init(alternate, mri, exp_get_abs);
    // An error removes the output, so first make sure that it is none of the inputs.
    for (int i = optind; i < argc; ++i)
        check_input(argv[i]);
    if (optind == argc && replaces_text()) {
        fprintf(stderr, "%s: No input file.\n", program_name);
        return 1;
    }
    for (int i = optind; i < argc; ++i) {
        if (!new_file(argv[i])) {
            // Don't call fatal() here: it removes the output file. If the user swapped the names
            // and typed `premac -o in.s out.s', it would remove the source, in.s.
            fprintf(stderr, "%s: Can't open input file `%s'.\n", program_name, argv[i]);
            return 1;
        }
        process_file();
    }
    report_open_conditionals();
    quit();
}
