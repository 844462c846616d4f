// System calls that could block forever on an unreachable file system: a child process makes them,
// and an alarm limits the wait. Also handles the program's set-ID rights.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <sys/stat.h>

enum guarded_operation : int { operation_lstat, operation_readlink };

// Makes a system call in the child process or, with -O, without a child process. Returns its
// result, and sets errno. After a timeout, the result is 1, and errno is ETIMEDOUT.
int doinchild(guarded_operation operation, const char* path, void* answer, int answer_length);

// Like lstat(), but guarded. Returns 0 on success.
int statsafely(const char* path, struct stat& status);

// Resolves all symbolic links in a path; with -b, none. Returns nothing if the path becomes too
// long.
std::optional<std::string> Readlink(const std::string& path);

// Ends the child process; the next guarded call starts another.
void childx();

// Drops set-group-ID rights, unless the program also has root's rights through set-user-ID.
void dropgid();

// Whether the real user may read the file.
int is_readable(const char* path, int warn_user);

// Parses the hexadecimal device number at the start of text. Returns the rest, or null.
const char* x2dev(const char* text, std::uint32_t& device);

// Converts a device number from stat() to the kernel's format.
std::uint32_t kernel_device(dev_t device);
