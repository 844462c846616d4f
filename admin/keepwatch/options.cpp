#include "options.hpp"

#include "messages.hpp"
#include "option_values.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

namespace {

constexpr int shortest_limit = 2;

struct position {
    int argument;
    int character;
};

int GOx1 = 1;    // the argument being scanned
int GOx2 = 1;    // the next character in it
position GObk;   // start of the last value, so that it can be scanned again
const char* GOv; // the value of the last option, or null

bool takes_value(const char* letters, char letter)
{
    const char* place = std::strchr(letters, letter);
    return place && place[1] == ':';
}

void next_character(char** argv)
{
    if (!argv[GOx1][++GOx2]) {
        GOx1++;
        GOx2 = 1;
    }
}

int GetOpt(int argc, char** argv, const char* letters, int& error)
{
    error = 0;
    GOv = nullptr;
    if (GOx2 == 1) {
        if (GOx1 >= argc || argv[GOx1][0] != '-' || !argv[GOx1][1])
            return -1;
        if (!std::strcmp(argv[GOx1], "--")) {
            GOx1++;
            return -1;
        }
    }
    const unsigned char letter = argv[GOx1][GOx2];
    if (letter == ':') {
        complain("colon is an illegal option character.\n");
        error = 1;
    } else if (!std::strchr(letters, letter)) {
        complain("illegal option character: %c\n", letter);
        error = 2;
    }
    next_character(argv);
    if (error || !takes_value(letters, letter))
        return letter;
    if (GOx2 == 1 && (GOx1 >= argc || !std::strcmp(argv[GOx1], "--")))
        return letter;
    GObk = {GOx1, GOx2 == 1 ? 0 : GOx2};
    GOv = argv[GOx1] + GObk.character;
    GOx1++;
    GOx2 = 1;
    return letter;
}

void give_back_value()
{
    GOx1 = GObk.argument;
    GOx2 = std::max(GObk.character, 1);
}

// For options with an optional value: if VALUE starts with '-', it is the next option instead.
const char* unless_option(const char* value)
{
    if (!value || *value != '-')
        return value;
    give_back_value();
    return nullptr;
}

// Option actions. Each returns 0, or 1 after printing what is wrong with the value.

bool field_help;
bool version;

template <auto& flag, int value = 1> int set(const char*)
{
    flag = value;
    return 0;
}

int set_terse(const char*)
{
    Fterse = Fwarn = 1;
    return 0;
}

void select_all_fields()
{
    for (field& row : FieldSel)
        row.selected = 1;
}

int choose_fields(const char* value)
{
    value = unless_option(value);
    if (value && !std::strcmp(value, "?")) {
        field_help = true;
        return 0;
    }
    Ffield = 1;
    if (!value || !std::strcmp(value, "0")) {
        select_all_fields();
        if (value)
            Terminator = '\0';
        return 0;
    }
    int errors = 0;
    for (; *value; value++) {
        field* row = std::find_if(std::begin(FieldSel), std::end(FieldSel) - 1,
                                  [value](const field& known) { return known.id == *value; });
        if (row->description) {
            row->selected = 1;
            if (row->id == '0')
                Terminator = '\0';
        } else {
            complain("unknown field: %c\n", *value);
            errors = 1;
        }
    }
    return errors;
}

int choose_groups(const char* value)
{
    Fpgrp = 1;
    value = unless_option(value);
    return value ? enter_id(id_of_group, value) : 0;
}

int choose_internet(const char* value)
{
    value = unless_option(value);
    if (value)
        return enter_network_address(value);
    Fnet = 1;
    return 0;
}

template <char letter, const char*& path> int choose_file(const char* value)
{
    if (!value || *value == '-') {
        complain("-%c not followed by path\n", letter);
        return 1;
    }
    path = value;
    return 0;
}

int choose_processes(const char* value)
{
    return enter_id(id_of_process, value);
}

int choose_interval(const char* value)
{
    if (value && value[std::strspn(value, "0123456789")]) {
        give_back_value();
        value = nullptr;
    }
    if (!value) {
        RptTm = default_interval;
        return 0;
    }
    RptTm = std::min(std::strtoul(value, nullptr, 10), 0x7fffffffUL);
    if (RptTm)
        return 0;
    complain("illegal -r time: %s\n", value);
    return 1;
}

int choose_time_limit(const char* value)
{
    value = unless_option(value);
    TmLimit = value ? std::atoi(value) : default_limit;
    if (TmLimit < shortest_limit) {
        complain("WARNING: -S time (%d) changed to %d\n", TmLimit, shortest_limit);
        TmLimit = shortest_limit;
    }
    return 0;
}

// Finds the kinds of selection that the options and file arguments use.
void choose_kinds(bool has_names)
{
    const struct {
        bool in_force;
        selection_kind kind;
    } kinds[] = {
        {!Cmdl.empty(), select_command},
        {!Fdl.names.empty() || !Fdl.ranges.empty(), select_descriptor},
        {!Nwad.empty(), select_address},
        {Fnet != 0, select_internet},
        {Fnfs != 0, select_nfs},
        {has_names, select_named},
        {!Spgrp.empty(), select_group},
        {!Spid.empty(), select_process},
        {Nuidincl > 0, select_user},
        {Funix != 0, select_local_socket},
    };
    for (const auto& row : kinds)
        if (row.in_force)
            Selflags |= row.kind;
    if (!Selflags) {
        if (Fand) {
            complain("no select options to AND via -a\n");
            usage(1, false, false);
        }
        Selflags = select_everything;
        return;
    }
    Selall = 0;
    Selinet = !(Selflags & ~(select_address | select_internet));
}

} // namespace

