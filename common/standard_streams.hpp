// Makes printed text safe for terminals, and keeps it out of files that the program works on.
#pragma once

// After this call, the standard streams show control characters as ^X on terminals, because names
// of files and symbols can contain commands for a terminal. Files and pipes get the original text.
// A closed stream stays closed: no other file gets its number, and so the output.
void protect_standard_streams();

// Does only the last part, for a program that prints arbitrary data.
void occupy_closed_streams();
