// The table of commands: names, arguments and help. Most of their functions are in other files.

#include "commands.hpp"

#include "custom_parameters.hpp"
#include "diagnostics.hpp"
#include "driver_versions.hpp"
#include "file_reports.hpp"
#include "install_board.hpp"
#include "isa_detection.hpp"
#include "kernel_variables.hpp"
#include "key_reports.hpp"
#include "link_test.hpp"
#include "loading.hpp"
#include "modify_board.hpp"
#include "outside_commands.hpp"
#include "platform/hardware.hpp"
#include "queries.hpp"
#include "remove_board.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"
#include "terminal.hpp"
#include "topologies.hpp"
#include "unclaimed_boards.hpp"
#include "values.hpp"

#include <cstdio>
#include <cstdlib>

using arguments = const word_list&;
using enum argument_style;

// --- Short commands ---

static int set_more(arguments words)
{
    candomore = 1;
    moremode = words[0] == "on" && read_terminal_description();
    Pstdout("moremode is %s\n", moremode ? "on" : "off");
    return 0;
}

// Accepts decimal, octal and hexadecimal numbers.
static int number(const std::string& text)
{
    return static_cast<int>(std::strtoul(text.c_str(), nullptr, 0));
}

static int set_debug(arguments words)
{
    cfgdebug = number(words[0]);
    Dflag = 1;
    trace(0x1000, "cfgdebug now %d\n", cfgdebug);
    return 0;
}

static int set_tcl(arguments words)
{
    tclmode = std::atoi(words[0].c_str());
    trace(0x1000, "tclmode now %d\n", tclmode);
    return 0;
}

static int load_file(arguments words)
{
    read1bcfg(words[0]);
    return 0;
}

static int set_quiet(arguments)
{
    bequiet = 1;
    Pstdout("now in quiet mode\n");
    return 0;
}

static int set_verbose(arguments)
{
    bequiet = 0;
    Pstdout("now in verbose mode\n");
    return 0;
}

static int run_shell(arguments words)
{
    std::fflush(nullptr);
    return words.empty() || std::system(words[0].c_str()) >= 0 ? 0 : -1;
}

static int detect_dangerously(arguments words)
{
    const int before = dangerousdetect;
    dangerousdetect = 1;
    const int status = isaautodetect(words);
    dangerousdetect = before;
    return status;
}

static int dump_keys(arguments words)
{
    if (words.empty())
        return ResmgrDumpAll() ? failed("Error in ResmgrDumpAll") : 0;
    return ResmgrDumpOne(words[0]) ? failed("Error in ResmgrDumpOne") : 0;
}

static int nlist(arguments words)
{
    return words.size() == 1 ? show_kernel_variable(words[0])
                             : set_kernel_variable(words[0], number(words[1]));
}

template <bool is_long, int bus> static int show_firmware(arguments words)
{
    return ResDumpCA(words.empty() ? "" : words[0], is_long, bus);
}

static int help(arguments words);

// --- The table ---

static const char* const type_help =
    "\nIf the parameter isn't known to libresmgr you must supply\n"
    "the type value, where type is a single character interpreted\n"
    "as follows:\n  n - numeric\n  r - numeric range\n  s - string\n";

