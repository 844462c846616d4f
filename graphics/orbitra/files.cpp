#include "files.hpp"

#include "colors.hpp"
#include "engine.hpp"
#include "picture_file.hpp"
#include "windows.hpp"

#include <cstdio>

bool save_to_file(picture& saved)
{
    FlushBuffer(saved);
    picture_file file(outname, saved);
    file.comment("settle=", settle, "  dwell=", dwell, " delta=", delta, " cdelta=", cdelt);
    const area& a = main_area;
    file.comment("min_x=", a.min_x, "  a_rng=", a.x_range, "  max_x=", a.max_x());
    file.comment("min_y=", a.min_y, "  b_rng=", a.y_range, "  max_y=", a.max_y());
    for (int k = 0; k < int(params.size()); k += 2)
        file.comment("params[", k, "]=", params[size_t(k)], " params[", k + 1,
                     "]=", params[size_t(k) + 1]);
    file.comment("Map name = ", map->name, " mapindex=", mapindex);
    file.comment("find=", find, " portrait=", portrait, " critical=", critical,
                 " attractors=", attractors);
    file.comment("vexel=", vexel, " p1=", p1, " p2=", p2, " start_x=", start.x,
                 " start_y=", start.y);
    return file.finish(numcolors);
}

void dump_colmap()
{
    write_colors("colormap" + std::to_string(numwheels) + ".map", Colors, numcolors);
}
