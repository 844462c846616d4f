import unittest

from koda_object import ABSOLUTE, COMMON, UNDEFINED, assemble, text_of

R_386_32, R_386_PC32 = 1, 2

LABELS = [
    # 1b is the last label 1, 1f the next.
    ("1: .byte 1\n1: .long 1b-., 1f-.\n1:", "01" "00000000" "04000000"),
    ("0: .byte 1\n.byte .-0b\n.byte 0f-.\n0:", "010101"),
    # 1$ is valid until the next ordinary label.
    ("1$: .byte 1$-.\nb: .byte 1$-.\n1$:", "0001"),
    ("10$: .byte 1\n5$: .byte 10$-.\n12$: 1: .byte .-10$, .-5$\nb: .byte 10$-.\n10$:", "01ff020201"),
    ("x = 5\n.byte x\nx = x+1\n.byte x\n.set x,9\n.byte x\ny==x\n.byte y", "05060909"),
    (".byte y-1\ny = x+2\nx = 5", "06"),
    (". = 2\n.byte 1\n.set .,5\n.byte 2", "0000010000" "02"),
    (".struct 4\na: .long 0\nb: .byte 0\n.align 4\nc:\n.text\n.byte a,b,c", "04080c"),
    (".text 2\n.byte 2\n.text 1\n.byte 1\n.text 2\n.byte 3\n.text -1\n.byte 9", "09010203"),
    (".data\n.previous\n.byte 1", "01"),
    (".bss\n.previous\n.byte 1\n.struct 0\n.previous\n.byte 2", "0102"),
    # If a symbol is set several times, each use gets the value at that point.
    ("x = a\n.byte x-s\nx = b\n.byte x-s\ns: a: nop\nb:", "000190"),
    ("s: p = s\n.rept 3\n.byte p-s\np = p+8\n.endr", "000810"),
    # Uses before the first setting of a symbol get its last value.
    ("s: .byte n, x-s\nn = 0\nx = s\n.irp i,1,2\n.byte x-s\nx = x+\\i\nn = n+1\n.endr", "02030001"),
    # A distance is known at once, even for .rept, if everything in between has a fixed size.
    ("a: .ascii \"12345\"\n.fill 2,2\nlen = .-a\n.rept len-7\n.byte len\n.endr\naddl $len,%eax",
     "3132333435" "00000000" "0909" "83c009"),
]


class Objects(unittest.TestCase):
    def test_labels_and_locations(self):
        for source, expected in LABELS:
            with self.subTest(source):
                self.assertEqual(text_of(self, source + "\n"), expected)

    def test_listings_do_not_change_objects(self):
        source = "".join('s%d: .ascii "%s"\nlen = . - s%d\n.byte len\n' % (n, "x" * (n % 13 + 3), n)
                         for n in range(1000))
        expected = "".join("78" * length + "%02x" % length for length in (n % 13 + 3 for n in range(1000)))
        for options in [], ["-al=/dev/null"]:
            with self.subTest(options):
                self.assertEqual(text_of(self, source, *options), expected)

    def test_sections(self):
        result = assemble('.section one,"aw"\n.byte 1\n.section two,"ax",@progbits\n.byte 1\n'
                          '.section four,"",@progbits\n'
                          '.section three,"aw",@nobits\n.space 8\n'
                          '.section .rodata\n.byte 1\n.section .note,"a"\n.byte 1\n.ident "koda"\n'
                          '.bss\n.space 3\n.section one\n.byte 2\n')
        self.assertEqual(result.messages, [])
        expected = {
            ".text": ("progbits", "ax", 0), ".data": ("progbits", "wa", 0), ".bss": ("nobits", "wa", 3),
            "four": ("progbits", "", 0), "one": ("progbits", "wa", 2), "two": ("progbits", "ax", 1), "three": ("nobits", "wa", 8),
            ".rodata": ("progbits", "a", 1), ".note": ("note", "a", 1),
            ".comment": ("progbits", "", 6)}
        found = {name: (s.kind, s.flags, s.size) for name, s in result.object.sections.items()}
        self.assertEqual({name: found[name] for name in expected}, expected)
        self.assertEqual(result.object.sections[".comment"].data, b"\0koda\0")

    def test_version_notes(self):
        result = assemble('.version "abcd"\n.version "abc"\n')
        self.assertEqual(result.object.sections[".note"].data.hex(),
                         "080000000000000001000000" "6162636400000000" "040000000000000001000000" "61626300")

    def test_symbols(self):
        result = assemble("""
            .file "a.c"
            .globl f, late, alias
            .type f,@function
            .p2align 4
        f:  nop
            .p2align 3
            .size f,.-f
            alias = f
            .type d,@object
            .size d,8
            .data
        d:  .long 0, ext
        .L1: .long .L1
        late:
            .weak w
            .comm c,10,4
            .lcomm l,6
            .local k
            .comm k,12,8
            n = 7
            .symver f,f@@V2
        """)
        self.assertEqual(result.messages, [])
        symbols = result.object.symbols
        expected = {
            "a.c": (ABSOLUTE, 0, 0, "local", "file"), "f": (".text", 0, 8, "global", "function"),
            "alias": (".text", 0, 8, "global", "function"), "d": (".data", 0, 8, "local", "object"),
            "late": (".data", 12, 0, "global", ""), "ext": ("", 0, 0, "global", ""),
            "w": ("", 0, 0, "weak", ""), "c": (COMMON, 4, 10, "global", "object"),
            "l": (".bss", 12, 6, "local", ""), "k": (".bss", 0, 12, "local", "object"),
            "n": (ABSOLUTE, 7, 0, "local", ""), "f@@V2": (".text", 0, 8, "global", "function")}
        self.assertEqual({name: symbols.get(name) for name in expected}, expected)
        self.assertNotIn(".L1", symbols)

    def test_labels_in_a_common_section(self):
        result = assemble(".common c,8\na: .ds.b 3\nb: .ds.w 2\n.text\n.long a, b+1\n", "-M")
        self.assertEqual(result.object.symbols["c"][:3], (COMMON, 8, 8))
        self.assertEqual(result.object.text.hex(), "0000000005000000")
        self.assertEqual([name for _, _, name in result.object.relocations[".text"]], ["c", "c"])

    def test_relocations_name_sections_or_symbols(self):
        result = assemble("""
            .globl g
        s:  .long s+1, g+2, ext+3, d+4, e, t-s
        g:  nop
        t:  e = ext + 5
            .data
            .long 0
        d:  .long same
            same = ext
            .comm c,8
            place = c
            .long place
            place = place + 4
            .long place
        """)
        text = result.object.text
        self.assertEqual([(at, kind, name, int.from_bytes(text[at:at + 4], "little"))
                          for at, kind, name in result.object.relocations[".text"]],
                         [(0, R_386_32, ".text", 1), (4, R_386_32, "g", 2), (8, R_386_32, "ext", 3),
                          (12, R_386_32, ".data", 8), (16, R_386_32, "ext", 5)])
        self.assertEqual(result.object.relocations[".data"], [(4, R_386_32, "ext"), (8, R_386_32, "c"), (12, R_386_32, "c")])
        self.assertEqual(result.object.sections[".data"].data[8:].hex(), "0000000004000000")


if __name__ == "__main__":
    unittest.main()
