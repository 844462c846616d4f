#include "stream_nodes.hpp"

#include "file_system_types.hpp"

#include <cctype>
#include <cstring>
#include <sys/xattr.h>

using kernel::address;

stream_nodes::stream_nodes(kernel_memory& memory, mounted_paths& paths)
    : memory(memory), paths(paths), socket_vfs(memory.put(kernel::vfs{specfs, 0, 0, 0})),
      pipe_vfs(memory.put(kernel::vfs{fifofs, 0, 0, 0}))
{
}

address stream_nodes::anonymous_node(const std::string& kind, const struct statx& status)
{
    return stream_node(kind, status, 0, 0, socket_vfs);
}

// Makes both ends at once, because each refers to the other.
address stream_nodes::pipe_end(const std::string& key, const struct statx& status,
                               std::uint32_t mode)
{
    const std::string reader = key + 'r';
    const std::string writer = key + 'w';
    const std::string& wanted = mode == kernel::open_for_writing ? writer : reader;
    if (const auto known = pipe_ends.find(wanted); known != pipe_ends.end())
        return known->second;

    address ends[2];
    for (address& end : ends)
        end = memory.put(kernel::fifonode{status.stx_ino, 0, 0, kernel::fifo_is_pipe, 0});
    kernel::vnode vnode{};
    vnode.type = kernel::VFIFO;
    vnode.vfs = pipe_vfs;
    vnode.raw_device = kernel::device_number(status.stx_dev_major, status.stx_dev_minor);
    for (int end = 0; end < 2; end++) {
        memory.at<kernel::fifonode>(ends[end]).peer = ends[1 - end];
        vnode.data = ends[end];
        pipe_ends[end == 0 ? reader : writer] = memory.put(vnode);
    }
    return pipe_ends[wanted];
}

address stream_nodes::socket_node(const std::string& descriptor, const struct statx& status,
                                  int process)
{
    if (const socket_facts* facts = sockets.find(status.stx_ino, process)) {
        address vfs = socket_vfs;
        address data = 0;
        if (!std::strcmp(facts->driver, "sockmod")) {
            data = local_socket(facts->path, status, process, vfs);
        } else {
            data = memory.put(kernel::control_block{facts->local_address, facts->foreign_address,
                                                    htons(facts->local_port),
                                                    htons(facts->foreign_port)});
        }
        return stream_node(facts->driver, status, data, facts->bytes_to_send, vfs);
    }

    // This socket is in no table, but an attribute of its file tells the protocol.
    char protocol[32] = "";
    const std::string link = "/proc/self/fd/" + std::to_string(process) + "/" + descriptor;
    if (getxattr(link.c_str(), "system.sockprotoname", protocol, sizeof protocol - 1) <= 0)
        std::strcpy(protocol, "socket");
    std::string driver;
    for (const char* letter = protocol; *letter; letter++)
        driver += std::tolower(static_cast<unsigned char>(*letter));
    if (driver.starts_with("unix")) {
        address vfs = socket_vfs;
        const address data = local_socket("", status, process, vfs);
        return stream_node("sockmod", status, data, 0, vfs);
    }
    constexpr struct {
        std::string_view beginning;
        const char* driver;
    } internet[] = {{"tcp", "tcp"}, {"udp", "udp"}, {"ping", "icmp"}, {"raw", "ip"}};
    for (const auto& row : internet)
        if (driver.starts_with(row.beginning))
            driver = row.driver;
    return stream_node(driver, status, 0, 0, socket_vfs);
}

address stream_nodes::stream_node(const std::string& driver, const struct statx& status,
                                  address data, std::uint32_t queued, address vfs)
{
    address& information = drivers[driver];
    if (!information) {
        const address name = memory.put_text(driver);
        information = memory.put(kernel::qinit{memory.put(kernel::module_info{name})});
    }
    const address queue = memory.put(kernel::queue{0, information, data, queued});
    kernel::vnode vnode{};
    vnode.type = kernel::VCHR;
    vnode.vfs = vfs;
    vnode.stream = memory.put(kernel::stream_head{queue});
    vnode.raw_device = kernel::device_number(status.stx_dev_major, status.stx_dev_minor);
    return memory.put(vnode);
}

// A socket bound to a path gets the device, inode and mount point of the file there.
address stream_nodes::local_socket(const std::string& path, const struct statx& status, int process,
                                   address& vfs)
{
    kernel::local_socket socket{};
    socket.number = status.stx_ino;
    socket.device = kernel::device_number(status.stx_dev_major, status.stx_dev_minor);
    if (!path.empty()) {
        char bound[kernel::local_address_length] = {1, 0};
        path.copy(bound + 2, sizeof bound - 2);
        socket.local_address = memory.put(*bound, sizeof bound);
        socket.address_length = sizeof bound;

        struct stat ours, theirs;
        struct statx file{};
        if (path[0] == '/' && stat("/proc/self/ns/mnt", &ours) == 0 &&
            fstatat(process, "ns/mnt", &theirs, 0) == 0 && ours.st_ino == theirs.st_ino &&
            cached_path_status(path.c_str(), file) && S_ISSOCK(file.stx_mode)) {
            socket.number = file.stx_ino;
            socket.device = kernel::device_number(file.stx_dev_major, file.stx_dev_minor);
            vfs = paths.mount_of(file, process).vfs;
        }
    }
    return memory.put(socket);
}
