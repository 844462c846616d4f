// The commands that show the resource manager's keys.

#pragma once

#include <string>

int resdump(const std::string& key); // empty: all keys
int ResmgrDumpAll();
int ResmgrDumpOne(const std::string& key);
int show_element_key(const std::string& element);
int show_isa_parameters(const std::string& element);
int showCUSTOMcurrent(const std::string& element);

// Shows the firmware data of the boards on a bus. An empty key means all keys.
int ResDumpCA(const std::string& key, bool is_long, int bus);
