// The libraries that the shared objects of the link need.
#pragma once

// Adds those that are not linked anyway, and tells which were not found.
void add_needed_libraries();
