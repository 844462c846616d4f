// Names of files and commands belong to whoever chose them. What they could do to a terminal, or to a
// reader of lines, is shown in a harmless form.

#pragma once

#include <string>
#include <string_view>

// Control characters as ^X and M-^X, as are bytes that are no letter in UTF-8; all else as it is.
std::string visible(std::string_view text);
