#include "file_defaults.hpp"

#include "board_files.hpp"
#include "diagnostics.hpp"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

using namespace slot;
namespace fs = std::filesystem;

struct driver_interface {
    std::string conformance, type;
};

// "$interface odi 3.2" in the Master file means conformance 0x320.
static driver_interface read_interface(const fs::path& master)
{
    std::ifstream lines(master);
    if (!lines) {
        failed("GiveV0Defaults: couldn't open %s", master.c_str());
        return {"0x0320", "ODI"};
    }
    for (std::string line; std::getline(lines, line);) {
        char name[80], version[80];
        if (line.size() < 12 || line.size() >= 79 ||
            std::sscanf(line.c_str(), "$interface %79s %79s", name, version) != 2 ||
            std::string(name).compare(0, 3, "odi"))
            continue;
        std::istringstream parts(version);
        std::string major, minor;
        std::getline(parts, major, '.');
        std::getline(parts, minor, '.');
        return {"0x" + major + minor + "0", "ODI"};
    }
    return {"0x02", "DLPI"};
}

static void list_files(int index, const fs::path& top, const fs::path& folder)
{
    std::error_code problem;
    fs::directory_iterator entries(folder, problem);
    if (problem) {
        failed("Couldn't open directory %s", folder.c_str());
        DefineSymbol(index, FILES, "couldn't_open_directory_" + folder.string());
        return;
    }
    for (const fs::directory_entry& entry : entries)
        if (entry.is_directory(problem) && !entry.is_symlink(problem))
            list_files(index, top, entry.path());
        else if (entry.is_regular_file(problem))
            DefineSymbol(index, FILES, entry.path().lexically_relative(top));
        else
            failed("GiveV0Defaults: skipping %s for FILES=", entry.path().c_str());
}

void GiveV0Defaults(int index)
{
    const fs::path folder = fs::path(bcfgfiles[index].path).parent_path();
    const driver_interface found = has_word(index, slot::DLPI, "true")
                                       ? driver_interface{"0x02", "DLPI"}
                                       : read_interface(folder / "Master");
    DefineSymbol(index, CONFORMANCE, found.conformance);
    DefineSymbol(index, TYPE, found.type);
    DefineSymbol(index, MAX_BD, "999");
    DefineSymbol(index, FAILOVER, "false");
    if (has_word(index, BUS, "ISA"))
        DefineSymbol(index, WRITEFW, "false");
    DefineSymbol(index, ACTUAL_RECEIVE_SPEED, "0");
    DefineSymbol(index, ACTUAL_SEND_SPEED, "0");
    for (const char* word : {"nobook", "nohelp"})
        DefineSymbol(index, HELPFILE, word);
    list_files(index, folder, folder);
}
