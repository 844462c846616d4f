// The database is a text file of lines "key TAB parameter TAB type TAB value", read whole when it
// is opened and written whole by every change. Changes hold a lock on the file beside it. The PCI
// boards that the machine has come into it by themselves, and leave it with their boards.

#include "resmgr.hpp"

#include "hardware.hpp"
#include "root.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

struct parameter {
    char type;
    std::vector<std::string> values;
};
using parameters = std::map<std::string, parameter>;

static constexpr int first_key = 2;
static std::map<int, parameters> keys;
static bool is_open, is_writable;
static int lock_descriptor = -1;

static const std::map<std::string, char> known_types = {
    {"MODNAME", 's'},       {"UNIT", 'n'},       {"IPL", 'n'},        {"ITYPE", 'n'},
    {"IRQ", 'n'},           {"IOADDR", 'r'},     {"MEMADDR", 'r'},    {"DMAC", 'n'},
    {"BINDCPU", 'n'},       {"BRDBUSTYPE", 'n'}, {"BRDID", 's'},      {"SBRDID", 's'},
    {"SLOT", 'n'},          {"BUSNUM", 'n'},     {"DEVNUM", 'n'},     {"FUNCNUM", 'n'},
    {"ENTRYTYPE", 'n'},     {"BUSTYPES", 'n'},   {"_IRQ", 'n'},       {"_DMA", 'n'},
    {"_IOADDR", 'r'},       {"_MEMADDR", 'r'},   {"PUTCONFKEY", 'n'}, {"CA_DEVCONFIG", 'n'},
    {"ISAVERIFYMODE", 'n'},
};

static std::string database_path()
{
    return at("/var/lib/boardset/resmgr");
}

struct typed_name {
    std::string name;
    char type; // 0 when it is neither known nor told
};

static typed_name split_name(const std::string& text)
{
    const size_t comma = text.find(',');
    const std::string name = text.substr(0, comma);
    if (comma != std::string::npos && comma + 2 == text.size() &&
        std::string("nrs").find(text.back()) != std::string::npos)
        return {name, text.back()};
    const auto known = known_types.find(name);
    return {name, known == known_types.end() ? '\0' : known->second};
}

// --- The file ---

static std::string escaped(const std::string& value)
{
    std::string text;
    for (char c : value)
        text += c == '\\' ? "\\\\" : c == '\n' ? "\\n" : c == '\t' ? "\\t" : std::string(1, c);
    return text;
}

static std::string unescaped(const std::string& text)
{
    std::string value;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\' || i + 1 == text.size()) {
            value += text[i];
            continue;
        }
        ++i;
        value += text[i] == 'n' ? '\n' : text[i] == 't' ? '\t' : text[i];
    }
    return value;
}

static bool read_line(const std::string& line)
{
    char* end;
    const int key = static_cast<int>(std::strtol(line.c_str(), &end, 10));
    if (end == line.c_str())
        return false;
    parameters& values = keys[key];
    if (!*end)
        return true;
    const size_t name = end - line.c_str() + 1, type = line.find('\t', name);
    if (*end != '\t' || type == std::string::npos || type + 2 >= line.size() ||
        line[type + 2] != '\t')
        return false;
    parameter& entry = values[line.substr(name, type - name)];
    entry.type = line[type + 1];
    entry.values.push_back(unescaped(line.substr(type + 3)));
    return true;
}

static int read_database()
{
    keys.clear();
    keys[system_key];
    std::ifstream file(database_path());
    if (!file)
        return errno == ENOENT ? 0 : errno;
    for (std::string line; std::getline(file, line);)
        if (!read_line(line))
            return EIO;
    return file.bad() ? EIO : 0;
}

static std::string database_text()
{
    std::string text;
    for (const auto& [key, values] : keys) {
        const std::string number = std::to_string(key);
        text += number + '\n';
        for (const auto& [name, entry] : values)
            for (const std::string& value : entry.values)
                text += number + '\t' + name + '\t' + entry.type + '\t' + escaped(value) + '\n';
    }
    return text;
}

// The old file stays until the new one is complete on the disk.
static int write_database()
{
    const std::string path = database_path(), fresh = path + "+", text = database_text();
    const int file = open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
    if (file < 0)
        return errno;
    const ssize_t written = write(file, text.data(), text.size());
    int status = written < 0                                    ? errno
                 : written != static_cast<ssize_t>(text.size()) ? ENOSPC
                 : fsync(file)                                  ? errno
                                                                : 0;
    if (close(file) && !status)
        status = errno;
    if (!status && rename(fresh.c_str(), path.c_str()))
        status = errno;
    if (status)
        unlink(fresh.c_str());
    return status;
}

// --- The boards of the machine ---

