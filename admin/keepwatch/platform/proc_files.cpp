#include "proc_files.hpp"

#include "kernel_records.hpp"
#include "local_sockets.hpp"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <charconv>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

bool read_file(int directory, const char* name, std::string& text)
{
    const int file = openat(directory, name, O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return false;
    std::size_t length = 0;
    ssize_t got;
    do {
        if (text.size() < length + 4096)
            text.resize(2 * length + 4096);
        got = read(file, &text[length], text.size() - length);
        length += std::max<ssize_t>(got, 0);
    } while (got > 0);
    close(file);
    text.resize(length);
    return got == 0;
}

bool read_beginning(int directory, const char* name, std::string& text)
{
    const int file = openat(directory, name, O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return false;
    char buffer[4096];
    const ssize_t got = read(file, buffer, sizeof buffer);
    close(file);
    text.assign(buffer, std::max<ssize_t>(got, 0));
    return got > 0;
}

bool read_link(int directory, const char* name, std::string& path)
{
    char target[PATH_MAX + 1];
    const ssize_t length = readlinkat(directory, name, target, PATH_MAX);
    if (length > 0)
        path.assign(target, length);
    return length > 0 || errno == ENAMETOOLONG;
}

std::string_view next_part(std::string_view& text, char separator)
{
    if (separator == ' ')
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const std::size_t end = std::min(text.find(separator), text.size());
    const std::string_view part = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return part;
}

std::uint64_t number_in(std::string_view text, int base)
{
    std::uint64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number, base);
    return number;
}

bool cached_status(int directory, const char* name, struct statx& status)
{
    return statx(directory, name, AT_STATX_DONT_SYNC | AT_NO_AUTOMOUNT | AT_EMPTY_PATH,
                 STATX_BASIC_STATS | STATX_MNT_ID, &status) == 0;
}

bool cached_path_status(const char* path, struct statx& status)
{
    open_how how{};
    how.flags = O_PATH | O_CLOEXEC;
    how.resolve = RESOLVE_CACHED;
    int file = -1;
    // The call can fail by chance, when a file system is mounted at the same moment. So try again.
    for (int tries = 0; file < 0 && tries < 3; tries++)
        file = syscall(SYS_openat2, AT_FDCWD, path, &how, sizeof how);
    if (file < 0)
        return false;
    const bool known = cached_status(file, "", status);
    close(file);
    return known;
}

bool mount_point::is_whole() const
{
    if (root == "/")
        return true;
    // A subvolume counts as a whole file system if the mount options name it.
    const std::string subvolume = ",subvol=" + root;
    const std::size_t place = ("," + options).find(subvolume);
    return place != std::string::npos && (place + subvolume.size() == options.size() + 1 ||
                                          options[place + subvolume.size() - 1] == ',');
}

// The kernel writes blanks and backslashes in mount lines as octal numbers.
static std::string unescaped(std::string_view text)
{
    std::string plain;
    for (std::size_t i = 0; i < text.size(); i++) {
        if (text[i] == '\\' && i + 3 < text.size()) {
            plain += static_cast<char>(number_in(text.substr(i + 1, 3), 8));
            i += 3;
        } else {
            plain += text[i];
        }
    }
    return plain;
}

bool read_mount_points(int process_directory, std::vector<mount_point>& mounts)
{
    std::string text;
    if (!read_file(process_directory, "mountinfo", text))
        return false;
    std::string_view rest = text;
    while (!rest.empty()) {
        std::string_view line = next_part(rest, '\n');
        mount_point mount;
        mount.id = number_in(next_part(line, ' '));
        next_part(line, ' ');
        std::string_view device = next_part(line, ' ');
        const std::uint32_t major = number_in(next_part(device, ':'));
        mount.device = kernel::device_number(major, number_in(device));
        mount.root = unescaped(next_part(line, ' '));
        mount.directory = unescaped(next_part(line, ' '));
        while (!line.empty() && next_part(line, ' ') != "-")
            ;
        mount.type = next_part(line, ' ');
        mount.special = unescaped(next_part(line, ' '));
        mount.options = line;
        mounts.push_back(std::move(mount));
    }
    return true;
}

const socket_facts* socket_table::find(std::uint64_t number, int process_directory)
{
    if (name_spaces.empty()) {
        const int own = open("/proc/self", O_PATH | O_DIRECTORY | O_CLOEXEC);
        load(own);
        close(own);
    }
    load(process_directory);
    const auto found = sockets.find(number);
    return found == sockets.end() ? nullptr : &found->second;
}

void socket_table::load(int process_directory)
{
    struct stat name_space;
    if (fstatat(process_directory, "ns/net", &name_space, 0) != 0 ||
        !name_spaces.insert(name_space.st_ino).second)
        return;
    constexpr struct {
        const char* file;
        const char* driver;
    } tables[] = {
        {"net/tcp", "tcp"},   {"net/tcp6", "tcp"},    {"net/udp", "udp"},
        {"net/udp6", "udp"},  {"net/udplite", "udp"}, {"net/udplite6", "udp"},
        {"net/icmp", "icmp"}, {"net/icmp6", "icmp"},  {"net/raw", "ip"},
        {"net/raw6", "ip"},
    };
    for (const auto& table : tables)
        load_internet(process_directory, table.file, table.driver);
    if (name_spaces.size() > 1 ||
        !load_local_from_kernel()) // the kernel answers only for this process's namespace
        load_local(process_directory);
}

// Parses an address and a port, such as "0100007F:0016". IPv6 addresses have 32 digits.
static void parse_endpoint(std::string_view text, in6_addr& address, std::uint16_t& port)
{
    const std::string_view digits = next_part(text, ':');
    port = number_in(text, 16);
    std::uint32_t words[4] = {0, 0, htonl(0xffff), 0};
    for (std::size_t i = 0; digits.size() == 32 && i < 4; i++)
        words[i] = number_in(digits.substr(8 * i, 8), 16);
    if (digits.size() == 8)
        words[3] = number_in(digits, 16);
    if (words[0] == 0 && words[1] == 0 && words[3] == 0)
        words[2] = 0;
    std::memcpy(&address, words, sizeof address);
}

void socket_table::load_internet(int process_directory, const char* name, const char* driver)
{
    std::string text;
    if (!read_file(process_directory, name, text))
        return;
    std::string_view rest = text;
    next_part(rest, '\n');
    while (!rest.empty()) {
        std::string_view line = next_part(rest, '\n');
        socket_facts facts{driver};
        next_part(line, ' ');
        const std::string_view local = next_part(line, ' ');
        const std::string_view foreign = next_part(line, ' ');
        parse_endpoint(local, facts.local_address, facts.local_port);
        parse_endpoint(foreign, facts.foreign_address, facts.foreign_port);
        if (!std::strcmp(driver, "ip")) // this column has the protocol number, not a port
            facts.local_port = 0;
        next_part(line, ' ');
        facts.bytes_to_send = number_in(next_part(line, ' '), 16);
        for (int skipped = 0; skipped < 4; skipped++)
            next_part(line, ' ');
        if (const std::uint64_t number = number_in(next_part(line, ' ')))
            sockets[number] = std::move(facts);
    }
}

bool socket_table::load_local_from_kernel()
{
    std::unordered_map<std::uint64_t, std::string> names;
    if (!ask_for_local_sockets(names))
        return false;
    for (auto& [number, name] : names)
        sockets[number] = {.driver = "sockmod", .path = std::move(name)};
    return true;
}

void socket_table::load_local(int process_directory)
{
    std::string text;
    if (!read_file(process_directory, "net/unix", text))
        return;
    std::string_view rest = text;
    next_part(rest, '\n');
    while (!rest.empty()) {
        std::string_view line = next_part(rest, '\n');
        for (int skipped = 0; skipped < 6; skipped++)
            next_part(line, ' ');
        const std::uint64_t number = number_in(next_part(line, ' '));
        const auto [known, is_new] = sockets.try_emplace(
            number,
            socket_facts{.driver = "sockmod", .path = std::string(line), .is_certain = false});
        // A socket's name can contain line breaks, and so fake a line for another socket. If a
        // socket has two lines, either can be the fake: use neither path.
        if (!is_new && !known->second.is_certain)
            known->second.path.clear();
    }
}
