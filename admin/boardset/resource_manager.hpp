// Access to the resource manager for all commands. The database is open for as short a time as
// possible, for it is shared with other programs.

#pragma once

#include "platform/resmgr.hpp"

#include <string>
#include <vector>

// Waits up to RMtimeout seconds for other processes.
int OpenResmgr(int mode);

// Opens the database, unless the caller has it open already, until the end of a block. What is
// written counts from then on, all at once. Outside commands may need the database: none may run
// while it is open for writing.
class resmgr_session {
public:
    resmgr_session(const char* operation, int mode);
    ~resmgr_session() { close(); }
    resmgr_session(const resmgr_session&) = delete;
    resmgr_session& operator=(const resmgr_session&) = delete;

    explicit operator bool() const { return !status; }

    // Ends it earlier; 0, or the number of an error that is reported already.
    int close();

    // Ends it as if nothing had been written.
    void give_up();

    int status; // the same for the beginning

private:
    const char* operation;
    bool is_own;
};

bool is_set(const std::string& value);

// Reads a value in an open database; a failure is reported as one of the operation.
int read_value(const char* operation, int key, const std::string& parameter, std::string& value,
               int index = 0);

// The same in a session of its own; "-" for failures too.
std::string value_at(const char* operation, int key, const std::string& parameter);

// All keys of an open database.
std::vector<int> all_keys();

// The machine's buses; -1 for a failure.
int getbustypes();

// The kernel's print level for network drivers.
int mdi_printcfg(int level);

// The key that a command names: a number, or RM_KEY for the system key; 0 for anything else.
int key_number(const std::string& text);

// The commands resget and resput. ASSIGNMENTS are parameters, =, and values.
int resget(const std::string& key, const std::string& parameter);
int resput(const std::string& key, const std::string& assignments);

// Writes one value as it stands, at the key and at the active backup key.
int put_value(int key, const std::string& parameter, const std::string& value);
int put_text(int key, const std::string& parameter, const std::string& value);

// The value that stands for a range "300-31f".
std::string as_bounds(std::string range);

// The same in a database that is open for writing, at this key only, and without a message.
int put_open(int key, const std::string& parameter, const std::string& value);

// 1 when ITYPE is set at the key, 0 when not, -1 for a failure.
int ItypeSet(int key);

int ResmgrNextKey(int& key);
int ResmgrDelKey(int key);
int ResmgrHighestKey();

// How many boards a driver has; -1 for a failure.
int ResmgrGetNumBoards(const std::string& driver);

// Removes what was configured at an element's key. An ISA board's key exists for nothing else.
int ResmgrDelInfo(int key);
