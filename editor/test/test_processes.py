"""Processes of an editor on a terminal, signals, and the directories of the editor's files."""

import os
import shutil
import signal
import subprocess
import tempfile
import time
import unittest

from collection import PATIENCE, FolderTest, program, wait_until
from screen import Terminal
from session import keys

TESTS = os.path.dirname(os.path.abspath(__file__))
SHOW = '(prin1 (list data-directory doc-directory load-path (documentation (quote car))))'


class OnTerminal(FolderTest):
    def start(self, *arguments, **options):
        self.terminal = Terminal([program("tessel-tty"), "-q", *arguments], rows=16,
                                 environment={"HOME": self.folder, "DISPLAY": "", "SHELL": "/bin/sh"}, **options)
        self.addCleanup(self.terminal.close)

    def expect(self, text):
        self.terminal.expect(text)

    def type(self, typed, text):
        self.terminal.type(typed)
        self.expect(text)

    def evaluate(self, form):
        self.type(keys("M-:"), "Eval:")
        self.terminal.type(form.encode() + b"\r")

    def test_subprocesses(self):
        with tempfile.TemporaryFile() as errors:
            names = ", ".join(f'"{os.path.join(TESTS, name)}"' for name in ["terminal/subprocesses.el"])
            self.start("-eval", f"""(progn (setq standard-output 'external-debugging-output)
                (setcdr command-line-args (list "" "" {names})))""",
                       "-l", os.path.join(TESTS, "check.el"), errors=errors.fileno())
            while self.terminal.read(PATIENCE):
                pass
            errors.seek(0)
            self.assertRegex(errors.read().decode(), r"\b[1-9]\d* passed, 0 failed")

    def test_shell_commands(self):
        self.start()
        self.expect("*scratch*")
        self.type(keys("M-! echo on' 'e line RET"), "on e line")
        self.type(keys("M-! echo 1; echo tw'o' RET"), "1\ntwo\n")
        self.type(keys("M-! sleep 100 & RET"), "*Shell Command Output*")
        self.type(keys("M-! echo next; sleep 100 & RET"), "A command is running.  Kill it?")
        self.type(keys("yes RET"), "next\n")
        self.type(keys("C-x C-c"), "Active processes exist")

    def test_a_busy_timer_does_not_block_the_output_of_processes(self):
        self.start()
        self.expect("*scratch*")
        self.evaluate("""(progn (add-timeout 0.001 '(lambda (x) (let ((i 1000000)) (while (> (setq i (1- i)) 0)))) nil 0.001)
                                (start-process "p" (current-buffer) "sh" "-c" "sleep 0.1; echo hea''rd; read line"))""".replace("\n", ""))
        self.expect("heard")

    def test_the_end_of_a_process_is_reported_while_its_children_go_on_writing(self):
        self.start()
        self.expect("*scratch*")
        self.evaluate("""(let ((p (start-process "p" nil "sh" "-c" "yes & sleep 0.1")))
                           (set-process-filter p '(lambda (p text) (let ((i 30000)) (while (> (setq i (1- i)) 0)))))
                           (set-process-sentinel p '(lambda (p text) (insert text))))""".replace("\n", ""))
        self.expect("finished")

    def test_the_user_can_quit_waiting_for_a_process_that_reads_no_input(self):
        self.start()
        self.expect("*scratch*")
        self.evaluate("""(progn (start-process "stuck" nil "sleep" "100")
                                (set-process-filter (start-process "p" nil "sh" "-c" "while sleep 0.1; do echo; done")
                                  '(lambda (p text) (message "Writ%s" "ing") (process-send-string "stuck" (make-string 99999 ?x)))))""".replace("\n", ""))
        self.expect("Writing")
        time.sleep(1)  # quitting disables only filters that have run for a second
        self.type(keys("C-g"), "process filter (disabling it)")
        self.type(b"text", "text")

    def test_undoing_keeps_the_output_of_processes(self):
        os.mkfifo(self.path("lines"))
        self.start()
        self.expect("*scratch*")
        self.terminal.type(keys(f"M-! cat {self.path('lines')} & RET"))
        with open(self.path("lines"), "w", buffering=1) as lines:
            lines.write("one\n")
            self.expect("one\n")
            self.type(keys("C-x o M-> my own words M-DEL"), "my own\n")
            lines.write("two\n")
            self.type(b"", "one\ntwo\nmy own\n")
            self.type(keys("C-_"), "two\nmy own words\n")
            lines.write("three\n")
            self.type(b"", "three\nmy own words\n")
            self.type(keys("C-_ C-_"), "No further undo information")
            self.expect("one\ntwo\nthree\n\n")

    def test_searches_and_replacements_go_on_when_a_process_inserts_text_before_them(self):
        os.mkfifo(self.path("lines"))
        self.start(self.write("text", "cat one\ncat two\n"))
        self.expect("cat two")
        self.evaluate(f"""(set-marker (process-mark (start-process "p" (current-buffer) "cat" "{self.path('lines')}")) 1)""")
        with open(self.path("lines"), "w", buffering=1) as lines:
            self.type(keys("M-% cat RET dog RET y"), "dog one\ncat two\n")
            lines.write("1\n")
            self.type(b"", "1\ndog one\n")
            self.type(b"^", "1\ncat one\ncat two\n")
            self.type(keys("q C-s two"), "I-search: two")
            lines.write("2\n")
            self.expect("1\n2\n")
            self.type(keys("C-g"), "Quit")
            self.type(b"!", "1\n2\ncat! one\n")

    def test_quitting_during_a_search_ends_the_program_that_runs_and_the_search(self):
        self.start(self.write("text", "one\ntwo\n"))
        self.expect("two")
        begun = self.path("begun")
        self.evaluate(f"""(defun work (&rest ignored) (remove-hook 'pre-idle-hook 'work) (write-region "" nil "{begun}" nil 0)
                            (while (null quit-flag)))""".replace("\n", ""))
        for start, text in (
                ("""(set-process-filter (start-process "p" nil "sh" "-c" "sleep 0.5; echo; sleep 100") 'work)""", "!one"),
                ("(add-timeout 0.5 'work nil)", "!!one"),
                ("(add-timeout 0.5 '(lambda (x) (add-hook 'pre-idle-hook 'work)) nil)", "!!!one")):
            with self.subTest(start):
                self.evaluate(start)
                self.type(keys("C-s two"), "I-search: two")
                wait_until(lambda: os.path.exists(begun))
                self.type(keys("C-g"), "Quit")
                self.type(b"!", text)
                os.remove(begun)

    def test_quitting_interrupts_the_program_and_then_kills_it(self):
        self.start()
        self.expect("*scratch*")
        self.evaluate('(call-process "sh" nil t t "-c" "echo begun; exec sleep 100")')
        self.expect("begun\n")  # the output, not the typed command
        self.type(keys("C-g"), "Quit")
        self.evaluate('(call-process "sh" nil t t "-c" "trap : INT; echo stubborn; while :; do sleep 1; done")')
        self.expect("begun\nstubborn\n")
        self.type(keys("C-g"), "Waiting for process to die...(type C-g again to kill it instantly)")
        self.type(keys("C-g"), "Quit")

    def test_repeated_interrupts_show_the_emergency_dialog(self):
        self.start()
        self.expect("*scratch*")
        self.evaluate("(let ((inhibit-quit t)) (message \"deaf\") (sit-for 0) (while t))")
        self.expect("deaf")
        # Type C-g until the question appears. Two are enough, unless they come so fast that they count as one.
        self.terminal.wait_for(
            lambda screen: "Auto-save? (y or n)" in screen.text() or self.terminal.type(keys("C-g")))
        self.type(b"n\n", "Abort (and dump core)? (y or n)")
        self.type(b"n\n", "Continuing...")

    def test_quitting_ends_endless_filters_sentinels_and_timeouts(self):
        self.start()
        self.expect("*scratch*")
        running = self.path("running")
        self.evaluate(f"(defun note () (write-region \"\" nil \"{running}\" nil 'quiet))")
        self.evaluate("(defun work (&rest ignored) (note) (while t))")
        for start, message in (
                ("(set-process-sentinel (start-process \"p\" nil \"true\") 'work)", "\nQuit"),
                ("(set-process-sentinel (start-process \"p\" nil \"true\") (lambda (p text) (note) "
                 "(while t (accept-process-output nil 1))))", "\nQuit"),
                ("(set-process-filter (start-process \"p\" nil \"yes\") 'work)", "process filter (disabling it)"),
                ("(add-async-timeout 0.1 'work nil 0.1)", "\nQuit")):
            with self.subTest(start):
                self.evaluate(start)
                wait_until(lambda: os.path.exists(running), "function that runs")
                os.unlink(running)
                self.type(keys("C-g"), message)
                self.type(keys("M-: (+ 40 2) RET"), "\n42")

    def test_quitting_does_not_remove_filters_that_end_soon(self):
        self.start()
        self.expect("*scratch*")
        path = os.path.join(self.folder, "go")
        self.evaluate("(set-process-filter (start-process \"p\" nil \"echo\" \"text\") (lambda (p text) "
                      f"(message \"busy\") (sit-for 0) (while (not (file-exists-p \"{path}\"))) (setq got text)))")
        self.expect("\nbusy")
        for _ in range(4):
            self.terminal.type(keys("C-g"))
            time.sleep(0.05)
        open(path, "w").close()
        self.expect("\nQuit")  # quitting discards the keys that were typed before
        self.type(keys("M-: got RET"), "\n\"text")


