#include "file_checks.hpp"

#include "diagnostics.hpp"
#include "driver_versions.hpp"
#include "file_defaults.hpp"
#include "platform/hardware.hpp"
#include "scanner.hpp"
#include "settings.hpp"
#include "values.hpp"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

using namespace slot;

void check_version()
{
    if (cfgversion < 0 || cfgversion > 1)
        error(versions, "$version number at line %d must be between %d and %d", bcfglinenum, 0, 1);
}

static bool is_assignable(const variable& row, const word_list& value)
{
    const char* name = row.name;
    if (cfgversion == 1 && !row.is_in_version(1)) {
        error(bad_variable, "variable '%s' at line %d is only valid in $version 0 cfg files", name,
              bcfglinenum);
        return false;
    }
    if (cfgversion == 0 && !row.is_in_version(0)) {
        error(bad_variable, "variable '%s' at line %d is only valid in $version 1 cfg files", name,
              bcfglinenum);
        return false;
    }
    if (!bcfgfiles[bcfgfileindex].values[row.slot].empty()) {
        error(multiple_defines, "variable '%s' previously defined; delete one of the definitions",
              name);
        return false;
    }
    if (cfgversion == 1 && section != row.section) {
        error(bad_variable | no_newline, "You can't define variable '%s' in this section", name);
        error(bad_variable | continued, "       It can only be defined in section '%s'",
              SectionName(row.section));
        return false;
    }
    if (!(row.attributes & multivalued) && value.size() > 1) {
        error(no_multivalue, "Variable '%s' on line %d can not be multivalued", name, bcfglinenum);
        return false;
    }
    if (row.attributes & boolean && value[0] != "true" && value[0] != "false") {
        error(not_true_false, "variable '%s' at line %d can only be 'true' or 'false'", name,
              bcfglinenum);
        return false;
    }
    return true;
}

void DoAssignment(const std::string& name, const word_list& value)
{
    const int row = FindSymbolIndex(name);
    if (row < 0)
        error(bad_variable, "invalid variable name '%s' at line %d", name.c_str(), bcfglinenum);
    else if (is_assignable(variables[row], value))
        bcfgfiles[bcfgfileindex].values[variables[row].slot] = value;
}

// --- At the end of a file ---

static void check_mandatory_variables(bcfgfile& file)
{
    bool is_first = true;
    for (const variable& row : variables) {
        if (!(row.attributes & mandatory) || !row.is_in_version(cfgversion) ||
            !file.values[row.slot].empty())
            continue;
        if (is_first)
            error(mand_symb_not_def | no_newline,
                  "The following version %s bcfg symbol(s) are not defined: ",
                  cfgversion ? "1" : "0");
        is_first = false;
        error(mand_symb_not_def | continued | no_newline, "%s ", row.name);
    }
    if (!is_first)
        error(mand_symb_not_def | continued | no_newline, "\n");

    if (!has_word(bcfgfileindex, BUS, "ISA") && !has_word(bcfgfileindex, BUS, "isa"))
        return;
    if (file.values[INT].empty())
        error(mand_ISA_symb_not_def, "INT= not defined");
    if (!file.values[BOARD_IDS].empty())
        error(bad_variable, "BOARD_IDS not applicable for ISA bus");
}

// Accepts a number, or several with "-" between them.
static bool check_number(const std::string& word, const variable& row)
{
    const int base = row.attributes & hexadecimal ? 16 : 10;
    const char* rest = word.c_str();
    for (;;) {
        if (*rest == '-') {
            error(bad_number, "no negative numbers ('%s') allowed in variable %s", rest, row.name);
            return false;
        }
        char* end;
        errno = 0;
        std::strtoul(rest, &end, base);
        if (end == rest || errno) {
            error(bad_number, "couldn't convert '%s' as a base %d number in variable %s", rest,
                  base, row.name);
            return false;
        }
        if (!*end)
            return true;
        if (*end != '-') {
            error(bad_number, "bad character '%c' in variable %s", *end, row.name);
            return false;
        }
        rest = end + 1;
        if (!*rest) {
            error(bad_number, "missing right hand side value for range in %s", row.name);
            return false;
        }
    }
}

