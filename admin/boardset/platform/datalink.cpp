#include "datalink.hpp"

#include <arpa/inet.h>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

static constexpr unsigned char own_access_point = 2, test_command = 0xE3, poll_final = 0x10;

datalink::datalink(const std::string& interface)
    : descriptor(-1), index(static_cast<int>(if_nametoindex(interface.c_str())))
{
    if (index)
        descriptor = socket(AF_PACKET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
}

datalink::~datalink()
{
    if (descriptor >= 0)
        close(descriptor);
}

static sockaddr_ll address_on(int index)
{
    sockaddr_ll address{};
    address.sll_family = AF_PACKET;
    address.sll_protocol = htons(ETH_P_802_2);
    address.sll_ifindex = index;
    address.sll_halen = ETH_ALEN;
    std::memset(address.sll_addr, 0xff, ETH_ALEN);
    return address;
}

bool datalink::bind()
{
    const sockaddr_ll address = address_on(index);
    return !::bind(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

bool datalink::send_test()
{
    const unsigned char frame[] = {0, own_access_point, test_command | poll_final};
    const sockaddr_ll address = address_on(index);
    return sendto(descriptor, frame, sizeof frame, 0, reinterpret_cast<const sockaddr*>(&address),
                  sizeof address) == sizeof frame;
}

int datalink::wait_for_answer(int seconds)
{
    using clock = std::chrono::steady_clock;
    const auto end = clock::now() + std::chrono::seconds(seconds);
    for (;;) {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - clock::now());
        pollfd waiting = {descriptor, POLLIN, 0};
        const int ready = left.count() > 0 ? poll(&waiting, 1, static_cast<int>(left.count())) : 0;
        if (ready < 0 && errno == EINTR)
            continue;
        if (ready <= 0)
            return ready;
        unsigned char frame[3];
        const ssize_t size = recv(descriptor, frame, sizeof frame, 0);
        if (size < 0)
            return -1;
        const bool is_response = frame[1] & 1;
        if (size == sizeof frame && frame[0] == own_access_point && is_response &&
            (frame[2] & ~poll_final) == test_command)
            return 1;
    }
}
