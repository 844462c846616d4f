// relay_keeper prints the ports of the proxy that serves the client in REMOTE_ADDR.
//
// One process, the master, keeps the list of proxies and starts new ones. Every later run asks it
// over a local socket; a run that finds no master becomes the master. Each proxy is the child of a
// waiting process, which notifies the master when the proxy ends.

#include "log.hpp"
#include "proxy_args.hpp"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <memory>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <vector>

constexpr const char* masterPath = "/var/jvortad/proxy_vortad_master";
constexpr const char* lockPath = "/var/jvortad/relay_keeper_lock";
constexpr const char* logPath = "/var/jvortad/relay_keeper_log";
constexpr const char* proxyProgram = "/usr/lib/vorta/jvortad/proxy_vortad";

// With -f, the proxy stays in the foreground, so that runProxy() can wait for its end.
static std::string proxyArgument()
{
    return std::string("-f") + (args.debug_flag ? "d" : "") + (args.mux_flag ? "m" : "n");
}

enum RequestCode : std::int32_t { getProxy = 0, noAction = 1, proxyEnded = 4 };
enum ReplyStatus : std::int32_t { done = 0, failed = 1, newProxy = 2, knownProxy = 3 };

struct Request {
    std::int32_t code;
    std::int32_t pid;
    char address[128]; // ends with a zero byte
};
static_assert(sizeof(Request) == 136);

struct Reply {
    std::int32_t code;
    std::int32_t status;
    std::int32_t proxyPort;
    std::int32_t vortaPort;
};
static_assert(sizeof(Reply) == 16);

constexpr std::size_t longestAddress = sizeof Request::address - 1;

template <typename Record> static bool sendRecord(int fd, const Record& record)
{
    return send(fd, &record, sizeof record, MSG_NOSIGNAL) == sizeof record;
}

template <typename Record> static bool receiveRecord(int fd, Record& record)
{
    errno = 0; // stays 0 if the peer closes too early
    return recv(fd, &record, sizeof record, MSG_WAITALL) == sizeof record;
}

static sockaddr_un masterAddress()
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::strcpy(address.sun_path, masterPath);
    return address;
}

static Descriptor makeLocalSocket()
{
    Descriptor local(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!local) {
        logLine("error getting socket");
        std::exit(3);
    }
    return local;
}