static void check_numbers(bcfgfile& file)
{
    for (const variable& row : variables) {
        if (!(row.attributes & (decimal | hexadecimal)))
            continue;
        for (std::string& word : file.values[row.slot]) {
            word = strtolower(word);
            if (word != "\n" && !check_number(word, row))
                break;
        }
    }
}

static void check_bus(bcfgfile& file)
{
    if (file.values[BUS].empty())
        return;
    std::string& name = file.values[BUS][0];
    const int bus = bcfgbustype(name);
    if (!(bus & cm_bustypes)) {
        error(na_bus, "skipping bcfg since only for non-applicable bus %s", name.c_str());
        return;
    }
    if (has_word(bcfgfileindex, AUTOCONF, "false") || has_word(bcfgfileindex, ADDRM, "true")) {
        name = "ISA";
        check_mandatory_variables(file);
        return;
    }
    if (!(bus & (::EISA | ::PCI | ::MCA)))
        return;
    for (std::string& id : file.values[BOARD_IDS])
        id = strtolower(id);
    if (file.values[BOARD_IDS].empty())
        error(bus == ::EISA  ? mand_EISA_symb_not_def
              : bus == ::PCI ? mand_PCI_symb_not_def
                             : mand_MCA_symb_not_def,
              "bcfg bus=%s, no AUTOCONF=false, and BOARD_IDS not set", name.c_str());
}

// The name is used in file names, and as the parameter MODNAME of the driver's boards. The values
// "unused" and "boardset" of MODNAME have special meanings, so no driver can have these names.
static void check_driver_name(const bcfgfile& file)
{
    if (file.values[DRIVER_NAME].empty())
        return;
    const std::string& name = file.values[DRIVER_NAME][0];
    if (name.find_first_of("/:") != std::string::npos || name.find_first_of("-.") == 0 ||
        name == "unused" || name == "boardset")
        error(bad_variable, "invalid DRIVER_NAME '%s'", name.c_str());
}

static bool is_range(const std::string& word)
{
    unsigned long low, high;
    char rest;
    return std::sscanf(word.c_str(), "%lx-%lx%c", &low, &high, &rest) == 2 && high && low <= high;
}

// Only for ISA boards: others don't use these ranges.
static void check_ranges(const bcfgfile& file)
{
    if (!has_word(bcfgfileindex, BUS, "ISA"))
        return;
    for (const char* name : {"PORT", "MEM"})
        for (const std::string& word : file.values[N2O(name)])
            if (word != "\n" && !is_range(word)) {
                error(bad_number, "'%s' in variable %s is not a range like 300-31f", word.c_str(),
                      name);
                break;
            }
}

static void find_driver(bcfgfile& file)
{
    const std::filesystem::path folder = std::filesystem::path(file.path).parent_path();
    file.FullDSP = 0;
    for (const char* name : {"Driver.o", "Driver_atup.o", "Driver_mp.o", "Driver_ccnuma.o"}) {
        std::error_code missing;
        if (!std::filesystem::is_regular_file(folder / name, missing))
            continue;
        file.FullDSP = 1;
        if (GetDriverVersionInfo(bcfgfileindex, folder / name))
            error(bad_ELF, "GetDriverVersionInfo failed");
        return;
    }
    error(bad_DSP, "No DSP available for this driver");
}

void check_whole_file()
{
    bcfgfile& file = bcfgfiles[bcfgfileindex];
    check_mandatory_variables(file);
    check_numbers(file);
    check_bus(file);
    check_driver_name(file);
    if (!bcfghaserrors)
        check_ranges(file);
    if (!bcfghaserrors && cfgversion == 0)
        GiveV0Defaults(bcfgfileindex);
    if (!bcfghaserrors)
        find_driver(file);
}
