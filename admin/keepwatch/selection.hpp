// Which processes and which of their files are reported.

#pragma once

#include <cstdint>
#include <netinet/in.h>

struct lfile;

// The name arguments: files, and file systems by mount point or device. True when all were found.
bool ck_file_arg(int first, int argc, char** argv);

// Whether a name argument stands for the current file, which then bears that name.
bool is_file_named(int vnode_type);

// The same for an entry of a process file system.
bool is_process_named(int pid, std::uint32_t device);

// Whether every name argument stood for a file that some process holds.
bool all_names_found();

// True for a process that can't be reported; else its selection state and flags are set.
bool is_proc_excl(int pid, int pgrp, uid_t uid, unsigned short& state, unsigned short& flags);
bool is_cmd_excl(const char* command, unsigned short& state, unsigned short& flags);

bool is_file_sel(const lfile& file);

// After the files of a process; true when no other process is wanted.
bool examine_lproc();

// Records the current file's Internet endpoints; either address may be null.
void ent_inaddr(const in6_addr* local_address, int local_port, const in6_addr* foreign_address,
                int foreign_port);
