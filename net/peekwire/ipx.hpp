// Shared by the IPX printers: the table of server types, and the printer for NCP.
#pragma once

#include "packet.hpp"

#include <cstdint>
#include <span>
#include <string_view>

struct server_type {
    uint16_t type;
    std::string_view name;
};

// peekwire and peekwire-plain have different tables.
extern const std::span<const server_type> sap_server_type_table;

// `direction` is unused, but the table `ipx_sockets` needs functions with this parameter.
void print_ncp(int direction, Packet data, int length);