static bool connectToMaster(const Descriptor& local)
{
    const sockaddr_un address = masterAddress();
    return connect(local.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

// A connection to the master.
class KeeperClient {
public:
    explicit KeeperClient(Descriptor connected) : connection(std::move(connected)) {}

    bool requestProxy(const std::string& address, int& proxyPort, int& vortaPort, int& status)
    {
        Request request{};
        if (address.size() > longestAddress)
            return false;
        address.copy(request.address, longestAddress);
        Reply reply;
        if (!sendRecord(connection.get(), request) || !receiveRecord(connection.get(), reply) ||
            reply.status == failed)
            return false;
        status = reply.status;
        proxyPort = reply.proxyPort;
        vortaPort = reply.vortaPort;
        return true;
    }

    void notifyExit(pid_t pid)
    {
        Request request{};
        request.code = proxyEnded;
        request.pid = pid;
        sendRecord(connection.get(), request);
    }

private:
    Descriptor connection;
};

struct ProxyRecord {
    std::string address;
    pid_t pid; // of the process that waits for the proxy to end, and then reports it
    int proxyPort;
    int vortaPort;
};

// The master: keeps the list of proxies and starts new ones.
class KeeperServer {
public:
    KeeperServer(Descriptor local, const sockaddr_un& address);

    // Returns the pid of the process that waits for the new proxy to end, or -1.
    pid_t startProxy(const std::string& address, int& proxyPort, int& vortaPort);
    void addProxy(const std::string& address, pid_t pid, int proxyPort, int vortaPort);
    void removeProxy(pid_t pid);
    const ProxyRecord* findProxy(const std::string& address) const;
    // Returns only when no more connections can be accepted.
    void serve();

private:
    Reply answer(const Request& request);

    Descriptor listener;
    std::vector<ProxyRecord> proxyList;
};

KeeperServer::KeeperServer(Descriptor local, const sockaddr_un& address)
    : listener(std::move(local))
{
    // Only root may use the socket, because any process that can connect can start proxies.
    const mode_t mask = umask(0177);
    if (bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) < 0)
        std::perror("bind to relay_keeper server socket failed!");
    umask(mask);
    listen(listener.get(), 10);
}

// Runs in a child of the master. Starts a proxy, which prints to the pipe `output`. When the
// proxy has ended, tells the master.
[[noreturn]] static void runProxy(const std::string& address, int output)
{
    dup2(output, 1);
    // This also closes the master's listener. If it stayed open here, other runs of the program
    // could still connect to it after the master has ended.
    cleanupFileDescriptors();
    setsid();
    const pid_t proxy = fork();
    if (proxy == 0) {
        if (args.debug_flag)
            logLine(" about to exec in child");
        const int null = open("/dev/null", O_RDONLY | O_CLOEXEC);
        dup2(null, 0);
        setenv("REMOTE_ADDR", address.c_str(), 1);
        execlp(proxyProgram, proxyProgram, proxyArgument().c_str(), nullptr);
        _exit(0);
    }
    // If the pipe stayed open here, the master would not notice when the proxy closes it.
    releaseStandardStreams();
    waitpid(proxy, nullptr, 0);

    Descriptor local = makeLocalSocket();
    if (connectToMaster(local))
        KeeperClient(std::move(local)).notifyExit(getpid());
    _exit(0);
}

pid_t KeeperServer::startProxy(const std::string& address, int& proxyPort, int& vortaPort)
{
    // A request has no room for a longer address.
    if (address.size() > longestAddress)
        return -1;
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) < 0) {
        std::perror("can't create pipe for proxy_vortad startup");
        return -1;
    }
    Descriptor readEnd(ends[0]);
    Descriptor writeEnd(ends[1]);
    const pid_t pid = fork();
    if (pid < 0) {
        std::perror("can't create process for proxy_vortad");
        return -1;
    }
    if (pid == 0)
        runProxy(address, writeEnd.get());
    writeEnd.reset();

    std::string line;
    char piece[64];
    ssize_t size;
    while (line.find('\n') == std::string::npos &&
           (size = read(readEnd.get(), piece, sizeof piece)) > 0)
        line.append(piece, size);
    // A proxy that ended early, or could not be started, has printed nothing.
    if (std::sscanf(line.c_str(), "%d %d", &proxyPort, &vortaPort) != 2)
        return -1;
    logLine("relay_keeper: starting proxy, pid " + std::to_string(pid) + ", with ports (re: " +
            std::to_string(proxyPort) + ", vorta: " + std::to_string(vortaPort) + ")");
    return pid;
}

void KeeperServer::addProxy(const std::string& address, pid_t pid, int proxyPort, int vortaPort)
{
    proxyList.push_back({address, pid, proxyPort, vortaPort});
}

void KeeperServer::removeProxy(pid_t pid)
{
    if (args.debug_flag)
        logText("relay_keeper: trying to erase pid " + std::to_string(pid) + " from proxyList");
    auto found = std::find_if(proxyList.begin(), proxyList.end(),
                              [pid](const ProxyRecord& record) { return record.pid == pid; });
    if (found == proxyList.end()) {
        if (args.debug_flag)
            logLine(" ... no matching entry found.");
        return;
    }
    if (args.debug_flag)
        logText(" ... found element, about to delete it");
    proxyList.erase(found);
    logLine(" ... deleted.");
}

const ProxyRecord* KeeperServer::findProxy(const std::string& address) const
{
    auto found = std::find_if(proxyList.begin(), proxyList.end(),
                              [&](const ProxyRecord& record) { return record.address == address; });
    return found == proxyList.end() ? nullptr : &*found;
}

static bool waitingProcessExists(const ProxyRecord& record)
{
    return waitpid(record.pid, nullptr, WNOHANG) <= 0 && kill(record.pid, 0) == 0;
}

