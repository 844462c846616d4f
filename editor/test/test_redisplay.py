"""What windows show of their text. Small updates must give the same screen as drawing everything."""

import copy
import os
import tempfile
import unittest

from collection import PATIENCE, program
from screen import Screen, Terminal

# name: (Lisp that makes the text, the lines of the window, the cursor's (row, column) or None)
TEXTS = {
    "controls": (r'(insert "a\001b\177c\200\t|")', [r"a^Ab^?c\200     |"], None),
    "letters of several bytes": (r'(insert "a\303\251\346\227\245u\314\210\360\237\230\200|")', ["aé日u\u0308\U0001f600|"], (0, 8)),
    "damaged letters": (r'(insert "\314\210\303|\251\377\346\227")', [r"\314\210\303|\251\377\346\227"], None),
    "letters in octal": (r'(setq ctl-arrow nil) (insert "\303\251")', [r"\303\251"], None),
    "letters among printable bytes": (r"""(setq ctl-arrow 'latin-1) (insert "\303\251\351")""", ["é\xe9"], None),
    "a wide letter at the edge": (r'(insert (make-string 28 ?a) "\346\227\245b")', ["a" * 28 + "\\", "日b"], (1, 3)),
    "a wide letter at the edge of a truncated line": (
        r'(setq truncate-lines t) (insert (make-string 28 ?a) "\346\227\245b\nc")', ["a" * 28 + "$", "c"], (1, 1)),
    "half of a wide letter scrolled away": (
        r'(setq truncate-lines t) (insert "abcdefgh\346\227\245ij\nabcdefghijkl") (set-window-hscroll (selected-window) 9)',
        ["$ ij", "$jkl"], (1, 4)),
    "an extent that ends within a letter": (
        r'(insert "a\303\251b") (set-extent-face (make-extent 1 3) (quote bold))', ["aéb"], (0, 3)),
    "controls in octal": (r'(setq ctl-arrow nil) (insert "a\001\177")', [r"a\001\177"], None),
    "bytes that are printable from a given code on": (r'(setq ctl-arrow 200) (insert "\307\310")', ["\\307\xc8"], None),
    "tabs": (r'(setq tab-width 4) (insert "\ta\tbcd\te\t")', ["    a   bcd e"], (0, 16)),
    "tabs in another major mode": (r'(setq tab-width 4) (insert "a\tb") (sit-for 0) (text-mode)', ["a       b"], None),
    "a tab at the edge": (r'(insert (make-string 26 ?a) "\tx")', ["a" * 26 + "   \\", "   x"], (1, 4)),
    "a tab right at the edge": (r'(insert (make-string 29 ?a) "\tx") (goto-char 30)', ["a" * 29 + "\\", "   x"], (1, 0)),
    "long lines": ('(insert (make-string 29 ?a) "\n" (make-string 30 ?b) "\nc")',
                   ["a" * 29, "b" * 29 + "\\", "b", "c"], (3, 1)),
    "a wide mark at the edge": (
        """(set-glyph-image continuation-glyph "<>" (current-buffer)) (set-frame-width nil 30) (insert (make-string 40 ?a))""",
        ["a" * 28 + "<>", "a" * 12], None),
    "an escape at the edge": (r'(insert (make-string 27 ?a) "\200b")', ["a" * 27 + "\\2\\", "00b"], None),
    "truncated lines": ('(setq truncate-lines t) (insert (make-string 29 ?a) "\n" (make-string 30 ?b) "\nc")',
                        ["a" * 29, "b" * 29 + "$", "c"], (2, 1)),
    "scrolled sideways": ('(setq truncate-lines t) (insert "0123456789abcdef\n01234\n\n0\t|")'
                          "(set-window-hscroll (selected-window) 10) (goto-char 3)",
                          ["$abcdef", "$", "", "$"], (0, 0)),
    "a control character at the end of the text that is scrolled away": (
        r'(setq truncate-lines t) (insert "abc\001defgh") (set-window-hscroll (selected-window) 5) (goto-char 2)',
        ["$defgh"], (0, 0)),
    "a line changed, and point moved below the window": (
        r'(insert "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12") (goto-char 1) (sit-for 0) (goto-char 3) (insert "x")'
        "(goto-char (point-max))",
        ["8", "9", "10", "11", "12"], (4, 2)),
    "below a line that has grown": (r'(insert "abc\ndef") (goto-char 2) (sit-for 0) (insert "x") (sit-for 0) (goto-char 7)',
                                    ["axbc", "def"], (1, 1)),
    "a combining mark typed after the last letter of a screen line": (
        r'(insert (make-string 29 ?a) "bc") (goto-char 30) (sit-for 0) (insert "\314\210")',
        ["a" * 29 + "\u0308\\", "bc"], (1, 0)),
    "a glyph before a letter that new text moves to the next line": (
        """(insert (make-string 40 ?a)) (sit-for 0) (set-extent-begin-glyph (make-extent 30 31) (make-glyph "<"))
          (save-excursion (goto-char 2) (insert "b"))""", ["ab" + "a" * 27 + "\\", "a<" + "a" * 11], (1, 13)),
    "an extent hidden through a detached sibling": (
        """(insert "abcdef") (let ((parent (make-extent nil nil)) (child (make-extent 2 4)) (detached (make-extent nil nil)))
          (set-extent-parent child parent) (set-extent-parent detached parent) (sit-for 0)
          (set-extent-property detached 'invisible t))""", ["adef"], None),
    "an extent whose parent with a glyph is gone": (
        """(insert "abc") (let ((parent (make-extent nil nil (current-buffer))) (child (make-extent 2 3)))
          (set-extent-begin-glyph parent (make-glyph "<")) (set-extent-parent child parent) (sit-for 0)
          (delete-extent parent))""", ["abc"], None),
    "indented lines hidden": ('(setq selective-display 4) (insert "a\n    b\n    c\nd\n   e") (goto-char 7)',
                              ["a ...", "d", "   e"], (0, 1)),
    "indented lines hidden after a long one": (r'(setq selective-display 2) (insert (make-string 27 ?a) "\n  b") (goto-char 28)',
                                       ["a" * 27 + " .."], (0, 27)),
    "text hidden after carriage returns": (r'(setq selective-display t) (insert "a\rb\nc\r\nd")', ["a ...", "c ...", "d"], None),
    "text hidden after carriage returns by the number 0": (
        r'(setq selective-display 0) (insert "a\rb\n  c")', ["a ...", "  c"], None),
    "hidden text without an ellipsis": (r'(setq selective-display t selective-display-ellipses nil) (insert "a\rb\nc")',
                              ["a", "c"], None),
    "invisible text": ('(setq buffer-invisibility-spec (quote (no (yes . t)))) (insert "abc\ndef\nghi")'
                       "(set-extent-property (make-extent 2 3) 'invisible 'no)"
                       "(set-extent-property (make-extent 4 6) 'invisible 'yes) (goto-char 5)",
                       ["ac ...ef", "ghi"], (0, 6)),
    "glyphs": ('(insert "abc") (let ((e (make-extent 2 3)))'
               '(set-extent-begin-glyph e (make-glyph "<<")) (set-extent-end-glyph e (make-glyph ">")))',
               ["a<<b>c"], None),
    "a glyph that is too long": ('(insert "ab") (set-extent-begin-glyph (make-extent 2 3) (make-glyph (make-string 99 ?-)))',
                                 ["a" + "-" * 28 + "\\", "b"], (1, 1)),
    "glyphs in margins": ('(insert "  ab\nc") (set-specifier left-margin-width 4 (current-buffer))'
                          '(let ((e (make-extent 1 4))) (set-extent-begin-glyph e (make-glyph "*"))'
                          "(set-extent-property e 'begin-glyph-layout 'outside-margin))"
                          '(let ((e (make-extent 1 5))) (set-extent-begin-glyph e (make-glyph "+"))'
                          "(set-extent-property e 'begin-glyph-layout 'whitespace))",
                          ["*    +ab", "    c"], None),
    "a glyph for which only the white space has room": (
        """(insert " ab") (set-specifier left-margin-width 3 (current-buffer)) (set-specifier use-left-overflow t (current-buffer))
          (mapcar '(lambda (row) (let ((e (make-extent 1 3)))
                                   (set-extent-begin-glyph e (make-glyph (car row)))
                                   (set-extent-property e 'begin-glyph-layout (cdr row))))
                  '(("+++" . whitespace) ("*" . inside-margin)))""", ["+++*ab"], None),
    "text typed before a glyph that covers white space": (
        """(insert "ab ") (let ((e (make-extent 1 3))) (set-extent-end-glyph e (make-glyph "<<<"))
          (set-extent-property e 'end-glyph-layout 'whitespace)) (sit-for 0) (insert "x")""", ["ab x<<<"], (0, 4)),
    "lines that are higher than their text": (
        "(set-specifier minimum-line-descent 1 (current-buffer)) (set-specifier minimum-line-ascent 2 (current-buffer))"
        r'(insert "one\ntwo")', ["", "one", "", "", "two"], (4, 3)),
    "the overlay arrow": ('(insert "one\ntwo") (setq overlay-arrow-string "=>"'
                          "overlay-arrow-position (copy-marker 5))", ["one", "=>o"], None),
    "an overlay arrow that moves with its marker": (
        r'(insert "one\ntwo") (setq overlay-arrow-string "\342\206\222" overlay-arrow-position (copy-marker 1)) (sit-for 0)'
        "(set-marker overlay-arrow-position 5)", ["one", "→wo"], None),
    "the overlay arrow over a tab": (r'(insert "abcdefghijkl\n\tx") (sit-for 0) (setq overlay-arrow-string "=>"'
                                     'overlay-arrow-position (copy-marker 14))'
                                     "(set-window-start (selected-window) 14) (goto-char 14)", ["=>      x"], (0, 0)),
    "display tables": ('(insert "abc") (let ((table (make-vector 256 nil)))'
                       '(aset table ?a "[A]") (aset table ?c (vector ?x (make-glyph "yz")))'
                       "(set-specifier current-display-table table (current-buffer)))", ["[A]bxyz"], None),
    "letters in display tables": (
        r"""(insert "abc") (let ((table (make-vector 256 nil))) (aset table ?b "\303\251\346\227\245")
          (set-specifier current-display-table table (current-buffer)))""", ["aé日c"], (0, 5)),
    "letters in glyphs": (
        r"""(setq truncate-lines t) (set-glyph-image truncation-glyph "\342\206\222" (current-buffer)) (set-frame-width nil 30)
          (insert "ab" (make-string 40 ?c)) (set-extent-begin-glyph (make-extent 2 3) (make-glyph "\346\227\245\303"))""",
        ["a日?b" + "c" * 24 + "→"], None),
    "a glyph that gets its first image": (
        """(insert "abc") (let ((glyph (make-glyph))) (set-extent-begin-glyph (make-extent 2 3) glyph) (sit-for 0)
          (set-glyph-image glyph ">>"))""", ["a>>bc"], None),
    "a glyph that gets another image": (
        r"""(insert "abc") (let ((glyph (make-glyph "<<"))) (set-extent-begin-glyph (make-extent 2 3) glyph) (sit-for 0)
          (set-glyph-image glyph ">>"))""", ["a>>bc"], None),
    "a display table that a face gets later": (
        """(insert "abab") (set-extent-face (make-extent 3 5) (make-face 'tabled)) (sit-for 0)"""
        "(let ((table (make-vector 256 nil))) (aset table ?a \"[A]\") (set-face-display-table 'tabled table))",
        ["ab[A]b"], None),
    "moving by lines after a window was scrolled sideways": (
        """(insert (make-string 70 ?a)) (goto-char 3) (set-window-hscroll (selected-window) 5) (sit-for 0)
          (set-window-buffer (selected-window) (current-buffer)) (vertical-motion 1)""",
        ["a" * 29 + "\\"] * 2 + ["a" * 12], (1, 0)),
    "a narrowed buffer": ('(insert "one\ntwo\nthree") (narrow-to-region 5 7)', ["tw"], (0, 2)),
    "point below the window": ('(insert "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12")',
                               ["8", "9", "10", "11", "12"], (4, 2)),
    "point below the window, after lines that hide others": (
        r"""(let ((i 0) start) (while (< (setq i (1+ i)) 12) (insert (format "%d" i)) (setq start (point))
          (insert (make-string 50 ?\n)) (set-extent-property (make-extent start (point)) 'invisible t) (insert "\n")))
          (insert "12")""", ["8", "9", "10", "11", "12"], (4, 2)),
    "point below the window, after indented lines that are hidden": (
        r"""(setq selective-display 1) (let ((i 0) (j 0)) (while (< (setq i (1+ i)) 12) (insert (format "%d\n" i))
          (while (> (% (setq j (1+ j)) 50) 0) (insert " x\n")))) (insert "12")""",
        ["8 ...", "9 ...", "10 ...", "11 ...", "12"], (4, 2)),
    "a buffer after one with more changes": (
        '(let ((w (selected-window)) (b (current-buffer))) (set-window-buffer w (get-buffer-create "busy"))'
        '(mapcar (quote insert) "many lines of few characters\n") (insert (make-string 99 ?\n)) (goto-char 1) (sit-for 0)'
        r'(set-window-buffer w b)) (insert "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12")',
        ["8", "9", "10", "11", "12"], (4, 2)),
    "hooks for scrolling and for new sizes": (
        r"""(let (calls) (insert (make-string 30 ?\n)) (goto-char 1) (sit-for 0)
          (let ((window-scroll-functions '((lambda (w start) (setq calls (cons start calls)))))
                (window-size-change-functions '((lambda (f) (setq calls (cons 'sizes calls))))))
            (set-window-start (selected-window) 5) (goto-char 5) (sit-for 0) (insert "x") (sit-for 0)
            (split-window) (sit-for 0) (delete-other-windows) (sit-for 0))
          (erase-buffer) (insert (prin1-to-string (nreverse calls))))""", ["(5 sizes sizes)"], None),
    "a window start within a line, after widening": (
        r'(insert "one two\nthree\n") (goto-char 6) (narrow-to-region 5 9) (recenter 0) (sit-for 0)'
        r'(set-window-start (selected-window) 5) (widen) (sit-for 0) (insert "!")', ["t!wo", "three"], (0, 2)),
    "scrolling by lines after a start within a line": (
        r'(insert "one two\n2\n3\n4\n5\n6") (goto-char 5) (narrow-to-region 5 9) (sit-for 0) (widen) (sit-for 0)'
        "(recenter 4) (sit-for 0) (scroll-up 3)", ["4", "5", "6"], (0, 0)),
    "scrolling by lines after a start within a line, from where the text begins": (
        r'(insert "one two\n2\n3\n4\n5\n6") (goto-char 5) (narrow-to-region 5 9) (sit-for 0) (widen) (sit-for 0)'
        "(set-window-start (selected-window) 1) (sit-for 0) (scroll-up 3)", ["4", "5", "6"], (0, 0)),
    "a start within a line, when lines on the screen begin elsewhere": (
        '(insert (make-string 290 ?a) "end") (sit-for 0) (save-excursion (goto-char 1) (insert "b"))',
        ["a" * 29 + "\\"] * 4 + ["aend"], (4, 4)),
    "a start within a wrapped line that is then truncated": (
        '(insert "b" (make-string 299 ?a)) (sit-for 0) (setq truncate-lines t)', ["b" + "a" * 28 + "$"], None),
    "typing at a line that begins within a letter": (
        r'(insert (make-string 25 ?a) "\342\200\215b") (goto-char 1) (sit-for 0) (scroll-up 1) (insert "x")',
        [r"\200\215xb"], (0, 9)),
    "text deleted at the start of a window that has scrolled in steps": (
        r'(insert "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12") (goto-char 13) (recenter 0) (sit-for 0)'
        "(setq scroll-step 1) (goto-char 11) (sit-for 0) (delete-char 1)", ["", "7", "8", "9", "10", "11", "12"], (0, 0)),
    "point moved after a scrolling command that had no more text": (
        r'(insert "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12") (sit-for 0) (condition-case nil (scroll-up nil) (error (goto-char 1)))',
        ["1", "2", "3", "4", "5", "6", "7", "8"], (0, 0)),
    "scrolling in steps": ('(insert "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12") (goto-char 1) (sit-for 0)'
                           "(setq scroll-step 2) (goto-char 21)", ["3", "4", "5", "6", "7", "8", "9", "10"], (7, 2)),
}

