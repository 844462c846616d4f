// A driver's verify routine looks for its ISA board. It is a program in /etc/conf/verify.d, named
// after the driver. It gets the parameters of a resource manager key as arguments NAME=value. It
// prints lines NAME=value, which are stored at that key.

#pragma once

#include <string>

// The resource manager must be open for writing. Returns 0, ENOENT if the driver is not in the link
// kit, ENOSYS if it has no verify routine, EPERM if the routine is not a program, EIO if it fails,
// or an error of the resource manager.
int run_verify_routine(const std::string& driver, int key);
