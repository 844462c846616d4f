#include "connection_list.hpp"

#include "log.hpp"

#include <algorithm>
#include <netinet/tcp.h>
#include <sys/socket.h>

// If there is no client and none can connect any more, the loop ends after this time without input.
constexpr timeval idleLimit{300, 0};
// If there is a client, or one can still connect, the loop checks after this time without input
// whether the other end of the nexus still exists.
constexpr timeval lookInterval{15, 0};

void ConnectionList::add(std::unique_ptr<SelectAction> action)
{
    const int fd = action->getFD();
    actionList.push_back(std::move(action));
    FD_SET(fd, &connectionBits);
    fd_count = std::max(fd_count, fd + 1);
}

std::unique_ptr<SelectAction> ConnectionList::remove(SelectAction* action)
{
    auto found = std::find_if(actionList.begin(), actionList.end(),
                              [action](const auto& owned) { return owned.get() == action; });
    std::unique_ptr<SelectAction> removed = std::move(*found);
    actionList.erase(found);
    FD_CLR(removed->getFD(), &connectionBits);
    return removed;
}

void ConnectionList::listen(const Multiplexor& mux)
{
    bool done = false;
    while (!done && !hasVanished(mux.nexusFD())) {
        fd_set readable = connectionBits;
        fd_set exceptional = connectionBits;
        fd_set writable;
        FD_ZERO(&writable);
        // While the nexus is full, read nothing from clients. Don't wait here until it has
        // room: its other end may be waiting until this end reads.
        const bool nexusIsFull = mux.nexusIsFull();
        for (const auto& action : actionList) {
            if (nexusIsFull && action->feedsNexus())
                FD_CLR(action->getFD(), &readable);
            if (action->hasUnsent())
                FD_SET(action->getFD(), &writable);
        }
        const bool isIdle = actionList.size() <= 2;
        timeval limit = isIdle ? idleLimit : lookInterval;
        int ready = select(fd_count, &readable, &writable, &exceptional, &limit);
        if (ready == 0 && !isIdle)
            continue;
        if (ready <= 0)
            return;

        for (auto next = actionList.begin(); next != actionList.end() && ready > 0;) {
            SelectAction* action = (next++)->get();
            const int fd = action->getFD();
            if (FD_ISSET(fd, &writable))
                action->writeAction();
            if (!FD_ISSET(fd, &readable) && !FD_ISSET(fd, &exceptional))
                continue;
            --ready;
            int result = FD_ISSET(fd, &readable) ? action->readAction() : NO_ACTION;
            if (result != NO_ACTION || FD_ISSET(fd, &exceptional))
                result = action->errorAction();
            if (result == TERM_CONN)
                remove(action);
            else if (result == TERM_ALL)
                done = true;
        }
    }
}

bool ConnectionList::keepClientsWithUnsentData()
{
    std::erase_if(actionList, [](const auto& action) { return !action->hasUnsent(); });
    return !actionList.empty();
}

// Waits until all data has arrived. Returns false if the connection ends or fails first.
static bool readWhole(int fd, void* data, std::size_t length)
{
    return recv(fd, data, length, MSG_WAITALL) == static_cast<ssize_t>(length);
}

int readNetInt(int fd, std::int32_t& value)
{
    std::uint32_t bytes;
    if (!readWhole(fd, &bytes, sizeof bytes))
        return 1;
    value = static_cast<std::int32_t>(ntohl(bytes));
    return 0;
}

// Makes the kernel acknowledge received data at once, instead of after 40 ms. The other end may
// wait for this before it sends the rest.
static void acknowledge(int fd)
{
    const int on = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
}

static void logRefusal(const char* who, const char* why)
{
    logLine(std::string("proxy_vortad: refused a connection for ") + who + ": " + why);
}

