#include "options.hpp"

#include "files.hpp"
#include "frames.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

static constexpr const char* usage_text =
    "vexel [-Ls][-W#][-H#][-a#][-b#][-w#][-h#][-x xstart]\n"
    "\t[-M#][-S#][-D#][-f string][-r#][-O#][-C#][-c#][-m#]\n"
    "\t[-F string]\n"
    "\tWhere: -C# specifies the minimum color index\n"
    "\t       -r# specifies the maxzimum rgb value\n"
    "\t       -u displays this message\n"
    "\t       -a# specifies the minimum horizontal parameter\n"
    "\t       -b# specifies the minimum vertical parameter\n"
    "\t       -w# specifies the horizontal parameter range\n"
    "\t       -h# specifies the vertical parameter range\n"
    "\t       -D# specifies the dwell\n"
    "\t       -S# specifies the settle\n"
    "\t       -H# specifies the initial window height\n"
    "\t       -W# specifies the initial window width\n"
    "\t       -O# specifies the color offset\n"
    "\t       -c# specifies the desired color wheel\n"
    "\t       -m# specifies the desired map (0-%d)\n"
    "\t       -f aabbb specifies a forcing function of 00111\n"
    "\t       -F 00111 specifies the function forcing function\n"
    "\t       -L indicates use log(x)+log(y) rather than log(xy)\n"
    "\tDuring display :\n"
    "\t     Use the mouse to zoom in on an area\n"
    "\t     e or E recalculates color indices\n"
    "\t     f or F saves exponents to a file\n"
    "\t     KJmn increase/decrease minimum negative exponent\n"
    "\t     r or R redraws\n"
    "\t     s or S spins the colorwheel\n"
    "\t     w or W changes the color wheel\n"
    "\t     x or X clears the window\n"
    "\t     q or Q exits\n";

[[noreturn]] static void usage()
{
    std::fprintf(stderr, usage_text, map_count - 1);
    std::exit(1);
}

void show_defaults()
{
    std::printf("Width=%d  Height=%d  numcolors=%d  settle=%d  dwell=%d\n", width, height,
                numcolors, settle, dwell);
    std::printf("min_a=%lf  a_range=%lf  max_a=%lf\n", shown.min_a, shown.a_range, shown.max_a());
    std::printf("min_b=%lf  b_range=%lf  max_b=%lf\n", shown.min_b, shown.b_range, shown.max_b());
    std::printf("minvexel=%lf  minexp=%lf  maxexp=%lf\n", minvexel, minexp, maxexp);
    std::exit(0);
}

std::string digits(const int* entries, int count)
{
    std::string result;
    for (int i = 0; i < count; ++i)
        result += std::to_string(entries[i]);
    return result;
}

void select_map(int number)
{
    mapindex = number;
    const map_entry& map = Maps[number];
    if (!aflag)
        shown.min_a = map.low;
    if (!wflag)
        shown.a_range = map.high - map.low;
    if (!bflag)
        shown.min_b = map.low;
    if (!hflag)
        shown.b_range = map.high - map.low;
    if (!has_map_sequence)
        std::fill_n(map_sequence, longest_map_sequence, number);
}

// ---- Warnings about parameters outside a map's range

static void check_range(const map_entry& map, char name, double min, double max)
{
    if (max > map.high || min < map.low)
        std::fprintf(stderr,
                     "Warning! Parameter '%c' out of range.\n"
                     "You have requested a range of (%lf,%lf).\n"
                     "Valid range is (%lf,%lf).\n",
                     name, min, max, map.low, map.high);
}

// `which`: 0 for a, 1 for b, 2 for both.
static void check_params(int index, int which)
{
    if (which != 1)
        check_range(Maps[index], 'a', shown.min_a, shown.max_a());
    if (which != 0)
        check_range(Maps[index], 'b', shown.min_b, shown.max_b());
}

static void check_all_params()
{
    if (!has_map_sequence) {
        check_params(mapindex, 2);
    } else if (map_sequence_length == pattern_length) {
        for (int i = 0; i < pattern_length; ++i)
            check_params(map_sequence[i], pattern[i]);
    } else {
        std::fputs("Warning! Unable to check parameters\n", stderr);
    }
}

