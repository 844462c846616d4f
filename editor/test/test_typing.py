"""The editor on a terminal: keys, quitting, timers, keyboard macros, waiting.

The commands of a test write notes to standard error. The test types keys, and waits for these notes.
"""

import os
import pty
import select
import unittest

from collection import PATIENCE, FolderTest, program, wait_until
from session import keys

COMMANDS = r"""
(defun note (value)
  (princ (concat (prin1-to-string value) "\n") 'external-debugging-output)
  value)
(defun command-error (data) (note (car data)))
(defun note-text () (interactive) (note (buffer-substring)) (erase-buffer))
(use-global-map (make-keymap))
(use-local-map nil)
(defun bind (keys command) (define-key (current-global-map) keys command))
(mapcar '(lambda (c) (bind (char-to-string c) 'self-insert-command)) "abcdefghijklmnopqrstuvwxyz ")
(bind "." 'note-text)
"""


class Typing(FolderTest):
    def start(self, lisp=""):
        path = self.write("start.el", COMMANDS + lisp + "\n(note 'ready)")
        self.notes, notes_end = os.pipe()
        self.pid, self.terminal = pty.fork()
        if self.pid == 0:
            os.dup2(notes_end, 2)
            try:
                os.execve(program("tessel-tty"), ["tessel-tty", "-q", "-l", path],
                          dict(os.environ, TERM="xterm"))
            finally:  # the program could not be started
                os._exit(127)
        os.close(notes_end)
        self.addCleanup(self.stop)
        self.text = b""
        self.expect("ready")

    def stop(self):
        os.kill(self.pid, 9)
        os.waitpid(self.pid, 0)
        os.close(self.terminal)
        os.close(self.notes)

    def read(self):
        """Read the next output, if it arrives within a second."""
        for descriptor in select.select([self.terminal, self.notes], [], [], 1)[0]:
            data = os.read(descriptor, 65536)
            if descriptor == self.notes:
                self.text += data

    def expect(self, *lines):
        """Wait for the next notes, which must be LINES."""
        wanted = "".join(line + "\n" for line in lines).encode()
        wait_until(lambda: len(self.text) >= len(wanted) or self.read(), lambda: f"{wanted}, only {self.text}", pause=0)
        self.assertEqual(self.text[:len(wanted)], wanted, self.text)
        self.text = self.text[len(wanted):]

    def type(self, keys):
        os.write(self.terminal, keys)

    def test_keys_run_commands(self):
        self.start(r"""(bind "\C-xa" '(lambda () (interactive) (note (length (this-command-keys)))))""")
        self.type(b"hello.")
        self.expect('"hello"')
        self.type(keys("a C-x b . C-x a"))  # an undefined sequence does not affect the next keys
        self.expect("undefined-keystroke-sequence", '"a"', "2")

    def test_the_quit_character_stops_what_runs(self):
        self.start("""
(bind "1" '(lambda () (interactive) (note 'spinning) (while t)))
(bind "2" '(lambda () (interactive) (note 'sleeping) (sleep-for 100)))
(bind "3" '(lambda () (interactive)
            (let ((inhibit-quit t)) ; now C-g is an ordinary key
              (note 'asking)
              (note (event-key (aref (read-key-sequence nil) 0))))))""")
        for key, doing, outcome in [(b"1", "spinning", "quit"), (b"2", "sleeping", "quit"),
                                    (b"3", "asking", str(ord("g")))]:
            self.type(key)
            self.expect(doing)
            self.type(keys("C-g"))
            self.expect(outcome)
        self.type(b"a.")
        self.expect('"a"')

    def test_programs_can_handle_each_quit(self):
        self.start("""
(bind "1" '(lambda () (interactive)
            (condition-case nil (progn (note 'first) (while t)) (quit nil))
            (condition-case nil (progn (note 'second) (while t)) (quit nil))
            (note 'done)))""")
        self.type(b"1")
        self.expect("first")
        self.type(keys("C-g"))
        self.expect("second")
        self.type(keys("C-g"))
        self.expect("done")
        self.type(b"a.")  # no quit character is left over
        self.expect('"a"')

    def test_waiting(self):
        self.start("""
(bind "1" '(lambda () (interactive) (note 'start) (note (sit-for 0.2)) (note 'typing) (note (sit-for 100))))
(bind "2" '(lambda () (interactive) (note 'start) (sleep-for 0.5) (note 'woken)))""")
        self.type(b"1")
        self.expect("start", "t", "typing")
        self.type(b"a.")
        self.expect("nil", '"a"')
        self.type(b"2")
        self.expect("start")
        self.type(b"b.")  # the command loop reads these keys later
        self.expect("woken", '"b"')

    def test_timers(self):
        self.start("""
(setq count 0)
(defun tick (object)
  (note (list object (setq count (1+ count)) (waiting-for-user-input-p)))
  (if (= count 3) (disable-timeout id)))
(bind "1" '(lambda () (interactive) (setq id (add-timeout 0.05 'tick 'a 0.05))))
(bind "2" '(lambda () (interactive)
            (add-async-timeout 0.05 '(lambda (object) (setq done t) (note object)) 'b)
            (let (done) (while (not done)))
            (note 'over)))
(defun go-away (object) (set-buffer (get-buffer-create "elsewhere")) (setq done t))
(bind "3" '(lambda () (interactive)
            (let ((here (current-buffer)) done)
              (add-async-timeout 0.05 'go-away nil)
              (while (not done))
              (note (eq (current-buffer) here))
              (mapcar '(lambda (wait)
                         (add-timeout 0.05 'go-away nil)
                         (funcall wait 0.2)
                         (note (eq (current-buffer) here)))
                      '(sit-for sleep-for)))))""")
        self.type(b"1")
        self.expect("(a 1 nil)", "(a 2 nil)", "(a 3 nil)")
        self.type(b"2")
        self.expect("b", "over")
        self.type(b"3")
        self.expect("t", "t", "t")  # timeouts don't change the buffer of a program

    def test_keyboard_macros(self):
        self.start("""
(bind "(" 'start-kbd-macro)
(bind ")" 'end-kbd-macro)
(bind "3" '(lambda () (interactive) (setq prefix-arg 3)))
(bind "!" 'call-last-kbd-macro)
(bind "&" '(lambda () (interactive) (execute-kbd-macro "ab")))""")
        self.type(b"(" + b"ab" * 20 + b")!.")
        self.expect('"' + "ab" * 40 + '"')
        self.type(b"(c3).")  # the prefix argument 3 makes `)' run the macro twice more
        self.expect('"ccc"')
        self.type(b"()!.")
        self.expect('""')
        self.type(b"(x&y)!.")  # a macro within a macro
        self.expect('"xabyxaby"')

    def test_keys_are_translated(self):
        self.start(r"""
(define-key function-key-map "\e[17~" [f6])
(bind 'f6 '(lambda () (interactive) (note 'f6)))
(puthash ?x ?y keyboard-translate-table)
(puthash ?\r ?. keyboard-translate-table)""")
        self.type(b"axe\x1b[17~\r")
        self.expect("f6", '"aye"')

    def test_help_on_typing(self):
        self.start("""
(bind "1" '(lambda () (interactive)
            (let ((help-form '(progn (note 'helping) "Help")))
              (note (event-key (next-command-event nil "Key: "))))
            (note (eq (next-window) (selected-window)))))
(bind "2x" 'note-text)
(setq prefix-help-command '(lambda () (interactive) (note (key-description (this-command-keys)))))""")
        self.type(keys("1 C-h"))
        self.expect("helping")
        self.type(b" a")  # the blank only ends the help
        self.expect(str(ord("a")), "t")
        self.type(b"1b")
        self.expect(str(ord("b")), "t")
        self.type(keys("2 C-h"))  # asks which keys may follow 2
        self.expect('"2 C-h"')

    def test_processes_while_the_editor_waits(self):
        self.start("""
(setq p (start-process-internal "child" nil "/bin/sh" "-c" "read x; echo $x; read x; echo $x; read x; exit 3"))
(set-process-filter p '(lambda (p text) (note text)))
(set-process-sentinel p '(lambda (p text) (note (list (process-status p) (process-exit-status p)))))
(bind "1" '(lambda () (interactive) (process-send-string p "one\n")))
(bind "2" '(lambda () (interactive) (process-send-string p "two\n") (note (accept-process-output p 10))))
(bind "3" '(lambda () (interactive) (process-send-string p "three\n")))""")
        self.type(b"1")
        self.expect('"one', '"')
        self.type(b"2")
        self.expect('"two', '"', "t")
        self.type(b"3")
        self.expect("(exit 3)")

    def test_endless_output_of_a_process_does_not_block_keys_and_pauses(self):
        self.start("""
(setq p (start-process-internal "flood" nil "/usr/bin/yes"))
(set-process-filter p '(lambda (p text) nil))
(bind "1" '(lambda () (interactive) (sleep-for 0.1) (note 'woken)))
(bind "2" '(lambda () (interactive) (delete-process p) (note 'over)))""")
        self.type(b"1a.2")
        self.expect("woken", '"a"', "over")

    def test_another_terminal_comes_and_goes(self):
        other, slave = pty.openpty()
        self.start(f"""
(setq other (make-device 'tty "{os.ttyname(slave)}" '(terminal-type "xterm")))
(make-frame nil other)
(setq delete-console-hook '(lambda (console) (note 'gone)))
(bind "1" '(lambda () (interactive) (note (eq (selected-device) other))))
(bind "2" '(lambda () (interactive) (note (length (console-list)))))
(bind "3" '(lambda () (interactive) (suspend-console (device-console other)) (note 'given)))
(bind "5" '(lambda () (interactive) (message "News") (note 'said)))
(bind "6" '(lambda () (interactive) (suspend-console) (note 'continued)))
(bind "4" '(lambda () (interactive) (resume-console (device-console other)) (note 'taken)))""")
        os.write(other, b"1")
        self.expect("t")
        self.type(b"12")
        self.expect("nil", "3")
        self.type(b"3")
        self.expect("given")
        while select.select([other], [], [], 0.1)[0]:
            os.read(other, 4096)
        self.type(b"5")
        self.expect("said")
        self.assertFalse(select.select([other], [], [], 0.1)[0])
        os.write(other, b"1\n")  # for the program that has the terminal now
        self.assertTrue(select.select([slave], [], [], PATIENCE)[0])
        self.assertEqual(os.read(slave, 10), b"1\n")
        self.type(b"6")  # the editor does not suspend itself, because no shell could continue it
        self.expect("continued")
        self.type(b"4")
        self.expect("taken")
        os.write(other, b"1")
        self.expect("t")
        os.close(slave)
        os.close(other)
        self.expect("gone")
        self.type(b"2")
        self.expect("2")


if __name__ == "__main__":
    unittest.main()
