import os
import struct
import subprocess
import tempfile
import unittest

from collection import FolderTest, run

DATA = bytes.fromhex("34120a0f 5aa5c33c")
SOURCE = f"""
    .globl _start, data, after, gone
    .text
    .fill 16, 1, 0x90
_start: .fill 16, 1, 0x90
quite:  ret
    .data
    .long 7
data: .byte {", ".join(map(str, DATA))}
after: .long 1
    .weak soft
soft: .long 2
quiet: .long 3
    .bss
gone: .skip 8
"""


def archive(members, index):
    """Return an archive of (name, contents); the index maps symbols to member numbers."""
    names = b"".join(name.encode() + b"\0" for name, _ in index)
    sizes = [4 + 4 * len(index) + len(names), *(len(contents) for _, contents in members)]
    offsets = [8]
    for size in sizes:
        offsets.append(offsets[-1] + 60 + size + size % 2)
    table = struct.pack(f">{len(index) + 1}I", len(index), *(offsets[i + 1] for _, i in index))
    image = b"!<arch>\n"
    for name, contents in [("/", table + names), *members]:
        image += b"%-16s%-12d%-6d%-6d%-8o%-10d`\n" % (name.encode(), 0, 0, 0, 0o644, len(contents))
        image += contents + b"\n" * (len(contents) % 2)
    return image


