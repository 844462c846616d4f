// The loop that reads keys and runs commands.
#pragma once

#include "core/object.hpp"

// Returns only by a throw. Errors are reported and the loop goes on, unless the caller wants them
// itself.
Lisp_Object run_command_loop(bool catch_errors);
