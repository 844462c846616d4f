import struct
import unittest

from packets import decode, ethernet, llc, udp_frame

ETHER_ENDS = "2:0:0:0:0:1 > 2:0:0:0:0:2"


class Families(unittest.TestCase):
    maxDiff = None

    def check(self, frames, lines, *options, **fields):
        self.assertEqual(decode(frames, *options, **fields).splitlines(), lines)


class Ipx(Families):
    ENDS = "1.02:00:00:00:00:01.{:x} > 2.ff:ff:ff:ff:ff:ff.{:x}:"

    def packet(self, source, destination, data):
        return struct.pack(">HHBBI6sHI6sH", 0xffff, 30 + len(data), 0, 0, 2, b"\xff" * 6, destination,
                           1, b"\2\0\0\0\0\1", source) + data

    def check_sockets(self, cases, *options, **fields):
        """Each case has source and destination socket, data, and the text after the addresses."""
        self.check([ethernet(0x8137, self.packet(*case[:3])) for case in cases],
                   [self.ENDS.format(*case[:2]) + case[3] for case in cases], *options, **fields)

    def test_datagrams(self):
        packet = self.packet(1, 9, b"data")
        line = self.ENDS.format(1, 9) + " ipx-#0x9 len=4"
        self.check([ethernet(0x8137, packet), llc(packet), llc(b"\xe0\xe0\0\0" + packet + b"four"),
                    ethernet(0x8137, packet[:29])], [line, line, line, " truncated-ipx 29"])
        self.check([ethernet(0x8137, packet[:29])], [" [|ipx]"], lengths=[60])
        self.check_sockets([(0x455, 9, b"data", " ipx-netbios 4"),
                            (9, 0x456, b"data", " ipx-diags-request 4"),
                            (0x456, 9, b"data", " ipx-diags-reply 4"), (0x452, 9, b"", " ipx-#0x9 len=0"),
                            (9, 0x457, b"\1\x20abcdef", " ipx-serialization 8:  1 20 61 62 63 64 "),
                            (0x457, 9, b"\1\x20abcdef",
                             " ipx-serialization 8:  1 20 61 62 63 64 65 66 ")])

    def test_routes(self):
        entries = struct.pack(">IHHIHH", 0xabc, 1, 2, 3, 4, 5)
        self.check_sockets([(9, 0x453, b"\0\1" + entries, "ipx-rip-req abc/1.2"),
                            (9, 0x453, b"\0\2" + entries, "ipx-rip-resp abc/1.2 3/4.5"),
                            (9, 0x453, b"\0\2" + entries[:-1], "ipx-rip-resp abc/1.2 [|ipx]"),
                            (9, 0x453, b"\0\x1f", "ipx-rip-?1f"), (9, 0x453, b"\0", " truncated-ipx 1")])

    def test_servers(self):
        def server(kind, name=b"SRV\x07"):
            return struct.pack(">H48sI6sHH", kind, name, 0xabc, b"\0\0\0\0\0\1", 0x451, 1)

        address = " 'SRV^G' addr abc.00:00:00:00:00:01.451"
        self.check_sockets([
            (9, 0x452, b"\0\1\0\4", "ipx-sap-req 4 ''"),
            (9, 0x452, b"\0\3\0\4", "ipx-sap-nearest-req 4 ''"),
            (9, 0x452, b"\0\2" + server(4) * 9, "ipx-sap-resp" + f" 4{address}" * 8),
            (9, 0x452, b"\0\4" + server(4)[:-1], "ipx-sap-nearest-resp [|ipx]"),
            (9, 0x452, b"\0\x0a", "ipx-sap-?a"), (9, 0x452, b"", " truncated-sap 0")])
        # peekwire-plain has only the first 52 rows of server_types.tsv.
        answer = b"\0\2" + server(4) + server(0x8002) + server(0x0f) + server(0xeeee)
        for program, late_type in [("peekwire", "Novell TI-RPC"),
                                   ("peekwire-plain", "unknown server type 0xf")]:
            types = ["File Server", "Intel NetPort Printer", late_type, "unknown server type 0xeeee"]
            self.check_sockets([(9, 0x452, answer,
                                 "ipx-sap-resp" + "".join(f" {kind}{address}" for kind in types))],
                               "-v", program=program)

    def test_file_service(self):
        def request(function, subfunction, more=b""):
            return b"\x22\x22\1\2\3\0" + bytes([function, subfunction]) + more

        fragment = struct.pack("<5I", 1, 2, 3, 4, 92)
        numbers = "seq=1 connlow=2 task=3 connhigh=0 "
        self.check_sockets([(9, 0x451, data, "ipx-ncp-" + text) for data, text in [
            (request(23, 53), "req Get Bindery Object ID "), (request(1, 99), "req File Set Lock "),
            (request(131, 3), "req Mount Volume "),
            (request(150, 1), "req Unknown NCP func 150 subfunc 1 "),
            (request(104, 2, fragment), "req Send NDS Fragmented Request/Reply NDS unknown3 "),
            (request(104, 2, struct.pack("<5I", 1, 2, 3, 4, 93)),
             "req Send NDS Fragmented Request/Reply NDS Unknown NDS Verb 93 "),
            (b"\x11\x11\1\2\3\0", "create service connection "),
            (b"\x33\x33\1\2\3\0\0\0", "resp success "),
            (b"\x33\x33\1\2\3\0\x88\0", "resp failure error=136 "),
            (b"\x12\x34", "unknown NCP command 13330"),
            (b"\x22\x22\1\2\3", "req truncated-ncp-request 5"),
            (b"\x33\x33\1\2\3\0\0", "resp truncated-ncp-reply 7")]])
        self.check_sockets([(0x451, 9, b"\x33\x33\1\2\3\0\0\5",
                             f"ipx-ncp-resp {numbers}code=0 status=5 success "),
                            (9, 0x451, request(104, 2, fragment),
                             f"ipx-ncp-req {numbers}function 104 subfunction 2 "
                             "FragHandle 1 MaxFragSize 2 MessageSize 3 FragFlag 4NDS verb 92 ")], "-nv")


