// Carries many client connections over the nexus, the single connection to the remote daemon. Each
// client has a numbered channel. The multiplexor writes to sockets but owns none of them.
//
// A frame on the nexus has the channel, the length of the payload (both signed, 32 bits,
// big-endian) and the payload. No frame opens or closes a channel.

#pragma once

#include "sockets.hpp"

#include <chrono>
#include <list>
#include <map>
#include <string>
#include <vector>

constexpr int DCONTROL = 0; // the control channel, never given to a client

class Multiplexor {
public:
    int getAvailableChannel();
    void addClient(Socket* client);
    void removeClient(Socket* client);

    // Returns false if there is a nexus already.
    bool addNexus(Socket* socket);
    void removeNexus() { nexus = nullptr; }
    bool hasNexus() const { return nexus != nullptr; }
    int nexusFD() const { return nexus->getFD(); }
    // Whether some data is still unsent.
    bool nexusIsFull() const { return nexus && !frame.empty(); }
    // Sends what the nexus accepts without waiting, and keeps the rest for the next call.
    void sendToNexus();

    void addControl(Socket* socket);
    void removeControl();

    // If a slow client has more unsent data than this, all clients wait for it.
    static constexpr std::size_t mostUnsent = 16 << 20;
    bool hasUnsent(Socket* client) const { return unsent.contains(client); }
    // Sends unsent data. Waits for the client only while more than `most` bytes are left.
    void sendToClient(Socket* client, std::size_t most = mostUnsent, int flags = 0);
    // Waits until all clients have received their data.
    void finish();

    // `more`: the rest of the frame follows.
    void deliverNexusInput(int channel, const char* data, int length, bool more = false);
    void deliverClientInput(Socket* client, const char* data, int length);

private:
    // Delays the next use of a free channel, because data for its last client still arrives.
    void delayReuse(int channel);
    // How many bytes the other end of the nexus has acknowledged.
    std::uint64_t arrivedAtNexus() const;

    using ChannelToSocketMap = std::map<int, Socket*>;
    using SocketToChannelMap = std::map<Socket*, int>;

    ChannelToSocketMap chanMap;
    SocketToChannelMap sockMap;
    Socket* nexus = nullptr;
    using clock = std::chrono::steady_clock;
    struct released {
        int channel;
        clock::time_point since;
        std::uint64_t sentBefore; // bytes sent to the nexus before this client left
    };
    std::list<released> recycleBin; // oldest first
    int nextAvailableChannel = 1;
    std::vector<char> frame; // unsent data for the nexus
    std::uint64_t sentToNexus = 0;
    struct backlog {
        std::string data;
        std::size_t taken = 0; // bytes at the start that were already sent
    };
    std::map<Socket*, backlog> unsent;
};
