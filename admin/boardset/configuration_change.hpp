// One board is installed, changed or removed at a time, and none is left half done: what another
// process has found free may be taken a moment later, and what an interrupt leaves behind blocks the
// resources of a board for good.

#pragma once

#include "platform/files.hpp"

// Waits for other processes' changes, up to RMtimeout seconds. Until the end of the block, signals that
// would end the program only end the outside command that is running; the program's own work goes on,
// or is undone.
class configuration_change {
public:
    explicit configuration_change(const char* operation);
    ~configuration_change();
    configuration_change(const configuration_change&) = delete;
    configuration_change& operator=(const configuration_change&) = delete;

    explicit operator bool() const { return is_alone; }

private:
    file_lock lock;
    bool is_alone;
};

// After the reply: ends the program if a signal has asked for that meanwhile.
void obey_passed_signal();
