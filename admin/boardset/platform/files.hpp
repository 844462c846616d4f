// Writes system files that other users and programs read: their modes don't depend on the umask,
// and they are complete at every moment.
//
// The functions return 0 or an error number.

#pragma once

#include <optional>
#include <string>
#include <sys/types.h>

// Replaces a file once the new text is complete on the disk. Without a mode, the file must exist,
// and keeps its owner and mode.
int replace_file(const std::string& path, const std::string& text, std::optional<mode_t> mode = {});

// Makes a folder and its missing parents.
int make_folder(const std::string& path);

// A lock that only one process can hold, from take() to drop(). Only root may read its file:
// whoever can read a file can lock it.
class file_lock {
public:
    file_lock() = default;
    ~file_lock() { drop(); }
    file_lock(const file_lock&) = delete;
    file_lock& operator=(const file_lock&) = delete;

    int take(const std::string& path); // EBUSY if another process has it
    void drop();

private:
    int descriptor = -1;
};
