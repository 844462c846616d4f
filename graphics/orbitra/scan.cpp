// Five orders in which to visit the points of a picture.

#include "scan.hpp"

#include "curves.hpp"
#include "engine.hpp"
#include "files.hpp"
#include "numbers.hpp"
#include "screens.hpp"
#include "stored_picture.hpp"
#include "windows.hpp"

#include <algorithm>
#include <cstdlib>

static int p_inc, q_inc; // steps between points, in pixels; large at first if Qflag is 4
static bool first_leg;   // if Qflag is 2 or 3: whether this is the first leg of an L shape
static int numrows;      // the number of the current L shape, from 1

static void place()
{
    x = main_area.min_x + raster.p * (main_area.x_range / main_area.width);
    y = main_area.min_y + raster.q * (main_area.y_range / main_area.height);
}

void start_scan()
{
    const area& a = main_area;
    run = 1;
    finished = false;
    raster = {0, 0};
    first_leg = true;
    numrows = 1;
    p_inc = Qflag == 4 ? std::max(1, a.width / 4) : 1;
    q_inc = Qflag == 4 ? std::max(1, a.height / 4) : 1;
    perind = 0;
    maxexp = minexp = 0;
    InitBuffer(main_picture()); // the points in the buffers belong to the old picture
    InitBuffer(pixpre);
    place();
    if (Qflag == 1) { // begin where the diagonal x = y enters the picture
        x = y = std::max(x, y);
        raster.p = pixel_at(x, a.min_x, a.x_range, a.width);
        raster.q = pixel_at(y, a.min_y, a.y_range, a.height);
        finished = raster.p < 0 || raster.q < 0;
        run = !finished;
    }
}

void newframe()
{
    start_scan();
    Clear(*which);
    Clear(prejec);
}

// Rows from left to right, from the bottom up.
static scan_event next_in_row()
{
    raster.p += p_inc;
    if (raster.p < main_area.width)
        return scan_event::none;
    raster.p = 0;
    raster.q += q_inc;
    if (raster.q < main_area.height)
        return scan_event::row_end;
    if (p_inc == 1 && q_inc == 1)
        return scan_event::picture_end;
    // The next pass is finer.
    raster.q = 0;
    p_inc = std::max(1, p_inc / 2);
    q_inc = std::max(1, q_inc / 2);
    return scan_event::pass_end;
}

static scan_event next_on_diagonal()
{
    const area& a = main_area;
    x += a.x_range / a.width;
    y = x;
    ++raster.p;
    raster.q = pixel_at(y, a.min_y, a.y_range, a.height);
    return raster.p < a.width && raster.q >= 0 ? scan_event::none : scan_event::picture_end;
}

// Nested L shapes: right along a row, then up a column.
static scan_event next_right_and_up()
{
    scan_event event = scan_event::none;
    ++(first_leg ? raster.p : raster.q);
    if (raster.p >= main_area.width - numrows) {
        --raster.p;
        ++raster.q;
        first_leg = false;
        event = scan_event::row_end;
    }
    if (raster.q < main_area.height)
        return event;
    raster = {0, numrows++};
    first_leg = true;
    return raster.q < main_area.height ? event : scan_event::picture_end;
}

// Nested L shapes: up a column, then right along a row.
static scan_event next_up_and_right()
{
    scan_event event = scan_event::none;
    ++(first_leg ? raster.q : raster.p);
    if (raster.q >= main_area.height - numrows) {
        --raster.q;
        ++raster.p;
        first_leg = false;
        event = scan_event::row_end;
        if (raster.q < 0)
            return scan_event::picture_end;
    }
    if (raster.p < main_area.width)
        return event;
    raster = {numrows++, 0};
    first_leg = true;
    return raster.p < main_area.width ? event : scan_event::picture_end;
}

scan_event advance()
{
    if (Qflag == 1)
        return next_on_diagonal();
    scan_event event = Qflag == 2   ? next_right_and_up()
                       : Qflag == 3 ? next_up_and_right()
                                    : next_in_row();
    place();
    return event;
}

static void start_row()
{
    if (clearflag)
        Clear(trajec);
    if (randinit && vexel) {
        const auto& plane = map->plane;
        start = {plane.min_x + plane.x_range * drand48(), plane.min_y + plane.y_range * drand48()};
    }
}

static void finish()
{
    run = 0;
    finished = true;
    Show_Info();
    if ((savefile == 1 && !save_to_file(main_picture())) ||
        (savefile == 2 && !save_to_file(pixtra)))
        Cleanup(255);
    if (Qflag == 4 && demo) {
        recalc();
        replay();
    }
}

void increment()
{
    scan_event event = advance();
    if (event == scan_event::none)
        return;
    if (event == scan_event::row_end) {
        start_row();
        return;
    }
    AllFlushBuffer();
    find_last_arc();
    if (event == scan_event::picture_end)
        finish();
    else
        perind = 0; // forget the stored points: the next pass computes them again
}
