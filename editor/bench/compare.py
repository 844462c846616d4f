#!/usr/bin/env python3
"""The same work in the editor's Lisp, in lua5.4 and in python3, and the ratios of their times.

Run by hand: editor/bench/compare.py [BIN-FOLDER]. Each program times its own work, without start-up.
"""

import os
import shutil
import subprocess
import sys
import tempfile

BIN = sys.argv[1] if len(sys.argv) > 1 else "build/bin"

LISP = """(setq purify-flag nil max-lisp-eval-depth 10000)
(defun now () (let ((time (current-process-time))) (nth 2 time)))
%s
(let ((start (now))) %s (princ (- (now) start)))"""
LUA = "%s\nlocal start = os.clock()\n%s\nprint(os.clock() - start)"
PYTHON = "import time, gc\n%s\nstart = time.perf_counter()\n%s\nprint(time.perf_counter() - start)"

# name: (Lisp definitions, Lisp work, the same for lua and python)
WORK = {
    "calls": (
        "(defun fib (n) (if (< n 2) n (+ (fib (- n 1)) (fib (- n 2)))))", "(fib 27)",
        "function fib(n) if n < 2 then return n end return fib(n-1) + fib(n-2) end", "fib(27)",
        "def fib(n): return n if n < 2 else fib(n-1) + fib(n-2)", "fib(27)"),
    "loops": (
        "", "(let ((i 0) (s 0)) (while (< i 3000000) (setq s (+ s i) i (1+ i))))",
        "", "local i, s = 0, 0; while i < 3000000 do s = (s + i) & 0xfffffff; i = i + 1 end",
        "def work():\n i = s = 0\n while i < 3000000:\n  s = (s + i) & 0xfffffff; i = i + 1", "work()"),
    "lists": (
        "", "(let ((k 0)) (while (< k 100) (let ((i 0) l) (while (< i 10000)"
            " (setq l (cons i l) i (1+ i)))) (setq k (1+ k))))",
        "", "for k = 1, 100 do local l; for i = 1, 10000 do l = {i, l} end end",
        "def work():\n for k in range(100):\n  l = None\n  for i in range(10000): l = (i, l)",
        "work()"),
    "collection": (
        "(let ((i 0)) (while (< i 200000) (setq kept (cons (number-to-string i) kept) i (1+ i)))"
        " (while (< i 2000000) (setq kept (cons i kept) i (1+ i))))", "(garbage-collect)",
        "local l; for i = 1, 2000000 do l = {i < 200000 and tostring(i)..'x' or i, l} end; kept = l",
        "collectgarbage()",
        "kept = []\nfor i in range(2000000): kept.append([str(i) if i < 200000 else i])", "gc.collect()"),
}


def seconds(command, text):
    with tempfile.NamedTemporaryFile("w", suffix=".txt") as file:
        file.write(text)
        file.flush()
        output = subprocess.run([*command, file.name], capture_output=True, text=True)
    return float(output.stdout.split()[-1])


def main():
    lisp = [os.path.join(BIN, "tquill"), "-batch", "-l"]
    others = {name: shutil.which(name) for name in ("lua5.4", "python3")}
    print(f"{'':12}{'Lisp':>10}" + "".join(f"{name:>10}" for name in others))
    for name, (ldef, lwork, udef, uwork, pdef, pwork) in WORK.items():
        times = [seconds(lisp, LISP % (ldef, lwork)),
                 others["lua5.4"] and seconds(["lua5.4"], LUA % (udef, uwork)),
                 seconds(["python3"], PYTHON % (pdef, pwork))]
        ratios = "".join(f"{'x%.2f' % (times[0] / t) if t else 'none':>10}" for t in times[1:])
        print(f"{name:12}{times[0]:9.3f}s{ratios}")


main()
