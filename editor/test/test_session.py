"""Editing on a terminal with the editor's own keys, as its users do it."""

import contextlib
import os
import resource
import signal

from session import SessionTest


class Session(SessionTest):
    def test_a_file_is_changed_saved_and_backed_up(self):
        path = self.write("notes.txt", "first line\nsecond line\n")
        with contextlib.suppress(OSError):  # not every file system has them
            os.setxattr(path, "user.note", b"kept")  # access lists are attributes, too
        attributes = os.listxattr(path)
        self.start(path)
        self.expect("first line\nsecond line", "notes.txt", "(Text)")
        self.type("C-n M-d last C-e !", "last line!")
        self.type("C-x C-s", "Wrote")
        self.assertEqual(self.content(path), "first line\nlast line!\n")
        self.assertEqual(self.content(path + "~"), "first line\nsecond line\n")
        self.assertEqual(os.listxattr(path), attributes)
        self.terminal.type(b"\x18\x03")
        self.assertEqual(self.wait_for_end(), 0)

    def test_letters_outside_of_ascii_are_whole(self):
        path = self.write("text", "\n")
        self.environment["LC_ALL"] = "C.UTF-8"
        self.start(path)
        # Deleted, quoted three times, searched for without one that was taken back, and killed up to the next one.
        self.type("\x08céaéß\x7f\x02\x04b\x15\x33\x11é €uro\x01\x13éü\x7f\r|\x1bz€".encode(), "uro")
        self.type(b"\x18\x13", "Wrote")
        self.assertEqual(self.content(path), "abé|uro\n")
        self.type(b"\x1b:(setq ctl-arrow 160)\r", "ab\xc3\xa9|uro")  # each byte as a letter of Latin-1

    def test_what_could_be_lost(self):
        path, other = self.write("text", "one\ntwo\nthree\n"), self.write("other", "other text\n")
        self.start(path)
        self.expect("three")
        # Saved while only a part of it can be seen.
        self.type(b"\x0e\x00\x0e\x1bxnarrow-to-region\r>", "two\n>\n")
        self.type(b"\x18\x13", "Wrote")
        self.assertEqual(self.content(path), "one\ntwo\n>three\n")
        # Another file in place of a changed one.
        self.type(b"more", ">more")
        self.type(f"C-x C-v C-a C-k {other} RET", "Buffer text is modified; kill anyway?")
        self.type(b"no\r", ">more")
        # A command while another one is asked for.
        self.type(b"\x1bx\x1bx", "Command attempted to use minibuffer while in minibuffer")

    def test_a_keyboard_macro_answers_before_it_kills_text(self):
        path = self.write("text", "one\n")
        self.start(path)
        self.type(b'x\x1b:(execute-kbd-macro "\\C-xk\\r")\r', "xone")
        self.type(b"y", "xyone")  # it has ended with the question
        self.type(b"\x18(\x18k\r", "kill anyway?")
        self.type(b"yes\r\x18)", "*scratch*")
        self.type(b"\x18\x06" + path.encode() + b"\r", "---- text", "one")
        self.type(b"z\x18e", "*scratch*")
        self.assertNotIn("yes", self.terminal.screen.text())

    def test_many_copies_of_a_letter_can_be_stopped(self):
        self.start(self.write("text", ""))
        self.type(b"\x15100000000a\x07", "Quit")
        self.type(b"\x1b:(< (buffer-size) 100000000)\r", "\nt")

    def test_names_are_completed(self):
        self.write("only-this.txt", "found\n")
        self.start()
        self.expect("*scratch*")
        self.type(f"C-x C-f {self.folder}/on TAB", f"Find file: {self.folder}/only-this.txt")
        self.type(b"\r", "found")
        self.type(b"\x1bxbeginning-of-b\t", "M-x beginning-of-buffer")
        self.type(b"\x07", "Quit")
        self.type(b"\x1bxno-such\r", "[No match]")
        self.type(b"\x07", "Quit")
        self.type(b"typed", "typed")  # the quit character has ended the read, not only the note
        self.type(b"\x1bxset-face-foreground\ryellow\rorangered\r", "This display has no foreground colour orangered")

    def test_no_message_of_a_collection_hides_a_question(self):
        self.write(".tessel", r"""(define-key minibuffer-local-map "\C-o" '(lambda () (interactive)
          (garbage-collect) (insert (prin1-to-string message-stack))))""")
        self.start()
        self.type(b"\x1b:\x0f", "Eval: nil")

    def test_other_windows_while_a_question_waits(self):
        self.start(self.write("text", "the text\n"), rows=20)
        self.expect("the text")
        self.type(b"\x1bx\x1840des", "M-x des")  # the question's own buffer stays
        self.type(b"cribe-\t", "the text", "describe-bindings")
        self.type(b"\x18o\x181\x184b*scratch*\r", "the text", "(Lisp Interaction)", "M-x describe-")

    def test_cutting_undoing_searching(self):
        self.start(self.write("text", "one\ntwo\nthree\n"))
        self.type(b"\x0b\x0b\x1b>\x19", "two\nthree\none")
        self.type(b"\x1f\x1f\x1f", "one\ntwo\nthree")  # the yanking and both cuts
        self.type(b"\x1b<\x1b1\x1b2-", "------------one")
        self.type(b"\x1f", "one\ntwo\nthree")
        self.type(b"\x1b<\x13thr", "I-search: thr")
        self.type(b"\r*", "thr*ee")
        self.type(b"\x13zzz", "Failing I-search: zzz")
        self.type(b"\x07", "\nI-search:")  # back to what was found
        self.type(b"\x07", "Quit")
        self.type(b"\x1b<\x13\rtwo\r=", "two=")  # a whole text
        self.type(b"\x1b<\x13\x1bp\x1bp\r+", "thr+*ee")  # an earlier one

    def test_what_keeps_the_region(self):
        self.start(self.write("text", "one\ntwo\nthree"))
        self.expect("one\ntwo\nthree")
        for motion, seen, left in (
            ("M-1 C-n C-u 1 C-n M-- C-n", "L2", "|two\nthree"),  # numbers of lines
            ("C-n C-n C-n", "End of buffer", "|"),
            ("C-n M-C-w", "L2", "|two\nthree"),  # another cut will follow
            ("M-g RET 3 RET", "L3", "|three"),  # an empty answer is asked again
        ):
            self.type(f"M-< C-@ {motion}", seen)
            self.type(b"\x17|", left + "\n\n")
            self.type(b"\x1f\x1f", "one\ntwo\nthree")
        self.type(b"\x18h\x154\x1bxindent-rigidly\r", "    one\n    two\n    three")

    def test_typed_letters_are_undone_whole(self):
        self.start(self.write("text", "one\ntwo\n"))
        self.type(f"C-n {'я' * 12} C-_ .", "one\n.two")

    def test_replacing_with_questions(self):
        self.start(self.write("text", "a cat, a cat, a cat\n"))
        self.type(b"\x1b%cat\rdog\r", "Query replacing cat with dog")
        self.type(b"?", "y: replace", "q: stop")
        self.type(b"y^", "a cat, a cat, a cat")
        self.type(b"yn!", "a dog, a cat, a dog", "Replaced 2 occurrences")
        self.type(b"\x1b<\x1b%\r!", "Replaced 1 occurrence")  # the same again

    def test_a_list_of_lines_leads_to_them(self):
        self.start(self.write("text", "one\ntwo\nthree\n"), rows=20)
        self.expect("one\ntwo\nthree")  # until then, C-q belongs to the terminal
        self.type(b"\x1bxoccur\re\x11\x0a\r", "2 lines matching")
        self.type(b"\x18o\x0e\x0e\x0e\r*", "*three\n")

    def test_point_can_be_seen_in_narrow_windows(self):
        self.start(self.write("text", ""))
        self.type(f"C-x 3 {'0123456789' * 9}end", "9end ")
        self.type(b"\x01", "0123456789012345678901234567890123456")
        self.type(b"\x05", "9end ")
        self.type(b"\x181", "0123456789" * 7)  # wrapped
        self.type(b"\x183", "9end ")
        self.type(b"\x10", "Beginning of buffer", "012345678$|0123")
        self.type(b"""\x1b:(set (make-local-variable 'truncate-partial-width-windows) nil)\r""", "345678\\|0123")
        self.type(b"\x18o\x18bother\r", "- other ", "345678\\|")  # the buffer shown counts, not the current one

    def test_long_answers_are_scrolled(self):
        self.start()
        self.type(f"C-x C-f {'x' * 90}yz", "$" + "x" * 30, "yz")
        self.type(b"\x1bn", "\nEnd of history")  # messages are not
        self.type(b"\x01", "\nFind file: /")
        self.type(b"\x07", "Quit")
        self.type(b"\x1b:(read-string (make-string 40 ?p))\r", "p" * 40)
        self.terminal.resize(12, 30)  # narrower than the question
        self.expect("ppp$")
        self.type(b"an answer", "$ppp", "pan answer")
        self.type(b"\r", '\n"an answer"')

    def test_windows_and_help(self):
        self.start(self.write("text", "shown twice\n"), rows=20)
        self.type(b"\x182", "shown twice\n\n")
        self.assertEqual(self.terminal.screen.text().count("shown twice"), 2)
        self.type(b"\x181\x08k\x0b", "C-k runs the command kill-line", "Kill the rest of the line")
        self.type("C-h w save-buffer RET", "save-buffer is on C-x C-s")
        self.type(b"\x08fdelete-by-key\r", "key sends\nthis; those")
        self.type(b"\x1b#", "M-# is undefined")
        self.type(b"\x11", "C-q -")
        self.type(b"\x07", "^Gshown twice")  # the quit character, too, is one to insert
        self.type(b"\x08t", "A first lesson", "*Tutorial*")

    def test_keys_that_need_more_than_their_command(self):
        self.start(self.write("text", "some text\n"), rows=20)
        self.expect("some text")
        self.type(b"\x1bxtext-mode\r\x184\x08", "Global keys:\n\nC-x 4 ", "find-file-other-window")
        self.assertNotIn("text-mode-map", self.terminal.screen.text())  # nothing there begins so
        self.type(b"\x181\x08b", "text-mode-map:\n\n")
        self.type(b"\x181\x1bxglobal-set-key\r\x03eend-of-line\r\x03e!", "some text!")
        self.type(b"\x18", "C-x -")
        self.type(b"\x07", "Quit")
        self.type(b"\x1b:(put 'upcase-word 'disabled t)\r\x01\x1bu", "disabled")
        self.type(b"n\x1bu", "some text!")
        self.type(b"y", "SOME text!")

    def test_messages_that_come_in_between(self):
        self.start(self.write("text", "some text\n"), rows=20)
        self.expect("some text")
        self.type(b'''\x1b:(add-timeout 0.1 '(lambda (x) (message "Done with it") (garbage-collect)) nil)\r''',
                  "\nDone with it")
        self.type(b'''\x1b:(add-async-timeout 0.1 '(lambda (x) (switch-to-buffer "elsewhere")) nil)\r''', "- elsewhere ")
        self.type(b"typed\x18b\r", "- text ", "some text")
        self.type(b"\x18b\r", "typed")
        self.type(b"\x1b:(add-hook 'post-command-hook 'no-such-function)\r", "*Warnings*",
                  "Error in `post-command-hook'")
        # An error meanwhile does not answer a question.
        self.type(b"\x1b:(progn (add-timeout 0.1 'no-such-function nil 0.1) (y-or-n-p \"Sure?\"))\r",
                  "Sure?", "Error in timeout callback")
        self.type(b"y", "\nt")
        self.type(b"\x1b:(enqueue-eval-event 'print '(a list))\r", "\n(a list)")

    def test_text_can_be_saved_when_memory_is_full(self):
        path = self.write("text", "old\n")
        self.start(path)
        self.expect("old")
        self.type(b"\x1bxeval-expression\r(setq hog nil)\r", "nil")
        for _ in range(2):
            self.type(b"\x1bxeval-expression\r", "Eval:")
            self.type(b"(while t (setq hog (cons (make-vector 2500 0) hog)))\r", "Memory exhausted")
        self.type(b"new ", "new old")
        self.type(b"\x18\x13", "Wrote")
        self.assertEqual(self.content(path), "new old\n")
        self.type(b"\x1bxeval-expression\r(progn (setq hog nil) (garbage-collect) (length (make-list 1000000 0)))\r", "1000000")

    def test_text_is_saved_when_the_stack_runs_out(self):
        self.start(self.write("text", ""))
        self.type(b"kept!", "kept!")
        # Less than the editor found when it started, so it does not see the end coming.
        resource.prlimit(self.terminal.pid, resource.RLIMIT_STACK, (400000, 400000))
        self.terminal.type(b"\x1bxeval-expression\r(let ((max-lisp-eval-depth 100000))"
                           b" (fset 'f '(lambda () (1+ (f)))) (f))\r")
        self.check_saved_at_the_end(signal.SIGSEGV)

    def test_text_is_saved_when_a_program_far_down_the_stack_is_ended(self):
        self.start(self.write("text", ""))
        self.type(b"kept", "kept")
        self.type(b"\x1bxeval-expression\r(defun f () (unwind-protect (f) (condition-case nil (f) (error (f)))))\r", "\nf")
        self.type(b"\x1bxeval-expression\r(progn (insert ?!) (sit-for 0) (f))\r", "kept!")
        os.kill(self.terminal.pid, signal.SIGTERM)
        self.check_saved_at_the_end(signal.SIGTERM)

    def check_saved_at_the_end(self, number):
        self.assertEqual(os.WTERMSIG(self.wait_for_end()), number)
        self.assertEqual(self.content(self.path("#text#")), "kept!")

    def test_the_debugger(self):
        self.start(self.write("text", "the text\n"), rows=20)
        self.expect("the text")
        self.type(b"\x1b:(progn (setq debug-on-next-call t) (+ 1 2))\r", "Entering:", "* (+ 1 2)", "c: continue")
        self.type(b"d", "Return value: 3")
        self.type(b"r7\r", "the text\n\n\n", "\n7")
        self.type(b"\x1b:(progn (debug) (* 3 (1+ 4)))\r", "Called by the program:\n  (progn")
        self.type(b"dddc", "* *(3 5)")  # the arguments of the call that returns
        self.type(b"c", "\n15")
        self.type(b"\x1b:(setq debug-on-error t)\r", "\nt")
        self.type(b"\x1b:(car 5)\r", "Signaling: (wrong-type-argument listp 5)\n  car(5)\n")
        self.type(b"c", "the text\n\n\n", "Wrong type argument: listp, 5")
        self.type(b"\x1b:(let ((debug-on-quit t)) (signal 'quit nil))\r", "Signaling: (quit)")
        self.type(b"\x1d", "the text" + "\n" * 15)  # no second debugger
        self.type(b'''\x1b:(set-process-filter (start-process "p" nil "echo") '(lambda (p text) (car 5)))\r''',
                  "Signaling: (wrong-type-argument listp 5)")
        self.type(b"e(progn (message \"busy\") (while t))\r", "\nbusy")
        self.type(b"\x07", "\nQuit")

    def test_the_init_file(self):
        self.write(".tessel", "(define-key global-map \"\\C-ci\" '(lambda () (interactive) (insert \"mine\")))\n(car 5)")
        self.start()
        self.expect("Error in ~/.tessel: Wrong type argument: listp, 5")
        self.type(b"\x03i", "mine")

    def test_wrong_hooks_and_variables_leave_keys_that_work(self):
        self.write(".tessel", "(add-hook 'after-change-functions 'no-such-function)")
        self.start()
        self.type(b"a", "void: no-such-function")
        self.type(b"b", "ab\n", "void: no-such-function")
        os.unlink(self.path(".tessel"))
        self.start(self.write("text", ""))
        self.type(b"\x1b:(setq frame-icon-glyph nil defining-kbd-macro t)\r", " Def)")
        self.type(b"ab\x18)\x18e", "abab\n")
        self.type(b"\x1b:(setq executing-kbd-macro t)\r", "\nt")
        self.type(b"c", "ababc\n")
        self.type(b"\x1b:(add-hook 'auto-save-hook 'no-such-function)\r", "\n(no-such-function")
        self.type("d" * 300, "Error in auto-saving: (void-function no-such-function)", "--C306")
        self.assertEqual(self.content(self.path("#text#"))[:6], "ababcd")  # all the same

    def test_every_word_of_the_command_line_counts(self):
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
        self.expect(self.folder[:20], "/deep/ is a directory")  # the middle may be left out
        self.type(f"C-x i {deep} RET", "not a regular file: ", "/deep/deep/")

    def test_a_file_whose_name_cannot_be_visited(self):
        self.write("~draft", "")
        self.start(self.path("~draft"))
        self.expect("rename ~draft, as `/~' begins a new name")

    def test_the_first_save_names_file_and_buffer(self):
        self.start(self.write("taken", "theirs\n"))
        self.expect("theirs")
        self.type(b"\x18bmy notes.c\r", "my notes.c")
        self.type(b"typed\r\x18\x13taken\r", "File taken exists; overwrite? (yes or no)")
        self.type(b"no\r", "Canceled")
        self.type(b"\x18\x13my notes.c\r", "Wrote", "--- my notes.c ", "(C)")
        self.assertEqual(self.content(self.path("my notes.c")), "typed\n")
        self.assertEqual(self.content(self.path("taken")), "theirs\n")

    def test_an_error_on_the_way_out_keeps_nobody_in(self):
        self.start(self.write("notes", ""))
        self.type(b"typed", "typed")
        self.type(b"""\x1b:(setq file-name-handler-alist '(("notes" . (lambda (&rest a) (error "Lost")))))\r""",
                  "Lost")
        self.type(b"\x18\x03n", "exit anyway?")
        self.terminal.type(b"yes\r")
        self.assertEqual(self.wait_for_end(), 0)