class AppleTalk(Families):
    def datagram(self, kind, data, source_socket=128):
        return struct.pack(">BBBHHHHBBBBB", 2, 1, 2, 13 + len(data), 0, 0x0102, 0x0103, 3, 4, 2,
                           source_socket, kind) + data

    def check_datagrams(self, cases):
        self.check([ethernet(0x809b, self.datagram(kind, data)) for kind, data, _ in cases],
                   ["1.3.4.128 > 1.2.3.nis:" + text for _, _, text in cases])

    def test_datagrams(self):
        short = bytes([5, 6, 1, 0, 5, 4, 1, 4])
        frames = [(short, "0.0.6.rtmp > 0.0.5.echo: at-echo 0"), (short[:7], " [|sddp 4]"),
                  (b"\1\2\2" + short, " [|ddp 8]"), (b"\1\2\x81", "2 > 1 at-lap#129 0")]
        self.check([ethernet(0x809b, frame) for frame, _ in frames], [text for _, text in frames])
        self.check([udp_frame(201, 9, self.datagram(75, b"abc"))], ["1.3.4.128 > 1.2.3.2: at-KLAP 3"],
                   "-n")

    def test_transactions(self):
        def message(control, bitmap, user=0, data=b""):
            return struct.pack(">BBHI", control, bitmap, 7, user) + data

        self.check_datagrams([(3, data, text) for data, text in [
            (message(0x60, 0xff), " atp-req* 7<0-7>"),
            (message(0x58, 5, 0xab, b"xy"), " atp-req 7<0,2> [len=2] [EOM,STS] 0xab"),
            (message(0x90, 1, 0, b"xy"), " atp-resp*7:1 (2)"),
            (message(0xa8, 1), " atp-resp 7:1 (0) [XO,STS]"),
            (message(0xf0, 1), " atp-rel  7<0>[XO,EOM]"), (message(0, 1), " atp-0x0  7 (0)"),
            (b"\x40\1", "[|atalk]")]])

    def test_names(self):
        def entry(enumerator=1, address=b"\1\3\4\x80", name=b"\2me\3a\nb\1*"):
            return address + bytes([enumerator]) + name

        name = ' "me:a^Jb@*"'
        self.check_datagrams([(2, data, text) for data, text in [
            (b"\x21\7" + entry(0), f" nbp-lkup 7:{name}"),
            (b"\x12\7" + entry(3, b"\1\3\5\x80"),
             f" nbp-brRq 7:{name} [ntup=2] [enum=3] [addr=1.3.5.128]"),
            (b"\x32\7" + entry() + entry(2, b"\1\3\5\x81"),
             f" nbp-reply 7:{name}{name}(2) 129 [addr=1.3.5]"),
            (b"\x32\7" + entry() + entry()[:4], f" nbp-reply 7:{name}[|atalk]"),
            (b"\x21\7" + entry(name=b"\x21" + b"x" * 33), ' nbp-lkup 7: "[len=33]'),
            (b"\x21\7" + entry()[:-1], ' nbp-lkup 7: "me:a^Jb@[|atalk]'),
            (b"\x41\7" + entry(), " nbp-0x41  7 (14)"), (b"\x21\7", " truncated-nbp 2")]])

    def test_address_resolution(self):
        def message(operation, hardware=1):
            return struct.pack(">HHBBH6sBHB6sBHB", hardware, 0x809b, 6, 4, operation, b"\2\0\0\0\0\1", 0,
                               0x0102, 3, b"\2\0\0\0\0\2", 0, 0x0102, 4)

        self.check([ethernet(0x80f3, data) for data in
                    [message(1), message(2), message(3), message(1, 5), message(1)[:27]]],
                   ["aarp who-has 1.2.4 tell 1.2.3", "aarp reply 1.2.4 is-at 2:0:0:0:0:2",
                    "aarp probe 1.2.4 tell 1.2.3",
                    "aarp len 28 op 1 htype 5 ptype 0x809b halen 6 palen 4",
                    "aarp [|aarp]"])


