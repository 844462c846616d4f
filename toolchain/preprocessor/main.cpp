#include "premac.hpp"

#include <getopt.h>

bool alternate;
bool mri;
char comment_char;
bool copysource;
bool print_line_number;
bool stats;
bool unreasonable;

static const char* program_name;
static const char program_version[] = "1.0";

[[noreturn]] static void show_usage(FILE* stream, int status)
{
    fprintf(stream,
            "Usage: %s \n"
            "  [-a]      [--alternate]         enter alternate macro mode\n"
            "  [-c char] [--commentchar char]  change the comment character from !\n"
            "  [-d]      [--debug]             print some debugging info\n"
            "  [-h]      [--help]              print this message\n"
            "  [-M]      [--mri]               enter MRI compatibility mode\n"
            "  [-o out]  [--output out]        set the output file\n"
            "  [-p]      [--print]             print line numbers\n"
            "  [-s]      [--copysource]        copy source through as comments \n"
            "  [-u]      [--unreasonable]      allow unreasonable nesting\n"
            "  [-v]      [--version]           print the program version\n"
            "  [-Dname=value]                  create preprocessor variable called name, with "
            "value\n"
            "  [-Ipath]                        add to include path list\n"
            "  [in-file]\n",
            program_name);
    if (status == 0)
        printf("\nReport bugs to bugs@norvik.example\n");
    exit(status);
}

[[noreturn]] static void show_version()
{
    printf("Norvik assembler pre-processor %s\n"
           "Copyright (C) the authors of the Norvik assembler.\n"
           "This program is free software; you may use, change and share it.\n"
           "It comes without any warranty.\n",
           program_version);
    exit(0);
}

static void do_define(std::string_view text)
{
    size_t end = std::min(text.find('='), text.size());
    int value = 1;
    if (end < text.size()) {
        sb expression;
        sb_add_buffer(expression, text.data() + end + 1, text.size() - end - 1);
        exp_get_abs("Invalid expression on command line.\n", 0, expression, value);
    }
    hash_add_to_int_table(vars, text.substr(0, end), value);
}

static void parse_options(int argc, char** argv)
{
    static constexpr option long_options[] = {
        {"alternate", no_argument, nullptr, 'a'},
        {"include", required_argument, nullptr, 'I'},
        {"commentchar", required_argument, nullptr, 'c'},
        {"copysource", no_argument, nullptr, 's'},
        {"debug", no_argument, nullptr, 'd'},
        {"help", no_argument, nullptr, 'h'},
        {"mri", no_argument, nullptr, 'M'},
        {"output", required_argument, nullptr, 'o'},
        {"print", no_argument, nullptr, 'p'},
        {"unreasonable", no_argument, nullptr, 'u'},
        {"version", no_argument, nullptr, 'v'},
        {"define", required_argument, nullptr, 'D'},
        {},
    };
    int letter;
    while ((letter = getopt_long(argc, argv, "I:sdhavc:upo:D:M", long_options, nullptr)) != -1) {
        switch (letter) {
        case 'a':
            alternate = true;
            break;
        case 'c':
            comment_char = *optarg;
            break;
        case 'd':
            stats = true;
            break;
        case 'D':
            do_define(optarg);
            break;
        case 'h':
            printf("%s: Norvik Assembler Macro Preprocessor\n", program_name);
            show_usage(stdout, 0);
        case 'I':
            include_path.push_back(optarg);
            break;
        case 'M':
            mri = true;
            break;
        case 'o':
            keep_output_for(optarg);
            break;
        case 'p':
            print_line_number = true;
            break;
        case 's':
            copysource = true;
            break;
        case 'u':
            unreasonable = true;
            break;
        case 'v':
            show_version();
        default:
            show_usage(stderr, 1);
        }
    }
    if (!comment_char)
        comment_char = mri ? ';' : '!';
}

int main(int argc, char** argv)
{
    program_name = argv[0];
    parse_options(argc, argv);
    macro_init(alternate, mri, exp_get_abs);
    for (int i = optind; i < argc; ++i) {
        if (!new_file(argv[i])) {
            fprintf(stderr, "%s: Can't open input file `%s'.\n", program_name, argv[i]);
            quit(true);
        }
        process_file();
    }
    quit();
}
