// The hardware resource manager: a database of keys, one for each board, and one for the machine.
// Each key has named parameters with any number of values.
//
// A parameter's name may end in its type: ",n" a number, ",r" a range of two hexadecimal numbers
// with a blank between, ",s" text. It must for those that the resource manager does not know.
// Read as another type, a value's bytes are taken for what they then mean. "-" is a value that
// is not set, "- -" such a range.
//
// Every function returns 0 or an error number.

#pragma once

#include <string>

constexpr int system_key = -1;

enum open_mode { for_reading = 0, for_writing = 1, for_both = 2 };

constexpr int needs_type = 21; // the name of an unknown parameter without its type

// EINVAL when this process has the database open already. For writing also EBUSY, while another
// process does so. EIO when it cannot be understood.
int RMopen(int mode);
bool RMisopen();

// Where it cannot: a file and a line.
inline std::string damaged_place;

// All changes are kept; or none, when there is an error or they are not wanted any more.
int RMclose(bool keeps_changes = true);

int RMgetvals(int key, const std::string& parameter, int index, std::string& value);

// Replaces the values of parameters. These have blanks between them, the values the delimiter.
// Each parameter gets one value, the last one all that are left.
int RMputvals_d(int key, const std::string& parameters, const std::string& values, char delimiter);

// Gives another key all values of a parameter.
int RMcopyparam(int from, int to, const std::string& parameter);

int RMdelvals(int key, const std::string& parameter);

// The key that follows, from 0 on; ENOENT after the last.
int RMnextkey(int& key);
int RMnewkey(int& key);
int RMdelkey(int key);

// The key of a driver's board, counted from 0.
int RMgetbrdkey(const std::string& driver, int instance, int& key);

// The name of a key's parameter, counted from 0.
int RMnextparam(int key, int index, std::string& name);
