#include "bus_display.hpp"

#include "diagnostics.hpp"
#include "platform/hardware.hpp"
#include "reply.hpp"
#include "values.hpp"

#include <cerrno>
#include <fcntl.h>
#include <fstream>
#include <unistd.h>

// The system's own list of PCI identifiers: a vendor's line is "8086  Intel Corporation".
static const char* const vendor_list = "/usr/share/misc/pci.ids";

std::string pci_vendor(unsigned identifier)
{
    const std::string wanted = text("%04x  ", identifier);
    std::ifstream lines(vendor_list);
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(wanted))
            return upper_case(line.substr(wanted.size()));
    return "Unknown vendor";
}

// --- Class codes ---

struct device_kind {
    unsigned subclass, interface;
    const char* text;
};

struct device_class {
    const char* prefix;
    std::vector<device_kind> kinds;
};

static const device_class classes[] = {
    {"Pre-PCI2.0 device - ",
     {{0, 0, "All devices other than VGA"}, {1, 1, "VGA-compatible device"}}},
    {"Mass storage controller - ", {{0, 0, "SCSI controller"}}},
    {"Network controller - ",
     {{0, 0, "Ethernet controller"},
      {1, 0, "Token ring contoller"},
      {2, 0, "FDDI controller"},
      {3, 0, "ATM controller"},
      {0x80, 0, "Other network controller"}}},
    {"Display controller - ",
     {{0, 0, "VGA compatible controller"},
      {0, 1, "8514-compatible controller"},
      {1, 0, "XGA controller"},
      {0x80, 0, "Other display controller"}}},
    {"Multimedia device - ",
     {{0, 0, "Video device"}, {1, 0, "Audio device"}, {0x80, 0, "Other multimedia device"}}},
    {"Memory controller - ",
     {{0, 0, "RAM memory controller"},
      {1, 0, "Flash memory controller"},
      {0x80, 0, "Other memory controller"}}},
    {"Bridge device - ",
     {{0, 0, "Host/PCI bridge"},
      {1, 0, "PCI/ISA bridge"},
      {2, 0, "PCI/EISA bridge"},
      {3, 0, "PCI/MicroChannel bridge"},
      {4, 0, "PCI/PCI bridge"},
      {5, 0, "PCI/PCMCIA bridge"},
      {6, 0, "PCI/NuBus bridge"},
      {7, 0, "PCI/CardBus bridge"},
      {0x80, 0, "Other bridge type"}}},
    {"Simple communications controller - ",
     {{0, 0, "Generic XT-compatible serial controller"},
      {0, 1, "16450-compatible serial controller"},
      {0, 2, "16550-compatible serial controller"},
      {1, 0, "Parallel port"},
      {1, 1, "Bi-directional parallel port"},
      {1, 2, "ECP 1.x-compliant parallel port"},
      {0x80, 0, "Other communications device"}}},
    {"Base system peripheral - ",
     {{0, 0, "Generic 8259 programmable interrupt controller(PIC)"},
      {0, 1, "ISA PIC"},
      {0, 2, "EISA PIC"},
      {1, 0, "Generic 8237 DMA controller"},
      {1, 1, "ISA DMA controller"},
      {1, 2, "EISA DMA controller"},
      {2, 0, "Generic 8254 timer"},
      {2, 1, "ISA system timers"},
      {2, 2, "EISA system timers"},
      {3, 0, "Generic RTC controller"},
      {3, 1, "ISA RTC controller"},
      {0x80, 0, "Other system peripheral"}}},
    {"Input device - ",
     {{0, 0, "Keyboard controller"},
      {1, 0, "Digitizer(pen)"},
      {2, 0, "Mouse controller"},
      {0x80, 0, "Other input controller"}}},
    {"docking station - ",
     {{0, 0, "Generic docking station"}, {0x80, 0, "Other type of docking station"}}},
    {"Processor - ",
     {{0, 0, "386"},
      {1, 0, "486"},
      {2, 0, "Pentium"},
      {0x10, 0, "Alpha"},
      {0x20, 0, "PowerPC"},
      {0x40, 0, "Co-processor"}}},
    {"Serial Bus controller - ",
     {{0, 0, "Firewire(IEEE 1394)"},
      {1, 0, "ACCESS.bus"},
      {2, 0, "SSA(Serial Storage Architecture)"},
      {3, 0, "USB(Universal Serial Bus)"},
      {4, 0, "Fiber Channel(really copper!)"}}},
};

struct flag {
    unsigned bit;
    const char* text;
};

template <size_t count> static std::string flags_in(unsigned value, const flag (&flags)[count])
{
    std::string text;
    for (const flag& row : flags)
        if (value & row.bit)
            text += row.text;
    return text;
}

static std::string describe_ide(unsigned interface)
{
    static constexpr flag modes[] = {{0x1, "Operating mode(primary)"},
                                     {0x2, "Programmable indicator(primary)"},
                                     {0x4, "Operating mode(secondary)"},
                                     {0x8, "Programmable indicator(secondary)"},
                                     {0x80, "Master IDE device"}};
    return "IDE controller - " + flags_in(interface, modes);
}

