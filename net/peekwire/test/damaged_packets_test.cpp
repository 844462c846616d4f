// Every packet, however damaged, must give one line that is safe on a terminal. Each packet is in a
// block of exactly its size, so that the address sanitizer finds reads outside the capture.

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

using byte_string = std::string;
std::mt19937 random_numbers(1);

int below(int limit)
{
    return std::uniform_int_distribution(0, limit - 1)(random_numbers);
}

byte_string big16(int value)
{
    return {static_cast<char>(value >> 8), static_cast<char>(value)};
}

// Returns mostly small numbers, because large ones are often refused early.
byte_string payload()
{
    byte_string bytes(below(300), '\0');
    int largest = 1 << (1 + below(8));
    for (char& byte : bytes)
        byte = static_cast<char>(below(3) == 0 ? below(largest) : below(3) == 0 ? below(256) : 0);
    return bytes;
}

byte_string ip(int protocol, const byte_string& data)
{
    int options = below(8) == 0 ? 4 * below(11) : 0;
    byte_string header(20 + options, '\0');
    header[0] = static_cast<char>(0x45 + options / 4);
    header.replace(2, 2, big16(header.size() + data.size()));
    header[8] = 64;
    header[9] = static_cast<char>(protocol);
    for (int index = 12; index < 20 + options; index++)
        header[index] = static_cast<char>(below(2));
    return header + data;
}

// Each of these returns a frame that carries `data` for one protocol.

byte_string ethernet(int type, const byte_string& data)
{
    return byte_string(12, '\1') + big16(type) + data;
}

byte_string llc(int saps, const byte_string& data)
{
    return ethernet(below(1500), big16(saps) + data);
}

byte_string over_ip(int protocol, const byte_string& data)
{
    return ethernet(0x0800, ip(protocol, data));
}

byte_string over_udp(int port, const byte_string& data)
{
    byte_string ports = below(2) ? big16(port) + big16(9999) : big16(9999) + big16(port);
    return over_ip(17, ports + big16(8 + data.size()) + big16(0) + data);
}

// Data in the vendor area of a BOOTP message.
byte_string vendor_area(int port, const byte_string& data)
{
    return over_udp(port, byte_string(236, '\1') + data + byte_string(64, '\0'));
}

byte_string over_ipx(int socket, const byte_string& data)
{
    byte_string header(30, '\1');
    header.replace(2, 2, big16(header.size() + data.size()));
    header.replace(below(2) ? 16 : 28, 2, big16(socket));
    return ethernet(0x8137, header + data);
}

struct protocol_sample {
    byte_string (*carry)(int number, const byte_string& data);
    int number;
    std::string_view sample; // valid data in hex, if the decoder refuses most random bytes
};

constexpr protocol_sample protocols[] = {
    {ethernet, 0x0800, ""},
    {ethernet, 0x0806, ""},
    {ethernet, 0x0806, "00010800060400010200000000010101010100000000000002020202"},
    {ethernet, 0x6003, ""},
    {ethernet, 0x809b, ""},
    {ethernet, 0x809b, "0201020000000001020103030402800221070103048001026d6503616263012a"},
    {ethernet, 0x80f3, ""},
    {ethernet, 0x8137, ""},
    {ethernet, 0x9999, ""},
    {llc, 0x4242, "af8101020304"},
    {llc, 0x4243, ""},
    {llc, 0xaaaa, "030000000806"},
    {llc, 0xe0e0, "0000"},
    {llc, 0xfefe, "038210010004001e0000034900010300"},
    {llc, 0xfefe, "038218010006001e00000349000106020000000007034900016301ab"},
    {llc, 0xffff, ""},
    {over_ip, 1, ""},
    {over_ip, 2, ""},
    {over_ip, 4, ""},
    {over_ip, 6, ""},
    {over_ip, 8, ""},
    {over_ip, 8, "0201000100000064000701010a0000000000010200010b03028001c0010200000200"},
    {over_ip, 89,
     "020400680000000000000000000000000000000000000000000000020e8b0201010101010202020280"
     "00000a0000002803000001040404040505050504010009080000050e8b020501010101020202028000"
     "000a00000024ff000000800000010000000007070707"},
    {over_ip, 89,
     "020100300a00000100000000000000000000000000000000ffffff00000a0601000000280303030300"
     "00000008080808"},
    {over_udp, 53, "000981800001000100000000037777770000010001c00c000f00010000000000040005c00c"},
    {over_udp, 67, ""},
    {vendor_area, 68, "638253630104ffff00000c026d650d02001063030102030305010203040109"},
    {vendor_area, 68, "434d550000000003ff0000000102030401010101"},
    {over_udp, 69, ""},
    {over_udp, 123, ""},
    {over_udp, 161,
     "303802010004067075626c6963a22b0201010201000201003020300f06082b06010201010100040361"
     "0a62300d06082b060104018237014101ff"},
    {over_udp, 161,
     "302902010004067075626c6963a41c06082b0601040182370140040102030402010602010543020100"
     "3000"},
    {over_udp, 200, ""},
    {over_udp, 520, ""},
    {over_udp, 2049,
     "000000010000000000000002000186a3000000020000000b000000000000000000000000000000000000"
     "051e0000000100000002000000030000000000000000000000000000000000000003610a62000000051e"
     "0000000100000002000000030000000000000000000000000000000000000003610a6200"},
    {over_udp, 2049,
     "000000010000000000000002000186a300000002000000100000000000000000000000000000000000"
     "00051e000000010000000200000003000000000000000000000000000000000000000000000000"},
    {over_udp, 2049,
     "00000001000000010000000000000000000000000000000000000000000000010000000700000002"
     "2e2e0000000000220000000000000001"},
    {over_udp, 3456, ""},
    {over_udp, 4567, ""},
    {over_udp, 9999, ""},
    {over_ipx, 0x451, "2222010203006802010000000200000003000000040000005c000000"},
    {over_ipx, 0x451, "3333010203000000"},
    {over_ipx, 0x452, ""},
    {over_ipx, 0x453, ""},
    {over_ipx, 0x455, ""},
    {over_ipx, 0x456, ""},
    {over_ipx, 0x457, ""},
};

byte_string from_hex(std::string_view digits)
{
    byte_string bytes;
    for (size_t at = 0; at < digits.size(); at += 2)
        bytes += static_cast<char>(std::stoi(std::string(digits.substr(at, 2)), nullptr, 16));
    return bytes;
}

byte_string some_frame()
{
    const protocol_sample& protocol = protocols[below(std::size(protocols))];
    byte_string data = from_hex(protocol.sample);
    if (data.empty() || below(4) == 0)
        data = payload();
    else
        for (int changes = below(4); changes > 0; changes--)
            data[below(data.size())] = static_cast<char>(below(below(2) ? 8 : 256));
    return protocol.carry(protocol.number, data);
}

std::string print_packet(pcap_handler printer, const byte_string& packet, int length)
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

// Expects no unprintable bytes, and newlines only at the end and before the rows of dumps.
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
    for (int round = 0; round < 100000; round++) {
        settings.numeric = below(2);
        settings.verbosity = below(3);
        settings.link_header = below(2);
        settings.quiet = below(8) == 0;
        settings.hex = below(8) == 0;
        settings.packet_type = static_cast<forced_type>(below(8) == 0 ? below(5) : 0);

        byte_string frame = some_frame();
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
