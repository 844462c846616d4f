// Parses the command line. The table `options` describes all options except those of the target.
#include "options.hpp"

#include "directives.hpp"
#include "i386/target.hpp"
#include "messages.hpp"
#include "object_library.hpp"
#include "statements.hpp"

#include <cstring>
#include <getopt.h>
#include <legal_notice.hpp>
#include <libiberty/libiberty.h>
#include <target_names.hpp>
#include <utility>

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
const char* out_file_name = "a.out";
const char* listing_file_name;
std::vector<defsym> defsym_list;

static const char* myname;

// ---- Actions of options

template <bool& flag> static void set(const char*)
{
    flag = true;
}

static void ignored(const char*) {}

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
    char* end;
    long value = strtol(equal + 1, &end, 0);
    if (*end)
        koda_fatal("bad defsym; `%s' is not a number", equal + 1);
    if (value < INT32_MIN || value > UINT32_MAX)
        koda_fatal("bad defsym; `%s' has more than 32 bits", equal + 1);
    defsym_list.push_back({std::string(text, equal), offsetT(uint32_t(value))});
}

static void set_output(const char* name)
{
    if (name[0] == '-' && name[1])
        koda_fatal("-o needs a file name, not `%s'", name);
    out_file_name = name;
}

void print_version_id()
{
    static bool printed;
    if (std::exchange(printed, true))
        return;
    fprintf(stderr, "Norvik assembler version %s (%s), using BFD version %s\n", KODA_VERSION,
            target_alias, BFD_LIBRARY_VERSION);
}

static void print_version(const char*)
{
    printf("Norvik assembler %s\n%sThis assembler was configured for a target of `%s'.\n",
           KODA_VERSION, legal_notice, target_alias);
    xexit(0);
}

static void dump_config(const char*)
{
    fprintf(stderr, "alias = %s\ncanonical = %s\ncpu-type = i386\nbfd-target = %s\n", target_alias,
            target_alias, library_target);
    xexit(0);
}

static void refuse_instruction_table(const char* name)
{
    fprintf(stderr, "Failed to read instruction table %s\n", name);
    xexit(1);
}

static void refuse_emulation(const char*)
{
    koda_fatal("emulations not handled in this configuration");
}

static void show_help(const char*);

// ---- The options

struct option_row {
    char letter;      // 0: the option has only a name
    const char* name; // null: the option has only a letter
    int argument;
    void (*apply)(const char* argument);
    const char* help; // as printed; may be empty
};

static constexpr option_row options[] = {
    {'a', nullptr, optional_argument, parse_listing_option,
     "-a[sub-option...]\tturn on listings\n"
     "  Sub-options [default hls]:\n"
     "  c\tomit false conditionals\n"
     "  d\tomit debugging directives\n"
     "  h\tinclude high-level source\n"
     "  l\tinclude assembly\n"
     "  n\tomit forms processing\n"
     "  s\tinclude symbols\n"
     "  =file set listing file name (must be last sub-option)\n"},
    {'D', nullptr, no_argument, set<flag_debug>, "-D\t\t\tproduce assembler debugging messages\n"},
    {0, "dump-config", no_argument, dump_config, ""},
    {0, "defsym", required_argument, parse_defsym,
     "--defsym SYM=VAL\tdefine symbol SYM to given value\n"},
    {0, "emulation", required_argument, refuse_emulation, ""},
    {'f', nullptr, no_argument, set<flag_no_comments>,
     "-f\t\t\tskip whitespace and comment preprocessing\n"},
    {0, "help", no_argument, show_help, "--help\t\t\tshow this message and exit\n"},
    {'I', nullptr, required_argument, add_include_dir,
     "-I DIR\t\t\tadd DIR to search list for .include directives\n"},
    {'J', nullptr, no_argument, set<flag_signed_overflow_ok>,
     "-J\t\t\tdon't warn about signed overflow\n"},
    {'K', nullptr, no_argument, set<flag_warn_displacement>,
     "-K\t\t\twarn when differences altered for long displacements\n"},
    {'L', nullptr, no_argument, set<flag_keep_locals>,
     "-L\t\t\tkeep local symbols (starting with `L')\n"},
    {'M', "mri", no_argument, set<flag_mri>, "-M,--mri\t\tassemble in MRI compatibility mode\n"},
    {0, "nocpp", no_argument, ignored, "-nocpp\t\t\tignored\n"},
    {'o', nullptr, required_argument, set_output,
     "-o OBJFILE\t\tname the object-file output OBJFILE (default a.out)\n"},
    {'R', nullptr, no_argument, set<flag_readonly_data_in_text>,
     "-R\t\t\tfold data section into text section\n"},
    {0, "statistics", no_argument, set<flag_print_statistics>,
     "--statistics\t\tprint various measured statistics from execution\n"},
    {0, "version", no_argument, print_version,
     "--version\t\tprint assembler version number and exit\n"},
    {'v', "verbose", no_argument, [](const char*) { print_version_id(); }, ""},
    {'W', nullptr, no_argument, set<flag_no_warnings>, "-W\t\t\tsuppress warnings\n"},
    {'t', "itbl", required_argument, refuse_instruction_table,
     "--itbl INSTTBL\t\textend instruction set to include instructions\n"
     "\t\t\tmatching the specifications defined in file INSTTBL\n"},
    {'w', nullptr, no_argument, ignored, "-w\t\t\tignored\n"},
    {'X', nullptr, no_argument, ignored, "-X\t\t\tignored\n"},
    {'Z', nullptr, no_argument, set<flag_always_generate_output>,
     "-Z\t\t\tgenerate object file even after errors\n"},
};

static void show_help(const char*)
{
    printf("Usage: %s [option...] [asmfile...]\nOptions:\n", myname);
    for (const option_row& row : options)
        fputs(row.help, stdout);
    md_show_usage(stdout);
    printf("\nReport bugs to %s\n", BUG_REPORT_ADDRESS);
    xexit(0);
}

// ---- Parsing

// The name "" means the standard input.
static std::string source_name(const char* argument)
{
    return strcmp(argument, "-") == 0 ? "" : argument;
}

// getopt returns the letter of a short option, and first_code + row number for a long one.
constexpr int first_code = 256;

static const option_row* row_of(int code)
{
    for (const option_row& row : options)
        if (row.letter == code || &row - options == code - first_code)
            return &row;
    return nullptr;
}

std::vector<std::string> parse_args(int argc, char** argv)
{
    myname = argv[0];
    std::string letters = "-"; // makes getopt return sources in order, with code 1
    std::vector<option> names;
    for (const option_row& row : options) {
        // For getopt, two colons after a letter mean that its argument is optional.
        if (row.letter)
            letters.append(1, row.letter).append(size_t(row.argument), ':');
        if (row.name)
            names.push_back({row.name, row.argument, nullptr, first_code + int(&row - options)});
    }
    letters += md_shortopts;
    names.push_back({});

    std::vector<std::string> files;
    int code;
    while ((code = getopt_long_only(argc, argv, letters.c_str(), names.data(), nullptr)) != -1) {
        if (code == 1)
            files.push_back(source_name(optarg));
        else if (const option_row* row = row_of(code))
            row->apply(optarg);
        else if (code == '?' || !md_parse_option(code))
            xexit(1);
    }
    // All arguments after "--" are sources.
    for (; optind < argc; ++optind)
        files.push_back(source_name(argv[optind]));
    return files;
}
