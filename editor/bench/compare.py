#!/usr/bin/env python3
"""Compares the editor's Lisp, interpreted and compiled, with lua5.4 (a Debian package) and python3.

Run by hand: editor/bench/compare.py [BIN-FOLDER [NAME...]]. Each program measures its own work, without
start-up. The ratios compare compiled Lisp with the others; below 1, Lisp is faster. The editor's clock has
steps of 10 ms, so each work should take several of them.
"""

import math
import os
import subprocess
import sys
import tempfile

BIN = sys.argv[1] if len(sys.argv) > 1 else "build/bin"
LIBRARY = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "library", "")

LISP = """(setq purify-flag nil max-lisp-eval-depth 10000 load-path '("%s"))
(mapcar '(lambda (file) (load file nil t)) '("messages" "control" "backquote" "lists" "byte-compile"))
%%s
(if %%s (mapcar 'byte-compile '(%%s)))
(garbage-collect)
(let ((start (car (current-process-time)))) (work) (princ (- (car (current-process-time)) start)))""" % LIBRARY
LUA = "%s\nlocal start = os.clock()\nwork()\nprint(os.clock() - start)"
PYTHON = "import time\n%s\nstart = time.process_time()\nwork()\nprint(time.process_time() - start)"

# name: code in Lisp, lua and python that defines the function `work'
WORK = {
    "calls": (
        """(defun fib (n) (if (< n 2) n (+ (fib (- n 1)) (fib (- n 2)))))
           (defun work () (fib 30))""",
        """function fib(n) if n < 2 then return n end return fib(n-1) + fib(n-2) end
           function work() fib(30) end""",
        """
def fib(n): return n if n < 2 else fib(n-1) + fib(n-2)
def work(): fib(30)"""),
    "loops": (
        """(defun work () (let ((i 0) (s 0)) (while (< i 3000000) (setq s (+ s i) i (1+ i))) s))""",
        """function work() local i, s = 0, 0; while i < 3000000 do s = (s + i) & 0xfffffff; i = i + 1 end end""",
        """
def work():
    i = s = 0
    while i < 3000000:
        s = (s + i) & 0xfffffff
        i = i + 1"""),
    "lists": (
        """(defun work () (let ((k 0) l) (while (< k 100)
             (let ((i 0)) (setq l nil) (while (< i 10000) (setq l (cons i l) i (1+ i))))
             (let ((s 0)) (while l (setq s (+ s (car l)) l (cdr l))))
             (setq k (1+ k)))))""",
        """function work() for k = 1, 100 do local l; local i = 0
             while i < 10000 do l = {i, l}; i = i + 1 end
             local s = 0; while l do s = s + l[1]; l = l[2] end end end""",
        """
def work():
    for k in range(100):
        l = None
        i = 0
        while i < 10000:
            l = (i, l)
            i = i + 1
        s = 0
        while l:
            s = s + l[0]
            l = l[1]"""),
    "strings": (
        """(defun work () (let ((i 0) (n 0)) (while (< i 1000000)
             (let ((s (concat "item " (number-to-string i))))
               (if (string= (substring s 5 6) "7") (setq n (+ n (length (upcase s))))))
             (setq i (1+ i))) n))""",
        """function work() local n = 0; for i = 0, 999999 do local s = "item " .. tostring(i)
             if s:sub(6, 6) == "7" then n = n + #s:upper() end end end""",
        """
def work():
    n = 0
    for i in range(1000000):
        s = "item " + str(i)
        if s[5:6] == "7":
            n = n + len(s.upper())"""),
    "sorting": (
        """(defun before (a b) (< a b))
           (defun work () (let ((k 0)) (while (< k 10) (let ((l nil) (x 1) (i 0))
             (while (< i 20000) (setq x (% (+ (* x 1103) 12345) 65536) l (cons x l) i (1+ i)))
             (sort l 'before) (setq k (1+ k))))))""",
        """function before(a, b) return a < b end
           function work() for k = 1, 10 do local l, x = {}, 1
             for i = 1, 20000 do x = (x * 1103 + 12345) % 65536; l[i] = x end
             table.sort(l, before) end end""",
        """
from functools import cmp_to_key
def before(a, b): return a - b
def work():
    for k in range(10):
        l, x = [], 1
        for i in range(20000):
            x = (x * 1103 + 12345) % 65536
            l.append(x)
        l.sort(key=cmp_to_key(before))"""),
    "hash tables": (
        """(defun work () (let ((h (make-hashtable 1000)) (i 0) (s 0))
             (while (< i 500000) (puthash (* 1000 (% i 50000)) i h) (setq i (1+ i)))
             (while (> i 0) (setq i (1- i) s (+ s (gethash (* 1000 (% i 50000)) h))))))""",
        """function work() local h, s = {}, 0
             for i = 0, 499999 do h[1000 * (i % 50000)] = i end
             for i = 499999, 0, -1 do s = s + h[1000 * (i % 50000)] end end""",
        """
def work():
    h, s = {}, 0
    for i in range(500000): h[1000 * (i % 50000)] = i
    for i in range(499999, -1, -1): s = s + h[1000 * (i % 50000)]"""),
    "collection": (
        """(setq kept nil)
           (let ((i 0)) (while (< i 200000) (setq kept (cons (number-to-string i) kept) i (1+ i)))
             (while (< i 2000000) (setq kept (cons i kept) i (1+ i))))
           (defun work () (let ((i 0)) (while (< i 20) (garbage-collect) (setq i (1+ i)))))""",
        """for i = 1, 2000000 do kept = {i < 200000 and tostring(i)..'x' or i, kept} end
           function work() for i = 1, 20 do collectgarbage() end end""",
        """
import gc
kept = []
for i in range(2000000): kept.append([str(i) if i < 200000 else i])
def work():
    for _ in range(20): gc.collect()"""),
}


def seconds(command, text):
    """The shortest of three runs."""
    with tempfile.NamedTemporaryFile("w", suffix=".txt") as file:
        file.write(text)
        file.flush()
        runs = [subprocess.run([*command, file.name], capture_output=True, text=True) for _ in range(3)]
    return min(float(run.stdout.split()[-1]) for run in runs)


def main():
    program = [os.path.join(BIN, "tquill"), "-batch", "-l"]
    print(f"{'':12}{'interpreted':>13}{'compiled':>11}{'lua5.4':>9}{'':9}{'python3':>9}")
    ratios = []
    for name, (lisp, lua, python) in WORK.items():
        if sys.argv[2:] and name not in sys.argv[2:]:
            continue
        functions = " ".join(words.split()[0] for words in lisp.split("(defun ")[1:])
        interpreted, compiled = (seconds(program, LISP % (lisp, flag, functions)) for flag in ("nil", "t"))
        others = seconds(["lua5.4"], LUA % lua), seconds(["python3"], PYTHON % python)
        ratios.append([compiled / other for other in others])
        print(f"{name:12}{interpreted:12.3f}s{compiled:10.3f}s"
              + "".join(f"{other:8.3f}s x{ratio:<6.2f}" for other, ratio in zip(others, ratios[-1])))
    means = [math.exp(sum(map(math.log, column)) / len(ratios)) for column in zip(*ratios)]
    print(f"{'mean':36}" + "".join(f"{'':9} x{mean:<6.2f}" for mean in means))


main()
