import struct
import unittest

from project import EXIT, Project

# Expressions and their values. Each value is stored as four bytes in the section .values.
VALUES = [
    ("1 + 2 * 3", 7), ("-1 * 2", 0xfffffffe), ("10 - 2 - 3", 5), ("0 ? 1 : 1 ? 2 : 3", 2), ("1 | 6 & 4 == 4", 1),
    ("1 << 4 + 1", 32), ("1 << 33", 2), ("! 3 + 1", 1), ("~ 0 >> 28", 15), ("7 % 4 ^ 1", 2), ("-7 / 2", 0xfffffffd),
    ("0x80000000 / -1", 0x80000000), ("0x80000000 % -1", 0), ("-1 > 1 && 2 || 0", 1), ("6 / 2 + - 1", 2),
    ("1fh", 31), ("10b", 2), ("17o", 15), ("9d", 9), ("$1f", 31), ("0x1f", 31), ("012", 10), ("4K", 4096), ("2M", 2097152),
    ("a", 7), ("bad", 8), ("MAX(3, 9)", 9), ("MIN(3, 9)", 3), ("DEFINED(word)", 1), ("DEFINED(nothing)", 0),
    ("SIZEOF(.first)", 8), ("ADDR(.first)", 0x100), ("LOADADDR(.first)", 0x700), ("word", 0x104), ("word + 4", 0x108),
    ("end_of_first - word", 4), ("ABSOLUTE(inner)", 0x102), ("later", 0x42), ("\"odd name\"", 3), ("behind", 0x1013),
]
VALUES_SCRIPT = """
PROVIDE(word = 1); /* * / */ a = 1 + 2 * 3; bad = a; bad += 1; "odd name" = 3;
SECTIONS {
  .first 0x100 : AT (0x700) { inner = 2; *(.data) end_of_first = .; }
  .values 0x1000 : { %s behind = . + a * 2 + (word < end_of_first); }
  later = 0x40 | 2;
}
"""

ERRORS = [
    ("a = 1 / 0;", "x.ld:2 / by zero"),
    ("a = 1 % 0;", "x.ld:2 % by zero"),
    ("SECTIONS { .a : { *(.text) QUAD(0x00cf9a000000ffff) } }", ":x.ld:2: number does not fit into 32 bits"),
    ("a = 4096M;", ":x.ld:2: number does not fit into 32 bits"),
    ("a = b;", "x.ld:2: undefined symbol `b' referenced in expression"),
    ("SECTIONS { .a SIZEOF(.b) : { *(.text) } .b : { *(.data) } }", ": SIZEOF forward reference of section .b"),
    ("SECTIONS { .a ADDR(.c) : { *(.text) } }", ": ADDR uses undefined section .c"),
    ("SECTIONS { .a 0x1000 : { *(.text) . = 0; } }",
     "x.ld:2 cannot move location counter backwards (from 00001009 to 00001000)"),
    ("SECTIONS { PROVIDE (. = 3); }", "x.ld:2 can not PROVIDE assignment to location counter"),
    ("SECTIONS { GROUP : { .a : { *(.text) } } }", "x.ld:2 invalid assignment to location counter"),
    ("SECTIONS { .a : { *(.text) } > m }\nMEMORY { m : ORIGIN = 0, LENGTH = 4 }", ": region m is full (a.out section .a)"),
    ("SECTIONS { .a 9 : { *(.text) } > m }\nMEMORY { m : o = 0, l = 4 }",
     ": address 0x12 of a.out section .a is not within region m"),
    ("MEMORY { m (rz) : ORIGIN = 0, LENGTH = 4 }", ": invalid syntax in flags"),
    ("MEMORY { m : ORIGIN = x, LENGTH = 4 }", "x.ld:2 nonconstant expression for origin"),
    ("SECTIONS { .a : { *(.text) } : h }", ": section `.a' assigned to non-existent phdr `h'"),
    ("PHDRS { h PT_LOAD FOO; }", ":x.ld:2: PHDRS syntax error at `FOO'"),
    ("PHDRS { h PT_FOO; }", "x.ld:2 nonconstant expression for program header type"),
    ("STARTUP(a.o) STARTUP(b.o)", "multiple STARTUP files"),
    ("OUTPUT_ARCH(foo)", ": cannot represent machine `foo'"),
    ("SECTIONS { .a : { *(.text) }", ":x.ld:3: parse error"),
    ("a = " + "(" * 20000 + "1;", ":x.ld:2: parser stack overflow"),
    ("SECTIONS { " + "GROUP : { " * 20000, ":x.ld:2: parser stack overflow"),
    ("INCLUDE x.ld", ":includes nested too deeply"),
    ("/* never", ": EOF in comment"),
    ("VERSION { V { a; }; V { b; }; W { a; } X; }", ": duplicate version tag `V'\ntether: duplicate expression `a' in version "
     "information\ntether: unable to find version dependency `X'"),
]


