// The paths of the special files below /dev by device number, and the file that keeps them from one
// run to the next.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct dev_entry {
    std::uint32_t raw_device;
    std::uint64_t inode;
    std::string path;
    bool verified = false;
};

// The devices of one type: as found, and sorted by device number and inode.
struct device_table {
    std::vector<dev_entry> entries;
    std::vector<dev_entry*> sorted;

    void sort();
};

inline device_table Devtp;
inline device_table BDevtp;
inline std::vector<int> Clone; // places in Devtp, the newest first

inline bool DCunsafe;  // /dev may have changed since: entries are verified before use
inline bool DCrebuilt; // the cache file was found unsafe and written again

void readdev(bool skip_cache);
void rereaddev();
bool vfy_dev(dev_entry& entry);

// Whether the path still is that device.
bool is_current(const dev_entry& entry);

// The entry of a device, or null. With match_inode it must have the current file's inode too, if
// that has one; with reread a table that may be old is made again before giving up.
dev_entry* lkupdev(std::uint32_t device, bool match_inode, bool reread);
dev_entry* lkupbdev(std::uint32_t device, bool match_inode, bool reread);

// The clone device through which a driver is opened, or null.
dev_entry* find_clone(std::uint32_t device);

// Give the current file the inode that the table knows for its device.
void find_ch_ino();
void find_bl_ino();

// The path of the current file's device; empty when there is none.
std::string character_device_path(std::uint32_t device);
std::string block_device_path(std::uint32_t device);

// The device cache file (device_cache.cpp).
enum cache_use { cache_for_reading = 1, cache_for_writing = 2 };

bool read_dcache();
void write_dcache();
void discard_device_tables();
const char* device_cache_path();

// The first path that may be used, as the index of the candidate, or -1.
int dcpath(cache_use use, bool warn_user);
std::string default_cache_path();
void print_cache_paths();
