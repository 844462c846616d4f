// The device cache file: lines of text and a checksum. Other users may be able to write to its
// directory, so the file is used only if the user owns it and nobody else can write to it.

#include "devices.hpp"

#include "guarded_calls.hpp"
#include "messages.hpp"
#include "settings.hpp"

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <pwd.h>
#include <string_view>
#include <tuple>
#include <unistd.h>

namespace {

constexpr char path_variable[] = "KEEPWATCHDEVCACHE";
constexpr char directory_variable[] = "KEEPWATCHPERSDCPATH";
constexpr char personal_format[] = "%h/%p.keepwatch_%L";
constexpr std::size_t longest_path = 1024;
constexpr std::size_t line_buffer = 2048;
constexpr char section_count_line[] = "3 sections\n";

// Candidate paths, the preferred one first.
enum candidate { option_path, environment_path, personal_path, candidates };
std::string DCpath[candidates];
int DCpathX = -1;

using stream = std::unique_ptr<FILE, int (*)(FILE*)>;

constexpr std::array<std::uint16_t, 256> crcbld()
{
    std::array<std::uint16_t, 256> table{};
    for (int i = 0; i < 256; i++) {
        std::uint16_t value = i;
        for (int bit = 0; bit < 8; bit++)
            value = value & 1 ? value >> 1 ^ 0xa001 : value >> 1;
        table[i] = value;
    }
    return table;
}

void crc(std::string_view bytes, std::uint16_t& value)
{
    static constexpr auto table = crcbld();
    for (const unsigned char byte : bytes)
        value = value >> 8 ^ table[(value ^ byte) & 0xff];
}

// Whether environment variables may choose the path.
bool accepts_environment(cache_use use)
{
    return !Setuidroot && Myuid != 0 && (use == cache_for_reading || !Setgid);
}

std::string environment_value(const char* variable, cache_use use, bool warn_user, bool& warned)
{
    const char* value = std::getenv(variable);
    if (!value || !*value)
        return "";
    if (accepts_environment(use))
        return value;
    if (warn_user && !warned) {
        warn("WARNING: ignoring environment: %s=%s\n", variable, value);
        warned = true;
    }
    return "";
}

// Appends the text for one conversion of personal_format, such as %h. Returns false on failure.
bool add_conversion(char letter, bool more_follows, cache_use use, bool warn_user,
                    std::string& path)
{
    static bool warned;
    const auto problem = [warn_user](const char* format, auto... values) {
        if (warn_user)
            warn(format, values...);
        return false;
    };
    switch (letter) {
    case '%':
        path += '%';
        return true;
    case 'h': {
        const passwd* user = getpwuid(Myuid);
        if (!user || !user->pw_dir || !*user->pw_dir)
            return problem("WARNING: can't get home dir for UID: %u\n", Myuid);
        path += user->pw_dir;
        if (more_follows && path.ends_with('/'))
            path.pop_back();
        return true;
    }
    case 'l':
    case 'L': {
        char host[256] = "";
        if (gethostname(host, sizeof host - 1) != 0)
            return problem("WARNING: no gethostname for %%l or %%L: %s\n", std::strerror(errno));
        path.append(host, letter == 'L' ? std::strcspn(host, ".") : std::strlen(host));
        return true;
    }
    case 'p': {
        std::string part = environment_value(directory_variable, use, warn_user, warned);
        if (part.starts_with('/') && path.ends_with('/'))
            part.erase(0, 1);
        if (!part.empty() && !part.ends_with('/'))
            part += '/';
        path += part;
        return true;
    }
    case 'u': {
        const passwd* user = getpwuid(Myuid);
        if (!user)
            return problem("WARNING: can't get login name for UID: %u\n", Myuid);
        path += user->pw_name;
        return true;
    }
    case 'U':
        path += std::to_string(Myuid);
        return true;
    default:
        return problem("WARNING: bad conversion (%%%c): %s\n", letter, personal_format);
    }
}

std::string form_personal_path(cache_use use, bool warn_user)
{
    std::string path;
    for (const char* next = personal_format; *next; next++) {
        if (*next != '%') {
            path += *next;
        } else if (*++next == '0') {
            if (Myuid != 0 && !Setuidroot)
                break;
            path.clear();
        } else if (!add_conversion(*next, next[1], use, warn_user, path)) {
            return "";
        }
        if (path.size() > longest_path) {
            if (warn_user)
                warn("WARNING: device cache path too large: %s\n", personal_format);
            return "";
        }
    }
    return path;
}

bool open_for_reading(const char* path, stream& file, struct stat& status)
{
    // A missing cache file needs no warning if this run will write it.
    if (DCstate == cache_update && access(path, F_OK) != 0 && errno == ENOENT)
        return false;
    if (!is_readable(path, 1))
        return false;
    const int number = open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (number < 0) {
        complain("WARNING: can't open %s: %s\n", path, std::strerror(errno));
        return false;
    }
    const char* problem = nullptr;
    char modes[32];
    std::snprintf(modes, sizeof modes, "doesn't have %04o modes", 0600);
    if (fstat(number, &status) != 0) {
        warn("WARNING: can't stat(%s): %s\n", path, std::strerror(errno));
        close(number);
        return false;
    }
    if ((status.st_mode & 07777) != 0600)
        problem = modes;
    else if (!S_ISREG(status.st_mode))
        problem = "isn't a regular file";
    else if (status.st_uid != Myuid)
        problem = "belongs to another user";
    else if (status.st_size == 0)
        problem = "is empty";
    if (problem) {
        warn("WARNING: %s %s.\n", path, problem);
        close(number);
        return false;
    }
    file.reset(fdopen(number, "r"));
    if (!file) {
        warn("WARNING: can't fdopen(%s)\n", path);
        close(number);
    }
    return file != nullptr;
}

// Whether path is a cache file, an empty file or missing. Other files must stay, such as /dev/null.
bool may_replace(const char* path)
{
    struct stat status;
    if (stat(path, &status) != 0)
        return errno == ENOENT;
    char beginning[sizeof section_count_line] = "";
    const int number = S_ISREG(status.st_mode) ? open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC) : -1;
    const ssize_t length = number < 0 ? -1 : read(number, beginning, sizeof beginning - 1);
    if (number >= 0)
        close(number);
    return length == 0 || (length > 0 && !std::strcmp(beginning, section_count_line));
}

