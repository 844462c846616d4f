// Settings from the command line, the environment and commands.

#pragma once

#include <string>

inline int aflag = 0;    // tabs between columns
inline int bflag = 0;    // idinstall, idmodify and idremove also run idbuild
inline int cflag = 0;    // with -f: read commands after loading the file
inline char delim = ' '; // separates the values of resput
inline int errorsarefatal = 0;
inline int fflag = 0; // load a single file
inline int hflag = 0; // print headings above columns
inline int iflag = 0; // print all fields of a driver's version note
inline int jflag = 0; // log the output of outside commands
inline int moremode = 0;
inline int nflag = 0; // print no prompt
inline int qflag = 0; // don't load the default directories
inline int tclmode = 0;
inline int bequiet = 1;
inline int dangerousdetect = 0; // isaautodetect also tries ranges that are in use
inline int zflag = 0;           // only run the boot-time check
inline int Dflag = 0, cfgdebug = 0;
inline int RMtimeout = 60;
inline int candomore = 1;

inline std::string single_file, boot_check_argument;

// This machine's buses, as bus_bits.
inline int cm_bustypes = 0;

constexpr const char* prompt = "boardset>";

// Reads the options, then their environment variables. Prints the usage and ends the program after
// a wrong option.
void read_options(int argc, char** argv);
