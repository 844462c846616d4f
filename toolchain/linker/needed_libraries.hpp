// The libraries that the shared objects of the link need.
#pragma once

// Links needed libraries that are not linked yet, and warns about those that are not found.
void add_needed_libraries();
