// Parses the values of -D and of the options that select processes and files: addresses, ports,
// descriptors, IDs, users, commands. Errors are printed but don't end the program, so that one run
// shows all mistakes of a command line.

#include "option_values.hpp"

#include "messages.hpp"
#include "settings.hpp"

#include <algorithm>
#include <arpa/inet.h>
#include <cctype>
#include <charconv>
#include <cstring>
#include <netdb.h>
#include <pwd.h>
#include <string>
#include <string_view>

namespace {

constexpr std::size_t most_addresses = 100;

std::string next_item(std::string_view& list)
{
    const std::size_t end = std::min(list.find(','), list.size());
    const std::string item(list.substr(0, end));
    list.remove_prefix(std::min(end + 1, list.size()));
    return item;
}

bool is_number(std::string_view text)
{
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

// Returns false if the text is not a decimal number or does not fit.
template <typename Number> bool parse_number(std::string_view text, Number& number)
{
    return is_number(text) &&
           std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

bool ckfd_range(const std::string& item, std::size_t dash, int& low, int& high)
{
    if (dash == 0 || dash + 1 == item.size()) {
        complain("illegal FD range for -d: %s\n", item.c_str());
        return false;
    }
    const std::string_view text = item;
    if (!parse_number(text.substr(0, dash), low) || !parse_number(text.substr(dash + 1), high)) {
        complain("non-digit in -d FD range: %s\n", item.c_str());
        return false;
    }
    if (low >= high) {
        complain("-d FD range's low >= its high: %s\n", item.c_str());
        return false;
    }
    return true;
}

// Finds the user ID for an item of -u. Returns false if there is none.
bool find_user(const std::string& name, uid_t& id)
{
    if (is_number(name))
        return parse_number(name, id);
    const passwd* user = getpwnam(name.c_str());
    if (!user)
        return false;
    id = user->pw_uid;
    return true;
}

struct network_value {
    std::string whole;
    const char* protocol = nullptr;
    std::vector<in_addr> addresses; // empty: any
};

int enter_nwad(const network_value& value, int first_port, int last_port)
{
    if (!value.protocol && value.addresses.empty() && first_port == -1) {
        complain("incomplete Internet address specification:  %s\n", value.whole.c_str());
        return 1;
    }
    const std::vector<in_addr> any(1);
    for (const in_addr& address : value.addresses.empty() ? any : value.addresses) {
        if (Nwad.size() >= most_addresses) {
            complain("network address limit (%d) exceeded: %s\n", static_cast<int>(most_addresses),
                     value.whole.c_str());
            return 1;
        }
        nwad record{value.protocol, {}, first_port, last_port};
        std::memcpy(record.address, &address, sizeof record.address);
        Nwad.push_back(record);
    }
    return 0;
}

// Parses four decimal parts, each below 256, not all of them 0.
bool parse_dotted(std::string_view text, in_addr& address)
{
    unsigned char bytes[4];
    for (int part = 0; part < 4; part++) {
        const std::size_t end = part < 3 ? text.find('.') : text.size();
        int number;
        if (end == text.npos || !parse_number(text.substr(0, end), number) || number > 255)
            return false;
        bytes[part] = number;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    std::memcpy(&address, bytes, sizeof bytes);
    return address.s_addr != 0;
}

bool find_host(const std::string& name, std::vector<in_addr>& addresses)
{
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found;
    if (getaddrinfo(name.c_str(), nullptr, &wanted, &found) != 0)
        return false;
    for (const addrinfo* one = found; one; one = one->ai_next)
        addresses.push_back(reinterpret_cast<const sockaddr_in*>(one->ai_addr)->sin_addr);
    freeaddrinfo(found);
    return true;
}

int unacceptable(const char* what, const network_value& value)
{
    complain("unacceptable %s in %s\n", what, value.whole.c_str());
    return 1;
}

int service_port(const char* name, const char* protocol)
{
    const servent* service = getservbyname(name, protocol);
    return service ? ntohs(service->s_port) : -1;
}

bool is_service(const std::string& name, const network_value& value)
{
    return value.protocol
               ? service_port(name.c_str(), value.protocol) >= 0
               : service_port(name.c_str(), "tcp") >= 0 || service_port(name.c_str(), "udp") >= 0;
}

// Returns the port of a service, or -1 after printing an error.
int find_service(const std::string& service, const network_value& value)
{
    const char* name = service.c_str();
    const char* whole = value.whole.c_str();
    if (service.empty()) {
        complain("invalid service name: %s\n", whole);
        return -1;
    }
    if (value.protocol) {
        const int port = service_port(name, value.protocol);
        if (port < 0)
            complain("unknown service %s for %s in %s\n", name, value.protocol, whole);
        return port;
    }
    const int tcp = service_port(name, "tcp");
    const int udp = service_port(name, "udp");
    if (tcp >= 0 && udp >= 0 && tcp != udp) {
        complain("TCP=%d and UDP=%d %s ports conflict;\n", tcp, udp, name);
        std::fprintf(stderr, "      specify \"tcp:%s\" or \"udp:%s\".\n", name, name);
        return -1;
    }
    if (tcp < 0 && udp < 0)
        complain("unknown service %s in %s\n", name, whole);
    return std::max(tcp, udp);
}

// Removes a port number or service name from the start of text. Returns the port, or -1 after
// printing an error.
int next_port(std::string_view& text, const network_value& value)
{
    std::size_t end = std::min(text.find(','), text.size());
    // A hyphen can separate the two ports of a range, or be part of a service name. Take the
    // longest text that is a service name.
    while (text.substr(0, end).find('-') != text.npos &&
           !is_service(std::string(text.substr(0, end)), value))
        end = text.rfind('-', end - 1);
    const std::string port(text.substr(0, end));
    text.remove_prefix(end);
    if (port.empty() || !std::isdigit(static_cast<unsigned char>(port[0])))
        return find_service(port, value);
    int number;
    if (parse_number(port, number) && number <= 65535)
        return number;
    unacceptable("port specification", value);
    return -1;
}

int enter_ports(std::string_view text, const network_value& value)
{
    for (;;) {
        const int first = next_port(text, value);
        if (first < 0)
            return 1;
        int last = first;
        if (text.starts_with('-')) {
            text.remove_prefix(1);
            last = next_port(text, value);
            if (last < 0)
                return 1;
        }
        if (last < first || text.starts_with('-'))
            return unacceptable("port specification", value);
        if (enter_nwad(value, first, last))
            return 1;
        if (text.empty())
            return 0;
        text.remove_prefix(1);
    }
}

} // namespace

int enter_str_lst(const char* value)
{
    if (!value || *value == '-') {
        complain("missing c option value\n");
        return 1;
    }
    try {
        Cmdl.push_back(value);
    } catch (const std::bad_alloc&) {
        complain("no string copy space: %s\n", value);
        return 1;
    }
    return 0;
}

int enter_fd(const char* value)
{
    if (!value || !*value) {
        complain("no file descriptor specified\n");
        return 1;
    }
    int result = 0;
    for (std::string_view list = value; !list.empty();) {
        const std::string item = next_item(list);
        const std::size_t dash = item.rfind('-');
        int low, high;
        if (item.empty())
            continue;
        if (dash == item.npos)
            Fdl.names.insert(item);
        else if (ckfd_range(item, dash, low, high))
            Fdl.ranges.push_back({low, high});
        else
            result = 1;
    }
    return result;
}

int enter_id(id_kind kind, const char* value)
{
    const char* what = kind == id_of_group ? " group" : "";
    std::vector<int>& ids = kind == id_of_group ? Spgrp : Spid;
    if (!value) {
        complain("no process%s ID specified\n", what);
        return 1;
    }
    std::string_view list = value;
    do {
        int id;
        if (!parse_number(next_item(list), id)) {
            complain("illegal process%s ID: %s\n", what, value);
            return 1;
        }
        if (std::find(ids.begin(), ids.end(), id) == ids.end())
            with_memory([&] { ids.push_back(id); }, "no space for %d process%s IDs",
                        static_cast<int>(ids.size() + 10), what);
    } while (!list.empty());
    if (kind == id_of_process)
        Npuns = ids.size();
    return 0;
}

int enter_uid(const char* value)
{
    if (!value) {
        complain("no UIDs specified\n");
        return 1;
    }
    constexpr std::size_t longest_login = 8;
    int result = 0;
    for (std::string_view list = value; !list.empty();) {
        std::string item = next_item(list);
        const int excluded = item.starts_with('^');
        item.erase(0, excluded);
        if (item.size() > longest_login && !is_number(item)) {
            complain("illegal UID in %s\n", value);
            return 1;
        }
        uid_t id;
        if (!find_user(item, id)) {
            complain("can't get UID for %s\n", item.c_str());
            result = 1;
            continue;
        }
        const auto known = std::find_if(Suid.begin(), Suid.end(),
                                        [id](const user_id& user) { return user.id == id; });
        if (known == Suid.end()) {
            with_memory([&] { Suid.push_back({id, excluded}); }, "no space for UIDs");
            (excluded ? Nuidexcl : Nuidincl)++;
        } else if (known->excluded != excluded) {
            complain("UID %u has been included and excluded\n", id);
            result = 1;
        }
    }
    return result;
}

int enter_network_address(const char* text)
{
    if (!text) {
        complain("no network address specified\n");
        return 1;
    }
    network_value value;
    value.whole = text;
    std::string_view rest = text;
    const std::size_t before = std::min(rest.find_first_of("@:"), rest.size());
    if (before > 0) {
        std::string protocol(rest.substr(0, before));
        for (const char* known : {"tcp", "udp"})
            if (!strcasecmp(protocol.c_str(), known))
                value.protocol = known;
        if (!value.protocol) {
            complain("unknown protocol name (%s) in %s\n", protocol.c_str(), text);
            return 1;
        }
        rest.remove_prefix(before);
    }
    if (rest.starts_with('@')) {
        rest.remove_prefix(1);
        const std::string host(rest.substr(0, rest.find(':')));
        rest.remove_prefix(host.size());
        in_addr address;
        if (host.empty())
            return unacceptable("Internet address", value);
        if (std::isdigit(static_cast<unsigned char>(host[0]))) {
            if (!parse_dotted(host, address))
                return unacceptable("Internet address", value);
            value.addresses.push_back(address);
        } else if (!find_host(host, value.addresses)) {
            complain("unknown host name (%s) in %s\n", host.c_str(), text);
            return 1;
        }
    }
    if (rest.empty())
        return enter_nwad(value, -1, -1);
    if (rest.size() == 1)
        return unacceptable("port specification", value);
    return enter_ports(rest.substr(1), value);
}

int ctrl_dcache(const char* value)
{
    if (!value) {
        complain("no device cache option control string\n");
        return 1;
    }
    const char* rest = *value ? value + 1 : value;
    const auto refused = [value] {
        complain("-D option restricted to root: %s\n", value);
        return 1;
    };
    switch (*value) {
    case '?':
        if (*rest) {
            complain("nothing should follow -D?\n");
            return 1;
        }
        DChelp = 1;
        return 0;
    case 'b':
    case 'B':
        if (Setuidroot)
            return refused();
        DCstate = cache_build;
        break;
    case 'r':
    case 'R':
        if (Setuidroot && *rest)
            return refused();
        DCstate = cache_read;
        break;
    case 'u':
    case 'U':
        if (Setuidroot)
            return refused();
        DCstate = cache_update;
        break;
    case 'i':
    case 'I':
        if (!*rest) {
            DCstate = cache_ignore;
            return 0;
        }
        [[fallthrough]];
    default:
        complain("unknown -D option: %s\n", value);
        return 1;
    }
    rest += std::strspn(rest, " \t");
    if (*rest)
        with_memory([&] { DCpathArg = rest; }, "no space for -D path: %s\n", rest);
    return 0;
}