// Reads a cache file, and adds each line to the checksum.
class cache_reader {
public:
    cache_reader(const char* path, FILE* file) : path(path), file(file) {}

    bool read_all()
    {
        return expect(section_count_line, "bad section count line") &&
               read_devices(Devtp, "device", 1) && read_devices(BDevtp, "block device", 0) &&
               read_clones() && check_end();
    }

private:
    const char* path;
    FILE* file;
    std::string line;
    std::uint16_t checksum = 0;

    bool next_line()
    {
        char buffer[line_buffer];
        if (!std::fgets(buffer, sizeof buffer, file))
            return false;
        line = buffer;
        return true;
    }

    bool read_header()
    {
        if (next_line())
            return true;
        warn("WARNING: can't fread %s: %s\n", path,
             std::ferror(file) ? std::strerror(errno) : "unexpected end of file");
        return false;
    }

    bool expect(const std::string& text, const char* problem)
    {
        if (!read_header())
            return false;
        if (line != text) {
            warn("WARNING: %s in %s: %s", problem, path, line.c_str());
            return false;
        }
        crc(line, checksum);
        return true;
    }

    // Parses "TITLE section: NUMBER"; returns -1 for any other line.
    int section_length(const std::string& title)
    {
        crc(line, checksum);
        const std::string beginning = title + " section: ";
        const std::string_view digits =
            std::string_view(line).substr(std::min(line.size(), beginning.size()));
        int count = -1;
        if (line.starts_with(beginning) && digits.ends_with('\n'))
            std::from_chars(digits.data(), digits.data() + digits.size(), count);
        if (line.ends_with('\n'))
            line.pop_back();
        return count;
    }

    bool read_devices(device_table& table, const char* kind, int fewest)
    {
        if (!read_header())
            return false;
        const int count = section_length(kind);
        if (count < fewest) {
            warn("WARNING: bad %s section header in %s: %s\n", kind, path, line.c_str());
            return false;
        }
        for (int number = 1; number <= count; number++) {
            if (!next_line()) {
                warn("WARNING: can't read %s %d from %s\n", kind, number, path);
                return false;
            }
            crc(line, checksum);
            if (!read_device(table, kind, number))
                return false;
        }
        for (dev_entry& entry : table.entries)
            table.sorted.push_back(&entry);
        return true;
    }

