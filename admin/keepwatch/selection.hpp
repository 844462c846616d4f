// Selects the processes and files to report.

#pragma once

#include <cstdint>
#include <netinet/in.h>

struct lfile;

// Reads the file arguments: files, mount points and devices. Returns true if all were found.
bool ck_file_arg(int first, int argc, char** argv);

// Whether a file argument matches the current file. May also set the file's name.
bool is_file_named(int vnode_type);

// Whether a file argument matches a process's entry in a process file system.
bool is_process_named(int pid, std::uint32_t device);

// Whether every file argument matched an open file.
bool all_names_found();

// Returns true if the process can't be reported; otherwise sets its selection state and flags.
bool is_proc_excl(int pid, int pgrp, uid_t uid, unsigned short& state, unsigned short& flags);
bool is_cmd_excl(const char* command, unsigned short& state, unsigned short& flags);

bool is_file_sel(const lfile& file);

// Call this after reading a process's files. Returns true if no other process is wanted.
bool examine_lproc();

// Records the current file's Internet endpoints; either address may be null.
void ent_inaddr(const in6_addr* local_address, int local_port, const in6_addr* foreign_address,
                int foreign_port);
