import os
import subprocess
import tempfile
import unittest

from collection import program, run_i386
from koda_object import assemble, text_of

# The encoding that is chosen where several fit.
CHOICES = [
    ("addl $1,%eax", "83c001"), ("addl $1000,%eax", "05e8030000"), ("movl $1,%eax", "b801000000"),
    ("movb $1,%al", "b001"), ("movl foo,%eax", "a100000000"), ("movl foo,%ebx", "8b1d00000000"),
    ("int $3", "cc"), ("int $4", "cd04"), ("push $1", "6a01"), ("push $foo", "6800000000"),
    # Addresses.
    ("movl (%esp),%eax", "8b0424"), ("movl (%ebp),%eax", "8b4500"),
    ("movl 4(%eax,%ebx,2),%ecx", "8b4c5804"), ("movl (,%ebx,4),%eax", "8b049d00000000"),
    ("movl 300(%ebp,%esi),%eax", "8b84352c010000"), ("movl -128(%eax),%ecx", "8b4880"),
    ("movl %ds:(%eax),%ecx", "8b08"), ("movl %ss:(%eax),%ecx", "368b08"),
    ("movl %ss:4(%ebp),%ecx", "8b4d04"), ("movl %ds:(%ebp,%eax),%ecx", "3e8b4c0500"), ("lodsb %fs:(%esi),%al", "64ac"),
    ("fstcw %fs:4", "9b64d93d04000000"), (".code16; fstsw (%eax)", "9b67dd38"),
    # Sizes.
    ("movw %ax,%bx", "6689c3"), ("movw $-1,(%eax)", "66c700ffff"), ("out %al,%dx", "ee"),
    ("shll %cl,(%eax)", "d320"), ("MOVB $200,%AL", "b0c8"), ("fnstsw %ax", "dfe0"),
    # Prefixes, and forms that compilers write.
    ("rep movsb", "f3a4"), ("lock addl $1,(%eax)", "f0830001"), ("lock addl %eax,(%ebx)", "f00103"),
    ("filds 4(%eax)", "df4004"), ("fistps (%eax)", "df18"),
    ("cmovc %eax,%edx", "0f42d0"), ("cmovnbl (%eax),%edx", "0f4310"), ("rep nop", "f390"),
    ("rep bsfl %eax,%ecx", "f30fbcc8"), ("rep ret", "f3c3"), ("retl", "c3"), ("calll *%eax", "ffd0"),
    ("calll 0x12345678", "e874563412"),  # after calll, a number is an address, not a distance
    ("ljmp *(%eax)", "ff28"), ("ljmp (%eax)", "ff28"), ("lcall *4(%eax)", "ff5804"),
    # Unless the destination is %st, fsub and fsubr are exchanged: fsub is FSUBR in the processor's
    # manual, and fsubr is FSUB. Compilers rely on this.
    ("fsub %st,%st(3)", "dce3"), ("fsubr %st,%st(3)", "dceb"), ("fsubrp %st,%st(1)", "dee9"),
    ("fadd %st,%st(2)", "dcc2"), ("fsub %st(3),%st", "d8e3"), ("fdivp %st,%st(1)", "def1"),
    # A plain number in a jump is a distance, not an address.
    ("jmp 0x12", "eb12"), ("jmp 0x80", "e980000000"), ("jmp 0x1234", "e934120000"), ("jne 0x1234", "0f8534120000"),
    ("jcxz .+5", "67e302"), ("jecxz .+4", "e302"), ("loop .", "e2fe"), ("loopw .", "67e2fd"),
    ("call *%eax", "ffd0"), ("call *foo(,%eax,4)", "ff148500000000"), ("jmp *4(%eax)", "ff6004"),
    ("b: .space 126; jmp b", "00" * 126 + "eb80"), ("b: .space 127; jmp b", "00" * 127 + "e97cffffff"),
    (".code16; movl %eax,%ebx; movw %ax,%bx; movw (%eax),%bx", "6689c3" "89c3" "678b18"),
    (".code16; jmp *%bx; jmp *%ebx; callw *%bx; loopl .; iret", "ffe3" "66ffe3" "ffd3" "67e2fd" "cf"),
    (".code16; jecxz .+5; jcxz .+4; call 4; ret", "67e302" "e302" "66e804000000" "66c3"),
    (".code16; nop; .p2align 4; .code32; nop; .p2align 2", "90eb0d" + "90" * 13 + "908d7600"),
    # The padding is lea (%si),%si and lea (%di),%di.
    (".code16; nop; .p2align 2; int $4; int $4; .p2align 4", "908d7400" "cd04cd04" "8db400008dbd0000"),
]

