// Reads a saved kernel memory, with kinds of open files that the running machine can't produce.
// The kernel's symbols are in this test program itself.

#include "devices.hpp"
#include "listing.hpp"
#include "platform/kernel_memory.hpp"
#include "scan.hpp"
#include "settings.hpp"

#include <cstdlib>
#include <gtest/gtest.h>
#include <sstream>
#include <unistd.h>

// The addresses of the first records in the memory.
asm(".globl v, practive, segvn_ops, cdevswsz, ncsize, ncache, cdevsw\n"
    ".set v, 0xd0000000\n"
    ".set practive, 0xd0000008\n"
    ".set segvn_ops, 0xd0000010\n"
    ".set cdevswsz, 0xd0000018\n"
    ".set ncsize, 0xd0000020\n"
    ".set ncache, 0xd0000028\n"
    ".set cdevsw, 0xd0000030\n");

using namespace kernel;

namespace {

constexpr address first_cells = kernel_memory::base;
enum cell { cell_v, cell_practive, cell_segvn_ops, cell_cdevswsz, cell_ncsize, cell_ncache, cells };
enum file_system { ufs = 1, xnamfs = 4, nfs = 7, namefs = 9, procfs = 10, specfs = 11 };

constexpr address nowhere = 0xf0000000;
constexpr std::uint32_t disk = device_number(3, 1);
constexpr int clone_major = 2;

class saved_memory {
public:
    saved_memory() : memory(bytes)
    {
        for (int i = 0; i < cells; i++)
            memory.put(std::uint64_t{0});
        // The table of drivers. Its rows have 4 bytes, but put() places records 8 bytes apart. So
        // the second record is row 2, which is clone_major.
        memory.put(kernel::cdevsw{0});
        memory.put(kernel::cdevsw{0});
        memory.at<kernel::cdevsw>(first_cells + 8 * cells + 8).name = memory.put_text("clone");
        set(cell_v, 10);
        set(cell_cdevswsz, 3);
    }

    template <typename Record> address put(const Record& record) { return memory.put(record); }
    address text(const char* text) { return memory.put_text(text); }
    void set(cell place, std::uint32_t value)
    {
        memory.at<std::uint32_t>(first_cells + 8 * place) = value;
    }

    address file_system(int type, std::uint32_t device = disk)
    {
        return memory.put(kernel::vfs{type, device, 0, 0});
    }

    address vnode_of(int type, int file_system_type, address data, std::uint32_t raw_device = 0)
    {
        return memory.put(
            kernel::vnode{0, type, file_system(file_system_type), 0, data, 0, raw_device});
    }

    address stream(address information, address data, std::uint32_t raw_device)
    {
        const address head = put(stream_head{put(queue{0, information, data, 5})});
        return put(kernel::vnode{0, VCHR, file_system(specfs), head, 0, 0, raw_device});
    }

    address module(const char* name) { return put(qinit{put(module_info{text(name)})}); }

    // A process whose descriptors are the given vnodes, numbered from 0.
    void add_process(int id, const std::vector<address>& vnodes)
    {
        proc process{};
        process.next = chain;
        process.process_id = put(pid{id});
        process.process_group = put(pid{id});
        process.credentials = put(cred{0});
        process.user_area = put(user{"holder"});
        std::vector<descriptor> table;
        for (const address vnode : vnodes)
            table.push_back({put(file{open_for_reading, 1, 0, vnode, 0}), descriptor_in_use,
                             static_cast<int>(table.size())});
        if (!table.empty()) {
            process.descriptors = memory.put(*table.data(), table.size());
            process.descriptor_count = table.size();
        }
        chain = put(process);
        set(cell_practive, chain);
    }

    void save_and_open()
    {
        char path[] = "/tmp/keepwatch-memory-XXXXXX";
        const int number = mkstemp(path);
        ASSERT_GE(number, 0);
        ASSERT_EQ(pwrite(number, bytes.data(), bytes.size(), kernel_memory::base),
                  static_cast<ssize_t>(bytes.size()));
        close(number);
        Memory = path;
        Nmlst = "/proc/self/exe";
        Selflags = select_everything;
        DCstate = cache_ignore;
        Fwarn = 1;
        Fncache = 1;
        initialize();
        unlink(path);
    }

private:
    std::vector<char> bytes;
    kernel_memory memory;
    address chain = 0;
};

std::string hexadecimal(const char* format, address a, address b = 0)
{
    char text[100];
    std::snprintf(text, sizeof text, format, a, b);
    return text;
}

} // namespace

