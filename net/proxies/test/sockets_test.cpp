#include "sockets.hpp"

#include <gtest/gtest.h>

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
    EXPECT_TRUE(incoming.isFromThisHost());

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
