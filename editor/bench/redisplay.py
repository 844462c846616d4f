#!/usr/bin/env python3
"""Measures the display of changes in a window that fills a terminal of 60 lines and 200 columns.

Run by hand: editor/bench/redisplay.py [BIN-FOLDER]. The editor draws on a pseudo-terminal whose output is
discarded. Each line shows the time for one change and its display, and the number of bytes written.
"""

import fcntl
import os
import pty
import struct
import subprocess
import sys
import tempfile
import termios

BIN = sys.argv[1] if len(sys.argv) > 1 else "build/bin"

LISP = r"""
(defun measure (name count action)
  (sit-for 0)
  (ding t)
  (let ((start (car (current-process-time))) (i 0))
    (while (< i count)
      (funcall action i)
      (sit-for 0)
      (setq i (1+ i)))
    (setq results (cons (list name count (- (car (current-process-time)) start)) results)))
  (ding t))
(setq results nil)
(let ((i 0))
  (while (< i 20000)
    (insert "    line " (number-to-string i) " of a text that is somewhat like a program, (with some words)"
            (if (= (% i 5) 0) (make-string 70 ?x) "") "\n")
    (setq i (1+ i))))
(goto-char 500000)
(end-of-line)
(measure "typing a character" 4000
         '(lambda (i) (if (= (% i 90) 89) (delete-region (- (point) 89) (point)) (insert "a"))))
(measure "moving by a character" 4000 '(lambda (i) (forward-char (if (< (% i 100) 50) 1 -1))))
(measure "opening and joining lines" 1000
         '(lambda (i) (if (= (% i 2) 0) (insert "\n") (delete-region (1- (point)) (point)))))
(measure "scrolling by a line" 1000 '(lambda (i) (scroll-up 1)))
(measure "scrolling by a page" 200 '(lambda (i) (scroll-up nil)))
(measure "jumping" 200 '(lambda (i) (goto-char (1+ (% (* i 7919 31) 1500000)))))
(measure "drawing everything" 200 '(lambda (i) (redraw-frame nil t)))
(set-buffer (get-buffer-create "results"))
(print (nreverse results) (current-buffer))
(write-region 1 (point-max) (getenv "RESULTS"))
(kill-quill 0)
"""


def run(folder):
    """Run the work; return its times, and the bytes written for each part of it."""
    script, results = os.path.join(folder, "work.el"), os.path.join(folder, "results")
    with open(script, "w") as file:
        file.write(LISP)
    master, terminal = pty.openpty()
    fcntl.ioctl(terminal, termios.TIOCSWINSZ, struct.pack("HHHH", 60, 200, 0, 0))
    process = subprocess.Popen([os.path.join(BIN, "tessel-tty"), "-q", "-l", script], stdin=terminal,
                               stdout=terminal, start_new_session=True,
                               env=dict(os.environ, TERM="xterm", RESULTS=results))
    os.close(terminal)
    output = b""
    while True:
        try:
            output += os.read(master, 1 << 20)
        except OSError:
            break
    if process.wait() or not os.path.exists(results):
        sys.exit("the editor failed:\n" + output[-2000:].decode("latin-1"))
    with open(results) as file:
        return file.read(), [len(part) for part in output.split(b"\a")[1::2]]


with tempfile.TemporaryDirectory() as folder:
    results, sizes = run(folder)
entries = results.replace("(", " ").replace(")", "\n").strip().split("\n")
for entry, size in zip((entry for entry in entries if entry.strip()), sizes):
    name, rest = entry.strip().rsplit('"', 1)
    count, seconds = rest.split()
    print(f"{name[1:]:28}{float(seconds) / int(count) * 1e6:9.1f} us {size / int(count):9.1f} bytes")
