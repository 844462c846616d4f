import socket
import struct
import unittest

from packets import (DESTINATION, HOST, PEER, SOURCE, checksum, decode, ethernet, ip, ip_frame, tcp, udp,
                     udp_frame)

FIN, SYN, RST, PUSH, ACK, URG = 1, 2, 4, 8, 16, 32
DONT_FRAGMENT, MORE_FRAGMENTS = 0x4000, 0x2000
ENDS = f"{HOST} > {PEER}: "
UDP_LINE = f"{HOST}.5000 > {PEER}.6000: udp 3"
DATAGRAM = udp(5000, 6000, b"abc")


def icmp(kind, code, body=b""):
    return ip_frame(1, bytes([kind, code, 0, 0]) + body)


def unreachable(code, protocol, port=0, options=b""):
    cause = ip(protocol, struct.pack(">HHI", 1024, port, 0), PEER, "10.9.8.7", options=options)
    return icmp(3, code, bytes(4) + cause)


def arp(operation, target_hardware=bytes(6), sender_hardware=SOURCE, protocol=0x800, hardware=1):
    return struct.pack(">HHBBH6s4s6s4s", hardware, protocol, 6, 4, operation, sender_hardware,
                       socket.inet_aton(HOST), target_hardware, socket.inet_aton(PEER))


