import unittest

from koda_object import assemble, text_of

# Statements, and the bytes that they produce.
DATA = [
    # Integers and expressions.
    (".byte 1, -1, 255, 'a, '\\n", "01ffff610a"), (".byte '\\0', '\\033', '\\0", "001b00"),
    (".short 0x1234; .long 1<<2+1", "341205000000"),
    (".long 2+3*4, -1>>28, 7!3, 10%3, 1<2, 3>>1, 0x", "0e0000000f000000ffffffff01000000ffffffff0100000000000000"),
    (".quad 5000000000, -5000000000", "00f2052a01000000000efad5feffffff"),
    (".quad -1, 5-10, 4294967295, -3000000000",
     "ffffffffffffffff" "fbffffffffffffff" "ffffffff00000000" "00a22f4dffffffff"),
    (".octa 0x112233445566778899aabbccddeeff00", "00ffeeddccbbaa998877665544332211"),
    ("x=-1; .quad x; .long -2147483648%-1", "ffffffffffffffff00000000"),
    # Floating-point numbers are rounded; denormal ones have fewer bits.
    (".float 1.5, 0.1, -0, inf", "0000c03fcdcccc3d000000800000807f"),
    (".float 16777219, 16777219.0, 20.0", "0200804b" * 2 + "0000a041"),
    (".float 0f:3fc00000, 1e-45, 1.17549421e-38", "0000c03f01000000ffff7f00"),
    (".double 1.5, 0.1; .tfloat 1.5", "000000000000f83f9a9999999999b93f00000000000000c0ff3f"),
    (".double 4.9406564584124654e-324", "0100000000000000"),
    (".dcb.d 2, :3ff0000000000000; .dcb.w 2,-3", "000000000000f03f" * 2 + "fdff" * 2),
    # Strings.
    (r'.ascii "a\101\x41\\\"\n#/;", "b" <65>', "6141415c220a232f3b6241"),
    ('.asciz "a", "b"\n.string "c"', "610062006300"),
    ('.ascii "ab\\\ncd"', "61620a6364"),
    # Space.
    (".space 3, 7; .skip 1; .zero 2", "070707000000"),
    (".fill 2, 8, 258; .fill 1, 2, -1; .fill 2,,7", "0201000000000000" * 2 + "ffff" "0707"),
    (".space b-a; a: .byte 1; b: .org 5; .byte 2", "00010000" "0002"),
    ("a: jmp 1f; 1: hlt; .fill 5-(.-a),1,7; .fill 1+b-a,2; b=a+1; .byte 2", "eb00f4" "0707" "00000000" "02"),
    (".byte 1; .p2align 2,0,3; .byte 2; .p2align 2,0,2; .byte 3", "01000000" "0203"),
    (".byte 1; .p2align 2,0; .byte 2,3; .balignw 4,0x1234; .balign 16,1,3", "0100000002033412"),
    # In code, the padding consists of instructions that do nothing.
    ("nop; .align 4; nop; .p2align 3; .align 32", "908d7600" "908d7600" + "90" * 24),
]

