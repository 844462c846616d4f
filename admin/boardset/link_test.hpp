// The test command: does anybody on a board's network answer?

#pragma once

#include <string>

int dotest(const std::string& element);
