#include "options.hpp"

#include "engine.hpp"
#include "settings.hpp"
#include "stored_picture.hpp"

#include <cstdio>
#include <cstdlib>

static constexpr const char* usage_text =
    "orbitra [-Vpuvciy][-W#][-H#][-a#][-b#][-w#][-h#][-S#][-n#]\n"
    "\t[-ABCDEFGIJKLM #][-N#][-X#][-Y#][-O#]\n"
    "\t[-l# #][-m#][-o filename][-r#][-s#][-x#][-z#]\n"
    "\tWhere: -V turns off period detection\n"
    "\t       -p turns on phase portrait display\n"
    "\t       -u displays this message\n"
    "\t       -v displays parameters that would be used\n"
    "\t       -c turns off display of critical curves\n"
    "\t       -i specifies use of random initial conditions\n"
    "\t       -y turns on attractor detection\n"
    "\t       -a# specifies the minimum horizontal value\n"
    "\t       -b# specifies the minimum vertical value\n"
    "\t       -w# specifies the horizontal value range\n"
    "\t       -h# specifies the vertical value range\n"
    "\t       -n# specifies the dwell\n"
    "\t       -S# specifies the settle\n"
    "\t       -H# specifies the initial window height\n"
    "\t       -W# specifies the initial window width\n"
    "\t       -ABCDEFGIJKLM# specifies the parameter values\n"
    "\t       -N# specifies the maximum color index\n"
    "\t       -XY# specifies the (x,y) value to iterate\n"
    "\t       -O# specifies the color offset\n"
    "\t       -l# # specifies the two parameters to alter\n"
    "\t       -m# specifies the desired map (0-6)\n"
    "\t       -o filename specifies the output file name\n"
    "\t       -r# specifies the maximum rgb value\n"
    "\t       -s# specifies the spin length\n"
    "\t       -x# specifies the delta used in period detection\n"
    "\t\t-z# specifies the delta used in critical curve detection\n"
    "\tDuring display :\n"
    "\t     Use the left mouse button to zoom in\n"
    "\t     Use the middle mouse button to zoom out\n"
    "\t     h or H or ? displays a help window\n"
    "\t     q or Q exits\n";

void usage()
{
    std::fputs(usage_text, stdout);
    std::exit(1);
}

void show_defaults()
{
    const area& a = main_area;
    std::printf("Width=%d  Height=%d  numcolors=%d  settle=%d  dwell=%d\n", a.width, a.height,
                numcolors, settle, dwell);
    std::printf("min_x=%lf  x_range=%lf  max_x=%lf\n", a.min_x, a.x_range, a.max_x());
    std::printf("min_y=%lf  y_range=%lf  max_y=%lf\n", a.min_y, a.y_range, a.max_y());
    std::printf("minperiod=%d  maxperiod=%d\n", minperiod, maxperiod);
    std::exit(0);
}

// ---- Values

// Reads a value for each area. All but the first are optional.
template <class Read, class Value>
static int read_areas(const char* text, Read read, Value area::* member)
{
    int count = 0;
    for (area* target : {&main_area, &orbit_area, &curve_area}) {
        target->*member = read(text);
        ++count;
        text = value_after_comma();
        if (!text)
            break;
    }
    return count;
}

// Areas without their own size get that of the main area.
static void read_size(const char* text, int area::* member)
{
    orbit_area.*member = curve_area.*member = whole_number(text);
    read_areas(text, whole_number, member);
    size_given = true;
}

static void read_plane(const char* text)
{
    p1 = whole_number(text);
    p2 = whole_number(next_argument());
    if (const char* order = value_after_comma())
        Qflag = whole_number(order);
    if (p1 < 0 || p1 >= parameter_count || p2 < 0 || p2 >= parameter_count || Qflag < 0 ||
        Qflag > 4)
        usage();
}

static void read_map(const char* text)
{
    mapindex = whole_number(text);
    if (mapindex < 0 || mapindex >= map_count)
        usage();
    value_after_comma(); // a second number is accepted, but has no effect
}

