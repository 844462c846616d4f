#include "vocabulary.hpp"

#include "diagnostics.hpp"

#include <cstring>

using namespace slot;

constexpr variable variables[MAX_BCFG_VARIABLES] = {
    {"ADDRM", ADDRM, "0", NETINSTALL, boolean},
    {"AUTOCONF", AUTOCONF, "01", DRIVER, boolean},
    {"BOARD_IDS", BOARD_IDS, "01", ADAPTER, multivalued},
    {"BUS", BUS, "01", ADAPTER, mandatory},
    {"CONFIG_CMDS", CONFIG_CMDS, "01", MANIFEST, multivalued},
    {"CONFORMANCE", CONFORMANCE, "1", ADAPTER, hexadecimal | mandatory},
    {"CUSTOM[1]", CUSTOM, "01", DRIVER, multivalued},
    {"CUSTOM[2]", CUSTOM + 1, "01", DRIVER, multivalued},
    {"CUSTOM[3]", CUSTOM + 2, "01", DRIVER, multivalued},
    {"CUSTOM[4]", CUSTOM + 3, "01", DRIVER, multivalued},
    {"CUSTOM[5]", CUSTOM + 4, "01", DRIVER, multivalued},
    {"CUSTOM[6]", CUSTOM + 5, "01", DRIVER, multivalued},
    {"CUSTOM[7]", CUSTOM + 6, "01", DRIVER, multivalued},
    {"CUSTOM[8]", CUSTOM + 7, "01", DRIVER, multivalued},
    {"CUSTOM[9]", CUSTOM + 8, "01", DRIVER, multivalued},
    {"CUSTOM_NUM", CUSTOM_NUM, "01", DRIVER, decimal},
    {"DEPEND", DEPEND, "01", DRIVER, multivalued},
    {"DLPI", slot::DLPI, "0", DRIVER, boolean},
    {"DMA", DMA, "01", ADAPTER, multivalued | decimal},
    {"DRIVER_NAME", DRIVER_NAME, "01", DRIVER, mandatory},
    {"EXTRA_FILES", EXTRA_FILES, "01", MANIFEST, multivalued},
    {"FAILOVER", FAILOVER, "1", DRIVER, boolean | mandatory},
    {"FILES", FILES, "1", MANIFEST, multivalued | mandatory},
    {"HELPFILE", HELPFILE, "1", DRIVER, multivalued | mandatory},
    {"IDTUNE_ARRAY[1]", IDTUNE_ARRAY, "01", DRIVER, multivalued},
    {"IDTUNE_ARRAY[2]", IDTUNE_ARRAY + 1, "01", DRIVER, multivalued},
    {"IDTUNE_ARRAY[3]", IDTUNE_ARRAY + 2, "01", DRIVER, multivalued},
    {"IDTUNE_ARRAY[4]", IDTUNE_ARRAY + 3, "01", DRIVER, multivalued},
    {"IDTUNE_ARRAY[5]", IDTUNE_ARRAY + 4, "01", DRIVER, multivalued},
    {"IDTUNE_ARRAY[6]", IDTUNE_ARRAY + 5, "01", DRIVER, multivalued},
    {"IDTUNE_ARRAY[7]", IDTUNE_ARRAY + 6, "01", DRIVER, multivalued},
    {"IDTUNE_ARRAY[8]", IDTUNE_ARRAY + 7, "01", DRIVER, multivalued},
    {"IDTUNE_ARRAY[9]", IDTUNE_ARRAY + 8, "01", DRIVER, multivalued},
    {"IDTUNE_NUM", IDTUNE_NUM, "01", DRIVER, decimal},
    {"INT", INT, "01", ADAPTER, multivalued | decimal},
    {"ISAVERIFY", ISAVERIFY, "1", DRIVER, multivalued},
    {"MAX_BD", MAX_BD, "1", ADAPTER, decimal | mandatory},
    {"MEM", MEM, "01", ADAPTER, multivalued | hexadecimal},
    {"NAME", NAME, "01", DRIVER, multivalued | mandatory},
    {"NET_BOOT", NET_BOOT, "1", ADAPTER, 0},
    {"NUM_PORTS", NUM_PORTS, "01", ADAPTER, decimal},
    {"ODIMEM", ODIMEM, "0", DRIVER, boolean},
    {"OLD_DRIVER_NAME", OLD_DRIVER_NAME, "0", DRIVER, 0},
    {"PORT", PORT, "01", ADAPTER, multivalued | hexadecimal},
    {"POST_SCRIPT", POST_SCRIPT, "01", MANIFEST, multivalued},
    {"PRE_SCRIPT", PRE_SCRIPT, "01", MANIFEST, multivalued},
    {"REBOOT", REBOOT, "01", DRIVER, boolean},
    {"ACTUAL_RECEIVE_SPEED", ACTUAL_RECEIVE_SPEED, "1", ADAPTER, decimal | mandatory},
    {"RM_ON_FAILURE", RM_ON_FAILURE, "01", DRIVER, multivalued},
    {"ACTUAL_SEND_SPEED", ACTUAL_SEND_SPEED, "1", ADAPTER, decimal | mandatory},
    {"TOPOLOGY", TOPOLOGY, "01", ADAPTER, multivalued | mandatory},
    {"TYPE", TYPE, "1", DRIVER, mandatory},
    {"UNIT", UNIT, "01", ADAPTER, decimal},
    {"UPGRADE_CHECK", UPGRADE_CHECK, "0", DRIVER, 0},
    {"VERIFY", VERIFY, "0", DRIVER, boolean},
    {"WRITEFW", WRITEFW, "1", DRIVER, boolean},
};

// Checks that no row is missing.
static_assert(variables[MAX_BCFG_VARIABLES - 1].name);

bool variable::is_in_version(int version) const
{
    return version >= 0 && version <= 1 && std::strchr(versions, '0' + version);
}

int FindSymbolIndex(const std::string& name)
{
    for (int row = 0; row < MAX_BCFG_VARIABLES; ++row)
        if (name == variables[row].name)
            return row;
    return -1;
}

int N2O(const std::string& name)
{
    const int row = FindSymbolIndex(name);
    if (row < 0)
        return failed("N2O: couldn't find offset in nameoffsettable[] for %s", name.c_str());
    return variables[row].slot;
}

const char* SectionName(section_bit section)
{
    switch (section) {
    case DRIVER:
        return "DRIVER:";
    case ADAPTER:
        return "ADAPTER:";
    case NETINSTALL:
        return "NETINSTALL:";
    case MANIFEST:
        return "MANIFEST:";
    default:
        return "no section";
    }
}
