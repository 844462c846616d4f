import socket
import struct
import unittest

from packets import DESTINATION, HOST, PEER, SOURCE, decode, ip_frame, udp_frame

inet = socket.inet_aton


def without_ip_details(line):
    return line.split(" (ttl")[0]


class Applications(unittest.TestCase):
    maxDiff = None

    def check(self, source_port, destination_port, cases, *options):
        """Each case has the datagram's data, and the text after source and destination."""
        frames = [udp_frame(source_port, destination_port, data) for data, _ in cases]
        ends = f"{HOST}.{source_port} > {PEER}.{destination_port}:"
        lines = [without_ip_details(line) for line in decode(frames, "-n", *options).splitlines()]
        self.assertEqual(lines, [ends + text for _, text in cases])

    def test_domain(self):
        def message(flags, counts, body=b"", number=9):
            return struct.pack(">HH4H", number, flags, *counts) + body

        question = b"\3www\2\x1b\xff\0\0\1\0\1"  # with an escape character in a label
        answer = b"\xc0\x0c\0\1\0\1\0\0\0\0\0\4" + inet("1.2.3.4")
        alias = b"\xc0\x0c\0\5\0\1\0\0\0\0\0\6\3ftp\xc0\x10"
        exchange = b"\xc0\x0c\0\x0f\0\1\0\0\0\0\0\4\0\5\xc0\x0c"
        loop = b"\xc0\x0c\0\2\0\1\0\0\0\0\0\2\xc0\x24"  # the last two bytes are a pointer to themselves
        self.check(5000, 53, [
            (message(0x0100, (1, 0, 0, 0), question), " 9+ A? www.^[M-^?. (24)"),
            (message(0, (1, 0, 0, 0), b"\0\0\2\0\3"), " 9 NS(Class 3)? . (17)"),
            (message(0x0920, (0, 2, 1, 0)), " 9 inv_q+ [b2&3=0x920] [2a] [1n] (12)"),
            (message(0x8580, (1, 2, 3, 4), question + answer), " 9* 2/3/4 A 1.2.3.4 (40)"),
            (message(0x8180, (2, 1, 0, 0), question * 2 + answer), " 9 [2q] 1/0/0 A 1.2.3.4 (52)"),
            (message(0x8203, (1, 1, 0, 0), question + alias),
             " 9 NXDomain-| 1/0/0 CNAME ftp.^[M-^?. (42)"),
            (message(0x8180, (1, 1, 0, 0), question + exchange), " 9 1/0/0 MX www.^[M-^?. 5 (40)"),
            (message(0x8180, (1, 1, 0, 0), question + loop), " 9 1/0/0 NS [|domain] (38)"),
            (message(0x0100, (1, 0, 0, 0), question)[:20], " 9+ [|domain] (20)"),
            (b"\0\1", " [|domain]"),
        ])

    def test_tftp(self):
        self.check(5000, 69, [
            (b"\0\1boot\x07\0octet\0", ' 14 RRQ "boot^G"'),
            (b"\0\2boot", ' 6 WRQ "boot"[|tftp]'),
            (b"\0\3\0\7data", " 8 DATA block 7"),
            (b"\0\4\0\7", " 4 ACK"),
            (b"\0\5\0\1none\0", ' 9 ERROR ENOTFOUND "none"'),
            (b"\0\x09", " 2 tftp-#9"),
            (b"\0", " 1 [|tftp]"),
        ])

    def test_bootp(self):
        def message(operation, hardware=SOURCE, name=b"", file=b"", vendor=bytes(64), head=b"\1\6\0"):
            return (bytes([operation]) + head + struct.pack(">IHH", 0xbeef, 3, 0) + inet("0.0.0.0") +
                    inet("10.0.0.5") + inet("10.0.0.6") + inet("0.0.0.0") + hardware.ljust(16, b"\0") +
                    name.ljust(64, b"\0") + file.ljust(128, b"\0") + vendor.ljust(64, b"\0"))

        numbers = " xid:0xbeef secs:3 Y:10.0.0.5 S:10.0.0.6"
        options = (b"\x63\x82\x53\x63" b"\1\4\xff\xff\0\0" b"\2\4\0\0\1\0" b"\0" b"\x0c\2me" b"\x0d\2\0\x10"
                   b"\x63\3\1\2\3" b"\3\5" + inet("1.2.3.4") + b"\1\xff")
        cmu = b"CMU\0" + struct.pack(">I", 3) + inet("255.0.0.0") + inet("1.2.3.4") + inet("1.1.1.1")
        self.check(68, 67, [
            (message(1), numbers),
            (message(1, DESTINATION, b"srv", b"vmunix"),
             f'{numbers} ether 2:0:0:0:0:2 sname "srv" file "vmunix"'),
            (message(2, SOURCE), f" (reply){numbers} ether 2:0:0:0:0:1"),
            (message(9, head=b"\6\2\1"), f" bootp-#9 htype-#6 hlen:2 hops:1{numbers}"),
            (message(1, vendor=options), f'{numbers} vend-rfc1048 SM:255.255.0.0 TZ:256 HN:"me" BS:16 '
                                         "T99:1.2.3 DG:1.2.3.4[len 5]"),
            (message(1, vendor=b"\x63\x82\x53\x63\x0c\x50"), f"{numbers} vend-rfc1048 HN: [|bootp]"),
            (message(1, vendor=cmu), f"{numbers} vend-cmu F:0x3 DG:1.2.3.4 SM:255.0.0.0 NS1:1.1.1.1"),
            (message(1, vendor=b"abcd"), f"{numbers}vend-#0x61626364"),
            (message(1, name=b"server")[:48], f'{numbers} sname "serv"[|bootp]'),
            (message(1)[:16], " xid:0xbeef secs:3 [|bootp]"),
        ])
        self.check(9, 67, [(message(1), f" (request){numbers}")])

    def test_rip(self):
        def entry(address, port=0, metric=1):
            return struct.pack(">HH4s8sI", 2, port, inet(address), b"", metric)

        odd = struct.pack(">H14sI", 5, bytes(range(14)), 2)
        head = b"\2\1\0\0"
        self.check(520, 520, [
            (head + entry("10.1.0.0") + entry("10.2.0.0", 9, 16),
             " rip-resp 2: 10.1.0.0(1) 10.2.0.0 [port 9](16)"),
            (head + entry("10.1.0.0") + odd + b"abcdef",
             " rip-resp 2[50]: 10.1.0.0(1) [family 5: 0001 0203 0405 0607 0809 0a0b 0c0d](2)[|rip]"),
            (b"\1\2\0\0" + odd, " rip-req 24 [vers 2]"),
            (b"\3\1\0\0log\n\0", ' rip-traceon 9: "log^J"'),
            (b"\x09\1\0\0", " rip-9 ?? 4"),
            (b"\2\1", ""),
        ])
        self.check(520, 9, [(head, " udp 4")])

    def test_ntp(self):
        def message(first=0x23, stratum=1, reference=b"GPS\0"):
            times = [(1, 0), (10, 0x80000000), (10, 0), (12, 0x40000000)]
            return (bytes([first, stratum, 6, 0xfa]) +
                    struct.pack(">HHHH", 0xffff, 0x8000, 2, 0) + reference +
                    b"".join(struct.pack(">II", *time) for time in times))

        self.check(123, 123, [(message(), " v4 client strat 1 poll 6 prec -6"),
                              (message(0x5c)[:40], " [len=40] v3 +1s server strat 1 poll 6 prec -6")])
        details = "dist -1.500000 disp 2.000000 ref"
        self.check(123, 123, [
            (message(), f" v4 client strat 1 poll 6 prec -6 {details} GPS@1.000000000 orig 10.500000000"
                        " rec -0.500000000 xmt +1.750000000"),
            (message(stratum=2, reference=inet("1.2.3.4"))[:40],
             f" [len=40] v4 client strat 2 poll 6 prec -6 {details} 1.2.3.4@1.000000000 orig 10.500000000"
             " rec -0.500000000 [|ntp]"),
            (message(stratum=62, reference=inet("1.2.3.4")),
             f" v4 client strat 62 poll 6 prec -6 {details} 1.2.3.4 INFO_QUERY"),
        ], "-v")

    def test_conferences(self):
        def board(kind, body=b"", flag=0):
            return bytes(10) + bytes([kind, flag]) + body

        def words(*values):
            return b"".join(inet(value) if isinstance(value, str) else struct.pack(">I", value)
                            for value in values)

        rectangle, hole = b"\0\0\0\0\0\2\0\2ab\0\0", b"\0\0\0\0\0\4\0\x0f" + words(2)
        page = words(5, "1.1.1.1", 7)
        self.check(4567, 4567, [
            (board(4, flag=1), "* wb-kill"),
            (board(0, words("1.1.1.1", 5, 10, 13) + rectangle + hole + rectangle),
             " wb-dop: 1.1.1.1:5<10:13> < RECT HOLE2 RECT >"),
            (board(1, page + page + words(1, "2.2.2.2", 3) + b"me\0"),
             ' wb-id: 5/1.1.1.1:7 (max 5/1.1.1.1:7) "me"<2.2.2.2:3>'),
            (board(1, page + page + words(1)), " truncated-wb-id!"),
            (board(2, words("1.1.1.1", "2.2.2.2", 7, 1, 2)),
             " wb-rreq: please repair 1.1.1.1 2.2.2.2:7<1:2>"),
            (board(5, page + words(0)), " wb-preq: need 5/1.1.1.1:7"),
            (board(7, words(1) + page + words(2, "1.1.1.1", 1, "2.2.2.2", 2)),
             " wb-prep: 5/1.1.1.1:7<1.1.1.1:1,2.2.2.2:2>"),
            (board(9), " wb-9!"),
            (b"short", " truncated-wb!"),
        ])
        self.check(9, 3456, [(words(0x03810009, 77), " udp/vat 0 c9 77* f1 s3"),
                             (words(0x10050000), " udp/vt 4 5 / 4")])
        options = words(0x80df0007, 99, 0x80010000, 0xabcd0000)
        self.check(1, 2, [(options, " udp/rtp 8 c31 +* 7 0xabcd 99"),
                          (words(0x80800007, 99), " udp/rtp 0 c0 + 7 99")], "-T", "RTP", "-v")


