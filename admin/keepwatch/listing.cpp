#include "listing.hpp"

#include "cached_paths.hpp"
#include "devices.hpp"
#include "messages.hpp"
#include "scan.hpp"
#include "selection.hpp"
#include "settings.hpp"
#include "visible_text.hpp"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <netdb.h>
#include <pwd.h>
#include <strings.h>
#include <sys/stat.h>
#include <unordered_map>

namespace {

constexpr std::uint64_t first_hexadecimal_offset = 100000000;

std::unordered_map<std::string, std::string> host_names; // keyed by the bytes of the address
std::unordered_map<int, std::string> tcp_ports, udp_ports;
bool Pts; // the port tables have been built
std::unordered_map<uid_t, std::string> login_names;

std::string host_text(const in6_addr& address)
{
    char text[NI_MAXHOST];
    sockaddr_in short_form{};
    sockaddr_in6 long_form{};
    sockaddr* host = reinterpret_cast<sockaddr*>(&long_form);
    socklen_t size = sizeof long_form;
    long_form.sin6_family = AF_INET6;
    long_form.sin6_addr = address;
    const bool is_short = IN6_IS_ADDR_V4MAPPED(&address);
    if (is_short) {
        short_form.sin_family = AF_INET;
        std::memcpy(&short_form.sin_addr, &address.s6_addr[12], 4);
        host = reinterpret_cast<sockaddr*>(&short_form);
        size = sizeof short_form;
    }
    if (Fhost && getnameinfo(host, size, text, sizeof text, nullptr, 0, NI_NAMEREQD) == 0)
        return text;
    if (getnameinfo(host, size, text, sizeof text, nullptr, 0, NI_NUMERICHOST) != 0)
        return "?";
    // Brackets separate the colons of an IPv6 address from the colon before the port.
    return is_short ? text : std::string("[") + text + "]";
}

const std::string& gethostnm(const in6_addr& address)
{
    const std::string key(reinterpret_cast<const char*>(&address), sizeof address);
    if (const auto known = host_names.find(key); known != host_names.end())
        return known->second;
    const std::string text = host_text(address);
    return with_memory([&]() -> const std::string& { return host_names[key] = text; },
                       "no space for host name: %s\n", text.c_str());
}

void iporttab()
{
    setservent(1);
    while (const servent* service = getservent()) {
        if (!service->s_name || !service->s_proto)
            continue;
        const bool is_tcp = !strcasecmp(service->s_proto, "TCP");
        if (!is_tcp && strcasecmp(service->s_proto, "UDP"))
            continue;
        const int port = ntohs(service->s_port);
        with_memory([&] { (is_tcp ? tcp_ports : udp_ports).emplace(port, service->s_name); },
                    "no space for %s port %d cache name: %s\n", is_tcp ? "TCP" : "UDP", port,
                    service->s_name);
    }
    endservent();
    Pts = true;
}

std::string port_text(int port)
{
    const bool is_tcp = !strcasecmp(Lf->protocol, "TCP");
    if (port > 0 && Fport && (is_tcp || !strcasecmp(Lf->protocol, "UDP"))) {
        if (!Pts)
            iporttab();
        const auto& ports = is_tcp ? tcp_ports : udp_ports;
        if (const auto known = ports.find(port); known != ports.end())
            return known->second;
    }
    return std::to_string(port);
}

std::string endpoint_text(const internet_address& endpoint)
{
    std::string text =
        IN6_IS_ADDR_UNSPECIFIED(&endpoint.address) ? "*" : gethostnm(endpoint.address);
    if (endpoint.port >= 0)
        text.append(":").append(port_text(endpoint.port));
    return text;
}

std::string addresses_text()
{
    std::string text;
    if (Lf->local_address.present)
        text = endpoint_text(Lf->local_address);
    if (Lf->foreign_address.present)
        text.append("->").append(endpoint_text(Lf->foreign_address));
    return text.size() < longest_name_text ? text : "network addresses too long";
}

// Forgets the login names if /etc/passwd has changed since the last listing.
void renew_login_names()
{
    static timespec modified, changed;
    struct stat status;
    if (stat("/etc/passwd", &status) != 0)
        fatal("can't stat(/etc/passwd): %s\n", std::strerror(errno));
    const auto is_same = [](const timespec& a, const timespec& b) {
        return a.tv_sec == b.tv_sec && a.tv_nsec == b.tv_nsec;
    };
    if (!is_same(status.st_mtim, modified) || !is_same(status.st_ctim, changed))
        login_names.clear();
    modified = status.st_mtim;
    changed = status.st_ctim;
    check_passwd = false;
}

// Returns a user's login name, cut to 8 bytes. If there is none, warns and returns an empty text.
const std::string& login_name(uid_t uid)
{
    if (check_passwd)
        renew_login_names();
    if (const auto known = login_names.find(uid); known != login_names.end())
        return known->second;
    const passwd* user = getpwuid(uid);
    const std::string name = user ? std::string(user->pw_name, 0, 8) : "";
    if (!user)
        warn("no pwd entry for UID %u\n", uid);
    return with_memory([&]() -> const std::string& { return login_names[uid] = name; },
                       "no space for UID cache entry for: %lu, %s)\n",
                       static_cast<unsigned long>(uid), name.c_str());
}

std::string user_text(uid_t uid)
{
    const std::string name = Futol ? login_name(uid) : "";
    return name.empty() ? std::to_string(uid) : name;
}

// Describes where an unnamed file is: mount point, then path or mounted device.
std::string place_text()
{
    std::string text = Lf->mount_directory ? Lf->mount_directory : "";
    bool full = false;
    const std::optional<std::string> path = Lf->node ? ncache_lookup(full) : std::nullopt;
    if (path && !path->empty()) {
        if (!full)
            text += " -- ";
        else if (!text.empty() && !path->starts_with('/') && !text.ends_with('/'))
            text += '/';
        text += *path;
    } else if (!path && Lf->mount_device) {
        text.append(text.empty() ? "(" : " (").append(Lf->mount_device).append(")");
    }
    return text;
}

// Escapes control characters and invalid bytes, because a line break in a name could forge lines of
// the listing. If fields end with NUL instead of a line break, returns the text unchanged.
std::string shown(const std::string& text)
{
    return Terminator ? visible(text) : text;
}

std::string name_text()
{
    std::string text = Lf->name;
    if (Lf->local_address.present || Lf->foreign_address.present) {
        text.append(text.empty() ? "" : " ").append(addresses_text());
    } else if (text.empty()) {
        if (Lf->kind == node_character_device && Lf->device_known)
            text = character_device_path(Lf->device);
        else if (Lf->kind == node_block_device)
            text = block_device_path(Lf->device);
        if (text.empty() && (Lf->mount_directory || Lf->mount_device))
            text = place_text();
    }
    if (!Lf->name_addendum.empty())
        text.append(text.empty() ? "" : " ").append(Lf->name_addendum);
    return shown(text);
}

std::string command_text()
{
    return Lp->command.empty() ? "(unknown)" : shown(Lp->command);
}

// Cuts or pads a text to the given number of letters. Letters outside ASCII have several bytes.
std::string column(const std::string& text, std::size_t width)
{
    std::size_t end = 0, letters = 0;
    while (end < text.size() && letters < width) {
        letters++;
        do
            end++;
        while (end < text.size() && (text[end] & 0xc0) == 0x80);
    }
    return text.substr(0, end) + std::string(width - letters, ' ');
}

void print_header()
{
    std::printf("COMMAND     PID%s%s     USER   FD   TYPE       DEVICE ", Fpgrp ? "   PGRP" : "",
                Fppid ? "   PPID" : "");
    std::printf("%10s", Foffset ? "OFFSET" : Fsize ? "SIZE" : "SIZE/OFF");
    std::printf("      INODE NAME\n");
    Hdr = 1;
}

void print_file()
{
    if (!Hdr)
        print_header();
    std::printf("%s %5d", column(command_text(), 9).c_str(), Lp->process_id);
    if (Fpgrp)
        std::printf(" %6d", Lp->process_group);
    if (Fppid)
        std::printf(" %6d", Lp->parent_id);
    std::printf(" %8s %4s%c%c %4.4s ", user_text(Lp->user_id).c_str(), Lf->descriptor, Lf->access,
                Lf->lock, Lf->type);

    if (Lf->device_known)
        std::printf(" %4d,%6d ", kernel::major_of(Lf->device), kernel::minor_of(Lf->device));
    else if (!Lf->device_text.empty())
        std::printf("  %s ", Lf->device_text.c_str());
    else
        std::printf("%13s", "");

    char offset[32];
    std::snprintf(offset, sizeof offset, "0t%lu", Lf->offset);
    if (Lf->size_known)
        std::printf("%10lu", Lf->size);
    else if (Lf->offset_known && Lf->offset < first_hexadecimal_offset)
        std::printf("%10.10s", offset);
    else if (Lf->offset_known)
        std::printf("%#10lx", Lf->offset);
    else
        std::printf("%10s", "");

    if (Lf->inode_kind == inode_number)
        std::printf(" %10lu ", Lf->inode);
    else if (Lf->inode_kind == inode_protocol && *Lf->protocol)
        std::printf(" %10.10s ", Lf->protocol);
    else
        std::printf("%12s", "");
    std::puts(name_text().c_str());
}

bool is_selected(char id)
{
    for (const field& row : FieldSel)
        if (row.id == id)
            return row.selected;
    return false;
}

template <typename... Values> bool put_field(char id, const char* format, Values... values)
{
    if (!is_selected(id))
        return false;
    std::putchar(id);
    std::printf(format, values...);
    std::putchar(Terminator);
    return true;
}

const char* without_blanks(const char* text)
{
    return text + std::strspn(text, " ");
}

bool put_text_field(char id, const char* text)
{
    text = without_blanks(text);
    return *text && put_field(id, "%s", text);
}

void print_process_fields()
{
    put_field('p', "%d", Lp->process_id);
    put_field('g', "%d", Lp->process_group);
    put_field('R', "%d", Lp->parent_id);
    put_field('c', "%s", command_text().c_str());
    put_field('u', "%u", Lp->user_id);
    if (is_selected('L') && Futol && !login_name(Lp->user_id).empty())
        put_field('L', "%s", login_name(Lp->user_id).c_str());
    if (!Terminator)
        std::putchar('\n');
}

void print_file_fields()
{
    bool printed = put_text_field('f', Lf->descriptor);
    printed |= put_field('a', "%c", Lf->access);
    printed |= put_field('l', "%c", Lf->lock);
    printed |= put_text_field('t', Lf->type);
    printed |= put_text_field('d', Lf->device_text.c_str());
    if (Lf->device_known)
        printed |= put_field('D', "0x%lx", static_cast<unsigned long>(Lf->device));
    if (Lf->size_known)
        printed |= put_field('s', "%lu", Lf->size);
    if (Lf->offset_known)
        printed |=
            put_field('o', Lf->offset < first_hexadecimal_offset ? "0t%lu" : "0x%lx", Lf->offset);
    if (Lf->inode_kind == inode_number)
        printed |= put_field('i', "%lu", Lf->inode);
    if (Lf->inode_kind == inode_protocol)
        printed |= put_text_field('P', Lf->protocol);

    const bool is_stream =
        (Lf->stream && Lf->name.starts_with("STR:")) || !std::strcmp(Lf->protocol, "STR");
    const char name_field = is_stream && is_selected('S') ? 'S' : 'n';
    if (is_selected(name_field))
        printed |= put_field(name_field, "%s", name_text().c_str());
    if (printed && !Terminator)
        std::putchar('\n');
}

} // namespace

void print_proc()
{
    if (!Lp->selection_state)
        return;
    const bool has_reported_file = std::any_of(Lp->files.begin(), Lp->files.end(), is_file_sel);
    if (Fterse) {
        if (!Fand || has_reported_file)
            std::printf("%d\n", Lp->process_id);
        return;
    }
    if (!has_reported_file)
        return;
    if (Ffield)
        print_process_fields();
    for (lfile& file : Lp->files) {
        if (!is_file_sel(file))
            continue;
        Lf = &file;
        if (Ffield)
            print_file_fields();
        else
            print_file();
    }
}
