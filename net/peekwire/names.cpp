// The name caches: filled from tables and system files, and then from packets. Anybody can send new
// IP addresses, so their cache forgets old ones.

#include "names.hpp"

#include "output.hpp"
#include "recent_table.hpp"
#include "settings.hpp"

#include <ctime>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <pcap.h>
#include <pcap/namedb.h>
#include <semaphore.h>
#include <system_error>
#include <thread>
#include <unordered_map>

namespace {

template <class Key> class name_cache {
public:
    bool empty() const { return names.empty(); }

    std::string_view known(Key key) const
    {
        auto entry = names.find(key);
        return entry == names.end() ? std::string_view() : entry->second;
    }

    // The first name given to a key stays.
    void add(Key key, std::string_view name) { names.try_emplace(key, name); }

    template <class Make> std::string_view find(Key key, Make make)
    {
        auto [entry, added] = names.try_emplace(key);
        if (added)
            entry->second = savestr(make());
        return entry->second;
    }

private:
    std::unordered_map<Key, std::string_view> names;
};

recent_table<uint32_t, std::string> ip_addresses;
name_cache<uint16_t> tcp_ports;
name_cache<uint16_t> udp_ports;
name_cache<uint64_t> ether_addresses;
name_cache<uint16_t> ether_types;
name_cache<uint64_t> protocol_ids;
name_cache<uint8_t> llc_saps;
name_cache<std::string> nsaps;
name_cache<uint16_t> decnet_addresses;
name_cache<uint32_t> atalk_name_cache; // by network and node

uint32_t net_mask = 0;
uint32_t foreign_net = 0;
uint32_t foreign_mask = 0;

constexpr uint64_t broadcast = 0xffffffffffff;

constexpr token ether_type_names[] = {
    {0x0200, "pup"},    {0x0600, "xns"},    {0x0800, "ip"},        {0x0806, "arp"},
    {0x8035, "rarp"},   {0x0500, "sprite"}, {0x6001, "mopdl"},     {0x6002, "moprc"},
    {0x6003, "decnet"}, {0x6004, "lat"},    {0x8038, "lanbridge"}, {0x805b, "vexp"},
    {0x805c, "vprod"},  {0x809b, "atalk"},  {0x80f3, "atalkarp"},  {0x9000, "loopback"},
    {0x803e, "decdts"}, {0x803c, "decdns"},
};

constexpr token llc_sap_names[] = {
    {0x00, "null"},      {0x02, "802.1b-gsap"}, {0x03, "802.1b-isap"}, {0x06, "ip-sap"},
    {0x0e, "proway-nm"}, {0x42, "802.1d"},      {0x4e, "eia-rs511"},   {0x7e, "x.25/llc2"},
    {0x8e, "proway"},    {0xfe, "iso-clns"},    {0xff, "global"},
};

// The bytes in hex, joined by colons, without leading zeros.
std::string hex_bytes(uint64_t value, int count)
{
    std::string text;
    while (count-- > 0)
        text += formatted(count > 0 ? "%lx:" : "%lx", value >> (8 * count) & 0xff);
    return text;
}

void load_ether_names()
{
    if (FILE* file = fopen(PCAP_ETHERS_FILE, "r")) {
        while (const pcap_etherent* entry = pcap_next_etherent(file))
            ether_addresses.add(Packet(entry->addr, sizeof entry->addr).big48(0),
                                savestr(entry->name));
        fclose(file);
    }
    ether_addresses.add(broadcast, "Broadcast");
}

void load_services()
{
    setservent(1);
    while (const servent* entry = getservent()) {
        std::string_view protocol = entry->s_proto;
        if (protocol == "tcp")
            tcp_ports.add(ntohs(entry->s_port), savestr(entry->s_name));
        else if (protocol == "udp")
            udp_ports.add(ntohs(entry->s_port), savestr(entry->s_name));
    }
    endservent();
}

constexpr uint8_t whole_network = 255; // the node of an entry that names a network

uint32_t atalk_key(uint16_t network, uint8_t node)
{
    return network << 8 | node;
}

// Reads lines of "high.low.node name" or "high.low name". `high` and `low` are the two bytes of the
// network.
void load_atalk_names()
{
    FILE* file = fopen("/etc/atalk.names", "r");
    if (!file)
        return;
    char line[512], name[256];
    while (fgets(line, sizeof line, file)) {
        unsigned high, low, node;
        if (*line == '#')
            continue;
        if (sscanf(line, "%u.%u.%u %255s", &high, &low, &node, name) == 4)
            atalk_name_cache.add(atalk_key(high << 8 | low, node), savestr(name));
        else if (sscanf(line, "%u.%u %255s", &high, &low, name) == 3)
            atalk_name_cache.add(atalk_key(high << 8 | low, whole_network), savestr(name));
    }
    fclose(file);
}

struct host_question {
    explicit host_question(uint32_t address)
    {
        host.sin_family = AF_INET;
        host.sin_addr.s_addr = htonl(address);
        sem_init(&answered, 0, 0);
    }
    ~host_question() { sem_destroy(&answered); }