static const command commands[] = {
    {"more", 0, words, 1, 1, 18, nullptr, set_more, nullptr, "more has on or off argument",
     "more on|off - turn pauses between pages of output on or off"},
    {"debug", 0, numbers, 1, 1, 3, "the debug command failed", set_debug, nullptr,
     "debug requires a numeric argument", "debug number - set the debugging bits"},
    {"tcl", 0, decimal_numbers, 1, 1, 6, nullptr, set_tcl, nullptr,
     "tcl requires a numeric argument", "tcl 0|1 - turn tcl mode off or on"},
    {"loaddir", 2, words, 1, 1, 5, "the loaddir cmd which loads many bcfg files has failed",
     [](arguments words) { return LoadDirHierarchy(words[0]), 0; }, nullptr,
     "loaddir requires a single directory hierarchy argument",
     "loaddir directory - load the bcfg files in all directories of a directory"},
    {"loadfile", 2, words, 1, 1, 4, "the loadfile command which loads a bcfg file has failed",
     load_file, nullptr, "loadfile requires a single filename argument",
     "loadfile path - load one bcfg file"},
    {"help ?", 0, words, 0, 1, 15, nullptr, help, nullptr, "help has 0 or 1 parameters",
     "help [command] - show all commands, or what one does"},
    {"count", 6, words, 0, 0, 8, nullptr, [](arguments) { return show_count(); }, nullptr,
     "no argument with count command", "count - show how many bcfg files are loaded"},
    {"version", 5, words, 0, 0, 48, nullptr, [](arguments) { return show_versions(); }, nullptr,
     "no arguments with version command", "version - show the driver version of each bcfg file"},
    {"location", 2, words, 0, 0, 50, nullptr, [](arguments) { return show_locations(); }, nullptr,
     "no argument with location command", "location - show where each bcfg file is"},
    {"driver", 6, words, 0, 0, 7, nullptr, [](arguments) { return show_drivers(); }, nullptr,
     "no argument with driver command", "driver - show the driver of each bcfg file"},
    {"showindex", 1, words, 1, 1, 9, nullptr,
     [](arguments words) { return cmdshowindex(words[0]); }, nullptr,
     "showindex requires an argument",
     "showindex drivername - show the indexes of a driver's files"},
    {"showdriver", 1, words, 1, 1, 11, nullptr,
     [](arguments words) { return show_variable(words[0], "DRIVER_NAME", 20); }, nullptr,
     "showdriver requires an argument",
     "showdriver indexnumber - show the bcfg DRIVER_NAME= for the given indexnumber"},
    {"showbus", 1, words, 1, 1, 10, nullptr,
     [](arguments words) { return show_variable(words[0], "BUS", 10); }, nullptr,
     "showbus requires an argument",
     "showbus indexnumber - show the bcfg BUS= for the given indexnumber"},
    {"showname", 1, words, 1, 1, 14, nullptr,
     [](arguments words) { return show_variable(words[0], "NAME", 10); }, nullptr,
     "showname requires an index argument",
     "showname indexnumber - show the bcfg NAME= for the given indexnumber"},
    {"showfailover", 1, words, 1, 1, 12, nullptr,
     [](arguments) { return failed("showfailover cmd not implemented yet"); }, nullptr,
     "showfailover requires a single topology argument", "showfailover topology - not implemented"},
    {"showrejects", 1, words, 0, 0, 13, nullptr, [](arguments) { return showrejects(); }, nullptr,
     "showrejects doesn't have any arguments", nullptr},
    {"showserialttys", 1, words, 0, 0, 32, nullptr, [](arguments) { return showserialttys(); },
     nullptr, "showserialttys doesn't have args", "showserialttys - show the serial devices"},
    {"showvariable", 1, words, 2, 2, 19, nullptr,
     [](arguments words) { return show_variable(words[0], words[1], 70); }, nullptr,
     "showvariable has bcfgindex and variable as parameters (0)",
     "showvariable indexnumber variable - show a variable of a bcfg file"},
    {"resmgr", 3, words, 0, 1, 22, nullptr, dump_keys, nullptr,
     "resmgr has no or the desired key as argument",
     "resmgr [key] - show the common parameters of all keys or one"},
    {"resdump", 3, words, 0, 1, 15, nullptr,
     [](arguments words) { return resdump(words.empty() ? "" : words[0]); },
     "resdump command failed", "resdump has 0 or 1(the key) arguments",
     "resdump [key] - show every parameter of all keys or one"},
    {"quiet", 0, words, 0, 0, 16, nullptr, set_quiet, nullptr, "quiet doesn't have args",
     "quiet - don't show errors as they are found"},
    {"verbose", 0, words, 0, 0, 17, nullptr, set_verbose, nullptr, "verbose doesn't have args",
     "verbose - show errors as they are found"},
    {"quit", 0, words, 0, 0, 0, nullptr, nullptr, nullptr, nullptr, "quit - end the program"},
    {"bye", 0, words, 0, 0, 0, nullptr, nullptr, nullptr, nullptr, "bye - end the program"},
    {"exit", 0, words, 0, 0, 0, nullptr, nullptr, nullptr, nullptr, "exit - end the program"},
    {"auths", 0, words, 0, 0, 49, nullptr, [](arguments) { return printauths(); },
     "the printauths cmd failed", "no arguments with auths command",
     "auths - show the privileges of this process"},
    {"resshowunclaimed", 3, words, 0, 0, 23, nullptr, [](arguments) { return resshowunclaimed(); },
     "Error in ResShowUnclaimed", "resshowunclaimed doesn't have any arguments",
     "resshowunclaimed - show the boards that no driver uses"},
    {"showalltopologies showtopologies", 1, words, 1, 1, 20, nullptr,
     [](arguments words) { return ShowAllTopologies(words[0]); }, nullptr,
     "showalltopologies has LAN/WAN argument",
     "showalltopologies LAN|WAN - show the topologies of installable boards"},
    {"showtopo", 1, words, 1, 1, 21, nullptr, [](arguments words) { return ShowTopo(words[0]); },
     nullptr, "showtopo has a topo argument",
     "showtopo topology - show the boards that can be installed for a topology"},
    {"bcfghasverify", 0, words, 1, 1, 54, nullptr,
     [](arguments words) { return bcfghasverify(words[0]); }, "The bcfghasverify routine failed",
     "the bcfghasverify routine has a bcfgindex parameter",
     "bcfghasverify indexnumber - show whether a driver has a verify routine\n"
     "The routine is the program /etc/conf/verify.d/DRIVER_NAME, which looks for\n"
     "the driver's ISA boards. Its arguments are the parameters of a resmgr key as\n"
     "NAME=value. It prints what it finds in the same form, and exits with 0 if it\n"
     "finds a board."},
    {"isaautodetect ISAautodetect", 0, words, 1, any_number, 24,
     "the isaautodetect command has failed", isaautodetect, "isaautodetect failed",
     "ISAautodetect has at least 2 args",
     "ISAautodetect get <bcfgindex>   - retrieve current params\n"
     "              set <element> p1=v1...pN=vN - set params\non firmware"},
    {"dangerousisaautodetect dangerousISAautodetect", 0, words, 1, any_number, 24,
     "the isaautodetect command has failed", detect_dangerously, "dangerousisaautodetect failed",
     "dangerousISAautodetect has at least 2 args",
     "dangerousISAautodetect - like ISAautodetect, but also tries i/o ranges in use"},
    {"getisaparams getISAparams showisaparams showISAparams", 0, words, 1, 1, 25, nullptr,
     [](arguments words) { return getisaparams(words[0]); }, "getisaparams returned -1",
     "getISAparams has bcfgindex arg",
     "getisaparams indexnumber - show the free ISA parameters for a new board"},
    {"showcustomnum", 1, words, 1, 1, 26, nullptr,
     [](arguments words) { return show_custom_count(words[0]); }, nullptr,
     "showcustomnum has bcfgindex arg",
     "showcustomnum indexnumber - show how many custom parameters a driver has"},
    {"showcustom", 1, words, 2, 2, 27, nullptr,
     [](arguments words) { return showcustom(words[0], words[1]); }, nullptr,
     "showcustom has 2 arguments", "showcustom indexnumber x - show CUSTOM[x] of a bcfg file"},
    {"idinstall", 0, words, 1, any_number, 28, nullptr, idinstall, nullptr,
     "idinstall has at least 4 args",
     "idinstall bcfgindex 0 failover lanwan NAME=value... - install a board\n"
     "  failover  0 or 1\n  lanwan    1 for LAN, 2 for WAN\n"
     "  ISA boards:    IRQ= DMAC= IOADDR= MEMADDR= for each that the bcfg file has,\n"
     "                 OLDIRQ= OLDDMAC= OLDIOADDR= OLDMEMADDR= for the current\n"
     "                 values in firmware\n"
     "  other boards:  KEY= for the board's resmgr key\n"
     "  custom parameter N:  N=value N_=choice"},
    {"idmodify", 0, words, 1, any_number, 38, nullptr, idmodify, nullptr,
     "idmodify has at least 2 args",
     "idmodify element NAME=value... - change the settings of a board\n"
     "  ISA boards:  IRQ= DMAC= IOADDR= MEMADDR=\n"
     "  custom parameter N:  N=value N_=choice"},
    {"idremove", 0, words, 2, 2, 37, nullptr,
     [](arguments words) { return idremove(words[0], words[1]); }, nullptr,
     "idremove has 2 arguments", "idremove element failover - remove a board; failover is 0 or 1"},
    {"!", 0, rest, 0, 1, 29, "the ! command has failed", run_shell, nullptr,
     "Usage error with exec cmd", "! command - run a command of the shell"},
    {"unloadall", 0, words, 0, 0, 53, nullptr, [](arguments) { return unloadall(true), 0; },
     nullptr, "unloadall doesn't have any arguments", "unloadall - forget all loaded bcfg files"},
    {"clear", 0, words, 0, 0, 55, nullptr, [](arguments) { return ClearTheScreen(), 0; }, nullptr,
     "clear cmd doesn't have any args", "clear - clear the screen"},
    {"sysdat", 0, words, 0, 0, 57, nullptr, [](arguments) { return sysdat(); }, nullptr,
     "sysdat cmd doesn't have any args", "sysdat - show the system's time"},
    {"nlist", 0, symbol_and_numbers, 1, 2, 58, nullptr, nlist, nullptr,
     "nlist has 1 or 2 arguments", "nlist symbol [number] - show or set a kernel variable"},
    {"xid", 0, words, 1, 1, 59, nullptr,
     [](arguments) { return notice("doxid: not implemented yet"), 0; }, nullptr,
     "xid cmd has 1 argument", "xid element - not implemented"},
    {"test", 0, words, 1, 1, 60, nullptr, [](arguments words) { return dotest(words[0]); }, nullptr,
     "test cmd has 1 argument",
     "test element - check whether a station answers on a board's network"},
    {"getallisaparams getallISAparams showallisaparams showallISAparams", 0, words, 1, 1, 61,
     nullptr, [](arguments words) { return getallisaparams(words[0]); },
     "getallisaparams returns -1", "getallISAparams has element arg",
     "getallisaparams element - show the ISA parameters that a board has or can have"},
    {"resget", 3, words, 2, 2, 30, nullptr,
     [](arguments words) { return resget(words[0], words[1]); }, "Error in resget",
     "resget has 2 parameters",
     "resget key parameter[,type] -get parameter from in-core\nresmgr at the given key."},
    {"resput", 3, word_and_rest, 2, 2, 31, nullptr,
     [](arguments words) { return resput(words[0], words[1]); }, "error in resput",
     "resput has 2 parameters",
     "resput key parameter[,type]=value   - this command puts\n"
     "the given parameter into the in-core resmgr at the given key."},
    {"resshowkey", 3, words, 1, 1, 34, nullptr,
     [](arguments words) { return show_element_key(words[0]); }, "Error in resshowkey",
     "resshowkey has an LINKSET_ELEMENT argument.",
     "resshowkey element - show a board's resmgr key"},
    {"bcfgpathtoindex", 2, words, 1, 1, 33, nullptr,
     [](arguments words) { return show_path_index(words[0]); }, nullptr,
     "bcfgpathtoindex has a path argument.",
     "bcfgpathtoindex path - show the index of a bcfg file"},
    {"showisacurrent showISAcurrent", 3, words, 1, 1, 35, nullptr,
     [](arguments words) { return show_isa_parameters(words[0]); }, "Error in showISAcurrent",
     "showISAcurrent has an LINKSET_ELEMENT argument.",
     "showisacurrent element - show the ISA parameters of a board"},
    {"showcustomcurrent showCUSTOMcurrent", 3, words, 1, 1, 36, nullptr,
     [](arguments words) { return showCUSTOMcurrent(words[0]); }, "Error in showCUSTOMcurrent",
     "showCUSTOMcurrent has an LINKSET_ELEMENT argument.",
     "showcustomcurrent element - show the custom parameters of a board"},
    {"showhelpfile", 1, words, 1, 1, 39, nullptr,
     [](arguments words) { return showhelpfile(words[0]); }, "error in showhelpfile",
     "showhelpfile has 1 arg", "showhelpfile indexnumber - show the help file of a driver"},
    {"showlines", 1, words, 2, 2, 56, nullptr,
     [](arguments words) { return showlines(words[0], words[1]); }, nullptr,
     "showlines has bcfgindex and variable as parameters (0)",
     "showlines indexnumber variable - show a variable line by line"},
    {"pcishort", 4, words, 0, 1, 40, nullptr, show_firmware<false, PCI>, "problem in ResDumpCA",
     "0 or 1 argument to pcishort cmd", "pcishort [key] - show the PCI boards, a line for each"},
    {"pcilong", 4, words, 0, 1, 41, nullptr, show_firmware<true, PCI>, "problem in ResDumpCA",
     "0 or 1 argument to pcilong cmd",
     "pcilong [key] - show the configuration registers of the PCI boards"},
    {"eisashort", 4, words, 0, 1, 42, nullptr, show_firmware<false, EISA>, "problem in ResDumpCA",
     "0 or 1 argument to eisashort cmd", "eisashort [key] - show the EISA boards"},
    {"eisalong", 4, words, 0, 1, 43, nullptr, show_firmware<true, EISA>, "problem in ResDumpCA",
     "0 or 1 argument to eisalong cmd", "eisalong [key] - show the EISA boards"},
    {"mcashort", 4, words, 0, 1, 44, nullptr, show_firmware<false, MCA>, "problem in ResDumpCA",
     "0 or 1 argument to mcashort cmd", "mcashort [key] - show the MCA boards"},
    {"mcalong", 4, words, 0, 1, 45, nullptr, show_firmware<true, MCA>, "problem in ResDumpCA",
     "0 or 1 argument to mcalong cmd", "mcalong [key] - show the MCA boards"},
    {"getstamp", 5, words, 1, 1, 46, nullptr,
     [](arguments words) { return getstamp(words[0]) < 0 ? -1 : 0; }, "error in getstamp",
     "getstamp requires filename arg", "getstamp file - show the version of a driver object"},
    {"stamp", 5, word_and_rest, 2, 2, 47, nullptr,
     [](arguments words) { return stamp(words[0], words[1]); }, "error in stamp",
     "stamp has 2 parameters", "stamp file text - set the version of a driver object"},
    {"elementtoindex", 2, words, 1, 1, 51, nullptr,
     [](arguments words) { return show_element_index(words[0]); }, "elementtoindex failed",
     "elementtoindex command has element arg",
     "elementtoindex element - show the index of a board's bcfg file"},
};

