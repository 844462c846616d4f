// A state file has a head of text lines that begin with "#", then the rows computed so far, with a
// byte for the colour of each pixel.

#include "files.hpp"

#include "compute.hpp"
#include "frames.hpp"
#include "joined.hpp"
#include "new_file.hpp"
#include "picture_file.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

// ---- The state

template <class Other> const Other& exact(const Other& other)
{
    return other;
}

// Six decimals, or more if that is needed to read the same number again.
static std::string exact(double number)
{
    char text[700];
    int decimals = 6;
    do
        std::snprintf(text, sizeof text, "%.*f", decimals, number);
    while (std::isfinite(number) && std::strtod(text, nullptr) != number && ++decimals < 350);
    return text;
}

static void write_entries(FILE* file, const int* entries, int count)
{
    for (int i = 0; i < count; ++i)
        std::fprintf(file, " %d", entries[i]);
    std::fputs(" \n", file);
}

static void write_head(FILE* file, int x, int y)
{
    const rectangle& s = shown;
    const auto write = [file](const auto&... parts) {
        std::fputs(joined(exact(parts)...).c_str(), file);
    };
    write("# width=", width, " height=", height, " \n");
    write("# settle=", settle, " dwell=", dwell, " start_x=", start_x, " \n");
    write("# min_a=", s.min_a, " a_rng=", s.a_range, " max_a=", s.max_a(), " \n");
    write("# min_b=", s.min_b, " b_rng=", s.b_range, " max_b=", s.max_b(), " \n");
    write("# run=", run, " point.x=", x, " point.y=", y, " \n");
    write("# negative=", negative, " mincolindex=", mincolindex, " startcolor=", startcolor, " \n");
    write("# minexp=", minexp, " maxexp=", maxexp, " a=", s.min_a + x * (s.a_range / width),
          " b=", s.min_b + y * (s.b_range / height), " \n");
    write("# Force=", has_map_sequence, " force=", has_pattern, " useprod=", useprod, " \n");
    write("# mapindex=", mapindex, " maxindex=", pattern_length, " \n");
    write("# numwheels=", numwheels, " Rflag=", Rflag, " color_offset=", color_offset, " \n");
    write("# maxcolor=", maxcolor, " start_x=", start_x, " minvexel=", minvexel, " prob=", prob,
          "\n");
    std::fprintf(file, "# maxindex=%d periodic forcing=", pattern_length);
    write_entries(file, pattern, pattern_length);
    std::fprintf(file, "# funcmaxindex=%d function forcing=", map_sequence_length);
    write_entries(file, map_sequence, map_sequence_length);
    std::fprintf(file, "# numcolors=%d\n", numcolors);
}

bool store_to_file()
{
    new_file file(savname);
    if (file.stream()) {
        const int next = frames[frame].expind;
        write_head(file.stream(), next % width, next / width);
        const std::vector<unsigned char> colors = color_numbers(pixmap);
        const int rows = std::min(next / width + 1, height);
        std::fwrite(colors.data(), 1, size_t(rows) * size_t(width), file.stream());
    }
    return file.finish();
}

static FILE* restored;
static int restored_pixels;

static bool read_entries(int* entries, int count, int most, int choices)
{
    if (count < 1 || count > most)
        return false;
    for (int i = 0; i < count; ++i)
        if (std::fscanf(restored, "%d", &entries[i]) != 1 || entries[i] < 0 ||
            entries[i] >= choices)
            return false;
    return true;
}

