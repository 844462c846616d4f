// Writing the running program out as a new executable.
#pragma once

// The new file is OLD_FILE, the file this program runs from, with its data as they are now: the heap with
// everything Lisp included. Failures end the program.
void write_dumped_image(const char* new_file, const char* old_file);
