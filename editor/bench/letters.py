#!/usr/bin/env python3
"""Measures how fast an X display shows texts in four languages.

Run by hand: editor/bench/letters.py [BIN-FOLDER]. Each line shows how long the server takes to draw a page,
and to scroll by a page. After each time comes its ratio to the time for the first text.
"""

import os
import subprocess
import sys
import tempfile

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "../../testing"))
from virtual_display import VirtualDisplay  # noqa: E402

BIN = sys.argv[1] if len(sys.argv) > 1 else "build/bin"

TEXTS = {
    "English": "It was a bright cold day in April, and the clocks were striking thirteen. ",
    "Polish": "Zażółć gęślą jaźń, a potem idź do domu i śpij spokojnie; jutro będzie dzień. ",
    "Russian": "Был холодный ясный апрельский день, и часы пробили тринадцать раз подряд. ",
    "Japanese": "四月の晴れた寒い日だった。時計が十三時を打っている。",
}

LISP = r"""
(defun microseconds ()
  (let ((time (current-time)))
    (+ (* 1000000 (% (nth 1 time) 100)) (nth 2 time))))
(defun measure (action)
  "Write how long ACTION takes in the best of ten rounds; the others had to share the processor."
  (let ((best 10000000) (round 0) i start)
    (while (< round 10)
      (list-fonts "-") ; the server answers once it has drawn
      (setq start (microseconds) i 0)
      (while (< i 10)
        (funcall action)
        (list-fonts "-")
        (setq i (1+ i)))
      (setq start (- (microseconds) start) round (1+ round))
      (if (> start 0) (setq best (min best start))))
    (princ (format "%d " best) 'external-debugging-output)))
(while command-line-args-left
  (erase-buffer)
  (insert-file-contents (car command-line-args-left))
  (setq command-line-args-left (cdr command-line-args-left))
  (goto-char 1)
  (measure '(lambda () (redraw-frame nil t)))
  (measure '(lambda () (scroll-up nil) (redisplay-frame nil t))))
(kill-quill 0)
"""


def run(folder, display):
    files = []
    for name, text in TEXTS.items():
        files.append(os.path.join(folder, name))
        with open(files[-1], "w", encoding="utf-8") as file:
            for i in range(6000):
                file.write((text[i % 20:] + text + text)[:99] + "\n")
    script = os.path.join(folder, "work.el")
    with open(script, "w", encoding="utf-8") as file:
        file.write(LISP)
    return subprocess.run([os.path.join(BIN, "tessel"), "-q", "-geometry", "100x50", "-l", script, *files],
                          env={**os.environ, "DISPLAY": display.name, "LC_ALL": "C.UTF-8", "HOME": folder},
                          stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, check=True).stderr.split()


display = VirtualDisplay("1400x1100x24")
with tempfile.TemporaryDirectory() as folder:
    times = [int(word) / 10 for word in run(folder, display)]
display.close()
for i, name in enumerate(TEXTS):
    drawing, scrolling = times[2 * i:2 * i + 2]
    print(f"{name:10} drawing everything {drawing:6.0f} us {drawing / times[0]:5.2f}"
          f"   scrolling by a page {scrolling:6.0f} us {scrolling / times[1]:5.2f}")
