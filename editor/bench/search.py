#!/usr/bin/env python3
"""Searches 100 MB that hold no match, in a buffer and with grep.

Run by hand: editor/bench/search.py [BIN-FOLDER]. Every time is the shortest of five, for the editor without
start-up and for grep without the time that it takes on an empty file.
"""

import os
import subprocess
import sys
import tempfile
import time

BIN = sys.argv[1] if len(sys.argv) > 1 else "build/bin"
LINE = "The quick brown fox jumps over the lazy dog, 0123456789 (foo) bar->baz;\n"
LINES = 1400 * 1000

# the Lisp function, its pattern, and grep's option and pattern
SEARCHES = [
    ("search-forward", "quick brown wolf", "-F", "quick brown wolf"),
    ("search-forward", "fx", "-F", "fx"),
    ("search-backward", "quick brown wolf", "-F", "quick brown wolf"),
    ("re-search-forward", "foo[0-9]+bar", "-E", "foo[0-9]+bar"),
    ("re-search-forward", r"wolf\|bear", "-E", "wolf|bear"),
    ("re-search-forward", "[a-z]+->q", "-E", "[a-z]+->q"),
    ("re-search-forward", r"^\(.*\)wolf", "-E", "^(.*)wolf"),
    ("re-search-forward", r"\bbar\w+", "-E", r"\bbar\w+"),
]

LISP = """(setq purify-flag nil case-fold-search nil)
(let ((i 0) (line "%s") (block ""))
  (while (< i 1400) (setq block (concat block line) i (1+ i)))
  (setq i 0 buffer-undo-list t)
  (while (< i 1000) (insert block) (setq i (1+ i))))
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


def editor_seconds():
    calls = [f"(shortest '{function} \"{lisp_string(pattern)}\")" for function, pattern, *_ in SEARCHES]
    with tempfile.NamedTemporaryFile("w", suffix=".el") as file:
        file.write(LISP % lisp_string(LINE) + "\n".join(calls))
        file.flush()
        run = subprocess.run([os.path.join(BIN, "tquill"), "-batch", "-l", file.name],
                             capture_output=True, text=True, check=True)
    return [float(line) for line in run.stdout.split()]


def grep_seconds(option, pattern, path):
    times = []
    for _ in range(5):
        start = time.perf_counter()
        subprocess.run(["grep", "-c", option, "-e", pattern, path], stdout=subprocess.DEVNULL,
                       env={**os.environ, "LC_ALL": "C"})
        times.append(time.perf_counter() - start)
    return min(times)


with tempfile.NamedTemporaryFile("w") as text:
    text.write(LINE * LINES)
    text.flush()
    for (function, pattern, option, other), own in zip(SEARCHES, editor_seconds()):
        grep = grep_seconds(option, other, text.name) - grep_seconds(option, other, os.devnull)
        print(f"{function:18} {pattern:18} {own * 1000:6.0f} ms   grep {option} {grep * 1000:6.0f} ms"
              f"   x{own / grep:.2f}")