    bool read_device(device_table& table, const char* kind, int number)
    {
        dev_entry entry;
        const char* next = x2dev(line.c_str(), entry.raw_device);
        if (!next || *next != ' ') {
            warn("device %d: bad %s in %s: %s", number, kind, path, line.c_str());
            return false;
        }
        const char* end = line.c_str() + line.size();
        const auto inode = std::from_chars(next + 1, end, entry.inode);
        if (inode.ec != std::errc() || *inode.ptr != ' ') {
            warn("WARNING: %s %d: bad inode # in %s: %s", kind, number, path, line.c_str());
            return false;
        }
        entry.path.assign(inode.ptr + 1, end);
        if (entry.path.size() < 2 || entry.path.back() != '\n') {
            warn("WARNING: %s %d: bad path in %s: %s", kind, number, path, line.c_str());
            return false;
        }
        entry.path.pop_back();
        table.entries.push_back(std::move(entry));
        return true;
    }

    bool read_clones()
    {
        if (!read_header())
            return false;
        const int count = section_length("clone");
        if (count < 0) {
            warn("bad clone section header in %s: %s\n", path, line.c_str());
            return false;
        }
        for (int number = 0; number < count; number++) {
            std::size_t index = 0;
            if (!next_line() || !line.ends_with('\n')) {
                warn("bad clone line in %s: %s", path, line.c_str());
                return false;
            }
            crc(line, checksum);
            const char* end = line.c_str() + line.size() - 1;
            const auto place = std::from_chars(line.c_str(), end, index);
            if (place.ec != std::errc() || *place.ptr != ' ' || index >= Devtp.entries.size() ||
                !Devtp.entries[index].path.starts_with(std::string(place.ptr + 1, end))) {
                warn("bad cached clone device index: %s", line.c_str());
                return false;
            }
            with_memory([&] { Clone.insert(Clone.begin(), index); },
                        "no space for cached clone: %s", line.c_str());
        }
        return true;
    }

    bool check_end()
    {
        char expected[32];
        std::snprintf(expected, sizeof expected, "CRC section: %x\n", checksum);
        if (!expect(expected, "bad CRC section"))
            return false;
        if (next_line()) {
            warn("WARNING: data follows CRC section in %s: %s", path, line.c_str());
            return false;
        }
        // Check only one entry. The process ID selects it, so that it differs from run to run.
        const dev_entry& entry = Devtp.entries[Mypid % Devtp.entries.size()];
        if (!is_current(entry)) {
            warn("WARNING: device cache mismatch: %s\n", entry.path.c_str());
            return false;
        }
        return true;
    }
};

std::string device_line(const dev_entry& entry)
{
    char numbers[64];
    std::snprintf(numbers, sizeof numbers, "%x %lu ", entry.raw_device, entry.inode);
    return numbers + entry.path + "\n";
}

std::string section(const char* title, const device_table& table)
{
    std::string text = title;
    text += " section: " + std::to_string(table.sorted.size()) + "\n";
    for (const dev_entry* entry : table.sorted)
        text += device_line(*entry);
    return text;
}

std::string clone_section()
{
    std::string text = "clone section: " + std::to_string(Clone.size()) + "\n";
    for (const int index : Clone) {
        const dev_entry* entry = &Devtp.entries[index];
        const auto place = std::find(Devtp.sorted.begin(), Devtp.sorted.end(), entry);
        text += std::to_string(place - Devtp.sorted.begin()) + " " + entry->path + "\n";
    }
    return text;
}

bool write_text(int number, std::string_view text)
{
    while (!text.empty()) {
        const ssize_t written = write(number, text.data(), text.size());
        if (written <= 0)
            return false;
        text.remove_prefix(written);
    }
    return true;
}

const char* or_none(const std::string& text)
{
    return text.empty() ? "none" : text.c_str();
}

void print_candidates(cache_use use)
{
    if (dcpath(use, false) < 0) {
        std::fprintf(stderr, "\tnone\n");
        return;
    }
    const bool shows_option = use == cache_for_reading || DCstate != cache_read;
    const char* directory = std::getenv(directory_variable);
    std::fprintf(stderr, "\tNamed via -D: %s\n",
                 shows_option ? or_none(DCpath[option_path]) : "none");
    std::fprintf(stderr, "\tNamed in environment variable %s: %s\n", path_variable,
                 or_none(DCpath[environment_path]));
    std::fprintf(stderr, "\tPersonal path format: \"%s\"\n", personal_format);
    std::fprintf(stderr, "\tModified personal path environment variable: %s\n", directory_variable);
    std::fprintf(stderr, "\t%s value: %s\n", directory_variable, directory ? directory : "none");
    std::fprintf(stderr, "\tPersonal path: %s\n", or_none(DCpath[personal_path]));
}

} // namespace