static std::string identity(const pci_header& header, int vendor_offset)
{
    char text[16];
    const unsigned vendor = little_endian(&header[vendor_offset], 2);
    std::snprintf(text, sizeof text, "0x%04x%04x", vendor,
                  little_endian(&header[vendor_offset + 2], 2));
    return vendor ? text : "";
}

static parameters describe(const pci_board& board)
{
    parameters values;
    auto set = [&](const char* name, const std::string& value) {
        if (!value.empty())
            values[name] = {known_types.at(name), {value}};
    };
    set("BRDBUSTYPE", std::to_string(PCI));
    set("CA_DEVCONFIG", std::to_string(board.location));
    set("BUSNUM", std::to_string(board.location & 0xff));
    set("DEVNUM", std::to_string(board.location >> 11 & 0x1f));
    set("FUNCNUM", std::to_string(board.location >> 8 & 7));
    set("BRDID", identity(board.header, 0));
    constexpr int header_type = 14, plain_board = 0, subsystem = 44, line = 60;
    if ((board.header[header_type] & 0x7f) == plain_board)
        set("SBRDID", identity(board.header, subsystem));
    if (board.header[line] && board.header[line] != 0xff)
        set("IRQ", std::to_string(board.header[line]));
    if (!board.port_ranges.empty())
        values["IOADDR"] = {'r', board.port_ranges};
    if (!board.memory_ranges.empty())
        values["MEMADDR"] = {'r', board.memory_ranges};
    // Network boards are free to be configured here, whatever the kernel does with them meanwhile.
    constexpr int base_class = 11, network = 2;
    if (board.header[base_class] != network)
        set("MODNAME", board.driver);
    return values;
}

static std::string first_value(const parameters& values, const char* name)
{
    const auto entry = values.find(name);
    return entry == values.end() ? "" : entry->second.values.front();
}

static int unused_key()
{
    return std::max(keys.rbegin()->first + 1, first_key);
}

// Boards are known again by their place and identity; another board in the place has a new key.
static void look_for_boards()
{
    const auto boards = pci_boards();
    if (!boards)
        return;
    std::map<std::string, parameters> present;
    for (const pci_board& board : *boards)
        present[std::to_string(board.location)] = describe(board);
    std::erase_if(keys, [&](const auto& key) {
        const std::string location = first_value(key.second, "CA_DEVCONFIG");
        if (location.empty())
            return false;
        const auto board = present.find(location);
        if (board == present.end() ||
            first_value(board->second, "BRDID") != first_value(key.second, "BRDID"))
            return true;
        present.erase(board);
        return false;
    });
    std::vector<parameters> fresh;
    for (auto& [location, values] : present)
        fresh.push_back(std::move(values));
    std::sort(fresh.begin(), fresh.end(), [](const parameters& a, const parameters& b) {
        return std::stoul(first_value(a, "CA_DEVCONFIG")) <
               std::stoul(first_value(b, "CA_DEVCONFIG"));
    });
    for (parameters& values : fresh)
        keys[unused_key()] = std::move(values);
}

// --- Access ---

static int take_lock(int mode)
{
    const std::string path = database_path() + ".lock";
    if (mode != for_reading) {
        std::error_code failure;
        std::filesystem::create_directories(std::filesystem::path(path).parent_path(), failure);
        if (failure)
            return failure.value();
        lock_descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    } else {
        lock_descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        if (lock_descriptor < 0 && errno == ENOENT)
            return 0; // nobody has ever changed anything
    }
    if (lock_descriptor < 0)
        return errno;
    if (!flock(lock_descriptor, (mode == for_reading ? LOCK_SH : LOCK_EX) | LOCK_NB))
        return 0;
    return errno == EWOULDBLOCK ? EBUSY : errno;
}

static void drop_lock()
{
    if (lock_descriptor >= 0)
        close(lock_descriptor);
    lock_descriptor = -1;
}

int RMopen(int mode)
{
    if (is_open)
        return EINVAL;
    int status = take_lock(mode);
    if (!status)
        status = read_database();
    if (status) {
        drop_lock();
        return status;
    }
    look_for_boards();
    is_open = true;
    is_writable = mode != for_reading;
    return 0;
}

int RMclose()
{
    if (!is_open)
        return EINVAL;
    drop_lock();
    is_open = false;
    return 0;
}

int RMgetfd()
{
    return is_open ? std::max(lock_descriptor, 0) : -1;
}

