// The driver: starts the modules in their order, reads every source file in one pass and has the
// object and the listing written.
#include "conditionals.hpp"
#include "directives.hpp"
#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "listing.hpp"
#include "object_file.hpp"
#include "options.hpp"
#include "sections.hpp"
#include "statements.hpp"

#include <filesystem>
#include <getopt.h>
#include <libiberty/libiberty.h>
#include <macro.hpp>
#include <output_check.hpp>
#include <string>
#include <target_names.hpp>
#include <unistd.h>
#include <utility>
#include <vector>

bool flag_debug;
bool flag_signed_overflow_ok;
bool flag_warn_displacement;
bool flag_keep_locals;
bool flag_mri;
bool flag_readonly_data_in_text;
bool flag_no_warnings;
bool flag_always_generate_output;
bool flag_no_comments;
bool flag_print_statistics;
int listing;

static const char* myname;
static const char* out_file_name = "a.out";
static const char* listing_file_name;
static long start_time;
static char* start_of_heap;

struct defsym {
    std::string name;
    offsetT value;
};
static std::vector<defsym> defsym_list;

void print_version_id()
{
    static bool printed;
    if (std::exchange(printed, true))
        return;
    fprintf(stderr, "Norvik assembler version %s (%s), using BFD version %s\n", KODA_VERSION,
            target_alias, BFD_LIBRARY_VERSION);
}

static void show_usage(FILE* stream)
{
    fprintf(stream, "Usage: %s [option...] [asmfile...]\n", myname);
    fputs("Options:\n"
          "-a[sub-option...]\tturn on listings\n"
          "  Sub-options [default hls]:\n"
          "  c\tomit false conditionals\n"
          "  d\tomit debugging directives\n"
          "  h\tinclude high-level source\n"
          "  l\tinclude assembly\n"
          "  n\tomit forms processing\n"
          "  s\tinclude symbols\n"
          "  =file set listing file name (must be last sub-option)\n"
          "-D\t\t\tproduce assembler debugging messages\n"
          "--defsym SYM=VAL\tdefine symbol SYM to given value\n"
          "-f\t\t\tskip whitespace and comment preprocessing\n"
          "--help\t\t\tshow this message and exit\n"
          "-I DIR\t\t\tadd DIR to search list for .include directives\n"
          "-J\t\t\tdon't warn about signed overflow\n"
          "-K\t\t\twarn when differences altered for long displacements\n"
          "-L\t\t\tkeep local symbols (starting with `L')\n"
          "-M,--mri\t\tassemble in MRI compatibility mode\n"
          "-nocpp\t\t\tignored\n"
          "-o OBJFILE\t\tname the object-file output OBJFILE (default a.out)\n"
          "-R\t\t\tfold data section into text section\n"
          "--statistics\t\tprint various measured statistics from execution\n"
          "--version\t\tprint assembler version number and exit\n"
          "-W\t\t\tsuppress warnings\n"
          "--itbl INSTTBL\t\textend instruction set to include instructions\n"
          "\t\t\tmatching the specifications defined in file INSTTBL\n"
          "-w\t\t\tignored\n"
          "-X\t\t\tignored\n"
          "-Z\t\t\tgenerate object file even after errors\n",
          stream);
    md_show_usage(stream);
    fprintf(stream, "\nReport bugs to %s\n", BUG_REPORT_ADDRESS);
}

enum long_option {
    OPTION_HELP = 150,
    OPTION_NOCPP,
    OPTION_STATISTICS,
    OPTION_VERSION,
    OPTION_DUMPCONFIG,
    OPTION_VERBOSE,
    OPTION_EMULATION,
    OPTION_DEFSYM,
    OPTION_INSTTBL,
};

static constexpr option long_options[] = {
    {"help", no_argument, nullptr, OPTION_HELP},
    {"mri", no_argument, nullptr, 'M'},
    {"nocpp", no_argument, nullptr, OPTION_NOCPP},
    {"statistics", no_argument, nullptr, OPTION_STATISTICS},
    {"version", no_argument, nullptr, OPTION_VERSION},
    {"dump-config", no_argument, nullptr, OPTION_DUMPCONFIG},
    {"verbose", no_argument, nullptr, OPTION_VERBOSE},
    {"emulation", required_argument, nullptr, OPTION_EMULATION},
    {"defsym", required_argument, nullptr, OPTION_DEFSYM},
    {"itbl", required_argument, nullptr, OPTION_INSTTBL},
    {nullptr, no_argument, nullptr, 0},
};

