// The privileges that changes of the kernel configuration need. The superuser holds them all,
// others those whose capability they have.

#pragma once

struct privilege {
    const char* name;
    int capability;
};

extern const privilege privileges[5];

enum class privilege_set { max, work }; // what the process may take up, what it has taken up

// Throws std::system_error when the kernel does not tell.
bool holds(const privilege& wanted, privilege_set set);
