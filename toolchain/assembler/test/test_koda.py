import os
import pty
import re
import subprocess
import tempfile
import unittest

from collection import program, run
from koda_object import ABSOLUTE, Object, assemble, text_of

# Sources with blanks, comments and separators, and the bytes that they produce.
SCRUBBED = [
    ("  .byte   1 ,  2   # one / two\n", "0102"),
    ("a :.byte 1; b:  .byte b - a / size\n", "0101"),
    (".byte 'a , '\\t', 'b'\n", "610962"),
    ("# 12 \"other.c\"\n\t# nothing\n.byte 1;;\n", "01"),
    ("#NO_APP\n\t.byte\t6/2,1\n", "0301"),
    ("#NO_APPLE\n  .byte  6 / two\n", "06"),
    ("X: .BYTE 1; .Byte 2\n", "0102"),
    (".byte 1\n.end\n.foo\n", "01"),
]


class Source(unittest.TestCase):
    def test_scrubbed_text(self):
        for source, expected in SCRUBBED:
            with self.subTest(source):
                self.assertEqual(text_of(self, source), expected)

    def test_lines_of_any_length_and_strings_across_buffers(self):
        text = "x" * 99999
        source = '.ascii "%s"\n%s.byte %s\n' % (text, ".byte 7\n" * 5000, ",".join(["1"] * 50000))
        self.assertEqual(text_of(self, source), text.encode().hex() + "07" * 5000 + "01" * 50000)

    def test_missing_end_of_line(self):
        for end in "", "  ":
            result = assemble("\n.byte 1" + end)
            self.assertEqual(result.messages[1:], [
                "a.s:2: Warning: end of file not at end of a line; newline inserted"])
            self.assertEqual(result.object.text, b"\1")

    def test_includes(self):
        files = {"one/x.inc": ".byte 1\n.include \"y.inc\"\n", "two/y.inc": ".byte 2\n.end\n.foo\n", "y.inc": ".foo\n"}
        source = '.include "x.inc"\n.byte 3\n.bar\n'
        self.assertEqual(assemble(source, "-Ione", "-Itwo", files=files).messages[1:], [
            "./y.inc:1: Error: Unknown pseudo-op:  `.foo'", "a.s:3: Error: Unknown pseudo-op:  `.bar'"])
        del files["y.inc"]
        result = assemble(source[:-5], "-Ione", "-Itwo", files=files)
        self.assertEqual((result.messages, result.object.text), ([], b"\1\2\3"))

    def test_messages_name_the_logical_line(self):
        result = assemble('.appfile "x.y"\n.appline 10\n.foo\n.line 20\n.foo\n\n.foo\n')
        self.assertEqual(result.messages, [
            "x.y: Assembler messages:", "x.y:10: Error: Unknown pseudo-op:  `.foo'",
            "x.y:21: Error: Unknown pseudo-op:  `.foo'", "x.y:23: Error: Unknown pseudo-op:  `.foo'"])


ERRORS = [
    (") x", "Rest of line ignored. First ignored character is `)'."),
    (".long 1 2", "Rest of line ignored. First ignored character is `2'."),
    ("x = x", "Symbol definition loop encountered at x"),
    ("x: nop\n.equiv x,1", "symbol `x' already defined"),
    (".long 1b", "backw. ref to unknown label \"1:\", 0 assumed."),
    ("jmp 5f", "local label \"5\" (instance number 1 of a fb label) is not defined"),
    (".long ext-x\nx:", "Can't emit reloc {- .text-seg symbol \"x\"} @ file address 0."),
    ("x: .byte x+y-x\ny=300", "Value of 300 too large for field of 1 bytes at 0"),
    ("loop 1f; .space 200; 1:", "Value of 200 too large for field of 1 bytes at 1"),
    (".symver f,f@@V", "invalid attempt to declare external version name as default in symbol `f@@V'"),
    (".long (ext+4)*2", "undefined symbol ext in operation"),
    ("andl $~ext,%eax", "undefined symbol ext in operation"),
    ("x: .long 1,-x+.", "invalid section for operation"),
    (".quad ~0x10000000000000", "bignum number invalid; zero assumed"),
    (".previous", ".previous without corresponding .section; ignored"),
    (".bss" + "\n.space 2000000000" * 3, None),
    ("1$: nop\n1$: nop", None),
    ('.include "a.s"\n.include "a.s"', None),
    (".long " + "(" * 5000, None),
    ("x: nop\nx: nop", None),
    (".abort", None),
]
FATAL = {-6: "section `.bss' is larger than 4 GB", -5: 'label "1$" redefined', -4: "include files nested too deeply", -3: "expression nested too deeply", -2: "Symbol x already defined.",
         -1: ".abort detected.  Abandoning ship."}


