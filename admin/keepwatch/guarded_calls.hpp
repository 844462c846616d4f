// System calls that a file system out of reach could block for ever. A child process makes them,
// and an alarm limits the wait for its answer. Also the identity that the program runs under.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <sys/stat.h>

enum guarded_operation : int { operation_lstat, operation_readlink };

// The operation's result and error number; 1 with ETIMEDOUT when it took too long, -1 with ECHILD
// when the child failed.
int doinchild(guarded_operation operation, const char* path, void* answer, int answer_length);

// A status call that does not follow a final link; 0 when it succeeded.
int statsafely(const char* path, struct stat& status);

// The path without any symbolic link in it; nothing when it grows too long.
std::optional<std::string> Readlink(const std::string& path);

// Ends the child process; the next guarded call starts another.
void childx();

// Gives up the rights of a group that is not the user's own.
void dropgid();

// Whether the real user may read the file.
int is_readable(const char* path, int warn_user);

// Takes the hexadecimal device number that begins the text; returns what follows it, or null.
const char* x2dev(const char* text, std::uint32_t& device);

// The device number of a status call, in the kernel's form.
std::uint32_t kernel_device(dev_t device);
