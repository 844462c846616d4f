// Writing pictures.

#include "picture_file.hpp"

#include "cells.hpp"

picture_file::picture_file(const std::string& name, const picture& saved)
    : name(name), saved(saved), file(std::fopen(name.c_str(), "w"))
{
    if (file)
        std::fprintf(file, "P%d %d %d\n", displayplanes < 2 ? 5 : 6, saved.width, saved.height);
}

bool picture_file::finish(int numcolors)
{
    if (file) {
        std::vector<unsigned char> samples = color_numbers(saved);
        std::fprintf(file, "%d\n", displayplanes < 2 ? numcolors - 1 : 255);
        if (displayplanes > 1) {
            std::vector<unsigned char> colors;
            colors.reserve(samples.size() * 3);
            for (unsigned char number : samples)
                for (unsigned short part :
                     {Colors[number].red, Colors[number].green, Colors[number].blue})
                    colors.push_back(static_cast<unsigned char>(part >> 8));
            samples.swap(colors);
        }
        std::fwrite(samples.data(), 1, samples.size(), file);
        bool written = !std::ferror(file);
        if (!std::fclose(file) && written)
            return true;
    }
    std::perror(name.c_str());
    return false;
}