class Batch(FolderTest):
    def test_signals_while_a_program_runs(self):
        self.write("program", "exec 2>/dev/null; trap 'echo > ended; exit' HUP; echo > begun\n"
                              "while [ ! -e enough ]; do sleep 0.1; done; echo > done")
        for hang_up, number, status, outcome in (signal.SIG_DFL, signal.SIGINT, -signal.SIGINT, "ended"), \
                                                (signal.SIG_IGN, signal.SIGTERM, -signal.SIGTERM, "ended"), \
                                                (signal.SIG_IGN, signal.SIGHUP, 0, "done"):  # ignored, as under nohup
            def set_handlers():
                signal.signal(signal.SIGHUP, hang_up)
                signal.signal(signal.SIGINT, signal.SIG_DFL)
            with self.subTest(number):
                editor = subprocess.Popen([program("tessel-tty"), "-batch", "-eval", '(call-process "sh" "program")'],
                                          cwd=self.folder, stderr=subprocess.DEVNULL, preexec_fn=set_handlers)
                self.wait_for_file("begun")
                editor.send_signal(number)
                if status == 0:
                    self.write("enough", "")
                self.assertEqual(editor.wait(PATIENCE), status)
                self.wait_for_file(outcome)

    def wait_for_file(self, name):
        wait_until(lambda: os.path.exists(self.path(name)), name)
        os.unlink(self.path(name))


