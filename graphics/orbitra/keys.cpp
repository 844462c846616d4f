// The commands for keys. Most letters have different commands in upper and lower case.

#include "keys.hpp"

#include "colors.hpp"
#include "curves.hpp"
#include "cycling.hpp"
#include "drawing.hpp"
#include "engine.hpp"
#include "files.hpp"
#include "mouse.hpp"
#include "numbers.hpp"
#include "scan.hpp"
#include "screens.hpp"
#include "stored_picture.hpp"

#include <X11/Xutil.h>

#include <algorithm>
#include <utility>

// ---- Windows

static void show_window(plot_window& window)
{
    set_shown(window, true);
    install_wheel();
}

static void show_empty(plot_window& window)
{
    show_window(window);
    Clear(window);
}

static void toggle(plot_window& window)
{
    if (window.up)
        set_shown(window, false);
    else
        show_window(window);
}

static void toggle_both(plot_window&)
{
    toggle(lyajec);
    toggle(canvas);
}

static void toggle_critical(plot_window&)
{
    toggle(crijec);
    forget_curves();
}

static void toggle_precritical(plot_window&)
{
    toggle(prejec);
    if (precrit != 3)
        precrit = prejec.up;
}

static void toggle_orbits(plot_window&)
{
    if (trajec.up)
        set_shown(trajec, false);
    else
        show_empty(trajec);
}

static void toggle_histogram(plot_window&)
{
    histogram = !histogram;
    if (histogram)
        HistoMem();
    else
        FreeHist();
    Clear(trajec);
    name_orbits();
}

static void quit(plot_window&)
{
    for (plot_window* window : {&trajec, which, &crijec})
        Clear(*window);
    Cleanup(0);
}

static void show_title_page(plot_window&)
{
    Title_Page(15);
    place_orbits(main_area.width, main_area.height);
    Raise_Maps();
}

static void choose_map(plot_window&)
{
    spread_orbits(15);
    raise(trajec);
    install_wheel();
    select_from_list(std::max(0, mapindex));
    place_orbits(main_area.width, main_area.height);
    Raise_Maps();
}

// ---- The contents of the main picture

static void switch_lyapunov()
{
    static int remembered = vexel;
    vexel = vexel ? 0 : remembered ? remembered : 1;
    if (vexel == 1 && !trajec.up) // 1: only orbits are drawn, so their window must be open
        show_empty(trajec);
}

static void toggle_lyapunov_window(plot_window&)
{
    switch_lyapunov();
    if (vexel >= 2) {
        hold_main(lyajec);
        if (lyajec.up)
            install_wheel();
        else
            show_empty(lyajec);
        replay(); // this window may lack earlier points
    } else if (vexel == 1) {
        hide(lyajec);
    }
}

static void toggle_lyapunov(plot_window&)
{
    switch_lyapunov();
    const double old_x = x, old_y = y;
    hold_main(vexel ? lyajec : canvas);
    show_empty(*which);
    reset_params();
    if (!vexel) {
        // In the old picture, x and y were the values of two parameters. Keep these values.
        params[size_t(p1)] = old_x;
        params[size_t(p2)] = old_y;
    }
    name_orbits();
    if (portrait)
        Clear(trajec);
}

static void next_map(plot_window&)
{
    select_map((mapindex + 1) % map_count);
}

// ---- Colours

static void recolor(plot_window&)
{
    static bool spread = false;
    AllFlushBuffer();
    spread = !spread;
    rehist();
    if (spread)
        recalc();
    else
        color_periods();
    replay();
}

static void color_basins(plot_window&)
{
    rebasin();
    replay();
}

static void next_wheel(plot_window&)
{
    numwheels = numwheels > 15 ? 0 : numwheels + 1;
    install_wheel();
}

static void previous_wheel(plot_window&)
{
    numwheels = numwheels < 1 ? 16 : numwheels - 1;
    install_wheel();
}

static void white_wheel(plot_window&)
{
    numwheels = numwheels == -2 ? -1 : -2;
    install_wheel();
}

template <int step> static void divide_wheel(plot_window&)
{
    _numdivs = (_numdivs - 1 + step + 12) % 12 + 1;
    install_wheel();
}

static bool cycling;
static int direction;

static void toggle_cycling(plot_window&)
{
    cycling = !cycling;
    if (cycling)
        direction = !direction;
}

static void erase_bar()
{
    int height = orbit_area.height / 2;
    fill(pixtra, 0, 0, cornerbar ? orbit_area.height - height : 0, 50, height);
}

static void move_bar(plot_window&)
{
    if (showbar == 2)
        erase_bar();
    cornerbar = !cornerbar;
    fillbar();
    expose_all(trajec);
}

static void next_bar(plot_window&)
{
    showbar = (showbar + 1) % 3;
    if (showbar == 1) {
        show_window(hisbar);
    } else if (showbar == 2) {
        if (!others_up(hisbar))
            show_empty(trajec);
        hide(hisbar);
    } else {
        erase_bar();
    }
    fillbar();
    expose_all(trajec); // draws the axes and the diagonal again where the bar is or was
}

