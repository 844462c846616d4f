// The title page with its scenes, and the list of maps.

#include "colors.hpp"
#include "cycling.hpp"
#include "engine.hpp"
#include "numbers.hpp"
#include "scan.hpp"
#include "screens.hpp"
#include "texts.hpp"
#include "windows.hpp"

#include <X11/Xutil.h>

#include <algorithm>
#include <cstring>

static char character(XEvent& event)
{
    char key = 0;
    XLookupString(&event.xkey, &key, 1, nullptr, nullptr);
    return key;
}

// Desktops with panels or title bars make the window smaller than the screen.
static XWindowAttributes page;

static void measure_page()
{
    XGetWindowAttributes(dpy, trajec.id, &page);
}

// ---- The title page

static void print_centered(const char* font_name, int y, const char* text)
{
    GC gc = XCreateGC(dpy, trajec.id, 0, nullptr);
    XCopyGC(dpy, Data_GC[1], GCForeground | GCBackground, gc);
    XFontStruct* font = XLoadQueryFont(dpy, font_name);
    if (font)
        XSetFont(dpy, gc, font->fid);
    print(trajec.id, gc, (page.width - text_width(gc, text)) / 2, y, "%s", text);
    if (font)
        XFreeFont(dpy, font);
    XFreeGC(dpy, gc);
}

static void show_title()
{
    measure_page();
    const bool wide = page.width > 800;
    const char* small_font = wide ? "9x15" : "6x10";
    const int spacing = wide ? 15 : 10, bottom = page.height - 5 * spacing - 40;
    XClearWindow(dpy, trajec.id); // the texts may be at the places for another size
    Clear(trajec);
    print_centered(wide ? "12x24" : "10x20", 80, "O R B I T R A");
    print_centered(small_font, 80 + 3 * spacing, "Iterated maps of the plane");
    print_centered(small_font, bottom + int(3.75 * spacing),
                   "Press space bar or any mouse button to begin");
    print_centered(small_font, bottom + 5 * spacing,
                   "Press 'n' for next, 'p' for previous, 'w' for new colormap, 'q' to quit");
}

static int scene = 0;

static void change_scene(int number)
{
    scene = number;
    Change_Parms(scene);
    Clear(trajec);
}

static void next_scene()
{
    // With clearflag or animate, too few orbits are left on the screen for cycling their colours.
    if (!clearflag && !animate)
        DemoSpin(STARTCOLOR, numcolors, delay, 4, true);
    if (XPending(dpy)) // a key may select another scene
        return;
    change_scene((scene + 1) % scene_count);
    numwheels = 16;
    install_wheel();
}

// Returns true if the key ends the title page.
static bool title_key(char key)
{
    switch (key) {
    case 'q':
    case 'Q':
        Cleanup(0);
    case 'n':
        change_scene((scene + 1) % scene_count);
        return false;
    case 'p':
        change_scene((scene + scene_count - 1) % scene_count);
        return false;
    case 'w':
        numwheels = numwheels > 15 ? 0 : numwheels + 1;
        install_wheel();
        return false;
    }
    return true;
}

static bool title_event()
{
    if (run) {
        comporbitra();
        increment();
        if (animate)
            Timer(2); // long enough to see the orbit
    } else {
        next_scene();
    }
    bool exposed = false;
    for (int n = queued_events(true); n > 0; --n) {
        XEvent event;
        XNextEvent(dpy, &event);
        if (asks_to_close(event))
            Cleanup(0);
        if (event.type == KeyPress ? title_key(character(event)) : event.type == ButtonPress)
            return true;
        exposed |= event.type == Expose && event.xexpose.window == trajec.id;
    }
    if (exposed)
        show_title();
    return false;
}

void Title_Page(int corner)
{
    const int W = screen_width(), H = screen_height(), size = W < 800 ? 200 : 512;
    Save_Parms(true);
    Change_Parms(scene = 0);
    hold_main(lyajec);
    spread_orbits(corner);
    xmargin = (W - size) / 2;
    ymargin = (H - size) / 2;
    pixtra.create(W, H);
    XStoreName(dpy, trajec.id, "Introducing");
    numwheels = 16;
    install_wheel();
    raise(trajec);
    while (!title_event())
        ;
    Clear(trajec);
    Save_Parms(false);
    xmargin = ymargin = 0;
    select_from_list(10);
    Clear(lyajec); // removes what the scenes have drawn
    hide(lyajec);
    pixtra.create(orbit_area.width, orbit_area.height);
}

// ---- The list of maps: a column of names, one of numbers, one of switches

static int numselect;

static int map_width()
{
    return page.width / 2;
}

static int num_width()
{
    return int(0.75 * page.width);
}

static int list_height()
{
    return std::max(page.height - 40, 1);
}

static void print_marked(int x, int y, const char* text, bool marked)
{
    static GC Reverse_GC = nullptr;
    if (!Reverse_GC) {
        Reverse_GC = XCreateGC(dpy, trajec.id, 0, nullptr);
        XSetForeground(dpy, Reverse_GC, BlackPixel(dpy, screen));
        XSetBackground(dpy, Reverse_GC, WhitePixel(dpy, screen));
    }
    print(trajec.id, marked ? Reverse_GC : Data_GC[1], x, y, "%s", text);
}