TEST(saved_memory, shows_every_kind_of_file)
{
    saved_memory memory;
    struct expected_file {
        address vnode;
        std::string type;
        std::string name;
        std::uint64_t inode;
        std::string addendum;
    };
    std::vector<expected_file> files;
    const auto add = [&](address vnode, const char* type, const std::string& name,
                         std::uint64_t inode = 0, const std::string& addendum = "") {
        files.push_back({vnode, type, name, inode, addendum});
    };

    add(nowhere, "", "can't read vnode at 0xf0000000");
    add(0, "", "no vnode address");
    address vnode = memory.vnode_of(VREG, 99, 0);
    add(vnode, "", hexadecimal("vnode@%#x: bad file system index (99)", vnode));
    vnode = memory.vnode_of(VREG, ufs, 0);
    add(vnode, "", hexadecimal("vnode@%#x: no further information", vnode));
    const address inode = memory.put(kernel::inode{12, 34, disk, 0});
    vnode = memory.vnode_of(VREG, specfs, inode);
    add(vnode, "", hexadecimal("vnode@%#x: can't read successor node from %#x", vnode, inode));
    add(memory.vnode_of(VREG, ufs, inode), "VREG", "", 12);
    add(memory.vnode_of(7, ufs, inode), "   7", "unknown type", 12);
    add(memory.vnode_of(VREG, xnamfs, memory.put(xnamnode{5, disk, 0})), "VREG", "");
    add(memory.vnode_of(VREG, nfs, memory.put(rnode{56, 78, disk, 0})), "VREG", "", 56);

    add(memory.vnode_of(VDIR, procfs, memory.put(prnode{0})), "VDIR", "/proc", 2);
    add(memory.vnode_of(VREG, procfs, memory.put(prnode{0})), "VREG", "/proc/???", 0xffffffff);
    proc seventh{};
    seventh.process_id = memory.put(pid{7});
    add(memory.vnode_of(VREG, procfs, memory.put(prnode{memory.put(seventh)})), "VREG",
        "/proc/00007", 71);

    // A path that a stream is attached to, with and without the stream's vnode.
    const address mounted = memory.vnode_of(VREG, ufs, inode);
    add(memory.vnode_of(VREG, namefs, memory.put(namenode{0x1234, mounted, disk})), "VREG", "", 12,
        hexadecimal("(FA:0x1234->%#x)", mounted));
    add(memory.vnode_of(VREG, namefs, memory.put(namenode{0, 0, disk})), "VREG", "");

    // Streams: a device with its own entry, one opened through the clone device, an unknown one.
    const address driver = memory.module("ldterm");
    add(memory.stream(driver, 0, device_number(5, 1)), "VCHR", "STR:/dev/line->ldterm", 3);
    add(memory.stream(driver, 0, device_number(6, 9)), "VCHR", "STR:/dev/clone6->ldterm");
    add(memory.stream(driver, 0, device_number(8, 0)), "VCHR", "STR->ldterm");
    char bound[local_address_length] = "\1";
    std::strcpy(bound + 2, "/tmp/socket");
    const address local = memory.put(bound);
    add(memory.stream(memory.module("sockmod"),
                      memory.put(local_socket{90, disk, local, local_address_length, 0}), 0),
        "unix", "/tmp/socket", 90);

    std::vector<address> vnodes;
    for (const expected_file& file : files)
        vnodes.push_back(file.vnode);
    memory.add_process(1, {});
    memory.add_process(2, {});
    memory.add_process(100, vnodes);
    memory.save_and_open();
    Devtp.entries = {{device_number(5, 1), 3, "/dev/line"},
                     {device_number(clone_major, 6), 4, "/dev/clone6"}};
    Devtp.sort();
    Clone = {1};

    ASSERT_EQ(CloneMaj, clone_major);
    gather_proc_info();
    ASSERT_EQ(Lproc.size(), 3U);
    ASSERT_EQ(Lproc[0].files.size(), files.size());
    for (std::size_t i = 0; i < files.size(); i++) {
        SCOPED_TRACE("descriptor " + std::to_string(i) + ": " + files[i].name);
        const lfile& shown = Lproc[0].files[i];
        EXPECT_EQ(shown.type, files[i].type);
        EXPECT_EQ(shown.name, files[i].name);
        EXPECT_EQ(shown.inode, files[i].inode);
        EXPECT_EQ(shown.name_addendum, files[i].addendum);
    }
}

TEST(saved_memory, shows_whether_paths_are_complete)
{
    saved_memory memory;
    const address inode = memory.put(kernel::inode{12, 34, disk, 0});
    vnode root{root_of_file_system, VDIR, memory.file_system(ufs), 0, inode, 0, 0};
    const address top = memory.put(root);
    const address directory = memory.vnode_of(VDIR, ufs, inode);
    const address file = memory.vnode_of(VREG, ufs, inode);
    const address lost = memory.vnode_of(VREG, ufs, inode);
    const name_entry names[] = {
        {file, directory, 4, "file"},
        {directory, top, 3, "dir"},
        {directory, top, 1, "."},
        {lost, inode, 4, "lost"},
    };
    memory.set(cell_ncache, memory.put(names));
    memory.set(cell_ncsize, std::size(names));
    for (int id = 1; id <= 3; id++)
        memory.add_process(id, {file, lost, top});
    memory.save_and_open();
    gather_proc_info();

    Lp = &Lproc.at(0);
    for (lfile& file : Lp->files) {
        file.mount_directory = "/disk";
        file.mount_device = "device";
    }
    Hdr = 1;
    testing::internal::CaptureStdout();
    print_proc();
    std::istringstream listing(testing::internal::GetCapturedStdout());
    std::vector<std::string> places;
    for (std::string line; std::getline(listing, line);)
        places.push_back(line.substr(line.find("/disk")));
    EXPECT_EQ(places, (std::vector<std::string>{"/disk/dir/file", "/disk -- lost", "/disk"}));
}

TEST(saved_memory, long_numbers_are_not_cut_or_joined)
{
    saved_memory memory;
    const address inode = memory.put(kernel::inode{12, 34, disk, 0});
    for (int id : {1, 2, 4194303})
        memory.add_process(id, {memory.vnode_of(VREG, ufs, inode)});
    memory.save_and_open();
    gather_proc_info();
    Lp = &Lproc.at(0);
    Lp->command = "a-long-command";
    Lp->user_id = 4123456789;
    Futol = 0;
    Hdr = 1;
    testing::internal::CaptureStdout();
    print_proc();
    EXPECT_EQ(testing::internal::GetCapturedStdout().substr(0, 41),
              "a-long-co 4194303 4123456789    0r  VREG ");
}

TEST(saved_memory, needs_three_processes)
{
    saved_memory memory;
    memory.add_process(1, {});
    memory.add_process(2, {});
    memory.save_and_open();
    EXPECT_EXIT(gather_proc_info(), testing::ExitedWithCode(1), "can't read proc table");
}