class Internet(unittest.TestCase):
    maxDiff = None

    def check(self, cases, *options):
        frames = [frame for frame, _ in cases]
        self.assertEqual(decode(frames, "-n", *options).splitlines(), [line for _, line in cases])

    def test_ip(self):
        whole = ip(17, DATAGRAM)
        self.check([
            (ethernet(0x800, whole), UDP_LINE),
            (ethernet(0x800, whole[:19]), "[|ip]"),
            (ip_frame(17, DATAGRAM, length=1500), f"truncated-ip - {1500 - 31} bytes missing!{UDP_LINE}"),
            (ip_frame(17, DATAGRAM, fragment=DONT_FRAGMENT, tos=16, ttl=1),
             f"{UDP_LINE} (DF) [tos 0x10] [ttl 1]"),
            (ip_frame(17, DATAGRAM, fragment=MORE_FRAGMENTS), f"{UDP_LINE} (frag 7:11@0+)"),
            (ip_frame(17, DATAGRAM, fragment=185), f"{ENDS}(frag 7:11@1480)"),
            (ip_frame(99, b"four"), f"{ENDS}ip-proto-99 4"),
            (ip_frame(77, b"four"), f"{ENDS}nd 4"),
            (ip_frame(4, whole, "1.1.1.1", "2.2.2.2", tos=1), f"{UDP_LINE} (encap)"),
            (ethernet(0x800, b"\x40" + whole[1:]), "[|ip]"),
        ])

    def test_nesting_of_ip_packets_is_limited(self):
        packet = ip(17, DATAGRAM)
        for _ in range(1000):
            packet = ip(4, packet)
        self.assertEqual(decode([ethernet(0x800, packet)], "-n").count("\n"), 1)

    def test_verbose_ip(self):
        def line(details):
            return f"{UDP_LINE} ({details})"

        route = bytes([7, 11, 8]) + socket.inet_aton("1.2.3.4") + socket.inet_aton("5.6.7.8")
        damaged = ip(17, DATAGRAM)
        damaged = damaged[:10] + b"\x12\x34" + damaged[12:]
        self.check([
            (ip_frame(17, DATAGRAM), line("ttl 64, id 7")),
            (ethernet(0x800, damaged), line("ttl 64, id 7, bad cksum 1234!")),
            (ip_frame(17, DATAGRAM, fragment=MORE_FRAGMENTS), f"{UDP_LINE} (frag 7:11@0+) (ttl 64)"),
            (ip_frame(17, DATAGRAM, options=route + b"\0"),
             line("ttl 64, id 7, optlen=12 RR{11}= RR{1.2.3.4#5.6.7.8} EOL")),
            (ip_frame(17, DATAGRAM, options=b"\x83\x07\x08" + route[3:7] + b"\x01"),
             line("ttl 64, id 7, optlen=8 LSRR{1.2.3.4#} NOP")),
            (ip_frame(17, DATAGRAM, options=b"\x89\x06\x05" + route[3:7] + b"\x01"),
             line("ttl 64, id 7, optlen=8 SSRR{ [bad length 6] [bad ptr 5]} [bad length 1]")),
            (ip_frame(17, DATAGRAM, options=b"\x44\x04ab\x99\x00ab"),
             line("ttl 64, id 7, optlen=8 TS{4} [bad length 0]")),
            (ip_frame(4, ip(17, DATAGRAM), "1.1.1.1", "2.2.2.2"),
             f"1.1.1.1 > 2.2.2.2: {UDP_LINE} (ttl 64, id 7) (ttl 64, id 7)"),
        ], "-v")

    def test_icmp(self):
        gateway = socket.inet_aton("10.0.0.9")
        cause = ip(17, DATAGRAM, PEER, "10.9.8.7")
        self.check([(frame, ENDS + text) for frame, text in [
            (icmp(8, 0), "icmp: echo request"),
            (icmp(0, 0), "icmp: echo reply"),
            (unreachable(0, 6), "icmp: net 10.9.8.7 unreachable"),
            (unreachable(2, 99), "icmp: 10.9.8.7 protocol 99 unreachable"),
            (unreachable(3, 6, 80), "icmp: 10.9.8.7 tcp port 80 unreachable"),
            (unreachable(3, 17, 53, options=bytes(8)), "icmp: 10.9.8.7 udp port 53 unreachable"),
            (unreachable(3, 99, 53), "icmp: 10.9.8.7 protocol 99 port 53 unreachable"),
            (unreachable(4, 6), "icmp: 10.9.8.7 unreachable - need to frag"),
            (icmp(3, 1, bytes(4) + cause[:19]), "[|icmp]"),
            (icmp(5, 1, gateway + cause), "icmp: redirect 10.9.8.7 to host 10.0.0.9"),
            (icmp(5, 2, gateway + cause), "icmp: redirect-tos 10.9.8.7 to net 10.0.0.9"),
            (icmp(11, 0, bytes(4) + cause), "icmp: time exceeded in-transit"),
            (icmp(12, 0, b"\x14"), "icmp: parameter problem - octet 20"),
            (icmp(12, 3), "icmp: parameter problem - code 3"),
            (icmp(18, 0, bytes(4) + b"\xff\xff\0\0"), "icmp: address mask is 0xffff0000"),
            (icmp(77, 0), "icmp: type-#77"),
            (ip_frame(1, b"\x08"), "[|icmp]"),
        ]])

    def test_igmp(self):
        group = socket.inet_aton("224.0.0.5")
        self.check([(ip_frame(2, message), ENDS + text) for message, text in [
            (b"\x11\0\0\0" + bytes(4), "igmp query"),
            (b"\x11\x64\0\0" + group, "igmp query [gaddr 224.0.0.5] [b1=0x64]"),
            (b"\x12\0\0\0" + group + b"more", "igmp report 224.0.0.5 [len 12]"),
            (b"\x13\0\0\0" + group + b"more", "igmp dvmrp 224.0.0.5"),
            (b"\x22\0\0\0" b"\0\0\0\1" b"\4\0\0\0" + group, "igmp-2 [len 16] [v2]"),
            (b"\x17\0\0\0" + group, "igmp-7"),
            (b"\x11\0\0\0\0\0", "[|igmp]"),
        ]])

    CONVERSATION = [
        ip_frame(6, tcp(1025, 80, 1000, 0, SYN)),
        ip_frame(6, tcp(80, 1025, 5000, 1001, SYN | ACK), PEER, HOST),
        ip_frame(6, tcp(1025, 80, 1001, 5001, ACK | PUSH, b"hello")),
        ip_frame(6, tcp(80, 1025, 5001, 1006, ACK | FIN), PEER, HOST),
    ]

    def test_tcp_numbers_are_relative_in_both_directions(self):
        out, back = f"{HOST}.1025 > {PEER}.80: ", f"{PEER}.80 > {HOST}.1025: "
        opening = [f"{out}S 1000:1000(0) win 512", f"{back}S 5000:5000(0) ack 1001 win 512"]
        relative = [f"{out}P 1:6(5) ack 1 win 512", f"{back}F 1:1(0) ack 6 win 512"]
        for options, rest in [
                ([], relative),
                (["-S"], [f"{out}P 1001:1006(5) ack 5001 win 512",
                          f"{back}F 5001:5001(0) ack 1006 win 512"])]:
            self.check(list(zip(self.CONVERSATION, opening + rest)), *options)
        # The next connection between the same ports has new base numbers.
        again = [ip_frame(6, tcp(80, 1025, 70000, 3001, SYN | ACK), PEER, HOST),
                 ip_frame(6, tcp(1025, 80, 3001, 70001, ACK | PUSH, b"hello"))]
        self.check(list(zip(self.CONVERSATION + again, [
            *opening, *relative, f"{back}S 70000:70000(0) ack 3001 win 512", relative[0]])))

    def test_tcp(self):
        def segment(flags=0, **fields):
            return tcp(1, 2, 9, 0, flags, **fields)

        options = (b"\x02\x04\x05\xb4" b"\x01" b"\x03\x03\x07" b"\x04\x02" b"\x08\x0a" +
                   struct.pack(">II", 4000000000, 1) + b"\x05\x06abcd" b"\x00\x00")
        self.check([(ip_frame(6, data), text) for data, text in [
            (segment(RST | URG, urgent=3), f"{HOST}.1 > {PEER}.2: R 9:9(0) win 512 urg 3"),
            (segment(), f"{HOST}.1 > {PEER}.2: . win 512"),
            (segment(options=options), f"{HOST}.1 > {PEER}.2: . win 512 <mss 1460,nop,wscale 7,sackOK,"
                                       "timestamp 4000000000 1,opt-5:61626364,eol,eol>"),
            (segment(options=b"\x03\x04\x07\x01"), f"{HOST}.1 > {PEER}.2: . win 512 <wscale 7[len 4]>"),
            (segment(options=b"\x02\x04\x05\xb4")[:22], f"{HOST}.1 > {PEER}.2: . win 512 <[|tcp]>"),
            (segment()[:19], "[|tcp]"),
        ]])
        self.check([(ip_frame(6, segment(data=b"four")), f"{HOST}.1 > {PEER}.2: tcp 4")], "-q")

    def test_short_transport_headers(self):
        padded = DATAGRAM + bytes(20)
        self.check([(ip_frame(6, padded, length=39), "truncated-tcp 19"),
                    (ip_frame(17, padded, length=27), " truncated-udp 7"),
                    (ip_frame(17, DATAGRAM[:7]), "[|udp]")])

    def test_arp(self):
        other = bytes.fromhex("020000000009")
        self.check([(ethernet(0x806, packet), text) for packet, text in [
            (arp(1), f"arp who-has {PEER} tell {HOST}"),
            (arp(1, other, other), f"arp who-has {PEER} (2:0:0:0:0:9) tell {HOST} (2:0:0:0:0:9)"),
            (arp(2, DESTINATION), f"arp reply {HOST} is-at 2:0:0:0:0:1"),
            (arp(2, other, protocol=0x1000, hardware=6),
             f"trailer-arp reply {HOST} is-at 2:0:0:0:0:1 (2:0:0:0:0:9) hardware #6"),
            (arp(3, other), "rarp who-is 2:0:0:0:0:9 tell 2:0:0:0:0:1"),
            (arp(4, other), f"rarp reply 2:0:0:0:0:9 at {PEER}"),
            (arp(1, protocol=5), "arp-#1 for proto #5 (4) hardware #1 (6)"),
            (arp(1)[:27], "[|arp]"),
        ]])


if __name__ == "__main__":
    unittest.main()
