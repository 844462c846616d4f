#include "stored_picture.hpp"

#include "curves.hpp"
#include "drawing.hpp"
#include "engine.hpp"
#include "numbers.hpp"
#include "scan.hpp"
#include "screens.hpp"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

void replay()
{
    for (const stored_point* point = stored.get(); point < stored.get() + perind; ++point)
        BufferPoint(main_picture(), point->index, point->column, main_area.height - point->row - 1);
    FlushBuffer(main_picture());
}

void restart()
{
    AllFlushBuffer();
    start_scan();
    forget_curves();
    if (histogram)
        HistoMem();
    Show_Info();
}

void jumpwin()
{
    Clear(trajec);
    Clear(crijec);
    Clear(*which);
    run = !finished;
    replay();
}

// Returns the colour at the fraction f, 0 to 1, of a band.
static int share(const band& colors, double f)
{
    return std::clamp(truncated((colors.size - 1) * f + colors.begin), 0, color_slots - 1);
}

static void spread_exponents()
{
    for (stored_point* point = stored.get(); point < stored.get() + perind; ++point) {
        bool low = point->index < MINCOLINDEX;
        double scale = low ? maxexp : -minexp;
        int value = scale ? truncated(point->period / scale) : 0;
        band colors = low ? band{STARTCOLOR, lowrange - 1} : band{MINCOLINDEX, numfreecols - 1};
        point->index = std::min(colors.color(value), color_slots - 1);
    }
}

void recalc()
{
    if (vexel) {
        spread_exponents();
        return;
    }
    stored_point* end = stored.get() + perind;
    minperiod = INT_MAX;
    maxperiod = 0;
    for (const stored_point* point = stored.get(); point < end; ++point)
        if (point->period > 0 || (find && !point->basin)) {
            minperiod = std::min(minperiod, std::abs(point->period));
            maxperiod = std::max(maxperiod, std::abs(point->period));
        }
    const double span = double(maxperiod) - minperiod;
    if (span <= 0)
        return;
    for (stored_point* point = stored.get(); point < end; ++point) {
        double f = (std::abs(point->period) - minperiod) / span;
        if (point->period > 0)
            point->index = share(wheel_band, f);
        else if (point->period < 0 && precrit == 3 && point->basin)
            point->index = share(low_band, f);
    }
}

void rebasin()
{
    if (!find || !numattrs)
        return;
    struct span {
        int low = INT_MAX, high = 0;
    };
    std::vector<span> spans(size_t(numattrs) + 1);
    stored_point* end = stored.get() + perind;
    for (const stored_point* point = stored.get(); point < end; ++point)
        if (point->period) {
            span& periods = spans[size_t(point->basin)];
            periods.low = std::min(periods.low, std::abs(point->period));
            periods.high = std::max(periods.high, std::abs(point->period));
        }
    const int width = numfreecols / numattrs;
    for (stored_point* point = stored.get(); point < end; ++point) {
        if (!point->period)
            continue;
        if (!point->basin && mandel != 4) {
            point->index = 0;
            continue;
        }
        const span& periods = spans[size_t(point->basin)];
        if (periods.high <= periods.low)
            continue;
        double f = double(std::abs(point->period) - periods.low) / (periods.high - periods.low);
        if (!point->basin)
            point->index = share({STARTCOLOR, lowrange}, f);
        else if (precrit == 3)
            point->index = share(point->period < 1 ? low_band : wheel_band, f);
        else
            point->index = share({STARTCOLOR + (point->basin - 1) * width, width}, f);
    }
}

void color_periods()
{
    for (stored_point* point = stored.get(); point < stored.get() + perind; ++point) {
        if (vexel) {
            band colors = point->index < MINCOLINDEX ? band{STARTCOLOR, lowrange}
                                                     : band{MINCOLINDEX, numfreecols - 1};
            point->index = std::min(colors.color(point->period), color_slots - 1);
        } else if ((!find || point->basin) && point->period) {
            point->index = (point->period < 0 ? low_band : wheel_band).color(point->period);
        }
    }
}
