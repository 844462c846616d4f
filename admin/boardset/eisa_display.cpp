// The firmware's data for an EISA slot are a header of 12 bytes, and a block of 320 bytes for each
// function of the board. In a block, each list of resources has a fixed area. Bit 7 of an entry
// means that another entry follows.

#include "bus_display.hpp"

#include "diagnostics.hpp"
#include "platform/hardware.hpp"
#include "platform/root.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>
#include <vector>

static constexpr size_t header_size = 12, block_size = 320;

static const char* const widths[] = {"Byte", "Word", "Double Word", "Reserved"};

static void print_board_id(const char* indent, const unsigned char* id)
{
    std::printf("%sBoard id : %c%c%c %x %x\n", indent, (id[0] >> 2 & 0x1f) + 0x40,
                ((id[0] & 3) << 3 | id[1] >> 5) + 0x40, (id[1] & 0x1f) + 0x40, id[2], id[3]);
}

// Calls print with each entry of an area and its number, from 1.
template <typename Print>
static void for_each_entry(const unsigned char* area, size_t area_size, size_t size, Print print)
{
    for (size_t start = 0; start + size <= area_size; start += size) {
        print(area + start, static_cast<int>(start / size) + 1);
        if (!(area[start] & 0x80))
            return;
    }
}

static void print_memory(const unsigned char* entry, int number)
{
    static const char* const types[] = {"System (base or extended)", "Expanded", "Virtual",
                                        "Other"};
    static const char* const decodes[] = {"20 Bits", "24 Bits", "32 Bits", "Reserved"};
    std::printf("\t\tMemory Section %d:\n\t\t\tLogical Characteristics:\n", number);
    std::printf("\t\t\t\t%s\n", entry[0] & 1 ? "Read/Write" : "Read Only");
    if (entry[0] & 2)
        std::printf("\t\t\t\tCached\n");
    std::printf("\t\t\t\tType is %s\n", types[entry[0] >> 3 & 3]);
    if (entry[0] & 0x20)
        std::printf("\t\t\t\tShared\n");
    std::printf("\t\t\tPhysical Characteristics:\n\t\t\t\tData Path Width: %s\n",
                widths[entry[1] & 3]);
    std::printf("\t\t\t\tData Path Decode: %s\n\t\t\tBoundaries:\n", decodes[entry[1] >> 2 & 3]);
    std::printf("\t\t\t\tStart address: %lx\n", little_endian(entry + 2, 3) * 256UL);
    std::printf("\t\t\t\tSize: %lx\n", little_endian(entry + 5, 2) * 1024UL);
}

static void print_interrupt(const unsigned char* entry, int)
{
    std::printf("\t\tInterrupt Request Line: %d\n\t\t%s-triggerred\n", entry[0] & 0xf,
                entry[0] & 0x20 ? "Level" : "Edge");
    if (entry[0] & 0x40)
        std::printf("\t\tShareable\n");
}

static void print_dma(const unsigned char* entry, int number)
{
    static const char* const timings[] = {"ISA Compatible", "Type A", "Type B", "Type C (BURST)"};
    std::printf("\t\tDMA Device %d:\n\t\t\tChannel Number: %d\n", number, entry[0] & 7);
    std::printf("\t\t\tTransfer Size is %s\n", widths[entry[1] >> 2 & 3]);
    std::printf("\t\t\tTransfer Timing is %s\n", timings[entry[1] >> 4 & 3]);
    if (entry[0] & 0x40)
        std::printf("\t\t\tShareable\n");
}

static void print_port(const unsigned char* entry, int)
{
    std::printf("\t\tPort Address: %x\n\t\tSequential Ports: %d\n", little_endian(entry + 1, 2),
                entry[0] & 0x1f);
    if (entry[0] & 0x40)
        std::printf("\t\tShareable\n");
}

static void print_bytes(const char* title, const unsigned char* bytes, size_t count)
{
    std::printf("\t%s :\n\t", title);
    for (size_t i = 0; i < count; ++i)
        std::printf("%u ", bytes[i]);
    std::printf("\n");
}

static void print_function(const unsigned char* block, int number)
{
    std::printf("\n\tFunction number %d :\n", number);
    const unsigned information = block[34];
    if (!information)
        return;
    print_board_id("\n\t", block);
    std::printf("\tDuplicate id info : %x\n\tFunction info : %x\n", little_endian(block + 4, 2),
                information);
    if (information & 0x01)
        std::printf("\tType;sub-type : %.80s\n", reinterpret_cast<const char*>(block + 35));
    if (information & 0x40) {
        print_bytes("Free Form Data", block + 116, std::min<size_t>(block[115], block_size - 116));
    } else if (information & 0x02) {
        std::printf("\tMemory info :\n");
        for_each_entry(block + 115, 63, 7, print_memory);
    }
    if (information & 0x04) {
        std::printf("\tIRQ info :\n");
        for_each_entry(block + 178, 14, 2, print_interrupt);
    }
    if (information & 0x08) {
        std::printf("\tDMA info :\n");
        for_each_entry(block + 192, 8, 2, print_dma);
    }
    if (information & 0x10) {
        std::printf("\tPort info :\n");
        for_each_entry(block + 200, 60, 3, print_port);
    }
    if (information & 0x20)
        print_bytes("Init info", block + 260, 60);
}

void ca_eisa_parse_nvm(int slot, const unsigned char* data, size_t length)
{
    std::printf("\nSlot %d :\n", slot);
    int number = 0;
    for (const unsigned char* end = data + length; data + header_size <= end;) {
        print_board_id("\n", data);
        std::printf("Revision : %x\nNumber of functions : %x\nFunction info : %x\n",
                    little_endian(data + 4, 2), data[6], data[7]);
        std::printf("Checksum : %x\nDuplicate id info : %x\n", little_endian(data + 8, 2),
                    little_endian(data + 10, 2));
        const int functions = data[6];
        data += header_size;
        for (int i = 0; i < functions; ++i, data += block_size) {
            if (data + block_size > end)
                return;
            print_function(data, number++);
        }
    }
}

int ca_print_eisa(int, bool, unsigned devconfig)
{
    struct {
        unsigned char* buffer;
        uint32_t length, devconfig;
    } request{};
    constexpr unsigned long read_eisa_slot = 0x434101;
    std::vector<unsigned char> records(65536);
    request.buffer = records.data();
    request.devconfig = devconfig;

    const std::string path = at("/dev/ca");
    const int device = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (device < 0)
        return failed("ca_print_eisa: couldn't open %s, errno=%d", path.c_str(), errno);
    const bool is_read = !ioctl(device, read_eisa_slot, &request);
    close(device);
    if (!is_read)
        return failed("ioctl to read eisa config space failed");
    std::fflush(stdout);
    ca_eisa_parse_nvm(static_cast<int>(devconfig), records.data(),
                      std::min<size_t>(request.length, records.size()));
    return 0;
}
