// Writing the running program out as a new executable.
#pragma once

// Writes NEW_FILE: a copy of OLD_FILE, the running program's file, but with the current data,
// including the heap and all Lisp objects. A failure ends the program.
void write_dumped_image(const char* new_file, const char* old_file);
