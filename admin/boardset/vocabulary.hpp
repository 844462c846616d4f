// The vocabulary of board-configuration files.

#pragma once

#include <string>

// For each variable, the index of its value in bcfgfile::values.
namespace slot {
enum : int {
    ADDRM,
    AUTOCONF,
    BOARD_IDS,
    BUS,
    CONFIG_CMDS,
    CONFORMANCE,
    CUSTOM, // the first of nine slots
    CUSTOM_NUM = 15,
    DEPEND,
    DLPI,
    DMA,
    DRIVER_NAME,
    EXTRA_FILES,
    FILES,
    IDTUNE_ARRAY, // the first of nine slots
    IDTUNE_NUM = 31,
    INT,
    MEM,
    NAME,
    NUM_PORTS,
    ODIMEM,
    OLD_DRIVER_NAME,
    PORT,
    POST_SCRIPT,
    PRE_SCRIPT,
    REBOOT,
    RM_ON_FAILURE,
    TOPOLOGY,
    TYPE,
    UNIT,
    UPGRADE_CHECK,
    VERIFY,
    WRITEFW,
    FAILOVER,
    MAX_BD,
    ACTUAL_SEND_SPEED,
    ACTUAL_RECEIVE_SPEED,
    NET_BOOT,
    HELPFILE,
    ISAVERIFY
};
}

constexpr int MAX_BCFG_VARIABLES = 56;

enum section_bit : unsigned {
    no_section = 0,
    DRIVER = 0x100,
    ADAPTER = 0x200,
    NETINSTALL = 0x400, // no line "#NETINSTALL:" begins this section in a file
    MANIFEST = 0x800
};

enum attribute : unsigned {
    multivalued = 0x1,
    decimal = 0x2,
    hexadecimal = 0x4,
    boolean = 0x8,
    mandatory = 0x10
};

struct variable {
    const char* name;
    int slot;
    const char* versions; // the file versions that have it: "0", "1" or "01"
    section_bit section;
    unsigned attributes;

    bool is_in_version(int version) const;
};

extern const variable variables[MAX_BCFG_VARIABLES];

// Returns the row of a variable, or -1 for an unknown name.
int FindSymbolIndex(const std::string& name);

// Returns the slot of a variable, or -1, with an error, for an unknown name.
int N2O(const std::string& name);

// Returns a section's name with a colon, such as "DRIVER:".
const char* SectionName(section_bit section);