static void show_names()
{
    const int U = list_height();
    char text[64];
    for (int i = 0; i < map_count; ++i) {
        std::snprintf(text, sizeof text, " %3d. %s ", i, Maps[i].name);
        print_marked(20, int(double(U) / map_count * (i + 0.5)), text, i == numselect);
    }
    for (int i = 0; i <= map_count; ++i)
        XDrawLine(dpy, trajec.id, Data_GC[1], 0, U * i / map_count, map_width(), U * i / map_count);
}

static void show_numbers()
{
    const int U = list_height(), left = map_width(), right = num_width();
    auto center = [&](int y, const char* name, int value) {
        char text[64];
        std::snprintf(text, sizeof text, " %s = %d ", name, value);
        print_marked((left + right - text_width(Data_GC[1], text)) / 2, y, text, true);
    };
    center(U / 4, "settle", settle);
    center(3 * U / 4, "dwell", dwell);
    XDrawLine(dpy, trajec.id, Data_GC[1], left, U / 2, right, U / 2);
    XDrawLine(dpy, trajec.id, Data_GC[1], left, 0, left, U);
    XDrawLine(dpy, trajec.id, Data_GC[1], right - 1, 0, right - 1, U);
}

static void show_switches()
{
    const int U = list_height(), left = num_width();
    const struct {
        const char* text;
        bool on;
    } switches[] = {
        {vexel ? " A. Bifurcation Diagram " : " A. Phase Portrait      ", portrait != 0},
        {" B. Critical Curves ", critical != 0},
        {" C. Pre-critical Curves ", precrit != 0},
        {" D. Histographic Data ", histogram != 0},
        {" E. Basins of Attraction ", vexel == 0},
        {" F. Lyapunov Exponents ", vexel > 1},
    };
    int place = 0;
    for (const auto& [text, on] : switches) {
        XDrawLine(dpy, trajec.id, Data_GC[1], left, U * place / 6, page.width, U * place / 6);
        print_marked(left, U * (2 * place + 1) / 12, text, on);
        ++place;
    }
    XDrawLine(dpy, trajec.id, Data_GC[1], left, U, page.width, U);
}

static void Show_Maps()
{
    measure_page();
    XFillRectangle(dpy, trajec.id, Data_GC[0], 0, 0, unsigned(page.width), unsigned(page.height));
    show_names();
    show_numbers();
    show_switches();
}

static void flip(int& flag)
{
    flag = !flag;
}

static void next_mode()
{
    vexel = vexel < 2 ? vexel + 1 : 0;
}

// Returns true if the highlighted map is chosen.
static bool KeySelect(char key)
{
    switch (key) {
    case '\r':
    case ' ':
        return true;
    case '+':
        ++dwell;
        break;
    case '-':
        dwell = std::max(0, dwell - 1);
        break;
    case '7':
        numselect = (numselect + map_count - 1) % map_count;
        break;
    case '8':
        numselect = (numselect + 1) % map_count;
        break;
    case '<':
        dwell /= 2;
        break;
    case '>':
        dwell = doubled(dwell);
        break;
    case '[':
        settle /= 2;
        break;
    case ']':
        settle = doubled(settle);
        break;
    case '{':
        settle = std::max(0, settle - 1);
        break;
    case '}':
        ++settle;
        break;
    case 'A':
    case 'a':
        flip(portrait);
        break;
    case 'B':
    case 'b':
        flip(critical);
        break;
    case 'C':
    case 'c':
        flip(precrit);
        break;
    case 'D':
    case 'd':
        flip(histogram);
        break;
    case 'E':
    case 'e':
    case 'F':
    case 'f':
        next_mode();
        break;
    case 'Q':
    case 'q':
        Cleanup(0);
    }
    return false;
}

static bool ButtonSelect(const XButtonEvent& event)
{
    const int U = list_height();
    const bool left = event.button == Button1;
    if (event.button == Button3)
        return true;
    if (!left && event.button != Button2)
        return false;
    if (event.x < map_width()) {
        numselect = std::clamp(event.y * map_count / U, 0, map_count - 1);
    } else if (event.x < num_width()) {
        int& number = event.y < U / 2 ? settle : dwell;
        if (left)
            number /= 2;
        else
            number = doubled(number);
    } else if (event.y < U / (left ? 6 : 4)) {
        flip(portrait);
    } else if (event.y < U / (left ? 3 : 2)) {
        flip(critical);
    } else if (left && event.y < U / 2) {
        flip(precrit);
    } else if (event.y < 2 * U / 3) {
        flip(histogram);
    } else {
        next_mode();
    }
    return false;
}

static bool MapSelect()
{
    for (int n = queued_events(false); n > 0; --n) {
        XEvent event;
        XNextEvent(dpy, &event);
        if (asks_to_close(event))
            Cleanup(0);
        if (event.type == KeyPress ? KeySelect(character(event))
                                   : event.type == ButtonPress && ButtonSelect(event.xbutton))
            return true;
        if (event.type == KeyPress || event.type == ButtonPress || event.type == Expose)
            Show_Maps();
    }
    return false;
}

void select_from_list(int highlighted)
{
    XStoreName(dpy, trajec.id,
               "Select  Highlighted  Setup  with  Right  Mouse  Button  or  Space  Bar");
    numselect = highlighted;
    Show_Maps();
    while (!MapSelect())
        ;
    select_map(numselect);
    setupmem();
}
