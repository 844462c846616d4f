// Whether a driver takes another board, and the element name that this one would get.

#pragma once

#include <string>

// 1 when the driver of a file has all the boards that it can handle, 0 when not, -1 for a failure.
int AtMAX_BDLimit(int index);

// The names that boards get. For a listing it looks only once for a free interface, which takes a while.
class element_names {
public:
    // "net2" for MDI drivers, "e3B_1" for others; empty for a failure, reported with the operation.
    std::string next(const char* operation, int index);

    // The "net" number for an MDI board, "e3B0" or the like: the one that an installation of it had when
    // it was cut off, else the lowest that the link kit has free. -1 for a failure.
    int net_number(const std::string& board);

private:
    int lowest_net = -1;
};

// The lowest number that no board of the driver has: a board keeps its own when another one goes.
// -1 for a failure.
int free_board_number(const std::string& driver);
