// Parses the command line. One table describes all options and their help texts. Many options only
// set a field; files, libraries and scripts are handled immediately, since their order matters.

#include "options.hpp"

#include "emulation.hpp"
#include "file_search.hpp"
#include "messages.hpp"
#include "script_grammar.hpp"
#include "statements.hpp"

#include <cctype>
#include <cstring>
#include <getopt.h>
#include <legal_notice.hpp>
#include <sys/stat.h>

namespace {

bool group_open;
const char* default_dirlist; // set by -Y

// ---- Actions of options

void shared_library_control(const char* keyword)
{
    if (strcmp(keyword, "archive") == 0)
        config.dynamic_link = false;
    else if (strcmp(keyword, "shared") == 0 || strcmp(keyword, "default") == 0)
        config.dynamic_link = true;
    else
        fatal("%P%F: unrecognized -a option `%s'\n", keyword);
}

void gpsize(const char* text)
{
    char* end;
    state.g_switch_value = int(strtoul(text, &end, 0));
    if (*end)
        fatal("%P%F: invalid number `%s'\n", text);
}

void unpaged(const char*)
{
    config.magic_demand_paged = false;
    config.dynamic_link = false;
}

void unpaged_writable(const char*)
{
    unpaged(nullptr);
    config.text_read_only = false;
}

void relocateable(const char*)
{
    command_line.relocateable = true;
    config.build_constructors = false;
    unpaged_writable(nullptr);
}

void relocateable_with_constructors(const char*)
{
    relocateable(nullptr);
    config.build_constructors = true;
}

void append_path(std::string& paths, const char* path)
{
    if (!paths.empty())
        paths += ':';
    paths += path;
}

void add_rpath(const char* path)
{
    append_path(command_line.rpath, path);
}

void just_symbols(const char* name)
{
    struct stat found;
    if (stat(name, &found) == 0 && !S_ISDIR(found.st_mode))
        lang_add_input_file(name, lang_input_file_is_symbols_only_enum);
    else
        add_rpath(name);
}

void use_shared(const char*)
{
    config.dynamic_link = true;
}

void use_archives(const char*)
{
    config.dynamic_link = false;
}

void start_group(const char*)
{
    if (group_open) {
        einfo("%P: may not nest groups (--help for usage)\n");
        xexit(1);
    }
    lang_enter_group();
    group_open = true;
}

void end_group(const char*)
{
    if (!group_open) {
        einfo("%P: group ended before it began (--help for usage)\n");
        xexit(1);
    }
    lang_leave_group();
    group_open = false;
}

void sunos_assertion(const char* keyword)
{
    for (const char* known : {"definitions", "nodefinitions", "nosymbolic", "pure-text"})
        if (strcmp(keyword, known) == 0)
            return;
    fatal("%P%F: unrecognized -assert option `%s'\n", keyword);
}

void defsym(const char* text)
{
    lex_string = text;
    lex_redirect(text);
    yyparse(input_defsym);
    lex_string = nullptr;
}

void set_section_start(const char* section, const char* text)
{
    char* end;
    unsigned long address = strtoul(text, &end, 16);
    if (*end || end == text || address > 0xffffffff)
        fatal("%P%F: invalid hex number `%s'\n", text);
    lang_section_start(section, exp_intop(addressT(address)));
}

void print_version(const char*)
{
    info_msg("Norvik tether %s\n%s", TETHER_VERSION, legal_notice);
    print_supported_emulations();
    xexit(0);
}

void verbose(const char*)
{
    tetherversion(true);
    state.version_printed = true;
    state.trace_file_tries = true;
}

void shared(const char*)
{
    command_line.shared = true;
}

void force_common(const char*)
{
    command_line.force_common_definition = true;
}

void keep_output(const char*)
{
    state.force_make_executable = true;
}

void sort_common(const char*)
{
    config.sort_common = true;
}

void ignored(const char*) {}

void help(const char*);

// ---- The options

enum dash_kind { ONE_DASH, TWO_DASHES, NO_HELP };

struct tether_option {
    const char* name; // null: the option has only a letter
    char shortopt;
    const char* arg; // the argument's name in the help, may be empty; null: no argument
    dash_kind control;
    const char* doc; // the help text; null: the help adds this row's names to the row above
    void (*action)(const char* argument);
};

const tether_option tether_options[] = {
    {nullptr, 'a', "KEYWORD", ONE_DASH, "Shared library control for HP/UX compatibility",
     shared_library_control},
    {"architecture", 'A', "ARCH", TWO_DASHES, "Set architecture", tetherfile_add_arch},
    {"format", 'b', "TARGET", TWO_DASHES, "Specify target for following input files",
     lang_add_target},
    {"mri-script", 'c', "FILE", TWO_DASHES, "Read MRI format linker script",
     [](const char* a) { parse_script_file(a, input_mri_script); }},
    {"dc", 'd', nullptr, ONE_DASH, "Force common symbols to be defined", force_common},
    {"dp", 0, nullptr, ONE_DASH, nullptr, force_common},
    {"entry", 'e', "ADDRESS", TWO_DASHES, "Set start address",
     [](const char* a) { lang_add_entry(a, true); }},
    {"export-dynamic", 'E', nullptr, TWO_DASHES, "Export all dynamic symbols",
     [](const char*) { command_line.export_dynamic = true; }},
    {"auxiliary", 'f', "SHLIB", TWO_DASHES, "Auxiliary filter for shared object symbol table",
     [](const char* a) { command_line.auxiliary_filters.push_back(a); }},
    {"filter", 'F', "SHLIB", TWO_DASHES, "Filter for shared object symbol table",
     [](const char* a) { command_line.filter_shlib = a; }},
    {nullptr, 'g', nullptr, ONE_DASH, "Ignored", ignored},
    {"gpsize", 'G', "SIZE", TWO_DASHES, "Small data size (if no size, same as --shared)", gpsize},
    {"soname", 'h', "FILENAME", ONE_DASH, "Set internal name of shared library",
     [](const char* a) { command_line.soname = a; }},
    {"library", 'l', "LIBNAME", TWO_DASHES, "Search for library LIBNAME",
     [](const char* a) { lang_add_input_file(a, lang_input_file_is_l_enum); }},
    {"library-path", 'L', "DIRECTORY", TWO_DASHES, "Add DIRECTORY to library search path",
     [](const char* a) { tetherfile_add_library_path(a, true); }},
    {nullptr, 'm', "EMULATION", ONE_DASH, "Set emulation", ignored}, // read by get_emulation()
    {"print-map", 'M', nullptr, TWO_DASHES, "Print map file on standard output",
     [](const char*) { config.map_filename = "-"; }},
    {"nmagic", 'n', nullptr, TWO_DASHES, "Do not page align data", unpaged},
    {"omagic", 'N', nullptr, TWO_DASHES, "Do not page align data, do not make text readonly",
     unpaged_writable},
    {"output", 'o', "FILE", TWO_DASHES, "Set output file name",
     [](const char* a) {
         if (*a == '-') // as in -no-pie, which is read as -n -o -pie
             fatal("%P%F: -o needs a file name, not `%s'\n", a);
         lang_add_output(a, false);
     }},
    {nullptr, 'O', "", ONE_DASH, "Ignored", ignored},
    {"relocateable", 'r', nullptr, TWO_DASHES, "Generate relocateable output", relocateable},
    {nullptr, 'i', nullptr, ONE_DASH, nullptr, relocateable},
    {"just-symbols", 'R', "FILE", TWO_DASHES, "Just link symbols (if directory, same as --rpath)",
     just_symbols},
    {"strip-all", 's', nullptr, TWO_DASHES, "Strip all symbols",
     [](const char*) { link_info.strip = strip_all; }},
    {"strip-debug", 'S', nullptr, TWO_DASHES, "Strip debugging symbols",
     [](const char*) { link_info.strip = strip_debugger; }},
    {"trace", 't', nullptr, TWO_DASHES, "Trace file opens",
     [](const char*) { state.trace_files = true; }},
    {"script", 'T', "FILE", TWO_DASHES, "Read linker script",
     [](const char* a) { parse_script_file(a, input_script); }},
    {"undefined", 'u', "SYMBOL", TWO_DASHES, "Start with undefined reference to SYMBOL",
     tetherlang_add_undef},
    {"version", 0, nullptr, TWO_DASHES, "Print version information", print_version},
    {nullptr, 'v', nullptr, ONE_DASH, nullptr,
     [](const char*) {
         tetherversion(false);
         state.version_printed = true;
     }},
    {nullptr, 'V', nullptr, ONE_DASH, "Print version and emulation information",
     [](const char*) {
         tetherversion(true);
         state.version_printed = true;
     }},
    {"discard-all", 'x', nullptr, TWO_DASHES, "Discard all local symbols",
     [](const char*) { link_info.discard = discard_all; }},
    {"discard-locals", 'X', nullptr, TWO_DASHES, "Discard temporary local symbols",
     [](const char*) { link_info.discard = discard_l; }},
    {"trace-symbol", 'y', "SYMBOL", TWO_DASHES, "Trace mentions of SYMBOL", add_ysym},
    {nullptr, 'Y', "PATH", ONE_DASH, "Default search path for Solaris compatibility",
     [](const char* a) { default_dirlist = strncmp(a, "P,", 2) == 0 ? a + 2 : a; }},
    {nullptr, 'z', "KEYWORD", ONE_DASH, "Ignored for Solaris compatibility", ignored},
    {"start-group", '(', nullptr, TWO_DASHES, "Start a group", start_group},
    {"end-group", ')', nullptr, TWO_DASHES, "End a group", end_group},
    {"assert", 0, "KEYWORD", ONE_DASH, "Ignored for SunOS compatibility", sunos_assertion},
    {"Bdynamic", 0, nullptr, ONE_DASH, "Link against shared libraries", use_shared},
    {"dy", 0, nullptr, ONE_DASH, nullptr, use_shared},
    {"call_shared", 0, nullptr, ONE_DASH, nullptr, use_shared},
    {"Bstatic", 0, nullptr, ONE_DASH, "Do not link against shared libraries", use_archives},
    {"dn", 0, nullptr, ONE_DASH, nullptr, use_archives},
    {"non_shared", 0, nullptr, ONE_DASH, nullptr, use_archives},
    {"static", 0, nullptr, ONE_DASH, nullptr, use_archives},
    {"Bsymbolic", 0, nullptr, ONE_DASH, "Bind global references locally",
     [](const char*) { link_info.symbolic = true; }},
    {"cref", 0, nullptr, TWO_DASHES, "Output cross reference table",
     [](const char*) {
         command_line.cref = true;
         link_info.notice_all = true;
     }},
    {"defsym", 0, "SYMBOL=EXPRESSION", TWO_DASHES, "Define a symbol", defsym},
    {"dynamic-linker", 0, "PROGRAM", TWO_DASHES, "Set the dynamic linker to use",
     [](const char* a) { command_line.interpreter = a; }},
    {"EB", 0, nullptr, ONE_DASH, "Link big-endian objects",
     [](const char*) { command_line.endian = ENDIAN_BIG; }},
    {"EL", 0, nullptr, ONE_DASH, "Link little-endian objects",
     [](const char*) { command_line.endian = ENDIAN_LITTLE; }},
    {"embedded-relocs", 0, nullptr, TWO_DASHES, "Generate embedded relocs", ignored},
    {"force-exe-suffix", 0, nullptr, TWO_DASHES, "Force generation of file with .exe suffix",
     [](const char*) { command_line.force_exe_suffix = true; }},
    {"help", 0, nullptr, TWO_DASHES, "Print option help", help},
    {"Map", 0, "FILE", ONE_DASH, "Write a map file",
     [](const char* a) { config.map_filename = a; }},
    {"no-keep-memory", 0, nullptr, TWO_DASHES, "Use less memory and more disk I/O",
     [](const char*) { link_info.keep_memory = false; }},
    {"no-whole-archive", 0, nullptr, TWO_DASHES, "Turn off --whole-archive",
     [](const char*) { state.whole_archive = false; }},
    {"noinhibit-exec", 0, nullptr, TWO_DASHES, "Create an output file even if errors occur",
     keep_output},
    {"noinhibit_exec", 0, nullptr, NO_HELP, nullptr, keep_output},
    {"oformat", 0, "TARGET", TWO_DASHES, "Specify target of output file",
     [](const char* a) { lang_add_output_format(a, nullptr, nullptr, false); }},
    {"qmagic", 0, nullptr, ONE_DASH, "Ignored for Linux compatibility", ignored},
    {"Qy", 0, nullptr, ONE_DASH, "Ignored for SVR4 compatibility", ignored},
    {"relax", 0, nullptr, TWO_DASHES, "Relax branches on certain targets",
     [](const char*) { command_line.relax = true; }},
    {"retain-symbols-file", 0, "FILE", TWO_DASHES, "Keep only symbols listed in FILE",
     add_keepsyms_file},
    {"rpath", 0, "PATH", ONE_DASH, "Set runtime shared library search path", add_rpath},
    {"rpath-link", 0, "PATH", ONE_DASH, "Set link time shared library search path",
     [](const char* a) { append_path(command_line.rpath_link, a); }},
    {"shared", 0, nullptr, ONE_DASH, "Create a shared library", shared},
    {"Bshareable", 0, nullptr, ONE_DASH, nullptr, shared},
    {"sort-common", 0, nullptr, TWO_DASHES, "Sort common symbols by size", sort_common},
    {"sort_common", 0, nullptr, NO_HELP, nullptr, sort_common},
    {"split-by-file", 0, nullptr, TWO_DASHES, "Split output sections for each file",
     [](const char*) { config.split_by_file = true; }},
    {"split-by-reloc", 0, "COUNT", TWO_DASHES, "Split output sections every COUNT relocs",
     [](const char* a) { config.split_by_reloc = unsigned(atoi(a)); }},
    {"stats", 0, nullptr, TWO_DASHES, "Print memory usage statistics",
     [](const char*) { config.stats = true; }},
    {"traditional-format", 0, nullptr, TWO_DASHES, "Use same format as native linker",
     [](const char*) { link_info.traditional_format = true; }},
    {"Tbss", 0, "ADDRESS", ONE_DASH, "Set address of .bss section",
     [](const char* a) { set_section_start(".bss", a); }},
    {"Tdata", 0, "ADDRESS", ONE_DASH, "Set address of .data section",
     [](const char* a) { set_section_start(".data", a); }},
    {"Ttext", 0, "ADDRESS", ONE_DASH, "Set address of .text section",
     [](const char* a) { set_section_start(".text", a); }},
    {"Ur", 0, nullptr, ONE_DASH, "Build global constructor/destructor tables",
     relocateable_with_constructors},
    {"verbose", 0, nullptr, TWO_DASHES, "Output lots of information during link", verbose},
    {"dll-verbose", 0, nullptr, NO_HELP, nullptr, verbose},
    {"version-script", 0, "FILE", TWO_DASHES, "Read version information script",
     [](const char* a) { parse_script_file(a, input_version_script); }},
    {"warn-common", 0, nullptr, TWO_DASHES, "Warn about duplicate common symbols",
     [](const char*) { config.warn_common = true; }},
    {"warn-constructors", 0, nullptr, TWO_DASHES,
     "Warn if global constructors/destructors are seen",
     [](const char*) { config.warn_constructors = true; }},
    {"warn-multiple-gp", 0, nullptr, TWO_DASHES, "Warn if the multiple GP values are used",
     [](const char*) { config.warn_multiple_gp = true; }},
    {"warn-once", 0, nullptr, TWO_DASHES, "Warn only once per undefined symbol",
     [](const char*) { config.warn_once = true; }},
    {"warn-section-align", 0, nullptr, TWO_DASHES,
     "Warn if start of section changes due to alignment",
     [](const char*) { config.warn_section_align = true; }},
    {"whole-archive", 0, nullptr, TWO_DASHES, "Include all objects from following archives",
     [](const char*) { state.whole_archive = true; }},
    {"wrap", 0, "SYMBOL", TWO_DASHES, "Use wrapper functions for SYMBOL", add_wrap},
};

// ---- Help

// The option names that the help lists for ROW: its own, and those of the rows after it, up to the
// next row with a help text.
std::string help_names(const tether_option* row)
{
    std::string text;
    auto add = [&](const std::string& name, const char* argument) {
        text += (text.empty() ? "" : ", ") + name;
        if (argument && *argument)
            text += std::string(" ") + argument;
    };
    const tether_option* end = row + 1;
    while (end != std::end(tether_options) && !end->doc)
        ++end;
    for (const tether_option* o = row; o != end; ++o)
        if (o->shortopt)
            add(std::string("-") + o->shortopt, o->arg);
    for (const tether_option* o = row; o != end; ++o)
        if (o->name && o->control != NO_HELP)
            add((o->control == TWO_DASHES ? "--" : "-") + std::string(o->name), o->arg);
    return "  " + text;
}

void help(const char*)
{
    constexpr size_t text_column = 30;
    info_msg("Usage: %s [options] file...\nOptions:\n", state.program_name);
    for (const tether_option& row : tether_options) {
        if (!row.doc)
            continue;
        std::string names = help_names(&row);
        if (names.size() >= text_column)
            names += "\n" + std::string(text_column, ' ');
        else
            names.resize(text_column, ' ');
        info_msg("%s%s\n", names.c_str(), row.doc);
    }
    info_msg("%P: supported targets:");
    const char** targets = bfd_target_list();
    for (const char** target = targets; *target; ++target)
        info_msg(" %s", *target);
    free(targets);
    info_msg("\n%P: supported emulations: %s\n\nReport bugs to %s\n",
             tetheremul_list_emulations().c_str(), BUG_REPORT_ADDRESS);
    xexit(0);
}

// ---- Parsing

constexpr int first_code = 256; // the first code of a long option

// Aliases get the same code. With different codes, getopt would reject --noinhibit as ambiguous,
// because it is short for both --noinhibit-exec and --noinhibit_exec.
int code_of(const tether_option& option)
{
    const tether_option* row = tether_options;
    while (row->action != option.action || !row->arg != !option.arg)
        ++row;
    return first_code + int(row - tether_options);
}

std::string short_options()
{
    std::string text = "-"; // makes getopt return inputs in order, with code 1
    for (const tether_option& option : tether_options)
        if (option.shortopt)
            text += std::string(1, option.shortopt) + (option.arg ? ":" : "");
    return text;
}

std::vector<option> long_options()
{
    std::vector<option> rows;
    for (const tether_option& option : tether_options)
        if (option.name)
            rows.push_back({option.name, option.arg ? required_argument : no_argument, nullptr,
                            code_of(option)});
    rows.push_back({});
    return rows;
}

// -G without a size means --shared.
void rewrite_shared(int argc, char** argv)
{
    static char replacement[] = "--shared";
    for (int n = 1; n < argc; ++n)
        if (strcmp(argv[n], "-G") == 0 &&
            (n + 1 == argc || !isdigit(static_cast<unsigned char>(argv[n + 1][0]))))
            argv[n] = replacement;
}

void apply_option(int code)
{
    if (code == 1) {
        lang_add_input_file(optarg, lang_input_file_is_file_enum);
        return;
    }
    if (code == '?')
        xexit(1);
    for (const tether_option& option : tether_options)
        if (option.shortopt == code || (option.name && code_of(option) == code)) {
            option.action(optarg);
            return;
        }
}

void set_default_dirlist(const char* path)
{
    while (*path) {
        size_t length = strcspn(path, ":");
        if (length)
            tetherfile_add_library_path(keep({path, length}), true);
        path += length + (path[length] == ':');
    }
}

} // namespace

void parse_args(int argc, char** argv)
{
    std::string letters = short_options();
    std::vector<option> names = long_options();
    rewrite_shared(argc, argv);
    for (;;) {
        if (tetheremul_parse_args(argc, argv))
            continue;
        int code = getopt_long_only(argc, argv, letters.c_str(), names.data(), nullptr);
        if (code == -1)
            break;
        apply_option(code);
    }
    // All arguments after "--" are inputs.
    for (; optind < argc; ++optind)
        lang_add_input_file(argv[optind], lang_input_file_is_file_enum);
    if (group_open)
        lang_leave_group();
    if (default_dirlist)
        set_default_dirlist(default_dirlist);
}