NexusConnector::NexusConnector(ConnectionList* list, std::unique_ptr<ServerSocket> listener,
                               Multiplexor* multiplexor, std::optional<in_addr> host)
    : SelectAction(list), sock(std::move(listener)), mux(multiplexor)
{
    sock->admitOnly([host, this](in_addr peer) {
        return !mux->hasNexus() && (!host || peer.s_addr == host->s_addr ||
                                    (isOfThisHost(*host) && isOfThisHost(peer)));
    });
}

int NexusConnector::readAction()
{
    logLine("Trying to accept!");
    try {
        std::unique_ptr<Socket> connection = sock->accept();
        if (!connection)
            return TERM_ALL;
        if (mux->addNexus(connection.get()))
            containingList->add(
                std::make_unique<NexusReader>(containingList, std::move(connection), mux));
    } catch (const SocketException&) {
        // Without a nexus, the proxy has nothing to do.
        if (!mux->hasNexus())
            return TERM_ALL;
        logRefusal("jvortad", "accept failed");
    } catch (const RefusedPeerException&) {
        logRefusal("jvortad", mux->hasNexus() ? "already connected" : "not from the remote client");
    } catch (const Throwable&) {
        logRefusal("jvortad", "unknown host");
    }
    return NO_ACTION;
}

NexusReader::NexusReader(ConnectionList* list, std::unique_ptr<Socket> nexus,
                         Multiplexor* multiplexor)
    : SelectAction(list), sock(std::move(nexus)), mux(multiplexor)
{
}

// Reads one whole frame.
int NexusReader::readAction()
{
    acknowledge(getFD());
    std::int32_t channel, remaining;
    if (readNetInt(getFD(), channel) != 0 || readNetInt(getFD(), remaining) != 0)
        return TERM_ALL;
    while (remaining > 0) {
        const int length = std::min(remaining, DBUFSIZE);
        if (!readWhole(getFD(), buf, length))
            return TERM_ALL;
        remaining -= length;
        mux->deliverNexusInput(channel, buf, length, remaining > 0);
    }
    return NO_ACTION;
}

int NexusReader::writeAction()
{
    mux->sendToNexus();
    return NO_ACTION;
}

int NexusReader::errorAction()
{
    mux->removeNexus();
    return TERM_ALL;
}

ClientConnector::ClientConnector(ConnectionList* list, std::unique_ptr<ServerSocket> listener,
                                 Multiplexor* multiplexor)
    : SelectAction(list), sock(std::move(listener)), mux(multiplexor)
{
    sock->admitOnly(isOfThisHost);
}

int ClientConnector::readAction()
{
    try {
        std::unique_ptr<Socket> connection = sock->accept();
        if (!connection)
            return TERM_CONN;
        if (!ConnectionList::canWatch(connection->getFD())) {
            logRefusal("vorta", "too many connections");
        } else {
            mux->addClient(connection.get());
            containingList->add(
                std::make_unique<ClientReader>(containingList, std::move(connection), mux));
        }
    } catch (const SocketException&) {
        logRefusal("vorta", "accept failed");
    } catch (const RefusedPeerException&) {
        logRefusal("vorta", "not from this host");
    } catch (const Throwable&) {
        logRefusal("vorta", "unknown host");
    }
    return NO_ACTION;
}

ClientReader::ClientReader(ConnectionList* list, std::unique_ptr<Socket> client,
                           Multiplexor* multiplexor)
    : SelectAction(list), sock(std::move(client)), mux(multiplexor)
{
}

int ClientReader::readAction()
{
    acknowledge(getFD());
    ssize_t length = read(getFD(), buf, sizeof buf);
    if (length <= 0)
        return TERM_CONN;
    mux->deliverClientInput(sock.get(), buf, length);
    return NO_ACTION;
}

int ClientReader::writeAction()
{
    mux->sendToClient(sock.get());
    return NO_ACTION;
}

int ClientReader::errorAction()
{
    mux->removeClient(sock.get());
    return TERM_CONN;
}