class Calls(unittest.TestCase):
    """NFS: replies are decoded with the requests before them."""
    maxDiff = None
    HANDLE = bytes.fromhex("0000051e" "00000001" "00000002" "00000003") + bytes(16)  # device 5,30 and file 3
    NAME = b"\0\0\0\3a\nb\0"

    def call(self, procedure, arguments, number=0xabc, version=2):
        return udp_frame(1000, 2049, struct.pack(">10I", number, 0, 2, 100003, version, procedure, 0, 0, 0, 0) +
                         arguments)

    def reply(self, results, number=0xabc, accepted=0):
        return udp_frame(2049, 1000, struct.pack(">6I", number, 1, 0, 0, 0, accepted) + results,
                         source=PEER, destination=HOST)

    def test_requests_and_replies(self):
        attributes = struct.pack(">17I", 1, 0o100644, 1, 10, 20, 300, 512, 5, 1, 6, 7,
                                 8, 9, 10, 11, 12, 13)
        full = "nlink 1 rdev 5 fsid 6 nodeid 7 a/m/ctime 8.000009 10.000011 12.000013 "
        plain = " REG 100644 ids 10/20 sz 300 "
        handle, status = " fh 5,30/3", bytes(4)
        entries = struct.pack(">III4sI", 1, 7, 2, b"..", 0x22) + struct.pack(">II", 0, 1)
        for procedure, arguments, request, results, answer in [
                (0, b"", " null", b"", " null"),
                (1, self.HANDLE, f" getattr{handle}", status + attributes, f" getattr{plain}"),
                (4, self.HANDLE + self.NAME, f' lookup{handle} "a^Jb"', status + self.HANDLE + attributes,
                 f" lookup{handle}{plain}{full}"),
                (4, self.HANDLE + self.NAME, f' lookup{handle} "a^Jb"', struct.pack(">I", 70),
                 " lookup ERROR: Stale file handle"),
                (5, self.HANDLE, f" readlink{handle}", status + self.NAME, ' readlink "a^Jb"'),
                (6, self.HANDLE + struct.pack(">III", 4096, 512, 0), f" read{handle} 512 bytes @ 4096",
                 status + attributes, f" read{plain}{full}"),
                (8, self.HANDLE + struct.pack(">IIII", 1, 2, 3, 4), f" write{handle} 4 (3) bytes @ 2 (1)",
                 struct.pack(">I", 28), " write ERROR: No space left on device"),
                (11, (self.HANDLE + self.NAME) * 2, f' rename{handle} "a^Jb" ->{handle} "a^Jb"', status,
                 " rename"),
                (13, self.HANDLE + self.NAME * 2, f' symlink{handle} "a^Jb" -> "a^Jb"', status,
                 " symlink"),
                (16, self.HANDLE + struct.pack(">II", 9, 800), f" readdir{handle} 800 bytes @ 9",
                 status + entries, " readdir offset 22 size 20 eof"),
                (17, self.HANDLE, f" statfs{handle}", status + struct.pack(">5I", 1, 2, 3, 4, 5),
                 " statfs tsize 1 bsize 2 blocks 3 bfree 4 bavail 5"),
                (7, b"", " proc-7", status, " proc-7"),
                (1, self.HANDLE[:8], " getattr [|nfs]", status, " getattr [|nfs]")]:
            with self.subTest(request):
                options = ["-vv"] if full in answer else []
                output = decode([self.call(procedure, arguments), self.reply(results)], "-n", *options)
                lines = [without_ip_details(line) for line in output.splitlines()]
                self.assertEqual(lines, [
                    f"{HOST}.abc > {PEER}.801: {40 + len(arguments)}{request}",
                    f"{PEER}.801 > {HOST}.abc: reply ok {24 + len(results)}{answer}"])

    def test_other_versions(self):
        output = decode([self.call(14, b"", version=3), self.reply(bytes(4))], "-n")
        self.assertEqual(output, f"{HOST}.abc > {PEER}.801: 40 v3 proc-14\n{PEER}.801 > {HOST}.abc: reply ok 28\n")

    def test_the_last_64_requests_are_remembered(self):
        frames = [self.call(0, b"", number) for number in range(65)]
        frames += [self.reply(b"", number) for number in (0, 1, 64)] + [self.reply(b"", 2, accepted=3)]
        replies = decode(frames, "-n").splitlines()[65:]
        self.assertEqual([line.split(": ")[1] for line in replies],
                         ["reply ok 24", "reply ok 24 null", "reply ok 24 null",
                          "reply ok 24 PROC_UNAVAIL"])

    def test_handles_of_all_servers(self):
        cases = [
            ("0000000000000607" "00000000" "00000009", "6,7/9"),
            ("0000050600080000" "00000009" "00000000", "5,6/9"),
            ("0102030400000000" "0c000000" "09000000", f"{0x04030201 >> 20},{0x30201}/9"),
            ("0102000009000000", "2,1/9"),
            ("0102030400000001" "000a0000" "00000009", f"{0x102 >> 2},{0x20304}/9"),
            ("0102030400000000" "000a0000" "00000009", f"1,{0x20304}/9"),
            ("01" + b"DISK A".hex() + "00" * 15 + "0102" "0000" "0403", f"DISK/{0x04030201}"),
            ("0102030401", "Unknown/1"),
        ]
        frames = [self.call(1, bytes.fromhex(text).ljust(32, b"\0")) for text, _ in cases]
        lines = decode(frames, "-n").splitlines()
        self.assertEqual([line.split(" fh ")[1] for line in lines], [shown for _, shown in cases])

    def test_port_mapper(self):
        frame = udp_frame(1000, 111, struct.pack(">6I", 0xabc, 0, 2, 100000, 2, 3))
        self.assertEqual(decode([frame], "-n", "-T", "rpc"), f"{HOST}.abc > {PEER}.6f: 24 getport\n")


