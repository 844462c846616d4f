// Writing the running program out as a new executable.
#pragma once

// NEW_FILE is a copy of OLD_FILE, the running program's file, with the current data: the heap with all Lisp
// objects included. A failure ends the program.
void write_dumped_image(const char* new_file, const char* old_file);
