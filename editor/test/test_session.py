"""Editing on a terminal with the editor's own keys, as its users do it."""

import contextlib
import itertools
import os
import pty
import resource
import select
import signal
import struct
import time

from collection import PATIENCE, program, wait_until
from screen import Screen, Terminal
from session import SessionTest, keys

NOTE_LOST_FRAMES = """M-: (add-hook 'delete-frame-hook '(lambda (f) (princ "lost" (get-buffer "*scratch*")))) RET"""


class OpenedTerminal(Terminal):
    """A second terminal for a running editor. The editor opens it by its `name'."""

    def __init__(self):
        self.screen, self.output = Screen(), b""
        self.descriptor, self.end = pty.openpty()
        self.name = os.ttyname(self.end)

    def close(self):
        for descriptor in self.descriptor, self.end:
            os.close(descriptor)


class Session(SessionTest):
    def open_terminal(self):
        other = OpenedTerminal()
        self.type("M-:", "Eval:")  # replaces any "#<tty-frame" left by an earlier call
        self.type(f"""(make-frame nil (make-device 'tty "{other.name}" '(terminal-type "xterm"))) RET""", "#<tty-frame")
        return other

    def close_first_terminal(self):
        with open(os.devnull) as nothing:
            os.dup2(nothing.fileno(), self.terminal.descriptor)

    def test_other_terminals_go_on_when_the_first_one_is_closed(self):
        path = self.write("text", "one\n")
        for last_keys in "x", "C-x C-f", "C-s o", "C-x 5 0", "M-x suspend-console RET":
            self.start(path)
            other = self.open_terminal()
            other.type(keys("M-> here"))
            other.expect("here")
            self.terminal.type(keys(last_keys))
            time.sleep(0.2)
            self.close_first_terminal()
            other.type(b" and there")
            other.expect("here and there")
            other.type(keys("C-x C-s"))
            other.expect("Wrote")
            other.type(keys("C-x C-c"))
            self.assertEqual(self.wait_for_end(), 0)
            other.close()

    def test_other_terminals_go_on_after_a_hangup(self):
        for command in '"$0"; true', 'exec "$0"':  # a shell gets the signal, or the editor itself
            self.terminal = Terminal(["/bin/sh", "-c", command, program("tessel-tty")], environment=self.environment)
            self.addCleanup(self.terminal.close)
            self.expect("--")
            other = self.open_terminal()
            os.kill(self.terminal.pid, signal.SIGHUP)
            if command.startswith("exec"):
                # Like a terminal window, wait until the editor has closed the terminal.
                window = select.poll()
                window.register(self.terminal.descriptor, 0)
                self.assertTrue(window.poll(1000 * PATIENCE))
            time.sleep(0.2)
            self.close_first_terminal()
            other.type(keys("M-: (* 6 7) RET"))
            other.expect("42")
            other.type(keys("C-x C-c"))
            other.wait_for(lambda screen: 1049 not in screen.modes, "end")
            other.close()

    def test_a_file_is_changed_saved_and_backed_up(self):
        path = self.write("notes.txt", "first line\nsecond line\n")
        with contextlib.suppress(OSError):  # not every file system has attributes
            os.setxattr(path, "user.note", b"kept")
            os.setxattr(self.folder, "system.posix_acl_default",  # new files in the folder get this access list
                        struct.pack("<I" + "HHi" * 5, 2, 1, 6, -1, 2, 4, 1, 4, 4, -1, 16, 4, -1, 32, 0, -1))
        attributes = os.listxattr(path)
        self.start(path)
        self.expect("first line\nsecond line", "notes.txt", "(Text)")
        self.type("C-n M-d last C-e !", "last line!")
        self.type("C-x C-s", "Wrote")
        self.assertEqual(self.content(path), "first line\nlast line!\n")
        self.assertEqual(self.content(path + "~"), "first line\nsecond line\n")
        self.assertEqual(os.listxattr(path), attributes)
        self.terminal.type(keys("C-x C-c"))
        self.assertEqual(self.wait_for_end(), 0)

    def test_letters_outside_of_ascii_are_whole(self):
        path = self.write("text", "\n")
        self.environment["LC_ALL"] = "C.UTF-8"
        self.start(path)
        # DEL, C-d, C-q with a count, DEL in a search, and M-z handle whole letters.
        self.type("C-h c éaéß DEL C-b C-d b C-u 3 C-q é €uro C-a C-s éü DEL RET | M-z €", "uro")
        self.type("C-x C-s", "Wrote")
        self.assertEqual(self.content(path), "abé|uro\n")
        self.type("M-: (setq ctl-arrow 160) RET", "ab\xc3\xa9|uro")  # now each byte is shown as a letter of Latin-1

    def test_questions_before_text_is_lost(self):
        path, other = self.write("text", "one\ntwo\nthree\n"), self.write("other", "other text\n")
        self.start(path)
        self.expect("three")
        # C-x C-s in a question does not save the answer.
        self.type("M-x C-x C-s", "First answer this question, or cancel it with C-g")
        self.type("ESC ESC ESC", "Quit")
        # Saving a narrowed buffer writes the whole text.
        self.type("C-n C-@ C-n M-x narrow-to-region RET >", "two\n>\n")
        self.type("C-x C-s", "Wrote")
        self.assertEqual(self.content(path), "one\ntwo\n>three\n")
        # C-x C-v replaces a changed text only after a question.
        self.type("more", ">more")
        self.type(f"C-x C-v C-a C-k {other} RET", "Buffer text is modified; kill anyway?")
        self.type("y RET", "Please answer yes or no.")
        self.type("no RET", ">more")
        self.type("M-x M-x", "First answer this question, or cancel it with C-g")
        self.type("ESC ESC ESC", "Quit")
        # C-x C-c asks whether to save each file. If n is typed twice by accident, the second file is not saved either.
        # So the last question names the files that are not saved.
        self.type("C-x C-f new RET + C-x C-c nn", "Not saved: new, text; exit anyway?")
        self.type("n C-x C-s", "First answer this question, or cancel it with C-g")
        self.terminal.type(b"\x1b")
        time.sleep(0.1)
        self.type("C-g", "Quit")

    def test_a_keyboard_macro_answers_before_it_kills_text(self):
        path = self.write("text", "one\n")
        self.start(path)
        self.type('x M-: (execute-kbd-macro "\\C-xk\\r") RET', "xone")
        self.type("y", "xyone")  # the end of the macro has cancelled the question
        self.type("C-x ( C-x k RET", "kill anyway?")
        self.type("yes RET C-x )", "*scratch*")
        self.type(f"C-x C-f {path} RET", "---- text", "one")
        self.type("z C-x e", "*scratch*")
        self.assertNotIn("yes", self.terminal.screen.text())

    def test_a_wrong_answer_ends_a_keyboard_macro(self):
        self.start(self.write("text", "one"))
        self.type('M-: (execute-kbd-macro "\\C-az\\M-xrevert-buffer\\rx\\ry" 5) RET', "ringing the bell")
        self.type("C-a !", "!zone")

    def test_many_copies_of_a_letter_can_be_stopped(self):
        self.start(self.write("text", ""))
        self.type("C-u 100000000a C-g", "Quit")
        self.type("M-: (< (buffer-size) 100000000) RET", "\nt")

    def test_prefix_arguments_that_are_too_large(self):
        self.start(self.write("text", "one\n"))
        self.type("C-u 134217727 C-f", "End of buffer")
        self.type("C-u 134217728", "The prefix argument is too large")

    def test_names_are_completed(self):
        self.write("only-this.txt", "found\n")
        self.start()
        self.expect("*scratch*")
        self.type(f"C-x C-f {self.folder}/on TAB", f"Find file: {self.folder}/only-this.txt")
        self.type("RET", "found")
        self.type("M-x beginning-of-b TAB", "M-x beginning-of-buffer")
        self.type("C-g", "Quit")
        self.type("M-x no-such RET", "[No match]")
        self.type("C-g", "Quit")
        self.type("typed", "typed")  # C-g has ended the question, not only the message
        self.type("M-x set-face-foreground RET yellow RET orangered RET",
                  "This display has no foreground colour orangered")
        self.type("M-x C-_", "No further undo information")  # undoing brings back no earlier answer

    def test_messages_of_garbage_collections_hide_no_question(self):
        self.write(".tessel", r"""(define-key minibuffer-local-map "\C-o" '(lambda () (interactive)
          (garbage-collect) (insert (prin1-to-string message-stack))))""")
        self.start()
        self.type("M-: C-o", "Eval: nil")

    def test_other_windows_while_a_question_waits(self):
        self.start(self.write("text", "the text\n"), rows=20)
        self.expect("the text")
        self.type("M-x C-x 4 0 des", "M-x des")  # the question's own buffer stays
        self.type("cribe- TAB", "the text", "describe-bindings")
        self.type("C-x o C-x 1 C-x 4 b *scratch* RET", "the text", "(Lisp Interaction)", "M-x describe-")

    def test_a_layout_comes_back_while_a_question_waits(self):
        self.start()
        self.type("M-: (setq layout (current-window-configuration)) RET", "#<window-configuration")
        self.type("""M-: (global-set-key "\\C-cl" '(lambda () (interactive) (insert "xy") (backward-char)"""
                  " (set-window-configuration layout))) RET", "lambda")
        self.type("C-x b ab C-c l C-x o cd RET", "---- abxcdy")

    def test_a_timeout_asks_between_two_keys(self):
        self.start()
        self.type('M-: (add-timeout 1 (lambda (ignored) (insert (read-string "Name: "))) nil) RET C-x', "Name:")
        self.type("Eve RET C-a <", "<Eve")

    def test_c_g_ends_questions_of_timeouts_and_filters(self):
        self.start()
        for call in '(add-timeout 0.1 f nil)', '(set-process-filter (start-process "echo" nil "echo" "1") f)':
            self.type(f"""M-: (let ((f '(lambda (&rest ignored) (read-string "Name: ")))) {call}) RET""", "\nName:")
            self.type("C-g", "\nQuit")
            self.assertNotIn("Warnings", self.terminal.screen.text())

    def test_a_timeout_does_not_deactivate_the_region(self):
        self.start()
        self.type("""M-: (progn (add-timeout 0.1 '(lambda (ignored) (with-output-to-temp-buffer "a" (princ "a"))) nil)
                     (setq zquill-region-stays t) (sleep-for 0.3) (list 1 zquill-region-stays)) RET""".replace("\n", " "), "(1 t)")

    def test_c_g_ends_a_question_even_if_other_keys_arrive_with_it(self):
        self.start()
        for rest in b"\x1b[B", b"\x18\x13", b"y":
            self.type("M-: (list", "Eval: (list")
            self.type(b"\a" + rest, "\nQuit")

    def test_each_terminal_shows_its_own_question(self):
        self.start()
        other = self.open_terminal()
        self.type("M-: (list 1", "\nEval: (list 1")
        other.type(keys("M-: (list 2"))
        other.expect("\nEval: (list 2")
        self.terminal.resize(10, 60)
        self.expect("\nEval: (list 1")
        other.type(b")")
        other.expect("\nEval: (list 2)")
        other.type(b"\r")
        other.expect("\n(2)")
        self.expect("\nEval: (list 1")
        other.close()

    def test_only_the_terminal_that_records_a_macro_shows_it(self):
        self.start(self.write("text", ""))
        other = self.open_terminal()
        self.type("C-x (", "(Fundamental Def)")
        other.type(b"one")
        self.expect("one", "(Fundamental Def)")
        other.expect("one", "(Fundamental)")
        other.close()

    def test_each_terminal_has_its_own_place_in_a_text(self):
        self.start(self.write("text", "one\ntwo\n"))
        other = self.open_terminal()
        other.expect("one\ntwo")
        self.type("C-e ab", "oneab")
        other.type(keys("C-n X"))
        other.expect("oneab\nXtwo")
        self.type("cd", "oneabcd\nXtwo")
        other.close()

    def test_letters_stay_whole_while_another_terminal_types(self):
        self.start(self.write("text", ""))
        other = self.open_terminal()
        for _ in range(100):
            self.terminal.type("é".encode())
            other.type(b"x")
            other.read(0)
        self.terminal.wait_for(lambda screen: screen.text().count("é") == 100, "100 letters")
        other.close()

    def test_c_g_ends_endless_programs_with_two_terminals(self):
        self.start(self.write("text", ""))
        other = self.open_terminal()
        other.type(keys("""C-x b other RET M-: (progn (message "On and on") (sit-for 0) (while t)) RET"""))
        other.expect("On and on")
        other.type(keys("a C-g"))
        other.expect("Quit")
        other.type(b"b")
        other.expect("b\n")
        busy = """(message "On and on") (sit-for 0) (while t)"""
        for letter, terminal, form in (("c", self.terminal, f"(progn {busy})"),
                                       ("d", other, f"(add-timeout 0.1 '(lambda (x) {busy}) nil)")):
            terminal.type(keys(f"M-: {form} RET"))
            terminal.expect("On and on")
            time.sleep(0.3)
            other.type(keys("C-x"))
            time.sleep(0.1)
            other.type(keys("C-g"))
            other.expect("Quit")
            other.type(letter.encode())  # C-g has also discarded the C-x
            other.expect(letter + "\n")
        other.close()

    def test_the_only_window_of_a_terminal_stays(self):
        self.start(self.write("text", ""))
        other = self.open_terminal()
        self.type("C-x 0", "Attempt to delete the sole")
        self.type("a", "a\n")
        other.close()

    def test_searches_and_questions_take_no_keys_of_another_terminal(self):
        self.start(self.write("text", "one\ntwo\n"))
        other = self.open_terminal()
        for keys_here, shown in (("C-s tw", "I-search: tw"), ("M-% two RET 2 RET", "Query replacing two"),
                                 ("""M-: (y-or-n-p "Really? ") RET""", "Really? "),
                                 ("C-h c", "Describe key briefly"), ("C-q", ""), ("C-u", "")):
            self.type("M-< " + keys_here, shown)
            other.type(b"3 a!")
            other.expect("3 a!")
            self.type("C-g M->", "3 a!one\ntwo")
            other.type(b"\x7f" * 4)
            other.expect("one\ntwo")
        other.close()

    def test_the_question_of_a_lost_terminal_takes_no_keys_of_another(self):
        self.start()
        other = self.open_terminal()
        other.type(keys("M-: (insert ?1)"))
        other.expect("Eval: (insert ?1)")
        other.close()
        self.expect("\nEval: (insert ?1)")
        self.type("text RET", "text\n")
        self.type("C-x o RET", "text\n1\n")

    def test_the_question_of_a_lost_terminal_comes_before_others(self):
        self.start()
        other = self.open_terminal()
        self.type("M-: (list 1", "\nEval: (list 1")
        other.type(keys("M-: (insert ?1)"))
        other.expect("\nEval: (insert ?1)")
        other.close()
        self.expect("\nEval: (insert ?1)")
        self.type("C-g", "\nEval: (list 1")
        self.type(") RET", "\n(1)")

    def test_a_y_or_n_question_ends_with_its_terminal(self):
        self.start()
        other = self.open_terminal()
        self.type(NOTE_LOST_FRAMES)
        other.type(keys("""M-: (princ (y-or-n-p "Really? ") (get-buffer "*scratch*")) RET"""))
        other.expect("Really? (y or n)")
        other.close()
        self.expect("lost\n")
        self.type("yes, all", "yes, alllost\n")

    def test_a_lost_terminal_does_not_change_unfinished_keys_of_others(self):
        self.start()
        third = self.open_terminal()
        third.type(keys("M-x end-of"))
        third.expect("end-of")
        for asked, shown in ("C-q", ""), ("M-: (list", "Eval: (list"):
            for begun, rest, text in ("C-x", "h C-w !", "!"), ("C-u 3", "!", "!!!"):
                other = self.open_terminal()
                self.type(NOTE_LOST_FRAMES)
                other.type(keys(asked))
                other.expect(shown)
                time.sleep(0.1)  # C-q has no prompt to wait for
                self.type("C-x h C-w " + begun)
                time.sleep(0.1)
                other.close()
                self.expect("lost\n")
                self.type(rest, text)
                self.assertEqual(self.terminal.screen.line(0).replace("lost", ""), text)
        third.close()

    def test_a_terminal_that_accepts_no_output_does_not_block_others(self):
        self.start()
        other = self.open_terminal()
        other.screen.misses_output = True
        self.type("M-: (insert (make-string 1500 ?x)) RET", "xxx\n")
        self.type("M-: (let ((n 0)) (while (< n 100) (mapc 'redraw-frame (frame-list)) (sit-for 0) (setq n (1+ n)))) RET", "\nnil")
        self.type("M-< one", "onexxx")
        other.expect("xxx")
        self.type("two", "onetwoxxx")
        other.expect("onetwoxxx")
        other.close()

    def test_a_recursive_edit_ends_only_after_its_questions(self):
        self.start()
        self.type("M-: (recursive-edit) RET", "[(Lisp Interaction)]")
        self.type("M-: (insert 1 C-x o M-C-c", "First answer the question in the minibuffer")
        self.type("C-]", "\nQuit")
        self.type("M-C-c", " (Lisp Interaction)-")

    def test_cutting_undoing_searching(self):
        self.start(self.write("text", "one\ntwo\nthree\n"))
        self.type("C-k C-k M-> C-y", "two\nthree\none")
        self.type("C-_ C-_ C-_", "one\ntwo\nthree")  # undo yanking and both cuts
        self.type("M-< M-1 M-2 -", "------------one")
        self.type("C-_", "one\ntwo\nthree")
        self.type("M-< C-s thr", "I-search: thr")
        self.type("RET *", "thr*ee")
        self.type("C-s zzz", "Failing I-search: zzz")
        self.type("C-g", "\nI-search:")  # removes the part that was not found
        self.type("C-g", "Quit")
        self.type("M-< C-s RET two RET =", "two=")  # not incremental
        self.type("M-< C-s M-p M-p RET +", "thr+*ee")  # search for an earlier string
        self.type("C-s 👍", "Failing I-search: 👍")  # its first byte is also that of M-p

    def test_searches_called_by_name_mean_letters(self):
        self.start(self.write("text", "Он — «Ёж», Ёж, ёж\n"))
        self.type("M-x word-search-forward RET он: “ёж” RET 1", "Он — «Ёж1», Ёж, ёж")
        self.type("M-x search-forward RET ёж RET 2", "«Ёж1», Ёж2, ёж")
        self.type("M-< C-x ESC ESC RET 3", "«Ёж31», Ёж2, ёж")

    def test_pasted_text(self):
        begin, end = b"\x1b[200~", b"\x1b[201~"
        self.start(self.write("text.c", "|"))
        self.expect("text.c")
        self.type(begin + b"a\tb\r{\rc" + end, "a       b\n{\nc|")
        # A pasted text may itself contain these markers. The text after them must not run commands.
        self.type(begin + b"\x18" + end + b"\x18" + begin + b"\x1b[x" + end, "c^X^X^[[x|")
        self.type("C-_ d", "\ncd|")
        self.type('M-: (y-or-n-p "Sure? ") RET', "Sure?")
        self.type(begin + b"y" + end + b"n", "\nnil")
        self.type("C-r", "I-search backward:")
        self.type(begin + b"{\r" + end, "(C)--L2--", "I-search backward: {")
        self.type("RET M-> C-u 3")
        self.type(begin + b"+" + end + b"*", "|+*\n")  # C-u 3 repeats neither + nor *
        # A slow connection delivers several pasted texts at once, with the keys that were typed between them.
        self.type(begin + b"1" + end + b", 2\r" + begin + b"3" + end, "+*1, 2\n3\n")
        self.type("C-x b")
        self.type(begin + b"notes\r" + end + b"\r", "- notes ")  # the newline of a copied line does not end the answer
        self.type("M-: (buffer-name) RET", '"notes"')
        self.type('M-: (kill-new "killed\\n") RET C-x b C-y RET', "- killed ")
        self.type("C-y M-< M-% C-y RET x RET ! M-: (buffer-string) RET", '"x"')  # here the newline is part of the search
        self.type(begin[:1])  # a slow connection may split the markers
        time.sleep(0.2)
        self.type(begin[1:] + b"\x18" + end[:3])
        time.sleep(0.5)
        self.type(end[3:] + b"3", "^X3")
        # If a connection breaks, the end marker is lost. Later keys are not part of the pasted text.
        self.type("M-> RET")
        self.type(begin + b"Hu\xe1\xba")
        time.sleep(6)
        self.type(b"\x11\x18", "\nHu^X")
        # A user may also type ESC [, the first bytes of `begin`. Then the editor must not wait for the rest.
        tries = itertools.count()

        def delay():
            place = f"try{next(tries)}^["
            self.type(f"{place[:-2]} C-q ESC", place)
            start = time.monotonic()
            self.type(b"[", place + "[")
            return time.monotonic() - start
        wait_until(lambda: delay() < 0.8, "[ in time")

    def test_saving_between_changes_and_after_changes_by_others(self):
        path = self.path("text")
        self.start(path)
        self.type("energy C-x C-s", "\nWrote ")
        self.type(" is neither C-x C-s", "is neither\n", "\nWrote ")
        self.assertEqual(self.content(path), "energy is neither\n")
        # A file without a newline at its end gets none.
        other = self.write("other", "\nend")
        self.type("C-x C-f other RET now C-x C-s  yes", "now yes\nend")
        self.assertEqual(self.content(other), "now\nend")
        self.type("C-x C-s", "Wrote")
        # A question that interrupts typing rings the bell.
        self.write("other", "theirs")
        bells = self.terminal.screen.bells
        self.type("é", "edit anyway?")
        self.assertEqual(self.terminal.screen.bells, bells + 1)
        self.type("no RET", "File changed on disk")  # the question is asked once for all bytes of the letter
        self.type("é", "edit anyway?")
        self.type("yes RET", "now yesé")  # no byte of the letter went into the answer
        self.type("C-x C-s yes RET", "Wrote")
        self.write("other", "theirs, too")
        self.type(b"\xe9", "edit anyway?")  # a letter of Latin-1

    def test_keys_typed_ahead_of_an_error(self):
        os.mkdir(self.path("gone"))
        self.start(self.path("gone/text"))
        os.rmdir(self.path("gone"))
        # All keys arrive together, as they can on a slow connection.
        self.type("a C-n b C-x C-s c", "abc\n")
        self.type("C-x C-z d", "abcd\n")
        self.type("C-x é", " is undefined")
        self.type("e", "abcde\n")

    def test_a_backspace_key_that_sends_c_h(self):
        self.terminal = Terminal(["/bin/sh", "-c", 'stty erase ^H; exec "$0"', program("tessel-tty")], rows=12,
                                 environment=self.environment)
        self.addCleanup(self.terminal.close)
        self.expect("--")
        self.type("ab C-h c", "ac\n")

    def test_what_keeps_the_region(self):
        self.start(self.write("text", "one\ntwo\nthree"))
        self.expect("one\ntwo\nthree")
        for motion, seen, left in (
            ("M-1 C-n C-u 1 C-n M-- C-n", "L2", "|two\nthree"),
            ("C-n C-n C-n", "End of buffer", "|"),
            ("C-n M-C-w", "L2", "|two\nthree"),  # the next cut is appended
            ("M-g RET 3 RET", "L3", "|three"),  # after an empty answer, the question is asked again
        ):
            self.type(f"M-< C-@ {motion}", seen)
            self.type("C-w |", left + "\n\n")
            self.type("C-_ C-_", "one\ntwo\nthree")
        self.type("C-x h C-u 4 M-x indent-rigidly RET", "    one\n    two\n    three")
        self.type("M-x C-@ a", "M-x a")  # from now on, the minibuffer has a mark, too
        self.type("C-g", "Quit")
        self.type("C-x h M-x count-lines-region RET", "3 lines")

    def test_typed_letters_are_undone_whole(self):
        self.start(self.write("text", "one\ntwo\n"))
        self.type(f"C-n {'я' * 12} C-_ .", "one\n.two")

    def test_letters_with_a_count_of_zero_or_less(self):
        path = self.write("text", "one\n")
        self.environment["LC_ALL"] = "C.UTF-8"
        self.start(path)
        self.type("M-- é C-u 0€ü| C-x C-s", "Wrote")
        self.assertEqual(self.content(path), "ü|one\n")

    def test_a_window_that_fills_its_frame_keeps_point(self):
        self.start(self.write("text", ("word " * 40 + "\n") * 60))
        self.type("C-x 3 M->", "Mark set")
        self.type("C-x 1", "L61--C1--Bot")  # now the lines are wrapped
        self.type("C-x 2", "L61--C1--Bot")
        self.type("M-< C-x 1", "L1--C1--Top")  # typed at once: C-x 1 runs before the screen is redrawn

    def test_replacing_with_questions(self):
        self.start(self.write("text", "a cat, a cat, a cat\n"))
        self.type("M-% cat RET dog RET", "Query replacing cat with dog")
        self.type("?", "y: replace", "q: stop")
        self.type("y^", "a cat, a cat, a cat")
        self.type("yn!", "a dog, a cat, a dog", "Replaced 2 occurrences")
        self.type("M-< M-% RET !", "Replaced 1 occurrence")  # an empty answer means the last strings
        self.type("C-x h C-w coconut,co M-< M-% co RET RET yy", "nut,co\n")
        self.type("^^n!", "conut,\n", "Replaced 2 occurrences")
        # C-e ends replacing and goes to the end of the line. In a macro, C-e also goes there if there is no match.
        self.type("M-< C-x ( M-% conut RET RET C-e y! C-x )", "conut,y!\n")
        for text in "one", "conut":
            self.type(f"C-x h C-w {text} M-< C-x e", f"{text}y!")
        # q leaves point after the match, so each run of the macro stops at the next one.
        self.type("C-x h C-w one one one M-< C-x ( M-% one RET 1 RET q C-x ) C-x e C-x e ?", "one one one?")

    def test_other_keys_answer_no_question(self):
        self.start(self.write("text", "one two"))
        self.type("""M-: (if (y-or-n-p "Really? ") (insert "!")) RET""", "Really?")
        self.type("t C-a", "Please answer y or n.  Really?")
        self.type("y", "!one two")

    def test_keypad_keys_in_searches_and_replacing(self):
        self.start(self.write("text", "one two\n"))
        for typed, text in ((b"\x13o\x1bOM1", "o1ne two"), (b"\x1b%w\rW\r\x1bOM2", "o1ne tw2o"), (b"\x15\x1bOsx", "2xxxo")):
            self.terminal.type(typed)
            self.expect(text)

    def test_occur(self):
        self.start(self.write("text", "one\ntwo\nthree\n"), rows=20)
        self.expect("one\ntwo\nthree")  # before the editor has started, the terminal would handle C-q
        self.type("M-x occur RET e C-q C-j RET", "2 lines matching")
        self.type("C-x o C-n C-n C-n RET *", "*three\n")

    def test_point_can_be_seen_in_narrow_windows(self):
        self.start(self.write("text", ""))
        self.type(f"C-x 3 {'0123456789' * 9}end", "9end ")
        self.type("C-a", "0123456789012345678901234567890123456")
        self.type("C-e", "9end ")
        self.type("C-x 1", "0123456789" * 7)  # wrapped
        self.type("C-x 3", "9end ")
        self.type("C-p", "Beginning of buffer", "012345678$|0123")
        self.type("M-: (set (make-local-variable 'truncate-partial-width-windows) nil) RET", "345678\\|0123")
        self.type("C-x o C-x b other RET", "- other ", "345678\\|")  # the shown buffer's value is used, not the current buffer's

    def test_long_answers_are_scrolled(self):
        self.start()
        self.type(f"C-x C-f {'x' * 90}yz", "$" + "x" * 30, "yz")
        self.type("M-n", "\nEnd of history")  # messages are not scrolled
        self.type("C-a", "\nFind file: /")
        self.type("C-g", "Quit")
        self.type("M-: (read-string (make-string 40 ?p)) RET", "p" * 40)
        self.terminal.resize(12, 30)  # narrower than the question
        self.expect("ppp$")
        self.type("an answer", "$ppp", "pan answer")
        self.type("RET", '\n"an answer"')

    def test_windows_and_help(self):
        self.start(self.write("text", "shown twice\n"), rows=20)
        self.type("C-x 2", "shown twice\n\n")
        self.assertEqual(self.terminal.screen.text().count("shown twice"), 2)
        self.type("C-x 1 C-h k C-k", "C-k runs the command kill-line", "Kill the rest of the line")
        self.type("C-h c M-q", "M-q runs the command fill-paragraph")
        self.type("C-h w save-buffer RET", "save-buffer is on C-x C-s")
        self.type("C-h f delete-by-key RET", "runs this\ncommand there")
        self.type("M-#", "M-# is undefined")
        self.type("C-q", "C-q -")
        self.type("C-g", "^Gshown twice")  # C-q inserts the quit character, too
        self.type("""M-: (progn (add-timeout 0.1 'message "Waits") (quoted-insert 1)) RET""", "\nWaits")
        self.type("C-g", "^G^Gshown twice")  # also before `C-q -' is shown
        self.type("C-h t", "A first lesson", "*Tutorial*")

    def test_help_after_prefixes_and_disabled_commands(self):
        self.start(self.write("text", "some text\n"), rows=20)
        self.expect("some text")
        self.type("M-x text-mode RET C-x 4 C-h", "Global keys:\n\nC-x 4 ", "find-file-other-window")
        self.assertNotIn("text-mode-map", self.terminal.screen.text())  # that keymap does not bind C-x 4
        self.type("C-x 1 C-h b", "text-mode-map:\n\n")
        self.type("C-x 1 M-x global-set-key RET C-c e end-of-line RET C-c e !", "some text!")
        self.type("C-x", "C-x -")
        self.type("C-g", "Quit")
        self.type("C-u", "C-u -")
        self.type("12", "C-u 1 2 -")
        self.type("C-g", "Quit")
        self.type("M-: (put 'upcase-word 'disabled t) RET C-a M-u", "disabled")
        self.type("n M-u", "some text!")
        self.type("y", "SOME text!")
        self.type("C-x C-] typed", "typed")
        self.type(b"\x1b[99;5~", "M-[ is undefined")
        self.type("!", "typed!")  # the rest of the unknown key's bytes was no text

    def test_timeouts_between_commands(self):
        self.start(self.write("text", "some text\n"), rows=20)
        self.expect("some text")
        self.type('''M-: (add-timeout 0.1 '(lambda (x) (message "Done with it") (garbage-collect)) nil) RET''',
                  "\nDone with it")
        self.type('''M-: (add-async-timeout 0.1 '(lambda (x) (switch-to-buffer "elsewhere")) nil) RET''',
                  "- elsewhere ")
        self.type("typed C-x b RET", "- text ", "some text")
        self.type("C-x b RET", "typed")
        # Only the function that does not exist is removed from the hook.
        self.type("M-: (setq post-command-hook '(no-such-function (lambda () (setq heard t))) heard nil) RET", "*Warnings*",
                  "Error in `post-command-hook' (removing the function)")
        self.type("M-: (list heard post-command-hook) RET", "\n(t ((lambda")
        # After an error in a timeout, the question still waits for its answer.
        self.type('''M-: (progn (add-timeout 0.1 'error "No" 0.1) (y-or-n-p "Sure?")) RET''',
                  "Sure?", "Error in timeout callback")
        self.type("y", "\nt")
        self.type("M-: (enqueue-eval-event 'print '(a list)) RET", "\n(a list)")

    def test_text_can_be_saved_when_memory_is_full(self):
        path = self.write("text", "old\n")
        self.start(path)
        self.expect("old")
        self.type("M-x eval-expression RET (setq hog nil) RET", "nil")
        for _ in range(2):
            self.type("M-x eval-expression RET", "Eval:")
            self.type("(while t (setq hog (cons (make-vector 2500 0) hog))) RET", "Memory exhausted")
        self.type("new SPC", "new old")
        self.type("C-x C-s", "Wrote")
        self.assertEqual(self.content(path), "new old\n")
        self.type("M-x eval-expression RET (progn (setq hog nil) (garbage-collect) (length (make-list 1000000 0))) RET",
                  "1000000")

    def test_text_is_saved_when_the_stack_runs_out(self):
        self.start(self.write("text", ""))
        self.type("kept!", "kept!")
        # The editor read a higher limit when it started, so it does not notice that the stack is nearly full.
        resource.prlimit(self.terminal.pid, resource.RLIMIT_STACK, (400000, 400000))
        self.terminal.type(keys("M-x eval-expression RET (let ((max-lisp-eval-depth 100000))"
                                " (fset 'f '(lambda () (1+ (f)))) (f)) RET"))
        self.check_saved_at_the_end(signal.SIGSEGV)

    def test_text_is_saved_when_the_editor_is_ended_deep_in_the_stack(self):
        self.start(self.write("text", ""))
        self.type("kept", "kept")
        self.type("M-x eval-expression RET (defun f () (unwind-protect (f) (condition-case nil (f) (error (f))))) RET",
                  "\nf")
        self.type("M-x eval-expression RET (progn (insert ?!) (sit-for 0) (f)) RET", "kept!")
        os.kill(self.terminal.pid, signal.SIGTERM)
        self.check_saved_at_the_end(signal.SIGTERM)

    def check_saved_at_the_end(self, number):
        self.assertEqual(os.WTERMSIG(self.wait_for_end()), number)
        self.assertEqual(self.content(self.path("#text#")), "kept!")

    def test_the_debugger(self):
        self.start(self.write("text", "the text\n"), rows=20)
        self.expect("the text")
        self.type("M-: (progn (setq debug-on-next-call t) (+ 1 2)) RET", "Entering:", "* (+ 1 2)", "c: continue")
        self.type("d", "Return value: 3")
        self.type("r7 RET", "the text\n\n\n", "\n7")
        self.type("M-: (progn (debug) (* 3 (1+ 4))) RET", "Called by the program:\n  (progn")
        self.type("dddc", "* *(3 5)")  # the arguments of the call have been evaluated
        self.type("c", "\n15")
        self.type("M-: (setq debug-on-error t) RET", "\nt")
        self.type("M-: (car 5) RET", "Signaling: (wrong-type-argument listp 5)\n  car(5)\n")
        self.type("c", "the text\n\n\n", "Wrong type argument: listp, 5")
        self.type("M-: (let ((debug-on-quit t)) (signal 'quit nil)) RET", "Signaling: (quit)")
        self.type("C-]", "the text" + "\n" * 15)  # no second debugger
        self.type('''M-: (set-process-filter (start-process "p" nil "echo") '(lambda (p text) (car 5))) RET''',
                  "Signaling: (wrong-type-argument listp 5)")
        self.type('e(progn (message "busy") (while t)) RET', "\nbusy")
        self.type("C-g", "\nQuit")

    def test_the_init_file(self):
        self.write(".tessel", "(define-key global-map \"\\C-ci\" '(lambda () (interactive) (insert \"mine\")))\n  (car 5)")
        self.write(".tessel.elc", "(error \"old copy\")")
        self.start()
        self.expect("Error in ~/.tessel, line 2: Wrong type argument: listp, 5")
        self.type("C-c i", "mine")

    def test_errors_in_the_init_file_do_not_prevent_editing(self):
        def start(line):
            if hasattr(self, "terminal"):
                self.terminal.close()
            self.write(".tessel", line)
            self.start(self.write("text", "the text\n"))
        start("(add-hook 'after-change-functions 'no-such)\n\n; (\n(defun f ()\n  (car 5)\n\n(f)\n")
        self.expect("Error in ~/.tessel, line 4: End of stream", "the text")
        start("(setq name 'Eve here 5)\n(defun f () (interactive) (setq command 7))")
        self.type("M-x f RET M-: (list name here command) RET", "\n(Eve 5 7)")
        start("(progn (sit-for 0) (while t))")
        self.type("C-g", "Error in ~/.tessel, line 1: Quit", "the text")
        for hook in "first-change-hook", "before-change-functions", "after-change-functions", "minibuffer-setup-hook", \
                    "change-major-mode-hook":
            start("(add-hook '%s 'no-such-function)" % hook)
            self.expect("the text")
            self.type("C-x C-f ~/.tessel RET", "(add-hook '%s" % hook)
            self.type("x", "x(add-hook '%s" % hook)
        start("""(setq auto-mode-alist '("text" . text-mode))""")
        self.expect("the text", "Error in auto-mode-alist: Wrong type argument")
        start("(setq-default buffer-read-only t auto-fill-function 'do-auto-fill fill-column 9)")
        self.expect("the text")
        self.type("C-x C-f a SPC b SPC c", "/a b c")  # auto-fill does not break the answer
        self.type("C-g", "\nQuit")
        self.type("C-x C-f ~/.tessel RET", "(setq-default")
        start("(add-hook 'write-file-hooks 'no-such-function)\n(add-hook 'kill-quill-hook 'no-such-function)")
        self.expect("the text")
        self.type("x C-x C-s", "save anyway? ")
        self.type("yes RET", "\nWrote ")
        self.assertEqual(self.content(self.path("text")), "xthe text\n")
        self.type("C-x C-c", "exit anyway? ")
        self.type("no RET M-: (setq kill-quill-hook (setq write-file-hooks "
                  "'((lambda () (message \"busy\") (sit-for 0) (while t))))) RET", "\n((")
        self.type("y C-x C-s", "\nbusy")
        self.type("C-g", "Quit; save anyway? ")
        self.type("yes RET", "\nWrote ")
        self.assertEqual(self.content(self.path("text")), "xythe text\n")
        self.type("C-x C-c", "\nbusy")
        self.type("C-g", "Quit; exit anyway? ")
        start("(setq after-insert-file-functions '(no-such) write-region-annotate-functions '(nor-this))")
        self.type("yes RET", "the text")  # the question about `no-such'
        self.type("x M-x do-auto-save RET", "\nAuto-saving...done")
        # The question is too long for one line, so its middle is left out.
        self.type("C-x C-s", "\n`nor-this' in write-reg", "is not a function; remove it? (yes or no)")
        self.type("yes RET", "\nWrote ")
        self.assertEqual(self.content(self.path("text")), "xthe text\n")
        start("(add-hook 'write-file-hooks '(lambda () (set-buffer (find-file-noselect \"log\")) (insert \"x\") nil))")
        self.type("x C-x C-s", "\nWrote ")
        self.assertEqual(self.content(self.path("text")), "xthe text\n")

    def test_errors_in_hooks_do_not_prevent_editing(self):
        self.write(".tessel", "(add-hook 'after-change-functions 'no-such-function)")
        self.start()
        self.type("a", "`after-change-functions' (removing the function)")
        self.type("b C-x 1", "ab\n")
        # `transpose-words' makes several changes. It makes all of them, even if a hook fails after the first.
        self.type("""SPC one M-: (progn (add-hook 'after-change-functions '(lambda (&rest change) (error "No")))
                     (transpose-words 1)) RET C-x 1""".replace("\n", " "), "one ab\n")
        self.type("M-:", "\nEval:")
        self.type("(", "\nEval: (")
        self.type("C-g", "\nQuit")
        self.type("c", "abc\n")
        self.type("""M-: (progn (add-hook 'after-change-functions '(lambda (&rest change) (car 5)))
                     (start-process "p" "p" "echo")) RET""".replace("\n", " "), "type-argument listp 5)")
        self.type("M-: (setq n 0 pre-command-hook '(lambda () (message \"%d\" (setq n (1+ n))) (while t))) RET", "\n(lambda")
        self.type("d", "\n1")
        self.type("C-g", "\nQuit")
        self.type("d", "\n2")
        time.sleep(1)  # after a second, C-g disables the hook
        self.type("C-g", "`pre-command-hook' (setting hook to nil): (quit)")
        self.type("e", "abcde\n")
        self.type("M-: (setq before-change-functions '((lambda (from to) (message \"busy\") (sit-for 0) (while t)))) RET", "\n((")
        self.type("x", "\nbusy")
        time.sleep(1)
        self.type("C-g", "`before-change-functions' (setting hook to nil)")
        self.type("M-: (add-timeout 0.1 '(lambda (x) (message \"on and on\") (while t)) nil 0.1) RET", "\non and on")
        time.sleep(1)
        self.type("C-g", "\nQuit")
        self.type("M-: (add-hook 'pre-idle-hook '(lambda () (signal 'quit nil))) RET", "\n(")
        self.type("f", "abcdef\n")
        os.unlink(self.path(".tessel"))
        self.start(self.write("text", ""))
        self.type("M-: (setq frame-icon-glyph nil defining-kbd-macro t) RET", " Def)")
        self.type("ab C-x ) C-x e", "abab\n")
        self.type("M-: (setq executing-kbd-macro t) RET", "\nt")
        self.type("c", "ababc\n")
        self.type("M-: (add-hook 'auto-save-hook 'no-such-function) RET", "\n(no-such-function")
        self.type("d" * 300, "Error in `auto-save-hook' (removing the function)", "--C306")
        self.assertEqual(self.content(self.path("#text#"))[:6], "ababcd")  # auto-saved in spite of the error
        # A quit in the hook causes no warning.
        self.type("M-: (setq auto-save-hook '((lambda () (signal 'quit nil)))) RET", "(quote quit)")
        self.type("e" * 300, "--C606")
        self.assertIn("e", self.content(self.path("#text#")))
        self.assertNotIn("(quit)", self.terminal.screen.text())

    def test_arguments_on_the_command_line(self):
        for folder in "a", "b":
            os.mkdir(self.path(folder))
        self.addCleanup(os.chdir, os.getcwd())
        os.chdir(self.folder)
        self.write("a/one", "")
        self.write("b/one", "this one\n")
        self.start("a", "--no-such", "a/one", "b//one")
        self.expect("this one", "/a is a directory; Unknown option `--no-such'")

    def test_an_error_with_a_long_name_shows_its_reason(self):
        deep = self.path("deep/" * 20)
        os.makedirs(deep)
        self.start(deep)
        self.expect(self.folder[:20], "/deep/ is a directory")  # the middle of the name may be shortened
        self.type(f"C-x i {deep} RET", "not a regular file: ", "/deep/deep/")

    def test_a_file_whose_name_cannot_be_visited(self):
        self.write("~draft", "")
        self.start(self.path("~draft"))
        self.expect("`/~' begins a new name")

    def test_the_first_save_names_file_and_buffer(self):
        self.start(self.write("taken", "theirs\n"))
        self.expect("theirs")
        self.type("C-x b my notes.c RET", "my notes.c")
        self.type("typed RET C-x C-s taken RET", "File taken exists; overwrite? (yes or no)")
        self.type("no RET", "Canceled")
        self.type("C-x C-s my notes.c RET", "Wrote", "--- my notes.c ", "(C)")
        self.assertEqual(self.content(self.path("my notes.c")), "typed\n")
        self.assertEqual(self.content(self.path("taken")), "theirs\n")

    def test_the_editor_ends_in_spite_of_errors(self):
        self.start(self.write("notes", ""))
        self.type("typed", "typed")
        self.type('''M-: (setq file-name-handler-alist '(("notes" . (lambda (&rest a) (error "Lost"))))) RET''',
                  "Lost")
        self.type("C-x C-c n", "exit anyway?")
        self.terminal.type(keys("yes RET"))
        self.assertEqual(self.wait_for_end(), 0)

    def test_c_c_does_not_keep_users_from_leaving(self):
        self.start(self.write("notes", ""))
        self.type("typed C-c C-x C-c", "Save file")
