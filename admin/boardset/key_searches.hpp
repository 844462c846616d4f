// Finds things in the resource manager.

#pragma once

#include <optional>
#include <string>
#include <vector>

// What a key stands for, as its driver name tells.
enum class key_kind { unclaimed, configured, backup };
key_kind kind_of(const std::string& modname);

// The keys with an element name; nothing, with the error, for a failure.
std::optional<std::vector<int>> keys_of_element(const std::string& element, key_kind kind);

// The first of them; -1 when there is none.
int resshowkey(const std::string& element, key_kind kind);

// The configured key of an element, else its backup key, else -1. The first notice has the
// element's name.
int key_or_backup(const std::string& element, const char* notice_format);

struct isa_parameters {
    std::string irq, dma, ioaddr, memaddr; // lower-case, ranges as "300-31f", "-" without one
};

// What an ISA board uses now; false for failures.
bool showISAcurrent(const std::string& element, isa_parameters& found);

// For the parameter of a slot (INT, DMA, PORT or MEM): 1 when no key but the given one (-1: none)
// uses the value, 0 when one does, -1 for a failure.
int IsParam(int slot, const std::string& value, int key);

// How many boards are of a driver type; -1 for a failure.
int resgetcount(const std::string& type);

// How many boards use the memory of ODI drivers; -1 for a failure.
int ResODIMEMCount();

// 1 when a configured board needs the module, 0 when none, -1 for a failure.
int DependStillNeeded(const std::string& module);

// What a board's key, or its backup key, tells of its driver; 0 or the number of a failure.
struct driver_facts {
    std::string name, type, device, depend;
};
int ResGetNameTypeDeviceDepend(int key, bool is_backup, driver_facts& facts);

// The board's "net" interface; 0, or -1 when it has none.
int ResmgrGetNetX(int key, std::string& net);