class Errors(unittest.TestCase):
    def test_errors_leave_no_object(self):
        for n, (source, message) in enumerate(ERRORS):
            with self.subTest(source[:20]):
                result = assemble(source + "\n")
                message = "Error: " + message if message else "Fatal error: " + FATAL[n - len(ERRORS)]
                self.assertEqual(result.messages[0], "a.s: Assembler messages:")
                self.assertEqual([m.split(": ", 1)[1] for m in result.messages[1:]], [message])
                self.assertEqual((result.status, result.object), (1, None))

    def test_missing_local_labels_are_reported_where_they_are_used(self):
        result = assemble("nop\njz 5f\n.long 6f\nnop\n")
        self.assertEqual([m.split(" (")[0] for m in result.messages[1:]], [
            "a.s:2: Error: local label \"5\"", "a.s:3: Error: local label \"6\""])

    def test_invalid_strings_skip_only_their_line(self):
        for start in ".stabs", ".xstabs", ".print", '.print "a\\0"', '.section "a\\0"':
            with self.subTest(start):
                self.assertEqual(assemble(start + "\n.foo\n").messages[2:],
                                 ["a.s:2: Error: Unknown pseudo-op:  `.foo'"])

    def test_objects_with_errors(self):
        result = assemble(".byte 1\n.foo\n", "-Z")
        self.assertEqual(result.messages[2:], [
            "a.s:2: Warning: 1 error, 0 warnings, generating bad object file.", ""])
        self.assertEqual((result.status, result.object.text), (1, b"\1"))

    def test_the_source_is_not_overwritten(self):
        with tempfile.TemporaryDirectory() as folder:
            path, link = os.path.join(folder, "x.s"), os.path.join(folder, "y.s")
            with open(path, "w") as file:
                file.write(" nop\n")
            os.symlink("x.s", link)
            outer = os.path.join(folder, "outer.s")
            with open(outer, "w") as file:
                file.write('.include "%s"\n' % path)
            for arguments in [["koda", "-o", path, path], ["koda", "-o", link, path], ["koda", "-o", path, outer],
                              ["koda", "-o", os.devnull, "-al=" + path, path]]:
                with self.subTest(arguments):
                    result = run(*arguments)
                    self.assertIn(b"would overwrite the ", result.stderr)
                    self.assertEqual((result.returncode, os.path.getsize(path)), (1, 5))

    def test_links_to_an_old_object(self):
        with tempfile.TemporaryDirectory() as folder:
            old, new = os.path.join(folder, "old"), os.path.join(folder, "new")
            with open(old, "w") as file:
                file.write("o\0d")
            for link in os.link, os.symlink:
                link(old, new)
                self.assertEqual(run("koda", "-o", new, "-", input=b" nop\n").returncode, 0)
                self.assertEqual((os.path.getsize(old), os.path.islink(new)), (3, False))
                os.remove(new)

    def test_unterminated_strings(self):
        result = assemble('.ascii "a\n nop\n')
        self.assertEqual((result.messages[1], result.status), ("a.s:2: Error: end of file in string: inserted '\"'", 1))
        # x is `a\`. Its backslash escapes the closing quote of .ascii.
        result = assemble('.macro m x y\n.ascii "\\x"\n.endm\n m "a\\"b"\n')
        self.assertEqual((result.messages[-1], result.status), (
            "a.s:4: Error: Rest of line ignored. First ignored character valued 0x0.", 1))

    def test_text_files_are_not_overwritten(self):
        with tempfile.TemporaryDirectory() as folder:
            path = os.path.join(folder, "x.s")
            with open(path, "w") as file:
                file.write(" nop\n")
            for sources in ["x.o"], ["-"], []:
                result = run("koda", "-o", path, *sources, cwd=folder)
                self.assertIn(b"the object would overwrite the text file", result.stderr)
                self.assertEqual((result.returncode, os.path.getsize(path)), (1, 5))

    def test_write_errors(self):
        for name, reason in [(os.curdir, b"create .: Is a directory"),
                             ("/dev/full", b"write /dev/full: No space left on device")]:
            result = run("koda", "-o", name, "-", input=b" nop\n")
            self.assertIn(b"FATAL: Can't " + reason, result.stderr)
            self.assertEqual(result.returncode, 1)

    def test_closed_standard_error(self):
        with tempfile.TemporaryDirectory() as folder:
            path = os.path.join(folder, "x.o")
            objects = []
            for closing in None, lambda: os.close(2):
                run("koda", "-o", path, input=b".byte 300\n", preexec_fn=closing)
                with open(path, "rb") as file:
                    objects.append(file.read())
        self.assertEqual(*objects)

    def test_only_ordinary_files_are_removed(self):
        with tempfile.TemporaryDirectory() as folder:
            pipe = os.path.join(folder, "pipe")
            os.mkfifo(pipe)
            reader = os.open(pipe, os.O_RDONLY | os.O_NONBLOCK)
            self.assertEqual(run("koda", "-o", pipe, "-", input=b".foo\n").returncode, 1)
            os.close(reader)
            self.assertTrue(os.path.exists(pipe))


