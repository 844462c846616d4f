import os
import struct
import subprocess
import unittest

from collection import program, run
from project import EXIT, Project
from stabs import stabs


def gcc_file(name):
    found = subprocess.run(["gcc", "-m32", "-print-file-name=" + name], capture_output=True, check=True)
    return found.stdout.decode().strip()


MAIN = r"""
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
int twice(int), counter = 5;
static void last(void) { puts("last"); }
int main(int argc, char **argv)
{
    atexit(last);
    printf("%s %.2f %d\n", argv[1], strtod("2.5", 0), twice(counter));
    int (*volatile compare)(const char *, const char *) = strcmp; // an indirect function
    return argc + compare(argv[1], "x");
}
"""
TWICE = """
extern int counter;
static int calls, *pointer = &calls;
static __thread int of_this_thread __attribute__((aligned(64)));
int twice(int n) { ++*pointer; return n * 2 + calls + counter + of_this_thread; }
"""


UNWINDING = r"""
#include <unwind.h>
static _Unwind_Reason_Code count(struct _Unwind_Context *context, void *frames)
{
    (void)context;
    return ++*(int *)frames < 3 ? _URC_NO_REASON : _URC_END_OF_STACK;
}
static int __attribute__((noinline)) inner(void) { int frames = 0; _Unwind_Backtrace(count, &frames); return frames; }
static int __attribute__((noinline)) outer(void) { return inner() + 0 * inner(); }
int main(void) { return outer(); }
"""


# Two functions: `shared`, of which the linker keeps only one copy, and one with a different name in
# each file.
FRAMES = """
 .section .text.shared, "axG", @progbits, shared, comdat
 .weak shared
shared: 1: .cfi_startproc
 .skip 3
 .cfi_endproc
 .text
 .globl %s
%s: .cfi_startproc
 .skip %d
 .cfi_endproc
 .section .debug_info
 .long 1b
"""


