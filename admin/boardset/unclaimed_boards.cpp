#include "unclaimed_boards.hpp"

#include "diagnostics.hpp"
#include "key_searches.hpp"
#include "next_boards.hpp"
#include "platform/hardware.hpp"
#include "reply.hpp"
#include "resource_manager.hpp"
#include "values.hpp"

using namespace slot;

struct found_board {
    int key, bus;
    std::string identity, subsystem; // BRDID and SBRDID, lower case
    std::string place;
};

// A board's location: " - PCI Bus#0 Device#3 Function#0".
static std::string place_of(const found_board& board)
{
    struct part {
        const char *label, *parameter;
        int buses;
    };
    static constexpr part parts[] = {{" Bus#", "BUSNUM", ::PCI},
                                     {" Device#", "DEVNUM", ::PCI},
                                     {" Function#", "FUNCNUM", ::PCI},
                                     {" Slot#", "SLOT", ::PCI | ::EISA | ::MCA}};
    std::string place = board.bus == ::PCI ? " - PCI" : board.bus == ::EISA ? " - EISA" : " - MCA";
    for (const part& row : parts) {
        std::string value;
        if (!(row.buses & board.bus) || RMgetvals(board.key, row.parameter, 0, value) ||
            !is_set(value))
            continue;
        if (board.bus == ::MCA) // counts from 0, but the machine's labels count from 1
            value = std::to_string(leading_number(value).value_or(0) + 1);
        place += row.label + value;
    }
    return place;
}

static bool read_board(const char* operation, int key, found_board& board, bool& is_wanted)
{
    std::string driver, bus;
    is_wanted = false;
    if (read_value(operation, key, "MODNAME", driver) ||
        read_value(operation, key, "BRDBUSTYPE", bus) ||
        read_value(operation, key, "BRDID", board.identity) ||
        read_value(operation, key, "SBRDID", board.subsystem))
        return false;
    board.key = key;
    board.bus = leading_number(bus).value_or(0) & (::EISA | ::PCI | ::MCA);
    if (kind_of(driver) != key_kind::unclaimed || !board.bus)
        return true;
    is_wanted = is_set(board.identity) || is_set(board.subsystem);
    if (!is_wanted)
        failed("%s: both BRDID and SBRDID aren't set for resmgr key %d!", operation, key);
    board.identity = strtolower(board.identity);
    board.subsystem = strtolower(board.subsystem);
    board.place = place_of(board);
    return true;
}

static std::optional<std::vector<found_board>> find_boards(const char* operation)
{
    const resmgr_session session(operation, for_reading);
    std::vector<found_board> boards;
    if (!session)
        return {};
    for (int key : all_keys()) {
        found_board board;
        bool is_wanted;
        if (!read_board(operation, key, board, is_wanted))
            return {};
        if (is_wanted)
            boards.push_back(board);
    }
    return boards;
}

static bool suits(const found_board& board, int index)
{
    const auto is_listed = [&](const std::string& id) {
        return is_set(id) && !id.empty() && has_word(index, BOARD_IDS, id);
    };
    return (is_listed(board.identity) || is_listed(board.subsystem)) &&
           file_buses(index) & board.bus;
}

bool suits_board(int index, int key)
{
    const resmgr_session session("suits_board", for_reading);
    found_board board;
    bool is_wanted;
    return session && read_board("suits_board", key, board, is_wanted) && is_wanted &&
           suits(board, index);
}

// Returns 1 if it added a row, 0 if not, -1 on failure.
static int show_board(const found_board& board, int index,
                      const std::optional<std::string>& topology, element_names& names)
{
    static const char* const self = "ResShowUnclaimed";
    if (topology && !has_word(index, TOPOLOGY, *topology))
        return 0;
    const std::string name = StringListPrint(index, NAME),
                      driver = StringListPrint(index, DRIVER_NAME);
    const std::string card =
        (name.empty() ? "Unknown Card" : name) + bcfgfiles[index].version_text + board.place;
    const int limit = AtMAX_BDLimit(index);
    if (limit == 1) {
        notice("not displaying smart board '%s'(%s); driver at MAX_BD limit", card.c_str(),
               driver.c_str());
        return 0;
    }
    if (limit < 0)
        notice("ResShowUnclaimed: AtMAX_BDLimit returned -1");
    const std::string element = names.next(self, index);
    if (element.empty())
        return -1;
    AddToList({std::to_string(board.key), std::to_string(index), driver, card, element,
               StringListPrint(index, BUS), StringListPrint(index, TOPOLOGY)});
    return 1;
}

int ResShowUnclaimed(const std::optional<std::string>& topology, element_names& names)
{
    const auto boards = find_boards("ResShowUnclaimed");
    if (!boards)
        return -1;
    int rows = 0;
    for (const found_board& board : *boards) {
        for (int index = 0; index < bcfgfileindex; ++index) {
            const int row = suits(board, index) ? show_board(board, index, topology, names) : 0;
            if (row < 0)
                return -1;
            rows += row;
        }
    }
    return rows;
}

int resshowunclaimed()
{
    const resmgr_session session("resshowunclaimed", for_reading);
    element_names names;
    StartList({{"KEY", 3},
               {"BCFGINDEX", 4},
               {"DRIVER_NAME", 10},
               {"NAME", 58},
               {"LSETELEMENT", 12},
               {"BUS", 5},
               {"TOPOLOGIES", 15}});
    const int rows = ResShowUnclaimed({}, names);
    if (rows == 0 && !add_empty_list())
        failed("there are no unclaimed boards for loaded bcfgs");
    return rows < 0 ? -1 : 0;
}

int ResBcfgUnclaimed(int index)
{
    const auto boards = find_boards("ResUnclaimed");
    if (!boards)
        return -1;
    for (const found_board& board : *boards) {
        if (!suits(board, index))
            continue;
        if (AtMAX_BDLimit(index) == 0)
            return 1;
        notice("%s at bcfg MAX_BD; skipping smart card",
               StringListPrint(index, DRIVER_NAME).c_str());
    }
    return 0;
}