class Directories(unittest.TestCase):
    def test_shared_files_are_found_next_to_the_program(self):
        share = os.path.join(os.path.dirname(os.path.dirname(program("tessel-tty"))), "share", "tessel")
        with tempfile.TemporaryDirectory() as folder:
            installed = os.path.join(folder, "bin", "tessel-tty")
            os.makedirs(os.path.join(folder, "bin"))
            os.makedirs(os.path.join(folder, "share", "tessel"))
            shutil.copy(program("tessel-tty"), installed)
            shutil.copy(os.path.join(share, "DOC"), os.path.join(folder, "share", "tessel"))
            os.symlink(installed, os.path.join(folder, "link"))
            place = os.path.join(os.path.realpath(folder), "share", "tessel") + "/"
            environment = {k: v for k, v in os.environ.items() if not k.startswith("QUILL")}
            for command in installed, os.path.join(folder, "link"):
                for data, expected in [({}, place), ({"QUILLDATA": "/usr"}, "/usr/"),
                                       ({"QUILLDATA": "/no/such"}, place)]:
                    shown = subprocess.run([command, "-batch", "-eval", SHOW], capture_output=True,
                                           env=environment | data, timeout=PATIENCE).stdout.decode()
                    self.assertTrue(shown.startswith(f'("{expected}" "{place}" ("{place}lisp/") "Return '),
                                    shown)


if __name__ == "__main__":
    unittest.main()