class Decnet(Families):
    HERE, THERE = 1 << 10 | 5, 2 << 10 | 6  # the addresses 1.5 and 2.6

    def check_packets(self, cases, *options):
        self.check([ethernet(0x6003, struct.pack("<H", len(data)) + data) for data, _ in cases],
                   [text for _, text in cases], *options)

    def test_messages(self):
        def node(address):
            return b"\xaa\0\4\0" + struct.pack("<H", address)

        def nsp(flags, *words, more=b""):
            return struct.pack(f"<B{2 + len(words)}H", flags, 20, 10, *words) + more

        short = struct.pack("<BHHB", 2, self.THERE, self.HERE, 3)
        long = b"\x2e\0\0" + node(self.THERE) + b"\0\0" + node(self.HERE) + b"\0\7\0\0"
        cases = [
            (nsp(0x60, 0x8003, 0xb004, 5), "data 10>20 ack 3 onak 4 seg 5 "),
            (nsp(0, 5), "data 10>20 seg 5 "),
            (nsp(0x10, 0x9003, 5, more=b"\2\4"),
             "link-service 10>20 nak 3 seg 5 dat seg count 4 send-data "),
            (nsp(0x30, 5), "intr seg 5 "), (nsp(0x50), "reserved-subtype? 50 10 > 20"),
            (nsp(0x04, 0x8003), "data-ack 10>20 ack 3 "), (nsp(0x24), "conn-ack 20"),
            (nsp(0x18, more=b"\4\2\0\4"), "conn-initiate 10>20 seg ver 4.0 segsize 1024 "),
            (nsp(0x28, more=b"\0\0\0\4\3"), "conn-confirm 10>20 ver 3.2 segsize 1024 optlen 3 "),
            (nsp(0x38, 9), "disconn-initiate 10>20 user abort "),
            (nsp(0x48, 99), "disconn-confirm 10>20 reason-99 "),
            (nsp(0x0c), "reserved-type? c 10 > 20"), (b"\0", "[|decnet]")]
        self.check_packets([(short + data, f"1.5 > 2.6 {6 + len(data)} {text}") for data, text in cases])
        self.check_packets([(b"\x82\0" + short + nsp(0, 5),
                             "[pad:2] 1.5 > 2.6 15 4 hops data 10>20 seg 5 "),
                            (long + nsp(0, 5), "1.5 > 2.6 28 RQR IE 7 hops data 10>20 seg 5 ")], "-v")

    def test_routers(self):
        here = struct.pack("<H", self.HERE)
        hello = b"\2\0\1\xaa\0\4\0" + here
        self.check_packets([
            (b"\1" + here + b"\x06\0\2\1\2\3\x0f\0",
             "init l1rout verif src 1.5blksize 512 vers 1 eco 2 ueco 3 hello 15"),
            (b"\5" + here + b"\1\xaa", "test src 1.5 data 252"),
            (b"\7" + here + b"\0" + struct.pack("<6H", 3, 1, 2 << 10 | 4, 0, 0, 0)[:8],
             "lev-1-routing src 1.5 {ids 1-4 cost 4 hops 2} "),
            (b"\x0b" + hello + b"\x22\0\2\x40\0\x0f\0",
             "router-hello l1rout nomcast vers 2 eco 0 ueco 1 src 1.5 blksize 512 pri 64 hello 15"),
            (b"\x0d" + hello + b"\3\0\2\0" + bytes(8) + b"\xaa\0\4\0" + here + b"\x0f\0\0\1\xaa",
             "endnode-hello endnode vers 2 eco 0 ueco 1 src 1.5 blksize 512 rtr 1.5 hello 15 data 252")])


