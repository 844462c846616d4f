// Reads the options from the command line and from environment variables. An option without an
// argument is set if its variable exists, whatever its value.

#include "diagnostics.hpp"
#include "settings.hpp"

#include <cstdlib>
#include <unistd.h>

struct option {
    char letter;
    const char* variable;
    bool has_argument;
    void (*apply)(const char* argument);
    const char* help; // nullptr: not in the help
};

// In the order in which the environment variables are read.
static const option options[] = {
    {'a', "__BOARDSET_AFLAG", false, [](const char*) { ++aflag; },
     " -a           use tab as delimiter in output\n"},
    {'b', "__BOARDSET_BFLAG", false, [](const char*) { ++bflag; },
     " -b           idinstall/idremove commands should run idbuild\n"},
    {'c', "__BOARDSET_CFLAG", false, [](const char*) { ++cflag; },
     " -c           (use with -f) and go into interactive mode\n"},
    {'d', "__BOARDSET_dFLAG", true, [](const char* text) { delim = *text ? *text : ' '; },
     " -d X         set resput delimiter to char X (space is default)\n"},
    {'e', "__BOARDSET_EFLAG", false, [](const char*) { ++errorsarefatal; },
     " -e           first error is treated as fatal\n"},
    {'f', "__BOARDSET_FFLAG", true,
     [](const char* text) {
         ++fflag;
         single_file = text;
     },
     " -f filename  Process one bcfg file\n"},
    {'h', "__BOARDSET_HFLAG", false, [](const char*) { ++hflag; },
     " -h           (interactive only) show heading in output\n"},
    {'i', "__BOARDSET_IFLAG", false, [](const char*) { ++iflag; }, nullptr},
    {'j', "__BOARDSET_JFLAG", false, [](const char*) { ++jflag; },
     " -j           (use with -l) show cmd output when running cmds\n"},
    {'l', "__BOARDSET_LFLAG", true, open_log,
     " -l filename  log all input and output to filename\n"},
    {'m', "__BOARDSET_MFLAG", false, [](const char*) { ++moremode; },
     " -m           (interactive only) enable more mode\n"},
    {'n', "__BOARDSET_NFLAG", false, [](const char*) { ++nflag; },
     " -n           (interactive only) no 'boardset>' prompt\n"},
    {'q', "__BOARDSET_QFLAG", false, [](const char*) { ++qflag; },
     " -q           (interactive only) don't load default bcfgs first\n"},
    {'t', "__BOARDSET_TFLAG", false, [](const char*) { ++tclmode; },
     " -t           TCL mode (sets and unsets many flags)\n"},
    {'v', "__BOARDSET_VFLAG", false, [](const char*) { bequiet = 0; },
     " -v           (interactive only) verbose mode - useful\n"},
    {'x', "__BOARDSET_XFLAG", false, [](const char*) { dangerousdetect = 1; },
     " -x           (interactive only) do dangerous isaautodetect\n"},
    {'D', "__BOARDSET_DFLAG", true,
     [](const char* text) {
         ++Dflag;
         cfgdebug = std::atoi(text);
     },
     " -D dec_number set debugging level to number(bitmask)\n"},
    {'W', "__BOARDSET_WFLAG", true, [](const char* text) { RMtimeout = std::atoi(text); },
     " -W num_secs   set RMopen timeout to num_secs(default=60 secs)\n"},
    {'z', "__BOARDSET_ZFLAG", true,
     [](const char* text) {
         ++zflag;
         boot_check_argument = text;
     },
     nullptr},
};

[[noreturn]] static void explain_usage(const char* program)
{
    Pstderr("Usage: %s [option[s]]\n", program);
    Pstderr("where option is one or more of the following\n");
    for (const option& row : options)
        if (row.help)
            Pstderr("%s", row.help);
    Pstderr("type 'help' in interactive mode to see more help\n");
    close_log();
    std::exit(1);
}

void read_options(int argc, char** argv)
{
    std::string letters;
    for (const option& row : options)
        letters += std::string(1, row.letter) + (row.has_argument ? ":" : "");
    for (int letter; (letter = getopt(argc, argv, letters.c_str())) != -1;) {
        const option* found = nullptr;
        for (const option& row : options)
            if (row.letter == letter)
                found = &row;
        if (!found)
            explain_usage(argv[0]);
        found->apply(optarg);
    }
    for (const option& row : options)
        if (const char* value = secure_getenv(row.variable))
            row.apply(value);
}
