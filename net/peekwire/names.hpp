// Converts addresses, ports and protocol numbers to text. Names are cached, so that the system's
// name services are not asked for every packet. The texts are valid until the packet is printed.
// Numbers are in the machine's byte order; a hardware address has 48 bits, its first byte highest.
#pragma once

#include "packet.hpp"

#include <cstdint>
#include <string>
#include <string_view>

void init_name_caches(bool foreign_numeric, uint32_t local_net, uint32_t net_mask);

std::string dotted_quad(uint32_t address);
std::string_view ip_address_name(uint32_t address);
std::string_view tcp_port_name(uint16_t port);
std::string_view udp_port_name(uint16_t port);
std::string_view ether_address_name(uint64_t address);
std::string_view ether_type_name(uint16_t type);
// A SNAP protocol id: three bytes of organisation, two of type.
std::string_view protocol_id_name(uint64_t id);
std::string_view llc_sap_name(uint8_t sap);
// Pass an OSI address without its length byte.
std::string_view nsap_name(Packet address);
std::string_view decnet_address_name(uint16_t address);
// Names from /etc/atalk.names.
std::string_view atalk_address_name(uint16_t network, uint8_t node);
