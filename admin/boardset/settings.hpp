// What the command line, the environment and commands have switched on.

#pragma once

#include <string>

inline int aflag = 0;    // tabs between columns
inline int bflag = 0;    // the installing commands rebuild the kernel too
inline int cflag = 0;    // commands follow the single file
inline char delim = ' '; // between the values of resput
inline int errorsarefatal = 0;
inline int fflag = 0; // a single file is loaded
inline int hflag = 0; // headings above columns
inline int iflag = 0; // all fields of a version note
inline int jflag = 0; // the output of commands goes to the log
inline int moremode = 0;
inline int nflag = 0; // no prompt
inline int qflag = 0; // the default directories are not loaded
inline int tclmode = 0;
inline int bequiet = 1;
inline int dangerousdetect = 0; // isaautodetect tries ranges that are taken
inline int zflag = 0;           // the boot-time check
inline int Dflag = 0, cfgdebug = 0;
inline int RMtimeout = 60;
inline int candomore = 1;

inline std::string single_file, boot_check_argument;

// The buses that this machine has, as bus_bits.
inline int cm_bustypes = 0;

constexpr const char* prompt = "boardset>";

// Reads the options, then their mirrors in the environment. Ends the program when it has to
// explain its usage.
void read_options(int argc, char** argv);
