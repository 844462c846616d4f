// proxy_vortad connects any number of local clients to the daemon of one remote user interface. It
// prints its two ports (for the daemon, for the clients), then relays until the daemon disconnects.

#include "connection_list.hpp"
#include "log.hpp"
#include "proxy_args.hpp"

#include <arpa/inet.h>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <sstream>

static void debugLine(const std::string& line)
{
    if (args.debug_flag)
        logLine("DEBUG: " + line);
}

static bool openLogOf(const std::string& remoteAddress)
{
    // The address becomes part of a file name, so it must have no slash.
    return remoteAddress.find('/') == std::string::npos &&
           openLog("/var/jvortad/proxy_vortad_log" + remoteAddress, 0644);
}

// Parses an address for comparison with the peer of a connection.
static std::optional<in_addr> numericAddress(std::string text)
{
    if (text.starts_with("::ffff:"))
        text.erase(0, 7);
    in_addr address;
    if (inet_pton(AF_INET, text.c_str(), &address) != 1)
        return std::nullopt;
    return address;
}

static std::unique_ptr<TCPServerSocket> makeListener(const char* peer, int failureStatus)
{
    try {
        return std::make_unique<TCPServerSocket>();
    } catch (...) {
        logLine(std::string("proxy_vortad: unable to create server socket for ") + peer);
        std::exit(failureStatus);
    }
}

int main(int argc, char** argv)
{
    std::signal(SIGPIPE, SIG_IGN);
    args.parseArgs(argc, argv);
    if (args.debug_flag) {
        std::ostringstream dump;
        dump << "DEBUG: args are: " << args;
        logText(dump.str());
    }
    const char* remoteAddress = std::getenv("REMOTE_ADDR");
    if (!remoteAddress) {
        logLine("proxy_vortad: no remote address");
        return 1;
    }
    cleanupFileDescriptors();
    if (!openLogOf(remoteAddress)) {
        logLine("proxy_vortad: no log file");
        return 1;
    }
    logLine("------------ proxy_vortad startup --------------");
    debugLine(std::string("client is ") + remoteAddress);

    auto nexusListener = makeListener("jvortad", 2);
    debugLine("1st socket creation, fd is " + std::to_string(nexusListener->getFD()));
    auto clientListener = makeListener("vorta", 3);
    debugLine("2nd socket creation, fd is " + std::to_string(clientListener->getFD()));
    std::cout << nexusListener->getLocalPort() << ' ' << clientListener->getLocalPort()
              << std::endl;

    if (args.bg_flag) {
        if (fork() > 0) {
            logLine("DEBUG: exiting in parent");
            return 0;
        }
        setsid();
    }
    debugLine("in what would have been child");
    releaseStandardStreams();

    debugLine("about to make a ConnectionList");
    auto list = std::make_unique<ConnectionList>();
    debugLine("made ConnectionList, about to make Multiplexor");
    Multiplexor mux;
    debugLine("made Multiplexor, about to make NexusConnector");
    auto nexusConnector = std::make_unique<NexusConnector>(list.get(), std::move(nexusListener),
                                                           &mux, numericAddress(remoteAddress));
    debugLine("made NexusConnector, about to make ClientConnector");
    auto clientConnector =
        std::make_unique<ClientConnector>(list.get(), std::move(clientListener), &mux);
    debugLine("made ClientConnector, about to add to listenList");
    NexusConnector& nexus = *nexusConnector;
    list->add(std::move(nexusConnector));
    list->add(std::move(clientConnector));
    debugLine("added both to listenList, about to listen");

    // If readAction refuses a connection from another host, wait for the next one.
    while (!mux.hasNexus()) {
        if (nexus.readAction() != NO_ACTION) {
            logLine("proxy_vortad: failed to obtain jvortad connection");
            return 1;
        }
    }
    if (args.debug_flag)
        logLine("proxy_vortad: DEBUG: past jvortad connection");
    list->listen(mux);
    mux.removeNexus();

    debugLine("after listen, about to delete and exit");
    // This process must end soon: until then, the remote user interface cannot get a new proxy. If
    // slow local clients have not received all their data yet, a child process sends them the rest.
    const pid_t successor = list->keepClientsWithUnsentData() ? fork() : -1;
    if (successor <= 0) {
        mux.finish();
        list.reset();
    }
    if (successor != 0)
        logLine("------------ proxy_vortad shutdown --------------");
    if (successor > 0)
        _exit(0); // `return` would destroy `list` and shut down the child's connections
    return 0;
}
