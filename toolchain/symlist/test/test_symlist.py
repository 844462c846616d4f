import os
import pty
import re
import struct
import subprocess
import tempfile
import unittest

from collection import program, run
from stabs import stabs

SOURCE = """
    .file "x.c"
    .globl start, _Z3runi
start: .skip 8
_Z3runi: .long missing
    .data
    .skip 4096
far: .long 1
    .comm shared, 24
    .set fixed, 5
"""
LINES = """int value;
int other(void);
int get(void) { return other(); }
"""
PLAIN = """00000008 T _Z3runi
00001000 d far
00000005 a fixed
         U missing
00000018 C shared
00000000 T start
"""
SYSV = """Name                  Value   Class        Type         Size   Line  Section

_Z3runi             |00000008|   T  |                  |      |     |
missing             |        |   U  |                  |      |     |
shared              |00000018|   C  |                  |      |     |
start               |00000000|   T  |                  |      |     |
"""


def member(name, contents):
    return b"%-16s%-12d%-6d%-6d%-8o%-10d`\n" % (name, 0, 0, 0, 0o644, len(contents)) + contents


def coff():
    """An i386 object of the older format, which puts "_" in front of every name."""
    header = struct.pack("<2H3I2H", 0x14c, 1, 0, 76, 2, 0, 0)
    section = struct.pack("<8s6I2HI", b".text", 0, 0, 16, 60, 0, 0, 0, 0, 0x20)
    symbols = [struct.pack("<8sIhHBB", name, value, number, 0, 2, 0)
               for name, value, number in [(b"_foo", 4, 1), (b"__Z1gv", 0, 0)]]
    return header + section + b"\x90" * 16 + b"".join(symbols) + struct.pack("<I", 4)