static void parse_listing_option(const char* letters)
{
    constexpr struct {
        char letter;
        listing_letter bit;
    } known[] = {{'l', LISTING_LISTING}, {'s', LISTING_SYMBOLS}, {'n', LISTING_NOFORM},
                 {'h', LISTING_HLL},     {'d', LISTING_NODEBUG}, {'c', LISTING_NOCOND}};
    for (; letters && *letters; ++letters) {
        if (*letters == '=') {
            listing_file_name = letters + 1;
            break;
        }
        int bit = 0;
        for (const auto& k : known)
            if (k.letter == *letters)
                bit = k.bit;
        if (!bit)
            koda_fatal("invalid listing option `%c'", *letters);
        listing |= bit;
    }
    if (!listing)
        listing = LISTING_DEFAULT;
}

static void parse_defsym(const char* text)
{
    const char* equal = strchr(text, '=');
    if (!equal)
        koda_fatal("bad defsym; format is --defsym name=value");
    defsym_list.push_back(
        {std::string(text, equal), offsetT(uint32_t(strtol(equal + 1, nullptr, 0)))});
}

static void print_version()
{
    printf(
        "Norvik assembler %s\n"
        "Copyright 2026 the Norvik developers\n"
        "This program is free software; you may redistribute it under the terms of its licence.\n"
        "This program has absolutely no warranty.\n"
        "This assembler was configured for a target of `%s'.\n",
        KODA_VERSION, target_alias);
    xexit(0);
}

static void dump_config()
{
    fprintf(stderr, "alias = %s\ncanonical = %s\ncpu-type = %s\nbfd-target = %s\n", target_alias,
            target_alias, "i386", library_target);
    xexit(0);
}

// The standard input has no name.
static std::string source_name(const char* argument)
{
    return strcmp(argument, "-") == 0 ? "" : argument;
}

static void handle_option(int option, std::vector<std::string>* files)
{
    switch (option) {
    case 1:
        files->push_back(source_name(optarg));
        break;
    case 'a':
        parse_listing_option(optarg);
        break;
    case 'D':
        flag_debug = true;
        break;
    case 'f':
        flag_no_comments = true;
        break;
    case 'I':
        add_include_dir(optarg);
        break;
    case 'J':
        flag_signed_overflow_ok = true;
        break;
    case 'K':
        flag_warn_displacement = true;
        break;
    case 'L':
        flag_keep_locals = true;
        break;
    case 'M':
        flag_mri = true;
        break;
    case 'o':
        out_file_name = optarg;
        break;
    case 'R':
        flag_readonly_data_in_text = true;
        break;
    case 'W':
        flag_no_warnings = true;
        break;
    case 'Z':
        flag_always_generate_output = true;
        break;
    case 'v':
    case OPTION_VERBOSE:
        print_version_id();
        break;
    case 'w':
    case 'X':
    case OPTION_NOCPP:
        break;
    case 't':
    case OPTION_INSTTBL:
        fprintf(stderr, "Failed to read instruction table %s\n", optarg);
        xexit(1);
    case OPTION_HELP:
        show_usage(stdout);
        xexit(0);
    case OPTION_STATISTICS:
        flag_print_statistics = true;
        break;
    case OPTION_VERSION:
        print_version();
        break;
    case OPTION_DUMPCONFIG:
        dump_config();
        break;
    case OPTION_EMULATION:
        koda_fatal("emulations not handled in this configuration");
    case OPTION_DEFSYM:
        parse_defsym(optarg);
        break;
    default:
        if (option == '?' || !md_parse_option(option))
            xexit(1);
    }
}

// Returns the source files.
static std::vector<std::string> parse_args(int argc, char** argv)
{
    std::vector<std::string> files;
    std::string short_options = std::string("-JKLMRWZfa::DI:o:vwXt:") + md_shortopts;
    int option;
    while ((option = getopt_long_only(argc, argv, short_options.c_str(), long_options, nullptr)) !=
           -1)
        handle_option(option, &files);
    // What follows "--".
    for (; optind < argc; ++optind)
        files.push_back(source_name(argv[optind]));
    return files;
}

