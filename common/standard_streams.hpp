// Makes printed text safe for terminals, and keeps it out of files that the program works on.
#pragma once

// After this call, the standard streams show control characters as ^X on terminals, because names
// of files and symbols can contain commands for a terminal. Files and pipes get the original text.
// A closed stream stays closed, so that its output can't go to a file that is opened later.
void protect_standard_streams();

// Only keeps closed streams closed.
void occupy_closed_streams();
