#include "link_test.hpp"

#include "diagnostics.hpp"
#include "platform/datalink.hpp"
#include "reply.hpp"

#include <cerrno>
#include <cstring>

int dotest(const std::string& element)
{
    constexpr int seconds = 3;
    datalink link(element);
    if (!link.is_open())
        return failed("could not open /dev/%s error=%s", element.c_str(), std::strerror(errno));
    if (!link.bind()) {
        constexpr int system_error = 4;
        return failed("got error_ack dlpi errno=%d unix errno=%d", system_error, errno);
    }
    if (!link.send_test())
        return failed("DL_TEST_REQ primitive failed");
    const int answer = link.wait_for_answer(seconds);
    if (answer < 0)
        return failed("getmsg for DL_TEST_CON failed");
    StartList({{"STATUS", 10}});
    AddToList({answer ? "success" : "noanswer"});
    return 0;
}