def element(tag, *parts):
    content = b"".join(parts)
    return bytes([tag, len(content)]) + content


def snmp(pdu, *fields, community=b"public", version=b"\0"):
    return element(0x30, element(2, version), element(4, community), element(pdu, *fields))


def bindings(*pairs):
    return element(0x30, *(element(0x30, element(6, name), value) for name, value in pairs))


class Management(unittest.TestCase):
    maxDiff = None
    GET, RESPONSE, TRAP = 0xa0, 0xa2, 0xa4
    DESCRIPTION, VENDOR = b"\x2b\6\1\2\1\1\1\0", b"\x2b\6\1\4\1\x82\x37\1"
    NULL = b"\5\0"

    def check(self, cases, *options):
        frames = [udp_frame(5000, 161, data) for data, _ in cases]
        lines = decode(frames, *options).splitlines()
        self.assertEqual([line.split(": ", 1)[1] for line in lines],
                         [text for _, text in cases])

    def numbers(self, *values):
        return b"".join(element(2, bytes([value])) for value in values)

    def test_snmp(self):
        get = snmp(self.GET, self.numbers(1, 0, 0), bindings((self.DESCRIPTION, self.NULL)))
        two = [(self.DESCRIPTION, element(4, b"a\nb")), (self.VENDOR, element(0x41, b"\xff"))]
        failed = bindings((self.DESCRIPTION, self.NULL), (self.VENDOR, self.NULL))
        self.check([
            (get, "GetRequest(25) system.sysDescr.0"),
            (snmp(self.GET, self.numbers(1, 0, 0), bindings((self.VENDOR, self.NULL)),
                  community=b"se\x1bcret"),
             "C=se^[cret GetRequest(25) E:311.1"),
            (snmp(self.RESPONSE, self.numbers(1, 0, 0), bindings(*two)),
             'GetResponse(43) system.sysDescr.0="a^Jb" E:311.1=255'),
            (snmp(self.RESPONSE, self.numbers(1, 2, 2), failed), "GetResponse(39) noSuchName@2 E:311.1"),
            (snmp(self.RESPONSE, self.numbers(1, 0, 0),
                  bindings((self.DESCRIPTION, element(4, b"\0\xff")),
                           (b"\x2a\3", element(0x40, b"\1\2\3\4")),
                           (b"\x2a\3\4", self.numbers(0x80)))),
             "GetResponse(49) system.sysDescr.0=00_ff .iso.2.3=[1.2.3.4] .iso.2.3.4=-128"),
            (snmp(self.TRAP, element(6, self.VENDOR), element(0x40, b"\1\2\3\4"), self.numbers(6, 5),
                  element(0x43, b"\1\0"), bindings()),
             "Trap(28) E:311.1 [1.2.3.4] enterpriseSpecific s=5 256"),
            (snmp(self.GET, version=b"\1"), "[version(1)!=0]"),
            (get + b"more", "[4 extra after iSEQ]GetRequest(25) system.sysDescr.0"),
            (element(2, b"\5"), "[!init SEQ]5"),
            (b"\x30\x09ab", "[len2<asnlen9]"),
            (snmp(self.GET, element(4, b"x")), 'GetRequest(3)[reqId!=INT]"x"'),
        ])

    def test_cut_messages(self):
        message = snmp(self.GET, self.numbers(1, 0, 0), bindings((self.DESCRIPTION, self.NULL)))
        frame = udp_frame(5000, 161, message)
        output = decode([frame[:-3]], "-n", lengths=[len(frame)])
        self.assertEqual(output,
                         f"{HOST}.5000 > {PEER}.161: GetRequest(22) .iso.org.dod.internet.mgmt.mib-2."
                                 "system.sysDescr[|snmp]\n")


