// A file that gets a new text, and keeps its old one until the new one is complete.
#pragma once

#include "system/files.hpp"

#include <string>

// The new text is written beside the file and then takes its place, with the same owner,
// permissions and attributes. Where a new file cannot stand for the old one (it has other names
// too, belongs to somebody else, is no regular file), the text goes where it is.
class output_file {
    owned_descriptor descriptor{-1};
    std::string replaced, beside; // empty: written in place

public:
    output_file() = default;
    ~output_file();
    output_file(const output_file&) = delete;
    output_file& operator=(const output_file&) = delete;

    // These are false on a failure; errno tells why.
    bool create(const char* path, int mode);
    bool append_to(const char* path); // which exists
    bool finish();

    int to() const { return descriptor; }
    bool old_text_stands() const { return !beside.empty(); } // the new one is not complete

private:
    bool write_beside(const char* path, const struct stat& old);
};
