// Prints the listing: columns, process IDs only, or fields for other programs.

#pragma once

inline int Hdr;           // the column header of this listing has been printed
inline bool check_passwd; // login names may be out of date: check whether /etc/passwd has changed

// Prints what is selected of the current process and its files.
void print_proc();
