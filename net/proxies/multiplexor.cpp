#include "multiplexor.hpp"

#include "log.hpp"
#include "proxy_args.hpp"

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

// Ends a connection. The main loop then reads end of file, and removes the client or nexus.
static void disconnect(Socket* peer)
{
    shutdown(peer->getFD(), SHUT_RDWR);
}

int Multiplexor::getAvailableChannel()
{
    // After a client has left, answers to it may still arrive on its channel. No new client gets
    // the channel during this delay.
    constexpr std::chrono::milliseconds delay(250);
    const clock::time_point now = clock::now();
    // The delay begins when the remote daemon has received everything that the old client sent.
    const std::uint64_t arrived = arrivedAtNexus();
    for (released& one : recycleBin)
        if (one.sentBefore > arrived)
            one.since = now;
    if (recycleBin.empty() || now - recycleBin.front().since < delay)
        return nextAvailableChannel++;
    int channel = recycleBin.front().channel;
    recycleBin.pop_front();
    return channel;
}

std::uint64_t Multiplexor::arrivedAtNexus() const
{
    int unacknowledged = 0;
    if (nexus)
        ioctl(nexusFD(), SIOCOUTQ, &unacknowledged);
    return sentToNexus - frame.size() - unacknowledged;
}

void Multiplexor::delayReuse(int channel)
{
    // Data for a free channel may come in many pieces, and each piece moves the channel to the end.
    // So search from there.
    auto found = std::find_if(recycleBin.rbegin(), recycleBin.rend(),
                              [channel](const released& one) { return one.channel == channel; });
    if (found == recycleBin.rend())
        return;
    found->since = clock::now();
    recycleBin.splice(recycleBin.end(), recycleBin, std::prev(found.base()));
}

void Multiplexor::addClient(Socket* client)
{
    int channel = getAvailableChannel();
    chanMap[channel] = client;
    sockMap[client] = channel;
}

void Multiplexor::removeClient(Socket* client)
{
    auto found = sockMap.find(client);
    if (found == sockMap.end())
        return;
    unsent.erase(client);
    recycleBin.push_back({found->second, clock::now(), sentToNexus});
    chanMap.erase(found->second);
    sockMap.erase(found);
}

bool Multiplexor::addNexus(Socket* socket)
{
    if (nexus)
        return false;
    nexus = socket;
    return true;
}

void Multiplexor::sendToNexus()
{
    ssize_t sent = send(nexusFD(), frame.data(), frame.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent < 0 && errno == EAGAIN)
        return;
    if (sent < 0) {
        disconnect(nexus);
        sent = frame.size();
    }
    frame.erase(frame.begin(), frame.begin() + sent);
}

void Multiplexor::addControl(Socket* socket)
{
    chanMap[DCONTROL] = socket;
    sockMap[socket] = DCONTROL;
}

void Multiplexor::removeControl()
{
    auto found = chanMap.find(DCONTROL);
    if (found == chanMap.end())
        return;
    unsent.erase(found->second);
    sockMap.erase(found->second);
    chanMap.erase(found);
}

void Multiplexor::deliverNexusInput(int channel, const char* data, int length, bool more)
{
    auto found = chanMap.find(channel);
    if (found == chanMap.end()) {
        delayReuse(channel);
        if (args.debug_flag)
            logLine("mux: jvortad has " + std::to_string(length) + " bytes for vorta on channel" +
                    std::to_string(channel) + " but there's no vorta");
        return;
    }
    if (args.debug_flag)
        logLine("mux: delivering " + std::to_string(length) +
                " bytes from jvorta to vorta on channel " + std::to_string(channel));
    Socket* client = found->second;
    unsent[client].data.append(data, length);
    sendToClient(client, mostUnsent, more ? MSG_MORE : 0);
}

void Multiplexor::sendToClient(Socket* client, std::size_t most, int flags)
{
    const auto found = unsent.find(client);
    if (found == unsent.end())
        return;
    auto& [data, taken] = found->second;
    while (taken < data.size()) {
        const std::size_t rest = data.size() - taken;
        const bool waits = rest > most;
        const ssize_t sent = send(client->getFD(), data.data() + taken, waits ? rest - most : rest,
                                  MSG_NOSIGNAL | flags | (waits ? 0 : MSG_DONTWAIT));
        if (sent < 0 && errno == EAGAIN && !waits) {
            if (taken > rest) {
                data.erase(0, taken);
                taken = 0;
            }
            return;
        }
        if (sent < 0) { // disconnect the client rather than skip data
            disconnect(client);
            break;
        }
        taken += sent;
    }
    unsent.erase(found);
}

void Multiplexor::finish()
{
    while (!unsent.empty())
        sendToClient(unsent.begin()->first, 0);
}

void Multiplexor::deliverClientInput(Socket* client, const char* data, int length)
{
    auto found = sockMap.find(client);
    if (found == sockMap.end())
        return;
    const int channel = found->second;
    if (!nexus) {
        if (args.debug_flag)
            logLine("mux: vorta has " + std::to_string(length) + " bytes for jvortad on channel " +
                    std::to_string(channel) + " but there's no jvortad");
        return;
    }
    if (args.debug_flag)
        logLine("mux: delivering " + std::to_string(length) +
                " bytes from vorta to jvortad on channel " + std::to_string(channel));

    // One write for the whole frame: small packets for its parts would each wait for an
    // acknowledgement.
    const std::uint32_t header[] = {htonl(channel), htonl(length)};
    const auto* headerBytes = reinterpret_cast<const char*>(header);
    frame.insert(frame.end(), headerBytes, headerBytes + sizeof header);
    frame.insert(frame.end(), data, data + length);
    sentToNexus += sizeof header + length;
    sendToNexus();
}
