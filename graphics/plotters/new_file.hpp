// A new file, which replaces the old one only when it is complete.
#pragma once

#include <cstdio>
#include <string>

class new_file {
public:
    explicit new_file(const std::string& name);

    // nullptr if it could not be opened.
    FILE* stream() const { return file; }

    // After any failure, prints the reason, keeps the old file and returns false.
    bool finish();

private:
    const std::string name; // without symbolic links
    std::string written;    // the temporary file; for a device or a pipe, the name itself
    FILE* file;
};
