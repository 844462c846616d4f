#include "next_boards.hpp"

#include "diagnostics.hpp"
#include "linkset.hpp"
#include "outside_commands.hpp"
#include "resource_manager.hpp"
#include "values.hpp"

#include <set>

using namespace slot;

int AtMAX_BDLimit(int index)
{
    const std::string limit = StringListPrint(index, MAX_BD);
    const std::string driver = StringListPrint(index, DRIVER_NAME);
    if (limit.empty())
        return 0;
    const auto highest = leading_number(limit);
    if (!highest) {
        notice("AtMAX_BDLimit: invalid MAX_BD number for bcfgindex %d:%s", index, limit.c_str());
        return -1;
    }
    if (driver.empty())
        return failed("AtMAX_BDLimit: DRIVER_NAME not set for bcfgindex %d", index);
    const int boards = ResmgrGetNumBoards(driver);
    if (boards < 0)
        return failed("AtMAX_BDLimit: ResmgrGetNumBoards returned -1");
    if (boards < *highest)
        return 0;
    notice("AtMAX_BDLimit: %s at bcfg MAX_BD(%d); returning 1", driver.c_str(), *highest);
    return 1;
}

static int getlowestnetX()
{
    constexpr int highest = 100, is_installed = 0x7;
    for (int n = 0; n < highest; ++n) {
        const std::string module = "net" + std::to_string(n);
        const int status = idcheck("-p", module);
        if (status < 0)
            return failed("getlowestnetX: problem running cmd 'idcheck -p %s'", module.c_str());
        if (!(status & is_installed))
            return n;
    }
    return failed("getlowestnetX: reached %d without finding free slot; returning failure",
                  highest);
}

// A board that was removed from the machine keeps its number: its backup key still records it.
int free_board_number(const std::string& driver)
{
    static const char* const self = "free_board_number";
    const resmgr_session session(self, for_reading);
    if (!session)
        return -1;
    std::set<std::string> taken;
    for (int key : all_keys())
        if (value_at(self, key, "MODNAME") == driver ||
            value_at(self, key, "BACKUPMODNAME,s") == driver)
            taken.insert(value_at(self, key, "DEV_NAME,s"));
    int number = 0;
    while (taken.contains("/dev/" + driver + "_" + std::to_string(number)) ||
           taken.contains("/dev/mdi/" + driver + std::to_string(number)))
        ++number;
    return number;
}

int element_names::net_number(const std::string& board)
{
    if (const auto existing = net_of_board(board))
        return *existing;
    if (lowest_net < 0)
        lowest_net = getlowestnetX();
    return lowest_net;
}

std::string element_names::next(const char* operation, int index)
{
    const std::string driver = StringListPrint(index, DRIVER_NAME);
    const int number = free_board_number(driver);
    if (number < 0)
        return "";
    if (HasString(index, TYPE, "MDI", true) != 1)
        return driver + "_" + std::to_string(number);
    const int net = net_number(driver + std::to_string(number));
    if (net >= 0)
        return "net" + std::to_string(net);
    failed("%s: error in getlowestnetX", operation);
    return "";
}
