;;; terminals.el --- keys and colours of character terminals

(defconst terminal-keys
  '(("\e[A" . up)      ("\eOA" . up)      ("\e[B" . down)   ("\eOB" . down)
    ("\e[C" . right)   ("\eOC" . right)   ("\e[D" . left)   ("\eOD" . left)
    ("\e[H" . home)    ("\eOH" . home)    ("\e[1~" . home)  ("\e[7~" . home)
    ("\e[F" . end)     ("\eOF" . end)     ("\e[4~" . end)   ("\e[8~" . end)
    ("\e[2~" . insert) ("\e[3~" . deletechar) ("\e[5~" . prior) ("\e[6~" . next)
    ("\eOP" . f1)      ("\eOQ" . f2)      ("\eOR" . f3)     ("\eOS" . f4)
    ("\e[11~" . f1)    ("\e[12~" . f2)    ("\e[13~" . f3)   ("\e[14~" . f4)
    ("\e[[A" . f1)     ("\e[[B" . f2)     ("\e[[C" . f3)    ("\e[[D" . f4)
    ("\e[[E" . f5)     ("\e[15~" . f5)    ("\e[17~" . f6)   ("\e[18~" . f7)
    ("\e[19~" . f8)    ("\e[20~" . f9)    ("\e[21~" . f10)  ("\e[23~" . f11)
    ("\e[24~" . f12)
    ("\e[1;5C" . (control right)) ("\e[1;5D" . (control left)) ("\eOc" . (control right))
    ("\eOd" . (control left))     ("\e[1;5H" . (control home)) ("\e[1;5F" . (control end)))
  "What terminals send for keys that are no characters: ((CHARACTERS . KEY) ...).")

(defconst terminal-colors
  '("black" "red" "green" "yellow" "blue" "magenta" "cyan" "white")
  "The colours of terminals, in the order of their numbers.")

(defun init-pre-tty-win ()
  "Make the colours of terminals known. The editor calls this when it has opened one."
  (let ((number 0))
    (dolist (color terminal-colors)
      (register-tty-color color (format "\e[3%dm" number) (format "\e[4%dm" number))
      (setq number (1+ number)))))

;; Bytes that are not Meta characters insert themselves.
(let ((byte 128))
  (while (< byte 256)
    (define-key global-map (vector (list byte)) 'self-insert-command)
    (setq byte (1+ byte))))

(defun init-post-tty-win (console)
  "Make the keys of CONSOLE known. The editor calls this when a terminal has its first frame."
  (dolist (entry terminal-keys)
    (define-key function-key-map (car entry) (vector (cdr entry))))
  ;; Terminals send the Meta key as ESC. A byte above 127 is part of a letter, whatever their database says.
  (let ((modes (current-input-mode console)))
    (set-input-mode nil (nth 1 modes) 0 (nth 3 modes) console)))

(defun display-warning-buffer ()
  "Show the buffer with the warnings, if there is one."
  (if (get-buffer "*Warnings*") (display-buffer "*Warnings*")))
