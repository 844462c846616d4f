// Pictures as portable any-map files, with comments that tell how they were made.
#pragma once

#include "pictures.hpp"

#include <cstdio>
#include <string>

class picture_file {
public:
    picture_file(const std::string& name, const picture& saved);

    // Each comment is a line of its own.
    [[gnu::format(printf, 2, 3)]] void comment(const char* format, ...);

    // Writes the pixels. After a failure anywhere it tells the reason and returns false.
    bool finish(int numcolors);

private:
    const std::string name;
    const picture& saved;
    FILE* file;
};
