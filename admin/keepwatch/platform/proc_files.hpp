// Reading what /proc tells: whole files, mount points and sockets.

#pragma once

#include <cstdint>
#include <netinet/in.h>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// Reads a whole file below a directory into text; false when that can't be done.
bool read_file(int directory, const char* name, std::string& text);

// Reads what one call gives of a file, which is all there is of a short one.
bool read_beginning(int directory, const char* name, std::string& text);

// Reads where a symbolic link leads.
bool read_link(int directory, const char* name, std::string& path);

// Takes the next part of text, up to the separator, which goes too. Blanks in front of a part are
// skipped when the separator is a blank.
std::string_view next_part(std::string_view& text, char separator);

// The number that begins the text; 0 when none does.
std::uint64_t number_in(std::string_view text, int base = 10);

// The status of a file as far as this machine knows it without asking a file server.
bool status_at_hand(int directory, const char* name, struct statx& status);

// The same for a path that nobody is known to hold open.
bool path_status_at_hand(const char* path, struct statx& status);

struct mount_point {
    int id;
    std::uint32_t device; // in the kernel's 13 + 18 bit form
    std::string root;     // the directory of the file system that is seen here
    std::string directory;
    std::string type;
    std::string special;
    std::string options;

    // A file system's own place, not a part of one that is shown elsewhere too.
    bool is_whole() const;
};

// Mount points as the process behind the directory sees them.
bool read_mount_points(int process_directory, std::vector<mount_point>& mounts);

struct socket_facts {
    const char* driver;
    in6_addr local_address{};
    in6_addr foreign_address{};
    std::uint16_t local_port = 0;
    std::uint16_t foreign_port = 0;
    std::uint32_t bytes_to_send = 0;
    std::string path{}; // of a socket of the local domain
    bool is_certain = true;
};

// Sockets by inode number; the tables of a network name space are read when first needed. In the table
// of local sockets a name may have line breaks, and so add lines that tell of sockets in any name space.
// The kernel's answers come first, therefore, and what two lines tell differently is not believed.
class socket_table {
public:
    const socket_facts* find(std::uint64_t number, int process_directory);

private:
    std::unordered_map<std::uint64_t, socket_facts> sockets;
    std::unordered_set<std::uint64_t> name_spaces;

    void load(int process_directory);
    void load_internet(int process_directory, const char* name, const char* driver);
    void load_local(int process_directory);
    bool load_answers();
};
