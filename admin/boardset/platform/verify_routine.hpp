// A driver's verify routine looks for its ISA board. It is a program named after the driver in
// /etc/conf/verify.d, started with the parameters of a resource-manager key as arguments
// NAME=value. What it prints, a line NAME=value each, is put into the key.

#pragma once

#include <string>

// The resource manager has to be open for writing. The result is 0, ENOENT when the driver is no
// module of the link kit, ENOSYS when it has no verify routine, EPERM when that is no program, EIO when
// it ended with another status than 0, or what the resource manager says of an answer.
int run_verify_routine(const std::string& driver, int key);
