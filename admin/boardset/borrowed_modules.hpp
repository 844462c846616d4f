// Puts modules into the link kit while a verify routine runs.

#pragma once

#include "values.hpp"

// Keeps a driver and the dlpi module in the link kit while the object exists, then removes those
// that it added. `file` is the driver's board-configuration file.
class borrowed_modules {
public:
    borrowed_modules(const std::string& driver, const std::string& file);
    ~borrowed_modules();
    borrowed_modules(const borrowed_modules&) = delete;
    borrowed_modules& operator=(const borrowed_modules&) = delete;

    explicit operator bool() const { return is_ready; }

private:
    bool ensure(const std::string& module, const std::string& file);

    word_list installed; // newest first
    bool is_ready;
};
