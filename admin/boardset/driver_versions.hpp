// The version of a driver object: from a note that the stamp command adds, or from the driver's own
// static char _ndversion[].

#pragma once

#include <string>

// Writes the version into a note of the object.
int stamp(const std::string& path, const std::string& version);

// Replies with the object's version, if it has one.
int getstamp(const std::string& path);

// Sets version_text of the board file with this index.
int GetDriverVersionInfo(int index, const std::string& path);