int dcpath(cache_use use, bool warn_user)
{
    static bool warned;
    for (std::string& path : DCpath)
        path.clear();
    if (Myuid == 0 || use == cache_for_reading || (!Setuidroot && !Setgid))
        DCpath[option_path] = DCpathArg;
    DCpath[environment_path] = environment_value(path_variable, use, warn_user, warned);
    DCpath[personal_path] = form_personal_path(use, warn_user);
    for (int index = 0; index < candidates; index++)
        if (!DCpath[index].empty())
            return index;
    if (warn_user)
        warn("WARNING: can't form any device cache path\n");
    return -1;
}

const char* device_cache_path()
{
    return DCpathX < 0 ? "" : DCpath[DCpathX].c_str();
}

std::string default_cache_path()
{
    dcpath(cache_for_reading, false);
    return DCpath[environment_path].empty() ? DCpath[personal_path] : DCpath[environment_path];
}

void print_cache_paths()
{
    std::fprintf(stderr, "%s: device cache file read-only paths:\n", Pn);
    print_candidates(cache_for_reading);
    std::fprintf(stderr, "%s: device cache file write paths:\n", Pn);
    print_candidates(cache_for_writing);
}

bool read_dcache()
{
    DCpathX = dcpath(cache_for_reading, true);
    if (DCpathX < 0)
        return false;
    const std::string path = DCpath[DCpathX];
    stream file(nullptr, std::fclose);
    struct stat cache;
    if (!open_for_reading(path.c_str(), file, cache))
        return false;

    struct stat devices;
    const auto is_not_older = [](const timespec& a, const timespec& b) {
        return std::tie(a.tv_sec, a.tv_nsec) >= std::tie(b.tv_sec, b.tv_nsec);
    };
    if (stat("/dev", &devices) != 0)
        warn("WARNING: can't stat(/dev): %s\n", std::strerror(errno));
    else
        DCunsafe = is_not_older(devices.st_mtim, cache.st_mtim) ||
                   is_not_older(devices.st_ctim, cache.st_ctim);

    const bool usable =
        with_memory([&] { return cache_reader(path.c_str(), file.get()).read_all(); },
                    "no space for devices\n");
    if (!usable)
        discard_device_tables();
    return usable;
}

// Writes a new file and renames it, so that other runs never read half of a cache file.
void write_dcache()
{
    DCpathX = dcpath(cache_for_writing, true);
    if (DCpathX < 0)
        return;
    const char* path = DCpath[DCpathX].c_str();
    if (!may_replace(path)) {
        warn("WARNING: %s is not a device cache file.\n", path);
        return;
    }
    std::string fresh = DCpath[DCpathX] + ".XXXXXX";
    const int number = mkostemp(fresh.data(), O_CLOEXEC);
    if (number < 0) {
        complain("WARNING: can't open %s: %s\n", path, std::strerror(errno));
        return;
    }
    std::string text = section_count_line + section("device", Devtp) +
                       section("block device", BDevtp) + clone_section();
    std::uint16_t checksum = 0;
    crc(text, checksum);
    char last[32];
    std::snprintf(last, sizeof last, "CRC section: %x\n", checksum);
    const char* problem = nullptr;
    if (Setuidroot && fchown(number, Myuid, Mygid) != 0)
        problem = "change ownerships of";
    else if (!write_text(number, text + last))
        problem = "write to";
    const int reason = errno;
    if (close(number) != 0 && !problem)
        problem = "close";
    else if (problem)
        errno = reason;
    else if (rename(fresh.c_str(), path) != 0)
        problem = "replace";
    if (problem) {
        warn("WARNING: can't %s %s: %s\n", problem, path, std::strerror(errno));
        unlink(fresh.c_str());
        return;
    }
    if (DCstate != cache_build && !DCunsafe)
        warn("WARNING: created device cache file: %s\n", path);
    if (DCunsafe) {
        DCunsafe = false;
        DCrebuilt = true;
    }
}
