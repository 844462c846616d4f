// Makes vnodes for objects that are in no file system: pipes, sockets and other streams.

#pragma once

#include "kernel_memory.hpp"
#include "mounted_paths.hpp"
#include "proc_files.hpp"

#include <string>
#include <unordered_map>

class stream_nodes {
public:
    stream_nodes(kernel_memory& memory, mounted_paths& paths);

    // key identifies the pipe, mode selects its end.
    kernel::address pipe_end(const std::string& key, const struct statx& status,
                             std::uint32_t mode);

    // process is the open directory of a process in /proc; descriptor is a link there, like "fd/3".
    kernel::address socket_node(const std::string& descriptor, const struct statx& status,
                                int process);

    // A kernel object that only has a descriptor, such as an eventfd.
    kernel::address anonymous_node(const std::string& kind, const struct statx& status);

private:
    kernel_memory& memory;
    mounted_paths& paths;
    socket_table sockets;
    kernel::address socket_vfs;
    kernel::address pipe_vfs;
    std::unordered_map<std::string, kernel::address> pipe_ends;
    std::unordered_map<std::string, kernel::address> drivers; // queue information by driver name

    kernel::address stream_node(const std::string& driver, const struct statx& status,
                                kernel::address data, std::uint32_t queued, kernel::address vfs);
    kernel::address local_socket(const std::string& path, const struct statx& status, int process,
                                 kernel::address& vfs);
};