ERRORS = [
    ("foo", "no such 386 instruction: `foo'"),
    ("fistll foo", "no such 386 instruction: `fistll'"),
    ("movl %eax,%ebx,%ecx", "operands given don't match any known 386 instruction"),
    ("movb %al,%si", "operands given don't match any known 386 instruction"),
    ("xchg %cx,%eax", "operands given don't match any known 386 instruction"),
    ("movb $1,%si", "register does not match opcode suffix"),
    ("cmpb $1,%ecx", "register does not match opcode suffix"),
    ("incb %eax", "register does not match opcode suffix"),
    ("movb %esi,(%edi)", "register does not match opcode suffix"),
    ("movb %esi,%eax", "register does not match opcode suffix"),
    ("movl %ah,foo", "register does not match opcode suffix"),
    ("push $1000", "no opcode suffix given; can't determine immediate size"),
    ("inc (%eax)", "no opcode suffix given and no register operands; can't size instruction"),
    ("mov $foo,(%eax)", "no opcode suffix given and no register operands; can't size instruction"),
    ("cbwl", "extraneous opcode suffix given"),
    ("callw f", "operands given don't match any known 386 instruction"),
    ("call *%bx", "operands given don't match any known 386 instruction"),
    ("jmp *%bl", "operands given don't match any known 386 instruction"),
    ("ljmp *%eax", "operands given don't match any known 386 instruction"),
    ("rep addl %eax,%ebx", "expecting string instruction after rep/repne"),
    ("rep rep movsb", "same prefix used twice; you don't really want this!"),
    ("movl %foo,%eax", "bad register name ('%foo')"),
    ("movl 1,2", "more than 1 memory reference in instruction"),
    ("movl (%ax),%ebx", "base/index register must be 32 bit register"),
    ("movl %eax,(%esp,%esp)", "esp may not be used as an index register"),
    ("movl (%eax,%ebx,3),%ecx", "expecting scale factor of 1, 2, 4, 8; got 3"),
    ("movl (%eax,%bx),%ecx", "register size mismatch in (base,index,scale) expression"),
    ("movl (%eax,%ebx", "unbalanced parenthesis in first operand."),
    ("movl %eax,", "expecting operand after ','; got nothing"),
    ("addl %eax,%ebx,%ecx,%edx", "spurious operands; (3 operands/instruction max)"),
    ("movl foo@BAR,%eax", "Bad reloc specifier 'BAR' in expression"),
    ("pop %cs", "you can't 'pop cs' on the 386."),
    ("loop 1000", "loop/jecx only takes byte displacement; 1000 shortened to -24"),
]

# A jump with the bytes up to its target, and its encoding.
JUMPS = [
    ("jmp b; .space 127; b:", "eb7f"), ("jmp b; .space 128; b:", "e980000000"),
    ("je b; .space 127; b:", "747f"), ("je b; .space 128; b:", "0f8480000000"),
    # The second jump has to grow, which moves the target of the first one out of reach.
    ("jmp b; .space 123; jne c; .space 2; b: .space 130; c:", "e983000000"),
]

PROGRAM = r"""
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
struct block { int words[40]; } from, to;
short small = -7; double real = 2.75;
static int order(const void *a, const void *b) { return *(int *)a - *(int *)b; }
static int pick(int x)
{
    switch (x) { case 0: return puts("zero/#;\t\"\\"); case 1: return 7; case 2: return abs(x - 12);
    case 3: return pick(1); case 4: return 55; case 5: return (int)strlen("abc") + x; }
    return -1;
}
int main(void)
{
    int values[] = {5, 3, 9, -1, 4};
    long long wide = 123456789012LL * pick(1);
    qsort(values, 5, sizeof *values, order);
    memset(&from, 5, sizeof from);
    to = from;
    printf("%d %d %d %d %x\n", values[0], values[4], pick(3), pick(5), to.words[39]);
    printf("%lld %lld %lld\n", wide / 1000, wide % 1000, wide >> 5);
    printf("%d %g %g %g\n", small, real - 1 / real, (3.5 * real - 2) / small, (double)(float)1.1);
    printf("%d %u\n", (short)(real * -3), (unsigned)(real * 1e9));
    return pick(0) < 0;
}
"""
RESULT = """-1 9 7 8 5050505
864197523 84 27006172596
-7 2.38636 -1.08929 1.1
-8 2750000000
zero/#;\t"\\
"""


