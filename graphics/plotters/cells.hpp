// The cells of the colour map. True colour displays have none that can be written: there this layer
// keeps the cells, and repaints the pictures when their colours change.
#pragma once

#include "pictures.hpp"

#include <memory>

// Entry i holds cell i, until cycling moves the cells along the colours.
inline XColor Colors[color_slots];

bool cells_are_kept();

// Fills in the colours of the cells named in COLORS: as they are now, or as the display's own
// colour map has them.
void query_cells(XColor* colors, int count);
void query_default_cells(XColor* colors, int count);

// Writes Colors into their cells, any number of times while nothing is drawn.
class cell_writer {
public:
    cell_writer();
    ~cell_writer();
    void write(int count);

private:
    struct repainting;
    std::vector<repainting> pictures;
};
