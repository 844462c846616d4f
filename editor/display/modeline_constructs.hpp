// The texts that %-constructs of mode-line formats stand for.
#pragma once

#include "display/window.hpp"

#include <string_view>

// The text is good until the next call.
std::string_view decode_modeline_construct(window* w, char construct, line_kind kind);

void keep_known_line_number(const buffer* b); // before the record of B's changes is reset
