// Expands the %-constructs of mode-line formats.
#pragma once

#include "display/window.hpp"

#include <string_view>

// The result is valid until the next call.
std::string_view decode_modeline_construct(window* w, char construct, line_kind kind);

void keep_known_line_number(const buffer* b); // call before B's record of changes is reset
