// Files of the system that the program keeps. Other users and programs read them: their modes are the
// same whatever mask the program was started with, and they are complete at every moment.
//
// The functions return 0 or an error number.

#pragma once

#include <optional>
#include <string>
#include <sys/types.h>

// Puts a new text into a file's place once it is complete on the disk. Without a mode there has to be a
// file already, whose owner and mode stay.
int replace_file(const std::string& path, const std::string& text, std::optional<mode_t> mode = {});

// Makes a folder and those above it that are missing.
int make_folder(const std::string& path);

// A lock that one process holds at a time, as long as the object lives. Its file is the superuser's
// alone: whoever can read a file can lock it.
class file_lock {
public:
    file_lock() = default;
    ~file_lock() { drop(); }
    file_lock(const file_lock&) = delete;
    file_lock& operator=(const file_lock&) = delete;

    int take(const std::string& path); // EBUSY while another process has it
    void drop();

private:
    int descriptor = -1;
};