class Options(unittest.TestCase):
    def test_several_sources(self):
        with tempfile.TemporaryDirectory() as folder:
            for name in "12":
                with open(os.path.join(folder, name), "w") as file:
                    file.write(".byte %s\n.end\n%s" % (name, ".byte 7\n" * 9999))
            for options in [], ["--"]:
                run("koda", *options, "1", "-", "2", cwd=folder, input=b".byte 9\n")
                with open(os.path.join(folder, "a.out"), "rb") as file:
                    self.assertEqual(Object(file.read()).text, b"\1\x09\2")

    def test_defsym(self):
        result = assemble(".byte n, m\n", "--defsym", "n=0x10", "-defsym", "m=1", "--defsym", "n=3")
        self.assertEqual(result.object.text, b"\x10\1")
        self.assertEqual(result.object.symbols["n"][:2], (ABSOLUTE, 16))

    def test_data_in_text(self):
        result = assemble("d1: .byte 1\n.data\n.byte 3\n.section .data\n.byte 4\n.text\n.byte 2\n", "-R")
        self.assertEqual(result.object.text, b"\1\2\3\4")
        self.assertEqual(result.object.sections[".data"].size, 0)

    def test_local_symbols_and_warnings(self):
        self.assertIn(".Lx", assemble(".Lx: nop\n", "-L").object.symbols)
        self.assertEqual(assemble(".byte 256\n", "-W").messages, [])

    def test_options_that_print_or_fail(self):
        name = program("koda")
        for arguments, status, expected in [
                (["--help"], 0, "Usage: %s [option...] [asmfile...]\n" % name),
                (["--version"], 0, "Norvik assembler "),
                (["--dump-config"], 0, "alias = i386-orbel-sysv4\ncanonical = i386-orbel-sysv4\n"
                                       "cpu-type = i386\nbfd-target = elf32-i386\n"),
                (["--itbl", "x"], 1, "Failed to read instruction table x\n"),
                (["-ax"], 1, "Assembler messages:\nFatal error: invalid listing option `x'\n"),
                (["-o", "-al"], 1, "Assembler messages:\nFatal error: -o needs a file name, not `-al'\n"),
                (["--defsym", "x=1O"], 1, "Assembler messages:\nFatal error: bad defsym; `1O' is not a number\n"),
                (["--defsym", "x=0x100000000"], 1,
                 "Assembler messages:\nFatal error: bad defsym; `0x100000000' has more than 32 bits\n"),
                (["--defsym", "x"], 1,
                 "Assembler messages:\nFatal error: bad defsym; format is --defsym name=value\n")]:
            with self.subTest(arguments):
                result = run("koda", *arguments)
                self.assertEqual(result.returncode, status)
                self.assertTrue((result.stdout + result.stderr).decode().startswith(expected))

    def test_control_characters_are_escaped_on_terminals(self):
        terminal, output = pty.openpty()
        subprocess.run([program("koda"), "-o", os.devnull], input=b'.print "a\f\x1b]2;x\\7"\n', stdout=output, check=True)
        self.assertEqual(os.read(terminal, 1000), b"a\f^[]2;x^G\r\n")
        os.close(output)
        os.close(terminal)

    def test_one_end_of_input_ends_typed_source(self):
        terminal, keyboard = pty.openpty()
        os.write(terminal, b"nop\n\4")
        self.assertEqual(run("koda", "-o", os.devnull, stdin=keyboard).returncode, 0)
        os.close(keyboard)
        os.close(terminal)

    def test_messages_are_written_by_lines(self):
        read_end, errors = os.pipe2(os.O_DIRECT)  # each read returns one write
        with tempfile.TemporaryDirectory() as folder:
            subprocess.run([program("koda")], input=b"foo\n", stderr=errors, cwd=folder)
        self.assertEqual([os.read(read_end, 1000), os.read(read_end, 1000)], [
            b"{standard input}: Assembler messages:\n", b"{standard input}:1: Error: no such 386 instruction: `foo'\n"])
        os.close(read_end)
        os.close(errors)

    def test_statistics(self):
        messages = assemble("x: jmp x\n.long y\n", "--statistics").messages
        self.assertIn("fixups: 1", messages)
        slots = re.search(r"\t(\d+)/1024 slots used \((\d+)%\)", "\n".join(messages))
        self.assertEqual(int(slots[1]) * 100 // 1024, int(slots[2]))


if __name__ == "__main__":
    unittest.main()
