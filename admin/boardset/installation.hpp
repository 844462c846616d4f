// One run of idinstall: what its steps learn from each other, and what has to be undone when a
// later one fails.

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
    int index = -1; // of the board-configuration file
    int key = -1; // of the board; one that the firmware did not find has none before it is recorded
    int backup_key = -1; // -1: nothing is recorded
    int net = -1;        // the number of the "net" instance of an MDI driver
    int boards = 0;      // that the driver had before
    int number = 0;      // of the board among the driver's
    int failover = 0, lanwan = 0;

    std::vector<custom_choice> choices;
    system_entry entry;
    word_list modules;       // new or changed in the link kit
    bool fullrelink = false; // modules do not do: the whole kernel has to be rebuilt
    std::vector<kernel_patch> patches;
    std::string device_path, interface;

    // What the resource manager will be told of the board, all at once at the end.
    struct parameter {
        std::string name, value;
    };
    std::vector<parameter> parameters;

    // What a failure has to undo. Each is set before its step: half of that may have happened.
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

// Where the system keeps what network drivers need.
inline std::string nd_folder(const std::string& name)
{
    return at("/etc/inst/nd/" + name);
}