class Iso(Families):
    def esis(self, kind, body, checksum=b"\0\0", version=1):
        return bytes([0x82, 9 + len(body), version, 0, kind, 0, 30]) + checksum + body

    def test_protocols(self):
        title = b"\3\x49\0\1"
        cases = [
            (b"\x81abc", f"iso-clns {ETHER_ENDS}"), (b"\0", f"iso-nullns {ETHER_ENDS}"),
            (b"\x83", f"iso-isis {ETHER_ENDS} len=1 "),
            (self.esis(4, title), f"iso-esis {ETHER_ENDS} ish /490001"),
            (self.esis(4, b"\5\x49\0"), f"iso-esis {ETHER_ENDS} ish [bad li]"),
            (self.esis(6, title + b"\6\2\0\0\0\0\7\0"),
             f"iso-esis {ETHER_ENDS} redirect /490001 > 2:0:0:0:0:7"),
            (self.esis(6, title + b"\0" + title), f"iso-esis {ETHER_ENDS} redirect /490001 > /490001"),
            (self.esis(2, b""), f"iso-esis {ETHER_ENDS} esh len=0"),
            (b"\x82\x63", f"iso-esis {ETHER_ENDS} no header at all!"),
            (b"\x82\x63\1", f"iso-esis {ETHER_ENDS} LI(99) > PDU size (3)!"),
            (b"\x82\3\1", f"iso-esis {ETHER_ENDS} too short for esis header 3:820301"),
        ]
        self.check([llc(b"\xfe\xfe\3" + data) for data, _ in cases], [text for _, text in cases])

    def test_checksum_and_options(self):
        def checked(message):
            """Return the message with the right checksum bytes."""
            for first in range(1, 256):
                for second in range(1, 256):
                    data = message[:7] + bytes([first, second]) + message[9:]
                    total = sum(data) % 255
                    if total == 0 and sum((len(data) - at) * byte for at,
                                          byte in enumerate(data)) % 255 == 0:
                        return data

        title = b"\3\x49\0\1"
        good = checked(self.esis(4, title + b"\xc6\2\0\x1e\x63\1\xab"))
        first, second = good[7:9]
        wrong = [good[:7] + bytes(sums) + good[9:] for sums in [(first ^ 1, second), (first, second ^ 1)]]
        cut = checked(self.esis(4, title + b"\x63\2\xab", version=2))
        start = f"iso-esis {ETHER_ENDS} ish"
        self.check([llc(b"\xfe\xfe\3" + data) for data in (good, *wrong, cut)],
                   [f"{start} /490001 tmo=30 99:<ab>",
                    f"{start} bad cksum (got {second:02x}{first ^ 1:02x} want {second:02x}{first:02x})",
                    f"{start} bad cksum (got {second ^ 1:02x}{first:02x} want {second:02x}{first:02x})",
                    f"{start} unsupported version 2 /490001 opt (99) too long"], "-v")


if __name__ == "__main__":
    unittest.main()
