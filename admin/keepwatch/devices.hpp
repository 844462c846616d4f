// Maps device numbers to the special files under /dev, and keeps the result in a cache file.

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

// The character devices or the block devices.
struct device_table {
    std::vector<dev_entry> entries;
    std::vector<dev_entry*> sorted; // by device number and inode

    void sort();
};

inline device_table Devtp;
inline device_table BDevtp;
inline std::vector<int> Clone; // indexes into Devtp, newest first

inline bool DCunsafe;  // /dev may have changed: entries are verified before use
inline bool DCrebuilt; // the cache file was unsafe and has been rewritten

void readdev(bool skip_cache);
void rereaddev();
bool vfy_dev(dev_entry& entry);

// Whether the path still refers to this device.
bool is_current(const dev_entry& entry);

// These return the entry of a character or block device, or null.
// match_inode: the entry must also have the inode of the current file, if that is known.
// reread: if there is no entry and the tables may be out of date, rebuild them and search again.
dev_entry* lkupdev(std::uint32_t device, bool match_inode, bool reread);
dev_entry* lkupbdev(std::uint32_t device, bool match_inode, bool reread);

// Returns the clone device through which the driver of DEVICE is opened, or null.
dev_entry* find_clone(std::uint32_t device);

// These set the current file's inode, from the table of character or block devices.
void find_ch_ino();
void find_bl_ino();

// These return a device's path, or an empty text. DEVICE must be the current file's device.
std::string character_device_path(std::uint32_t device);
std::string block_device_path(std::uint32_t device);

enum cache_use { cache_for_reading = 1, cache_for_writing = 2 };

bool read_dcache();
void write_dcache();
void discard_device_tables();
const char* device_cache_path();

// Returns the index of the first usable candidate path, or -1.
int dcpath(cache_use use, bool warn_user);
std::string default_cache_path();
void print_cache_paths();
