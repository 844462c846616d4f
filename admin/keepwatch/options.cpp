#include "options.hpp"

#include "devices.hpp"
#include "messages.hpp"
#include "option_values.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cstdio>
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
int GOx2 = 1;    // and the character in it
position GObk;   // where the last value began, so that it can be given back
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
    const char letter = argv[GOx1][GOx2];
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

// Values that may be left out: one that begins like an option is scanned again as such.
void give_back_value()
{
    GOx1 = GObk.argument;
    GOx2 = std::max(GObk.character, 1);
    GOv = nullptr;
}

const char* optional_value()
{
    if (GOv && *GOv == '-')
        give_back_value();
    return GOv;
}

bool field_help;
bool version;

void select_all_fields()
{
    for (field& row : FieldSel)
        row.selected = 1;
}

int choose_fields()
{
    const char* value = optional_value();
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

int choose_groups()
{
    Fpgrp = 1;
    const char* value = optional_value();
    return value ? enter_id(id_of_group, value) : 0;
}

int choose_internet()
{
    if (const char* value = optional_value())
        return enter_network_address(value);
    Fnet = 1;
    return 0;
}

int choose_file(char letter, const char*& path)
{
    if (!GOv || *GOv == '-') {
        complain("-%c not followed by path\n", letter);
        return 1;
    }
    path = GOv;
    return 0;
}

int choose_interval()
{
    if (GOv && GOv[std::strspn(GOv, "0123456789")])
        give_back_value();
    if (!GOv) {
        RptTm = default_interval;
        return 0;
    }
    RptTm = std::min(std::strtoul(GOv, nullptr, 10), 0x7fffffffUL);
    if (RptTm)
        return 0;
    complain("illegal -r time: %s\n", GOv);
    return 1;
}

int choose_time_limit()
{
    const char* value = optional_value();
    TmLimit = value ? std::atoi(value) : default_limit;
    if (TmLimit < shortest_limit) {
        complain("WARNING: -S time (%d) changed to %d\n", TmLimit, shortest_limit);
        TmLimit = shortest_limit;
    }
    return 0;
}

// Options that only set a flag.
constexpr struct {
    char letter;
    int* flag;
    int value;
} flags[] = {
    {'?', &Fhelp, 1}, {'a', &Fand, 1},  {'b', &Fblock, 1}, {'C', &Fncache, 0}, {'h', &Fhelp, 1},
    {'l', &Futol, 0}, {'n', &Fhost, 0}, {'N', &Fnfs, 1},   {'o', &Foffset, 1}, {'O', &Fovhd, 1},
    {'P', &Fport, 0}, {'R', &Fppid, 1}, {'s', &Fsize, 1},  {'t', &Fterse, 1},  {'t', &Fwarn, 1},
    {'U', &Funix, 1}, {'w', &Fwarn, 1},
};

int apply(int letter)
{
    switch (letter) {
    case 'c':
        return enter_str_lst(GOv);
    case 'd':
        return enter_fd(GOv);
    case 'D':
        return ctrl_dcache(GOv);
    case 'F':
        return choose_fields();
    case 'g':
        return choose_groups();
    case 'i':
        return choose_internet();
    case 'k':
        return choose_file('k', Nmlst);
    case 'm':
        return choose_file('m', Memory);
    case 'p':
        return enter_id(id_of_process, GOv);
    case 'r':
        return choose_interval();
    case 'S':
        return choose_time_limit();
    case 'u':
        return enter_uid(GOv);
    case 'v':
        version = true;
        return 0;
    }
    for (const auto& row : flags)
        if (row.letter == letter)
            *row.flag = row.value;
    return 0;
}

// Which kinds of selection the options and names bring into force.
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

int read_options(int argc, char** argv)
{
    int errors = 0;
    int error;
    int letter;
    while ((letter = GetOpt(argc, argv, "?abc:Cd:D:F:g:hi:k:lm:nNoOp:Pr:RsS:tu:Uvw", error)) != -1)
        errors += error ? 1 : apply(letter);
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