class Programs(Project):
    def test_koda_and_tether_make_a_program(self):
        if not os.path.exists(program("koda")):
            self.skipTest("koda is not built")
        self.write("a.s", """
            .globl _start
        _start: movl $4, %eax
            movl $1, %ebx
            movl $text, %ecx
            movl $6, %edx
            int $0x80
            movl status, %ebx""" + EXIT + """
            .data
        text: .ascii "hello\\n"
        status: .long 7
            .comm room, 100000
        """)
        self.assertEqual(run("koda", "a.s", "-o", "a.o", cwd=self.folder).returncode, 0)
        self.link("a.o", "-o", "a")
        self.assertEqual(self.execute("a"), (7, "hello\n"))

    def link_c(self, output, *inputs, static=False):
        start = [gcc_file(name) for name in ("crt1.o", "crti.o", "crtbeginT.o" if static else "crtbegin.o")]
        libraries = [os.path.dirname(gcc_file(name)) for name in ("libc.a", "libgcc.a")]
        self.link(*["-static"] * static, "-o", output, *start, *inputs, *("-L" + folder for folder in libraries),
                  "-(", "-lc", "-lgcc", "-lgcc_eh", "-)", gcc_file("crtend.o"), gcc_file("crtn.o"))

    def test_c_library(self):
        self.compile("-xc", "-fno-pic", main=MAIN, twice=TWICE)
        # The linker must also join the debugging information of these files.
        self.compile(a="a: ret" + stabs("a.c", "a", 1), b="b: ret" + stabs("b.c", "b", 1))
        self.archive("libtwice.a", {"twice.o": ["twice"]})
        for static in False, True:
            with self.subTest(static=static):
                self.link_c("main", "main.o", "a.o", "b.o", "-L.", "-ltwice", static=static)
                self.assertEqual(self.execute("main", "x"), (2, "x 2.50 16\nlast\n"))

    def test_position_independent_code(self):
        # Calls by way of the global offset table become direct ones, which are a byte shorter.
        self.compile("-xc", "-fPIC", "-fno-plt", "-O2", main=MAIN, twice=TWICE)
        self.link("-r", "main.o", "twice.o", "-o", "both.o")
        self.link_c("main", "both.o", static=True)
        self.assertEqual(self.execute("main", "x"), (2, "x 2.50 16\nlast\n"))

    def test_indirect_functions(self):
        self.compile("-xc", "-fPIE", main="static int five(void) { return 5; }\nstatic void *choose(void) { return five; }\n"
                     "int chosen(void) __attribute__((ifunc(\"choose\")));\n"
                     "int main(void) { int (*volatile function)(void) = chosen; return function() + chosen(); }")
        for static in False, True:
            with self.subTest(static=static):
                self.link_c("main", "main.o", static=static)
                self.assertEqual(self.execute("main"), (10, ""))

    def test_shared_libraries(self):
        self.compile("-xc", "-fPIC", twice=TWICE, main=MAIN)
        os.mkdir(self.path("lib"))
        self.link("-shared", "-soname", "libtwice.so.1", "twice.o", "-o", "lib/libtwice.so")
        os.symlink("libtwice.so", self.path("lib/libtwice.so.1"))
        self.link_c("main", "main.o", "-Llib", "-ltwice", "-rpath", "/nowhere", "-rpath", self.path("lib"))
        self.assertEqual(self.execute("main", "x"), (2, "x 2.50 16\nlast\n"))

    def test_section_symbols_of_shared_libraries(self):
        self.compile("-xc", "-fPIC", lib="extern int __start_set[], __stop_set[], first;\n"
                     "extern char _end[] __attribute__((visibility(\"hidden\")));\n"
                     "__attribute__((section(\"set\"))) int one = 3;\n"
                     "int get(void) { return first + (__stop_set - __start_set) + (_end >= (char *)__stop_set); }")
        self.compile(a=".globl _start\n_start: call get\n movl %eax, %ebx" + EXIT)
        self.link("-shared", "--defsym", "first=__start_set+0", "lib.o", "-o", "lib.so")
        self.link("a.o", "./lib.so")
        self.assertEqual(self.execute(), (5, ""))

    def test_weak_functions_of_shared_libraries(self):
        self.compile("-xc", "-fPIC", lib="int hook(void) __attribute__((weak));\nint get(void) { return hook ? hook() : 3; }")
        self.compile(a=".globl _start\n_start: call get\n movl %eax, %ebx" + EXIT, hook=".globl hook\nhook: movl $5, %eax\n ret")
        self.link("-shared", "lib.o", "-o", "lib.so")
        for objects, status in (["a.o"], 3), (["a.o", "hook.o"], 5):
            self.link(*objects, "./lib.so")
            self.assertEqual(self.execute(), (status, ""))

    def test_constructors_and_destructors_run_by_priority(self):
        self.write("x.ld", "ENTRY(_start) SECTIONS { . = 0x8048000 + SIZEOF_HEADERS; .text : { *(.text) } .data 0x9000000 : { *(.data) } }")
        self.compile("-xc", "-fno-pic", "-fdata-sections", main="#include <stdio.h>\n" + "".join(
            "__attribute__((%s(%d))) static void %s%d(void) { puts(\"%s %d\"); }\n" % (kind, n, kind, n, kind, n)
            for kind in ("constructor", "destructor") for n in (300, 101)) + "__thread int a, b; int main(void) { a = 0; b = 1; return a; }")
        for options in [], ["--split-by-file"], ["-T", "x.ld"]:
            with self.subTest(options):
                self.link_c("main", "main.o", *options)
                self.assertEqual(self.execute("main"), (
                    0, "constructor 101\nconstructor 300\ndestructor 300\ndestructor 101\n"))

    def test_unwinding(self):
        # Unwinds the stack as exceptions do, but in C.
        self.compile("-xc", "-fno-pic", "-fexceptions", main=UNWINDING)
        for static in False, True:
            with self.subTest(static=static):
                self.link_c("main", "main.o", static=static)
                self.assertEqual(self.execute("main"), (3, ""))
                self.assertTrue(self.frame_list("main"))

    def frame_list(self, name):
        """Return the functions listed in .eh_frame_hdr, or None if it has no list.

        Each has two addresses, which should be equal: from the list, and from its record in .eh_frame.
        """
        data = self.read(name)
        start, = struct.unpack_from("<I", data, 28)
        headers = [struct.unpack_from("<8I", data, start + 32 * n) for n in range(data[44])]
        (offset, address), = [header[1:3] for header in headers if header[0] == 0x6474e550]
        if data[offset:offset + 4] != b"\1\x1b\3\x3b":
            return None
        entries = struct.iter_unpack("<ii", data[offset + 12:][:8 * data[offset + 8]])
        return [(address + function, address + record + 8 + struct.unpack_from("<i", data, offset + record + 8)[0])
                for function, record in entries]

    def test_dropped_functions_have_no_frames(self):
        self.compile(a=FRAMES % ("_start", "_start", 5), b=FRAMES % ("other", "other", 7),
                     damaged=".section .eh_frame,\"a\"\n .long 99")
        self.link("-r", "--split-by-file", "a.o", "b.o", "-o", "both.o")
        functions = 0x1000, 0x1005, 0x100c
        unwinder = "-defsym", "dl_iterate_phdr=0"
        for inputs in ["a.o", "b.o"], ["--split-by-file", "a.o", "b.o"], ["both.o"]:
            with self.subTest(inputs):
                self.link(*inputs, "-Ttext", "1000", *unwinder)
                self.assertEqual(self.frame_list("a.out"), [(function, function) for function in functions])
        # If a frame is damaged, there is no list: a wrong one would be worse.
        self.assertEqual(self.tether("a.o", "b.o", "damaged.o", *unwinder)[0], 0)
        self.assertEqual(self.frame_list("a.out"), None)

    def test_libraries_that_libraries_need(self):
        for name, needs in ("deep", []), ("upper", ["libdeep.so"]):
            self.compile("-fPIC", **{name: ".globl %s\n.type %s, @function\n%s: movl $3, %%eax\n ret" % ((name,) * 3)})
            self.link("-shared", "-soname", "lib%s.so" % name, name + ".o", *needs, "-o", "lib%s.so" % name)
        self.compile(a=".globl _start\n_start: call upper\n movl %eax, %ebx" + EXIT)
        self.link("a.o", "libupper.so", "-rpath", self.folder)
        self.assertEqual(self.execute(), (3, ""))
        self.link("a.o", "libupper.so", "-rpath-link", ".")
        os.rename(self.path("libdeep.so"), self.path("gone"))
        self.link("a.o", "libupper.so", messages="tether: warning: libdeep.so, needed by libupper.so, "
                  "not found (try using --rpath)\n")
        self.link("-shared", "-soname", "libdeep.so.2", "deep.o", "-o", "libdeep.so.2")
        self.link("-shared", "-soname", "libupper.so", "upper.o", "libdeep.so.2", "-o", "libupper.so")
        self.link("-shared", "-soname", "libdeep.so.3", "deep.o", "-o", "libdeep.so.3")
        self.link("a.o", "libupper.so", "libdeep.so.3", "-rpath-link", ".",
                  messages="tether: warning: libdeep.so.2, needed by libupper.so, may conflict with libdeep.so.3\n")

    def test_libraries_in_the_loaders_directories(self):
        self.compile("-xc", "-fPIC", lib="#include <stdlib.h>\nint get(void) { return atoi(\"5\"); }")
        self.compile(a=".globl _start\n_start: call get\n movl %eax, %ebx" + EXIT)
        self.link("-shared", "lib.o", "-L" + os.path.dirname(gcc_file("libc.a")), "-lc", "-o", "lib.so")
        for options in [], ["-n"]:
            self.link(*options, "a.o", "./lib.so")
            self.assertEqual(self.execute(), (5, ""))

    def test_versions(self):
        self.compile("-fPIC", lib=".globl old,new,inner\n.type new, @function\nold: new: inner: movl $3, %eax\n ret",
                     a=".globl _start\n_start: call new\n movl %eax, %ebx" + EXIT,
                     b=".globl _start\n_start: call inner")
        self.write("map", "# versions\nV1 { global: old; local: inn*; };\nV2 { new; } V1;\n")
        self.link("-shared", "--version-script", "map", "lib.o", "-o", "lib.so")
        self.link("a.o", "./lib.so")
        self.assertEqual(self.execute(), (3, ""))
        self.assertEqual(self.tether("b.o", "lib.so")[::2], (
            1, "b.o: In function `_start':\nb.o(.text+0x1): undefined reference to `inner'\n"))


