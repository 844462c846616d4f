// Searches the resource manager's keys.

#pragma once

#include <optional>
#include <string>
#include <vector>

// unclaimed: the key of a board without a driver. configured: the key of a board with one.
// backup: a second key with a copy of a board's parameters. `modname` is the key's MODNAME.
enum class key_kind { unclaimed, configured, backup };
key_kind kind_of(const std::string& modname);

// Returns the keys of an element, or nothing after reporting an error.
std::optional<std::vector<int>> keys_of_element(const std::string& element, key_kind kind);

// Returns the first key of an element, or -1.
int resshowkey(const std::string& element, key_kind kind);

// Returns an element's configured key, else its backup key with a notice, else -1. The element
// replaces the %s in the notice.
int key_or_backup(const std::string& element, const char* notice_format);

struct isa_parameters {
    std::string irq, dma, ioaddr, memaddr; // lower case; ranges as "300-31f"; "-": none
};

// Reads the resources that an ISA board uses. Returns false on failure.
bool showISAcurrent(const std::string& element, isa_parameters& found);

// Returns 1 if no board uses this INT, DMA, PORT or MEM value (`slot` says which), 0 if one does,
// -1 on failure. Ignores the board with the given key, unless that is -1.
int IsParam(int slot, const std::string& value, int key);

// Counts the boards with the given driver type. Returns -1 on failure.
int resgetcount(const std::string& type);

// Counts the boards that use odimem, the buffers that all ODI drivers share. Returns -1 on failure.
int ResODIMEMCount();

// Returns 1 if a configured board needs the module, 0 if none does, -1 on failure.
int DependStillNeeded(const std::string& module);

struct driver_facts {
    std::string name, type, device, depend;
};

// Reads what a board's key, or its backup key, records about the driver. Returns 0 or an error
// number.
int ResGetNameTypeDeviceDepend(int key, bool is_backup, driver_facts& facts);

// Gets the board's "net" interface. Returns 0, or -1 if it has none.
int ResmgrGetNetX(int key, std::string& net);