std::vector<option> known_options()
{
    return {
        {'?', nullptr, "-? list help", set<Fhelp>},
        {'a', nullptr, "-a AND selections (OR)", set<Fand>},
        {'b', nullptr, "-b avoid kernel blocks", set<Fblock>},
        {'C', nullptr, "-C no kernel name cache", set<Fncache, 0>},
        {'h', nullptr, "-h list help", set<Fhelp>},
        // This row is only for the help. The other row for -i, below, handles the option.
        {'i', nullptr, "-i select Internet files", nullptr},
        {'l', nullptr, "-l list UID numbers", set<Futol, 0>},
        {'n', nullptr, "-n no host names", set<Fhost, 0>},
        {'N', nullptr, "-N select NFS files", set<Fnfs>},
        {'o', nullptr, "-o list file offset", set<Foffset>},
        {'O', nullptr, "-O avoid overhead *RISKY*", set<Fovhd>},
        {'P', nullptr, "-P no port names", set<Fport, 0>},
        {'R', nullptr, "-R list paRent PID", set<Fppid>},
        {'s', nullptr, "-s list file size", set<Fsize>},
        {'t', nullptr, "-t terse listing", set_terse},
        {'U', nullptr, "-U select Unix socket", set<Funix>},
        {'v', nullptr, "-v display version info", set<version>},
        {'w', nullptr, "-w disable warnings", set<Fwarn>},
        {'c', "c", "-c c   list command c", enter_str_lst},
        {'D', "D", Setuidroot ? "-D D  ?|i|r" : "-D D  ?|i|b|r|u[path]", ctrl_dcache},
        {'d', "s", "-d s   select by FD set", enter_fd},
        {'F', "[f]", "-F [f] select fields (-F? for help)", choose_fields},
        {'g', "[s]", "-g [s] select by process group ID set and print process group IDs\n",
         choose_groups},
        {'i', "i", "-i i   select by Internet address: [proto][@host|addr][:svc_list|port_list]\n",
         choose_internet},
        {'k', "k",
         "-k k   kernel symbol file (" + std::string(Nmlst ? Nmlst : "/stand/unix") + ")\n",
         choose_file<'k', Nmlst>},
        {'m', "m", "-m m   kernel memory file (/dev/kmem)\n", choose_file<'m', Memory>},
        {'p', "s", "-p s   select by PID set", choose_processes},
        {'r', "[t]", "-r [t] repeat every t seconds (" + std::to_string(default_interval) + ")",
         choose_interval},
        {'S', "[t]", "-S [t] t second stat timeout (" + std::to_string(default_limit) + ")",
         choose_time_limit},
        {'u', "s", "-u s   exclude(^)/select login/UID set", enter_uid},
    };
}

int read_options(int argc, char** argv)
{
    std::vector<option> options = known_options();
    std::erase_if(options, [](const option& row) { return !row.apply; });
    std::string letters;
    for (const option& row : options)
        letters.append(1, row.letter).append(row.argument ? ":" : "");
    int errors = 0;
    int error;
    int letter;
    while ((letter = GetOpt(argc, argv, letters.c_str(), error)) != -1)
        errors += error ? 1 : std::ranges::find(options, letter, &option::letter)->apply(GOv);
    if (Foffset && Fsize) {
        complain("-o and -s are mutually exclusive\n");
        errors++;
    }
    if (Ffield && Fterse) {
        complain("-f and -t are mutually exclusive\n");
        errors++;
    }
    if (DChelp || errors || Fhelp || field_help || version)
        usage(errors ? 1 : 0, field_help, version);
    choose_kinds(GOx1 < argc);
    return GOx1;
}
