import os
import resource
import signal
import subprocess
import unittest

from collection import FolderTest, program, run


def lines(text):
    """The lines of TEXT without their indentation; | stands for a tab."""
    rows = text.strip("\n ").split("\n")
    return "".join(row.lstrip(" ") + "\n" for row in rows).replace("|", "\t")


class Premac(FolderTest):
    def premac(self, source, *options):
        self.write("in.s", source)
        result = run("premac", *options, "in.s", cwd=self.folder)
        return result.stdout.decode(), result.stderr.decode(), result.returncode

    def check(self, cases, *options):
        for source, expected in cases:
            with self.subTest(source):
                self.assertEqual(self.premac(lines(source.rstrip() + "\n|.END"), *options),
                                 (lines(expected), "", 0))

    def test_loops_conditionals_and_macros(self):
        self.check([
            ("""
                i|.ASSIGNA 0
                |.AWHILE \\&i LT 4
                |.long \\&i*\\&i
                i|.ASSIGNA \\&i+1
                |.AENDW
             """, "|.long 0*0\n|.long 1*1\n|.long 2*2\n|.long 3*3"),
            ("|.AREPEAT 3\n|x\n|.AENDR\n|.AREPEAT 0\n|y\n|.AENDR", "|x\n|x\n|x"),
            ("|.RADIX H\n|.AREPEAT 0B\n|x\n|.AENDR", "\n".join(["|x"] * 11)),
            ("""
                |.AIF 1 EQ 1
                |a
                |.AELSE
                |.AIF 1 EQ 1
                |b
                |.AENDI
                |.AIF
                |b \\&unknown
                |.AELSE
                |c
                |.AENDI
                |.AENDI
                |.aif "x" ne "y"
                |d
                |.aendi
             """, "|a\n|d"),
            ("""
                |.MACRO inner a, b=2
                |i \\a \\b l\\@
                |.ENDM
                |.MACRO outer a
                |.AIF \\a GT 1
                |inner b=\\a
                |.EXITM
                |.AENDI
                |o \\a
                |.ENDM
                lab:|outer 1
                |outer 3
                |inner 1
             """, "lab:\n|o 1\n|i  3 l00002\n|i 1 2 l00003"),
            ("|.MACRO m a, b\n|.byte \\a\n|.byte \\b\n|.ENDM\n|m 'x, '=\n|m '\\n, ')\n|m $Q'17, $' '\n"
             "|m H'1f, 'to '",
             "|.byte 'x\n|.byte '=\n|.byte '\\n\n|.byte ')\n|.byte $15\n|.byte $' '\n|.byte 31\n|.byte 'to '"),
        ])

    def test_exitm_closes_conditionals(self):
        source = "|.MACRO m\n|.AIF 1 EQ 1\n|.EXITM\n|.AENDI\n|.ENDM\n" + "|m\n" * 150
        self.check([(source + "|.AIF 0 EQ 1\n|a\n|.AELSE\n|b\n|.AENDI\n|c", "|b\n|c")])

    def test_names_and_numbers(self):
        self.check([
            ("size|.EQU H'10+2*3\n|.size f,size ! size\n|mov size, lsize, \"size\"",
             "|.size f,22 ! size\n|mov 22, lsize, \"size\""),
            ("x|.EQU 0x1F # c\n|.byte x, 0x1f\n|.align 4,0x90 # c\n|.AREPEAT 0x2\n|a\n|.AENDR",
             "|.byte 31, 0x1f\n|.align|4,144\n|a\n|a"),
            ("x|.EQU 5-a\n|.long x, 7/2*(1+2), 6&3", "|.long 5-a, 7/2*(1+2), 6&3"),
            ("size|.EQU 4\n|movl $size, $H'1f, $010, $size2\n|.RADIX H\n|push $10",
             "|movl $4, $31, $010, $size2\n|push $16"),
            ("|.byte B'101, Q'17, D'9, H'fF, 1b, 0x1f, 007", "|.byte 5, 15, 9, 255, 1b, 0x1f, 7"),
            ("|.double .05, -.007e-3\n|.irpc c, 007 ! no .LEN\n|.byte \\c\n|.endr",
             "|.double .05, -.007e-3\n|.irpc c, 007 ! no .LEN\n|.byte \\c\n|.endr"),
            ("I|.EQU 5\n|.double 1.05, 5000000000, 'I, \"it's 010\\\" 010\" ! don't, I'm",
             "|.double 1.05, 5000000000, 'I, \"it's 010\\\" 010\" ! don't, I'm"),
            ("n|.ASSIGNA 20\n|.RADIX H\nx|.EQU 10\n|.octa 10, x, \\&n, \\(10), "
             "123456789abcdef0123456789abcdef0",
             f"|.octa 16, 16, 20, 10, {0x123456789abcdef0123456789abcdef0}"),
            ("r|.REG (%eax)\ns|.ASSIGNC \"a b\"\nl\\$k|nop\n|mov r, \"\\&s\", \\&s'c",
             "l0:|nop\n|mov %eax, \"a b\", a bc"),
            ("n|.EQU 4\nend = . - start+n\nend: nop", "end|= . - start+4\nend:|nop"),
            ("x.y|.EQU 7\n|.RADIX H\ncnt.10: .long cnt.10, x.y\na.b = 6\n|.local cnt.10",
             "cnt.10:|.long cnt.10, 7\na.b|= 6\n|.local cnt.10"),
            ("x|.EQU 5\ni|.ASSIGNA 1\nn|.EQU a.len+x\nx.len = . - x.y\n|movl x.len(%ebx), p\\&i.substr(%ebx), $x.y, n",
             "x.len|= . - x.y\n|movl x.len(%ebx), p1.substr(%ebx), $x.y, a.len+5"),
            ("|.equ K, 0x10\n|movw $K,%ax", "|.equ K, 0x10\n|movw $K,%ax"),
            ("|movb $'a,%al", "|movb $'a,%al"),
            ("n|.EQU 5\n|.ascii \"a\\\"n\", n\n|.byte '\\'', n", "|.ascii \"a\\\"n\", 5\n|.byte '\\'', 5"),
            ("s|.ASSIGNC \"hello\"\ni|.ASSIGNA 1\n|.x .LEN(\"\\&s\") .instr(\\&s,l,0) "
             ".INSTR(\\&s,l,\\&i+2) .INSTR(\\&s,x) .SUBSTR(\"\\&s\",\\&i,3) .SUBSTR(\"hi\",1,5) .SUBSTR(\"hi\",1,1)|.",
             "|.x 5 2 3 -1 \"ell\"   \"i\"|."),
            ("|movl $.LEN(\"ab\"),x$.LEN(\"ab\")", "|movl $2,x$.LEN(\"ab\")"),
        ])

    def test_data_keywords(self):
        self.check([
            ("a|.DB 1,2, x+3 ! c\n|.DATA.W 1\n|.DATA -1\n|.data",
             "a:|.byte|1,2,x+3 ! c\n|.short|1\n|.long|-1\n|.data"),
            ("|.SDATA \"ab\",\"c\"\n|.SDATAC \"ab\"\n|.SDATAZ \"\\xe4\"\n|.SDATAB 2,\"a\""
             .replace("\\xe4", "\u00e4"),
             "|.byte|97,98,99\n|.byte|2,97,98\n|.byte|195,164,0\n|.byte|97\n|.byte|97"),
            ("|.RES.B 3,4\n|.SRESZ.B 3\n|.DATAB.W 3,4\n|.ALIGN 4,1\n|.EXPORT a",
             "|.space|3\n|.space|4\n|.space|4\n|.fill|3,2,4\n|.align|4,1\n|.global|a"),
            ("|.FORM COL=80\n|.HEADING \"t\"\n|.PAGE\n|.PRINT NOLIST",
             "|.psize 60,80\n|.title|\"t\"\n|.eject\n|.nolist"),
        ])

    def test_alternate_syntax(self):
        self.check([("""
                |macro m a b
                |first
                |local l
                l:|db a
                |dw b
                |endm
                |m "xy" %3*4
                |sdata 'a' <b!>>
             """, "|first\n\nLL0001:|.byte|120,121\n|.short|12\n|.byte|97,98,62"),
                    ("n|EQU 5\n|sdata 'n'", "|.byte|110")], "-a")

    def test_mri_syntax(self):
        source = lines("""
            * comment
            m|MACRO
            |mov\\0 \\2,NARG
            |ENDM
            |m.w a,b comment
            |IFEQ 1
            |IFEQ 0
            |bad
            |ENDC
            |bad
            |ELSEC
            |REPT 2
            |IRPC x,07
            |c x
            |ENDR
            |ENDR
            |ENDC
            |IFC 'it''s', 'it''s'
            |IFNC a , a;
            |bad
            |ENDC
            |same
            |ENDC
            n|EQU 1 one
            |DATA.W n
            |END m
            """)
        self.assertEqual(self.premac(source, "--mri"), (lines(
            "* comment\n|movw b,2\n|c 0\n|c 7\n|c 0\n|c 7\n|same\n|.short|1\n|END m"), "", 0))

    def test_messages_show_the_input_stack(self):
        self.write("inc.s", "\n\tm\n")
        source = lines("|.MACRO m\n|nop\n|.AENDI\n|.ENDM\n|.INCLUDE \"inc.s\"\n|.END")
        self.assertEqual(self.premac(source), (
            "\n\tnop\n", "in.s:5 inc.s:2 macro expansion:2 AENDI without AIF.\n", 1))

    def test_errors(self):
        for source, message in [
                ("a|.ASSIGN 1\na|.ASSIGN 2", "in.s:2 redefinition not allowed\n"),
                ("|.DB a+b", "in.s:1 can't add two relocatable expressions\n"),
                ("x|.EQU 4(%ebp)", "in.s:1 can't read `(%ebp)' in expression.\n"),
                ("|.align 4,1<<4", "in.s:1 can't read `<<4' in expression.\n"),
                ("|.DL 4294967295,4294967296", "in.s:1 number in expression does not fit into 32 bits.\n"),
                ("|.AIF 1 EQ 1\n|.AIF 1 EQ 0\n|.AELSE\n|.AENDI", "in.s:1 AIF without AENDI.\n"),
                ("|.DB 1/0", "in.s:1 attempt to divide by zero.\n"),
                ("|.DB a*2", "in.s:1 the * operator cannot take non-absolute arguments.\n"),
                ("|.byte X'1", "in.s:1 Illegal base character X.\n"),
                ("|.AIF a EQ 1\n|.AENDI", "in.s:1 Conditional operator must have absolute operands.\n"),
                ("|.MACRO m a\n|.ENDM\n|m 1 2", "in.s:3 too many positional arguments\n"),
                ("|.RES none", "in.s:1 res needs absolute expression for fill count.\n"),
                ("|.RES.L 1000000000", "in.s:1 .space repeat count is too large\n"),
                ("|.RADIX X\n|.MACRO m\n|.local x\n|.ENDM\n|m",
                 "in.s:1 radix is X must be one of b, q, d or h\n"
                 "in.s:5 macro expansion:1 LOCAL outside of MACRO\n"),
                ("|.AREPEAT 2", "in.s:1 AREPEAT without a AENDR at 1.\n"),
                ("|.INCLUDE \"none\"", "in.s:1 Can't open include file `none'.\n"),
                ("|.MACRO m\n|m\n|.ENDM\n|m",
                 "in.s:4 macro expansion:1 Unreasonable expansion (-u turns off check).\n"),
                ("|.MACRO m\n|m\n|x\n|.ENDM\n|m",
                 "in.s:5 " + "macro expansion:1 " * 28 + "unreasonable nesting.\n")]:
            with self.subTest(source):
                _, messages, status = self.premac(lines(source + "\n|.END" * ("AREPEAT" not in source)))
                self.assertEqual((messages, status), (message, 1))

    def test_arithmetic_wraps(self):
        self.check([("|.DL (-2147483647-1)/-1,2147483647+1,3/-2,~5,6~3",
                     "|.long|-2147483648,-2147483648,-1,-6,5")])

    def test_files(self):
        os.mkdir(os.path.join(self.folder, "dir"))
        self.write("dir/a.inc", "\tfound\r\n .END\n dropped\n")
        self.write("1.s", "x .EQU 1\n .INCLUDE \"a.inc\"\n .END\n dropped\n")
        self.write("2.s", " a\n b\n+ x\\$y\\$z\n last")
        result = run("premac", "-Idir", "-Dy", "--define", "z=-0x5", "-o", "out", "1.s", "2.s",
                     cwd=self.folder)
        self.assertEqual((result.stdout, result.returncode), (b"", 0))
        self.assertEqual(result.stderr, b"2.s:4 End of file not at start of line.\n"
                                        b"END missing from end of file.\n")
        with open(os.path.join(self.folder, "out")) as file:
            self.assertEqual(file.read(), "\tfound\n\ta\n\tbx1-5\n\tlast\n")

    def test_copied_source(self):
        self.assertEqual(self.premac("\tx\n+ y\n\t.END\n", "-s", "-p", "-c#")[0],
                         "#   1".ljust(25) + "\tx\n#+y\n\txy\n" + "#   3".ljust(25) + "\t.END\n")

    def test_command_line(self):
        self.assertEqual(run("premac").stdout, b"")
        self.assertIn(b"Usage: ", run("premac", "-h").stdout)
        self.assertEqual(run("premac", "--none").returncode, 1)
        result = run("premac", "none.s")
        self.assertTrue(result.stderr.endswith(b": Can't open input file `none.s'.\n"))
        self.assertEqual(result.returncode, 1)

    def test_the_source_is_not_overwritten(self):
        path = self.write("in.s", " x\n")
        for sources in [path], [self.write("outer.s", " .INCLUDE \"in.s\"\n")], ["none.s", path]:
            result = run("premac", "-o", path, *sources, cwd=self.folder)
            self.assertIn(b"would overwrite the source", result.stderr)
            self.assertEqual((result.returncode, os.path.getsize(path)), (1, 3))

    def test_errors_leave_no_output(self):
        bad = self.write("bad.s", " x\n .AENDI\n")
        output = self.write("out", "old")
        # If premac has no source that it can read, it must not remove the output file. The user may
        # have swapped the names, as in `premac -o in.s out.s', and would lose the source.
        for arguments, stays in [(["none.s"], True), ([], True), ([bad], False)]:
            self.assertEqual(run("premac", "-o", output, *arguments, cwd=self.folder).returncode, 1)
            self.assertEqual(os.path.exists(output), stays, arguments)

    def test_partial_outputs_are_removed(self):
        large = self.write("large.s", " x\n" * 10000)
        result = run("premac", "-o", "out", large, cwd=self.folder,
                     preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_FSIZE, (8192, 8192)))
        self.assertEqual((result.returncode, os.path.exists(self.path("out"))), (-signal.SIGXFSZ, False))

    def test_outputs_are_never_empty_for_other_readers(self):
        source, output = self.write("in.s", " x\n" * 100000 + " .END\n"), self.path("out")
        command = [program("premac"), "-o", output, source]
        self.write("out", "a longer text\n" * 100000)
        subprocess.run(command, check=True)
        sizes = {3 * 100000}
        for _ in range(20):
            with subprocess.Popen(command) as process:
                while process.poll() is None:
                    sizes.add(os.path.getsize(output))
        self.assertEqual(sizes, {3 * 100000})

    def test_a_table_is_assembled(self):
        text, messages, status = self.premac("""\
size    .EQU    H'10            ! of the table
        .MACRO  square n
        .DB     \\n*\\n
        .ENDM
        .data
i       .ASSIGNA 0
        .AWHILE \\&i LT size
        square  \\&i
i       .ASSIGNA \\&i+1
        .AENDW
        .SDATAZ "end"
        .END
""")
        self.assertEqual((messages, status), ("", 0))
        result = run("koda", "-o", "out.o", "-", input=text.encode(), cwd=self.folder)
        self.assertEqual((result.stderr, result.returncode), (b"", 0))
        with open(self.path("out.o"), "rb") as file:
            self.assertIn(bytes(n * n for n in range(16)) + b"end\0", file.read())
