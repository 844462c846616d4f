// State files, which later runs go on with, and picture files. When one cannot be written or read,
// the program ends.
#pragma once

void store_to_file();
void restor_params();  // all settings; the file stays open
void restor_picture(); // and its pixels

void save_to_file();
