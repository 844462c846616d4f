// A network interface as a data link: LLC TEST commands and their answers.

#pragma once

#include <string>

class datalink {
public:
    // Every failure leaves errno as it was set.
    explicit datalink(const std::string& interface);
    ~datalink();
    datalink(const datalink&) = delete;
    datalink& operator=(const datalink&) = delete;

    bool is_open() const { return descriptor >= 0; }
    bool bind();

    // To all stations of the network.
    bool send_test();

    // 1 when a station has answered, 0 when none did in time, -1 for a failure.
    int wait_for_answer(int seconds);

private:
    int descriptor, index;
};
