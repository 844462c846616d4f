// Colour wheels and colour-map files.

#include "colors.hpp"

#include <algorithm>
#include <cmath>
#include <cstdlib>

static double hue_value(double low, double high, double hue)
{
    if (hue > 360)
        hue -= 360;
    if (hue < 0)
        hue += 360;
    if (hue < 60)
        return low + (high - low) * hue / 60;
    if (hue < 180)
        return high;
    if (hue < 240)
        return low + (high - low) * (240 - hue) / 60;
    return low;
}

void hls2rgb(const int hls[3], int rgb[3])
{
    double hue = hls[0] / 10.0, lightness = hls[1] / 1000.0, saturation = hls[2] / 1000.0;
    double high = lightness < 0.5 ? lightness * (1 + saturation)
                                  : lightness + saturation - lightness * saturation;
    double low = 2 * lightness - high;
    for (int i = 0; i < 3; ++i) {
        double part = saturation != 0 ? hue_value(low, high, hue + 120 * (i - 1))
                      : hue < 0       ? lightness
                                      : 0;
        rgb[i] = std::clamp(int(part * 65535), 0, 65535);
    }
}

static void set_rgb(XColor& color, int red, int green, int blue)
{
    color.red = static_cast<unsigned short>(red);
    color.green = static_cast<unsigned short>(green);
    color.blue = static_cast<unsigned short>(blue);
}

void set_hls(XColor& color, const int hls[3])
{
    int rgb[3];
    hls2rgb(hls, rgb);
    set_rgb(color, rgb[0], rgb[1], rgb[2]);
}

// ---- The wheels. S, M and N are startcolor, mincolindex and numcolors. Values above 65535 wrap
// around.

namespace {

struct wheel {
    XColor* colors;
    int S, M, N, numbands;

    void hls(int i, int hue, int lightness, int saturation = 1000) const
    {
        int triple[] = {hue, lightness, saturation};
        set_hls(colors[i], triple);
    }
    void rgb(int i, int red, int green, int blue) const { set_rgb(colors[i], red, green, blue); }

    void low_band(int hue) const
    {
        for (int i = S; i < M; ++i)
            hls(i, hue, (i - S) * 1000 / (M - S));
    }
};

void black_and_white(const wheel& w)
{
    for (int i = w.S; i < w.N; ++i)
        w.hls(i, 3000, i < w.S + (w.N - w.S) / 2 ? 1000 : 0);
}

void white(const wheel& w)
{
    for (int i = w.S; i < w.N; ++i)
        w.hls(i, 3000, 1000);
}

void grey(const wheel& w)
{
    for (int i = w.S; i < w.N; ++i) {
        int level = (i - w.S) * 60000 / (w.N - w.S) + 5535;
        w.rgb(i, level, level, level);
    }
}

void blue_and_violet(const wheel& w)
{
    w.low_band(800);
    for (int i = w.M; i < w.N; ++i)
        w.rgb(i, (i < w.M + (w.N - w.M) / 2 ? i : w.N - i) * 130000 / w.N, 0, 65000);
}

void four_quarters(const wheel& w)
{
    w.low_band(800);
    int width = w.N - w.M, step = 260000 / w.N;
    int second = w.M + width / 4, third = w.M + width / 2;
    int fourth = int(w.M + 0.75 * width);
    for (int i = w.M; i < w.N; ++i) {
        if (i < second)
            w.rgb(i, i * step, 0, 65000);
        else if (i < third)
            w.rgb(i, 65000, 0, (third - i) * step);
        else if (i < fourth)
            w.rgb(i, 65000, 0, i * step);
        else
            w.rgb(i, (w.N - i) * step, 0, 65000);
    }
}

void blue_to_yellow(const wheel& w)
{
    w.low_band(800);
    int second = w.N / 4, third = 2 * w.N / 4, step = 4 * 65000 / w.N;
    for (int i = w.M; i < w.N; ++i) {
        if (i < second)
            w.rgb(i, i * step, 0, 65000);
        else if (i < third)
            w.rgb(i, 65000, 0, (third - i) * step);
        else
            w.rgb(i, 65000, (i - third) * step, 0);
    }
}

void pastels_with_lines(const wheel& w)
{
    for (int i = w.M; i < w.N; ++i)
        w.hls(i, i * 3600 / w.N, 700);
    for (int i = w.M; i < w.N; i += std::max(1, (w.N - w.M) / 10))
        w.rgb(i, w.colors[i].red / 2, w.colors[i].green / 2, w.colors[i].blue / 2);
}

void three_thirds(const wheel& w)
{
    w.low_band(800);
    int third = std::max(1, (w.N - w.M) / 3);
    for (int i = w.M; i < w.N; ++i) {
        int part = std::min(2, (i - w.M) / third);
        // In the first third, `share` starts at M / third, not at 0. It can exceed 1, so `falling`
        // needs fabs.
        double share = double(part ? i - w.M - part * third : i) / third;
        int rising = int(65535 * share), falling = int(std::fabs(65535 - 65535 * share));
        if (part == 0)
            w.rgb(i, falling, 0, rising);
        else if (part == 1)
            w.rgb(i, rising, rising, 65535);
        else
            w.rgb(i, 65535, falling, falling);
    }
}

void random_hues(const wheel& w)
{
    for (int i = w.M; i < w.N; ++i)
        w.hls(i, int(lrand48() % w.N) * 3600 / w.N, 500);
}

void three_ramps(const wheel& w)
{
    int second = w.S + (w.N - w.S) / 3, third = w.S + 2 * (w.N - w.S) / 3;
    for (int i = w.S; i < w.N; ++i) {
        if (i < second)
            w.hls(i, 60, i * 800 / second);
        else if (i < third)
            w.hls(i, 800, i * 800 / third);
        else
            w.hls(i, 1600, i * 800 / w.N);
    }
}

void repeated_hues(const wheel& w)
{
    int division = std::max(1, (w.N - w.S) / _numdivs);
    for (int i = w.S; i < w.N; ++i)
        w.hls(i, (i - w.S) % division * 3000 / division, 500);
}

// The level rises in the first half of the entries and falls in the second. Only its low 16 bits
// are used, so there are several bands of yellow.
void yellow_from(const wheel& w, int first)
{
    int middle = (w.M + w.N) / 2, step = 130000 / std::max(1, w.N - middle);
    for (int i = first; i < w.N; ++i) {
        int level = ((i < first + (w.N - first) / 2 ? i : w.N - i) + middle) * step;
        w.rgb(i, level, level, 0);
    }
}

void yellow_wheel(const wheel& w)
{
    yellow_from(w, w.M);
}

void yellow(const wheel& w)
{
    yellow_from(w, w.S);
}

void falling_green(const wheel& w)
{
    for (int i = w.S; i < w.N; ++i)
        w.hls(i, 1200, (w.N - i) * 800 / (w.N - w.S) + 100);
}

void attractors(const wheel& w)
{
    if (w.numbands <= 0) {
        for (int i = w.S; i < w.N; ++i)
            w.hls(i, 0, int((i - w.S) * 800.0 / (w.N - w.S) + 100));
        return;
    }
    double width = double(w.N - w.S) / w.numbands;
    for (int band = 0; band < w.numbands; ++band)
        for (int i = int(band * width + w.S); i < (band + 1) * width + w.S && i < w.N; ++i)
            w.hls(i, band * 2500 / w.numbands + 250,
                  int((i - w.S - band * width) * 500 / width + 250));
}

void hues(const wheel& w)
{
    for (int i = w.S; i < w.N; ++i)
        w.hls(i, (i - w.S) * 3000 / (w.N - w.S), 500);
}

constexpr void (*wheels[last_wheel - first_wheel + 1])(const wheel&) = {
    black_and_white,
    white,
    nullptr, // the colour-map file
    grey,
    blue_and_violet,
    four_quarters,
    blue_to_yellow,
    pastels_with_lines,
    three_thirds,
    random_hues,
    nullptr, // the display's own colours
    three_ramps,
    repeated_hues,
    yellow_wheel,
    falling_green,
    yellow,
    attractors,
    hues,
    hues,
};

} // namespace

