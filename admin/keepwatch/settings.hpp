// Settings from the command line, and the user's identity.

#pragma once

#include <string>
#include <sys/types.h>
#include <unordered_set>
#include <vector>

inline const char* Pn = "keepwatch"; // prefix of every message
inline uid_t Myuid;
inline gid_t Mygid;
inline int Mypid;
inline int Setgid;     // the program runs with another group's rights
inline int Setuidroot; // an ordinary user runs it with root's rights

inline int Fand;        // -a: a file must match all selections, not just one
inline int Fblock;      // -b: no calls that a file system could block
inline int Fncache = 1; // paths come from the name cache; -C clears this
inline int Ffield;      // -F: fields for other programs instead of columns
inline int Fhelp;       // -h
inline int Fhost = 1;   // hosts are shown by name; -n clears this
inline int Fnet;        // -i without an address: all Internet files
inline int Fnfs;        // -N: all files on NFS
inline int Foffset;     // -o: only offsets, no sizes
inline int Fovhd;       // -O: no child process for calls that could block
inline int Fpgrp;       // -g: process groups are shown
inline int Fport = 1;   // ports are shown by the names of services; -P clears this
inline int Fppid;       // -R: parent processes are shown
inline int Fsize;       // -s: only sizes, no offsets
inline int Fterse;      // -t: process IDs only
inline int Funix;       // -U: all local sockets
inline int Futol = 1;   // users are shown by their login names; -l clears this
inline int Fwarn;       // -w: no warnings

constexpr int default_interval = 15, default_limit = 15;
inline int RptTm;                   // -r: seconds between two listings; 0: a single listing
inline int TmLimit = default_limit; // -S: seconds to wait for a call that could block

inline const char* Nmlst = nullptr;  // the kernel's symbol file
inline const char* Memory = nullptr; // the kernel's memory file

// -D: what to do with the device cache file, and where it is.
enum cache_mode { cache_ignore, cache_build, cache_read, cache_update };
inline int DCstate = cache_update;
inline std::string DCpathArg;
inline int DChelp;

// -c: beginnings of command names.
inline std::vector<std::string> Cmdl;

// -d: descriptor names and ranges of numbers.
struct fd_lst {
    std::unordered_set<std::string> names;
    std::vector<std::pair<int, int>> ranges;
};
inline fd_lst Fdl;

// -g, -p and -u: the process groups, processes and users that the options name.
struct user_id {
    uid_t id;
    int excluded;
};
inline std::vector<int> Spgrp;
inline std::vector<int> Spid;
inline int Npuns; // number of listed process IDs not found yet
inline std::vector<user_id> Suid;
inline int Nuidincl, Nuidexcl;

// -i: an Internet address, all zero for any; ports from the first to the last, -1 for any.
struct nwad {
    const char* protocol; // "tcp", "udp" or null for both
    unsigned char address[4];
    int first_port;
    int last_port;
};
inline std::vector<nwad> Nwad;

// -F: the fields, each chosen by its letter.
struct field {
    char id;
    char selected;
    const char* description;
};
inline field FieldSel[] = {
    {'a', 0, "access: r = read; w = write; u = read/write"},
    {'c', 0, "command name"},
    {'d', 0, "device character code"},
    {'D', 0, "major/minor device number as 0x<hex>"},
    {'f', 0, "file descriptor"},
    {'i', 0, "inode number"},
    {'l', 0, "lock: r/R = read; w/W = write; u = read/write"},
    {'L', 0, "login name"},
    {'m', 1, "marker between repeated output"},
    {'n', 0, "comment, name, Internet addresses"},
    {'o', 0, "file offset as 0t<dec> or 0x<hex>"},
    {'p', 1, "process ID (PID)"},
    {'g', 0, "process group ID (PGRP)"},
    {'P', 0, "protocol name"},
    {'R', 0, "paRent PID"},
    {'s', 0, "file size"},
    {'S', 0, "stream module and device names"},
    {'t', 0, "file type"},
    {'u', 0, "user ID (UID)"},
    {'0', 0, "use NUL field terminator instead of NL"},
    {0, 0, nullptr},
};
inline char Terminator = '\n';

// The kinds of selection. Selflags has the kinds in use. The selection_flags of a process or file
// have the kinds that this process or file matches.
enum selection_kind : unsigned short {
    select_command = 0x001,
    select_descriptor = 0x002,
    select_address = 0x004,
    select_internet = 0x008,
    select_nfs = 0x010,
    select_named = 0x020,
    select_group = 0x040,
    select_process = 0x080,
    select_user = 0x100,
    select_local_socket = 0x200,
};
constexpr int select_everything = 0x3bf;
inline int Selflags;
inline int Selall = 1;
inline int Selinet; // only Internet files are wanted: mount points don't matter
