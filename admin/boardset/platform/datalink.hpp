// Sends LLC TEST commands on a network interface, and receives the answers. The functions set errno
// on failure.

#pragma once

#include <string>

class datalink {
public:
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
