// The database is a text file of lines "key TAB parameter TAB type TAB value". RMopen reads it, and
// RMclose replaces it if something changed. A writer holds a lock from RMopen to RMclose. Readers
// need no lock.
// RMopen also adds keys for new PCI boards, and removes those of boards that are gone.

#include "resmgr.hpp"

#include "files.hpp"
#include "hardware.hpp"
#include "root.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <optional>
#include <vector>

struct parameter {
    char type;
    std::vector<std::string> values;

    bool operator==(const parameter&) const = default;
};
using parameters = std::map<std::string, parameter>;

static constexpr int first_key = 2;
static std::map<int, parameters> keys;
static bool is_open, is_writable, is_changed;
static file_lock changes;

static const std::map<std::string, char> known_types = {
    {"MODNAME", 's'},       {"UNIT", 'n'},       {"IPL", 'n'},        {"ITYPE", 'n'},
    {"IRQ", 'n'},           {"IOADDR", 'r'},     {"MEMADDR", 'r'},    {"DMAC", 'n'},
    {"BINDCPU", 'n'},       {"BRDBUSTYPE", 'n'}, {"BRDID", 's'},      {"SBRDID", 's'},
    {"SLOT", 'n'},          {"BUSNUM", 'n'},     {"DEVNUM", 'n'},     {"FUNCNUM", 'n'},
    {"ENTRYTYPE", 'n'},     {"BUSTYPES", 'n'},   {"_IRQ", 'n'},       {"_DMA", 'n'},
    {"_IOADDR", 'r'},       {"_MEMADDR", 'r'},   {"PUTCONFKEY", 'n'}, {"CA_DEVCONFIG", 'n'},
    {"ISAVERIFYMODE", 'n'},
};

static const char* const folder = "/var/lib/boardset";

static std::string database_path()
{
    return at(folder) + "/resmgr";
}

struct typed_name {
    std::string name;
    char type; // 0: unknown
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

static bool is_number(const std::string& text, int base)
{
    char* end;
    errno = 0;
    std::strtoull(text.c_str(), &end, base);
    return !errno && !text.empty() && !*end && text.front() != '-';
}

// Numbers are compared as text, so 05 and 0x5 are stored as 5.
static std::string in_decimal(const std::string& number)
{
    return std::to_string(std::strtoull(number.c_str(), nullptr, is_number(number, 10) ? 10 : 0));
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
    const std::string value = unescaped(line.substr(type + 3));
    entry.type = line[type + 1];
    entry.values.push_back(entry.type == 'n' ? in_decimal(value) : value);
    return true;
}

static int read_database()
{
    keys.clear();
    keys[system_key];
    std::ifstream file(database_path());
    if (!file)
        return errno == ENOENT ? 0 : errno;
    int number = 1;
    for (std::string line; std::getline(file, line); ++number)
        if (!read_line(line)) {
            damaged_place = database_path() + ", line " + std::to_string(number);
            return EIO;
        }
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
    // boardset configures only boards without a MODNAME. So a network board gets none here, even if
    // the kernel has a driver for it.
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

// A board is recognised by its location and identity. Another board in its place gets a new key.
static void look_for_boards()
{
    const auto boards = pci_boards();
    if (!boards)
        return;
    std::vector<parameters> unknown;
    for (const pci_board& board : *boards)
        unknown.push_back(describe(board));
    std::erase_if(keys, [&](const auto& key) {
        const std::string location = first_value(key.second, "CA_DEVCONFIG");
        if (location.empty())
            return false;
        const auto known = std::find_if(unknown.begin(), unknown.end(), [&](const auto& board) {
            return first_value(board, "CA_DEVCONFIG") == location &&
                   first_value(board, "BRDID") == first_value(key.second, "BRDID");
        });
        if (known == unknown.end())
            return true;
        unknown.erase(known);
        return false;
    });
    for (parameters& values : unknown)
        keys[unused_key()] = std::move(values);
}

// --- Access ---

int RMopen(int mode)
{
    if (is_open)
        return EINVAL;
    is_writable = mode != for_reading;
    int status = is_writable ? make_folder(at(folder)) : 0;
    if (!status && is_writable)
        status = changes.take(database_path() + ".lock");
    if (!status)
        status = read_database();
    if (status) {
        changes.drop();
        return status;
    }
    look_for_boards();
    is_open = true;
    is_changed = false;
    return 0;
}

int RMclose(bool keeps_changes)
{
    if (!is_open)
        return EINVAL;
    const int status =
        is_changed && keeps_changes ? replace_file(database_path(), database_text(), 0644) : 0;
    changes.drop();
    is_open = false;
    return status;
}

bool RMisopen()
{
    return is_open;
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

// Removes and returns the first value, or returns nothing if it does not fit the type.
static std::optional<std::string> take_value(std::vector<std::string>& values, char type)
{
    const size_t count = type == 'r' ? 2 : 1;
    if (values.size() < count)
        return {};
    std::string value = values[0];
    if (type == 'n') {
        if (!is_number(value, 10) && !is_number(value, 0))
            return {};
        value = in_decimal(value);
    }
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
    is_changed = is_changed || values->second != changed;
    values->second = changed;
    return 0;
}

int RMcopyparam(int from, int to, const std::string& name)
{
    if (!is_open || !is_writable)
        return EINVAL;
    const auto source = keys.find(from), target = keys.find(to);
    if (source == keys.end() || target == keys.end() || !source->second.contains(name))
        return ENOENT;
    target->second[name] = source->second[name];
    is_changed = true;
    return 0;
}

int RMdelvals(int key, const std::string& name)
{
    if (!is_open || !is_writable)
        return EINVAL;
    const auto values = keys.find(key);
    if (values == keys.end())
        return ENOENT;
    is_changed = values->second.erase(split_name(name).name) || is_changed;
    return 0;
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
    is_changed = true;
    return 0;
}

int RMdelkey(int key)
{
    if (!is_open || !is_writable)
        return EINVAL;
    if (key == system_key || !keys.erase(key))
        return ENOENT;
    is_changed = true;
    return 0;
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
