"""Helpers for the tests of tether: a folder with sources, objects and linked outputs."""

import os
import struct
import subprocess

from collection import FolderTest, program, run, run_i386

# Ends the program with the status in %ebx.
EXIT = "\n movl $1, %eax\n int $0x80\n"

# The object-file library does not free its memory before the program ends.
ENVIRONMENT = {**os.environ, "ASAN_OPTIONS": "detect_leaks=0"}


def member(name, contents):
    return b"%-16s%-12d%-6d%-6d%-8o%-10d`\n" % (name, 0, 0, 0, 0o644, len(contents)) + \
        contents + b"\n" * (len(contents) % 2)


class Project(FolderTest):
    def read(self, name):
        with open(self.path(name), "rb") as file:
            return file.read()

    def compile(self, *options, **sources):
        """compile(a="nop") makes a.o. Sources are in assembler, or in C with the option -xc."""
        for name, source in sources.items():
            self.write(name + ".s", source + "\n")
        language = [] if "-xc" in options else ["-xassembler"]
        subprocess.run(["gcc", "-m32", "-c", *language, *options, *(name + ".s" for name in sources)],
                       cwd=self.folder, check=True)

    def archive(self, name, members):
        """Makes an archive of MEMBERS: {object: [the symbols that it defines]}."""
        names, offsets, images = b"", [], b""
        count = sum(map(len, members.values()))
        index_size = 4 + 4 * count + sum(len(s) + 1 for symbols in members.values() for s in symbols)
        start = 8 + 60 + index_size + index_size % 2
        for file, symbols in members.items():
            offsets += [start + len(images)] * len(symbols)
            names += b"".join(s.encode() + b"\0" for s in symbols)
            images += member(file.encode() + b"/", self.read(file))
        index = struct.pack(">%dI" % (count + 1), count, *offsets) + names
        self.write(name, b"!<arch>\n" + member(b"/", index) + images)

    def tether(self, *arguments):
        """Returns status, output and messages, in which the program's name is "tether"."""
        result = run("tether", *arguments, cwd=self.folder, env=ENVIRONMENT)
        texts = [text.decode().replace(program("tether"), "tether") for text in (result.stdout, result.stderr)]
        return result.returncode, *texts

    def link(self, *arguments, messages=""):
        """Links without an error, and with exactly these MESSAGES; returns the standard output."""
        status, output, errors = self.tether(*arguments)
        self.assertEqual((errors, status), (messages, 0), arguments)
        return output

    def execute(self, name="a.out", *arguments, **environment):
        process = run_i386([self.path(name), *arguments], cwd=self.folder, capture_output=True,
                           env={**os.environ, **environment})
        return process.returncode, process.stdout.decode()
