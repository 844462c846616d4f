import struct
import unittest

from collection import FolderTest, run


def section(path, name):
    """The bytes of a section of an ELF object."""
    with open(path, "rb") as file:
        image = file.read()
    table, = struct.unpack_from("<I", image, 32)
    size, count, names = struct.unpack_from("<3H", image, 46)
    headers = [struct.unpack_from("<10I", image, table + i * size) for i in range(count)]
    for header in headers:
        start = headers[names][4] + header[0]
        if image[start:image.index(b"\0", start)] == name.encode():
            return image[header[4]:header[4] + header[5]]
    raise KeyError(name)


class Macros(FolderTest):
    def assemble(self, source, *options):
        """Assembles SOURCE; returns the messages without their heading, and the status."""
        self.write("in.s", source)
        result = run("koda", *options, "-o", "out.o", "in.s", cwd=self.folder)
        return result.stderr.decode().partition("messages:\n")[2], result.returncode

    def test_bytes(self):
        for source, expected in [
                (".macro m a, b=7\n.byte \\a, \\b\n.endm\nM 1\nm 1 2\nm b=4, a=3", "010701020304"),
                (".macro m a b\n.byte \\a, \\b\n.endm\n.irp x,1,2\nm \\x \\x\n.endr", "01010202"),
                (".irp r,%a %b\n.ascii \"\\r\"\n.endr", "25612562"),
                (".irp r,10 % 3\n.byte \\r\n.endr", "01"),
                (".macro m a=(1) b=2\n.byte \\a, \\b\n.endm\nm\nm (3) 4", "01020304"),
                (".macro m\n.ascii \";\"\n.endm\nm", "3b"),
                (".macro m a\n.ascii \"\\a\"\n.endm\nm \"x;\"; .byte 1", "783b01"),
                (".macro m a\n.byte \\a&6, 1 & 3\n.endm\nm 7", "0601"),
                (".macro m a\n.byte \\@\n.ascii \"\\a\"\n.endm\nm \"x, y\"\nm z", "00782c2079017a"),
                (".macro to n\n.byte \\n\n.if \\n\nto \"(\\n-1)\"\n.endif\n.endm\nto 3", "03020100"),
                (".macro m a\n.rept 2\n.if \\a\n.exitm\n.endif\n.byte 1\n.endr\n.byte 2\n.endm\nm 1\nm 0",
                 "02010102"),
                (".macro outer\n.macro inner\n.byte 5\n.endm\n.endm\nouter\ninner\n", "05"),
                (".macro m\n.byte 1\n.endm\n.macro M\n.byte 2\n.endm\nm\n", "02"),
                (".rept 2\n.irp x,1,2\n.irpc y,ab\n.byte \\x, 0x\\y\n.endr\n.endr\n.rep 1\n.byte 9\n"
                 ".endr\n.endr", "010a010b020a020b09" * 2),
                (".rept 0\n.byte 1\n.endr\n.irp x\n.byte 1\\x\n.endr\n.byte 3", "0103"),
                (".rept 2; .byte 1; .byte 2; .endr; .byte 3", "0102010203"),
                (".if 0\n.if none\n.byte 1\n.else\n.byte 2\n.endif\n.err\n.else\n.byte 3\n.endif", "03"),
                (".iflt -1\n.byte 1\n.endif\n.ifge -1\n.byte 2\n.endif\n.ifeq 0\n.byte 3\n.endc", "0103"),
                (".ifdef x\n.byte 1\n.endif\n.long x\n.ifdef x\n.byte 2\n.endif\n.ifndef x\n.byte 3\n"
                 ".endif", "0000000002"),
                (".ifc a b , a b\n.byte 1\n.endif\n.ifnc a,b\n.byte 2\n.endif", "0102"),
                (".ifeqs \"a\",\"a\"\n.byte 1\n.endif\n.ifnes \"a\", \"a\"\n.byte 2\n.endif", "01")]:
            with self.subTest(source):
                self.assertEqual(self.assemble(f".data\n{source}\n"), ("", 0))
                self.assertEqual(section(self.path("out.o"), ".data").hex(), expected)

    def test_label_names_a_macro(self):
        for formals, expected in [("a", "05"), ("(a,b=4)", "0504"), ("(a, b=(1+2))", "0503")]:
            with self.subTest(formals):
                values = "\\a, \\b" if "b" in formals else "\\a"
                source = f".data\nm: .macro {formals}\n.byte {values}\n.endm\nm 5\n"
                self.assertEqual(self.assemble(source), ("", 0))
                self.assertEqual(section(self.path("out.o"), ".data").hex(), expected)

    def test_errors(self):
        for source, messages in [
                (".macro m a\n.endm\n\nm 1 2", ["4: Error: too many positional arguments"]),
                (".macro m\n.byte 1\n.err\n.endm\n\nm\n.err",
                 ["6: Error: .err encountered", "7: Error: .err encountered"]),
                ("\n.macro m\n", ["2: Error: unexpected end of file in macro definition"]),
                ("\n.rept 2", ["2: Error: rept without endr"]),
                (".macro m\n.endm\n.purgem M\nm", None),
                (".exitm\n.byte 1", ["1: Error: no macro or repetition to exit"]),
                ("\n.if 1\n.else",
                 ["3: Error: end of file inside conditional",
                  "2: Error: here is the start of the unterminated conditional",
                  "3: Error: here is the \"else\" of the unterminated conditional"]),
                (".macro m\n.if 1\n.endm\nm\n.endif",
                 ["4: Error: end of macro inside conditional",
                  "4: Error: here is the start of the unterminated conditional"]),
                (".if 1\n.else\n.else\n.endif",
                 ["3: Error: duplicate \"else\" - ignored",
                  "2: Error: here is the previous \"else\"", "1: Error: here is the previous \"if\""]),
                (".endif\n.else", ["1: Error: \".endif\" without \".if\"",
                                   "2: Error: .else without matching .if - ignored"]),
                (".if x\n.endif", ["1: Error: non-constant expression in \".if\" statement"]),
                (".macro m\nm\n.endm\nm", ["4: Fatal error: macros nested too deeply"])]:
            with self.subTest(source):
                text, status = self.assemble(source + "\n")
                self.assertEqual(status, 1)
                if messages:
                    self.assertEqual(text.splitlines(), ["in.s:" + message for message in messages])
