// A new file, which replaces the old one only when it is complete. Devices, pipes, other users'
// files, and files in folders where no new file can be created are written in place.
#pragma once

#include <cstdio>
#include <string>

class new_file {
public:
    explicit new_file(const std::string& name);

    // nullptr if it could not be opened.
    FILE* stream() const { return file; }

    // After any failure, prints the reason and returns false. Then the old file stays as it was,
    // unless it was written in place.
    bool finish();

private:
    const std::string name; // without symbolic links
    std::string written;    // the temporary file, or the name itself if it is written in place
    FILE* file;
};
