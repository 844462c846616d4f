// The privileges for changing the kernel configuration. Root has all of them; others need the
// matching capabilities.

#pragma once

struct privilege {
    const char* name;
    int capability;
};

extern const privilege privileges[5];

enum class privilege_set { max, work }; // permitted and effective capabilities

// Throws std::system_error if the kernel does not answer.
bool holds(const privilege& wanted, privilege_set set);
