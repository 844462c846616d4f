// The listing: columns, process IDs alone, or fields for other programs.

#pragma once

inline int Hdr;           // the column header stands in this pass's output
inline bool check_passwd; // the password file may have changed since the last look

// Prints the current process with its files.
void print_proc();
