import os
import shutil
import signal
import struct
import subprocess
import unittest

from collection import program, run, wait_until
from project import ENVIRONMENT, EXIT, Project
from stabs import stabs

CALLS = "f: call missing\n call missing\n call missing\n call missing\n call missing\n call missing\n call missing\n"
UNDEFINED = "".join("a.o(.text+0x%x): undefined reference to `missing'\n" % offset for offset in range(1, 26, 5))

# Options, the sources a.s and b.s, and the messages.
ERRORS = [
    ([], CALLS + "g: call other\n call missing", "",
     "a.o: In function `f':\n" + UNDEFINED + "a.o(.text+0x1a): more undefined references to `missing' follow\n"
     "a.o: In function `g':\na.o(.text+0x24): undefined reference to `other'\n"
     "a.o(.text+0x29): undefined reference to `missing'\n"),
    (["--warn-once"], CALLS, CALLS, "a.o: In function `f':\na.o(.text+0x1): undefined reference to `missing'\n"),
    ([], "_Z1fi: call _Z1gv", "", "a.o: In function `f(int)':\na.o(.text+0x1): undefined reference to `g()'\n"),
    ([], ".globl f\nf: nop", ".globl f\nnop\nf: nop",
     "b.o: In function `f':\nb.o(.text+0x1): multiple definition of `f'\na.o(.text+0x0): first defined here\n"),
    ([], "f: .byte f", "", "a.o: In function `f':\na.o(.text+0x0): relocation truncated to fit: R_386_8 text\n"),
    (["-T", "x.ld"], ".globl f\nf: nop", ".section .b,\"ax\"\n.globl g\ng: call f",
     "b.o: In function `g':\nb.o(.b+0x1): prohibited cross reference from .b to `f' in .text\n"),
    (["-T", "x.ld"], "g: call f\n.section .b,\"ax\"\nf: nop", "",
     "a.o: In function `g':\na.o(.text+0x1): prohibited cross reference from .text to `b' in .b\n"),
]
COMMONS = [
    (".comm x,4", ".comm x,4", ["multiple common of `x'", "previous common is here"]),
    (".comm x,8", ".comm x,4", ["common of `x' overridden by larger common", "larger common is here"]),
    (".comm x,4", ".comm x,8", ["common of `x' overriding smaller common", "smaller common is here"]),
    (".comm x,4", ".data\n.align 4\n.globl x\nx: .long 1", ["definition of `x' overriding common", "common is here"]),
    (".data\n.align 4\n.globl x\nx: .long 1", ".comm x,4", ["common of `x' overridden by definition", "defined here"]),
]

ARGUMENTS = [
    ([], "tether: no input files\n"),
    (["none.o"], "tether: cannot open none.o: No such file or directory\n"),
    (["empty.o"], "empty.o: file not recognized: file truncated\n"),
    (["-lnone"], "tether: cannot open -lnone: No such file or directory\n"),
    (["-T", "empty.o", "a.o", "-lnone"], "tether: cannot open -lnone: No such file or directory\n"),
    (["-T", "none"], "tether: cannot open linker script file none: No such file or directory\n"),
    (["-m", "foo"], "tether: unrecognised emulation mode: foo\nSupported emulations: elf_i386\n"),
    (["-(", "-("], "tether: may not nest groups (--help for usage)\n"),
    (["-)"], "tether: group ended before it began (--help for usage)\n"),
    (["-Ttext", "10g"], "tether: invalid hex number `10g'\n"),
    (["-Tdata", ""], "tether: invalid hex number `'\n"),
    (["-Tbss", "108048000"], "tether: invalid hex number `108048000'\n"),
    (["-G", "8x"], "tether: invalid number `8x'\n"),
    (["-a", "x"], "tether: unrecognized -a option `x'\n"),
    (["-assert", "x"], "tether: unrecognized -assert option `x'\n"),
    (["-r", "-shared"], "tether: -r and -shared may not be used together\n"),
    (["-r", "--relax"], "tether: -relax and -r may not be used together\n"),
    (["--foo"], "tether: unrecognized option '--foo'\n"),
    (["-no-pie", "a.o"], "tether: -o needs a file name, not `-pie'\n"),
    (["--defsym", "a=1 ", "-v"], "tether:--defsym a=1 : ignoring invalid character ` ' in expression\n"),
    (["--oformat", "foo", "a.o"], "tether: target foo not found\n"),
    (["--oformat", "elf32-big", "a.o"], "tether: can not link for target elf32-big\n"),
    (["-b", "foo", "a.o"], "tether: invalid BFD target `foo'\n"),
]