START = ".globl _start, foo\n_start: call foo"

# Options, code and another source, and the exit status that shows their effect.
OPTIONS = [
    (["--defsym", "n=40+1"], "movl $n, %ebx", "", 41),
    (["--wrap", "bar"], "movl $2, %ebx\n call bar", ".globl __wrap_bar, bar\n__wrap_bar: incl %ebx\n ret\nbar:", 3),
    (["-N", "-Tdata", "a000000"], "movl $6, here\nhere = . + 1\n movl $5, %ebx", "", 6),
    (["-n"], "movl $5, %ebx", "", 5),
    # The code comes after the program headers. If the linker leaves room for one header, this program needs two. If it
    # leaves room for two, the program needs only one. The linker must not switch between them forever.
    (["-n"], "movl word, %ebx\n ret\n .org 0xfa9", ".data\n.align 4\n.globl word\nword: .long 5", 5),
    (["-s"], "movl $5, %ebx", "", 5),
    (["--relax"], "movl $_start-0x8048000, %ebx", "", 0x54),
    (["-N", "-Ttext", "30000"], "movl $5, %ebx", "", 5),
    (["-Ttext", "9000000", "-Tdata", "0xa000000"], "movl $_start, %ebx\n addl $word, %ebx\n shrl $24, %ebx", ".data\n.globl word\nword: .long 1", 19),
    (["--split-by-file"], "movl word, %ebx", ".data\n.globl word\nword: .long 5", 5),
    # Runs a return instruction on the stack. Nested functions of C need an executable stack too.
    ([], "pushl $0xc3\n call *%esp\n popl %ecx\n movl $5, %ebx", ".section .note.GNU-stack,\"x\"", 5),
    (["-e", "other"], "movl $5, %ebx", ".globl other\nother: movl $9, %ebx" + EXIT, 9),
]


