// For ipx.cpp: the names of server types, and the function that prints NCP packets.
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
