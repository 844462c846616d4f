#include "topologies.hpp"

#include "diagnostics.hpp"
#include "key_searches.hpp"
#include "next_boards.hpp"
#include "platform/hardware.hpp"
#include "reply.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"
#include "unclaimed_boards.hpp"
#include "values.hpp"

#include <algorithm>
#include <cstring>

using namespace slot;

const topology topologies[9] = {
    {LAN, "ETHER", "Ethernet"},
    {LAN, "TOKEN", "Token-Ring"},
    {WAN, "ISDN", "Integrated Services Digital Network (ISDN)"},
    {LAN, "FDDI", "Fiber Distributed Data Interface (FDDI)"},
    {LAN, "ATM", "Asynchronous Transfer Mode (ATM)"},
    {WAN, "X25", "X.25"},
    {LAN, "FRAMERELAY", "Frame Relay"},
    {LAN | WAN, "OTHER", "Other Topology"},
    {WAN, "SERIAL", "Serial connection"},
};

const topology* find_topology(const std::string& name)
{
    for (const topology& row : topologies)
        if (upper_case(name) == row.name)
            return &row;
    return nullptr;
}

int ISAsetavail(int index)
{
    struct resource {
        int slot;
        const char* name;
    };
    for (const resource& row : {resource{INT, "INT"}, {PORT, "PORT"}, {MEM, "MEM"}, {DMA, "DMA"}}) {
        const word_list words = all_words(index, row.slot);
        bool has_free = words.empty();
        for (const std::string& word : words) {
            const int answer = IsParam(row.slot, word, -1);
            if (answer < 0)
                return failed("IsParam for %s returned -1", row.name);
            has_free = has_free || answer;
        }
        if (!has_free)
            return 0;
    }
    return 1;
}

// Returns 1 if a board of the file can be installed now, 0 if not, -1 on failure.
static int is_installable(int index)
{
    if (file_buses(index) & cm_bustypes & ::ISA) {
        const int answer = ISAsetavail(index);
        if (answer < 0)
            return failed("ShowAllTopologies: ISAsetavail failure");
        if (answer)
            return 1;
        notice("ShowAllTopologies: skipping bcfgindex %d; no ISA set available to use", index);
    }
    const int answer = ResBcfgUnclaimed(index);
    return answer < 0 ? failed("ShowAllTopologies: ResBcfgUnclaimed failed") : answer;
}

int ShowAllTopologies(const std::string& text)
{
    const int kind = upper_case(text) == "LAN" ? LAN : upper_case(text) == "WAN" ? WAN : 0;
    if (!kind)
        return failed("ShowAllTopologies has a LAN or WAN argument");

    size_t name_width = 0, full_name_width = 0;
    for (const topology& row : topologies) {
        name_width = std::max(name_width, std::strlen(row.name));
        full_name_width = std::max(full_name_width, std::strlen(row.full_name));
    }
    StartList({{"TOPOLOGY", static_cast<int>(name_width) + 2},
               {"FULLNAME", static_cast<int>(full_name_width) + 2}});

    const resmgr_session session("ShowAllTopologies", for_reading);
    std::vector<int> installable;
    for (int index = 0; index < bcfgfileindex; ++index) {
        const bool is_asked_for =
            std::any_of(std::begin(topologies), std::end(topologies), [&](const topology& row) {
                return row.kinds & kind && has_word(index, TOPOLOGY, row.name);
            });
        const int answer = is_asked_for ? is_installable(index) : 0;
        if (answer < 0)
            return -1;
        if (answer)
            installable.push_back(index);
    }
    bool is_empty = true;
    for (const topology& row : topologies) {
        if (!(row.kinds & kind) ||
            std::none_of(installable.begin(), installable.end(),
                         [&](int index) { return has_word(index, TOPOLOGY, row.name); }))
            continue;
        AddToList({row.name, row.full_name});
        is_empty = false;
    }
    if (is_empty && !add_empty_list())
        return failed("there are no bcfgs with topologies of type %s", upper_case(text).c_str());
    return 0;
}

// Returns 1 if it added a row, 0 if not, -1 on failure.
static int show_isa_driver(int index, element_names& names)
{
    const std::string driver = StringListPrint(index, DRIVER_NAME),
                      name = StringListPrint(index, NAME);
    if (driver.empty())
        return 0;
    const int limit = AtMAX_BDLimit(index);
    if (limit < 0)
        return -1;
    if (limit) {
        notice("not displaying '%s'(%s); driver at MAX_BD limit", name.c_str(), driver.c_str());
        return 0;
    }
    const int available = ISAsetavail(index);
    if (available < 0)
        return failed("ShowTopo: ISAsetavail returned failure");
    if (!available) {
        notice("not displaying '%s'(%s); no ISA parameter set available", name.c_str(),
               driver.c_str());
        return 0;
    }
    const std::string element = names.next("ShowTopo", index);
    if (element.empty())
        return -1;
    AddToList({"", std::to_string(index), driver, name + bcfgfiles[index].version_text, element,
               upper_case(StringListPrint(index, BUS)),
               upper_case(StringListPrint(index, TOPOLOGY))});
    return 1;
}

int ShowTopo(const std::string& text)
{
    const topology* wanted = find_topology(text);
    if (!wanted) {
        failed("Unknown topology '%s';use one of the following:", text.c_str());
        for (const topology& row : topologies)
            failed("%s", row.name);
        return -1;
    }
    StartList({{"KEY", 3},
               {"BCFGINDEX", 7},
               {"DRIVER_NAME", 10},
               {"NAME", 53},
               {"LSETELEMENT", 12},
               {"BUS", 5},
               {"TOPOLOGIES", 15}});
    const resmgr_session session("ShowTopo", for_reading);
    element_names names;
    int rows = ResShowUnclaimed(wanted->name, names);
    if (rows < 0)
        return failed("ShowTopo - returning due to errors in ResShowUnclaimed");
    for (int index = 0; index < bcfgfileindex && cm_bustypes & ::ISA; ++index) {
        if (!(file_buses(index) & ::ISA) || !has_word(index, TOPOLOGY, wanted->name))
            continue;
        const int row = show_isa_driver(index, names);
        if (row < 0)
            return -1;
        rows += row;
    }
    return rows ? 0 : failed("No loaded drivers use topology %s", wanted->name);
}
