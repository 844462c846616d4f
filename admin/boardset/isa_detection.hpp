// Runs drivers' verify routines to find ISA boards, and to change the settings in their firmware.

#pragma once

#include "values.hpp"

// The arguments are one of these commands:
//     get N                   lists the boards that the driver of bcfgfiles[N] finds
//     set ELEMENT IRQ=5 ...   changes settings of the element's board
int isaautodetect(const word_list& arguments);

enum class firmware_change { install, modify };

// Writes the settings from idinstall's or idmodify's arguments to the board, if the driver can do
// this. Returns false on errors.
bool set_isa_firmware(const word_list& arguments, int index, int key, firmware_change change);