class Options(Project):
    def test_effects_of_options(self):
        for options, body, more, status in OPTIONS:
            with self.subTest(options):
                self.compile(a=START + EXIT + "foo: " + body + "\n ret", b=more)
                self.link(*options, "a.o", "b.o")
                self.assertEqual(self.execute(), (status, ""))

    def test_relocatable_outputs_keep_excluded_sections(self):
        self.compile(a=".globl _start\n_start: movl $5, %ebx" + EXIT + ".section .debug,\"e\"\n.ascii \"for the linker\"")
        self.link("-r", "a.o", "-o", "b.o")
        self.assertIn(b"for the linker", self.read("b.o"))
        self.link("b.o")
        self.assertNotIn(b"for the linker", self.read("a.out"))
        self.assertEqual(self.execute(), (5, ""))

    def test_relocatable_outputs_keep_section_groups(self):
        group = "\n.section set,\"awG\",@progbits,%s,comdat\n.long 1"
        self.compile(a=".globl _start\n_start: movl $__stop_set, %ebx\n subl $__start_set, %ebx" + EXIT + group % "one",
                     b=group % "two", c=group % "one")
        self.link("-r", "a.o", "b.o", "-o", "both.o")
        for inputs in ["both.o"], ["c.o", "both.o"]:
            self.link(*inputs)
            self.assertEqual(self.execute(), (8, ""))
        self.write("x.ld", "SECTIONS { /DISCARD/ : { *(set) } }")
        self.link("-r", "-T", "x.ld", "a.o", "b.o", "-o", "both.o")
        self.assertIn("undefined reference to `__start_set'", self.tether("both.o")[2])

    def test_strip_debug(self):
        self.compile(a=".globl _start\n_start: movl $5, %ebx" + EXIT + ".section .debug_x,\"\"\n.ascii \"for debuggers\"")
        for options, kept in ([], True), (["-S"], False):
            self.link(*options, "a.o")
            self.assertEqual(b"for debuggers" in self.read("a.out"), kept)
            self.assertEqual(self.execute(), (5, ""))

    def test_just_symbols(self):
        # Both files define _start. The program must start at the one in a.o.
        self.compile(rom=".globl _start, word\n_start: nop\n.data\nword: .long 5",
                     a=".globl _start\n_start: movl $word, %ebx\n subl $0x9000000, %ebx" + EXIT)
        self.link("-Ttext", "9100000", "-Tdata", "9000004", "rom.o", "-o", "rom")
        self.link("-R", "rom", "a.o")
        self.assertEqual(self.execute(), (4, ""))


if __name__ == "__main__":
    unittest.main()
