// client [OPTIONS] URL: sends one HTTP/1.0 request to a proxy cache and copies the reply, headers
// included, to standard output. The reply is never interpreted: an HTTP error is a reply too.

#include "standard_streams.hpp"

#include <arpa/inet.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <netdb.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

constexpr const char* default_host = "localhost";
constexpr int default_port = 3128;
constexpr std::size_t longest_text = 1023;

struct settings {
    std::string method = "GET";
    std::string host = default_host;
    long port = default_port;
    bool accept = true;
    bool reload = false;
    bool print = true;
    time_t modified_since = 0;
    long long max_forwards = -1;
    std::string url;
};

struct option {
    char letter;
    const char* argument;
    const char* help;
    void (*apply)(settings&, const char*);
};

const std::string host_help =
    std::string("Retrieve URL from cache on hostname.  Default is ") + default_host + ".";
const std::string port_help =
    "Port number of cache.  Default is " + std::to_string(default_port) + ".";

[[noreturn]] static void refuse(const char* why)
{
    std::fprintf(stderr, "client: ERROR: %s\n", why);
    std::exit(1);
}

static long long whole_number(const char* text)
{
    char* end;
    const long long number = std::strtoll(text, &end, 10);
    if (end == text || *end)
        refuse(("`" + std::string(text) + "' is not a whole number.").c_str());
    return number;
}

const option options[] = {
    {'a', "", "Do NOT include Accept: header.", [](settings& s, const char*) { s.accept = false; }},
    {'r', "", "Force cache to reload URL.", [](settings& s, const char*) { s.reload = true; }},
    {'s', "", "Silent.  Do not print data to stdout.",
     [](settings& s, const char*) { s.print = false; }},
    {'i', "IMS", "If-Modified-Since time (in Epoch seconds).",
     [](settings& s, const char* text) { s.modified_since = whole_number(text); }},
    {'h', "host", host_help.c_str(), [](settings& s, const char* text) { s.host = text; }},
    {'p', "port", port_help.c_str(),
     [](settings& s, const char* text) {
         s.port = std::strtol(text, nullptr, 10);
         if (s.port <= 0)
             s.port = default_port;
     }},
    {'m', "method", "Request method, default is GET.",
     [](settings& s, const char* text) { s.method = text; }},
    {'t', "count", "Trace count cache-hops",
     [](settings& s, const char* text) {
         s.method = "TRACE";
         s.max_forwards = whole_number(text);
     }},
};

[[noreturn]] static void usage(const char* name)
{
    std::fprintf(stderr,
                 "Usage: %s [-ars] [-i IMS] [-h host] [-p port] [-m method] [-t count] url\n"
                 "Options:\n",
                 name);
    for (const option& o : options)
        std::fprintf(stderr, "    -%c %-8s%s\n", o.letter, o.argument, o.help);
    std::exit(1);
}

[[noreturn]] static void fail(const std::string& what)
{
    std::perror(what.c_str());
    std::exit(1);
}

static settings parse_arguments(int argc, char** argv)
{
    settings result;
    if (argc < 2 || argv[argc - 1][0] == '-')
        usage(argv[0]);
    result.url = argv[argc - 1];

    int letter;
    while ((letter = getopt(argc, argv, "ah:i:m:p:rst:?")) != -1) {
        const option* found = nullptr;
        for (const option& o : options)
            if (o.letter == letter)
                found = &o;
        if (!found)
            usage(argv[0]);
        found->apply(result, optarg);
    }
    // The URL must be the last argument, and the only one that no option uses.
    if (optind != argc - 1 || result.url != argv[optind])
        usage(argv[0]);

    if (result.host.size() > longest_text)
        refuse("The host name is longer than 1023 characters.");
    if (result.port > 65535)
        refuse("The port is above 65535.");
    return result;
}

static std::string format_rfc1123_date(time_t seconds)
{
    const tm* date = std::gmtime(&seconds);
    if (!date)
        refuse("The If-Modified-Since time is out of range.");
    char text[128];
    return {text, std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", date)};
}

static std::string build_request(const settings& s)
{
    std::string request = s.method + " " + s.url + " HTTP/1.0\r\n";
    if (s.reload)
        request += "Pragma: no-cache\r\n";
    if (s.accept)
        request += "Accept: */*\r\n";
    if (s.modified_since != 0)
        request += "If-Modified-Since: " + format_rfc1123_date(s.modified_since) + "\r\n";
    if (s.max_forwards >= 0)
        request += "Max-Forwards: " + std::to_string(s.max_forwards) + "\r\n";
    request += "\r\n";
    if (request.size() > longest_text)
        refuse("The request is longer than 1023 characters; use a shorter URL or method.");
    return request;
}

static int connect_to_cache(const settings& s)
{
    int connection = socket(AF_INET, SOCK_STREAM, 0);
    if (connection < 0)
        fail("client: socket");

    const std::string message =
        "client: ERROR: Cannot connect to " + s.host + ":" + std::to_string(s.port);
    const hostent* host = gethostbyname(s.host.c_str());
    if (!host || host->h_addrtype != AF_INET) {
        std::fprintf(stderr, "%s: Host unknown.\n", message.c_str());
        std::exit(1);
    }
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(s.port);
    std::memcpy(&address.sin_addr, host->h_addr_list[0], sizeof address.sin_addr);
    if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) < 0)
        fail(message);
    return connection;
}

static void send_request(int connection, const std::string& request)
{
    // If the cache has closed the connection, report an error instead of ending by SIGPIPE.
    ssize_t sent = send(connection, request.data(), request.size(), MSG_NOSIGNAL);
    if (sent < 0)
        fail("client: ERROR: write");
    if (static_cast<std::size_t>(sent) != request.size()) {
        std::fprintf(stderr, "client: ERROR: Cannot send request?: %s\n", request.c_str());
        std::exit(1);
    }
}

static void copy_reply(int connection, bool print)
{
    char piece[1024];
    ssize_t size;
    while ((size = read(connection, piece, sizeof piece)) > 0) {
        if (!print)
            continue;
        std::fwrite(piece, 1, size, stdout);
        if (std::fflush(stdout) != 0)
            fail("client: ERROR: standard output");
    }
    if (size < 0)
        fail("client: ERROR: read");
}

int main(int argc, char** argv)
{
    occupy_closed_streams();
    const settings s = parse_arguments(argc, argv);
    const std::string request = build_request(s);
    int connection = connect_to_cache(s);
    send_request(connection, request);
    copy_reply(connection, s.print);
    close(connection);
}