class Messages(Project):
    def test_errors_of_inputs(self):
        self.write("x.ld", "NOCROSSREFS(.text, .b)")
        for options, a, b, messages in ERRORS:
            with self.subTest(a, options=options):
                self.compile(a=a, b=b)
                self.write("a.out", "o\0d")
                entry = ["-defsym", "_start=0"]
                self.assertEqual(self.tether(*options, *entry, "a.o", "b.o"), (1, "", messages))
                self.assertFalse(os.path.exists(self.path("a.out")))
                self.assertEqual(self.tether(*options, *entry, "--noinhibit-exec", "a.o", "b.o"), (0, "", messages))
                self.assertTrue(os.path.exists(self.path("a.out")))

    def test_outputs_do_not_overwrite_inputs_or_sources(self):
        self.compile(a="nop")
        self.assertEqual(self.tether("a.o", "-o", "./a.o"), (1, "", "tether: `a.o' is both an input and the output\n"))
        self.link("a.o", "-r", "-o", "b.o")
        self.write("x.c", "text")
        self.assertEqual(self.tether("a.o", "-o", "x.c"),
                         (1, "", "tether: the output would overwrite the text file `x.c'\n"))
        self.assertEqual(self.tether("a.o", "-Map", "b.o"),
                         (1, "", "tether: the map would overwrite the object `b.o'\n"))

    def test_entry_in_a_section_that_is_not_loaded(self):
        self.compile(a=".section text\n.globl _start\n_start: nop")
        self.assertEqual(self.tether("a.o"), (
            0, "", "tether: warning: entry symbol _start is in section text, which is not loaded\n"))

    def test_linked_programs_as_inputs(self):
        self.compile(a=".globl _start\n_start: nop\n.data\n.long _start", b="nop")
        self.link("a.o", "-o", "program")
        self.link("program", "-o", "copy")
        self.link("-R", "program", "-defsym", "_start=0", "b.o")
        self.link("b.o", "program", messages="tether: warning: program is linked already: "
                  "its section .text can't move to 0x8048075\n")

    def test_commons(self):
        for a, b, messages in COMMONS:
            with self.subTest(messages[0]):
                self.compile(a=a, b=b)
                self.link("--warn-common", "-defsym", "_start=0", "a.o", "b.o",
                          messages="b.o: warning: %s\na.o: warning: %s\n" % tuple(messages))

    def test_damaged_relocations_and_symbols(self):
        self.compile("-xc", "-fPIC", "-O2", a="extern int v; int _start(void) { return v; }", b="int v;")
        image = bytearray(self.read("a.o"))
        table, = struct.unpack_from("<I", image, 32)
        count, = struct.unpack_from("<H", image, 48)
        headers = [struct.unpack_from("<6I", image, table + 40 * n) for n in range(count)]
        place = {header[1]: header[4] for header in reversed(headers)}  # file offset of the first section of each type
        for damaged, value, message in (
                (place[9], 0xff0012, "a relocation of section .text is outside of it, at 0xff0012"),
                (place[2] + 16 + 12, 0x10, "local symbols must come before all others")):
            changed = image.copy()
            struct.pack_into("<I", changed, damaged, value)
            self.write("a.o", bytes(changed))
            self.assertEqual(self.tether("a.o", "b.o")[::2], (1, f"tether: a.o: {message}\n"))

    def test_source_lines_in_overlays(self):
        functions = "".join("\n__attribute__((section(\"%s\"))) void %s(void) { %s(); }" % row
                            for row in [(".one", "first", "u"), (".two", "second", "v")])
        self.compile("-xc", "-g", "-gz", "-fno-pic", "-fno-asynchronous-unwind-tables", a="void u(void), v(void);" + functions)
        self.write("x.ld", "SECTIONS { OVERLAY 0x600000 : { .one { *(.one) } .two { *(.two) } } }")
        self.assertEqual(self.tether("-T", "x.ld", "-defsym", "_start=0", "a.o")[2],
                         "a.o: In function `first':\n{0}:2: undefined reference to `u'\n"
                         "a.o: In function `second':\n{0}:3: undefined reference to `v'\n".format(self.path("a.s")))

    def test_source_lines_from_stabs(self):
        # Stabs have line numbers only for code. Data at the same offset must not get them.
        self.compile(a="first: ret" + stabs("a.c", "first", 1),
                     b="get: movl absent, %eax\n ret\n.data\n.long absent" + stabs("b.c", "get", 2))
        self.link("-r", "a.o", "b.o", "-o", "both.o")
        for inputs in ["a.o", "b.o"], ["both.o"]:
            self.assertEqual(self.tether("-defsym", "_start=0", *inputs)[2],
                             "{0}: In function `get':\n{1}:2: undefined reference to `absent'\n"
                             "{0}(.data+0x0): undefined reference to `absent'\n".format(inputs[-1], "b.c"))

    def test_map_write_errors(self):
        self.compile(a=".globl _start\n_start: nop")
        self.assertEqual(self.tether("a.o", "-Map", "/dev/full")[::2],
                         (1, "tether: cannot write the map: No space left on device\n"))

    def test_an_interrupted_link_leaves_no_output(self):
        os.mkfifo(self.path("a.o"))
        for number, others in (signal.SIGTERM, 0), (signal.SIGKILL, 1):
            linker = subprocess.Popen([program("tether"), "-r", "a.o", "-o", "b.o"], cwd=self.folder)
            wait_until(lambda: len(os.listdir(self.folder)) == 2, "output")
            linker.send_signal(number)
            self.assertEqual(linker.wait(), -number)
            self.assertFalse(os.path.exists(self.path("b.o")))
            self.assertEqual(len(os.listdir(self.folder)), 1 + others)

    def test_simultaneous_links_do_not_mix_their_outputs(self):
        self.compile(a="nop", b=".fill 9999")
        traces_fill_the_pipe = 50 * ["./" * 1000 + "a.o"]
        self.link("-r", *traces_fill_the_pipe, "-o", "alone")
        with subprocess.Popen([program("tether"), "-r", "-t", *traces_fill_the_pipe, "-o", "c"],
                              cwd=self.folder, env=ENVIRONMENT, stdout=subprocess.PIPE) as first:
            first.stdout.read(1)
            self.link("-r", "b.o", "-o", "c")
            first.communicate()
        self.assertEqual((first.returncode, self.read("c")), (0, self.read("alone")))

    def test_read_only_files_are_not_replaced(self):
        self.compile(a="nop")
        self.write("program", "o\0d")
        os.chmod(self.path("program"), 0o444)
        os.chmod(self.folder, 0o777)
        # A copy, because other users may have no access to the build folder.
        os.chmod(shutil.copy(program("tether"), self.folder), 0o755)
        options = {"user": 65534, "group": 65534, "extra_groups": []} if os.geteuid() == 0 else {}
        result = run(self.path("tether"), "a.o", "-o", "program", cwd=self.folder, **options)
        self.assertIn(b": cannot open output file program: Permission denied\n", result.stderr)
        self.assertEqual((result.returncode, self.read("program")), (1, b"o\0d"))

    def test_outputs_get_the_default_permissions_of_their_folder(self):
        self.compile(a=".globl _start\n_start: nop")
        os.mkdir(self.path("team"))
        kinds, everything = (1, 4, 0x20), 7  # for the owner, the group and others
        rights = struct.pack("<I", 2) + b"".join(struct.pack("<HHi", kind, everything, -1) for kind in kinds)
        try:
            os.setxattr(self.path("team"), "system.posix_acl_default", rights)
        except OSError as error:
            self.skipTest(f"this file system keeps no lists of rights: {error.strerror}")
        self.addCleanup(os.umask, os.umask(0o022))
        for options, mode in ([], 0o777), (["-r"], 0o666):
            self.link(*options, "a.o", "-o", "team/a")
            self.assertEqual(os.stat(self.path("team/a")).st_mode & 0o777, mode)

    def test_arguments(self):
        self.compile(a="nop")
        self.write("empty.o", "")
        for arguments, messages in ARGUMENTS:
            with self.subTest(arguments):
                self.assertEqual(self.tether(*arguments)[::2], (0 if "-v" in arguments else 1, messages))

    def test_warnings(self):
        self.compile(a=".section .norvik.warning,\"a\"\n.ascii \"do not use a.o\"\n.text\nnop\n.data\n.align 16\n.long 1",
                     b=".globl _start\n_start: movl $5, %ebx" + EXIT)
        self.link("--warn-section-align", "b.o", "a.o", "-Map", "map", messages="a.o: do not use a.o\n"
                  "tether: warning: changing start of section .data by 15 bytes\n")
        self.assertEqual(self.execute(), (5, ""))

    def test_objects_of_other_machines(self):
        self.compile(a=".globl _start\n_start: nop")
        # The relocations of b.o would look damaged if they were read as those of an i386 object.
        names = "".join(".globl f%d\nf%d: .byte 0\n" % (n, n) for n in range(100))
        warning = "tether: warning: %s architecture of input file `b.o' is incompatible with i386 output\n"
        self.compile("-m64", b=".data\n" + names + ".quad f98, f99")
        self.link("a.o", "b.o", messages=warning % "i386:x86-64")
        self.compile("-Wa,-march=iamcu", b="nop")
        self.link("a.o", "b.o", messages=warning % "iamcu")
        self.compile("-m64", b="nop\n.data\n" + names + ".quad f98, f99")
        self.assertEqual(self.tether("a.o", "b.o", "-o", "program")[::2],
                         (1, warning.replace("warning: ", "") % "i386:x86-64"))