std::string describe_pci_class(unsigned class_code)
{
    const unsigned base = class_code >> 16, subclass = class_code >> 8 & 0xff,
                   interface = class_code & 0xff;
    if (base == 0xff)
        return "device does not fit any of the defined classed codes";
    if (base >= std::size(classes))
        return "";
    constexpr unsigned storage = 1, ide = 1;
    if (base == storage && subclass == ide)
        return classes[base].prefix + describe_ide(interface);
    for (const device_kind& kind : classes[base].kinds)
        if (kind.subclass == subclass && kind.interface == interface)
            return std::string(classes[base].prefix) + kind.text;
    return classes[base].prefix;
}

// --- Boards ---

static void print_short(int key, unsigned devconfig, const pci_header& header)
{
    const unsigned vendor = little_endian(&header[0], 2);
    StartList({{"KEY", 4},
               {"BUS", 4},
               {"DEVICE", 7},
               {"FUNCTION", 9},
               {"CGNUM", 6},
               {"VENDID", 7},
               {"DEVID", 7},
               {"REV", 4},
               {"VENDOR", 30}});
    AddToList({std::to_string(key), text("%x", devconfig & 0xff), text("%x", devconfig >> 8 & 0xf8),
               text("%x", devconfig >> 8 & 7), std::to_string(devconfig >> 16),
               text("%04x", vendor), text("%04x", little_endian(&header[2], 2)),
               std::to_string(header[8]), pci_vendor(vendor)});
    EndList();
}

static constexpr flag command_flags[] = {{0x1, "I/O Access Enable, "},
                                         {0x2, "Memory Access Enable, "},
                                         {0x4, "Master Enable, "},
                                         {0x8, "Special Cycle Recognition, "},
                                         {0x10, "Memory Write & Invalidate Enable, "},
                                         {0x20, "VGA Palette Snoop Enable, "},
                                         {0x40, "Parity Error Response, "},
                                         {0x80, "Wait Cycle Enable, "},
                                         {0x100, "System Error Enable, "},
                                         {0x200, "Fast Back-to-Back Enable, "}};

static constexpr flag status_flags[] = {{0x20, "66MHz-capable, "},
                                        {0x40, "UDF Supported, "},
                                        {0x80, "Fast Back-to-Back Capable, "},
                                        {0x100, "Data Parity Reported, "},
                                        {0x800, "Signaled Target Abort, "},
                                        {0x1000, "Received Target Abort, "},
                                        {0x2000, "Received Master Abort, "},
                                        {0x4000, "Signaled System Error, "},
                                        {0x8000, "Detected Parity Error, "}};

struct register_name {
    int offset, size;
    const char* name;
};

static constexpr register_name plain_registers[] = {{12, 1, "cache line size"},
                                                    {13, 1, "latency timer"},
                                                    {14, 1, "header type"},
                                                    {15, 1, "BIST"},
                                                    {16, 4, "Base Address 0"},
                                                    {20, 4, "Base Address 1"},
                                                    {24, 4, "Base Address 2"},
                                                    {28, 4, "Base Address 3"},
                                                    {32, 4, "Base Address 4"},
                                                    {36, 4, "Base Address 5"},
                                                    {40, 4, "CardBus CIS Pointer"},
                                                    {44, 2, "Subsystem Vendor ID"},
                                                    {46, 2, "Subsystem ID"},
                                                    {48, 4, "Expansion ROM Base Address"},
                                                    {60, 1, "Interrupt line"},
                                                    {61, 1, "Interrupt pin"},
                                                    {62, 1, "Min_Gnt"},
                                                    {63, 1, "Max_Lat"}};

static void print_long(int key, const pci_header& header)
{
    static constexpr const char* timings[] = {"fast", "medium", "slow", "reserved(0x600)"};
    const unsigned vendor = little_endian(&header[0], 2), command = little_endian(&header[4], 2),
                   status = little_endian(&header[6], 2), class_code = little_endian(&header[9], 3);
    Pstdout("resmgr key=%d\n", key);
    Pstdout("vendor id=0x%04x=%s\n", vendor, pci_vendor(vendor).c_str());
    Pstdout("device id=0x%04x\n", little_endian(&header[2], 2));
    Pstdout("command register=0x%x=%s\n", command, flags_in(command, command_flags).c_str());
    Pstdout("status register=0x%x=%sDEVSEL# timing=%s\n", status,
            flags_in(status, status_flags).c_str(), timings[status >> 9 & 3]);
    Pstdout("Revision ID=0x%x\n", header[8]);
    Pstdout("Class Code=0x%x=%s\n", class_code, describe_pci_class(class_code).c_str());
    for (const register_name& row : plain_registers)
        Pstdout("%s=0x%x\n", row.name, little_endian(&header[row.offset], row.size));
    Pstdout("\n");
}

int ca_print_pci(int key, bool is_long, unsigned devconfig)
{
    const std::string path = pci_header_path(devconfig);
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return failed("ca_print_pci: couldn't open %s, errno=%d", path.c_str(), errno);
    pci_header header;
    const bool is_read = read_pci_header(file, header);
    close(file);
    if (!is_read)
        return failed("ioctl to read pci config space failed");
    if (is_long)
        print_long(key, header);
    else
        print_short(key, devconfig, header);
    return 0;
}

int ca_print_mca(int, bool, unsigned)
{
    Pstdout("Sorry, can't retrieve MCA information.\n");
    return -1;
}
