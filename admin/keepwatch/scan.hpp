// Reads processes and their open files from an image of kernel memory.

#pragma once

#include "platform/kernel_records.hpp"

#include <cstdint>
#include <string>
#include <vector>

// The size of the longest NAME text, including the null character at its end.
constexpr std::size_t longest_name_text = 1024;

struct internet_address {
    bool present = false;
    int port = 0;
    in6_addr address{};
};

enum node_kind : int {
    node_none,
    node_ordinary,
    node_fifo,
    node_nfs,
    node_namefs,
    node_proc,
    node_stream,
    node_character_device,
    node_block_device,
};

enum inode_kind : unsigned char { inode_none, inode_number, inode_protocol };

struct lfile {
    char access = ' ';
    char lock = ' ';
    bool device_known = false;
    unsigned char inode_kind = inode_none;
    bool stream = false;
    bool offset_known = false;
    bool size_known = false;
    char descriptor[8] = "";
    char protocol[6] = "";
    char type[9] = "";
    unsigned short selection_flags = 0;
    int kind = node_none;
    std::uint64_t offset = 0;
    std::uint64_t size = 0;
    std::uint32_t device = 0;
    std::uint32_t file_system_device = 0; // differs from `device` for /dev/null, for example
    std::uint64_t inode = 0;
    std::string device_text;
    const char* mount_directory = nullptr;
    const char* mount_device = nullptr;
    const char* mount_part = nullptr; // set if only a part of the file system is mounted there
    internet_address local_address;
    internet_address foreign_address;
    std::string name;
    std::string name_addendum;
    kernel::address node = 0; // the file's vnode, for the name cache
};

constexpr unsigned short process_selected = 0x1;
constexpr unsigned short process_has_files = 0x2;

struct lproc {
    std::string command;
    unsigned short selection_flags;
    unsigned short selection_state;
    int process_id;
    int process_group;
    int parent_id;
    uid_t user_id;
    std::vector<lfile> files;
};

inline std::vector<lproc> Lproc;
inline lproc* Lp; // the process being read or printed
inline lfile* Lf; // the file of that process being read or printed

// Facts about the kernel, set by initialize().
inline int CloneMaj;
inline bool HaveCloneMaj;
inline std::vector<std::string> Fsinfo; // file system types; the first one is number 1

void initialize();
void gather_proc_info();

// Copies a record from kernel memory. Returns 0 on success, 1 after a short read, and -1 if the
// address is invalid.
int kread(kernel::address from, void* to, std::size_t length);

template <typename Record> bool read_record(kernel::address from, Record& record)
{
    return from && kread(from, &record, sizeof record) == 0;
}

// Copies a text from kernel memory, cut to size.
bool read_text(kernel::address from, char* text, std::size_t size);

// Gets the value of a kernel symbol by its nickname. Returns -1 if there is none.
int get_Nl_value(const char* nickname, kernel::address& value);

void alloc_lproc(int pid, int pgrp, int ppid, uid_t uid, const char* command, unsigned short state,
                 unsigned short flags);
void alloc_lfile(const char* name, int number);
void link_lfile();
void process_file(kernel::address file);

// Sets the current file's name. Empty text changes nothing.
__attribute__((format(printf, 1, 2))) void enter_nm(const char* format, ...);

// Shows this address in place of the current file's device.
void enter_dev_ch(kernel::address address);
