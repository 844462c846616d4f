// If the kernel's data about an open file cannot be read, the file is still listed, with an error
// message as its name.

#include "vnodes.hpp"

#include "devices.hpp"
#include "messages.hpp"
#include "mounts.hpp"
#include "scan.hpp"
#include "selection.hpp"
#include "settings.hpp"

#include <arpa/inet.h>
#include <cstdio>
#include <cstring>

using kernel::address;

namespace {

struct protocol_row {
    const char* driver;
    const char* text;
};

constexpr protocol_row Protos[] = {
    {"tcpu", "TCP"}, {"udpu", "UDP"}, {"icmp", "ICMP"}, {"ipu", "IP"}, {"tcpl", "TCP"},
    {"tcp", "TCP"},  {"udpl", "UDP"}, {"udp", "UDP"},   {"ipl", "IP"}, {"ip", "IP"},
};

struct node_values {
    std::uint32_t device = 0;
    std::uint64_t number = 0;
    std::uint64_t size = kernel::size_unknown;
    bool number_known = false;
    bool is_pipe = false;
    bool from_inode = false;
};

// A vnode while it is being decoded.
struct node {
    kernel::address place;
    kernel::vnode vnode;
    kernel::vfs vfs;
    int kind;
    vfs_record* mount;
    node_values values;
    kernel::local_socket socket;
    bool has_socket;
};

const char* type_name(int index)
{
    return index >= 1 && index <= static_cast<int>(Fsinfo.size()) ? Fsinfo[index - 1].c_str() : "";
}

// Reads a vnode's inode, whose layout depends on the file system type.
bool readlino(int fs_index, const kernel::vnode& vnode, node_values& values)
{
    const std::string_view type = type_name(fs_index);
    if (!vnode.data)
        return false;
    if (type == "xnamfs" || type == "XENIX") {
        kernel::xnamnode data;
        if (!read_record(vnode.data, data))
            return false;
        values.device = data.device;
        values.size = data.size;
    } else if (type == "fifofs" || type == "ufs" || type == "s5" || type == "vxfs" ||
               type == "memfs") {
        kernel::inode data;
        if (!read_record(vnode.data, data))
            return false;
        values.device = data.device;
        values.size = data.size;
        values.number = data.number;
        values.number_known = data.number != 0;
    } else {
        return false;
    }
    values.from_inode = true;
    return true;
}

// Returns the letter for the lock that the process Lp has on the file, or ' '.
char isvlocked(const kernel::vnode& vnode)
{
    constexpr int most_locks = 1001;
    constexpr std::uint64_t whole_file = 0x7fffffff;
    address next = vnode.locks;
    kernel::lock lock;
    for (int count = 0; next && count < most_locks && read_record(next, lock); count++) {
        if (lock.system_id == 0 && lock.process_id == Lp->process_id) {
            const bool whole = lock.start == 0 && lock.whence == 0 &&
                               (lock.length == 0 || lock.length == whole_file);
            switch (lock.type & (kernel::lock_reads | kernel::lock_writes)) {
            case kernel::lock_reads:
                return whole ? 'R' : 'r';
            case kernel::lock_writes:
                return whole ? 'W' : 'w';
            case kernel::lock_reads | kernel::lock_writes:
                return 'u';
            }
            return ' ';
        }
        if (lock.next == next || lock.next == vnode.locks)
            break;
        next = lock.next;
    }
    return ' ';
}

// Finds the driver at the end of a stream, and the data of the first module with the wanted name.
bool examine_stream(address head_place, kernel::queue& last, char (&driver)[32],
                    const char* wanted_module, address& module_data)
{
    kernel::stream_head head;
    if (!read_record(head_place, head)) {
        enter_nm("can't read stream head from %x", head_place);
        return false;
    }
    if (!head.write_queue) {
        enter_nm("no stream write queue");
        return false;
    }
    constexpr int most_modules = 1000; // ends circular streams
    address next = head.write_queue;
    for (int count = 0; next && count < most_modules; count++) {
        kernel::qinit information;
        kernel::module_info module;
        if (!read_record(next, last)) {
            enter_nm("can't read stream queue from %x", next);
            return false;
        }
        if (!read_record(last.information, information)) {
            enter_nm("can't read qinit for %x from %x", next, last.information);
            return false;
        }
        if (!read_record(information.module, module)) {
            enter_nm("can't read module info for %x from %x", next, information.module);
            return false;
        }
        if (!module.name || !read_text(module.name, driver, sizeof driver)) {
            enter_nm("can't read module name for %x from %x", next, module.name);
            return false;
        }
        if (!module_data && !std::strcmp(driver, wanted_module))
            module_data = last.data;
        next = last.next;
    }
    return true;
}

void process_socket(const char* protocol, const kernel::queue& queue)
{
    std::strcpy(Lf->type, "inet");
    Lf->inode_kind = inode_protocol;
    std::snprintf(Lf->protocol, sizeof Lf->protocol, "%s", protocol);
    Lf->stream = false;
    if (Fnet)
        Lf->selection_flags |= select_internet;
    if (Fsize) {
        Lf->size = queue.byte_count;
        Lf->size_known = true;
    } else {
        Lf->offset_known = true;
    }
    if (!queue.data) {
        enter_nm("no address");
        return;
    }
    enter_dev_ch(queue.data);
    kernel::control_block block;
    if (!read_record(queue.data, block)) {
        enter_nm("can't read inpcb from %x", queue.data);
        return;
    }
    const bool is_connected =
        block.foreign_port || !IN6_IS_ADDR_UNSPECIFIED(&block.foreign_address);
    ent_inaddr(&block.local_address, ntohs(block.local_port),
               is_connected ? &block.foreign_address : nullptr, ntohs(block.foreign_port));
}

// Finds the entry of a stream device in the device table. If it has none, finds the entry of the
// clone device through which its driver is opened.
dev_entry* findstrdev(std::uint32_t device)
{
    dev_entry* entry = lkupdev(device, false, false);
    return entry ? entry : find_clone(device);
}

// Finds a vnode's file system, which selects how to decode the vnode.
bool find_kind(node& file)
{
    const kernel::vnode& vnode = file.vnode;
    file.vfs = {};
    std::string_view type;
    if (vnode.vfs) {
        if (!read_record(vnode.vfs, file.vfs)) {
            enter_nm("vnode@%#x: bad vfs pointer (%#x)", file.place, vnode.vfs);
            return false;
        }
        if (file.vfs.type < 1 || file.vfs.type > static_cast<int>(Fsinfo.size())) {
            enter_nm("vnode@%#x: bad file system index (%d)", file.place, file.vfs.type);
            return false;
        }
        type = type_name(file.vfs.type);
    }
    if (!vnode.vfs)
        file.kind = node_ordinary;
    else if (type == "fifofs")
        file.kind = node_fifo;
    else if (type == "nfs")
        file.kind = node_nfs;
    else if (type == "namefs")
        file.kind = node_namefs;
    else if (type == "proc")
        file.kind = node_proc;
    else if (vnode.type == kernel::VFIFO)
        file.kind = node_fifo;
    else if (vnode.stream)
        file.kind = node_stream;
    else
        file.kind = node_ordinary;
    return true;
}

bool decode_fifo(node& file)
{
    const address data = file.vnode.data;
    kernel::fifonode fifo;
    if (!read_record(data, fifo)) {
        enter_nm("vnode@%#x: can't read fifonode (%#x)", file.place, data);
        return false;
    }
    if (!fifo.real_vnode) {
        file.values.is_pipe = true;
        file.values.number = fifo.number;
        file.values.number_known = true;
        enter_dev_ch(data);
        char peer[16] = "";
        if (fifo.peer)
            std::snprintf(peer, sizeof peer, "->0x%08x", fifo.peer);
        enter_nm("%s%s", fifo.flags & kernel::fifo_is_pipe ? "PIPE" : "", peer);
        return true;
    }
    kernel::vnode real;
    if (!read_record(fifo.real_vnode, real)) {
        enter_nm("fifonode@%#x: can't read real vnode (%#x)", data, fifo.real_vnode);
        return false;
    }
    if (!readlino(file.vfs.type, real, file.values)) {
        enter_nm("fifonode@%#x: can't read inode (%#x)", data, real.data);
        return false;
    }
    return true;
}

bool decode_nfs(node& file)
{
    kernel::rnode remote;
    if (!read_record(file.vnode.data, remote)) {
        enter_nm("vnode@%#x: can't read rnode (%#x)", file.place, file.vnode.data);
        return false;
    }
    file.values.device = remote.device;
    file.values.number = remote.number;
    file.values.number_known = remote.number != 0;
    file.values.size = remote.size;
    return true;
}

bool decode(node& file);

// Decodes a path that a stream is attached to, and then the stream.
bool decode_namefs(node& file)
{
    kernel::namenode name;
    if (!read_record(file.vnode.data, name)) {
        enter_nm("vnode@%#x: no namenode (%#x)", file.place, file.vnode.data);
        return false;
    }
    file.values.device = name.device;
    if (!name.mounted_vnode)
        return true;
    if (Lf->name_addendum.empty()) {
        char text[64];
        std::snprintf(text, sizeof text, "(FA:%#x->%#x)", name.vnode, name.mounted_vnode);
        with_memory([&] { Lf->name_addendum = text; },
                    "no space for fattach addresses at PID %d, FD %s\n", Lp->process_id,
                    Lf->descriptor);
    }
    node mounted = file;
    mounted.place = name.mounted_vnode;
    if (!read_record(name.mounted_vnode, mounted.vnode)) {
        enter_nm("vnode@%#x: can't read namenode's mounted vnode (%#x)", file.place,
                 name.mounted_vnode);
        return false;
    }
    if (!find_kind(mounted))
        return false;
    if (mounted.kind == node_namefs)
        return true;
    mounted.values = {};
    file = mounted;
    return decode(file);
}

bool decode_proc(node& file)
{
    kernel::prnode entry;
    node_values& values = file.values;
    values.device = file.vfs.device;
    values.number_known = true;
    if (!read_record(file.vnode.data, entry)) {
        enter_nm("vnode@%#x: can't read prnode (%#x)", file.place, file.vnode.data);
        return false;
    }
    if (!entry.process) {
        const bool is_directory = file.vnode.type == kernel::VDIR;
        enter_nm(is_directory ? "/proc" : "/proc/???");
        values.number = is_directory ? 2 : 0xffffffff;
        return true;
    }
    kernel::proc process;
    kernel::pid id;
    if (!read_record(entry.process, process)) {
        enter_nm("prnode@%#x: can't read proc (%#x)", file.vnode.data, entry.process);
        return false;
    }
    if (!read_record(process.process_id, id)) {
        enter_nm("proc struct at %#x: can't read pid (%#x)", entry.process, process.process_id);
        return false;
    }
    enter_nm("/proc/%05d", id.id);
    values.number = id.id + 64;
    kernel::as space;
    if (read_record(process.address_space, space))
        values.size = space.size;
    if (is_process_named(id.id, values.device))
        Lf->selection_flags |= select_named;
    return true;
}

bool decode_stream(node& file)
{
    Lf->stream = true;
    kernel::queue last{};
    char driver[32] = "";
    address socket_data = 0;
    if (!examine_stream(file.vnode.stream, last, driver, "sockmod", socket_data))
        return false;
    for (const protocol_row& row : Protos) {
        if (!std::strcmp(driver, row.driver)) {
            process_socket(row.text, last);
            return false; // the file's record is complete
        }
    }
    if (read_record(socket_data, file.socket)) {
        file.has_socket = true;
        file.values.device = file.socket.device;
        file.values.number = file.socket.number;
        file.values.number_known = true;
        return true;
    }
    std::string name = "STR";
    const auto add = [&name](const std::string& piece) {
        if (name.size() + piece.size() < longest_name_text)
            name += piece;
    };
    if (file.vnode.type == kernel::VCHR) {
        if (const dev_entry* entry = findstrdev(file.vnode.raw_device)) {
            add(":");
            add(entry->path.ends_with('/') ? entry->path.substr(0, entry->path.size() - 1)
                                           : entry->path);
        }
    }
    add("->");
    add(*driver ? driver : "none");
    enter_nm("%s", name.c_str());
    return true;
}

bool decode_character_device(node& file)
{
    const address data = file.vnode.data;
    kernel::snode special;
    if (!read_record(data, special)) {
        enter_nm("vnode@%#x: can't read snode (%#x)", file.place, data);
        return false;
    }
    kernel::vnode real;
    if (special.real_vnode) {
        if (!read_record(special.real_vnode, real)) {
            enter_nm("snode@%#x: can't read real vnode (%#x)", data, special.real_vnode);
            return false;
        }
        if (!readlino(file.vfs.type, real, file.values)) {
            enter_nm("snode@%#x: can't read inode (%#x)", data, real.data);
            return false;
        }
    } else if (special.common_vnode) {
        if (!read_record(special.common_vnode, real)) {
            enter_nm("snode@%#x: can't read real vnode (%#x)", data, special.common_vnode);
            return false;
        }
        kernel::snode common;
        if (!read_record(real.data, common)) {
            enter_nm("vnode@%#x: can't read snode(%#x)", special.common_vnode, real.data);
            return false;
        }
    }
    return true;
}

bool decode_ordinary(node& file)
{
    if (file.vnode.type == kernel::VCHR)
        return decode_character_device(file);
    if (!file.vnode.data) {
        enter_nm("vnode@%#x: no further information", file.place);
        return false;
    }
    if (!readlino(file.vfs.type, file.vnode, file.values)) {
        enter_nm("vnode@%#x: can't read successor node from %#x", file.place, file.vnode.data);
        return false;
    }
    return true;
}

// Returns false if enter_node() must not be called: for Internet sockets, and after errors.
bool decode(node& file)
{
    Lf->lock = isvlocked(file.vnode);
    file.mount = readvfs(file.vnode.vfs, file.vnode.vfs ? &file.vfs : nullptr);
    if (!file.mount && file.vnode.vfs) {
        enter_nm("bad vfs for %#x at %#x", file.place, file.vnode.vfs);
        return false;
    }
    switch (file.kind) {
    case node_fifo:
        return decode_fifo(file);
    case node_nfs:
        return decode_nfs(file);
    case node_namefs:
        return decode_namefs(file);
    case node_proc:
        return decode_proc(file);
    case node_stream:
        return decode_stream(file);
    default:
        return decode_ordinary(file);
    }
}

void choose_size_or_offset(const node& file)
{
    const int type = file.vnode.type;
    bool size = false;
    bool offset = Foffset;
    if (!offset) {
        switch (file.kind) {
        case node_ordinary:
            size = file.values.from_inode && (type == kernel::VREG || type == kernel::VDIR);
            offset = type == kernel::VCHR && !Fsize;
            break;
        case node_fifo:
        case node_stream:
            offset = !Fsize;
            break;
        case node_proc:
        case node_nfs:
            size = true;
        }
    }
    Lf->offset_known = offset;
    if (size && file.values.size != kernel::size_unknown) {
        Lf->size = file.values.size;
        Lf->size_known = true;
    }
}

void enter_type(const node& file)
{
    struct type_row {
        int type;
        const char* text;
        bool shows_device;
    };
    constexpr type_row types[] = {
        {kernel::VNON, "VNON", false}, {kernel::VREG, "VREG", true},
        {kernel::VDIR, "VDIR", true},  {kernel::VBLK, "VBLK", true},
        {kernel::VCHR, "VCHR", true},  {kernel::VLNK, "VLNK", false},
        {kernel::VFIFO, "FIFO", true}, {kernel::VUNNAMED, "UNNM", false},
        {kernel::VBAD, "VBAD", false},
    };
    const int type = file.vnode.type;
    for (const type_row& row : types) {
        if (row.type == type) {
            std::strcpy(Lf->type, row.text);
            Lf->device_known =
                row.shows_device && (type != kernel::VFIFO || Lf->device_text.empty());
            return;
        }
    }
    if (type > 9999)
        std::snprintf(Lf->type, sizeof Lf->type, "*%03d", type % 1000);
    else
        std::snprintf(Lf->type, sizeof Lf->type, "%4d", type % 10000);
    enter_nm("unknown type");
}

void finish_local_socket(const kernel::local_socket& socket)
{
    if (Funix)
        Lf->selection_flags |= select_local_socket;
    std::strcpy(Lf->type, "unix");
    char bound[kernel::local_address_length + 1] = "";
    if (Lf->name.empty() && socket.local_address &&
        socket.address_length == kernel::local_address_length &&
        kread(socket.local_address, bound, kernel::local_address_length) == 0)
        enter_nm("%s", bound + 2);
    Lf->stream = false;
}

bool read_node(address place, node& file)
{
    if (!place) {
        enter_nm("no vnode address");
        return false;
    }
    file.place = place;
    if (!read_record(place, file.vnode)) {
        enter_nm("can't read vnode at %#x", place);
        return false;
    }
    Lf->node = place;
    return find_kind(file) && decode(file);
}

void enter_node(const node& file)
{
    const int type = file.vnode.type;
    const bool has_raw_device =
        file.values.is_pipe ||
        (type == kernel::VCHR && (file.kind == node_ordinary || file.kind == node_stream) &&
         !file.has_socket);
    if (file.mount && !has_raw_device)
        completevfs(*file.mount, file.values.device);
    Lf->device = has_raw_device ? file.vnode.raw_device : file.values.device;
    if (file.values.number_known && file.kind != node_namefs) {
        Lf->inode = file.values.number;
        Lf->inode_kind = inode_number;
    }
    choose_size_or_offset(file);
    if (file.kind == node_nfs && Fnfs)
        Lf->selection_flags |= select_nfs;
    Lf->file_system_device = file.vfs.device;
    if (file.mount) {
        Lf->mount_directory =
            file.mount->directory.empty() ? nullptr : file.mount->directory.c_str();
        Lf->mount_device = file.mount->special.empty() ? nullptr : file.mount->special.c_str();
        Lf->mount_part = file.mount->part.empty() ? nullptr : file.mount->part.c_str();
    }

    enter_type(file);
    Lf->kind = file.kind;
    if (type == kernel::VBLK) {
        Lf->kind = node_block_device;
        if (Lf->inode_kind == inode_none)
            find_bl_ino();
    } else if (type == kernel::VCHR) {
        if (!Lf->stream)
            Lf->kind = node_character_device;
        if (Lf->inode_kind == inode_none && Lf->device_known)
            find_ch_ino();
    }
    if (file.has_socket)
        finish_local_socket(file.socket);
    if (file.kind != node_proc && Selflags & select_named && is_file_named(type))
        Lf->selection_flags |= select_named;
}

} // namespace

void process_node(address place)
{
    node file{};
    if (read_node(place, file))
        enter_node(file);
}
