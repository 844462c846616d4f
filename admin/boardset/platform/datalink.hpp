// Sends LLC TEST commands on a network interface, and receives their answers.

#pragma once

#include <string>

class datalink {
public:
    // All functions set errno on failure.
    explicit datalink(const std::string& interface);
    ~datalink();
    datalink(const datalink&) = delete;
    datalink& operator=(const datalink&) = delete;

    bool is_open() const { return descriptor >= 0; }
    bool bind();

    // Sends to all stations of the network.
    bool send_test();

    // Returns 1 if a station answers, 0 after the time limit, -1 on failure.
    int wait_for_answer(int seconds);

private:
    int descriptor, index;
};