class Expressions(Project):
    def test_values(self):
        self.compile(a=".data\n.long 1\n.globl word\nword: .long 2")
        for value, expected in VALUES:
            with self.subTest(value):
                self.write("x.ld", VALUES_SCRIPT % ("LONG(%s)" % value))
                self.link("--oformat", "binary", "-T", "x.ld", "a.o", "-o", "x")
                self.assertEqual(self.read("x")[-4:], struct.pack("<I", expected))

    def test_errors(self):
        self.compile(a=".skip 9\n.data\n.long 1")
        for script, message in ERRORS:
            with self.subTest(script):
                self.write("x.ld", "\n" + script + "\n")
                status, _, messages = self.tether("-e", "0", "-T", "x.ld", "a.o")
                self.assertEqual((status, messages.split("tether: warning")[0].partition("tether")[2] or messages),
                                 (1, message + "\n"))


LAYOUT = """
MEMORY { rom (rx) : ORIGIN = 0x100, LENGTH = 64K ram (rx!w) : org = 0x200, l = 1M }
SECTIONS {
  .text : { *(.text) . = 6; BYTE(1) SHORT(0x1234) FILL(0xabcd) . = ALIGN(16); QUAD(-2) } > rom =0x90
  .data : { start = .; *(.data, .text) . = ALIGN(8); [ .more ] LONG(stop - start) stop = .; } > ram
  /DISCARD/ : { *(.junk) }
}
"""


# A C program with sections that no script mentions.
PROGRAM = r'''
static const int table[] = {3, 1, 4};
static const char *names[] = {"alpha", "beta"};
static int counts[3] = {1, 2, 3}, zero[3000];
int common;
__attribute__((section("set"))) int first = 7;
extern int __start_set[], __stop_set[];
static int length(const char *text) { int n = 0; while (*text++) ++n; return n; }
void _start(void)
{
    int sum = __stop_set - __start_set + __start_set[0] + common;
    for (int n = 0; n < 3; ++n) sum += table[n] + counts[n];
    for (int n = 0; n < 3000; ++n) sum += zero[n]++;
    for (int n = 0; n < 2; ++n) sum += length(names[n]);
    __asm__("int $0x80" : : "a"(1), "b"(sum));
}
'''
SUM = 1 + 7 + 8 + 6 + 9

