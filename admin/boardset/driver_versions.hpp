// The version of a driver object: a note that the stamp command puts into it, or the driver's own
// static char _ndversion[].

#pragma once

#include <string>

// Writes the note, and answers.
int stamp(const std::string& path, const std::string& version);

// Answers with the version. Without one there is no answer.
int getstamp(const std::string& path);

// Sets the version text of a file's record.
int GetDriverVersionInfo(int index, const std::string& path);