static void dump_statistics()
{
    long run_time = get_run_time() - start_time;
    fprintf(stderr, "%s: total time in assembly: %ld.%06ld\n", myname, run_time / 1000000,
            run_time % 1000000);
    fprintf(stderr, "%s: data size %ld\n", myname,
            long(static_cast<char*>(sbrk(0)) - start_of_heap));
    subsegs_print_statistics(stderr);
    write_print_statistics();
    symbol_print_statistics(stderr);
    read_print_statistics(stderr);
    i386_print_statistics(stderr);
}

// The macro engine's way to the value of an expression.
static int macro_expr(const char* message, int index, sb& text, int& value)
{
    sb_terminate(text);
    char* saved = std::exchange(input_line_pointer, text.ptr + index);
    expressionS result;
    expression(&result);
    if (result.X_op != O_constant)
        koda_bad("%s", message);
    value = result.X_add_number;
    return int(std::exchange(input_line_pointer, saved) - text.ptr);
}

// Whether the file of the object's name is none of this run: when it fails, an older one goes, too.
static bool output_is_stale;

static void remove_stale_output()
{
    if (output_is_stale)
        remove_output(out_file_name);
}

void spare_sources(const std::vector<std::string>& files)
{
    for (const char* output : {out_file_name, listing_file_name})
        if (std::string input = output ? overwritten_input(output, files) : ""; !input.empty()) {
            output_is_stale = false;
            koda_fatal("the output `%s' would overwrite the source %s", output, input.c_str());
        }
}

static void check_outputs(const std::vector<std::string>& files)
{
    spare_sources(files.empty() ? std::vector<std::string>{""} : files); // "" is the standard input
    std::error_code problem;
    if (listing_file_name && strcmp(listing_file_name, out_file_name) == 0 &&
        !std::filesystem::is_other(out_file_name, problem)) // such as /dev/null
        koda_fatal("the listing would overwrite the object `%s'", out_file_name);
}

static void make_sections()
{
    text_section = subseg_new(".text", 0);
    data_section = subseg_new(".data", 0);
    bss_section = subseg_new(".bss", 0);
    flagword applicable = bfd_applicable_section_flags(stdoutput);
    bfd_set_section_flags(
        text_section, applicable & (SEC_ALLOC | SEC_LOAD | SEC_RELOC | SEC_CODE | SEC_READONLY));
    bfd_set_section_flags(data_section, applicable & (SEC_ALLOC | SEC_LOAD | SEC_RELOC));
    bfd_set_section_flags(bss_section, applicable & SEC_ALLOC);
    seg_info(bss_section)->bss = true;
    subseg_get(BFD_ABS_SECTION_NAME);
    subseg_get(BFD_UND_SECTION_NAME);
    reg_section = subseg_get("*VASK `reg' section*");
    expr_section = subseg_get("*VASK `expr' section*");
    subseg_set(text_section, 0);
}

static void perform_an_assembly_pass(const std::vector<std::string>& files)
{
    make_sections();
    md_begin();
    elf_begin();
    for (const std::string& file : files)
        read_a_source_file(file.c_str());
    if (files.empty())
        read_a_source_file("");
}

int main(int argc, char** argv)
{
    start_time = get_run_time();
    start_of_heap = static_cast<char*>(sbrk(0));
    myname = argv[0];
    xmalloc_set_program_name(myname);
    hex_init();
    bfd_init();
    bfd_set_error_program_name(myname);
    catch_library_messages();
    symbol_begin();
    frag_init();
    subsegs_begin();

    std::vector<std::string> files = parse_args(argc, argv);
    check_outputs(files);
    read_begin();
    input_scrub_begin();
    if (flag_print_statistics)
        xatexit(dump_statistics);
    macro_init(false, flag_mri, macro_expr);

    xatexit(remove_stale_output);
    output_file_create(out_file_name);
    output_is_stale = true;
    // The first of several definitions of a symbol counts.
    for (const defsym& entry : defsym_list)
        if (!symbol_find(entry.name.c_str()))
            symbol_table_insert(
                symbol_new(entry.name.c_str(), absolute_section, entry.value, &zero_address_frag));

    perform_an_assembly_pass(files);
    cond_finish_check(-1);
    bool complete = seen_at_least_1_file() && (flag_always_generate_output || !had_errors());
    if (complete)
        write_object_file();
    bool listed = listing_print(listing_file_name);
    if (complete)
        output_file_close(out_file_name);
    output_is_stale = !complete || (!flag_always_generate_output && had_errors());
    input_scrub_end();
    xexit(had_errors() || !listed ? 1 : 0);
}
