// ARP and reverse ARP.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"

static void print_unless(uint64_t address, uint64_t known)
{
    if (address != known)
        print(" (", ether_address_name(address), ')');
}

void print_arp(Packet packet, int length)
{
    constexpr int whole = 28;
    if (!packet.holds(whole))
        return print("[|arp]");
    if (length < whole) {
        print("truncated-arp");
        return print_hex_ascii(packet.first(std::max(length, 0)));
    }
    int hardware = packet.big16(0), protocol = packet.big16(2), operation = packet.big16(6);
    int hardware_length = packet.byte(4), protocol_length = packet.byte(5);
    constexpr int ip = 0x0800, trailer = 0x1000, ethernet = 1;
    if ((protocol != ip && protocol != trailer) || hardware_length != 6 || protocol_length != 4)
        return print("arp-#", operation, " for proto #", protocol, " (", protocol_length,
                     ") hardware #", hardware, " (", hardware_length, ')');
    if (protocol == trailer)
        print("trailer-");

    uint64_t sender_hardware = packet.big48(8), target_hardware = packet.big48(18);
    uint32_t sender = packet.big32(14), target = packet.big32(24);
    switch (operation) {
    case 1:
        print("arp who-has ", ip_address_name(target));
        print_unless(target_hardware, 0);
        print(" tell ", ip_address_name(sender));
        print_unless(sender_hardware, link_header.source);
        break;
    case 2:
        print("arp reply ", ip_address_name(sender));
        print_unless(sender_hardware, link_header.source);
        print(" is-at ", ether_address_name(sender_hardware));
        print_unless(target_hardware, link_header.destination);
        break;
    case 3:
        print("rarp who-is ", ether_address_name(target_hardware), " tell ",
              ether_address_name(sender_hardware));
        break;
    case 4:
        print("rarp reply ", ether_address_name(target_hardware), " at ", ip_address_name(target));
        break;
    default:
        print("arp-#", operation);
        return print_hex_ascii(packet);
    }
    if (hardware != ethernet)
        print(" hardware #", hardware);
}
