"""Selections and cut buffers, between two editors on one display."""

import signal
import unittest

from display import SelectionNotify
from test_x_display import OnDisplay
from test_x_widgets import FONTS


# A text so long that it is sent in pieces, which all differ.
LARGE = """(let (parts (n 150000)) (while (> n 0) (setq parts (cons (format "%06d" n) parts) n (1- n)))
             (apply 'concat parts))""".replace("\n", " ")


class Selections(OnDisplay):
    def two_editors(self):
        self.start("-geometry", "40x10+0+0", *FONTS, LC_ALL="C")
        other = OnDisplay()
        other.setUp()
        self.addCleanup(other.doCleanups)
        other.display = lambda: self.screen
        other.start("-geometry", "40x10+500+0", LC_ALL="C.UTF-8")
        return other

    def touch(self, x):
        """Press a key in the editor at X. The editor uses the time of this key in its requests about selections."""
        self.screen.point(x, 100)
        self.screen.key("F9")
        self.next_note_of(x)

    def next_note_of(self, x):
        return (self if x < 500 else self.other).next_note()

    def setUp(self):
        super().setUp()
        self.other = self.two_editors()
        for editor in (self, self.other):
            editor.eval("(define-key global-map 'f9 '(lambda () (interactive) (note 'touched)))")

    def test_killed_text_can_be_yanked_elsewhere(self):
        self.touch(100)
        self.eval('(kill-new (concat "caf" (char-to-string 233)))')
        self.touch(600)
        self.other.check("(progn (erase-buffer) (yank) (buffer-string))", '"caf\xc3\xa9"')
        self.other.check("(x-get-cutbuffer-internal 'CUT_BUFFER0)", '"caf\xe9"')
        for target, value in (("STRING", '"caf\xe9"'), ("UTF8_STRING", '"caf\xc3\xa9"'),
                              ("TARGETS", "[TIMESTAMP UTF8_STRING STRING TEXT COMPOUND_TEXT TARGETS]"),
                              ("NOPE", """(error "selection owner couldn't convert" NOPE)"""),
                              ("MULTIPLE", """(error "selection owner couldn't convert" MULTIPLE)""")):
            self.other.check(f"(x-get-selection-internal 'CLIPBOARD '{target})", value)
        self.other.eval("(kill-new \"newer\")")
        self.wait_for("(x-selection-owner-p 'CLIPBOARD)", "nil")
        self.touch(100)
        self.check("(current-kill 0)", '"newer"')

    def test_menus_copy_and_paste_the_newest_text(self):
        self.eval("""(setq current-menubar
                              '(("Menu" ["Copy" (note (kill-new "mine")) t] ["Paste" (note (current-kill 0)) t])))""")
        self.eval("(sit-for 0)")
        self.touch(100)
        for text, answer in (("theirs", '"theirs"'), ("later", '"mine"')):
            self.touch(600)
            self.other.eval(f'(kill-new "{text}")')
            self.screen.drag(1, (10, 10), (10, 50) if text == "theirs" else (10, 30))
            self.expect(answer)
        self.check("(x-selection-owner-p 'CLIPBOARD)", "t")
        self.screen.drag(1, (10, 10), (10, 50))
        self.expect('"mine"')
        self.touch(600)
        self.other.check("(current-kill 0)", '"mine"')

    def test_killed_text_outlives_its_frame(self):
        self.touch(100)
        self.eval("""(let ((frame (make-frame))) (select-frame frame) (kill-new "mine") (delete-frame frame))""")
        self.touch(600)
        self.other.check("(current-kill 0)", '"mine"')

    def test_killed_text_becomes_the_clipboard_of_all_displays(self):
        far = self.display()

        def take_clipboard():
            far.XSetSelectionOwner(far.display, far.atom("CLIPBOARD"), far.make_window(), 0)
            far.sync()

        self.eval(f"""(progn (setq frame (make-frame nil (make-device 'x "{far.name}"))) nil)""")
        take_clipboard()
        self.touch(100)
        self.eval('(kill-new "mine")')
        self.check("(progn (select-frame frame) (x-selection-owner-p 'CLIPBOARD))", "t")
        take_clipboard()
        self.wait_for("(x-selection-owner-p 'CLIPBOARD)", "nil")

    def test_motifs_clipboard_is_filled_when_the_editor_ends(self):
        in_motif = lambda: self.screen.has_property(self.screen.root, "_MOTIF_CLIP_HEADER")
        self.touch(100)
        self.eval('(kill-new "cut")')
        self.assertFalse(in_motif())
        self.eval("(run-hooks 'kill-quill-hook)")
        self.assertTrue(in_motif())
        self.touch(600)
        self.other.check("(current-kill 0)", '"cut"')

    def test_letters_are_converted_to_the_locale(self):
        for text, received in (
                (r"caf\303\251", "caf\xe9"),
                # Latin-1 has no euro sign, so this text stays in UTF-8.
                (r"caf\303\251 \342\202\254", "caf\xc3\xa9 \xe2\x82\xac")):
            self.touch(600)
            self.other.eval(f'(kill-new "{text}")')
            self.touch(100)
            self.check("(current-kill 0)", f'"{received}"')
        self.check("(x-get-selection-internal 'CLIPBOARD 'UTF8_STRING)", '"caf\xc3\xa9 \xe2\x82\xac"')

    def test_text_comes_back_unchanged_from_a_clipboard_manager(self):
        for (editor, x), (manager, elsewhere), text in (
                ((self, 100), (self.other, 600), r'"caf\303\251 \342\202\254"'),  # the first editor's locale lacks the last letter
                ((self.other, 600), (self, 100), r'"caf\351"')):  # the last byte is no letter in UTF-8
            self.touch(x)
            editor.check(f"(progn (own-selection {text}) (equal (get-selection) {text}))", "t")
            editor.eval(f"(kill-new {text})")
            self.touch(elsewhere)
            manager.eval("(own-selection (get-selection 'CLIPBOARD) 'CLIPBOARD)")
            editor.wait_for("(x-selection-owner-p 'CLIPBOARD)", "nil")
            self.touch(x)
            editor.check(f"(equal (current-kill 0) {text})", "t")

    def test_killing_a_buffer_gives_up_its_selection_but_not_the_clipboard(self):
        self.touch(100)
        self.eval('(progn (kill-new "cut") (set-buffer (get-buffer-create "text")) (own-selection "selected"))')
        self.check('''(progn (set-buffer "*scratch*") (kill-buffer "text")
                             (mapcar 'x-selection-owner-p '(PRIMARY CLIPBOARD)))''', "(nil t)")

    def test_values_of_all_kinds(self):
        self.touch(100)
        self.eval("""(progn (setq selection-converter-alist '((ANY . (lambda (selection type value) (eval value))))
                                  x-sent-selection-hooks '(lambda (selection target sent) (setq hook sent)))
                            (x-own-selection-internal 'PRIMARY 'value))""")
        self.touch(600)
        for value, received in (
                ("40000", "(0 . 40000)"), ("-5", "65531"), ("'(1 . 2)", "(1 . 2)"), ("'SYMBOL", "SYMBOL"),
                ("[1 2 3]", "[1 2 3]"), ("[1 (2 . 3)]", "[(0 . 1) (2 . 3)]"), ("[A B]", "[A B]"),
                ("'(MINE . \"x\")", '"x"'), ("\"\"", '""'), ("'NULL", "NULL"),
                (LARGE, None)):
            self.eval(f"(progn (setq hook nil) (x-own-selection-internal 'PRIMARY '{value}))")
            if received:
                self.other.check("(x-get-selection-internal 'PRIMARY 'ANY)", received)
            else:
                self.other.check(f"(equal (x-get-selection-internal 'PRIMARY 'ANY) {LARGE})", "t")
            self.wait_for("hook", "t")
        for value in ("[A 1]", "[1 A]", "1.5"):
            self.eval(f"(progn (setq hook t) (x-own-selection-internal 'PRIMARY '{value}))")
            self.other.check("(x-get-selection-internal 'PRIMARY 'ANY)",
                             """(error "selection owner couldn't convert" ANY)""")
            self.assertRegex(self.next_note(), "^.error ")

    def test_owners_that_are_gone_or_hang(self):
        self.touch(100)
        self.eval("""(progn (setq x-lost-selection-hooks 'note) (own-selection "text"))""")
        self.eval("(setq x-selection-timeout 1)")
        self.touch(600)
        self.other.eval('(own-selection "other")')
        self.expect("PRIMARY")
        self.touch(100)
        self.other.editor.send_signal(signal.SIGSTOP)
        self.check("(x-get-selection-internal 'PRIMARY 'STRING)",
                   '(error "timed out waiting for reply from selection owner")')
        self.other.editor.kill()
        self.wait_for("(x-selection-exists-p)", "nil")
        self.check("(x-get-selection-internal 'PRIMARY 'STRING)", '(error "no selection" PRIMARY)')
        self.check("""(progn (own-selection "x") (own-selection "y") (disown-selection))""", "PRIMARY")
        self.expect("t")
        self.check("(x-selection-exists-p)", "nil")

    def test_programs_that_break_off(self):
        refused = """(error "selection owner couldn't convert" UTF8_STRING INCR)"""
        frame = self.screen.top_level(self.window())
        for breaks_off in ("takes a piece back", "ends"):
            window = self.screen.make_window()
            steps = self.screen.announce_pieces(window)
            next(steps)
            self.forms.write("(x-get-selection-internal 'PRIMARY 'UTF8_STRING)\n")
            requestor, name = next(steps)
            # Some Wayland desktops send only one piece to a window inside of another one, and KWin no longer gives the
            # focus to a frame that has received pieces.
            self.assertEqual(self.screen.top_level(requestor), requestor)
            self.assertNotEqual(requestor, frame)
            self.screen.wait_for(lambda: not self.screen.has_property(requestor, "_QUILL_TMP_"), "room for a piece")
            if breaks_off == "ends":
                self.screen.XDestroyWindow(self.screen.display, window)
            else:
                self.screen.XChangeProperty(self.screen.display, requestor, name, 31, 8, 0, b"piece", 5)
                self.screen.XDeleteProperty(self.screen.display, requestor, name)
            self.screen.sync()
            self.assertEqual(self.next_note(), refused, breaks_off)

        self.touch(100)
        self.check("""(progn (setq x-sent-selection-hooks '(lambda (selection target sent) (note sent)) x-selection-timeout 1)
                             (own-selection (make-string 20000000 ?x))
                             (list-fonts "-") nil)""", "nil")  # wait until the server knows the new owner
        for breaks_off in ("ends", "hangs"):
            window = self.screen.make_window()
            self.screen.XConvertSelection(self.screen.display, 1, 31, 31, window, 0)
            self.screen.wait_for_event(31, SelectionNotify)
            if breaks_off == "ends":
                self.screen.XDestroyWindow(self.screen.display, window)
                self.screen.sync()
            else:
                self.screen.key("F9")
            self.expect("nil")
        self.expect("touched")

    def test_a_selection_that_is_too_long(self):
        steps = self.screen.announce_pieces(self.screen.make_window())
        next(steps)
        self.forms.write("(x-get-selection-internal 'PRIMARY 'ANY)\n")
        requestor, name = next(steps)
        piece = bytes(16000000)
        for _ in range(2 ** 27 // len(piece) + 1):
            self.screen.wait_for(lambda: not self.screen.has_property(requestor, "_QUILL_TMP_"), "room for a piece")
            self.screen.XChangeProperty(self.screen.display, requestor, name, 31, 8, 0, piece, len(piece))
            self.screen.sync()
        self.expect('(error "maximum buffer size exceeded")')

    def test_cut_buffers(self):
        self.check("(x-get-cutbuffer-internal 'CUT_BUFFER2)", "nil")
        self.check("""(progn (x-store-cutbuffer-internal 'CUT_BUFFER2 (make-string 500000 ?x))
                             (x-rotate-cutbuffers-internal 1)
                             (length (x-get-cutbuffer-internal 'CUT_BUFFER3)))""", "500000")
        self.check("(x-get-cutbuffer-internal 'PRIMARY)", """(error "Doesn't name a cutbuffer" PRIMARY)""")


if __name__ == "__main__":
    unittest.main()