class Symlist(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        folder = tempfile.TemporaryDirectory()
        cls.addClassCleanup(folder.cleanup)
        cls.folder = folder.name
        cls.write("x.s", SOURCE.encode())
        cls.write("lines.c", LINES.encode())
        cls.write("text", b"no object\n")
        cls.write("coff.o", coff())
        cls.write("names.s", b".long a_long_name_2, a_long_name_1, other\n")
        for arguments in [["-c", "x.s"], ["-c", "names.s"], ["-c", "-m32", "x.s", "-o", "x32.o"],
                          ["-shared", "-nostdlib", "lines.c", "-o", "lines.so"]]:
            subprocess.run(["gcc", *arguments], cwd=cls.folder, check=True)
        with open(os.path.join(cls.folder, "x.o"), "rb") as file:
            image = file.read()
        index = struct.pack(">2I", 1, 8 + 60 + 14) + b"start\0"
        archive = b"!<arch>\n" + member(b"/", index) + member(b"x.o/", image)
        cls.write("lib.a", archive)
        cls.write("short.a", archive[:-1])
        cls.write("damaged.a", archive + b"\n" * (len(image) % 2) + b"no header" * 10)

    @classmethod
    def write(cls, name, contents):
        with open(os.path.join(cls.folder, name), "wb") as file:
            file.write(contents)

    def symlist(self, *arguments):
        """The status, the output, and the messages without the program's name."""
        result = run("symlist", *arguments, cwd=self.folder)
        messages = result.stderr.decode().replace(program("symlist") + ": ", "")
        return result.returncode, result.stdout.decode(), messages

    def test_listings(self):
        externals = PLAIN.replace("00001000 d far\n00000005 a fixed\n", "")
        for arguments, expected in [
                (["x.o"], PLAIN),
                (["x32.o"], PLAIN),
                (["-r", "x.o"], "".join(reversed(PLAIN.splitlines(True)))),
                (["-g", "-e", "x.o"], externals),
                (["-gC", "x.o"], externals.replace("_Z3runi", "run(int)")),
                (["-g", "-C", "--no-demangle", "x.o"], externals),
                (["-g", "--defined-only", "x.o"], externals.replace("         U missing\n", "")),
                (["-n", "x.o"], "         U missing\n00000000 T start\n00000005 a fixed\n"
                                "00000008 T _Z3runi\n00000018 C shared\n00001000 d far\n"),
                (["-a", "-p", "--radix=d", "x.o"],
                 "00000000 a x.c\n00004096 d far\n00000005 a fixed\n00000000 T start\n"
                 "00000008 T _Z3runi\n         U missing\n00000024 C shared\n"),
                (["--size-sort", "x.o"],
                 "00000004 T _Z3runi\n00000004 d far\n00000008 T start\n00000018 C shared\n"),
                (["--size-sort", "-r", "-to", "x.o"],
                 "00000030 C shared\n00000010 T start\n00000004 d far\n00000004 T _Z3runi\n"),
                (["-gP", "x.o"], "_Z3runi T 00000008\nmissing U         \nshared C 00000018\n"
                                 "start T 00000000\n"),
                (["-g", "--format=Sys", "x.o"], f"\n\nSymbols from x.o:\n\n{SYSV}"),
                (["-u", "--target=i386-orbel-sysv4", "x32.o"], "missing\n"),
                (["-u", "x.o", "x32.o"], "\nx.o:\nmissing\n\nx32.o:\nmissing\n"),
                (["-uA", "x.o", "lib.a"], "x.o:missing\n\nlib.a:\nlib.a:x.o:missing\n"),
                (["-uAP", "x.o", "lib.a"], "x.o: missing\nlib.a[x.o]: missing\n"),
                (["-us", "lib.a"], "\nArchive index:\nstart in x.o\n\nx.o:\nmissing\n"),
                (["-uP", "lib.a"], "lib.a[x.o]:\nmissing\n"),
                (["-g", "-f", "s", "lib.a"], f"\n\nSymbols from lib.a[x.o]:\n\n{SYSV}"),
                (["-C", "coff.o"], "         U g()\n00000004 T foo\n"),
                (["-u", "names.o"], "a_long_name_1\na_long_name_2\nother\n"),
                (["-Du", "lines.so"], "other\n")]:
            with self.subTest(arguments):
                self.assertEqual(self.symlist(*arguments), (0, expected, ""))

    def test_line_numbers(self):
        path = os.path.join(os.path.realpath(self.folder), "lines.c")
        self.write("stabs.s", (".globl get, value\nget: call other\n.bss\nvalue: .long 0" + stabs(path, "get", 3)).encode())
        for arguments, line_of_data in [
                (["-g", path], f"\t{path}:1"),
                (["-g", "-gz", path], f"\t{path}:1"),
                (["stabs.s"], "")]:  # stabs have lines for code only
            subprocess.run(["gcc", "-c", *arguments, "-o", "lines.o"], cwd=self.folder, check=True)
            self.assertEqual(self.symlist("-l", "lines.o"),
                             (0, f"00000000 T get\t{path}:3\n         U other\t{path}:3\n"
                                 f"00000000 B value{line_of_data}\n", ""))

    def test_write_errors(self):
        with open("/dev/full", "wb") as full:
            result = subprocess.run([program("symlist"), "x.o"], cwd=self.folder, stdout=full, stderr=subprocess.PIPE)
        self.assertIn(b"cannot write the list: No space left on device\n", result.stderr)
        self.assertEqual(result.returncode, 1)

    def test_control_characters_are_escaped_on_terminals(self):
        self.write("control.s", b'.set "a\x1b]2;x\x07\xc3\xa9\xc2\x9bb", 1\n')
        subprocess.run(["gcc", "-c", "control.s"], cwd=self.folder, check=True)
        exact = b"00000001 a a\x1b]2;x\x07\xc3\xa9\xc2\x9bb\n"
        self.assertEqual(run("symlist", "control.o", cwd=self.folder).stdout, exact)
        for locale, shown in ("C.UTF-8", b"a^[]2;x^G\xc3\xa9^[[b"), ("C", b"a^[]2;x^G\xc3\xa9\xc2^[[b"):
            with self.subTest(locale):
                terminal, output = pty.openpty()
                subprocess.run([program("symlist"), "control.o"], cwd=self.folder, stdout=output,
                               env={**os.environ, "LC_ALL": locale}, check=True)
                self.assertEqual(os.read(terminal, 1000), b"00000001 a " + shown + b"\r\n")
                os.close(output)
                os.close(terminal)

    def test_unreadable_files(self):
        missing = "No such file or directory\n"
        unknown = "file format not recognized\n"
        self.assertEqual(self.symlist(), (1, "", f"a.out: {missing}"))
        self.assertEqual(self.symlist("-u", "none", "text", "x.o"),
                         (2, "\nx.o:\nmissing\n", f"none: {missing}text: {unknown}"))
        # After a file without dynamic symbols, the next file is still listed.
        self.assertEqual(self.symlist("-Du", "x.o", "lines.so"), (0, "\nx.o:\n\nlines.so:\nother\n", "x.o: no symbols\n"))
        self.assertEqual(self.symlist("-u", "damaged.a"), (1, "\nx.o:\nmissing\n", "damaged.a: malformed archive\n"))
        status, _, messages = self.symlist("short.a")
        self.assertEqual((status, messages.splitlines()[-1]), (1, "short.a: file truncated"))
        self.assertEqual(self.symlist("-u", "--target=none", "x.o"), (1, "", "x.o: invalid bfd target\n"))
        self.assertEqual(self.symlist(*["none"] * 256)[0], 255)

    def test_unreadable_symbol_table(self):
        with open(os.path.join(self.folder, "x32.o"), "rb") as file:
            data = bytearray(file.read())
        first, = struct.unpack_from("<I", data, 32)
        for header in range(first, len(data), 40):
            if struct.unpack_from("<I", data, header + 4) == (2,):  # put the symbols outside of the file
                struct.pack_into("<I", data, header + 16, len(data))
        self.write("lost.o", data)
        status, output, messages = self.symlist("lost.o")
        self.assertEqual((status, output), (1, ""))
        self.assertTrue(messages.endswith("lost.o: file truncated\n"), messages)

    def test_options(self):
        self.assertEqual(self.symlist("-f", "x"), (1, "", "x: invalid output format\n"))
        self.assertEqual(self.symlist("-t", "h"), (1, "", "h: invalid radix\n"))
        log = subprocess.run([program("symlist"), "--stats", "x.o"], cwd=self.folder, stdout=subprocess.PIPE,
                             stderr=subprocess.STDOUT, check=True).stdout.decode()
        self.assertRegex(log, re.escape(PLAIN) + r".*: data size \d+\n$")
        status, output, _ = self.symlist("-V", "none")
        self.assertEqual((status, output.splitlines()[0]), (0, "Norvik symlist 2.8.1"))
        status, output, messages = self.symlist("--help")
        self.assertEqual((status, messages), (0, ""))
        self.assertIn(" elf32-i386", output)
        status, output, messages = self.symlist("-q")
        self.assertEqual((status, output), (1, ""))
        self.assertIn("\nUsage: ", messages)
