"""What the editor sends to terminals, and how it leaves them when it is suspended, ends, or can't use them."""

import os
import pty
import shlex
import signal
import subprocess
import unittest

from collection import PATIENCE, FolderTest, program, wait_until
from screen import Terminal
from session import keys

# A terminal that can do little: it cannot clear lines, its reverse video takes up room, and it scrolls when its last
# cell is written. Its F42 key sends ESC [ [. On some terminals, the sequences of F1 to F5 begin with this.
POOR = r"""poor|a poor terminal, am, cols#40, lines#9, xmc#1, cup=\E[%i%p1%d;%p2%dH, clear=\E[H\E[J,
 smso=\E[7m, rmso=\E[27m, bold=\E[1m, sgr0=\E[m, kf0=\EX, khome=\EH, kich1=\EI, kf42=\E[[,"""


class Terminals(FolderTest):
    def setUp(self):
        super().setUp()
        # The editor must use the terminal even if DISPLAY is set.
        self.environment = {"HOME": self.folder, "DISPLAY": ":0", "PS1": "$ "}

    def start(self, *command, lisp="", shown="C-x C-c ends", **environment):
        path = self.write("start.el", lisp)
        command = command or (program("tessel-tty"), "-q", "-l", path)
        self.terminal = Terminal(list(command), rows=9, columns=80,
                                 environment={**self.environment, **environment})
        self.addCleanup(self.terminal.close)
        self.expect(shown)

    def expect(self, text):
        self.terminal.expect(text)

    def sent_for(self, typed, text):
        """Type the bytes TYPED, and return what the editor sends until the screen shows TEXT."""
        before = len(self.terminal.output)
        self.terminal.type(typed)
        self.expect(text)
        return self.terminal.output[before:]

    def cells(self, row):
        """Return (text, attribute numbers...) for each part of ROW with equal attributes. Leave out plain blanks."""
        runs = []
        for character, attributes in self.terminal.screen.cells[row]:
            if not runs or set(runs[-1][1:]) != attributes:
                runs.append(("", *sorted(attributes)))
            runs[-1] = (runs[-1][0] + character, *runs[-1][1:])
        return [run for run in runs if run[0].strip() or run[1:]]

    def test_faces(self):
        self.start(lisp="""
(insert "plain bold red\\tgrey")
(set-extent-face (make-extent 7 11) 'bold)
(set-extent-face (make-extent 12 16) (let ((face (make-face 'loud)))
                                       (set-face-foreground face "red") (set-face-underline-p face t) face))
(set-extent-face (make-extent 16 20) (let ((face (make-face 'odd))) (set-face-foreground face "grey17") face))""")
        runs = [(text.strip(), *attributes) for text, *attributes in self.cells(0)]
        self.assertEqual(runs, [("plain",), ("bold", 1), ("red", 4, 31), ("grey",)])
        self.assertEqual(self.cells(7)[0][1:], (7,))
        self.assertEqual((self.terminal.screen.row, self.terminal.screen.column), (0, 20))

    def test_a_typed_letter_sends_little(self):
        self.start(lisp='(insert (make-string 40 ?-)) ')
        self.sent_for(b"x", "-x")
        self.assertLess(len(self.sent_for(b"y", "-xy")), 50)
        self.assertEqual(self.terminal.screen.wrapped, 0)

    def test_the_mouse_copies_lines_without_blanks_after_them(self):
        self.start(lisp=r'(insert "short\na longer line\n\none")')
        screen = self.terminal.screen
        for typed, lines in {b"": ["short", "a longer line", "", "one"], b"x": ["short", "a longer line", "", "onex"],
                             b"\x7f\x7f ": ["short", "a longer line", "", "on "],
                             keys("M-< C-k C-k"): ["a longer line", "", "on ", ""]}.items():
            self.terminal.type(typed)
            self.terminal.wait_for(lambda screen: [screen.line(row) for row in range(4)] == [l.rstrip() for l in lines])
            self.assertEqual([screen.copied_line(row) for row in range(4)], lines)

    def test_output_of_another_program_misplaces_only_one_letter(self):
        self.start()
        self.sent_for(keys("M-x"), "M-x")
        self.terminal.screen.write(b"\x1b[3;1HLunch!")
        self.sent_for(b"a", "Lunch!a")
        self.sent_for(b"b", "M-x  b")

    def test_letters_whose_width_the_terminal_does_not_know(self):
        self.start()
        # This terminal gives the mark that makes a sign an emoji a column of its own.
        self.sent_for("ab\u2764\ufe0f".encode(), "ab\u2764\ufe0f")
        self.sent_for(b"|", "ab\u2764\ufe0f|")
        self.sent_for("\u65e5c".encode(), "|\u65e5c")
        self.sent_for(b"\x02\x7f\x7f", "ab\u2764\ufe0fc")

    def test_an_interrupt_loses_no_output(self):
        drawn = self.path("drawn")
        self.start(lisp="""(global-set-key "=" '(lambda () (interactive)
  (insert (make-string 500 ?-))
  (let ((n 20)) (while (> n 0) (redraw-frame nil t) (setq n (1- n)))) ; more than the terminal buffers
  (insert "seen") (redisplay-frame nil t)
  (write-region 1 2 "%s" nil 'quiet)))""" % drawn)
        self.terminal.type(b"=")
        wait_until(lambda: os.path.exists(drawn), drawn)
        self.terminal.type(keys("C-g"))
        self.expect("seen")

    def test_sizes(self):
        self.start(lisp="""(define-key global-map "=" '(lambda () (interactive)
  (message "%s %s" (frame-property nil 'width) (device-pixel-height))))""")
        self.sent_for(b"=", "80 9")
        self.terminal.resize(12, 100)
        self.expect("(Lisp Interaction)")
        self.sent_for(b"=", "100 12")
        self.assertIn("(Lisp", self.terminal.screen.line(10))
        self.sent_for(b"text", "text")
        for rows in (2, 3):  # on a terminal with two lines, the frame still has three
            self.terminal.resize(rows, 100)
            self.expect("text")
        self.assertIn("(Lisp", self.terminal.screen.line(1))
        for rows in (5, 3):  # back to the old size before the editor handles the first change
            self.terminal.resize(rows, 100)
        self.expect("(Lisp Interaction)")
        # The answer to a question restores the earlier windows. They must fit the terminal's new size.
        self.terminal.type(b"\x18b")
        self.expect("Switch to buffer")
        self.terminal.resize(9, 90)
        self.terminal.wait_for(lambda screen: "Switch to buffer" in screen.line(8))
        self.terminal.resize(14, 100)
        self.terminal.type(b"notes\r")
        self.terminal.wait_for(lambda screen: "- notes " in screen.line(12))

    def test_the_divider_goes_on_between_modelines(self):
        self.start(lisp='(setq-default modeline-format "%b") (split-window nil nil t)')
        self.assertRegex(self.terminal.screen.line(7), r"^\*scratch\* +\|\*scratch\*$")

    def test_letters_need_no_locale(self):
        letter = os.path.join(self.folder, "é")
        self.start(program("tessel-tty"), "-q", "-d", ":0", letter, shown="(New file)",
                   LANG="", LC_ALL="", LC_CTYPE="")
        self.assertIn("-- ?? ", self.terminal.screen.line(7))
        self.sent_for(keys("xcafé! RET M-< é"), "xcaf")
        self.sent_for(keys("C-x C-s"), "Wrote")
        with open(letter, encoding="utf-8") as file:
            self.assertEqual(file.read(), "éxcafé!\n")

    def test_keys_that_are_no_characters(self):
        self.start(lisp=r"""(global-set-key [(meta f5)] '(lambda () (interactive) (insert "M-f5")))""")
        for keys, text in [("one\rtwo\x1b[A|", "one|"), ("\x1b[1;5H<", "<one|"), ("\x1b[1;6F>", "two>"),
                           ("\x1b[D\x1b[3~", "\ntwo\n"), ("\x1bOp\x1bOy\x1bOk\x1bOM.", "two09+\n."),
                           ("\x1b[15;3~", ".M-f5"), ("\x1b\x1b[D|", ".M-|f5"), ("\x1bO5H>", "><one"),
                           ("\x1b[27;2;13~:", ">\n:<one")]:
            self.sent_for(keys.encode(), text)

    def test_a_poor_terminal(self):
        subprocess.run(["tic", "-x", "-o", self.folder, self.write("poor.ti", POOR)], check=True)
        self.start(TERM="poor", TERMINFO=self.folder, lisp="""
(insert "long line")
(set-extent-face (make-extent 1 5) 'bold)
(define-key global-map "=" '(lambda () (interactive)
  (ding) (message "%s" (mapcar '(lambda (keys) (lookup-key function-key-map keys)) '("\\eX" "\\eH" "\\eI")))))
(define-key global-map "|" '(lambda () (interactive) (message "ééééé%s" (make-string 200 ?-))))""")
        self.sent_for(b"=", "([f10] [home] [insert])")
        self.assertEqual(self.terminal.screen.bells, 1)
        for row in (0, 7):  # no bold text, and no reverse video
            self.assertEqual(self.cells(row)[0][1:], ())
        self.sent_for(keys("C-a C-k ."), ".\n")  # blanks overwrite the old line
        self.assertEqual(self.terminal.screen.line(0), ".")
        self.sent_for(b"x", ".x\n")
        self.assertLess(len(self.sent_for(b"\x7f", ".\n")), 50)
        self.sent_for(b"|", "ééééé" + "-" * 74)
        self.assertEqual(self.terminal.screen.cells[8][79][0], " ")  # writing this cell would scroll the screen

    def test_a_column_that_is_sent_as_a_dollar_sign_before_a_pause(self):
        description = r"slow|a slow terminal, cup=\E=%p1%' '%+%c%p2%' '%+%c$<1/>, clear=^L,"
        subprocess.run(["tic", "-o", self.folder, self.write("slow.ti", description)], check=True)
        command = [program("tessel-tty"), "-q", "-l", self.write("start.el", '(insert "four")')]
        terminal = Terminal(command, environment={**self.environment, "TERM": "slow", "TERMINFO": self.folder})
        self.addCleanup(terminal.close)
        terminal.screen.write = lambda data: None  # it does not support this terminal's sequences
        wait_until(lambda: terminal.read(1) and b"\x1b= $" in terminal.output, "cursor after the text", pause=0)
        self.assertNotIn(b"$<", terminal.output)

    def test_slanted_standout_is_no_reverse_video(self):
        self.start(TERM="screen")
        self.assertEqual(self.cells(7)[0][1:], (7,))

    def test_terminals_that_are_refused(self):
        for terminal, message in [
                ("nonsense", "Terminal type `nonsense' undefined (or can't access database?)"),
                ("dumb", "Terminal type `dumb' not powerful enough to run Quill")]:
            self.start(TERM=terminal, shown=message)
            while self.terminal.read(PATIENCE):
                pass
            self.assertEqual(self.terminal.output.decode(), message + "\r\n")

    def test_a_terminal_that_goes_away_ends_the_editor(self):
        ours, theirs = pty.openpty()
        editor = subprocess.Popen([program("tessel-tty"), "-t", os.ttyname(theirs), "-q"], stderr=subprocess.PIPE,
                                  env={**os.environ, **self.environment, "TERM": "xterm"})
        shown = b""
        while b"C-x C-c ends" not in shown:
            shown += os.read(ours, 4096)
        os.close(theirs)
        os.close(ours)
        self.assertIn(b"Autosaving and exiting...", editor.communicate(timeout=PATIENCE)[1])
        self.assertEqual(editor.returncode, 70)

    def test_the_editor_ends_in_spite_of_a_wrong_hook(self):
        self.start(lisp="(add-hook 'delete-frame-hook 'no-such-function)")
        self.terminal.type(keys("C-x C-c"))
        while self.terminal.read(PATIENCE):
            pass
        self.assertNotIn(1049, self.terminal.screen.modes)
        self.assertIn("no-such-function", self.terminal.screen.text())
        self.assertEqual(os.waitpid(self.terminal.pid, 0)[1], 0)
        self.terminal.ended = True

    def test_the_shell_gets_the_terminal_back(self):
        def modes():
            return subprocess.run(["stty", "-a"], stdin=self.terminal.descriptor, capture_output=True,
                                  check=True).stdout
        self.start("/bin/sh", "-i", shown="$")
        before = modes()
        self.sent_for(f"{shlex.quote(program('tessel-tty'))} -q\n".encode(), "(Lisp Interaction)")
        self.sent_for(b"text", "text")
        self.assertNotEqual(modes(), before)
        self.sent_for(keys("C-z"), "Stopped")
        self.assertEqual(modes(), before)
        self.terminal.screen.clear()
        self.sent_for(b"fg\n", "text")
        ours = modes()
        self.assertNotEqual(ours, before)
        os.killpg(os.tcgetpgrp(self.terminal.descriptor), signal.SIGSTOP)  # the editor can't handle this signal
        self.expect("Stopped")
        self.terminal.screen.clear()
        self.sent_for(b"fg\n", "text")
        self.assertEqual(modes(), ours)
        self.sent_for(keys("C-x C-c"), "$")
        self.sent_for(b"echo status $?\n", "status 0")
        self.assertEqual(modes(), before)
        self.assertNotIn(1049, self.terminal.screen.modes)
        self.assertRegex(self.terminal.output, rb"(?s)\?1036s.*\?1036h.*\?1036r")  # Alt sent ESC until the end

    def test_c_g_does_not_interrupt_the_script_that_runs_the_editor(self):
        self.start("/bin/sh", "-i", shown="$")
        script = self.write("script", f"{shlex.quote(program('tessel-tty'))} -q; echo the rest")
        self.sent_for(f"sh {script}\n".encode(), "(Lisp Interaction)")
        self.sent_for(keys("C-g"), "Quit")
        self.sent_for(keys("text C-z"), "Stopped")
        self.sent_for(b"bg\n", "sh " + script)
        self.terminal.screen.clear()
        self.sent_for(b"fg\n", "text")
        self.sent_for(keys("C-g"), "Quit")
        self.sent_for(keys("M-x suspend-console RET"), "Stopped")  # stops the script too
        self.terminal.screen.clear()
        self.sent_for(b"fg\n", "text")
        editor = f"/proc/{os.tcgetpgrp(self.terminal.descriptor)}/stat"
        with open(editor) as status:
            os.kill(int(status.read().split()[3]), signal.SIGSTOP)
        self.expect("Stopped")
        # The editor is now in the background. When it reads from the terminal, the system stops it.
        self.sent_for(f"echo wai\\ting; until grep -q ' T ' {editor}; do sleep 0.1; done\n".encode(), "waiting")
        self.terminal.screen.clear()
        self.sent_for(b"fg\n", "text")
        self.sent_for(keys("C-x C-c"), "the rest")


if __name__ == "__main__":
    unittest.main()
