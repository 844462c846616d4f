#include "picture_file.hpp"

#include "cells.hpp"

picture_file::picture_file(const std::string& name, const picture& saved) : saved(saved), file(name)
{
    if (file.stream())
        std::fprintf(file.stream(), "P%d %d %d\n", displayplanes < 2 ? 5 : 6, saved.width,
                     saved.height);
}

bool picture_file::finish(int numcolors)
{
    if (FILE* stream = file.stream()) {
        std::vector<unsigned char> samples = color_numbers(saved);
        std::fprintf(stream, "%d\n", displayplanes < 2 ? numcolors - 1 : 255);
        if (displayplanes > 1) {
            std::vector<unsigned char> colors;
            colors.reserve(samples.size() * 3);
            for (unsigned char number : samples)
                for (unsigned short part :
                     {Colors[number].red, Colors[number].green, Colors[number].blue})
                    colors.push_back(static_cast<unsigned char>(part >> 8));
            samples.swap(colors);
        }
        std::fwrite(samples.data(), 1, samples.size(), stream);
    }
    return file.finish();
}