# Each script must produce a program that runs and is not larger than necessary.
SCRIPTS = [
    "SECTIONS { . = 0x500000; .text : { *(.text) } .data : { *(.data) } .bss : { *(COMMON) } }",
    "SECTIONS { .text 0x500000 : { *(.text) } .rodata : { *(.rodata.*) } .stack 0x600000 : { . = . + 0x1000; }"
    " .data : { *(.data) } .heap (NOLOAD) : { . = . + 0x40000; } .bss : { *(.bss) } }",
    # The data is stored in read-only memory, after the code.
    "SECTIONS { .text 0x700000 : { *(.text) } .data 0x600000 : AT (ADDR(.text) + 0x10000) { *(.data) }"
    " .bss : { *(.bss) *(COMMON) } }",
    "SECTIONS { .text 0x700000 : { *(.text) } .data 0x20000000 : AT (LOADADDR(.text) + 0x10000) { *(.data) }"
    " .bss : { *(.bss) *(COMMON) } }",
    # A kernel with different run-time and load addresses.
    "SECTIONS { .text 0x40100000 : AT (ADDR(.text) - 0x40000000) { *(.text) }"
    " .data : AT (ADDR(.data) - 0x40000000) { *(.data) } .bss : AT (ADDR(.bss) - 0x40000000) { *(.bss) } }",
    "PHDRS { text PT_LOAD; data PT_LOAD; } SECTIONS { .text 0x500000 : { *(.text) } :text"
    " .data 0x40000000 : { *(.data) } :data .room : { . = . + 16; } .bss : { *(.bss) } }",
    "PHDRS { text PT_LOAD AT (0x100000); data PT_LOAD AT (0x600000); } SECTIONS { .text 0x500000 : { *(.text) } :text"
    " .data 0x40000000 : { *(.data) } :data }",
    "MEMORY { rom : ORIGIN = 0x500000, LENGTH = 1M ram : ORIGIN = 0x40000000, LENGTH = 1M }"
    " SECTIONS { .text : { *(.text) } > rom .data : AT (ADDR(.text) + 0x10000) { *(.data) } > ram"
    " .bss : { *(.bss) *(COMMON) } > ram }",
    "MEMORY { all : ORIGIN = 0x500000, LENGTH = 1M } SECTIONS { .text : { *(.text) } > all }",
    "MEMORY { all : ORIGIN = 0, LENGTH = 4096M } SECTIONS { .text 0x500000 : { *(.text) } > all }",
]


