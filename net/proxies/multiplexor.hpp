// Carries many client connections over the one nexus connection, each as a numbered channel.
// It writes to sockets but owns none of them.
//
// A frame on the nexus is the channel, the length of the payload (both signed, 32 bits, big-endian)
// and the payload. No frame opens or closes a channel.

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

    // False when there is a nexus already.
    bool addNexus(Socket* socket);
    void removeNexus() { nexus = nullptr; }
    bool hasNexus() const { return nexus != nullptr; }
    int nexusFD() const { return nexus->getFD(); }
    // Whether the nexus has not taken all of the last frame yet.
    bool nexusIsFull() const { return nexus && !frame.empty(); }
    // Sends what the nexus takes without waiting; the rest is for the next call.
    void sendToNexus();

    void addControl(Socket* socket);
    void removeControl();

    // Others need not wait for a client that reads slowly, unless it leaves more than this.
    static constexpr std::size_t longestRest = 16 << 20;
    // Whether this client has not taken all of its data yet.
    bool hasUnsent(Socket* client) const { return unsent.contains(client); }
    // Sends what the client takes at once, and waits while more than MOST is left.
    void sendToClient(Socket* client, std::size_t most = longestRest, int flags = 0);
    // Waits for all clients to take what has come for them.
    void finish();

    // With MORE of the same frame to come, the client need not get the data at once.
    void deliverNexusInput(int channel, const char* data, int length, bool more = false);
    void deliverClientInput(Socket* client, const char* data, int length);

private:
    // Answers to a client that has left still come: the next one with its number would get them.
    void restAgain(int channel);
    // How much of what has been sent to the nexus the other end has received, as far as is known.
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
        std::uint64_t sentBefore; // to the nexus, by all clients until this one left
    };
    std::list<released> recycleBin; // what rests longest first
    int nextAvailableChannel = 1;
    std::vector<char> frame; // what the nexus has still to take
    std::uint64_t sentToNexus = 0;
    struct backlog {
        std::string data;
        std::size_t taken = 0; // the beginning of it, which is removed when that costs little
    };
    std::map<Socket*, backlog> unsent; // what clients have still to take, where there is any
};
