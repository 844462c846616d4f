// The cells of the colour map. True-colour displays have no writable cells, so this layer keeps the
// cells there, and repaints the pictures when their colours change.
#pragma once

#include "pictures.hpp"

#include <memory>

// Entry i describes cell i, until cycling moves the cells.
inline XColor Colors[color_slots];

bool cells_are_kept();

// Fill in the colours of the cells in colors[].pixel: the current ones, or the display's own.
void query_cells(XColor* colors, int count);
void query_default_cells(XColor* colors, int count);

// Writes Colors into their cells, repeatedly if needed. Draw nothing while it exists.
class cell_writer {
public:
    cell_writer();
    ~cell_writer();
    void write(int count);

private:
    struct repainting;
    std::vector<repainting> pictures;
};