class Instructions(unittest.TestCase):
    def test_every_form(self):
        forms = []
        with open(os.path.join(os.path.dirname(__file__), "instructions.txt")) as file:
            for line in file:
                if not line.startswith("#"):
                    forms.append(line.rstrip("\n").split(None, 1))
        text = text_of(self, "".join("\t%s\n" % instruction for _, instruction in forms))
        for expected, instruction in forms:
            self.assertEqual(text[:len(expected)], expected, instruction)
            text = text[len(expected):]
        self.assertEqual(text, "")

    def test_choices(self):
        for source, expected in CHOICES:
            with self.subTest(source):
                self.assertEqual(text_of(self, "\t" + source + "\n"), expected)

    def test_errors(self):
        source = "".join("\t%s\n" % line for line, _ in ERRORS)
        messages = assemble(source).messages[1:]
        self.assertEqual(messages, ["a.s:%d: Error: %s" % (n + 1, message)
                                    for n, (_, message) in enumerate(ERRORS)])

    def test_jumps_are_as_short_as_they_can_be(self):
        for source, expected in JUMPS:
            with self.subTest(source):
                self.assertEqual(text_of(self, source + "\n")[:len(expected)], expected)
        # Each jump that grows makes the one before it grow, through the whole section.
        count = 3000
        chain = "".join(".space 125\njmp a%d\na%d:\n" % (n + 1, n) for n in range(count))
        text = text_of(self, "jmp a0\n%s.space 130\na%d:\n" % (chain, count))
        self.assertEqual(len(text), 2 * (5 + count * 130 + 130))

    def test_relocations(self):
        result = assemble("\tcall f\n\tjmp f\n\tjmp f+1\n\tcall f+4@PLT\n\tmovl f@GOT(%ebx),%eax\n"
                          "\tleal x@GOTOFF(%ebx),%eax\n\taddl $_GLOBAL_OFFSET_TABLE_,%eax\n"
                          "\taddl $_GLOBAL_OFFSET_TABLE_,%ebx\n\t.weak w\nw:\tcall w\n"
                          "1:\tnop\n\tleal _GLOBAL_OFFSET_TABLE_+[.-1b](,%ebx,1),%ebx\n"
                          "\t.data\n\t.long 0\nx:\t.long x@GOTOFF\n")
        R_386_32, R_386_PC32, R_386_GOT32, R_386_PLT32, R_386_GOTOFF, R_386_GOTPC = 1, 2, 3, 4, 9, 10
        R_386_PC8 = 23
        text, table = result.object.text, "_GLOBAL_OFFSET_TABLE_"
        found = [(kind, symbol, int.from_bytes(text[at:at + 4], "little", signed=True))
                 for at, kind, symbol in result.object.relocations[".text"]]
        self.assertCountEqual(found, [
            (R_386_PC32, "f", -4), (R_386_PLT32, "f", -4), (R_386_PLT32, "f", -3), (R_386_PLT32, "f", 0),
            (R_386_GOT32, "f", 0), (R_386_GOTOFF, ".data", 4), (R_386_GOTPC, table, 1),
            (R_386_GOTPC, table, 2), (R_386_PC32, "w", -4), (R_386_GOTPC, table, 4)])
        self.assertEqual(result.object.relocations[".data"], [(4, R_386_GOTOFF, ".data")])
        # Both fields hold -1 (ff): the linker counts from the start of a field, the processor from its end.
        short = assemble('\t.fill 200\n\tloop f\n\tloop x\n\t.section s,"ax"\n\tnop\nx:\n').object
        self.assertEqual((short.text[200:].hex(), short.relocations[".text"]),
                         ("e2ffe2ff", [(201, R_386_PC8, "f"), (203, R_386_PC8, "x")]))
        # The target is an absolute address, so only the linker knows the distance.
        computed = assemble("\tjmp b-a+0x7c00\na:\tnop\nb:\n").object
        self.assertEqual((computed.text.hex(), computed.relocations[".text"]),
                         ("e9fd7b000090", [(1, R_386_PC32, "")]))

    def test_compiled_program_runs(self):
        options = "-m32 -march=i386 -fno-pic -fno-merge-constants -fno-asynchronous-unwind-tables".split()
        with tempfile.TemporaryDirectory() as folder:
            with open(os.path.join(folder, "p.c"), "w") as file:
                file.write(PROGRAM)
            for more in ["-O0"], ["-O2"], ["-O2", "-march=i686"]:
                with self.subTest(more):
                    for command in (["gcc", *options, *more, "-S", "p.c"],
                                    [program("koda"), "-o", "p.o", "p.s"],
                                    ["gcc", "-m32", "-no-pie", "-o", "p", "p.o"]):
                        subprocess.run(command, cwd=folder, check=True)
                    output = run_i386(["./p"], cwd=folder, check=True, stdout=subprocess.PIPE)
                    self.assertEqual(output.stdout.decode(), RESULT)


if __name__ == "__main__":
    unittest.main()
