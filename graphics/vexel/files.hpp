// State files, which later runs go on with, and picture files. When one cannot be written, the reason
// is told and the answer is false; when a state cannot be read, the program ends.
#pragma once

bool store_to_file();
void restor_params();  // all settings; the file stays open
void restor_picture(); // and its pixels

bool save_to_file();
