import struct
import unittest

from packets import decode, ethernet, ip, llc, udp

HOST, PEER = "192.0.2.1", "192.0.2.2"  # reserved for documentation: no network has names for them
PACKET = ip(17, udp(5000, 6000, b"abc"), HOST, PEER)
LINE = f"{HOST}.5000 > {PEER}.6000: udp 3"
FDDI, PPP, LOOPBACK = 10, 9, 0
SOURCE_TEXT, DESTINATION_TEXT = "2:0:0:0:0:1", "2:0:0:0:0:2"
ENDS = f"{SOURCE_TEXT} {DESTINATION_TEXT}"


def row(offset, data):
    text = "".join(chr(byte) if 32 <= byte < 127 else "." for byte in data)
    return f"\n{offset:04X}    " + "".join(f"{byte:02X} " for byte in data).ljust(49) + text


class Links(unittest.TestCase):
    maxDiff = None

    def check(self, cases, *options, **fields):
        for frame, text in cases:
            with self.subTest(frame=frame.hex(), options=options):
                self.assertEqual(decode([frame], *options, **fields), text + "\n")

    def test_undecoded_ethernet_frames_show_header_and_dump(self):
        data = b"\x80sixteen bytes.\n" b"four"
        frame = ethernet(0x6004, data)
        dump = row(0, data[:16]) + row(16, data[16:])
        self.check([(frame, f"{ENDS} lat 34: {dump}")])
        self.check([(frame, f"{ENDS} 6004 34: {dump}")], "-n")
        self.check([(frame, f"{ENDS} lat 34: {dump}")], "-e")
        self.check([(frame, f"{ENDS} lat 34: {dump}")], "-x")
        self.check([(frame, f"{ENDS} 34: ")], "-q")
        self.check([(frame[:13], "[|ether]")])

    def test_a_length_is_below_1500(self):
        self.check([(ethernet(1499, b"\x42\x42"), f"[|llc]{row(0, b'BB')}{ENDS} 05db 2: {row(0, b'BB')}"),
                    (ethernet(1500, b"\x42\x42"), f"{ENDS} 05dc 16: {row(0, b'BB')}")], "-n")

    def test_dump_follows_a_decoded_packet(self):
        self.check([(ethernet(0x800, PACKET), LINE + row(0, PACKET[:16]) + row(16, PACKET[16:]))], "-nx")

    def test_llc(self):
        data = row(0, b"data")
        snap = b"\xaa\xaa\x03\0\0\0"
        self.check([
            (llc(b"\x42\x43\x03data"), f"{SOURCE_TEXT} > {DESTINATION_TEXT} 802.1d ui/R len=4{data}"),
            (llc(b"\x42\x06\x13data"),
             f"{SOURCE_TEXT} ip-sap > {DESTINATION_TEXT} 802.1d ui/P len=4{data}"),
            (llc(snap + b"\x08\0" + PACKET), LINE),
            (llc(snap), f"[|llc-snap]{row(0, snap)}{ENDS} 0006 6: {row(0, snap)}"),
        ])
        self.check([
            (llc(b"\x10\x10\xbf\x81\x01\x07"), f"{ENDS} 0006 20: sap 10 xid/P: 01 07 len=0"),
            (llc(b"\x10\x10\x09\x09"), f"{ENDS} 0004 18: sap 10 rnr (r=4,P) len=0"),
            (llc(b"\x10\x11\x06\x09"), f"{ENDS} 0004 18: sap 10 I (s=3,r=4,F) len=0"),
            (llc(b"\x10\x12\x37"), f"{ENDS} 0003 17: sap 12 > sap 10 27/P len=0"),
            (llc(b"\x10\x10\x06"), f"{ENDS} 0003 17: sap 10 [|llc]"),
        ], "-e")

    def test_fddi(self):
        header = bytes.fromhex("40000000004080000000" "0080")  # 2:0:0:0:0:2 and 1:0:0:0:0:1, with reversed bits
        snap = b"\xaa\xaa\x03\0\0\0\x08\0"
        self.check([
            (b"\x54" + header + snap + PACKET, f"async4 1:0:0:0:0:1 {DESTINATION_TEXT} 52: {LINE}"),
            (b"\x41" + header,
             f"info 1:0:0:0:0:1 {DESTINATION_TEXT} 13: <SMT printer not yet implemented>"),
            (b"\xc2" + header + b"BB", f"beacon 1:0:0:0:0:1 {DESTINATION_TEXT} 15: {row(0, b'BB')}"),
            (b"\x54" + header[:-1], "[|fddi]"),
        ], "-e", link_type=FDDI)
        self.check([(b"\x99" + header, f"99 1:0:0:0:0:1 {DESTINATION_TEXT} 0: ")], link_type=FDDI)

    def test_ppp(self):
        frame = b"\x01\x03\x00\x21" + PACKET
        self.check([(frame, f"O   35 03 0021: {LINE}"), (frame[:3], "[|ppp]")], "-e", link_type=PPP)

    def test_loopback(self):
        for family, word in [(2, "ip: "), (6, "ns: "), (30, "AF 30: ")]:
            self.check([(struct.pack("=I", family) + PACKET, word + LINE)], "-e", link_type=LOOPBACK)
        self.check([(b"\x02\0", "[|null]")], link_type=LOOPBACK)


if __name__ == "__main__":
    unittest.main()
