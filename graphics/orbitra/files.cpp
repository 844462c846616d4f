// Writing picture files and colour maps.

#include "files.hpp"

#include "colors.hpp"
#include "engine.hpp"
#include "picture_file.hpp"
#include "windows.hpp"

#include <cstdio>

void save_to_file(picture& saved)
{
    FlushBuffer(saved);
    picture_file file(outname, saved);
    file.comment("settle=%d  dwell=%d delta=%lf cdelta=%lf", settle, dwell, delta, cdelt);
    const area& a = main_area;
    file.comment("min_x=%lf  a_rng=%lf  max_x=%lf", a.min_x, a.x_range, a.max_x());
    file.comment("min_y=%lf  b_rng=%lf  max_y=%lf", a.min_y, a.y_range, a.max_y());
    for (size_t k = 0; k < params.size(); k += 2)
        file.comment("params[%zu]=%lf params[%zu]=%lf", k, params[k], k + 1, params[k + 1]);
    file.comment("Map name = %s mapindex=%d", map->name, mapindex);
    file.comment("find=%d portrait=%d critical=%d attractors=%d", find, portrait, critical,
                 attractors);
    file.comment("vexel=%d p1=%d p2=%d start_x=%lf start_y=%lf", vexel, p1, p2, start.x, start.y);
    if (!file.finish(numcolors))
        Cleanup(255);
}

void dump_colmap()
{
    write_colors("colormap" + std::to_string(numwheels) + ".map", Colors, numcolors);
}