static std::string number_bytes(const std::string& text, int base)
{
    const auto number = static_cast<unsigned>(std::strtoull(text.c_str(), nullptr, base));
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

static std::string bytes(const std::string& value, char type)
{
    if (type == 'n')
        return number_bytes(value, 0);
    if (type == 'r')
        return number_bytes(value, 16) + number_bytes(value.substr(value.find(' ') + 1), 16);
    return value;
}

static std::string read_as(const std::string& value, char stored, char wanted)
{
    if (stored == wanted)
        return value;
    const std::string raw = bytes(value, stored);
    if (wanted == 's')
        return raw;
    unsigned numbers[2] = {};
    raw.copy(reinterpret_cast<char*>(numbers), sizeof numbers);
    char text[32];
    if (wanted == 'n')
        std::snprintf(text, sizeof text, "%u", numbers[0]);
    else
        std::snprintf(text, sizeof text, "%x %x", numbers[0], numbers[1]);
    return text;
}

int RMgetvals(int key, const std::string& name, int index, std::string& value)
{
    const typed_name wanted = split_name(name);
    if (!is_open)
        return EINVAL;
    if (!wanted.type)
        return needs_type;
    value = wanted.type == 'r' ? "- -" : "-";
    const auto values = keys.find(key);
    if (values == keys.end())
        return 0;
    const auto entry = values->second.find(wanted.name);
    if (entry != values->second.end() && index < static_cast<int>(entry->second.values.size()))
        value = read_as(entry->second.values[index], entry->second.type, wanted.type);
    else if (key == system_key && wanted.name == "BUSTYPES" && index == 0)
        value = read_as(std::to_string(bus_types()), 'n', wanted.type);
    return 0;
}

static std::vector<std::string> split(const std::string& text, char delimiter)
{
    std::vector<std::string> parts;
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find(delimiter, start), text.size());
        if (end > start)
            parts.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    return parts;
}

static bool is_number(const std::string& text, int base)
{
    char* end;
    errno = 0;
    std::strtoull(text.c_str(), &end, base);
    return !errno && !text.empty() && !*end && text.front() != '-';
}

// Takes one value of a type from the front; nothing when it is no such value.
static std::optional<std::string> take_value(std::vector<std::string>& values, char type)
{
    const size_t count = type == 'r' ? 2 : 1;
    if (values.size() < count)
        return {};
    std::string value = values[0];
    if (type == 'n' && !is_number(value, 10) && !is_number(value, 0))
        return {};
    if (type == 'r') {
        if (!is_number(values[0], 16) || !is_number(values[1], 16))
            return {};
        value += ' ' + values[1];
    }
    values.erase(values.begin(), values.begin() + count);
    return value;
}

int RMputvals_d(int key, const std::string& names, const std::string& text, char delimiter)
{
    if (!is_open || !is_writable)
        return EINVAL;
    const auto values = keys.find(key);
    if (values == keys.end())
        return ENOENT;
    std::vector<std::string> left = split(text, delimiter);
    const std::vector<std::string> wanted = split(names, ' ');
    parameters changed = values->second;
    for (size_t i = 0; i < wanted.size(); ++i) {
        auto [name, type] = split_name(wanted[i]);
        if (const auto known = known_types.find(name); known != known_types.end())
            type = known->second;
        if (!type)
            return needs_type;
        parameter fresh{type, {}};
        do {
            const std::optional<std::string> value = take_value(left, type);
            if (!value)
                return EINVAL;
            fresh.values.push_back(*value);
        } while (i + 1 == wanted.size() && !left.empty());
        changed[name] = fresh;
    }
    if (wanted.empty())
        return EINVAL;
    values->second = changed;
    return write_database();
}

int RMdelvals(int key, const std::string& name)
{
    if (!is_open || !is_writable)
        return EINVAL;
    const auto values = keys.find(key);
    if (values == keys.end())
        return ENOENT;
    return values->second.erase(split_name(name).name) ? write_database() : 0;
}

int RMnextkey(int& key)
{
    if (!is_open)
        return EINVAL;
    const auto next = keys.upper_bound(std::max(key, 0));
    if (next == keys.end())
        return ENOENT;
    key = next->first;
    return 0;
}

int RMnewkey(int& key)
{
    if (!is_open || !is_writable)
        return EINVAL;
    key = unused_key();
    keys[key];
    return write_database();
}

int RMdelkey(int key)
{
    if (!is_open || !is_writable)
        return EINVAL;
    return key != system_key && keys.erase(key) ? write_database() : ENOENT;
}

int RMgetbrdkey(const std::string& driver, int instance, int& key)
{
    if (!is_open)
        return EINVAL;
    for (const auto& [number, values] : keys) {
        if (first_value(values, "MODNAME") != driver || instance-- > 0)
            continue;
        key = number;
        return 0;
    }
    return ENOENT;
}

int RMnextparam(int key, int index, std::string& name)
{
    if (!is_open)
        return EINVAL;
    const auto values = keys.find(key);
    if (values == keys.end() || index >= static_cast<int>(values->second.size()))
        return ENOENT;
    name = std::next(values->second.begin(), index)->first;
    return 0;
}
