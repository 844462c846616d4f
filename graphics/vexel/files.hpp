// State files, with which later runs continue, and picture files. A function that can't write
// its file prints the reason and returns false. If a state can't be read, the program ends.
#pragma once

bool store_to_file();
void restor_params();  // opens the state file and reads the settings
void restor_picture(); // reads the pixels and closes the file

bool save_to_file();
