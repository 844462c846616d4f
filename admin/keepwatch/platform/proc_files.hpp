// Reads /proc: files, mount points and sockets.

#pragma once

#include <cstdint>
#include <netinet/in.h>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// Reads a whole file in a directory into text. Returns false on failure.
bool read_file(int directory, const char* name, std::string& text);

// Reads a file with a single call, which is enough for short files.
bool read_beginning(int directory, const char* name, std::string& text);

// If the path is too long for the kernel to tell, returns true and leaves the argument alone.
bool read_link(int directory, const char* name, std::string& path);

// Returns the text before the separator, and removes it and the separator from text. If the
// separator is a blank, skips leading blanks.
std::string_view next_part(std::string_view& text, char separator);

// Parses the number at the start of text; 0 if there is none.
std::uint64_t number_in(std::string_view text, int base = 10);

// Gets a file's status without asking a file server, so it may be out of date.
bool cached_status(int directory, const char* name, struct statx& status);

// Gets a path's status from the kernel's caches. Fails if a part of the path is not cached.
bool cached_path_status(const char* path, struct statx& status);

struct mount_point {
    int id;
    std::uint32_t device; // from kernel::device_number()
    std::string root;     // the mounted part: its path inside the file system
    std::string directory;
    std::string type;
    std::string special;
    std::string options;

    // Whether all of the file system is mounted here, not only a part.
    bool is_whole() const;
};

// Reads the mount points that a process sees, from its /proc directory.
bool read_mount_points(int process_directory, std::vector<mount_point>& mounts);

struct socket_facts {
    const char* driver;
    in6_addr local_address{};
    in6_addr foreign_address{};
    std::uint16_t local_port = 0;
    std::uint16_t foreign_port = 0;
    std::uint32_t bytes_to_send = 0;
    std::string path{};     // of a local-domain socket
    bool is_certain = true; // the path is the kernel's answer, not a line of /proc/net/unix
};

// Finds sockets by inode number.
class socket_table {
public:
    const socket_facts* find(std::uint64_t number, int process_directory);

private:
    std::unordered_map<std::uint64_t, socket_facts> sockets;
    std::unordered_set<std::uint64_t> name_spaces;

    void load(int process_directory);
    void load_internet(int process_directory, const char* name, const char* driver);
    void load_local(int process_directory);
    bool load_local_from_kernel();
};