# modeline-format: the text of the modeline in 30 columns
MODELINES = {
    r'"%b|%%|%5M|%*%+%&%-"': "text|%|on   |***" + "-" * 14,
    r'("" "a" (-3 "%b") (6 "b") "c")': "atexb     c",
    r'(t ("" global-mode-string) "no") ': "on",
    r'(unbound "yes" "no")': "no",
    r'("" itself (7 . 8) "x")': "*invalid*x",
    r'"a\tb\e[2J\177c\2352;d\234\303\251"': "a b?[2J?c?2;d?é",
    r'("" (-5 "\346\227\245\346\227\245\346\227\245") "|" (3 "\346\227\245") "|u\314\210\303|\342\200\256\302\235")':
        "日日|日 |u\u0308?|?????",
    r'"%c,%l,%p,%P%n%[%s"': "3,2,All,Allno process",
}


class Redisplay(unittest.TestCase):
    def draw(self, lisp, rows, columns):
        """Run LISP in the editor, and return its output, divided where LISP rang the bell."""
        with tempfile.TemporaryDirectory() as folder:
            path = os.path.join(folder, "start.el")
            with open(path, "w", encoding="latin-1") as file:
                file.write(lisp + "\n(kill-quill 0)")
            terminal = Terminal([program("tessel-tty"), "-q", "-l", path], rows, columns,
                                {"HOME": folder, "LC_ALL": "C.UTF-8"})
            self.addCleanup(terminal.close)
            while terminal.read(PATIENCE):
                pass
        return terminal.output.split(b"\a")

    def test_texts(self):
        lisp = "".join(f"""
(set-window-buffer (selected-window) (get-buffer-create "{name}"))
(setq scroll-step 0)
{make}
(sit-for 0)
(ding t)""" for name, (make, _, _) in TEXTS.items())
        parts = self.draw(lisp, 10, 30)
        self.assertEqual(len(parts), len(TEXTS) + 1, parts[-1])
        screen = Screen(10, 30)
        for (name, (_, lines, cursor)), part in zip(TEXTS.items(), parts):
            with self.subTest(name):
                screen.write(part)
                self.assertEqual([screen.line(row) for row in range(8)], (lines + [""] * 8)[:8])
                if cursor:
                    self.assertEqual((screen.row, screen.column), cursor)

    def test_modelines(self):
        lisp = """(set-window-buffer (selected-window) (get-buffer-create "text")) (insert "a\nbc")
(setq global-mode-string "on" itself 'itself)""" + "".join(
            f"(setq modeline-format '{form}) (redraw-modeline) (sit-for 0) (ding t)" for form in MODELINES)
        parts = self.draw(lisp, 10, 30)
        self.assertEqual(len(parts), len(MODELINES) + 1, parts[-1])
        screen = Screen(10, 30)
        for (form, text), part in zip(MODELINES.items(), parts):
            with self.subTest(form):
                screen.write(part)
                self.assertEqual(screen.line(8), text)
                self.assertEqual({attributes for _, attributes in screen.cells[8]}, {frozenset({7})})

    def test_the_modeline_shows_where_redisplay_moves_point(self):
        part = self.draw(r"""(setq-default modeline-format "%l") (setq modeline-format "%l")
            (insert "1\n2\n3\n4\n5\n6\n7\n8\n9\n") (goto-char 1) (split-window) (sit-for 0)
            (set-window-start (next-window) 13) (sit-for 0) (ding t)""", 10, 30)[0]
        screen = Screen(10, 30)
        screen.write(part)
        self.assertEqual([screen.line(row) for row in (3, 4, 8)], ["1", "7", "9"])

    def test_a_window_with_point_outside_the_accessible_text_stays_scrolled(self):
        part = self.draw(r"""(insert "1\n2\n3\n4\n5\n6\n7\n8\n9\n") (goto-char 1) (split-window) (goto-char 3)
            (narrow-to-region 3 (point-max)) (sit-for 0) (set-window-start (next-window) 13) (sit-for 0)
            (insert "x") (sit-for 0) (ding t)""", 10, 30)[0]
        screen = Screen(10, 30)
        screen.write(part)
        self.assertEqual([screen.line(row) for row in (0, 4)], ["x2", "7"])

    def test_a_window_scrolls_by_its_own_height_before_that_is_drawn(self):
        part = self.draw(r"""(erase-buffer)
(let ((i 1)) (while (< i 99) (insert (format "%d\n" i)) (setq i (1+ i))))
(goto-char 1)
(let* ((above (selected-window)) (middle (split-window above 4)) (below (split-window middle 12)))
  (sit-for 0)
  (delete-window above)
  (select-window below)
  (enlarge-window 2)
  (scroll-up nil)
  (sit-for 0)
  (ding t))""", 24, 60)[0]
        screen = Screen(24, 60)
        screen.write(part)
        self.assertEqual(screen.line(14), "7")  # two of the window's eight lines stay in view

    def test_current_column_is_the_column_of_the_cursor(self):
        parts = self.draw(r"""(erase-buffer) (insert "a\303\251\346\227\245u\314\210\t\320\266\360\237\230\200 a\314\210|") (setq columns nil)
(let ((place 1))
  (while (<= place (point-max))
    (goto-char place)
    (sit-for 0)
    (ding t)
    (setq columns (cons (current-column) columns) place (1+ place))
    ;; Moving to the column leads back to the beginning of the letter.
    (move-to-column (prog1 (car columns) (beginning-of-line)))
    (if (/= (current-column) (car columns)) (setq columns (cons (point) columns)))))
(erase-buffer) (insert (prin1-to-string (nreverse columns))) (sit-for 0) (ding t)""", 10, 60)
        screen, cursors = Screen(10, 60), []
        for part in parts[:-1]:
            screen.write(part)
            cursors.append(screen.column)
        self.assertEqual(screen.line(0), "({})".format(" ".join(map(str, cursors[:-1]))))

    def test_updates(self):
        for seed in SEEDS:
            parts = self.draw(f"(setq seed {seed})" + CHANGES, 16, 60)
            self.assertEqual(len(parts), 1001)
            screen = Screen(16, 60)
            for step in range(0, 1000, 5):
                screen.write(b"".join(parts[step:step + 4]))
                updated = copy.deepcopy(screen.cells), screen.row, screen.column
                screen.write(parts[step + 4])
                self.assertEqual(updated, (screen.cells, screen.row, screen.column), f"seed {seed}, after step {step}")