// ---- The histogram's colours

static bool moves_sky;

static void move_level(bool sky, double to)
{
    double& level = sky ? sky_level : sea_level;
    if (adjcol)
        drawmap(curve); // removes the curve, which ends at the levels
    const double from = std::exchange(level, std::clamp(to, 0.0, 1.0));
    if (adjcol)
        drawmap(curve);
    flood(std::min(from, level), std::max(from, level));
}

static void level_to_top(plot_window&)
{
    move_level(moves_sky, 1);
}

static void level_to_bottom(plot_window&)
{
    if (!moves_sky)
        move_level(sea_level == 0, 0);
}

template <int sign> static void step_level(plot_window&)
{
    const double counts = std::max(1.0, double(maxhist) - minhist);
    const double colors = std::max(1, numcolors - start_color - 1);
    move_level(moves_sky, (moves_sky ? sky_level : sea_level) + sign / std::max(counts, colors));
}

// Changes the colour curve. Drawing the old curve a second time removes it from the window.
template <class Change> static void change_curve(Change change)
{
    if (adjcol)
        drawmap(curve);
    change();
    if (adjcol)
        drawmap(curve);
    Redraw_Hist();
}

template <int step> static void next_curve(plot_window&)
{
    change_curve([] { histex = (histex + 4 + step + 9) % 9 - 4; });
}

// ---- Other parts of the plane

// Moves the visible part by quarters of its size, then zooms.
template <int right, int up, int zoom> static void move_part(plot_window& window)
{
    area& a = window.shown ? *window.shown : main_area;
    a.min_x += right * a.x_range / 4;
    a.min_y += up * a.y_range / 4;
    const double size = zoom > 0 ? 0.5 : zoom < 0 ? 2 : 1;
    a.x_range *= size;
    a.y_range *= size;
    show_other_part(window.shown ? window : *which);
}

static void toggle_axes(plot_window& window)
{
    if (!window.shown)
        return;
    Draw_Axes(window);
    axes = window.axes;
}

static void toggle_diagonal(plot_window& window)
{
    if (window.shown)
        Draw_Diagonal(window);
}

// ---- The table

static void flip(int& flag)
{
    flag = !flag;
}

static void show_with_orbits(int& flag, plot_window& window)
{
    flip(flag);
    if (flag && !window.up)
        show_window(window);
}

