// Permission modes as octal numbers or as changes like "u=rwx,go=rx".
#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

// One change of a mode; the changes of a text are applied in their order.
struct mode_step {
    char operation;   // '=', '+' or '-'
    bool conditional; // "X": execute bits only for directories or where one is set already
    bool copy;        // value names the class whose bits are given to all affected ones
    mode_t affected;
    mode_t value;
};

// Nothing when TEXT is no mode.
std::optional<std::vector<mode_step>> parse_mode_spec(const std::string& text);

// OLD is a whole st_mode; the result has the permission bits only.
mode_t apply_mode_changes(mode_t old, const std::vector<mode_step>& steps);
