// Kernel structures that the scan reads, with only the members it needs. An address is a 32-bit
// location in kernel memory; 0 is the null pointer.

#pragma once

#include <cstdint>
#include <netinet/in.h>

namespace kernel {

using address = std::uint32_t;

constexpr unsigned minor_bits = 18;
constexpr std::uint32_t device_number(std::uint32_t major, std::uint32_t minor)
{
    return (major & 0x1fff) << minor_bits | (minor & 0x3ffff);
}
constexpr int major_of(std::uint32_t device)
{
    return device >> minor_bits & 0x1fff;
}
constexpr int minor_of(std::uint32_t device)
{
    return device & 0x3ffff;
}

// The system configuration.
struct var {
    std::int32_t processes;
};

// One row of the character device switch; its index is the major number.
struct cdevsw {
    address name;
};

constexpr std::uint32_t system_process = 0x8000;
constexpr std::uint32_t ended_process = 0x100000;

struct proc {
    address next;
    std::uint32_t flags;
    address process_id;
    address process_group;
    address credentials;
    address user_area;
    std::int32_t parent_id;
    address current_directory;
    address root_directory;
    address address_space;
    address descriptors;
    std::int32_t descriptor_count;
};

struct pid {
    std::int32_t id;
};

struct cred {
    std::uint32_t user_id;
};

struct user {
    char command[256];
};

constexpr std::uint32_t descriptor_in_use = 0x2;

struct descriptor {
    address file;
    std::uint32_t flags;
    std::int32_t number; // not always the row's index, because closed descriptors have no row
};

constexpr std::uint32_t open_for_reading = 0x1;
constexpr std::uint32_t open_for_writing = 0x2;

struct file {
    std::uint32_t mode;
    std::int32_t references;
    std::uint64_t offset;
    address vnode;
    address unused;
};

// An address space with a list of segments. Segments of mapped files have the operations
// "segvn_ops".
struct as {
    std::uint64_t size;
    address segments;
    address unused;
};

struct seg {
    address next;
    address operations;
    address data;
};

struct segvn_data {
    address vnode;
    std::uint32_t mapped;
};

// Files.
enum vnode_type : std::int32_t {
    VNON = 0,
    VREG = 1,
    VDIR = 2,
    VBLK = 3,
    VCHR = 4,
    VLNK = 5,
    VFIFO = 6,
    VUNNAMED = 8,
    VBAD = 9,
};

constexpr std::uint32_t root_of_file_system = 0x1;

struct vnode {
    std::uint32_t flags;
    std::int32_t type;
    address vfs;
    address stream;
    address data; // the file system's own record of the file: an inode, rnode, fifonode ...
    address locks;
    std::uint32_t raw_device;
};

struct vfs {
    std::int32_t type; // index of the file system type, from 1
    std::uint32_t device;
    address directory; // the mount point's path; 0: see the mount table
    address special;   // the device's name
    address part = 0;  // the path of the mounted part; 0: the whole file system
};

constexpr int lock_reads = 1;
constexpr int lock_writes = 2;

struct lock {
    std::uint64_t start;
    std::uint64_t length; // 0: to the end
    address next;
    std::int32_t system_id; // 0: this machine
    std::int32_t process_id;
    std::int32_t type;
    std::int32_t whence;
    std::int32_t unused;
};

constexpr std::uint64_t size_unknown = ~std::uint64_t{0};

// vnode.data points to an inode, xnamnode, rnode, fifonode, namenode, prnode or snode.
struct inode {
    std::uint64_t number;
    std::uint64_t size;
    std::uint32_t device;
    std::uint32_t unused;
};

struct xnamnode {
    std::uint64_t size;
    std::uint32_t device;
    std::uint32_t raw_device;
};

struct rnode {
    std::uint64_t number;
    std::uint64_t size;
    std::uint32_t device;
    std::uint32_t unused;
};

constexpr std::uint32_t fifo_is_pipe = 0x1;

struct fifonode {
    std::uint64_t number;
    address real_vnode; // of a FIFO that has a name
    address peer;
    std::uint32_t flags;
    std::uint32_t unused;
};

struct namenode {
    address vnode;
    address mounted_vnode;
    std::uint32_t device;
};

struct prnode {
    address process;
};

struct snode {
    address real_vnode;
    address common_vnode;
};

// The start of a stream, which is a list of queues: one for each module, then the driver's.
struct stream_head {
    address write_queue;
};

struct queue {
    address next;
    address information;
    address data;
    std::uint32_t byte_count;
};

struct qinit {
    address module;
};

struct module_info {
    address name;
};

constexpr std::int32_t local_address_length = 110;

// The data of a "sockmod" queue: a local-domain socket.
struct local_socket {
    std::uint64_t number;
    std::uint32_t device;
    address local_address;
    std::int32_t address_length;
    std::int32_t unused;
};

// The data of an Internet driver's queue. Ports are in network byte order. IPv4 addresses are
// mapped to IPv6, but a missing address is all zero.
struct control_block {
    in6_addr local_address;
    in6_addr foreign_address;
    std::uint16_t local_port;
    std::uint16_t foreign_port;
};

constexpr int longest_name = 255;

// An entry of the kernel's name cache: the name of a vnode in a directory.
struct name_entry {
    address vnode;
    address parent;
    std::int32_t length;
    char name[longest_name + 1];
};

} // namespace kernel
