"""Starting and ending the editor: options, exit statuses, signals."""

import signal
import subprocess
import unittest

from collection import PATIENCE, FolderTest, program, run


class StartUp(FolderTest):
    def lisp(self, text, *arguments, before=()):
        path = self.write("file.el", "(setq purify-flag nil)\n" + text)
        return run("tquill", *before, "-l", path, "-batch", *arguments)

    def test_status(self):
        for form, status in [("", 0), ("(kill-quill 7)", 7), ('(kill-quill "text")', 0),
                             ("(car 5)", 1), ("(kill-quill 1)", 1)]:
            result = self.lisp(form)
            self.assertEqual(result.returncode, status, form)

    def test_an_error_is_reported(self):
        result = self.lisp("(princ 1)\n(car 5)")
        self.assertEqual(result.stdout, b"1\n")
        self.assertIn(b"Wrong type argument: listp, 5\n", result.stderr)

    def test_options_are_sorted_by_priority(self):
        result = self.lisp("(prin1 (cdr (cdr (cdr command-line-args))))", "file", "-kill", "--", "-q",
                           "-batch")
        self.assertEqual(result.stdout, b'("file" "--" "-q" "-batch" "-kill")\n')

    def test_options_that_the_library_handles(self):
        for arguments, status, output in [(["-eval", "(princ 1)\n ; done\n"], 0, b"1"),
                                          (["-eval", "(princ 1) 2"], 1, b""),
                                          (["-bg", "white", "--title=x", "-rv", "-MachLaunch", "-f", "ignore"], 0, b"")]:
            result = run("tessel-tty", "-batch", *arguments)
            self.assertEqual((result.returncode, result.stdout.strip()), (status, output), arguments)

    def test_questions_are_answered_without_a_terminal_or_display(self):
        for arguments, answer in [(["-h"], b"Usage: "), (["-display", ":none", "-version"], b"Tessel "),
                                  (["--display=:none", "--help"], b"Usage: ")]:
            result = run("tessel", *arguments)
            self.assertEqual((result.returncode, result.stdout[:7]), (0, answer), arguments)

    def test_the_library_is_found_under_any_name(self):
        result = subprocess.run(["other name", "-batch", "-eval", "(princ (documentation 'forward-char))"],
                                executable=program("tessel-tty"), capture_output=True, timeout=PATIENCE)
        self.assertIn(b"COUNT", result.stdout)

    def test_output_that_is_lost_is_a_failure(self):
        # If standard output is closed, the output must not go into a file that the editor opens.
        for streams in (">/dev/full", "<&- >&-"):
            result = subprocess.run(["sh", "-c", f'"$0" -batch -eval "(princ 1)" {streams}', program("tessel-tty")],
                                    stderr=subprocess.PIPE, timeout=PATIENCE)
            self.assertEqual(result.returncode, 1, streams)

    def test_missing_and_wrong_terminals(self):
        for arguments, message in [(["-t"], b"Option `-t' requires an argument"),
                                   (["-t", "/dev/null"], b"/dev/null: not a tty"),
                                   (["-t", "/no/such"], b"/no/such: No such file or directory")]:
            result = run("tquill", *arguments)
            self.assertEqual(result.returncode, 1)
            self.assertIn(message, result.stderr)

    def test_signals(self):
        for number, report in [(signal.SIGTERM, False), (signal.SIGHUP, True)]:
            # In batch mode, tquill handles fatal signals only after a restart.
            path = self.write("loop.el", r"""(setq purify-flag nil)
                (defun spin () (external-debugging-output "begun\n") (while t))
                (setq top-level '(spin))
                (run-quill-from-tquill "-batch")""")
            process = subprocess.Popen([program("tquill"), "-batch", "-l", path],
                                       stdout=subprocess.DEVNULL, stderr=subprocess.PIPE)
            self.assertIn(b"begun\n", iter(process.stderr.readline, b""))
            process.send_signal(number)
            errors = process.communicate(timeout=PATIENCE)[1]
            self.assertEqual(process.returncode, -number)
            self.assertIn(b"\nLisp backtrace follows:\n\n", errors)
            self.assertIn(b"spin()", errors)
            self.assertEqual(b"Fatal error" in errors, report)
