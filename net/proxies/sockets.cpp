#include "sockets.hpp"

#include "log.hpp"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <ifaddrs.h>
#include <netinet/tcp.h>
#include <new>
#include <sys/socket.h>

constexpr unsigned acceptSeconds = 300;

TCPSocket::TCPSocket(Descriptor connection, const sockaddr_in& peer)
try : remoteAddr(peer) {
    const hostent* entry = gethostbyaddr(&peer.sin_addr, sizeof peer.sin_addr, AF_INET);
    if (!entry)
        throw UnknownHostException();
    saveDNSInfo(*entry);
    remoteHost = remoteHostDNSInfo.name;
    socketFd = std::move(connection);
    queryLocalAddress();
    isConnected = true;
} catch (const std::bad_alloc&) {
    throw OutOfMemoryError();
}

TCPSocket::TCPSocket(const std::string& host, int port)
try : remoteHost(host) {
    const hostent* entry = gethostbyname(host.c_str());
    if (!entry || entry->h_addrtype != AF_INET)
        throw UnknownHostException();
    saveDNSInfo(*entry);

    remoteAddr.sin_family = AF_INET;
    remoteAddr.sin_port = htons(port);
    for (const std::string& address : remoteHostDNSInfo.addresses) {
        // A socket that failed to connect can't be used for the next address.
        socketFd.reset(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (!socketFd)
            throw SocketException();
        std::memcpy(&remoteAddr.sin_addr, address.data(), sizeof remoteAddr.sin_addr);
        isConnected = connect(getFD(), reinterpret_cast<const sockaddr*>(&remoteAddr),
                              sizeof remoteAddr) == 0;
        if (isConnected)
            break;
    }
    if (!isConnected)
        throw SocketException();
    queryLocalAddress();
} catch (const std::bad_alloc&) {
    throw OutOfMemoryError();
}

int TCPSocket::saveDNSInfo(const hostent& entry)
{
    HostInfo& info = remoteHostDNSInfo;
    info.name = entry.h_name;
    for (char** address = entry.h_addr_list; *address; ++address)
        info.addresses.emplace_back(*address, entry.h_length);
    return info.addresses.size();
}

void TCPSocket::queryLocalAddress()
{
    socklen_t size = sizeof localAddr;
    if (getsockname(getFD(), reinterpret_cast<sockaddr*>(&localAddr), &size) < 0)
        throw SocketException();
}

void TCPSocket::close()
{
    if (isConnected)
        shutdown(getFD(), SHUT_RDWR);
    isConnected = false;
    socketFd.reset();
}

void TCPSocket::setTcpNoDelay(bool on)
{
    int value = on;
    setsockopt(getFD(), IPPROTO_TCP, TCP_NODELAY, &value, sizeof value);
}

bool isOfThisHost(in_addr address)
{
    if (ntohl(address.s_addr) >> 24 == IN_LOOPBACKNET)
        return true;
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) < 0)
        return false;
    bool found = false;
    for (const ifaddrs* next = interfaces; next && !found; next = next->ifa_next)
        found =
            next->ifa_addr && next->ifa_addr->sa_family == AF_INET &&
            reinterpret_cast<const sockaddr_in*>(next->ifa_addr)->sin_addr.s_addr == address.s_addr;
    freeifaddrs(interfaces);
    return found;
}

TCPServerSocket::TCPServerSocket(int port, int qDepth, bool blocking)
    : spare(open("/dev/null", O_RDONLY | O_CLOEXEC))
{
    serverAddr.sin_family = AF_INET;
    serverAddr.sin_addr.s_addr = htonl(INADDR_ANY);
    serverAddr.sin_port = htons(port);
    auto* address = reinterpret_cast<sockaddr*>(&serverAddr);
    socklen_t size = sizeof serverAddr;

    int flags = SOCK_STREAM | SOCK_CLOEXEC | (blocking ? 0 : SOCK_NONBLOCK);
    socketFd.reset(socket(AF_INET, flags, 0));
    if (!socketFd || bind(getFD(), address, size) < 0 || getsockname(getFD(), address, &size) < 0)
        throw SocketException();
    listen(getFD(), qDepth);
}

static void Exit(int)
{
    _exit(1);
}

// Makes the kernel look for vanished peers, and limits how long sending can block.
static void setTimeLimits(int connection)
{
    const int on = 1, idleSeconds = 60, probeSeconds = 10, probes = 3;
    const timeval longestSend{10, 0};
    setsockopt(connection, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    setsockopt(connection, IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, sizeof idleSeconds);
    setsockopt(connection, IPPROTO_TCP, TCP_KEEPINTVL, &probeSeconds, sizeof probeSeconds);
    setsockopt(connection, IPPROTO_TCP, TCP_KEEPCNT, &probes, sizeof probes);
    setsockopt(connection, SOL_SOCKET, SO_SNDTIMEO, &longestSend, sizeof longestSend);
}

bool hasVanished(int connection)
{
    // The kernel sends data or a probe at least every two minutes, and a live peer acknowledges it.
    constexpr unsigned longestSilence = 150'000;
    tcp_info info{};
    socklen_t size = sizeof info;
    return getsockopt(connection, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
           std::min(info.tcpi_last_ack_recv, info.tcpi_last_data_recv) > longestSilence;
}

std::unique_ptr<Socket> TCPServerSocket::accept()
{
    alarm(acceptSeconds);
    std::signal(SIGALRM, Exit);
    logLine("Starting to accept socket connections");

    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    Descriptor connection(
        accept4(getFD(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC));
    const int error = errno;
    // The time limit is only for accept4.
    std::signal(SIGALRM, SIG_IGN);

    if (!connection) {
        if (error == EAGAIN)
            return nullptr;
        if (error == EMFILE || error == ENFILE)
            refuseNextConnection();
        throw SocketException();
    }
    logLine("Accepting socket connections");
    // Check this before the host lookup, which can be slow and would delay other clients.
    if (!admits(peer.sin_addr))
        throw RefusedPeerException();
    setTimeLimits(connection.get());
    auto accepted = std::make_unique<TCPSocket>(std::move(connection), peer);
    accepted->setTcpNoDelay(true); // otherwise the kernel would delay small messages
    return accepted;
}

// Accepts and closes a connection although no descriptor is left. If it stayed in the queue, select
// would report it forever.
void TCPServerSocket::refuseNextConnection()
{
    spare.reset();
    Descriptor refused(accept4(getFD(), nullptr, nullptr, SOCK_CLOEXEC));
    refused.reset();
    spare.reset(open("/dev/null", O_RDONLY | O_CLOEXEC));
}
