// Saves pictures as portable any-map files, with comments about how they were made.
#pragma once

#include "joined.hpp"
#include "new_file.hpp"
#include "pictures.hpp"

#include <cstdio>
#include <string>

class picture_file {
public:
    picture_file(const std::string& name, const picture& saved);

    template <class... Parts> void comment(const Parts&... parts)
    {
        if (file.stream())
            std::fprintf(file.stream(), "# %s\n", joined(parts...).c_str());
    }

    // Writes the pixels. After any failure, prints the reason and returns false.
    bool finish(int numcolors);

private:
    const picture& saved;
    new_file file;
};