// ---- Values

static void read_map(const char* text)
{
    int number = whole_number(text);
    if (number < 0 || number >= map_count)
        usage();
    select_map(number);
}

// Converts each character to its index in `letters`.
static int read_pattern(const char* text, std::string_view letters, int* entries, int most)
{
    const int length = int(std::strlen(text));
    if (length < 1 || length > most)
        usage();
    for (int i = 0; i < length; ++i) {
        const size_t place = letters.find(text[i]);
        if (place == letters.npos)
            usage();
        entries[i] = int(place);
    }
    return length;
}

static void read_scale(const char* text)
{
    minvexel = std::fabs(real_number(text));
    maxexp = minvexel;
    minexp = -minvexel;
}

static void read_colors(const char* text)
{
    maxcolor = std::clamp(std::abs(whole_number(text)), 2, color_slots);
    if (startcolor >= maxcolor)
        startcolor = 0;
    if (mincolindex >= maxcolor) {
        mincolindex = 1;
        color_offset = 0;
    }
}

static void read_real(const char* text, double& value, int& flag)
{
    value = real_number(text);
    ++flag;
}

static void read_size(const char* text, int& value)
{
    value = whole_number(text);
    size_given = true;
}

static void read_name(const char* text, std::string& name, int& flag)
{
    name = text;
    ++flag;
}

// ---- The table

using V = const char*;

static const std::vector<program_option> options = {
    {'L', false, [](V) { useprod = 0; }},
    {'d', false, [](V) { ++demo; }},
    {'p', false, [](V) { --negative; }},
    {'u', false, [](V) { usage(); }},
    {'v', false, [](V) { show = 1; }},
    {'c', true, [](V v) { numwheels = whole_number(v); }},
    {'i', true, [](V v) { read_name(v, inname, restfile); }},
    {'m', true, read_map},
    {'C', true, [](V v) { mincolindex = whole_number(v); }},
    {'W', true, [](V v) { read_size(v, width); }},
    {'H', true, [](V v) { read_size(v, height); }},
    {'I', true, [](V v) { start_x = real_number(v); }},
    {'M', true, read_scale},
    {'N', true, read_colors},
    {'O', true, [](V v) { color_offset = whole_number(v); }},
    {'R', true,
     [](V v) {
         read_real(v, prob, Rflag);
         randomize_pattern();
     }},
    {'S', true, [](V v) { settle = whole_number(v); }},
    {'a', true, [](V v) { read_real(v, shown.min_a, aflag); }},
    {'b', true, [](V v) { read_real(v, shown.min_b, bflag); }},
    {'w', true, [](V v) { read_real(v, shown.a_range, wflag); }},
    {'h', true, [](V v) { read_real(v, shown.b_range, hflag); }},
    {'D', true, [](V v) { dwell = whole_number(v); }},
    {'F', true,
     [](V v) {
         constexpr std::string_view maps = std::string_view("0123456789").substr(0, map_count);
         map_sequence_length = read_pattern(v, maps, map_sequence, longest_map_sequence);
         ++has_map_sequence;
     }},
    {'f', true,
     [](V v) {
         pattern_length = read_pattern(v, "ab", pattern, longest_pattern);
         ++has_pattern;
     }},
    {'o', true, [](V v) { read_name(v, outname, savefile); }},
    {'s', true, [](V v) { read_name(v, savname, storefile); }},
    {'x', true, [](V v) { xposition = whole_number(v); }},
    {'y', true, [](V v) { yposition = whole_number(v); }},
};

void parseargs(int argc, char** argv)
{
    for (int i = 0; i < longest_pattern; ++i)
        pattern[i] = i % 2;
    parse_options(argc, argv, options, {{"Delay", [] { delay = whole_number(next_argument()); }}},
                  usage);
    if (restfile)
        restor_params();
    frames[0].shown = shown;
    frames[0].map = mapindex;
    check_all_params();
}
