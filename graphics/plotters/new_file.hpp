// A file that takes the place of the old one only when it is complete.
#pragma once

#include <cstdio>
#include <string>

class new_file {
public:
    explicit new_file(const std::string& name);

    // nullptr when it could not be opened.
    FILE* stream() const { return file; }

    // After a failure anywhere it tells the reason, leaves the old file and returns false.
    bool finish();

private:
    const std::string name; // without symbolic links
    std::string written;    // what is written until then; a device or a pipe is written itself
    FILE* file;
};