static_assert(std::size(commands) == 63);

static std::string own_name(const command& row)
{
    return split_words(row.names)[0];
}

const command* find_command(const std::string& word)
{
    for (const command& row : commands)
        for (const std::string& name : split_words(row.names))
            if (word == name || word == upper_case(name))
                return &row;
    return nullptr;
}

void run_command(const command& wanted, const word_list& words, const std::string& fault)
{
    const int count = static_cast<int>(words.size());
    PrimeErrorBuffer(wanted.message, wanted.start_text
                                         ? wanted.start_text
                                         : "the " + own_name(wanted) + " command has failed");
    if (count < wanted.fewest || count > wanted.most) {
        std::string usage = wanted.usage;
        if (count == 1 && usage.ends_with("(0)"))
            usage.replace(usage.size() - 3, 3, "(1)");
        failed("%s", usage.c_str());
    } else if (!fault.empty()) {
        failed("%s", fault.c_str());
    } else if (wanted.work(words) && wanted.failure) {
        failed("%s", wanted.failure);
    }
}

// --- Help ---

static std::string help_text(const command& row)
{
    const std::string name = own_name(row);
    if (name == "resget")
        return row.help + std::string(type_help) +
               "Example:   resget 3 FOO,s   gets FOO from key 3 as a string";
    if (name == "resput")
        return row.help + std::string(type_help) +
               "the delimiter is space but can be changed with boardset -d X\n"
               "Example:   resput 3 FOO,s=this is my string";
    if (name != "showrejects")
        return row.help;
    std::string text = "showrejects - show bcfgs not considered valid and the reason(s):";
    for (const reason_word& reason : reason_words)
        if (reason.meaning)
            text +=
                ::text("\n%-24s-> %s",
                       reason.bit == mand_symb_not_def ? "mand._symb._not_defined" : reason.word,
                       reason.meaning);
    return text;
}

static void list_commands()
{
    static const char* const headings[] = {
        "\nGENERAL COMMANDS:\n",      "SHOW-ME COMMANDS:\n",      "\nFILE-RELATED COMMANDS:\n",
        "RESMGR-RELATED COMMANDS:\n", "\nCA-RELATED COMMANDS:\n", "\nELF-RELATED COMMANDS:\n",
        "\nBCFG-RELATED COMMANDS:\n"};
    std::printf("type \"help cmd_name\" to see more help on the following commands:");
    for (int category = 0; category < static_cast<int>(std::size(headings)); ++category) {
        std::printf("%s", headings[category]);
        int count = 0;
        for (const command& row : commands)
            if (row.category == category)
                std::printf("%s %s", own_name(row).c_str(), ++count % 5 ? "" : "\n");
    }
    std::printf("\n");
}

static int help(arguments words)
{
    if (words.empty()) {
        list_commands();
        return 0;
    }
    const std::string name = strtolower(words[0]);
    bool is_known = false;
    for (const command& row : commands) {
        if (name != own_name(row))
            continue;
        std::printf("%s\n", help_text(row).c_str());
        is_known = true;
    }
    if (!is_known)
        std::printf("no help available on %s\n", name.c_str());
    return 0;
}