def coff(executable=False, strings=b"a_name_beyond_eight\0", string_offset=4):
    """COFF with text at 0x1000 and data at 0x2000. The symbol "data" is the address of DATA."""
    text, data = b"\x90" * 32, b"\0" * 8 + DATA
    optional = struct.pack("<2H6I", 0o413, 0, 32, 16, 0, 0x1000, 0x1000, 0x2000) if executable else b""
    start = 20 + len(optional) + 2 * 40
    sections = b"".join(
        struct.pack("<8s6I2HI", name, address, address, len(contents), offset, 0, 0, 0, 0, flags)
        for name, address, contents, offset, flags in [
            (b".text", 0x1000, text, start, 0x20), (b".data", 0x2000, data, start + len(text), 0x40)])
    symbols = [
        (b".file", 0, -2, 103, b"a.c".ljust(18, b"\0")),
        (b"function", 0x1004, 1, 2, b""),
        (b"data", 0x2008, 2, 2, b""),
        (struct.pack("<2I", 0, string_offset), 0x200a, 2, 3, b""),
        (b"fixed", 0x2008, -1, 2, b""),
        (b"common", 64, 0, 2, b""),
        (b"extern", 0, 0, 2, b"")]
    table = b"".join(struct.pack("<8sIhHBB", name, value, section, 0, storage, len(extra) // 18) + extra
                     for name, value, section, storage, extra in symbols)
    header = struct.pack("<2H3I2H", 0x14c, 2, 0, start + len(text) + len(data), len(table) // 18,
                         len(optional), 2 if executable else 0)
    return (header + optional + sections + text + data + table +
            struct.pack("<I", 4 + len(strings)) + strings)


def build(options):
    with tempfile.NamedTemporaryFile() as output:
        subprocess.run(["gcc", *options, "-x", "assembler", "-", "-o", output.name], check=True,
                       input=SOURCE.encode())
        with open(output.name, "rb") as file:
            return file.read()


class Dabber(FolderTest):
    @classmethod
    def setUpClass(cls):
        program = ["-nostdlib", "-static", "-no-pie"]
        cls.files = {"object": build(["-c"]), "object32": build(["-c", "-m32"]),
                     "program": build(program), "program32": build([*program, "-m32"])}

    def write(self, image):
        super().write("file", image)

    def read(self):
        with open(os.path.join(self.folder, "file"), "rb") as file:
            return file.read()

    def dabber(self, *arguments, options=()):
        result = run("dabber", *options, "file", *arguments, cwd=self.folder)
        return result.returncode, result.stdout.decode(), result.stderr.decode()

    def assert_place(self, image, location, place):
        """Check that one byte is found and patched, exactly at place."""
        self.write(image)
        old = f"{image[place]:02x}"
        self.assertEqual(self.dabber(location, "..", "=", "e7"),
                         (0, f"0x{place:08x}  {old}\n         =  e7\n", ""))
        self.assertEqual(self.read(), image[:place] + b"\xe7" + image[place + 1:])

    def assert_symbol_error(self, image, location, message):
        self.write(image)
        self.assertEqual(self.dabber(location, "...."), (3, "", f"dabber: {message}\n"))

    def test_patch_once(self):
        image = DATA + bytes(range(16))
        self.write(image)
        script = ["0x0", "1.34", "0f0a", "=", "b.b0", "..ff", "0x4", "3cc3a55a", "=", "00000001"]
        patched = ("0x00000000  1234 0f0a\n         =  b2b0 0fff\n"
                   "0x00000004  3cc3a55a\n         =  00000001\n")
        self.assertEqual(self.dabber(*script, options=["-="]), (0, patched, ""))
        self.assertEqual(self.read(), image)
        self.assertEqual(self.dabber(*script), (0, patched, ""))
        self.assertEqual(self.read(), bytes.fromhex("b0b2ff0f 01000000") + image[8:])
        done = "0x00000000  b2b0 0fff\n0x00000004  00000001\n"
        self.assertEqual(self.dabber(*script), (1, done, ""))
        # The byte at 0x8 is only compared, and differs.
        self.assertEqual(self.dabber(*script, "0x8", "ff"), (2, done + "0x00000008  00\n", ""))

    def test_output_is_never_written_to_the_file(self):
        self.write(DATA)
        result = run("dabber", self.path("file"), "0x0", "34", "=", "00", preexec_fn=lambda: os.close(1))
        self.assertEqual((result.returncode, self.read()), (0, b"\0" + DATA[1:]))

    def test_one_mismatch_prevents_all_changes(self):
        self.write(DATA + bytes(range(17)))
        words = [f"{i:02x}" for i in range(17)]
        self.assertEqual(
            self.dabber("0x0", "34", "=", "00", "0x8", *words, "0x1", "13"),
            (2, "0x00000000  34\n0x00000008  " + " ".join(words[:16]) + "\n            10\n"
                "0x00000001  12\n", ""))
        self.assertEqual(self.read(), DATA + bytes(range(17)))
        self.assertEqual(self.dabber("0x0", "35", "=", "00", "0x1", "12", "=", "00")[0], 2)
        self.assertEqual(self.read(), DATA + bytes(range(17)))

    def test_places_in_elf_files(self):
        for name, image in self.files.items():
            with self.subTest(name):
                data = image.index(DATA)
                for location, offset in [("data", 0), ("data+7", 7), ("after", 8), ("soft", 12),
                                         ("quiet", 16), ("data+fffffffd", -3)]:
                    self.assert_place(image, location, data + offset)
                self.assert_symbol_error(image, "data+8", "data: Closer symbol must be used")
                self.assert_symbol_error(image, "quiet+fffffffc", "quiet: Closer symbol must be used")
                self.assert_symbol_error(image, "quiet+3", "quiet: No data there to be patched")
                self.assert_symbol_error(image, "gone", "gone: No data there to be patched")
                self.assert_symbol_error(image, "none", "none: Not found in symbol table")
                self.assert_symbol_error(image.replace(b"quite", b"quiet"), "quiet",
                                         "quiet: More than one local of that name")

    def test_sections_of_objects_begin_at_0(self):
        image = self.files["object"]
        self.assert_place(image, "_start+f", image.index(b"\x90" * 32) + 31)
        self.assert_symbol_error(image, "data+fffffffc", "data: Offset too big")

    def test_places_in_archives(self):
        one, two = self.files["object32"], coff()
        members = [("odd/", b"odd"), ("one/", one), ("two/", two)]
        index = [("data", 1), ("function", 2), ("quiet_one", 1)]
        image = archive(members, index)
        self.assert_place(image, "data+1", image.index(one) + one.index(DATA) + 1)
        self.assert_place(image, "function", image.index(two) + two.index(b"\x90" * 32) + 4)
        self.assert_place(image, "quiet", image.index(one) + one.index(DATA) + 16)
        self.assert_place(image, "a_name_beyond_eight", image.index(two) + two.index(DATA) + 2)
        for location, message in [("_start", "_start: Missed from archive globals"),
                                  ("extern", "extern: Symbol belongs to another file"),
                                  ("quiet_one", "quiet_one: Not found in symbol table"),
                                  ("none", "none: Not found in symbol table")]:
            self.assert_symbol_error(image, location, message)
        self.assert_symbol_error(archive([*members, ("three/", one)], index), "quiet",
                                 "quiet: More than one local of that name")
        self.assert_symbol_error(archive(members, []), "quiet", "file: Archive symbol table is empty")

    def test_places_in_coff_files(self):
        for executable in [False, True]:
            image = coff(executable)
            data = image.index(DATA)
            for location, place in [("function", image.index(b"\x90" * 32) + 4), ("data", data),
                                    ("data+1", data + 1), ("a_name_beyond_eight+5", data + 7)]:
                self.assert_place(image, location, place)
            for location, message in [("common", "common: No data there to be patched"),
                                      ("fixed", "fixed: No data there to be patched"),
                                      ("extern", "extern: Symbol belongs to another file"),
                                      ("a_name_beyond_eight+5", "a_name_beyond_eight: "
                                       "No data there to be patched")]:
                self.assert_symbol_error(image, location, message)

    def test_damaged_files(self):
        image = coff()
        table, = struct.unpack_from("<I", image, 8)
        for damaged, message in [
                (b"", "Neither ELF nor COFF format"),
                (image[:19], "Neither ELF nor COFF format"),
                (image[:table - 1], "COFF error: symtab file offset"),
                (image[:table + 100], "COFF error: symtab size"),
                (image[:-1], "COFF error: strtab size"),
                (coff(string_offset=24), "COFF error: symbol string index"),
                (image[:12] + bytes(4) + image[16:], "Symbol table not found"),
                (build(["-nostdlib", "-static", "-s"]), "Symbol table not found")]:
            self.assert_symbol_error(damaged, "data", f"file: {message}")

    def test_file_errors(self):
        self.write(DATA)
        self.assertEqual(self.dabber("0x7", "0000"), (4, "", "dabber: file: Offset too big\n"))
        result = run("dabber", "none", "0x0", "00", cwd=self.folder)
        self.assertEqual((result.returncode, result.stderr),
                         (4, b"dabber: none: No such file or directory\n"))

    def test_usage(self):
        for arguments, message in [
                ([], ""),
                (["a+0x1", "00"], "dabber: a+0x1: Bad sym[+hexoffset]\n"),
                (["0x123456789", "00"], "dabber: 0x123456789: Bad sym[+hexoffset]\n"),
                (["a", "000"], "dabber: 000: Bad oldhex\n"),
                (["a", "00", "01", "=", "00", "0001"], "dabber: 0001: Bad newhex\n"),
                (["a", "b0", "b1", "b1b0"], "dabber: end of arguments: Bad oldhex\n")]:
            with self.subTest(arguments):
                status, output, errors = self.dabber(*arguments)
                self.assertEqual((status, output), (5, ""))
                self.assertTrue(errors.startswith(message + "usage: dabber [-=n] binfile sym"), errors)
