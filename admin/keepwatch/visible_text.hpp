// Other users choose the names of files and commands. Characters that could harm a terminal or
// forge lines are shown in a harmless form.

#pragma once

#include <string>
#include <string_view>

// Shows ASCII control characters as ^X. Shows the bytes of other control characters, and bytes that
// are not valid UTF-8, as M-x or M-^X.
std::string visible(std::string_view text);