# Random changes. Each is drawn, and after every four of them the whole screen is drawn again for comparison.
#
# If this finds a fault, add a row for it to TEXTS: once CHANGES is edited, the same seed may no longer find it.
# After work on redisplay, try more seeds: SEEDS="100 400" tries those from 100 to 399.
SEEDS = range(*map(int, os.environ.get("SEEDS", "1 6").split()))
CHANGES = r"""
(setq extent nil)
(defun chance (n) (setq seed (% (+ (* seed 4621) 13) 24989)) (% (/ seed 3) n))
(defun place () (+ (point-min) (chance (1+ (- (point-max) (point-min))))))
(setq changes
      '((insert (make-string 1 (+ ?a (chance 26)))) (insert (make-string 1 (+ ?a (chance 26))))
        (insert "\n") (insert "\t") (insert "\001\233")
        (insert "\303\251") (insert "\346\227\245\346\234\254") (insert "\314\210") (insert "\303")
        (insert "some words put in at once, which fill a good part of a line ")
        (goto-char (place)) (if (eobp) nil (forward-char 1)) (if (bobp) nil (forward-char -1))
        (if (bobp) nil (delete-region (1- (point)) (point)))
        (let ((from (place))) (delete-region from (min (point-max) (+ from (chance 40)))))
        (save-excursion (goto-char (place)) (insert "Q"))
        (vertical-motion 1) (vertical-motion -1)
        (setq extent (make-extent (place) (place)))
        (if extent (set-extent-property extent 'face (nth (chance 3) '(modeline bold nil))))
        (if extent (set-extent-property extent 'invisible (= (chance 2) 0)))
        (condition-case nil (if (= (chance 2) 0) (scroll-up nil) (scroll-down nil)) (error nil))
        (if (= (chance 5) 0) (setq truncate-lines (null truncate-lines)))
        (if (= (chance 8) 0) (condition-case nil (split-window nil nil (= (chance 2) 0)) (error nil)))
        (if (= (chance 8) 0) (other-window 1))
        (if (= (chance 12) 0) (delete-other-windows))
        (if (= (chance 5) 0) (set-window-hscroll (selected-window) (* 5 (chance 3))))
        (if (= (chance 4) 0) (narrow-to-region (place) (place)) (widen))
        (setq overlay-arrow-string (nth (chance 3) '("=>" "===>" nil))
              overlay-arrow-position (copy-marker (save-excursion (goto-char (place)) (beginning-of-line) (point))))
        (if extent (set-extent-begin-glyph extent (make-glyph (make-string (1+ (chance 60)) ?G))))
        (if extent (set-extent-end-glyph extent (make-glyph (make-string (chance 9) ?E))))
        (if extent (set-extent-property extent 'end-glyph-layout (nth (chance 2) '(text whitespace))))
        (if overlay-arrow-position (set-marker overlay-arrow-position (point-at-bol)))
        (set-specifier minimum-line-descent (/ (chance 5) 4) (current-buffer))
        (setq selective-display (nth (chance 4) '(nil nil t 3)))
        (set-specifier left-margin-width (* 3 (chance 2)) (current-buffer))
        (set-face-reverse-p (nth (chance 2) '(bold modeline)) (= (chance 2) 0)
                            (nth (chance 3) (list nil (current-buffer) (selected-window))))
        (switch-to-buffer (nth (chance 4) '("*scratch*" "\346\227\245\346\234\254" "\346\227\245u\314\210" "\303\274u")))
        (message (make-string (chance 70) ?m))
        (setq cursor-in-echo-area (= (chance 3) 0))
        (set-frame-size nil (- 60 (* 10 (chance 2))) (- 16 (chance 3)))))
(defun keep-text-in-windows (w)
  (if (>= (window-start w) (point-max)) (set-window-start w (point-min)))
  (if (eq w (selected-window)) nil (keep-text-in-windows (next-window w))))
(set-face-reverse-p 'left-margin t)
(erase-buffer)
(let ((i 0))
  (while (< i 800)
    (eval (nth (chance (length changes)) changes))
    (while (= (chance 3) 0) (eval (nth (chance (length changes)) changes)))
    (keep-text-in-windows (next-window))
    (sit-for 0)
    (ding t)
    (setq i (1+ i))
    (if (= (% i 4) 0) (progn (redraw-frame nil t) (ding t)))))"""

if __name__ == "__main__":
    unittest.main()
