#pragma once

#include <string>

int idremove(const std::string& element, const std::string& failover);
