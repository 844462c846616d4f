// Only one process at a time installs, changes or removes a board, and each change is finished or
// undone. Otherwise two processes could take the same free resources, and an interrupted change
// could block a board's resources for good.

#pragma once

#include "platform/files.hpp"

// Waits up to RMtimeout seconds for other processes' changes. While the object exists, signals such
// as SIGINT do not end the program, so that it can finish or undo its change.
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

// Ends the program if a signal arrived during a change. Call this after the reply to a command.
void raise_pending_signal();