class Layout(Project):
    def test_compiled_programs_run_under_any_script(self):
        for options in [], ["-ffunction-sections", "-fdata-sections"]:
            self.compile("-xc", "-O1", "-fno-pic", "-fcommon", "-fno-stack-protector", *options, a=PROGRAM)
            for script in SCRIPTS:
                with self.subTest(script, options=options):
                    self.write("x.ld", script)
                    self.link("-e", "_start", "-T", "x.ld", "a.o")
                    self.assertEqual(self.execute(), (SUM, ""))
                    self.assertLess(len(self.read("a.out")), 40000)

    def test_load_addresses(self):
        self.compile(a=".globl _start\n_start: nop\n.data\n.long 1\n.bss\n.skip 4\n.section .more,\"a\"\n.long 2")
        self.write("x.ld", "SECTIONS { .text 0x500000 : AT (0x1000) { *(.text) } .data 0x600000 : AT (0x8000) { *(.data) }"
                   " .bss : { *(.bss) } .reset 0x700000 : { LONG(3) } }")
        self.link("-T", "x.ld", "a.o")
        headers = [struct.unpack_from("<8I", self.read("a.out"), 52 + 32 * n) for n in range(3)]
        # Without AT, a section is loaded right after the previous one, unless it has an address of its own.
        self.assertEqual([(h[2], h[3], h[5]) for h in headers],
                         [(0x500000, 0x1000, 5), (0x600000, 0x8000, 8), (0x700000, 0x700000, 4)])

    def test_load_addresses_of_program_headers(self):
        self.compile(a=".globl _start\n_start: nop\n.data\n.long 1\n.section .more,\"aw\"\n.long 2")
        self.write("x.ld", "PHDRS { text PT_LOAD FILEHDR PHDRS AT (0x100000); data PT_LOAD AT (0x8000); rest PT_LOAD; }"
                   " SECTIONS { .text 0x500200 : { *(.text) } :text .data 0x600000 : { *(.data) } :data .more : { *(.more) }"
                   " .at 0x700000 : { LONG(LOADADDR(.text)) LONG(LOADADDR(.more)) } :rest }")
        self.link("-T", "x.ld", "a.o")
        image = self.read("a.out")
        headers = [struct.unpack_from("<8I", image, 52 + 32 * n) for n in range(3)]
        # The first segment starts with the file's headers, at the start of a page.
        self.assertEqual([(h[2], h[3], h[4]) for h in headers], [(0x500000, 0x100000, 0x201), (0x600000, 0x8000, 8), (0x700000, 0x700000, 8)])
        self.assertIn(struct.pack("<II", 0x100200, 0x8004), image)

    def test_addresses_inside_sections(self):
        self.compile(a="nop")
        for address, size in ("boot + 510", 506), (". + 510 - (. - boot)", 506), ("(. + 15) & ~15", 12):
            with self.subTest(address):
                self.write("x.ld", "boot = 0x7c00; SECTIONS { .text 0x7c04 : { *(.text) . = %s; } }" % address)
                self.link("--oformat", "binary", "-T", "x.ld", "a.o", "-o", "x")
                self.assertEqual(len(self.read("x")), size)

    def test_symbols_around_sections(self):
        # No pattern takes the common symbol, .more or .empty.
        self.compile(a=".comm x,8,4\n.section .more,\"aw\"\n.long 1\n.section .empty,\"aw\"\n.balign 64")
        self.write("x.ld", """MEMORY { m : ORIGIN = 0, LENGTH = 1K } SECTIONS {
            . = 0x100; start = .;
            .code : { *(.text) LONG(bss_end - start) LONG(end - start) } > m
            .bss : { *(.bss) bss_end = .; } > m
            end = .; }""")
        self.link("--oformat", "binary", "-T", "x.ld", "a.o", "-o", "x")
        self.assertEqual(struct.unpack_from("<II", self.read("x")), (16, 20))

    def test_sections_of_a_kind_stay_together(self):
        # The loader of a shared object, for one, expects all relocations in one place.
        self.compile(a=".data\n.byte 1\n.section .more,\"aw\"\n.byte 2\n.section .rom,\"a\"\n.byte 3")
        self.write("x.ld", "SECTIONS { .code 0x100 : { *(.text) BYTE(0) } }")
        self.link("--oformat", "binary", "-T", "x.ld", "a.o", "-o", "x")
        self.assertEqual(self.read("x").hex(), "00010203")

    def test_overlapping_sections_in_memory_images(self):
        self.compile(a="nop\n.data\n.long 1\n.section .more,\"a\"\n.long 2")
        self.write("x.ld", "SECTIONS { .text 0x100 : { *(.text) } .data 0x200 : AT (ADDR(.text) + SIZEOF(.text)) { *(.data) } }")
        self.assertIn("tether: section .data overlaps section .more at load address 0x101\n",
                      self.tether("--oformat", "binary", "-T", "x.ld", "a.o")[2])

    def test_overlapping_sections(self):
        # There is no warning if .data is loaded elsewhere, or not loaded at all (OVERLAY).
        self.compile(a=".globl _start\n_start: .skip 0x21\n.data\n.long 1")
        warning = "tether: warning: section .data overlaps section .text at load address 0x500020\n"
        for place, messages in ("0x500020 : ", warning), ("0x600000 : AT (0x500020) ", warning), \
                               ("0x500020 : AT (0x600000) ", ""), ("0x500020 (OVERLAY) : ", ""):
            self.write("x.ld", "SECTIONS { .text 0x500000 : { *(.text) } .data %s{ *(.data) } }" % place)
            self.link("-T", "x.ld", "a.o", messages=messages)
            self.link("-r", "-T", "x.ld", "a.o", "-o", "b.o")

    def test_gap_between_sections_of_a_region(self):
        self.compile(a=".globl _start\n_start: nop\n.data\n.ascii \"here\"")
        self.write("x.ld", "MEMORY { m : o = 0x500000, l = 4K } "
                           "SECTIONS { .text : { *(.text) } > m . = ALIGN(16); .data : { *(.data) } > m }")
        self.link("--oformat", "binary", "-T", "x.ld", "a.o")
        self.assertEqual(self.read("a.out").index(b"here"), 16)

    def test_regions_at_the_same_addresses(self):
        self.compile(a=".section .last,\"a\"\n.long 1\n.data\n.long 2\n.section .more,\"a\"\n.long 3")
        self.write("x.ld", "MEMORY { one : o = 0xc000, l = 4K two : o = 0xc000, l = 4K } SECTIONS {"
                           " .last 0xc800 : AT (0) { *(.last) } .data : AT (4) { *(.data) } > one"
                           " .more : AT (8) { *(.more) } > two .places 0 : AT (12) { LONG(ADDR(.data)) LONG(ADDR(.more)) } }")
        self.link("--oformat", "binary", "-T", "x.ld", "a.o", "-o", "x")
        self.assertEqual(struct.unpack("<5I", self.read("x")), (1, 2, 3, 0xc000, 0xc000))

    def test_bss_that_overlaps_another_section(self):
        self.compile(a=".globl _start\n_start: .skip 0x21\n.bss\n.skip 4")
        self.write("x.ld", "SECTIONS { .text 0x500000 : { *(.text) } .bss 0x500020 : { *(.bss) } }")
        self.link("-T", "x.ld", "a.o",
                  messages="tether: warning: section .bss overlaps section .text at address 0x500020\n")

    def test_files_do_not_contain_the_zeros_of_bss(self):
        # The empty .data comes after .bss.
        self.compile(a=".globl _start\n_start: nop\n.bss\n.skip 100000")
        self.write("x.ld", "SECTIONS { .text 0x500000 : { *(.text) } .bss : { *(.bss) } }")
        self.link("-T", "x.ld", "a.o")
        self.assertLess(len(self.read("a.out")), 100000)

    def test_memory_images_have_the_same_addresses_as_programs(self):
        # A memory image has no symbols, so it is debugged with those of the ELF file.
        function = ".globl %s\n%s: .cfi_startproc\n nop\n .cfi_endproc\n"
        self.compile(a=function % ("_start", "_start"), b=function % ("f", "f") + ".data\n.ascii \"here\"\n.long .")
        self.write("x.ld", "SECTIONS { .text 0x600000 : { *(.text) } .eh_frame : { *(.eh_frame) } .data : { *(.data) } }")
        for output, form in ("image", "binary"), ("a.out", "elf32-i386"):
            self.link("--oformat", form, "-T", "x.ld", "a.o", "b.o", "-o", output)
        self.assertIn(self.read("image")[-8:], self.read("a.out"))

    def test_the_last_addresses(self):
        self.compile(a=".globl _start\n_start: .skip 16, 0x90")
        for address, messages in ("0xfffffff0", ""), ("0xfffffff1", "address 0x1 of a.out section .text is not within region m"):
            self.write("x.ld", "MEMORY { m : ORIGIN = 0xffff0000, LENGTH = 64K } SECTIONS { .text %s : { *(.text) } > m }" % address)
            status, _, errors = self.tether("-T", "x.ld", "a.o")
            self.assertEqual((status, errors), (bool(messages), messages and "tether: %s\n" % messages))

    def test_contents_of_sections(self):
        self.compile(a=".byte 0xaa\n.data\n.byte 0xbb\n.section .more,\"aw\"\n.byte 0xcc\n.section .junk,\"aw\"\n.byte 1")
        self.write("x.ld", LAYOUT)
        self.link("--oformat", "binary", "-e", "0x100", "-T", "x.ld", "a.o", "-o", "x",
                  messages="tether: warning: cannot find entry symbol 0x100; defaulting to 00000100\n")
        image = self.read("x")
        self.assertEqual(image[:0x18].hex(), "aa9090909090013412abcdabcdabcdab" + "feffffff00000000")
        self.assertEqual(image[0x100:].hex(), "bb00000000000000" + "cc" + "0d000000")

    def test_sections_with_the_same_name(self):
        # The second section is not loaded, and must not affect the first one.
        self.compile(a=".globl _start\n_start: movl word, %ebx" + EXIT + ".section .info,\"a\"\nword: .long 5",
                     b=".section .info,\"\"\n.long 6")
        self.link("a.o", "b.o")
        self.assertEqual(self.execute(), (5, ""))

    def test_orphan_sections(self):
        # Sections named like C identifiers have symbols around them, wherever they are placed.
        self.compile(a="""
            .globl _start
        _start: movl $__stop_table, %ebx
            subl $__start_table, %ebx
            addl $.sizeof..data, %ebx""" + EXIT + """
            .data
            .long 1, 2, 3
            .section table,"aw"
            .byte 1
        """, b=".section table,\"aw\"\n.align 4\n.long 1")
        self.link("a.o", "b.o")
        self.assertEqual(self.execute(), (8 + 12, ""))
        # __start_set is at the first entry, even if a later file has a larger alignment.
        self.compile(a=".globl _start\n_start: movl __start_set, %ebx" + EXIT + ".section set,\"aw\"\n.long 9",
                     b=".section set,\"aw\"\n.p2align 5\n.long 7")
        self.link("a.o", "b.o")
        self.assertEqual(self.execute(), (9, ""))

    def test_common_symbols_without_a_pattern(self):
        self.compile(a=".globl _start\n_start: movl $5, room\n movl room, %ebx" + EXIT + ".comm room,4")
        self.write("x.ld", "SECTIONS { . = 0x8048000 + SIZEOF_HEADERS; .text : { *(.text) } .data 0x9000000 : { *(.data) } }")
        self.link("-T", "x.ld", "a.o")
        self.assertEqual(self.execute(), (5, ""))

    def test_program_headers(self):
        self.compile(a=".globl _start\n_start: movl word, %ebx" + EXIT + ".data\nword: .long 5")
        self.write("x.ld", """
            PHDRS { code PT_LOAD FILEHDR PHDRS FLAGS (5); data PT_LOAD; stack 0x6474e551 FLAGS (6); }
            SECTIONS { . = 0x8048000 + SIZEOF_HEADERS; .text : { *(.text) } :code
                       .data 0x9000000 : { *(.data) } :data .bss : { *(.bss) } }""")
        self.link("-T", "x.ld", "a.o")
        self.assertEqual(self.execute(), (5, ""))
        headers = [struct.unpack_from("<8I", self.read("a.out"), 52 + 32 * n) for n in range(3)]
        self.assertEqual([(h[0], h[6]) for h in headers], [(1, 5), (1, 6), (0x6474e551, 6)])

    def test_sections_without_a_pattern_are_loaded(self):
        self.compile(a=".globl _start\n_start: movl word, %ebx" + EXIT + ".data\nword: .long 5")
        self.write("x.ld", "PHDRS { all PT_LOAD; } SECTIONS { .code 0x500000 : { *(.text) } :all .notes 0 : { *(.notes) } :NONE }")
        self.link("-e", "_start", "-T", "x.ld", "a.o")
        self.assertEqual(self.execute(), (5, ""))

    def test_undeclared_memory_regions(self):
        self.compile(a=".globl _start\n_start: nop")
        self.write("x.ld", "SECTIONS { .text : { *(.text) } > rma .data : { *(.data) } > ram .bss : { *(.bss) } }"
                   " MEMORY { ram : ORIGIN = 0x600000, LENGTH = 1M }")
        self.link("-T", "x.ld", "a.o", messages="tether: warning: memory region rma is not declared\n")

    def test_section_after_an_overlay(self):
        self.compile(a=".section .one,\"aw\"\n.skip 12,1\n.section .two,\"aw\"\n.skip 4,2\n.data\n.globl _start\n_start: .long 3")
        self.write("x.ld", "MEMORY { m : ORIGIN = 0x600000, LENGTH = 1M } SECTIONS {"
                   " OVERLAY 0x600000 : { .one { *(.one) } .two { *(.two) } } > m .data : { *(.data) } > m }")
        self.link("-T", "x.ld", "a.o", "-Map", "map")
        self.assertRegex(self.read("map").decode(), "0x0060000c +_start\n")

    def test_overlays(self):
        self.compile(a=".section .one,\"ax\"\n.skip 5\n.section .two,\"ax\"\n.skip 9")
        self.write("x.ld", """SECTIONS {
            OVERLAY 0x100 : AT (0x400) { .one { *(.one) } .two { *(.two) } }
            .values 0x500 : AT (0x500) { LONG(.) LONG(after) LONG(ADDR(.two)) LONG(__load_start_two) LONG(__load_stop_two) }
            after = ADDR(.one) + MAX(SIZEOF(.one), SIZEOF(.two)); }""")
        self.link("--oformat", "binary", "-e0", "-T", "x.ld", "a.o", "-o", "x", messages="tether: warning: "
                  "cannot find entry symbol 0; defaulting to 00000514\n")
        self.assertEqual(struct.unpack("<5I", self.read("x")[-20:]), (0x500, 0x109, 0x100, 0x405, 0x40e))

    def test_overlays_of_a_program_header(self):
        self.compile(a=".globl _start\n_start: nop\n.section .one,\"ax\"\n.skip 8\n.section .two,\"ax\"\n.skip 4\n"
                     ".section .three,\"ax\"\n.skip 2")
        self.write("x.ld", "PHDRS { text PT_LOAD; rom PT_LOAD AT (0x100000); } SECTIONS { .text 0x500000 : { *(.text)"
                   " LONG(__load_start_one) LONG(__load_start_two) LONG(__load_start_three) LONG(LOADADDR(.rest)) } :text"
                   " OVERLAY 0x1000 : { .one { *(.one) } .two { *(.two) } .three { *(.three) } } :rom"
                   " .rest : { LONG(0x12345678) } :rom }")
        self.link("-T", "x.ld", "a.o")
        image = self.read("a.out")
        self.assertIn(struct.pack("<4I", 0x100000, 0x100008, 0x10000c, 0x100014), image)
        start, _, address = struct.unpack_from("<3I", image, 52 + 32 + 4)
        self.assertEqual((address, image[start + 0x14:][:4]), (0x100000, b"\x78\x56\x34\x12"))

    def test_sections_that_are_not_loaded(self):
        self.compile(a=".globl _start\n_start: movl room, %ebx" + EXIT + ".data\nroom: .long 5")
        self.write("x.ld", "SECTIONS { .text 0x500000 : { *(.text) } .data 0x600000 (NOLOAD) : { *(.data) LONG(1) } }")
        self.write("x.mri", "LOAD a.o\nORDER .text,.data\nABSOLUTE .text\nBASE $500000\nSTART _start\n")
        for options in ["-e", "_start", "-T", "x.ld", "a.o"], ["-c", "x.mri"]:
            with self.subTest(options):
                self.link(*options)
                self.assertEqual(self.execute(), (0, ""))

    def test_files_named_in_patterns_keep_their_order(self):
        self.compile(a=".globl _start\n_start: call f" + EXIT, f=".globl f\nf: movl $6, %ebx\n ret")
        self.archive("libf.a", {"f.o": ["f"]})
        for pattern, inputs in ("libf.a(.text)", ["a.o", "libf.a"]), ("f.o(.data)", ["a.o", "f.o"]):
            with self.subTest(pattern):
                self.write("x.ld", "SECTIONS { . = 0x500000; .text : { %s *(.text) } }" % pattern)
                self.assertRegex(self.link("-e", "_start", "-T", "x.ld", *inputs, "-t"), r"(?s)a\.o.*f\.o")
                self.assertEqual(self.execute(), (6, ""))

    def test_scripts_change_symbols_of_inputs(self):
        self.compile(a=".globl _start, ext\n_start: movl $ext, %ebx\n subl $0x600000, %ebx" + EXIT + ".data\next: .long 1")
        self.write("x.ld", "SECTIONS { .text 0x500000 : { *(.text) } .data 0x600000 : { *(.data) } ext += 4; }")
        for options in [], ["--relax"], ["-Map", "map"]:
            with self.subTest(options):
                self.link("-T", "x.ld", "a.o", *options)
                self.assertEqual(self.execute(), (4, ""))
        self.assertIn("0x00600004                ext=(ext+0x4)", self.read("map").decode())

    def test_symbols_of_removed_sections(self):
        # The linker shows the text of this section and removes it. Its symbols go to the section before it.
        self.compile(a=".globl _start, end\n_start: movl $end, %ebx\n subl $_start, %ebx" + EXIT +
                     ".section .norvik.warning,\"a\"\n.ascii \"text\"\nend:")
        self.write("x.ld", "SECTIONS { .text 0x500000 : { *(.text) } .removed : { *(.norvik.warning) } }")
        self.link("-T", "x.ld", "a.o", messages="a.o: text\n")
        self.assertEqual(self.execute(), (4, ""))

    def test_link_once(self):
        section = ".section .norvik.linkonce.t.foo,\"ax\"\n.globl foo\nfoo: movl $%d, %%ebx\n ret\n"
        self.compile(a=section % 3 + ".text\n.globl _start\n_start: call foo" + EXIT, b=section % 4)
        self.link("a.o", "b.o")
        self.assertEqual(self.execute(), (3, ""))