namespace {

constexpr char ctrl(char letter)
{
    return char(letter - '@');
}

enum effect { setting, quiet }; // after a quiet command, run_command does not call Show_Info

struct command {
    char key;
    effect kind;
    void (*run)(plot_window& window);
};

using W = plot_window&;

constexpr command commands[] = {
    {'?', quiet, [](W) { toggle(help); }},
    {'h', quiet, [](W) { toggle(help); }},
    {'A', quiet, [](W) { draw_images(critical_arc, 1); }},
    {'a', setting, [](W) { flip(attractors); }},
    {'B', quiet, toggle_both},
    {'b', quiet, [](W) { toggle(which->up ? other_main() : *which); }},
    {'C', quiet, toggle_critical},
    {'c', quiet, [](W) { Clear(trajec); }},
    {'D', quiet, [](W) { AllFlushBuffer(); }},
    {'d', setting, [](W) { jumpwin(); }},
    {'E', quiet, recolor},
    {'e', setting, [](W) { flip(animate); }},
    {'F', quiet, [](W) { save_to_file(main_picture()); }},
    {'f', setting, [](W) { flip(find); }},
    {'G', quiet, [](W) { draw_orbits(trajec, critical_arc); }},
    {'g', quiet, [](W) { draw_orbits(crijec, critical_arc); }},
    {'H', setting, toggle_histogram},
    {'I', setting, [](W) { toggle(info); }},
    {'i', quiet, [](W) { flip(randinit); }},
    {'J', setting, show_title_page},
    {'j', quiet, [](W) { flip(clearflag); }},
    {'L', setting, toggle_lyapunov_window},
    {'l', setting, toggle_lyapunov},
    {'M', setting, [](W) { mandel = mandel < 4 ? mandel + 1 : 0; }},
    {'m', setting, next_map},
    {'N', quiet, toggle_precritical},
    {'n', quiet,
     [](W) {
         flip(negative);
         set_bands();
         AllFlushBuffer();
     }},
    {'P', setting, toggle_orbits},
    {'p', setting, toggle_orbits},
    {'Q', setting, quit},
    {'q', setting, quit},
    {'R', setting, [](W) { restart(); }},
    {'r', quiet,
     [](W) {
         AllFlushBuffer();
         replay();
     }},
    {'S', setting, choose_map},
    {'s', quiet, toggle_cycling},
    {'T', quiet, [](W) { save_to_file(pixtra); }},
    {'t', quiet, [](W) { switch_arcs(); }},
    {'U', setting, [](W) { jumpwin(); }},
    {'u', setting, [](W) { jumpwin(); }},
    {'V', quiet, [](W) { save_to_file(pixcri); }},
    {'v', quiet, [](W) { save_to_file(pixpre); }},
    {'W', quiet, next_wheel},
    {'w', quiet, previous_wheel},
    {'X', setting, [](W) { jumpwin(); }},
    {'x', quiet, [](W) { Clear(*which); }},
    {'Y', quiet, [](W) { draw_orbits(trajec, critical_curve); }},
    {'y', quiet, [](W) { draw_orbits(crijec, critical_curve); }},
    {'Z', quiet, [](W) { draw_images(critical_curve, next_image_color()); }},
    {'z', quiet,
     [](W) {
         Clear(crijec);
         Clear(prejec);
     }},

    {ctrl('A'), setting, [](W) { moves_sky = !moves_sky; }},
    {ctrl('B'), setting, next_bar},
    {ctrl('C'), setting, [](W) { show_with_orbits(orbit_in_crit, crijec); }},
    {ctrl('E'), quiet, color_basins},
    {ctrl('F'), setting, level_to_top},
    {ctrl('G'), setting, level_to_bottom},
    {ctrl('H'), setting, step_level<-1>},
    {ctrl('I'), setting,
     [](W) {
         flip(nonleg);
         fillbar();
     }},
    {ctrl('J'), setting, step_level<1>},
    {ctrl('K'), setting, next_curve<-1>},
    {ctrl('L'), setting, next_curve<1>},
    {ctrl('M'), setting, [](W) { maxcrit /= 2; }},
    {ctrl('N'), setting, [](W) { maxcrit = doubled(maxcrit); }},
    {ctrl('O'), setting, move_bar},
    {ctrl('P'), setting, [](W) { show_with_orbits(orbit_in_basin, canvas); }},
    {ctrl('Q'), setting, [](W) { run = !finished; }},
    {ctrl('R'), setting, [](W) { dump_colmap(); }},
    {ctrl('S'), setting, [](W) { run = 0; }},
    {ctrl('T'), setting, [](W) { show_with_orbits(orbit_in_precrit, prejec); }},
    {ctrl('U'), setting,
     [](W) {
         flip(updt);
         fillbar();
     }},
    {ctrl('V'), setting, [](W) { toggle(colwin); }},
    {ctrl('W'), quiet, white_wheel},
    {ctrl('X'), setting, divide_wheel<-1>},
    {ctrl('Y'), setting, divide_wheel<1>},
    {ctrl('['), setting, [](W) { change_curve([] { curve.A -= 0.05 * curve.A; }); }},
    {ctrl(']'), setting, [](W) { change_curve([] { curve.A += 0.05 * (1 - curve.A); }); }},
    {ctrl('^'), setting, [](W) { change_curve([] { curve.B += 0.1 * (1 - curve.B); }); }},
    {ctrl('_'), setting, [](W) { change_curve([] { curve.B -= 0.1 * curve.B; }); }},

    {'#', setting, [](W) { flip(numeric); }},
    {'%', setting, [](W) { Redraw_Hist(); }},
    {'^', setting, [](W) { Redraw_Hist(); }},
    {'(', setting, [](W) { delay = std::max(0, delay - 25); }},
    {')', setting, [](W) { delay += 25; }},
    {'+', setting, [](W) { cdelt *= 2; }},
    {'-', setting, [](W) { cdelt /= 2; }},
    {'/', setting, toggle_diagonal},
    {'0', setting, move_part<-2, -2, -1>},
    {'9', setting, move_part<1, 1, 1>},
    {'5', setting, move_part<-2, 0, 0>},
    {'6', setting, move_part<2, 0, 0>},
    {'7', setting, move_part<0, -2, 0>},
    {'8', setting, move_part<0, 2, 0>},
    {'2', setting,
     [](W) {
         orbits_1d = (orbits_1d + 1) % 4;
         Clear(trajec);
     }},
    {'<', setting, [](W) { dwell = std::max(1, dwell / 2); }},
    {'>', setting, [](W) { dwell = doubled(dwell); }},
    {'[', setting, [](W) { settle /= 2; }},
    {']', setting, [](W) { settle = doubled(settle); }},
    {'{', setting, [](W) { delta /= 2; }},
    {'}', setting, [](W) { delta *= 2; }},
    {'|', setting, toggle_axes},
};

} // namespace

void run_command(char key, plot_window& window)
{
    const command* found = std::find_if(std::begin(commands), std::end(commands),
                                        [&](const command& c) { return c.key == key; });
    if (found != std::end(commands))
        found->run(window);
    if (found == std::end(commands) || found->kind == setting)
        Show_Info();
    if (cycling)
        Spin(STARTCOLOR, numcolors, delay, direction);
}

void Getkey(XKeyEvent& event)
{
    char key = 0;
    XLookupString(&event, &key, 1, nullptr, nullptr);
    if (plot_window* window = find_window(event.window))
        run_command(key, *window);
}
