;;; terminals.el --- keys, colours and letters of character terminals

;; Terminals agree on two forms for keys that are no characters: ESC [ or ESC O with a letter, and ESC [ NUMBER ~.
;; With Shift, Meta and Control they are ESC [ 1 ; N LETTER and ESC [ NUMBER ; N ~, where N is 1 more than a sum of
;; 1, 2 and 4.

(defconst terminal-key-letters
  '((?A . up) (?B . down) (?C . right) (?D . left) (?H . home) (?F . end) (?P . f1) (?Q . f2) (?R . f3) (?S . f4))
  "Keys by the letter that ends what terminals send for them.")

(defconst terminal-key-numbers
  '((1 . home) (2 . insert) (3 . deletechar) (4 . end) (5 . prior) (6 . next) (7 . home) (8 . end)
    (11 . f1) (12 . f2) (13 . f3) (14 . f4) (15 . f5) (17 . f6) (18 . f7) (19 . f8) (20 . f9) (21 . f10)
    (23 . f11) (24 . f12))
  "Keys by the number that terminals send for them.")

(defun terminal-modified-keys ()
  "Return what terminals send for keys of both forms with modifiers: ((CHARACTERS . KEY) ...)."
  (let (keys)
    (dolist (modifiers '((2 shift) (3 meta) (4 meta shift) (5 control) (6 control shift) (7 control meta)
                         (8 control meta shift)))
      (dolist (entry terminal-key-letters)
        (push (cons (format "\e[1;%d%c" (car modifiers) (car entry)) (append (cdr modifiers) (list (cdr entry))))
              keys))
      (dolist (entry terminal-key-numbers)
        (push (cons (format "\e[%d;%d~" (car entry) (car modifiers)) (append (cdr modifiers) (list (cdr entry))))
              keys)))
    keys))

(defconst terminal-keys
  (append
   (mapcar (lambda (entry) (cons (format "\e[%c" (car entry)) (cdr entry))) terminal-key-letters)
   (mapcar (lambda (entry) (cons (format "\eO%c" (car entry)) (cdr entry))) terminal-key-letters)
   (mapcar (lambda (entry) (cons (format "\e[%d~" (car entry)) (cdr entry))) terminal-key-numbers)
   (terminal-modified-keys)
   ;; The keypad, once the editor has asked for its keys by name.
   '(("\eOM" . kp-enter) ("\eOj" . kp-multiply) ("\eOk" . kp-add) ("\eOl" . kp-separator) ("\eOm" . kp-subtract)
     ("\eOn" . kp-decimal) ("\eOo" . kp-divide) ("\eOX" . kp-equal)
     ("\eOp" . kp-0) ("\eOq" . kp-1) ("\eOr" . kp-2) ("\eOs" . kp-3) ("\eOt" . kp-4)
     ("\eOu" . kp-5) ("\eOv" . kp-6) ("\eOw" . kp-7) ("\eOx" . kp-8) ("\eOy" . kp-9))
   ;; Sent by some terminals only.
   '(("\e[[A" . f1) ("\e[[B" . f2) ("\e[[C" . f3) ("\e[[D" . f4) ("\e[[E" . f5)
     ("\eOa" . (control up)) ("\eOb" . (control down)) ("\eOc" . (control right)) ("\eOd" . (control left))))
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

(defun insert-pasted-text (text)
  "Insert TEXT as it is. The event of a text that is pasted in a terminal calls this."
  (barf-if-buffer-read-only)
  (setq prefix-arg nil)                 ; the paste has used it
  (push-mark (point) t)
  (insert-copied-text text))

(defun pasted-text (event)
  "Return the text that EVENT has pasted in a terminal, or nil for other events."
  (if (and (eq (event-type event) 'misc-user) (eq (event-function event) 'insert-pasted-text))
      (event-object event)))

(defun define-terminal-key (keymap characters key)
  "Let CHARACTERS, which terminals send, stand for KEY in KEYMAP.
Nothing happens if the terminal's database has their beginning for another key."
  (condition-case nil
      (define-key keymap characters (vector key))
    (error nil)))

(defun init-post-tty-win (console)
  "Make the keys of CONSOLE known. The editor calls this when a terminal has its first frame."
  (let ((keymap (symbol-value-in-console 'function-key-map console)))
    (dolist (entry terminal-keys)
      (define-terminal-key keymap (car entry) (cdr entry))
      ;; For Meta, some terminals send another ESC first.
      (if (symbolp (cdr entry))
          (define-terminal-key keymap (concat "\e" (car entry)) (list 'meta (cdr entry)))))
    (define-key-substitutes keymap))
  ;; Terminals send the Meta key as ESC. A byte above 127 is part of a letter, whatever their database says.
  (let ((modes (current-input-mode console)))
    (set-input-mode nil (nth 1 modes) 0 (nth 3 modes) console)))
