"""Programs that the editor writes after it has loaded its library: tessel-tty, and those that the tests make."""

import os
import re
import shutil
import struct
import subprocess
import unittest

from collection import BIN, PATIENCE, FolderTest, program, run

LIBRARY = os.path.join(BIN, "../share/tessel/lisp")


def sections(path):
    """The sections of an ELF file: {name: (offset, size)}."""
    with open(path, "rb") as file:
        data = file.read()
    start, = struct.unpack_from("<Q", data, 0x28)
    size, count, names = struct.unpack_from("<HHH", data, 0x3a)
    headers = [struct.unpack_from("<IIQQQQ", data, start + i * size) for i in range(count)]
    text = headers[names][4]
    return {data[text + h[0]:data.index(b"\0", text + h[0])].decode(): h[4:] for h in headers}


def file_without_bss():
    """An ELF file with nothing but the names of its sections."""
    names = b"\0.shstrtab\0"
    header = (b"\x7fELF\2\1\1" + bytes(9) +
              struct.pack("<HHIQQQIHHHHHH", 2, 62, 1, 0, 0, 64 + len(names), 0, 64, 56, 0, 64, 2, 1))
    table = bytes(64) + struct.pack("<IIQQQQIIQQ", 1, 3, 0, 0, 64, len(names), 0, 0, 1, 0)
    return header + names + table


class Dumping(FolderTest):
    def dump(self, source="nil", **options):
        """Let the undumped editor write "program", as in the build. SOURCE is dump-quill's second argument, in Lisp."""
        target = self.path("program")
        text = f"""(setq purify-flag nil)
            (define-function 'dump (symbol-function 'dump-quill))
            (defun dump-quill (file source) (dump file {source}))
            (setq purify-flag t)
            (load "{LIBRARY}/preload.el")"""
        result = subprocess.run([program("tquill-tty"), "-batch", "-l",
                                 self.write("build.el", text), target],
                                capture_output=True, timeout=PATIENCE, check=False, **options)
        return target, result

    def test_a_stripped_copy_of_the_editor_works(self):
        copy = shutil.copy(program("tessel-tty"), self.path("copy"))
        subprocess.run(["strip", copy], check=True)
        form = "(princ (list (condition-case e (car 1) (error (car e))) (car process-environment) (invocation-name)))"
        result = subprocess.run([copy, "-batch", "-eval", form], env={"HERE": "now"},
                                capture_output=True, cwd="/", timeout=PATIENCE, check=True)
        self.assertEqual(result.stdout, b"(wrong-type-argument HERE=now copy)\n")

    def test_garbage_collections_keep_dumped_objects(self):
        result = run("tessel-tty", "-batch", "-eval", """
            (let ((kept (copy-sequence command-line-options)) (i 0))
              (while (< i 20)
                (make-list 30000 (make-string 10 ?x))
                (garbage-collect)
                (setq i (1+ i)))
              (prin1 (equal kept command-line-options)))""")
        self.assertEqual(result.stdout, b"t\n", result.stderr)

    def test_only_the_undumped_program_is_dumped(self):
        result = run("tessel-tty", "-batch", "-eval", f"""
            (progn (condition-case nil (dump-quill "{self.path('program')}" nil) (error (princ "refused ")))
                   (princ (null load-path)))""")
        self.assertEqual(result.stdout.strip(), b"refused nil")
        self.assertEqual(os.listdir(self.folder), [])

    def test_a_collection_closes_no_file_of_this_run(self):
        # The dump contains the stream of a file that was open during the dump. In this run, the stream's descriptor
        # number belongs to another file. That file must stay open when the stream is collected.
        before = "exec " + " ".join(f"{n}</dev/null" for n in range(3, 10)) + '; exec "$0" "$@"'
        form = """(progn (garbage-collect)
                         (dolist (n '(3 4 5 6 7 8 9))
                           (princ (file-symlink-p (format "/proc/%d/fd/%d" (quill-pid) n)))))"""
        result = subprocess.run(["sh", "-c", before, program("tessel-tty"), "-batch", "-eval", form],
                                capture_output=True, timeout=PATIENCE, check=True)
        self.assertEqual(result.stdout.strip(), b"/dev/null" * 7)

    def test_a_file_that_is_not_the_program(self):
        for other, section in [(self.write("bare", file_without_bss()), ".bss"), (self.write("text", "text\n" * 20), ".bss"),
                               ("/bin/true", ".data")]:
            target, result = self.dump(f'"{other}"')
            self.assertEqual(result.returncode, 1)
            self.assertIn(f"Can't find {section} in {other}".encode(), result.stderr)
            self.assertFalse(os.path.exists(target))

    def test_objects_that_do_not_fit_into_purespace_are_counted_once(self):
        path = self.write("big.el", '(purecopy (make-vector 100000 0)) (dump-quill "program" "none")')
        result = run("tquill-tty", "-batch", "-l", path, cwd=self.folder)
        used, size = map(int, re.search(rb"Purespace usage: (\d+) of (\d+)", result.stderr).groups())
        self.assertLess(used - size, 500000)  # the vector has 400000 bytes

    def test_permissions(self):
        target, result = self.dump(umask=0o027)
        self.assertEqual(result.returncode, 0, result.stderr)
        self.assertEqual(os.stat(target).st_mode & 0o777, 0o750)

    def test_a_link_is_replaced_unless_it_leads_to_a_device(self):
        old = self.write("old", "text")
        os.symlink(old, self.path("program"))
        target, result = self.dump()
        self.assertEqual((result.returncode, os.path.islink(target), os.path.getsize(old)), (0, False, 4))
        os.remove(target)
        os.symlink("/dev/full", target)
        self.assertEqual(self.dump()[1].returncode, 1)
        self.assertTrue(os.path.islink(target))

    def test_nothing_is_initialised_twice(self):
        # This section has one entry of 8 bytes. A second one would be a constructor that overwrites dumped data.
        self.assertEqual(sections(program("tquill"))[".init_array"][1], 8)
