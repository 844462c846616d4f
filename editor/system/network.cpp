// Network connections: TCP over IPv4, used like subprocesses.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/quit.hpp"
#include "system/files.hpp"
#include "system/process.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"

#include <arpa/inet.h>
#include <cerrno>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <optional>
#include <poll.h>
#include <sys/socket.h>

static constinit struct {
    symbol_global sleep_for{"sleep-for"};
} symbols;

// ---- Addresses

static int look_up_host(const char* name, in_addr* address)
{
    addrinfo hints = {}, *found = nullptr;
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    begin_blocking_call();
    int result = getaddrinfo(name, nullptr, &hints, &found);
    end_blocking_call();
    if (result == 0) {
        *address = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
        freeaddrinfo(found);
    }
    return result;
}

static std::optional<in_addr> host_address(Lisp_Object host)
{
    constexpr int attempts = 11;
    in_addr address;
    int result = look_up_host(name_text(host), &address);
    for (int i = 1; i < attempts && result == EAI_AGAIN; ++i) {
        call_lisp_1(symbols.sleep_for, box_int(1));
        result = look_up_host(name_text(host), &address);
    }
    return result == 0 ? std::optional(address) : std::nullopt;
}

Lisp_Object host_address_string(Lisp_Object host)
{
    std::optional<in_addr> address = host_address(host);
    char text[INET_ADDRSTRLEN];
    return address ? string_from_external_text(inet_ntop(AF_INET, &*address, text, sizeof text))
                   : host;
}

static in_port_t service_port(Lisp_Object service)
{
    if (is_integer(service))
        return htons(uint16_t(unbox_int(service)));
    check_string(service);
    const servent* found = getservbyname(name_text(service), "tcp");
    if (!found)
        signal_error_formatted("Unknown service \"%s\"", name_text(service));
    return in_port_t(found->s_port);
}

// ---- Connecting

// Returns 0 or an errno value.
static int connect_allowing_quit(int socket, const sockaddr_in& address)
{
    if (connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0)
        return 0;
    if (errno != EINPROGRESS && errno != EINTR)
        return errno;
    pollfd connected = {socket, POLLOUT, 0};
    do
        quit_check();
    while (poll(&connected, 1, 1000) <= 0);
    int result = 0;
    socklen_t size = sizeof result;
    getsockopt(socket, SOL_SOCKET, SO_ERROR, &result, &size);
    return result;
}

// (open-network-stream-internal NAME BUFFER HOST SERVICE)
// Connect to SERVICE on the machine HOST, and return a process for the connection.
// NAME is the process's name, changed if another process has it already. What
// arrives is inserted into BUFFER, a buffer or its name; nil means that it is
// dropped. HOST is a name or an address like "192.0.2.1"; SERVICE is the name of
// a service or the number of a port.
static Lisp_Object open_network_stream_internal(Lisp_Object name, Lisp_Object buffer,
                                                Lisp_Object host, Lisp_Object service)
{
    check_string(name);
    check_string(host);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = service_port(service);
    std::optional<in_addr> found = host_address(host);
    if (!found)
        signal_error_formatted("Unknown host \"%s\"", name_text(host));
    address.sin_addr = *found;

    owned_descriptor input(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (input < 0)
        signal_file_error_errno("error creating socket", list_of_one(name));
    errno = connect_allowing_quit(input, address);
    if (errno != 0)
        signal_file_error_errno("connection failed", list_of_two(host, name));
    owned_descriptor output(fcntl(input, F_DUPFD_CLOEXEC, 0));
    if (output < 0)
        signal_file_error_errno("error duplicating socket", list_of_one(name));

    if (buffer != nil)
        buffer = get_buffer_create(buffer);
    process* p = make_process_from_descriptors(name, buffer, input.release(), output.release());
    p->from_descriptors = false;
    p->pid = cons(service, host);
    return to_lisp(p);
}

constinit primitive network_primitives[] = {
    {"open-network-stream-internal", open_network_stream_internal},
};

void define_network_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(network_primitives);
}
