#include "keys.hpp"

#include "colors.hpp"
#include "compute.hpp"
#include "cycling.hpp"
#include "files.hpp"
#include "frames.hpp"
#include "numbers.hpp"
#include "screens.hpp"

#include <X11/Xutil.h>

#include <algorithm>
#include <cstring>

void quit()
{
    XCloseDisplay(dpy);
    std::exit(0);
}

static void flush()
{
    FlushBuffer(pixmap);
}

static void flush_and_replay()
{
    flush();
    replay();
}

// Switches between two scales of the colours: one that fits the picture's exponents, and the usual
// one from -minvexel to minvexel.
static void change_scale()
{
    static bool dorecalc = false;
    dorecalc = !dorecalc;
    if (dorecalc) {
        recalc();
    } else {
        maxexp = minvexel;
        minexp = -minvexel;
    }
    flush_and_replay();
}

template <int step> static void turn_wheel()
{
    numwheels += step;
    if (numwheels < 0 || numwheels > last_wheel)
        numwheels = step > 0 ? 0 : last_wheel;
    install_wheel();
}

template <int step> static void change_stripes()
{
    if (stripe_interval + step < 0)
        return;
    stripe_interval += step;
    install_wheel();
}

static bool spinning, direction;

static void spin()
{
    spinning = true;
    direction = !direction;
}

static void cycle_until_event()
{
    while (!XPending(dpy))
        Cycle_frames();
    replay();
}

static void narrow_scale(double step)
{
    if (minvexel > step)
        minvexel -= step;
}

namespace {

constexpr struct {
    const char* keys;
    void (*run)();
} commands[] = {
    {"\r", [] { write_cmap(numcolors, "vexel", "Vexel"); }},
    {"\x17",
     [] {
         numwheels = 0;
         install_wheel();
     }}, // control-W
    {"(", [] { delay = std::max(0, delay - 25); }},
    {")", [] { delay += 25; }},
    {"<", [] { dwell = std::max(1, dwell / 2); }},
    {">", [] { dwell = doubled(dwell); }},
    {"[", [] { settle /= 2; }},
    {"]", [] { settle = doubled(settle); }},
    {"d", go_down},
    {"D", flush},
    {"eE", change_scale},
    {"f",
     [] {
         flush();
         store_to_file();
     }},
    {"F",
     [] {
         flush();
         save_to_file();
     }},
    {"i", change_stripes<-1>},
    {"I", change_stripes<1>},
    {"J", [] { minvexel += 0.05; }},
    {"K", [] { narrow_scale(0.05); }},
    {"N", [] { minvexel += 0.005; }},
    {"M", [] { narrow_scale(0.005); }},
    {"m", next_map},
    {"pP",
     [] {
         negative = !negative;
         flush_and_replay();
     }},
    {"qQ", quit},
    {"r", flush_and_replay},
    {"R",
     [] {
         flush();
         restart();
     }},
    {"s", spin},
    {"S", [] { spinning = false; }},
    {"u", go_back},
    {"U", go_init},
    {"vV", toggle_info},
    {"W", turn_wheel<1>},
    {"w", turn_wheel<-1>},
    {"x", Clear},
    {"X", Destroy_frame},
    {"z",
     [] {
         Cycle_frames();
         replay();
     }},
    {"Z", cycle_until_event},
    {"?hH", toggle_help},
};

} // namespace

void Getkey(XKeyEvent& event)
{
    char key = 0;
    XLookupString(&event, &key, 1, nullptr, nullptr);
    for (const auto& command : commands)
        if (key && std::strchr(command.keys, key))
            command.run();
    if (spinning)
        Spin(startcolor, numcolors, delay, direction);
    print_info();
}