HELP = """
  -d, -dc, -dp                Force common symbols to be defined
  -h FILENAME, -soname FILENAME
                              Set internal name of shared library
  -L DIRECTORY, --library-path DIRECTORY
                              Add DIRECTORY to library search path
  -Bstatic, -dn, -non_shared, -static
                              Do not link against shared libraries
  --noinhibit-exec            Create an output file even if errors occur
  -Tbss ADDRESS               Set address of .bss section
"""
MAP = """Archive member included       because of file (symbol)

./libb.a(b.o)                 a.o (b)

Allocating common symbols
Common symbol       size              file

room                0x20              a.o
a_name_that_takes_a_line
                    0x4               a.o

Memory Configuration

Name             Origin             Length            
m                0x00001000        0x00000100
*default*        0x00000000        0xffffffff

Linker script and memory map


.text           0x00001000        0xe
 *(.text)
 .text          0x00001000        0x5 a.o
                0x00001000                _start
 *fill*         0x00001005        0x3 144
 .text          0x00001008        0x1 ./libb.a(b.o)
                0x00001008                b
                0x00001009        0x4 LONG 0x15 (SIZEOF_HEADERS>>0x2)
                0x0000100d        0x1 BYTE 0x1
                0x0000100c                x=(.-0x2)

.a_long_section_name
                0x00001010       0x24
 *(COMMON)
 COMMON         0x00001010       0x24 a.o
                0x00001010                room
                0x00001030                a_name_that_takes_a_line

/DISCARD/
 *(*)
LOAD a.o
LOAD ./libb.a
OUTPUT(a.out elf32-i386)
"""
CREF = """
Cross Reference Table

Symbol                                            File
_start                                            a.o
a_name_that_takes_a_line                          a.o
b                                                 ./libb.a(b.o)
                                                  a.o
room                                              a.o
"""


