// Permission modes as octal numbers or as changes like "u=rwx,go=rx".
#pragma once

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

// One change of a mode. Changes apply in their order.
struct mode_step {
    char operation;   // '=', '+' or '-'
    bool conditional; // "X": execute bits only for directories or where one is set already
    mode_t affected;
    mode_t value;
    char copied_class = '\0'; // 'u' for "g=u"
};

// Returns nothing if text is not a mode.
std::optional<std::vector<mode_step>> parse_mode_spec(const std::string& text);

// `old` is a whole st_mode, with the file's type; the result has only the permission bits.
mode_t apply_mode_changes(mode_t old, const std::vector<mode_step>& steps);
