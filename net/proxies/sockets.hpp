// TCP sockets, connected and listening. They throw on failure, and close themselves.

#pragma once

#include "descriptor.hpp"

#include <functional>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <string>
#include <vector>

struct Throwable {};
struct Error : Throwable {};
struct VirtualMachineError : Error {};
struct OutOfMemoryError : VirtualMachineError {};
struct Exception : Throwable {};
struct IOException : Exception {};
struct SocketException : IOException {};
struct UnknownHostException : IOException {};
struct RefusedPeerException : IOException {};

class Socket {
public:
    virtual ~Socket() = default;
    virtual void close() = 0;
    virtual void setTcpNoDelay(bool on) = 0;

    void setFD(int fd) { socketFd.reset(fd); }
    int getFD() const { return socketFd.get(); }

protected:
    Descriptor socketFd;
};

// The resolver's data for a host, copied because the next lookup overwrites the original.
struct HostInfo {
    std::string name;
    std::vector<std::string> addresses; // the bytes of each address
};

class TCPSocket : public Socket {
public:
    // An accepted connection. Throws UnknownHostException if the peer has no host entry.
    TCPSocket(Descriptor connection, const sockaddr_in& peer);
    TCPSocket(const std::string& host, int port);
    ~TCPSocket() override { TCPSocket::close(); }

    void close() override;
    void setTcpNoDelay(bool on) override;

    int getPort() const { return ntohs(remoteAddr.sin_port); }
    int getLocalPort() const { return ntohs(localAddr.sin_port); }
    const sockaddr_in& getInetAddress() const { return remoteAddr; }

private:
    int saveDNSInfo(const hostent& entry);
    void queryLocalAddress();

    std::string remoteHost;
    sockaddr_in remoteAddr{};
    sockaddr_in localAddr{};
    HostInfo remoteHostDNSInfo;
    bool isConnected = false;
};

// Whether the other end of an accepted connection vanished without closing it. While data is
// unsent, the kernel itself notices this only after a quarter of an hour.
bool hasVanished(int connection);

bool isOfThisHost(in_addr address);

class ServerSocket {
public:
    using Rule = std::function<bool(in_addr peer)>;

    virtual ~ServerSocket() = default;
    // Returns the next connection, or null if a non-blocking socket has none. Closes a connection
    // that the rule rejects, and throws RefusedPeerException.
    virtual std::unique_ptr<Socket> accept() = 0;
    virtual void close() = 0;

    void admitOnly(Rule rule) { admits = std::move(rule); }
    void setFD(int fd) { socketFd.reset(fd); }
    int getFD() const { return socketFd.get(); }

protected:
    Descriptor socketFd;
    Rule admits = [](in_addr) { return true; };
};

class TCPServerSocket : public ServerSocket {
public:
    static constexpr int defaultDepth = 50;

    // Port 0 lets the system choose a free one.
    TCPServerSocket() : TCPServerSocket(0) {}
    explicit TCPServerSocket(bool blocking) : TCPServerSocket(0, blocking) {}
    explicit TCPServerSocket(int port) : TCPServerSocket(port, true) {}
    TCPServerSocket(int port, bool blocking) : TCPServerSocket(port, defaultDepth, blocking) {}
    TCPServerSocket(int port, int qDepth) : TCPServerSocket(port, qDepth, true) {}
    TCPServerSocket(int port, int qDepth, bool blocking);

    // Ends the process with status 1 if nobody connects for 300 seconds.
    std::unique_ptr<Socket> accept() override;
    void close() override { socketFd.reset(); }

    int getLocalPort() const { return ntohs(serverAddr.sin_port); }
    const sockaddr_in& getInetAddress() const { return serverAddr; }

private:
    void refuseNextConnection();

    sockaddr_in serverAddr{};
    Descriptor spare; // closed for a moment to refuse a connection when no descriptor is left
};
