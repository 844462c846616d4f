// The hardware resource manager: a database with one key for each board, and one for the machine.
// Each key has named parameters with any number of values.
//
// A parameter's name can end with its type: ",n" for a number, ",r" for a range (two hexadecimal
// numbers with a blank between), ",s" for text. Unknown parameters need the type. Reading a value
// as another type reinterprets its bytes. A value that is not set is "-", a range "- -".
//
// Every function except RMisopen() returns 0 or an error number.

#pragma once

#include <string>

constexpr int system_key = -1;

enum open_mode { for_reading = 0, for_writing = 1, for_both = 2 };

constexpr int needs_type = 21; // the error for an unknown parameter without a type

// Returns EINVAL if this process already has the database open, EIO if the file is damaged. Only
// one process at a time can open it for writing; other writers get EBUSY.
int RMopen(int mode);
bool RMisopen();

// The file and line where RMopen() found damage.
inline std::string damaged_place;

// Writes all changes, unless keeps_changes is false. After an error, the old file is unchanged.
int RMclose(bool keeps_changes = true);

int RMgetvals(int key, const std::string& parameter, int index, std::string& value);

// Replaces the values of parameters. Blanks separate the parameters, the delimiter separates the
// values. Each parameter gets one value, the last one gets all that remain.
int RMputvals_d(int key, const std::string& parameters, const std::string& values, char delimiter);

// Copies all values of a parameter to another key.
int RMcopyparam(int from, int to, const std::string& parameter);

int RMdelvals(int key, const std::string& parameter);

// Replaces key by the next higher one; 0 gives the first. Returns ENOENT after the last.
int RMnextkey(int& key);
int RMnewkey(int& key);
int RMdelkey(int key);

// Gets the key of a driver's board; instance counts from 0.
int RMgetbrdkey(const std::string& driver, int instance, int& key);

// Gets the name of a key's parameter; index counts from 0.
int RMnextparam(int key, int index, std::string& name);
