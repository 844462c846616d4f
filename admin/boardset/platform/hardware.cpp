#include "hardware.hpp"

#include "root.hpp"

#include <algorithm>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace fs = std::filesystem;

static const char* const pci_folder = "/sys/bus/pci/devices/";

static bool has_entries(const char* folder)
{
    std::error_code missing;
    return fs::directory_iterator(at(folder), missing) != fs::directory_iterator();
}

std::string pci_header_path(unsigned location)
{
    char name[32];
    std::snprintf(name, sizeof name, "%04x:%02x:%02x.%x", location >> 16, location & 0xff,
                  location >> 11 & 0x1f, location >> 8 & 7);
    return at(pci_folder) + name + "/config";
}

bool read_pci_header(int descriptor, pci_header& header)
{
    return read(descriptor, header.data(), header.size()) == static_cast<ssize_t>(header.size());
}

static void read_ranges(const fs::path& path, pci_board& board)
{
    std::ifstream lines(path);
    unsigned long long low, high, flags;
    lines >> std::hex;
    while (lines >> low >> high >> flags) {
        constexpr unsigned ports = 0x100, memory = 0x200;
        if (!high || !(flags & (ports | memory)))
            continue;
        char text[40];
        std::snprintf(text, sizeof text, "%llx %llx", low, high);
        (flags & ports ? board.port_ranges : board.memory_ranges).push_back(text);
    }
}

std::optional<std::vector<pci_board>> pci_boards()
{
    std::vector<pci_board> boards;
    std::error_code missing;
    fs::directory_iterator entries(at(pci_folder), missing);
    if (missing)
        return {};
    for (const fs::directory_entry& entry : entries) {
        unsigned domain, bus, device, function;
        if (std::sscanf(entry.path().filename().c_str(), "%x:%x:%x.%x", &domain, &bus, &device,
                        &function) != 4 ||
            domain > 0xffff)
            continue;
        pci_board board{};
        board.location = domain << 16 | device << 11 | function << 8 | bus;
        const int config = open((entry.path() / "config").c_str(), O_RDONLY | O_CLOEXEC);
        if (config < 0)
            continue;
        const bool is_read = read_pci_header(config, board.header);
        close(config);
        if (!is_read)
            continue;
        board.driver = fs::read_symlink(entry.path() / "driver", missing).filename();
        read_ranges(entry.path() / "resource", board);
        boards.push_back(std::move(board));
    }
    std::sort(boards.begin(), boards.end(),
              [](const pci_board& a, const pci_board& b) { return a.location < b.location; });
    return boards;
}

int bus_types()
{
    int types = 0;
    for (const pci_board& board : pci_boards().value_or(std::vector<pci_board>())) {
        types |= PCI;
        constexpr unsigned isa_bridge = 0x0601, eisa_bridge = 0x0602;
        const unsigned device_class = little_endian(&board.header[10], 2);
        types |= device_class == isa_bridge ? ISA : device_class == eisa_bridge ? ISA | EISA : 0;
    }
    if (has_entries("/sys/bus/eisa/devices"))
        types |= ISA | EISA;
    if (has_entries("/sys/class/pcmcia_socket"))
        types |= PCCARD;
    return types;
}
