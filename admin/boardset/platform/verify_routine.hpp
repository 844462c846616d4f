// A driver's verify routine looks for its ISA board. It is a program named after the driver in
// /etc/conf/verify.d, started with the parameters of a resource-manager key as arguments
// NAME=value. What it prints, a line NAME=value each, is put into the key.

#pragma once

#include <string>

// The resource manager has to be open for writing. The result is 0, EPERM, ENOENT when the driver
// is no module of the link kit, ENOSYS when it has no verify routine, or the routine's status.
int run_verify_routine(const std::string& driver, int key);
