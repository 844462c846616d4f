"""Helpers for the tests of koda: assemble a source, and read the resulting ELF object."""

import os
import struct
import tempfile

from collection import run

BINDING = {0: "local", 1: "global", 2: "weak"}
KIND = {0: "", 1: "object", 2: "function", 3: "section", 4: "file"}
UNDEFINED, ABSOLUTE, COMMON = 0, 0xfff1, 0xfff2


class Section:
    def __init__(self, name, kind, flags, data, size, link, info, align):
        self.name, self.data, self.size = name, data, size
        self.kind = {1: "progbits", 7: "note", 8: "nobits"}.get(kind, kind)
        self.flags = "".join(c for c, bit in (("w", 1), ("a", 2), ("x", 4)) if flags & bit)
        self.link, self.info, self.align = link, info, align


class Object:
    """sections by name, symbols by name, relocations as {section: [(offset, type, symbol)]}."""

    def __init__(self, data):
        assert data[:7] == b"\x7fELF\x01\x01\x01" and struct.unpack_from("<HH", data, 16) == (1, 3)
        table, = struct.unpack_from("<I", data, 32)
        size, count, names = struct.unpack_from("<HHH", data, 46)
        headers = [struct.unpack_from("<10I", data, table + n * size) for n in range(count)]

        def text(string_section, offset):
            start = headers[string_section][4] + offset
            return data[start:data.index(b"\0", start)].decode("latin-1")

        self.order = []
        for name, kind, flags, _, offset, length, link, info, align, _ in headers:
            content = b"" if kind == 8 else data[offset:offset + length]
            self.order.append(Section(text(names, name), kind, flags, content, length, link, info, align))
        self.sections = {s.name: s for s in self.order if s.name}
        self.symbols, self.relocations = {}, {}
        entries = []
        for section in self.order:
            if section.kind == 2:
                for name, value, size, info, _, index in struct.iter_unpack("<IIIBBH", section.data):
                    home = self.order[index].name if index < 0xff00 else index
                    entry = (text(section.link, name) or home, home, value, size,
                             BINDING[info >> 4], KIND[info & 15])
                    entries.append(entry[0])
                    self.symbols[entry[0]] = entry[1:]
        for section in self.order:
            if section.kind == 9:
                self.relocations[self.order[section.info].name] = [
                    (offset, info & 255, entries[info >> 8])
                    for offset, info in struct.iter_unpack("<II", section.data)]

    @property
    def text(self):
        return self.sections[".text"].data


class Result:
    def __init__(self, process, object_data):
        self.status, self.output = process.returncode, process.stdout.decode()
        self.messages = process.stderr.decode().splitlines()
        self.object = Object(object_data) if object_data else None


def assemble(source, *options, files=None):
    """Assemble the text as a.s, next to other FILES, in a temporary folder."""
    with tempfile.TemporaryDirectory() as folder:
        for name, text in {"a.s": source, **(files or {})}.items():
            path = os.path.join(folder, name)
            os.makedirs(os.path.dirname(path), exist_ok=True)
            with open(path, "wb") as file:
                file.write(text if isinstance(text, bytes) else text.encode())
        process = run("koda", "-o", "a.o", *options, "a.s", cwd=folder)
        data = None
        if os.path.exists(os.path.join(folder, "a.o")):
            with open(os.path.join(folder, "a.o"), "rb") as file:
                data = file.read()
        return Result(process, data)


def text_of(test, source, *options):
    """The bytes of .text, for a source that causes no messages."""
    result = assemble(source, *options)
    test.assertEqual((result.messages, result.status), ([], 0), source)
    return result.object.text.hex()
