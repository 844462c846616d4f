import struct
import subprocess
import unittest

from collection import program
from koda_object import assemble

SOURCE = """\t.title "the title"
\t.sbttl "more"

# a comment
start:\tmovl\t$1,%eax
\t.byte 1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22
\t.nolist
\tnop
\t.list
\t.byte 256
\t.size start,4
\t.if 0
\tnop
\t.endif
\t.eject
\tcall ext
"""
LINES = """\
   1              \t\t.title "the title"
   2              \t\t.sbttl "more"
   3              \t
   4              \t# a comment
   5 0000 B8010000 \tstart:\tmovl\t$1,%eax
   5      00
   6 0005 01020304 \t\t.byte 1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22
   6      05060708 
   6      090A0B0C 
   6      0D0E0F10 
   6      11121314 
   9              \t\t.list
  10 001c 00       \t\t.byte 256
****  Warning:Value 0x100 truncated to 0x0.
"""
HEADER = "VASK LISTING a.s \t\t\tpage %d\nthe title\nmore\n"


class Listing(unittest.TestCase):
    def test_pages_and_symbols(self):
        self.assertEqual(assemble(SOURCE, "-a").output, HEADER % 1 + LINES + """\
  11              \t\t.size start,4
  12              \t\t.if 0
  13              \t\tnop
  14              \t\t.endif
  15              \t\t.eject
\f""" + HEADER % 2 + """\
  16 001d E8FCFFFF \t\tcall ext
  16      FF
\f""" + HEADER % 3 + """\
DEFINED SYMBOLS
                 a.s:5      .text:00000000 start

UNDEFINED SYMBOLS
.text
.data
.bss
ext
""")

    def test_suboptions(self):
        self.assertEqual(assemble(SOURCE, "-acdln").output, LINES + """\
  12              \t\t.if 0
  14              \t\t.endif
  15              \t\t.eject
  16 001d E8FCFFFF \t\tcall ext
  16      FF
""")

    def test_errors_hide_addresses(self):
        self.assertEqual(assemble("\tnop\n\tfoo\n", "-aln").output,
                         "   1 ???? 90       \t\tnop\n   2              \t\tfoo\n"
                         "****  Error:no such 386 instruction: `foo'\n")

    def test_messages_follow_their_lines(self):
        self.assertEqual(assemble(" .byte foo\nfoo=300\n .byte 300,400\n", "-aln").output, """\
   1 ???? 2C       \t .byte foo
****  Error:Value of 300 too large for field of 1 bytes at 0
   2              \tfoo=300
   3 ???? 2C90     \t .byte 300,400
****  Warning:Value 0x12c truncated to 0x2c.
****  Warning:Value 0x190 truncated to 0x90.
""")

    def test_files_included_twice(self):
        source = ' .include "x"\n .include "x"\n .macro m\n .endm\n'
        self.assertEqual(assemble(source, "-aln", files={"x": " nop\n .rept 0\n .endr\n"}).output, """\
   1              \t .include "x"
   1 0000 90       \t nop
   2              \t .rept 0
   3              \t .endr
   2              \t .include "x"
   1 0001 90       \t nop
   2              \t .rept 0
   3              \t .endr
   3              \t .macro m
   4              \t .endm
""")

    def test_write_errors(self):
        for place in "", "=/dev/full":
            with open("/dev/full", "w") as full:
                result = subprocess.run([program("koda"), "-o", "/dev/null", "-al" + place, "-"],
                                        input=b" nop\n", stdout=full, stderr=subprocess.PIPE)
            self.assertIn(b"error closing list file: ", result.stderr)
            self.assertEqual(result.returncode, 1)

    def test_high_level_source(self):
        source = '.stabs "h.c",100,0,0,x\nx: nop\n.stabn 68,0,2,y-x\ny: ret\n'
        self.assertEqual(assemble(source, "-ahln", files={"h.c": "first\nsecond\nthird\n"}).output, """\
   1              \t.stabs "h.c",100,0,0,x
   2 0000 90       \tx: nop
   1:h.c           **** first
   2:h.c           **** second
   3              \t.stabn 68,0,2,y-x
   4 0001 C3       \ty: ret
""")


class Stabs(unittest.TestCase):
    def test_entries(self):
        result = assemble('x: nop\n.stabs "one",100,1,2,x\n.stabn 68,0,5,7\n.stabd 68,0,6\n'
                          '.xstabs ".stab.x","two",36,0,0,1\n')
        self.assertEqual(result.messages, [])
        sections = result.object.sections
        strings = sections[".stabstr"].data
        header, *entries = struct.iter_unpack("<IBBHI", sections[".stab"].data)
        # The first entry describes the others: their number, and the size of their strings.
        self.assertEqual(header[1:], (0, 0, 3, len(strings)))
        self.assertEqual(strings[header[0]:], b"a.s\0")
        self.assertEqual(entries, [(1, 100, 1, 2, 0), (0, 68, 0, 5, 7), (0, 68, 0, 6, 1)])
        self.assertEqual(strings[:5], b"\0one\0")
        self.assertEqual([(at, name) for at, _, name in result.object.relocations[".stab"]],
                         [(20, ".text"), (44, ".text")])
        self.assertEqual(sections[".stab.xstr"].data, b"\0two\0a.s\0")


if __name__ == "__main__":
    unittest.main()
