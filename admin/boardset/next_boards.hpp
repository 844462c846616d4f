// Whether a driver takes another board, and the element name that this one would get.

#pragma once

#include <string>

// 1 when the driver of a file has all the boards that it can handle, 0 when not, -1 for a failure.
int AtMAX_BDLimit(int index);

// The names that boards of a listing would get: all MDI drivers are offered the same interface, which
// takes a while to find.
class element_names {
public:
    // "net2" for MDI drivers, "e3B_1" for others; empty for a failure, reported with the operation.
    std::string next(const char* operation, int index);

private:
    int net = -1;
};

// The lowest number that no board of the driver has: a board keeps its own when another one goes.
// -1 for a failure.
int free_board_number(const std::string& driver);

// The lowest "net" number that the link kit has free; -1 for a failure.
int getlowestnetX();
