// Access to the resource manager's database. Other programs use the database too, so open it only
// briefly.

#pragma once

#include "platform/resmgr.hpp"

#include <string>
#include <vector>

// Waits up to RMtimeout seconds while another process uses the database.
int OpenResmgr(int mode);

// Keeps the database open while the object exists. Inside another session, uses that one. All
// changes take effect together at the end. While the database is open for writing, start no other
// programs: they may need it.
class resmgr_session {
public:
    resmgr_session(const char* operation, int mode);
    ~resmgr_session() { close(); }
    resmgr_session(const resmgr_session&) = delete;
    resmgr_session& operator=(const resmgr_session&) = delete;

    explicit operator bool() const { return !status; }

    // Ends the session early. Returns 0, or the number of an error that it has reported.
    int close();

    // Ends the session without its changes.
    void give_up();

    int status; // 0, or an error number if the database could not be opened (already reported)

private:
    const char* operation;
    bool is_own;
};

bool is_set(const std::string& value);

// Reads a value from the open database. Reports a failure as an error of the operation.
int read_value(const char* operation, int key, const std::string& parameter, std::string& value,
               int index = 0);

// Opens the database and reads a value. If the value is not set, or on failure, the result begins
// with "-".
std::string value_at(const char* operation, int key, const std::string& parameter);

// All keys of the open database.
std::vector<int> all_keys();

// Returns the machine's buses as a set of bus_bit values, or -1 on failure.
int getbustypes();

// Sets the kernel's print level for network drivers.
int mdi_printcfg(int level);

// Returns the system key for "RM_KEY", else the number at the start of the text, or 0 if it has
// none.
int key_number(const std::string& text);

// The commands resget and resput. assignments has the parameters, "=", and the values.
int resget(const std::string& key, const std::string& parameter);
int resput(const std::string& key, const std::string& assignments);

// Writes one value, which may contain spaces. If there is an active backup key, writes it there,
// too. put_text() also tells the database that the value is a string.
int put_value(int key, const std::string& parameter, const std::string& value);
int put_text(int key, const std::string& parameter, const std::string& value);

// Converts a range such as "300-31f" for put_value().
std::string as_bounds(std::string range);

// Like put_value(), but only writes at this key, prints nothing, and needs an open database.
int put_without_backup(int key, const std::string& parameter, const std::string& value);

// Returns 1 if the key has an ITYPE, 0 if not, -1 on failure.
int ItypeSet(int key);

int ResmgrNextKey(int& key);
int ResmgrDelKey(int key);
int ResmgrHighestKey();

// Returns how many boards a driver has, or -1 on failure.
int ResmgrGetNumBoards(const std::string& driver);

// Removes a board's configuration from its key. For an ISA board, removes the key.
int ResmgrDelInfo(int key);
