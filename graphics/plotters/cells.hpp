// The cells of the colour map. True-colour displays have no writable cells: for them, this file
// simulates the cells, and repaints the pictures when their colours change.
#pragma once

#include "pictures.hpp"

#include <memory>

// Colors[i] is the colour of the cell with the number Colors[i].pixel. At first, that is cell i.
// Cycling moves the colours to other cells.
inline XColor Colors[color_slots];

bool cells_are_simulated();

// Fills in the colours of the cells whose numbers are in colors[].pixel.
void query_cells(XColor* colors, int count);

// Like query_cells(), but fills in the default colours.
void query_default_cells(XColor* colors, int count);

// Changes the colours of cells. Don't draw in the pictures while a cell_writer exists: its
// constructor copies them, and write() repaints them from these copies.
class cell_writer {
public:
    cell_writer();
    ~cell_writer();
    void write(int count); // the first `count` entries of Colors, to their cells

private:
    struct repainting;
    std::vector<repainting> pictures;
};
