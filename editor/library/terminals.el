;;; terminals.el --- keys, colours and letters of character terminals

;; Most terminals send ESC [ LETTER, ESC O LETTER or ESC [ NUMBER ~ for keys that are not characters. With modifiers,
;; they send ESC [ 1 ; N LETTER or ESC [ NUMBER ; N ~, where N is 1, plus 1 for Shift, 2 for Meta and 4 for Control.
;; Some send ESC O N LETTER instead, and ESC [ 27 ; N ; CODE ~ for keys that are characters.

(defconst terminal-key-letters
  '((?A . up) (?B . down) (?C . right) (?D . left) (?H . home) (?F . end) (?P . f1) (?Q . f2) (?R . f3) (?S . f4))
  "The letters in what terminals send for keys: ((LETTER . KEY) ...).")

(defconst terminal-key-numbers
  '((1 . home) (2 . insert) (3 . deletechar) (4 . end) (5 . prior) (6 . next) (7 . home) (8 . end)
    (11 . f1) (12 . f2) (13 . f3) (14 . f4) (15 . f5) (17 . f6) (18 . f7) (19 . f8) (20 . f9) (21 . f10)
    (23 . f11) (24 . f12))
  "The numbers in what terminals send for keys: ((NUMBER . KEY) ...).")

(defconst terminal-key-codes '((9 . tab) (13 . return) (27 . escape))
  "Characters whose keys have names: ((CODE . KEY) ...).")

(defun terminal-modified-keys ()
  "Return what terminals send for keys with modifiers: ((CHARACTERS . KEY) ...)."
  (let (keys)
    (dolist (modifiers '((2 shift) (3 meta) (4 meta shift) (5 control) (6 control shift) (7 control meta)
                         (8 control meta shift)))
      (dolist (entry terminal-key-letters)
        (dolist (beginning '("\e[1;" "\eO"))
          (push (cons (format "%s%d%c" beginning (car modifiers) (car entry))
                      (append (cdr modifiers) (list (cdr entry))))
                keys)))
      (dolist (entry terminal-key-numbers)
        (push (cons (format "\e[%d;%d~" (car entry) (car modifiers)) (append (cdr modifiers) (list (cdr entry))))
              keys))
      (dolist (entry terminal-key-codes)
        (push (cons (format "\e[27;%d;%d~" (car modifiers) (car entry)) (append (cdr modifiers) (list (cdr entry))))
              keys)))
    keys))

(defconst terminal-keys
  (append
   (mapcar (lambda (entry) (cons (format "\e[%c" (car entry)) (cdr entry))) terminal-key-letters)
   (mapcar (lambda (entry) (cons (format "\eO%c" (car entry)) (cdr entry))) terminal-key-letters)
   (mapcar (lambda (entry) (cons (format "\e[%d~" (car entry)) (cdr entry))) terminal-key-numbers)
   (terminal-modified-keys)
   ;; The keypad in application mode.
   '(("\eOM" . kp-enter) ("\eOj" . kp-multiply) ("\eOk" . kp-add) ("\eOl" . kp-separator) ("\eOm" . kp-subtract)
     ("\eOn" . kp-decimal) ("\eOo" . kp-divide) ("\eOX" . kp-equal)
     ("\eOp" . kp-0) ("\eOq" . kp-1) ("\eOr" . kp-2) ("\eOs" . kp-3) ("\eOt" . kp-4)
     ("\eOu" . kp-5) ("\eOv" . kp-6) ("\eOw" . kp-7) ("\eOx" . kp-8) ("\eOy" . kp-9))
   ;; Sent by some terminals only.
   '(("\e[[A" . f1) ("\e[[B" . f2) ("\e[[C" . f3) ("\e[[D" . f4) ("\e[[E" . f5)
     ("\eOa" . (control up)) ("\eOb" . (control down)) ("\eOc" . (control right)) ("\eOd" . (control left))))
  "What terminals send for keys that are not characters: ((CHARACTERS . KEY) ...).")

(defconst terminal-colors
  '("black" "red" "green" "yellow" "blue" "magenta" "cyan" "white")
  "The colours of terminals, in the order of their numbers.")

(defun init-pre-tty-win ()
  "Register the colours of terminals. The editor calls this when it has opened a terminal."
  (let ((number 0))
    (dolist (color terminal-colors)
      (register-tty-color color (format "\e[3%dm" number) (format "\e[4%dm" number))
      (setq number (1+ number)))))

;; Bytes above 127, which are parts of letters, insert themselves.
(let ((byte 128))
  (while (< byte 256)
    (define-key global-map (vector (list byte)) 'self-insert-command)
    (setq byte (1+ byte))))

(defun insert-pasted-text (text)
  "Insert TEXT, which was pasted into a terminal. The paste's event calls this function."
  (barf-if-buffer-read-only)
  (setq prefix-arg nil)                 ; an argument typed before the paste is not for the next command
  (push-mark (point) t)
  (insert-copied-text text))

(defun pasted-text (event)
  "Return the text that EVENT has pasted into a terminal, or nil for other events."
  (if (and (eq (event-type event) 'misc-user) (eq (event-function event) 'insert-pasted-text))
      (event-object event)))

(defun define-terminal-key (keymap characters key)
  "Make CHARACTERS, which terminals send, mean KEY in KEYMAP.
Do nothing if the terminal's database has another key for the first of them."
  (condition-case nil
      (define-key keymap characters (vector key))
    (error nil)))

(defun init-post-tty-win (console)
  "Define the keys that CONSOLE sends. The editor calls this when a terminal has its first frame."
  (let ((keymap (symbol-value-in-console 'function-key-map console)))
    (dolist (entry terminal-keys)
      (define-terminal-key keymap (car entry) (cdr entry))
      ;; With Meta, some terminals send another ESC first.
      (if (symbolp (cdr entry))
          (define-terminal-key keymap (concat "\e" (car entry)) (list 'meta (cdr entry)))))
    (define-key-substitutes keymap))
  ;; Read bytes above 127 as parts of letters, even if the terminal's database says that they mean Meta.
  (let ((modes (current-input-mode console)))
    (set-input-mode nil (nth 1 modes) 0 (nth 3 modes) console)))