class Routing(unittest.TestCase):
    maxDiff = None

    def check(self, protocol, cases, *options):
        frames = [ip_frame(protocol, data) for data, _ in cases]
        lines = [without_ip_details(line) for line in decode(frames, "-n", *options).splitlines()]
        self.assertEqual(lines, [f"{HOST} > {PEER}:{text}" for _, text in cases])

    def test_egp(self):
        def message(kind, code=0, status=0, body=b"", version=2):
            return bytes([version, kind, code, status]) + struct.pack(">HHH", 0, 100, 7) + body

        update = (b"\1\1" + inet("10.0.0.0") + b"\0\0\1\2" b"\0\1\x0b" b"\3\2\x80\1\xc0\1\2" b"\0\0\2\0")
        self.check(8, [
            (message(3, 0, 1, b"\0\x1e\0\x78"),
             " egp: as:100 seq:7 acquire request active_mode hello:30 poll:120"),
            (message(3, 3, 5), " egp: as:100 seq:7 acquire cease going_down"),
            (message(5, 1, 1), " egp: as:100 seq:7 i-h-u state:up"),
            (message(2, 0, 9, b"\0\0" + inet("10.0.0.0")),
             " egp: as:100 seq:7 poll [status 9] net:10.0.0.0"),
            (message(1, 0, 0x81, update),
             " egp: as:100 seq:7 update unsolicited state:up 10.0.0.0 int 1 ext 1"
             " int 10.0.0.1 (d0: 11.0.0.0, d3: 128.1.0.0 192.1.2.0) ext 10.0.0.2 ()"),
            (message(8, 0, 0, b"\0\2"),
             " egp: as:100 seq:7 error state:indeterminate bad_EGP_data_field_format"),
            (message(3, version=3), " egp: [version 3]"),
            (message(9)[:9], " egp: [|egp]"),
        ], "-v")

    def ospf(self, kind, body, router=HOST, area="0.0.0.0", authentication=0, secret=b"", length=None):
        return (struct.pack(">BBH4s4sHH8s", 2, kind, length or 24 + len(body), inet(router), inet(area),
                            0, authentication, secret) + body)

    def lsa(self, kind, body):
        return struct.pack(">HBB4s4sIHH", 3723, 2, kind, inet("1.1.1.1"), inet("2.2.2.2"), 0x8000000a, 0,
                           20 + len(body)) + body

    HELLO = inet("255.255.255.0") + struct.pack(">HBBI", 10, 6, 1, 40) + inet("3.3.3.3") + bytes(4)

    def test_ospf(self):
        self.check(89, [
            (self.ospf(1, self.HELLO), " OSPFv2-hello 44: backbone dr 3.3.3.3"),
            (self.ospf(1, self.HELLO, "9.9.9.9", "0.0.0.1"),
             " OSPFv2-hello 44: rtrid 9.9.9.9 area 0.0.0.1 dr 3.3.3.3"),
            (self.ospf(1, self.HELLO, length=45), " OSPFv2-hello 44: ??len 45??"),
            (self.ospf(1, self.HELLO, length=23), " OSPFv2-hello 44: ??len 23??"),
            (self.ospf(2, b"\0\0\2\7" + struct.pack(">I", 0xab)),
             " OSPFv2-dd 32: backbone E I/M/MS S AB"),
        ])

    def test_verbose_ospf(self):
        def link(kind, entries=b""):
            return inet("4.4.4.4") + inet("5.5.5.5") + bytes([kind, len(entries) // 4, 0, 9]) + entries

        mask = inet("255.0.0.0")
        start, head = " OSPFv2-ls_upd", " { E S 8000000A age 1:02:03"
        cases = [(self.ospf(4, struct.pack(">I", 1) + self.lsa(kind, body)), text)
                 for kind, body, text in [
            (1, b"\3\0\0\2" + link(3) + link(4, b"\x08\0\0\5"),
             " rtr 2.2.2.2  B/E { net 4.4.4.4 mask 5.5.5.5 tos 0 metric 9 }"
             " { virt nbrid 4.4.4.4 if 5.5.5.5 tos 0 metric 9 tos 8 metric 5 } }"),
            (2, mask + inet("6.6.6.6"), " net dr 2.2.2.2 if 1.1.1.1 mask 255.0.0.0 rtrs 6.6.6.6 }"),
            (3, mask + b"\0\0\1\0", " sum 1.1.1.1 abr 2.2.2.2 mask 255.0.0.0 tos 0 metric 256 }"),
            (5, mask + b"\x80\0\0\1" + bytes(4) + inet("7.7.7.7"),
             " ase 1.1.1.1 asbr 2.2.2.2 mask 255.0.0.0 type 2 tos 0 metric 1 tag 7.7.7.7 }"),
            (6, b"\0\0\0\1" + mask, " group 1.1.1.1 rtr 2.2.2.2 rtr rtrid 255.0.0.0 }"),
        ]]
        self.check(89, [(data, f"{start} {len(data)}: backbone{head}{text}") for data, text in cases] + [
            (self.ospf(1, self.HELLO + inet("8.8.8.8"), authentication=1, secret=b"password"),
             " OSPFv2-hello 48: backbone auth 'password' E/MC mask 255.255.255.0 int 10 pri 1 dead 40"
             " dr 3.3.3.3 nbrs 8.8.8.8"),
            # The 16 bytes after the packet are a digest, not neighbours.
            (self.ospf(1, self.HELLO + bytes(16), authentication=2, length=44),
             " OSPFv2-hello 60: backbone ??authtype-2?? E/MC mask 255.255.255.0 int 10 pri 1 dead 40"
             " dr 3.3.3.3 nbrs"),
            (self.ospf(3, struct.pack(">I", 5) + inet("1.1.1.1") + inet("2.2.2.2")),
             " OSPFv2-ls_req 36: backbone { ase 1.1.1.1 asbr 2.2.2.2 }"),
            (self.ospf(5, self.lsa(3, b"")), " OSPFv2-ls_ack 44: backbone { E S 8000000A age 1:02:03"
                                             " sum 1.1.1.1 abr 2.2.2.2 }"),
            (self.ospf(5, self.lsa(9, b"")), " OSPFv2-ls_ack 44: backbone { ??LS type 9?? }"),
        ], "-v")


if __name__ == "__main__":
    unittest.main()