static bool read_head()
{
    FILE* f = restored;
    rectangle& s = shown;
    double unused;
    int x, y; // of the next pixel
    // max_a, max_b, a and b are not needed: they follow from other values. numcolors is read, but
    // init_data() sets it again.
    return std::fscanf(f, " # width=%d height=%d", &width, &height) == 2 &&
           std::fscanf(f, " # settle=%d dwell=%d start_x=%lf", &settle, &dwell, &start_x) == 3 &&
           std::fscanf(f, " # min_a=%lf a_rng=%lf max_a=%lf", &s.min_a, &s.a_range, &unused) == 3 &&
           std::fscanf(f, " # min_b=%lf b_rng=%lf max_b=%lf", &s.min_b, &s.b_range, &unused) == 3 &&
           std::fscanf(f, " # run=%d point.x=%d point.y=%d", &run, &x, &y) == 3 &&
           std::fscanf(f, " # negative=%d mincolindex=%d startcolor=%d", &negative, &mincolindex,
                       &startcolor) == 3 &&
           std::fscanf(f, " # minexp=%lf maxexp=%lf a=%lf b=%lf", &minexp, &maxexp, &unused,
                       &unused) == 4 &&
           std::fscanf(f, " # Force=%d force=%d useprod=%d", &has_map_sequence, &has_pattern,
                       &useprod) == 3 &&
           std::fscanf(f, " # mapindex=%d maxindex=%d", &mapindex, &pattern_length) == 2 &&
           std::fscanf(f, " # numwheels=%d Rflag=%d color_offset=%d", &numwheels, &Rflag,
                       &color_offset) == 3 &&
           std::fscanf(f, " # maxcolor=%d start_x=%lf minvexel=%lf prob=%lf", &maxcolor, &start_x,
                       &minvexel, &prob) == 4 &&
           std::fscanf(f, " # maxindex=%d periodic forcing=", &pattern_length) == 1 &&
           read_entries(pattern, pattern_length, longest_pattern, 2) &&
           std::fscanf(f, " # funcmaxindex=%d function forcing=", &map_sequence_length) == 1 &&
           read_entries(map_sequence, map_sequence_length, longest_map_sequence, map_count) &&
           std::fscanf(f, " # numcolors=%d", &numcolors) == 1 && std::fgetc(f) == '\n' &&
           width > 0 && height > 0 && width <= SHRT_MAX && height <= SHRT_MAX && x >= 0 &&
           x < width && y >= 0 && y <= height &&
           (restored_pixels = y * width + x) <= width * height && mapindex >= 0 &&
           mapindex < map_count && maxcolor > 1 && maxcolor <= color_slots && startcolor >= 0 &&
           startcolor < maxcolor && mincolindex >= 0 && mincolindex < maxcolor;
}

void restor_params()
{
    restored = std::fopen(inname.c_str(), "r");
    if (!restored) {
        std::perror(inname.c_str());
        std::exit(255);
    }
    if (!read_head()) {
        std::fprintf(stderr, "%s: not a saved state of vexel\n", inname.c_str());
        std::exit(255);
    }
}

void restor_picture()
{
    frame_slot& slot = frames[frame];
    for (; slot.expind < restored_pixels; ++slot.expind) {
        const int color = std::fgetc(restored);
        if (color != EOF)
            BufferPoint(pixmap, color, slot.expind % width, slot.expind / width);
        // The file has only colours, but redrawing needs exponents. So store one that is drawn
        // in this colour.
        slot.exponents[size_t(slot.expind)] = color == EOF ? NAN : exponent_in(color);
    }
    std::fclose(restored);
    FlushBuffer(pixmap);
    run = run && !complete();
}

// ---- The picture

bool save_to_file()
{
    picture_file file(outname, pixmap);
    const rectangle& s = shown;
    file.comment("settle=", settle, "  dwell=", dwell, " start_x=", start_x);
    file.comment("min_a=", s.min_a, "  a_rng=", s.a_range, "  max_a=", s.max_a());
    file.comment("min_b=", s.min_b, "  b_rng=", s.b_range, "  max_b=", s.max_b());
    if (Rflag)
        file.comment("pseudo-random forcing");
    else
        file.comment("periodic forcing=", has_pattern ? digits(pattern, pattern_length) : "01");
    if (has_map_sequence)
        file.comment("function forcing=", digits(map_sequence, map_sequence_length));
    return file.finish(numcolors);
}
