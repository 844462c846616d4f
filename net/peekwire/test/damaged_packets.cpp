// Whatever a packet holds: one line, safe on a terminal, and no byte read that was not captured.
// Each packet stands in a block of exactly its size, for the address sanitizer to watch.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

#include <cctype>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <string>

namespace {

using Bytes = std::string;
std::mt19937 random_numbers(1);

int below(int limit)
{
    return std::uniform_int_distribution(0, limit - 1)(random_numbers);
}

Bytes big16(int value)
{
    return {static_cast<char>(value >> 8), static_cast<char>(value)};
}

// Mostly small numbers, since those lead further into a protocol.
Bytes payload()
{
    Bytes bytes(below(300), '\0');
    int largest = 1 << (1 + below(8));
    for (char& byte : bytes)
        byte = static_cast<char>(below(3) == 0 ? below(largest) : below(3) == 0 ? below(256) : 0);
    return bytes;
}

Bytes ip(int protocol, const Bytes& data)
{
    int options = below(8) == 0 ? 4 * below(11) : 0;
    Bytes header(20 + options, '\0');
    header[0] = static_cast<char>(0x45 + options / 4);
    header.replace(2, 2, big16(header.size() + data.size()));
    header[8] = 64;
    header[9] = static_cast<char>(protocol);
    for (int index = 12; index < 20 + options; index++)
        header[index] = static_cast<char>(below(256));
    return header + data;
}

Bytes ethernet(int type, const Bytes& data)
{
    return Bytes(12, '\1') + big16(type) + data;
}

Bytes udp(int source, int destination, const Bytes& data)
{
    return ip(17, big16(source) + big16(destination) + big16(8 + data.size()) + big16(0) + data);
}

// A frame of one of the protocols that have a printer.
Bytes some_frame()
{
    constexpr int ether_types[] = {0x0800, 0x0806, 0x8035, 0x9999};
    constexpr int ip_protocols[] = {1, 2, 4, 6, 17, 99};
    constexpr int udp_ports[] = {9999};
    constexpr const char* llc_headers[] = {"\xaa\xaa\x03", "\x42\x42\x03", "\x42\x43\xaf\x81"};
    switch (below(4)) {
    case 0:
        return ethernet(ether_types[below(std::size(ether_types))], payload());
    case 1:
        return ethernet(0x0800, ip(ip_protocols[below(std::size(ip_protocols))], payload()));
    case 2: {
        int port = udp_ports[below(std::size(udp_ports))];
        return ethernet(0x0800, below(2) ? udp(port, 9999, payload()) : udp(9999, port, payload()));
    }
    default:
        return ethernet(below(1500), llc_headers[below(std::size(llc_headers))] + payload());
    }
}

std::string print_packet(pcap_handler printer, const Bytes& packet, int length)
{
    auto captured = std::make_unique<u_char[]>(packet.size());
    packet.copy(reinterpret_cast<char*>(captured.get()), packet.size());
    pcap_pkthdr header{};
    header.caplen = packet.size();
    header.len = length;
    output::used = 0;
    printer(nullptr, &header, captured.get());
    return {output::buffer, output::used};
}

// The line, and the rows of dumps in it, without any other newline or unprintable byte.
void expect_one_line(const std::string& text)
{
    ASSERT_EQ(text.back(), '\n');
    for (size_t at = 0; at + 1 < text.size(); at++) {
        if (text[at] == '\n')
            ASSERT_EQ(text.substr(at + 5, 4), "    ") << text;
        else
            ASSERT_TRUE(isprint(static_cast<u_char>(text[at]))) << text;
    }
}

TEST(DamagedPackets, GiveOneLineEach)
{
    init_name_caches(true, 0, 0xffffffff); // every address is foreign: no look-ups
    constexpr pcap_handler printers[] = {ether_frame_printer, fddi_frame_printer, ppp_frame_printer,
                                         null_frame_printer};
    for (int round = 0; round < 200000; round++) {
        settings.numeric = below(2);
        settings.verbosity = below(3);
        settings.link_header = below(2);
        settings.quiet = below(8) == 0;
        settings.hex = below(8) == 0;
        settings.packet_type = static_cast<PacketType>(below(8) == 0 ? below(5) : 0);

        Bytes frame = some_frame();
        int length = frame.size();
        if (below(2))
            frame.resize(below(length + 1));
        pcap_handler printer =
            below(8) ? ether_frame_printer : printers[below(std::size(printers))];
        expect_one_line(print_packet(printer, frame, length));
        if (HasFatalFailure())
            return;
    }
}

} // namespace
