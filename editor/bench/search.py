#!/usr/bin/env python3
"""Measures searches without a match in 100 MB of English and 16 MB of Russian, in a buffer and with grep.

Run by hand: editor/bench/search.py [BIN-FOLDER]. Each result is the shortest time of five, without the editor's
start-up or grep's time for an empty file. The Russian text is searched by letters, ignoring case.
"""

import os
import subprocess
import sys
import tempfile
import time

BIN = sys.argv[1] if len(sys.argv) > 1 else "build/bin"

# the Lisp function, its pattern, and grep's option and pattern
ENGLISH = [
    ("search-forward", "quick brown wolf", "-F", "quick brown wolf"),
    ("search-forward", "fx", "-F", "fx"),
    ("search-backward", "quick brown wolf", "-F", "quick brown wolf"),
    ("re-search-forward", "foo[0-9]+bar", "-E", "foo[0-9]+bar"),
    ("re-search-forward", r"wolf\|bear", "-E", "wolf|bear"),
    ("re-search-forward", "[a-z]+->q", "-E", "[a-z]+->q"),
    ("re-search-forward", r"^\(.*\)wolf", "-E", "^(.*)wolf"),
    ("re-search-forward", r"\bbar\w+", "-E", r"\bbar\w+"),
]
RUSSIAN = [
    ("search-forward", "часы стоят", "-iF", "часы стоят"),
    ("search-backward", "часы стоят", "-iF", "часы стоят"),
    ("re-search-forward", r"\bдень\b.ночь", "-iE", r"\bдень\b.ночь"),
    ("re-search-forward", r"\w+ё", "-iE", r"\w+ё"),
]

# the searches, a line of the text, the number of lines in thousands, the value of whole-letters, grep's locale
TEXTS = [
    (ENGLISH, "The quick brown fox jumps over the lazy dog, 0123456789 (foo) bar->baz;\n", 1400, "nil", "C"),
    (RUSSIAN, "Был холодный ясный апрельский день, и часы пробили тринадцать.\n", 145, "t", "C.UTF-8"),
]

LISP = """(set-buffer (get-buffer-create "text"))
(setq purify-flag nil whole-letters %s case-fold-search whole-letters)
(let ((i 0) (line "%s") (block ""))
  (while (< i 1000) (setq block (concat block line) i (1+ i)))
  (setq i 0 buffer-undo-list t)
  (while (< i %d) (insert block) (setq i (1+ i))))
(defun seconds () (let ((now (current-time))) (+ (nth 1 now) (/ (nth 2 now) 1000000.0))))
(defun shortest (function pattern)
  (let ((i 0) (best 1000) start)
    (while (< i 5)
      (goto-char (if (eq function 'search-backward) (point-max) (point-min)))
      (setq start (seconds))
      (funcall function pattern nil t)
      (setq best (min best (- (seconds) start)) i (1+ i)))
    (princ (format "%%f\\n" best))))
"""


def lisp_string(text):
    return text.replace("\\", "\\\\").replace("\n", "\\n")


def editor_seconds(searches, line, thousands, letters):
    calls = [f"(shortest '{function} \"{lisp_string(pattern)}\")" for function, pattern, *_ in searches]
    with tempfile.NamedTemporaryFile("w", suffix=".el") as file:
        file.write(LISP % (letters, lisp_string(line), thousands) + "\n".join(calls))
        file.flush()
        run = subprocess.run([os.path.join(BIN, "tessel-tty"), "-batch", "-l", file.name],
                             capture_output=True, text=True, check=True, env={**os.environ, "LC_ALL": "C.UTF-8"})
    return [float(line) for line in run.stdout.split()]


def grep_seconds(option, pattern, path, locale):
    times = []
    for _ in range(5):
        start = time.perf_counter()
        subprocess.run(["grep", "-c", option, "-e", pattern, path], stdout=subprocess.DEVNULL,
                       env={**os.environ, "LC_ALL": locale})
        times.append(time.perf_counter() - start)
    return min(times)


for searches, line, thousands, letters, locale in TEXTS:
    with tempfile.NamedTemporaryFile("w") as text:
        text.write(line * thousands * 1000)
        text.flush()
        times = editor_seconds(searches, line, thousands, letters)
        for (function, pattern, option, other), own in zip(searches, times):
            grep = grep_seconds(option, other, text.name, locale) - grep_seconds(option, other, os.devnull, locale)
            print(f"{function:18} {pattern:18} {own * 1000:6.0f} ms   grep {option:3} {grep * 1000:6.0f} ms"
                  f"   x{own / grep:.2f}")
