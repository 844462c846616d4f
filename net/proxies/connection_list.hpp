// The main loop of the proxy, and its actions for each kind of descriptor. The nexus is the
// connection to the remote daemon.

#pragma once

#include "multiplexor.hpp"
#include "sockets.hpp"

#include <list>
#include <memory>
#include <optional>
#include <sys/select.h>

class ConnectionList;

constexpr int DBUFSIZE = 1024;

enum ActionResult {
    NO_ACTION = 0, // keep going
    TERM_CONN = 1, // remove and destroy this action
    TERM_ALL = 2,  // end the loop
};

class SelectAction {
public:
    explicit SelectAction(ConnectionList* list) : containingList(list) {}
    virtual ~SelectAction() = default;
    virtual int readAction() = 0;
    // Called when hasUnsent returns true and the descriptor accepts data.
    virtual int writeAction() { return NO_ACTION; }
    // Called when readAction returns anything but NO_ACTION, or when select() reports an
    // exceptional condition. The loop then uses the result of errorAction, not that of readAction.
    virtual int errorAction() = 0;
    virtual int getFD() const = 0;
    // Whether data for this connection is still unsent.
    virtual bool hasUnsent() const { return false; }
    // Whether readAction sends to the nexus.
    virtual bool feedsNexus() const { return false; }

protected:
    ConnectionList* containingList;
};

class ConnectionList {
public:
    ConnectionList() { FD_ZERO(&connectionBits); }

    static bool canWatch(int fd) { return fd < FD_SETSIZE; }

    void add(std::unique_ptr<SelectAction> action);
    std::unique_ptr<SelectAction> remove(SelectAction* action);
    void listen(const Multiplexor& mux);
    // Ends all actions except clients with unsent data. Returns whether there are such clients.
    bool keepClientsWithUnsentData();

private:
    using ActionList = std::list<std::unique_ptr<SelectAction>>;

    ActionList actionList;
    fd_set connectionBits;
    int fd_count = 0; // one more than the highest descriptor ever added
};

// Reads four bytes, the most significant first. Returns 0, or 1 if some are missing.
int readNetInt(int fd, std::int32_t& value);

// Takes the first connection of the remote daemon as the nexus and closes all others.
class NexusConnector : public SelectAction {
public:
    // If remoteHost is given, only that host may connect. If that host is this machine, as with a
    // tunnel, the connection may come from any address of this machine.
    NexusConnector(ConnectionList* list, std::unique_ptr<ServerSocket> listener, Multiplexor* mux,
                   std::optional<in_addr> remoteHost);
    int readAction() override;
    int errorAction() override { return TERM_ALL; }
    int getFD() const override { return sock->getFD(); }

private:
    std::unique_ptr<ServerSocket> sock;
    Multiplexor* mux;
};

class NexusReader : public SelectAction {
public:
    NexusReader(ConnectionList* list, std::unique_ptr<Socket> nexus, Multiplexor* mux);
    int readAction() override;
    int writeAction() override;
    int errorAction() override;
    int getFD() const override { return sock->getFD(); }
    bool hasUnsent() const override { return mux->nexusIsFull(); }

private:
    std::unique_ptr<Socket> sock;
    Multiplexor* mux;
    char buf[DBUFSIZE];
};

class ClientConnector : public SelectAction {
public:
    ClientConnector(ConnectionList* list, std::unique_ptr<ServerSocket> listener, Multiplexor* mux);
    int readAction() override;
    int errorAction() override { return TERM_CONN; }
    int getFD() const override { return sock->getFD(); }

private:
    std::unique_ptr<ServerSocket> sock;
    Multiplexor* mux;
};

class ClientReader : public SelectAction {
public:
    ClientReader(ConnectionList* list, std::unique_ptr<Socket> client, Multiplexor* mux);
    int readAction() override;
    int writeAction() override;
    int errorAction() override;
    int getFD() const override { return sock->getFD(); }
    bool hasUnsent() const override { return mux->hasUnsent(sock.get()); }
    bool feedsNexus() const override { return true; }

private:
    std::unique_ptr<Socket> sock;
    Multiplexor* mux;
    char buf[DBUFSIZE];
};
