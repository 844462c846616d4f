// The buses and PCI boards of this machine, from /sys.

#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

enum bus_bit { ISA = 0x1, EISA = 0x2, PCI = 0x4, PCCARD = 0x8, PNPISA = 0x10, MCA = 0x20 };

// The bus_bits of this machine's buses.
int bus_types();

// The standard header of the PCI configuration space, in little-endian order.
using pci_header = std::array<unsigned char, 64>;

struct pci_board {
    unsigned location; // bus in bits 0-7, device and function in 8-15, bus domain in 16-31
    pci_header header;
    std::string driver; // the kernel's driver for the board; empty: none
    std::vector<std::string> port_ranges, memory_ranges; // "300 31f"
};

// Sorted by location; nothing if the kernel does not list them.
std::optional<std::vector<pci_board>> pci_boards();

std::string pci_header_path(unsigned location);

// Returns false if reading fails or the file is too short.
bool read_pci_header(int descriptor, pci_header& header);

inline unsigned little_endian(const unsigned char* bytes, int count)
{
    unsigned number = 0;
    for (int i = count; i-- > 0;)
        number = number << 8 | bytes[i];
    return number;
}
