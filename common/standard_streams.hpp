// What is printed reaches a reader as text, and never a file that the program works on.
#pragma once

// From here on the standard streams show control characters as ^X where they lead to a terminal: names of
// files and in objects may hold anything, also what a terminal takes for a command. Files and pipes get
// what is written. A stream that was closed stays so: no file gets its number, and with it the output.
void protect_standard_streams();

// Only the last of it, for a program whose output may be anything.
void occupy_closed_streams();