WARNINGS = [
    (".byte 256", "Value 0x100 truncated to 0x0.", "00"),
    (".long 5000000000", "Bignum truncated to 4 bytes", "00f2052a"),
    (".long 5%0", "division by zero", "00000000"),
    (".long ,1", "zero assumed for missing expression", "0000000001000000"),
    (".space 0", ".space repeat count is zero, ignored", ""),
    (".fill 1,9,1", ".fill size clamped to 8.", "0100000000000000"),
    (".fill -1", "Repeat < 0, .fill ignored", ""),
    (".balignw 4", "expected fill pattern missing", ""),
    ("movl 4(%eax,2),%ebx", "no index register for the scale factor 2", "8b5804"),
    ("movl $5,%bx", "the suffix `l' selects %ebx, not %bx", "bb05000000"),
    ("lodsb %eax:(%esi)", "`%eax:(%esi)' is ignored: the operands of this instruction are fixed", "ac"),
    ("lodsb text", "`text' is ignored: the operands of this instruction are fixed", "ac"),
    ("movsb (%ebx),%eax", "`(%ebx)' is ignored: the operands of this instruction are fixed", "a4"),
    ("stosb %al,%fs:(%edi)", "`%fs:(%edi)' is ignored: the operands of this instruction are fixed", "aa"),
    (".byte '\\a'", "unknown escape in a character", "61"),
    ('.ascii "\\e[m\\""', "unknown escape in a string", "655b6d22"),
    ("cmp $'#,(%eax)", "no opcode suffix given; `l' assumed", "833823"),
    (".code16; add $1,4", "no opcode suffix given; `w' assumed", "6783050400000001"),
    (".byte 12/4", "`/' begins a comment here; koda has no division", "0c"),
    (".byte (12) / 4", "`/' begins a comment here; koda has no division", "0c"),
    ("nop; /* one */ /* two */ nop", "comments end with their line, not at `*/'", "90"),
    ("rom = 0x7000; call rom", "target is used as a distance, not as an address", "e800700000"),
    ("call b-a+0x7000; a: nop; b:", "target is used as a distance, not as an address", "e80170000090"),
]

ERRORS = [
    (".octa x", "unsupported BFD relocation size 16"),
    (".dcb.x 0x7fffffff,1", ".space repeat count is too large"),
    (".balign 3", "Alignment not a power of 2"),
    (".p2align 16", "Alignment too large: 15 assumed"),
    (".float 1e39", "cannot create floating-point number"),
    ('.ascii "a", <n>\nn = 1', "bad or irreducible absolute expression; zero assumed"),
    (".space x", ".space specifies non-absolute value"),
    (".org 4\n.org 2", "attempt to .org backwards ignored"),
    (".bss\n.long 1", "attempt to store a value in section `.bss', which has no contents"),
    (".struct 0\n.long 1", "attempt to store value in absolute section"),
    (".long 08", "Rest of line ignored. First ignored character is `8'."),
    (".fill b-a,2,7\na: .byte 1\nb:", "Unsupported variable size or fill value"),
    ("a: .space b-a+1\nb:", "the size of this space depends on itself"),
]


class Data(unittest.TestCase):
    def test_bytes(self):
        for source, expected in DATA:
            with self.subTest(source):
                self.assertEqual(text_of(self, source + "\n"), expected)

    def test_warnings(self):
        for source, message, expected in WARNINGS:
            with self.subTest(source):
                result = assemble(source + "\n")
                self.assertEqual(result.messages,
                                 ["a.s: Assembler messages:", "a.s:1: Warning: " + message])
                self.assertEqual((result.status, result.object.text.hex()), (0, expected))

    def test_errors_leave_no_object(self):
        for source, message in ERRORS:
            with self.subTest(source):
                result = assemble(source + "\n")
                self.assertIn("Error: " + message, [m.split(": ", 1)[1] for m in result.messages])
                self.assertEqual((result.status, result.object), (1, None))

    def test_jump_table_for_distant_words(self):
        result = assemble("a: .word b-a\n.word b-a\n.space 40000\nb: .byte 1\n")
        # Both words hold the distance to a long jump to b. That jump is right before b, and a short
        # jump skips it.
        self.assertEqual(result.object.text[:4].hex(), "469c469c")
        self.assertEqual(result.object.text[40004:].hex(), "eb05e90000000001")
        # A distance that is known when .word is read can be unsigned, so 40000 fits. -39999 does
        # not fit, and gets a jump.
        text = text_of(self, "a: .space 40000\nb: .word b-a, a-b+1\nc: .byte 1\n")
        self.assertEqual(text[80000:], "409c" "0600" "eb05" "e9b663ffff" "01")


if __name__ == "__main__":
    unittest.main()