Reply KeeperServer::answer(const Request& request)
{
    Reply reply{request.code, failed, 0, 0};
    switch (request.code) {
    case getProxy: {
        const std::string address(request.address, strnlen(request.address, longestAddress));
        if (const ProxyRecord* known = findProxy(address)) {
            if (waitingProcessExists(*known))
                return {request.code, knownProxy, known->proxyPort, known->vortaPort};
            removeProxy(known->pid);
        }
        const pid_t pid = startProxy(address, reply.proxyPort, reply.vortaPort);
        if (pid < 0) {
            logLine("relay_keeper: server failed to start proxy_vortad");
            break;
        }
        logLine("relay_keeper: server started proxy_vortad, pid " + std::to_string(pid));
        addProxy(address, pid, reply.proxyPort, reply.vortaPort);
        reply.status = newProxy;
        break;
    }
    case noAction:
        reply.status = done;
        break;
    case proxyEnded:
        removeProxy(request.pid);
        reply.status = done;
        break;
    }
    return reply;
}

void KeeperServer::serve()
{
    const auto logError = [](const char* what) {
        logLine("relay_keeper: server error " + std::to_string(errno) + what);
    };
    while (true) {
        while (waitpid(-1, nullptr, WNOHANG) > 0) {
        }
        Descriptor client(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!client) {
            if (errno == EINTR)
                continue;
            logError(" trying to accept client connection, bailing out");
            return;
        }
        Request request;
        if (!receiveRecord(client.get(), request))
            logError(" trying to read client request");
        else if (!sendRecord(client.get(), answer(request)))
            logError(" while replying to client request");
    }
}

static void printPorts(bool isNew, int proxyPort, int vortaPort)
{
    std::cout << (isNew ? "newProxy=yes " : "newProxy=no ") << "proxyPort=" << proxyPort
              << " vortaPort=" << vortaPort << std::endl;
}

// Waits for the lock that a run holds while it looks for a master or becomes the master. Closing
// the descriptor releases the lock. Only root may open the lock file: others could block all runs.
static Descriptor takeTurn()
{
    Descriptor turn(open(lockPath, O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    flock(turn.get(), LOCK_EX);
    return turn;
}

// Removes the socket file of a master that has ended, but not that of its successor.
static void removeSocketFile()
{
    Descriptor turn = takeTurn();
    if (!connectToMaster(makeLocalSocket()))
        unlink(masterPath);
}

static int becomeMaster(Descriptor local, Descriptor turn, const std::string& address)
{
    auto server = std::make_unique<KeeperServer>(std::move(local), masterAddress());
    turn.reset(); // other runs can reach the new master now
    const auto retire = [&server](int status, const std::string& message) {
        server.reset();
        removeSocketFile();
        logLine(message);
        return status;
    };

    int proxyPort, vortaPort;
    pid_t pid = server->startProxy(address, proxyPort, vortaPort);
    if (pid < 0)
        return retire(6, "relay_keeper failed to start proxy_vortad (master start).");
    server->addProxy(address, pid, proxyPort, vortaPort);
    printPorts(true, proxyPort, vortaPort);

    pid = fork();
    if (pid < 0)
        return retire(5, "relay_keeper unable to detach to become daemon.");
    if (pid > 0) {
        logLine("relay_keeper parent exiting during daemon detach.");
        return 0;
    }
    const std::string name = "relay_keeper: pid " + std::to_string(getpid());
    setsid();
    releaseStandardStreams();
    logLine(name + " assuming master role.");
    server->serve();
    return retire(0, name + " done servicing requests, exiting normally.");
}

int main(int argc, char** argv)
{
    std::signal(SIGPIPE, SIG_IGN);
    args.parseArgs(argc, argv);
    cleanupFileDescriptors();
    if (!openLog(logPath, 0666)) {
        logLine("no log file");
        return 1;
    }
    logLine("---------- relay_keeper startup -----------");
    const char* address = std::getenv("REMOTE_ADDR");
    if (!address) {
        logLine("no remote address in environment (REMOTE_ADDR not set)");
        return 2;
    }

    Descriptor local = makeLocalSocket();
    Descriptor turn = takeTurn();
    if (connectToMaster(local)) {
        int proxyPort, vortaPort, status;
        if (!KeeperClient(std::move(local)).requestProxy(address, proxyPort, vortaPort, status)) {
            logLine("relay_keeper reports error getting a proxy");
            return 7;
        }
        printPorts(status == newProxy, proxyPort, vortaPort);
        return 0;
    }
    if (errno == ECONNREFUSED || errno == ENOENT)
        return becomeMaster(std::move(local), std::move(turn), address);
    logLine("error connecting to relay_keeper, errno " + std::to_string(errno));
    return 4;
}
