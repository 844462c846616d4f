#include "multiplexor.hpp"

#include <future>
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

TEST(Sockets, AnOutgoingConnectionReachesTheListener)
{
    TCPServerSocket listener(0, false);
    EXPECT_EQ(listener.accept(), nullptr);

    TCPSocket outgoing("localhost", listener.getLocalPort());
    std::unique_ptr<Socket> accepted;
    while (!accepted)
        accepted = listener.accept();
    auto& incoming = dynamic_cast<TCPSocket&>(*accepted);
    EXPECT_EQ(outgoing.getPort(), listener.getLocalPort());
    EXPECT_EQ(incoming.getPort(), outgoing.getLocalPort());
    EXPECT_EQ(incoming.getLocalPort(), outgoing.getPort());
    int sendsAtOnce = 0;
    socklen_t size = sizeof sendsAtOnce;
    getsockopt(incoming.getFD(), IPPROTO_TCP, TCP_NODELAY, &sendsAtOnce, &size);
    EXPECT_TRUE(sendsAtOnce);

    outgoing.close();
    outgoing.close();
    char byte;
    EXPECT_EQ(read(incoming.getFD(), &byte, 1), 0);
}

TEST(Sockets, FailuresAreThrown)
{
    TCPServerSocket taken;
    EXPECT_THROW(TCPServerSocket(taken.getLocalPort()), SocketException);
    EXPECT_THROW(TCPSocket("no.such.invalid", 1), UnknownHostException);
    const int port = taken.getLocalPort();
    taken.close();
    EXPECT_THROW(TCPSocket("localhost", port), SocketException);
}

TEST(Sockets, ClientsThatStopReadingAreDisconnected)
{
    TCPServerSocket listener;
    TCPSocket stopped("localhost", listener.getLocalPort());
    std::unique_ptr<Socket> accepted = listener.accept();
    timeval patience{};
    socklen_t size = sizeof patience;
    getsockopt(accepted->getFD(), SOL_SOCKET, SO_SNDTIMEO, &patience, &size);
    EXPECT_GT(patience.tv_sec, 0);
    patience = {0, 1000};
    setsockopt(accepted->getFD(), SOL_SOCKET, SO_SNDTIMEO, &patience, size);

    Multiplexor mux;
    mux.addClient(accepted.get());
    const std::vector<char> data(1 << 20);
    char byte;
    for (int i = 0; i < 100 && recv(accepted->getFD(), &byte, 1, MSG_DONTWAIT) != 0; ++i)
        mux.deliverNexusInput(1, data.data(), data.size());
    EXPECT_EQ(recv(accepted->getFD(), &byte, 1, MSG_DONTWAIT), 0);
}

TEST(Sockets, SlowClientsBlockOnlyWhileTooMuchIsUnsent)
{
    TCPServerSocket listener;
    TCPSocket slow("localhost", listener.getLocalPort());
    const int size = 1 << 20; // without this, the kernel's buffer grows while the client reads
    setsockopt(slow.getFD(), SOL_SOCKET, SO_RCVBUF, &size, sizeof size);
    std::unique_ptr<Socket> accepted = listener.accept();
    Multiplexor mux;
    mux.addClient(accepted.get());
    const std::vector<char> kept(Multiplexor::mostUnsent),
        more(12 << 20); // more than the kernel's buffers can hold
    mux.deliverNexusInput(1, kept.data(), kept.size());
    auto reader = std::async(std::launch::async, [&] {
        std::vector<char> taken(more.size());
        return recv(slow.getFD(), taken.data(), taken.size(), MSG_WAITALL);
    });
    mux.deliverNexusInput(1, more.data(), more.size());
    EXPECT_TRUE(mux.hasUnsent(accepted.get()));
}
