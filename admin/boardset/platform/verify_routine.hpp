// A driver's verify routine looks for its ISA board. It is a program in /etc/conf/verify.d, named
// after the driver. Its arguments are the parameters of a resource manager key as NAME=value. It
// prints lines NAME=value, which are put at the key.

#pragma once

#include <string>

// The resource manager must be open for writing. Returns 0, ENOENT if the driver is not in the link
// kit, ENOSYS if it has no verify routine, EPERM if that is not a program, EIO if it exits with a
// status other than 0, or the resource manager's error for an answer.
int run_verify_routine(const std::string& driver, int key);