class Listings(Project):
    def test_help_and_version(self):
        status, output, _ = self.tether("--help")
        for entry in HELP[1:].split("\n  -"):
            self.assertIn(entry, output)
        self.assertEqual(status, 0)
        self.assertRegex(self.link("-v"), r"^Norvik tether version [0-9.]+ \(with BFD [0-9.]+\)\n$")
        self.assertRegex(self.link("--version", "none.o"), r"(?s)^Norvik tether [0-9.]+\n.*\n   elf_i386\n$")

    def test_map(self):
        self.maxDiff = None
        self.compile(a=".globl _start\n_start: call b\n.comm room,32,16\n.comm a_name_that_takes_a_line,4",
                     b=".p2align 3\n.globl b\nb: nop")
        self.archive("libb.a", {"b.o": ["b"]})
        self.write("x.ld", """MEMORY { m : ORIGIN = 0x1000, LENGTH = 0x100 }
            SECTIONS { .text : { *(.text) LONG(SIZEOF_HEADERS >> 2) BYTE(1) x = . - 2; } > m =0x90
                       .a_long_section_name : { *(COMMON) } > m /DISCARD/ : { *(*) } }""")
        output = self.link("-T", "x.ld", "a.o", "-L.", "-lb", "-M", "--cref")
        self.assertEqual(output, MAP + CREF)

    def test_traces(self):
        self.compile(a=".globl _start\n_start: call b", b=".globl b\nb: nop")
        self.archive("libb.a", {"b.o": ["b"]})
        self.assertEqual(self.link("-t", "a.o", "-L.", "-lb"), "tether: mode elf_i386\na.o\n(./libb.a)b.o\n")
        self.link("-y", "b", "a.o", "libb.a", messages="a.o: reference to b\nlibb.a(b.o): definition of b\n")
        output = self.link("--verbose", "a.o", "-L.", "-lb")
        self.assertIn("attempt to open ./libb.so failed\nattempt to open ./libb.a succeeded\n", output)
        self.assertIn("using internal linker script:\n" + "=" * 50 + "\nOUTPUT_FORMAT(", output)


if __name__ == "__main__":
    unittest.main()
