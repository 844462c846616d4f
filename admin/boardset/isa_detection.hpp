// Talks to ISA boards through the verify routines of their drivers: finds boards, and changes the
// settings in their firmware.

#pragma once

#include "values.hpp"

// The command: "get" and a file index, or "set", an element and its new settings.
int isaautodetect(const word_list& arguments);

enum class firmware_change { install, modify };

// Brings the settings among the arguments of idinstall and idmodify into the board. True also when
// the driver has nothing to do with it.
bool set_isa_firmware(const word_list& arguments, int index, int key, firmware_change change);