void fill_wheel(XColor* colors, const color_bands& bands, int numwheels, int numbands)
{
    wheel filled = {colors, bands.startcolor, bands.mincolindex, bands.numcolors, numbands};
    filled.M = std::min(filled.M, filled.N);
    filled.low_band(50);
    if (numwheels >= first_wheel && numwheels <= last_wheel && wheels[numwheels - first_wheel])
        wheels[numwheels - first_wheel](filled);
}

void init_color(const color_bands& bands, int numwheels, const char* progname,
                const char* classname, int numbands)
{
    for (int i = 0; i < bands.numcolors; ++i) {
        Colors[i].pixel = unsigned(i);
        Colors[i].flags = DoRed | DoGreen | DoBlue;
    }
    query_default_cells(Colors, bands.numcolors);
    if (displayplanes < 2)
        return;
    fill_wheel(Colors, bands, numwheels, numbands);
    if (numwheels == 0) {
        static const std::string name = mapfile(progname, classname);
        if (FILE* file = std::fopen(name.c_str(), "r")) {
            read_colors(file, Colors, bands);
            std::fclose(file);
        }
    }
    cell_writer().write(bands.numcolors);
}

// ---- Colour-map files

std::string mapfile(const char* progname, const char* classname)
{
    if (const char* name = XGetDefault(dpy, classname, "Mapfile"))
        return name;
    const char* home = std::getenv("HOME");
    return std::string(home ? home : ".") + "/." + progname + "map";
}

void read_colors(FILE* file, XColor* colors, const color_bands& bands)
{
    int next = bands.startcolor;
    char line[255];
    while (next < bands.numcolors && std::fgets(line, sizeof line, file)) {
        int red, green, blue;
        if (std::sscanf(line, "%d %d %d", &red, &green, &blue) == 3)
            set_rgb(colors[next++], red << 8, green << 8, blue << 8);
    }
    // The remaining entries repeat all colours from entry 0 on.
    for (int i = next; next && i < bands.numcolors; ++i)
        set_rgb(colors[i], colors[i - next].red, colors[i - next].green, colors[i - next].blue);
}

bool write_colors(const std::string& name, const XColor* colors, int count)
{
    FILE* file = std::fopen(name.c_str(), "w");
    bool written = file;
    for (int i = 0; file && i < count; ++i)
        std::fprintf(file, "%d %d %d\n", colors[i].red >> 8, colors[i].green >> 8,
                     colors[i].blue >> 8);
    if (file) {
        written = !std::ferror(file);
        written = !std::fclose(file) && written;
    }
    if (!written)
        std::perror(name.c_str());
    return written;
}

void write_cmap(int count, const char* progname, const char* classname)
{
    XColor current[color_slots];
    std::copy_n(Colors, count, current);
    query_cells(current, count);
    write_colors(mapfile(progname, classname), current, count);
}
