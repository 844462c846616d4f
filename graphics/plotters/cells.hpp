// The cells of the colour map. True-colour displays have no writable cells: for them, this file
// simulates the cells, and repaints the pictures when their colours change.
#pragma once

#include "pictures.hpp"

#include <memory>

// Colours, with the numbers of their cells in `pixel`. Entry i has cell i until the colours cycle.
inline XColor Colors[color_slots];

bool cells_are_kept();

// Fills in the colours of the cells whose numbers are in colors[].pixel.
void query_cells(XColor* colors, int count);

// Like query_cells(), but fills in the default colours.
void query_default_cells(XColor* colors, int count);

// Repaints the pictures from copies made at its creation, so nothing may be drawn while it exists.
class cell_writer {
public:
    cell_writer();
    ~cell_writer();
    void write(int count); // the first `count` entries of Colors, to their cells

private:
    struct repainting;
    std::vector<repainting> pictures;
};
