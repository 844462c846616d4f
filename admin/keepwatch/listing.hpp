// Prints the listing: columns, process IDs only, or fields for other programs.

#pragma once

inline int Hdr;           // this pass has printed the column header
inline bool check_passwd; // check first whether the password file has changed

// Prints the current process with its files.
void print_proc();
