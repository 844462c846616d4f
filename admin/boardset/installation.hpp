// The state of one idinstall run: data that its steps share, and what to undo if a step fails.

#pragma once

#include "custom_parameters.hpp"
#include "platform/root.hpp"
#include "values.hpp"

#include <string>
#include <vector>

// A line of a System file.
struct system_entry {
    std::string name;
    char configure = 'N';
    long unit = 0;
    short priority = 0, interrupt_type = 0, vector = 0;
    unsigned long io_start = 0, io_end = 0, memory_start = 0, memory_end = 0;
    short dma = 0;
    int bound_cpu = -1;
};

struct kernel_patch {
    std::string symbol;
    int value;
};

struct installation {
    explicit installation(const word_list& words) : arguments(words) {}

    const word_list& arguments;
    int index = -1;      // of the board-configuration file
    int key = -1;        // of the board in the resource manager; -1: none yet
    int backup_key = -1; // see backup_keys.hpp; -1: the board is not recorded yet
    int net = -1;        // number of the "net" instance of an MDI driver
    int boards = 0;      // how many boards the driver already has
    int number = 0;      // the board's number within its driver
    int failover = 0, lanwan = 0;

    std::vector<custom_choice> choices;
    system_entry entry;
    word_list modules;       // new or changed in the link kit
    bool fullrelink = false; // the whole kernel must be rebuilt, not only modules
    std::vector<kernel_patch> patches;
    std::string device_path, interface;

    // The board's parameters for the resource manager, written together at the end.
    struct parameter {
        std::string name, value;
    };
    std::vector<parameter> parameters;

    // What to remove if the installation fails. Each flag is set before its step, because the step
    // may fail halfway.
    bool has_dlpimdi_line = false, has_net_instance = false, has_interface = false;
    bool has_linkset_files = false;

    std::string value(int slot) const { return StringListPrint(index, slot); }
    std::string driver() const { return value(slot::DRIVER_NAME); }

    void record(const std::string& name, const std::string& value)
    {
        parameters.push_back({name, value});
    }
    void record_text(const std::string& name, const std::string& value)
    {
        record(name + ",s", value);
    }
};

// A path in the system's folder for network drivers.
inline std::string nd_folder(const std::string& name)
{
    return at("/etc/inst/nd/" + name);
}
