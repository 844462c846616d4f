// The command that takes a board out of service.

#pragma once

#include <string>

int idremove(const std::string& element, const std::string& failover);
