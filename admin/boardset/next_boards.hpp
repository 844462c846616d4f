// Whether a driver supports another board, and which element name that board would get.

#pragma once

#include <string>

// Returns 1 if the driver of the board file at `index` has as many boards as it can handle, 0 if
// not, -1 on failure.
int AtMAX_BDLimit(int index);

// Element names for new boards. An object looks for a free "net" number only once, because that is
// slow. So use one object to list many boards, but a new one for each installation.
class element_names {
public:
    // "net2" for MDI drivers, "abc_1" for others; empty after a failure, which is reported.
    std::string next(const char* operation, int index);

    // The "net" number for an MDI board such as "e3B0": the one that an interrupted
    // installation of the board has left, or the lowest free one. -1 on failure.
    int net_number(const std::string& board);

private:
    int lowest_net = -1;
};

// The lowest number that no board of the driver has, or -1 on failure. Boards keep their numbers
// when others are removed.
int free_board_number(const std::string& driver);