    sockaddr_in host{};
    char name[NI_MAXHOST] = "";
    sem_t answered;
};

// The lookup has its own thread, so that a signal or the deadline can end the wait. That thread
// blocks all signals: the main thread must get them.
std::string ask_for_host_name(uint32_t address)
{
    auto question = std::make_shared<host_question>(address);
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    std::thread lookup;
    try {
        lookup = std::thread([question] {
            if (getnameinfo(reinterpret_cast<sockaddr*>(&question->host), sizeof question->host,
                            question->name, sizeof question->name, nullptr, 0, NI_NAMEREQD) != 0)
                question->name[0] = '\0';
            sem_post(&question->answered);
        });
    } catch (const std::system_error&) {
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (!lookup.joinable())
        return {};

    timespec deadline;
    clock_gettime(CLOCK_REALTIME, &deadline);
    deadline.tv_sec += 20;
    if (interrupted || sem_timedwait(&question->answered, &deadline) != 0) {
        lookup.detach();
        return {};
    }
    lookup.join(); // after detach(), the sanitizer may report the thread's memory as a leak
    return question->name;
}

bool has_host_name(uint32_t address)
{
    return !settings.numeric && !interrupted && (address & foreign_mask) == foreign_net &&
           (address & ~net_mask) != 0 && (address | net_mask) != 0xffffffff;
}

std::string make_host_name(uint32_t address)
{
    std::string name;
    if (has_host_name(address))
        name = ask_for_host_name(address);
    if (name.empty())
        return dotted_quad(address);
    return settings.short_hosts ? name.substr(0, name.find('.')) : name;
}

} // namespace

void init_name_caches(bool foreign_numeric, uint32_t local_net, uint32_t mask)
{
    net_mask = mask;
    if (foreign_numeric) {
        foreign_net = local_net;
        foreign_mask = mask;
    }
    if (settings.numeric)
        return;
    load_ether_names();
    load_services();
    for (const token& type : ether_type_names) {
        ether_types.add(type.value, type.text);
        // A protocol ID is an organisation code and a type. Here, the code is 0.
        protocol_ids.add(type.value, type.text);
    }
    for (const token& sap : llc_sap_names)
        llc_saps.add(sap.value, sap.text);
}

std::string dotted_quad(uint32_t address)
{
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8) {
        text += std::to_string(address >> shift & 0xff);
        if (shift > 0)
            text += '.';
    }
    return text;
}

std::string_view ip_address_name(uint32_t address)
{
    auto [name, added] = ip_addresses.find(address);
    if (added)
        name = make_host_name(address);
    return name;
}

std::string_view tcp_port_name(uint16_t port)
{
    return tcp_ports.find(port, [=] { return std::to_string(port); });
}

std::string_view udp_port_name(uint16_t port)
{
    return udp_ports.find(port, [=] { return std::to_string(port); });
}

std::string_view ether_address_name(uint64_t address)
{
    return ether_addresses.find(address, [=] { return hex_bytes(address, 6); });
}

std::string_view ether_type_name(uint16_t type)
{
    return ether_types.find(type, [=] { return formatted("%04x", type); });
}

std::string_view protocol_id_name(uint64_t id)
{
    return protocol_ids.find(id, [=] { return hex_bytes(id, 5); });
}

std::string_view llc_sap_name(uint8_t sap)
{
    return llc_saps.find(sap, [=] { return formatted("sap %02x", sap); });
}

std::string_view nsap_name(Packet address)
{
    return nsaps.find(std::string(address.text()), [=] {
        std::string text = "/";
        for (uint8_t byte : address.text())
            text += formatted("%02x", byte);
        return text;
    });
}

std::string_view decnet_address_name(uint16_t address)
{
    return decnet_addresses.find(address, [=] {
        return std::to_string(address >> 10) + '.' + std::to_string(address & 0x3ff);
    });
}

std::string_view atalk_address_name(uint16_t network, uint8_t node)
{
    if (atalk_name_cache.empty() && !settings.numeric)
        load_atalk_names();
    return atalk_name_cache.find(atalk_key(network, node), [=] {
        std::string text(atalk_name_cache.known(atalk_key(network, whole_network)));
        if (text.empty())
            text = std::to_string(network >> 8) + '.' + std::to_string(network & 0xff);
        return node == whole_network ? text : text + '.' + std::to_string(node);
    });
}
