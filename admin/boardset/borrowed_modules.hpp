// Modules that are needed in the link kit only while a verify routine runs.

#pragma once

#include "values.hpp"

// Has a driver and the dlpi module in the link kit until the end of a block. Those that were not there
// before are taken out again. The driver's package lies beside its board-configuration file.
class borrowed_modules {
public:
    borrowed_modules(const std::string& driver, const std::string& file);
    ~borrowed_modules();
    borrowed_modules(const borrowed_modules&) = delete;
    borrowed_modules& operator=(const borrowed_modules&) = delete;

    explicit operator bool() const { return is_ready; }

private:
    bool ensure(const std::string& module, const std::string& file);

    word_list installed; // the latest first
    bool is_ready;
};