class Scripts(Project):
    def test_mri_scripts(self):
        self.compile(a=".globl _start\n_start: movl $other, %ebx\n subl $_start, %ebx\n addl $_start-0x80480f0, %ebx" + EXIT +
                     ".section code,\"ax\"\n.globl other\nother: nop", b=".data\n.long 1")
        self.write("more", "load b.o\n")
        self.write("x.mri", "* comment\n# another\nCHIP 386\nLOAD a.o\nINCLUDE more\nSECT .text,$8048000 ; first\n"
                   "SECT .text,$8048100\nORDER .text .data\nALIAS .text,code\nPUBLIC five=5\nNAME x\nSTART _start\nEND")
        self.link("-c", "x.mri")
        self.assertEqual(self.execute("x"), (24 + 16, ""))
        # ALIGN aligns a section, ALIGNMOD each file's part of it. Both values are rounded up to a power of two.
        self.compile(a=".globl _start\n_start: movl $two - 0x8048800, %ebx" + EXIT + ".data\n.long 1",
                     b=".globl two\n.data\ntwo: .long 2")
        self.write("x.mri", "LOAD a.o\nLOAD b.o\nSECT .text,$8048000\nORDER .text .data\nALIGN .data,$7ff\n"
                   "ALIGNMOD .data=33\nNAME x\nSTART _start")
        self.link("-c", "x.mri")
        self.assertEqual(self.execute("x"), (64, ""))
        for command, message in [("FORMAT ELF", "unknown format type ELF"), ("LOADS a", "unrecognised keyword in MRI style "
                                 "script 'LOADS'"), ("LOAD ,", "x.mri:1: parse error in MRI style script")]:
            self.write("x.mri", command)
            self.assertIn(message + "\n", self.tether("-c", "x.mri")[2])

    def test_inputs_that_are_scripts(self):
        self.compile(a=".globl _start\n_start: call b" + EXIT, b=".globl b\nb: jmp c", c=".globl c\nc: jmp d",
                     d=".globl d\nd: movl $5, %ebx\n ret")
        self.archive("libbd.a", {"b.o": ["b"], "d.o": ["d"]})
        self.archive("libc.a", {"c.o": ["c"]})
        self.write("all", "GROUP(-lbd -lc AS_NEEDED(libnever.so))\nINCLUDE more\nOUTPUT(never)")
        self.write("more", "SEARCH_DIR(.) ENTRY(_start);")
        self.compile("-fPIC", never=".globl never\nnever: ret")
        self.link("-shared", "never.o", "-o", "libnever.so")
        self.assertNotIn("never", self.link("-o", "x", "-L.", "a.o", "all", "--cref"))
        self.assertEqual(self.execute("x"), (5, ""))
        self.write("text", "no script\n")
        self.assertEqual(self.tether("a.o", "text")[::2], (1, "tether:text: file format not recognized; treating as linker "
                                                          "script\ntether:text:1: parse error\n"))
        self.write("text", b"\x01\n")
        self.assertEqual(self.tether("a.o", "text")[::2], (1, "text: file not recognized: file format not recognized\n"))


if __name__ == "__main__":
    unittest.main()
