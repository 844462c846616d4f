// The test command: does any station on a board's network answer?

#pragma once

#include <string>

int dotest(const std::string& element);