static void read_curves(const char* text)
{
    int kind = whole_number(text);
    critical = kind == 1 || kind == 2;
    if (kind >= 1 && kind <= 13)
        precrit = kind < 4 ? kind != 1 : kind - 2;
    else
        critical = kind;
}

static void read_first_color(const char* text)
{
    MINCOLINDEX = whole_number(text);
    if (MINCOLINDEX > STARTCOLOR)
        return;
    std::printf("An argument of -N %d indicates to set the minimumcolor index to %d\n"
                "Currently, the compiled value forSTARTCOLOR is %d\n"
                "The minimum color index must be greater\n",
                MINCOLINDEX, MINCOLINDEX, STARTCOLOR);
    std::exit(255);
}

static void read_output(const char* text)
{
    ++savefile;
    outname = text;
    if (const char* kind = value_after_comma())
        savefile = whole_number(kind);
}

// ---- The table

using V = const char*;

static const std::vector<program_option> options = {
    {'^', false, [](V) { negative = !negative; }},
    {'+', false, [](V) { axes = !axes; }},
    {'0', false, [](V) { demo = 1; }},
    {'1', false, [](V) { orbits_1d = 1; }},
    {'2', false, [](V) { orbits_1d = 2; }},
    {'3', false, [](V) {}},
    {'4', false, [](V) { orbits_1d = 3; }},
    {'5', false, [](V) {}},
    {'6', false, [](V) { animate = 1; }},
    {'7', false, [](V) { histogram = 1; }},
    {'8', true, [](V v) { vexel = whole_number(v); }},
    {'9', true, [](V v) { mandel = whole_number(v); }},
    {'H', true, [](V v) { read_size(v, &area::height); }},
    {'W', true, [](V v) { read_size(v, &area::width); }},
    {'N', true, read_first_color},
    {'O', true, [](V) {}}, // the colour offset is ignored
    {'P', true, read_curves},
    {'Q', true, read_plane},
    {'R', false, [](V) { ++randinit; }},
    {'S', true,
     [](V v) {
         settle = whole_number(v);
         if (V count = value_after_comma())
             maxcrit = whole_number(count);
     }},
    {'T', true, read_map},
    {'U', false, [](V) { lower = 0; }},
    {'V', false, [](V) { find = 1; }},
    {'X', true,
     [](V v) {
         start.x = real_number(v);
         ++start_x_given;
     }},
    {'Y', true,
     [](V v) {
         start.y = real_number(v);
         ++start_y_given;
     }},
    {'Z', false, [](V) { upper = 0; }},
    {'h', true, [](V v) { hflag += read_areas(v, real_number, &area::y_range); }},
    {'w', true, [](V v) { wflag += read_areas(v, real_number, &area::x_range); }},
    {'x', true, [](V v) { xflag += read_areas(v, real_number, &area::min_x); }},
    {'y', true, [](V v) { yflag += read_areas(v, real_number, &area::min_y); }},
    {'n', true, [](V v) { dwell = whole_number(v); }},
    {'o', true, read_output},
    {'p', false, [](V) { portrait = 0; }},
    {'q', false, [](V) { attractors = 1; }},
    {'r', true, [](V v) { maxradius = whole_number(v); }},
    {'s', true, [](V) {}}, // the spin length is ignored
    {'t', true, [](V v) { delta = real_number(v); }},
    {'u', false, [](V) { usage(); }},
    {'v', false, [](V) { show = 1; }},
    {'z', true, [](V v) { cdelt = real_number(v); }},
};

static const std::vector<option_word> words = {
    {"delay", [] { delay = whole_number(next_argument()); }},
    {"numeric", [] { numeric = 1; }},
    {"numwheel", [] { numwheels = whole_number(next_argument()); }},
};

void parseargs(int argc, char** argv)
{
    setparams(0);
    std::vector<program_option> all = options;
    for (int k = 0; k < parameter_count; ++k)
        all.push_back({parameter_letter(k), true, [k](V value) {
                           params[size_t(k)] = real_number(value);
                           ++given[size_t(k)];
                       }});
    parse_options(argc, argv, all, words, usage);
    if (mapindex >= 0)
        map = &Maps[mapindex];
    reset_params();
}
