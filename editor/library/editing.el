;;; editing.el --- everyday commands on text

;; ---- Lines and blanks

(defun newline (&optional count)
  "Start COUNT new lines. Before that, expand an abbreviation, and break the old line if it is too long."
  (interactive "*p")
  (expand-typed-abbrev)
  (break-line (or count 1)))

(defun break-line (count)
  "Start COUNT new lines. If `auto-fill-function' is set, break the old line first if it is too long."
  (if (and auto-fill-function (> (current-column) fill-column))
      (funcall auto-fill-function))
  (insert-char ?\n count))

(defun open-line (count)
  "Start COUNT new lines and leave point before them."
  (interactive "*p")
  (save-excursion (break-line count)))

(defun newline-and-indent ()
  "Start a new line and indent it according to the major mode."
  (interactive "*")
  (expand-typed-abbrev)
  (delete-horizontal-space)
  (break-line 1)
  (indent-according-to-mode))

(defun delete-horizontal-space ()
  "Delete the blanks around point."
  (interactive "*")
  (skip-chars-backward " \t")
  (delete-region (point) (progn (skip-chars-forward " \t") (point))))

(defun just-one-space ()
  "Replace the blanks around point by one."
  (interactive "*")
  (delete-horizontal-space)
  (insert " "))

(defun delete-blank-lines ()
  "Delete the empty lines around point except one. If there is only one, delete it.
In a line with text, delete the empty lines after it."
  (interactive "*")
  (let* ((here-blank (save-excursion (beginning-of-line) (looking-at "[ \t]*$")))
         (start (save-excursion
                  (if here-blank
                      (if (re-search-backward "[^ \t\n]" nil t) (progn (forward-line 1) (point)) (point-min))
                    (forward-line 1)
                    (point))))
         (end (save-excursion
                (goto-char start)
                (skip-chars-forward " \t\n")
                (if (eobp) (point) (beginning-of-line) (point)))))
    (when (< start end)
      (let ((single (save-excursion (goto-char start) (forward-line 1) (>= (point) end))))
        (delete-region start end)
        (if (and here-blank (not single))
            (save-excursion (goto-char start) (insert "\n")))))))

(defun delete-indentation (&optional next)
  "Join this line to the one before, with one blank between them. With a prefix argument, join the next to this one."
  (interactive "*P")
  (beginning-of-line)
  (if next (forward-line 1))
  (when (eq (preceding-char) ?\n)
    (delete-region (point) (1- (point)))
    (delete-horizontal-space)
    (unless (or (bolp) (eolp) (looking-at "\\s)") (memq (preceding-char) '(?\( ?\[)))
      (insert " "))))

(defun split-line ()
  "Move the rest of the line to a new line, in the same column."
  (interactive "*")
  (skip-chars-forward " \t")
  (let ((column (current-column)))
    (save-excursion
      (break-line 1)
      (indent-as-here-to column))))

;; ---- Exchanging

(defun transpose-subr (mover count)
  "Exchange the unit before point with the next COUNT ones. The function MOVER goes over a given number of units.
If point is in the last unit or after it, exchange the last two units."
  (let* ((start-2 (save-excursion
                    (condition-case nil (funcall mover 1) (error nil))
                    (funcall mover -1)
                    (point)))
         (start-1 (save-excursion (goto-char start-2) (funcall mover -1) (point)))
         (end-1 (save-excursion (goto-char start-1) (funcall mover 1) (point))))
    (if (< start-2 end-1)               ; point is in the first unit or before it
        (setq start-1 start-2
              start-2 (save-excursion (goto-char end-1) (funcall mover 1) (funcall mover -1) (point))))
    (let ((end-2 (save-excursion (goto-char start-2) (funcall mover count) (point))))
      (if (or (< start-2 end-1) (<= end-2 start-2)) (error "Don't have two things to transpose"))
      (transpose-regions start-1 end-1 start-2 end-2)
      (goto-char end-2))))

(defun transpose-chars (&optional count)
  "Exchange the letters before and after point, and go forward. At the end of a line, exchange the two before point."
  (interactive "*P")
  (if (and (null count) (eolp) (not (bobp)))
      (backward-letter))
  (transpose-subr 'forward-letter (prefix-numeric-value count)))

(defun transpose-words (count)
  "Exchange the words around point and go to the end of both."
  (interactive "*p")
  (transpose-subr 'forward-word count))

(defun transpose-sexps (count)
  "Exchange the balanced expressions around point and go to the end of both."
  (interactive "*p")
  (transpose-subr 'forward-sexp count))

(defun transpose-lines (count)
  "Exchange this line with the one before and go to the end of both.
With a prefix argument, move the line before this one down by COUNT lines."
  (interactive "*p")
  (beginning-of-line)
  (if (bobp) (forward-line 1))
  (if (not (and (bolp) (> (point) (point-min)))) (error "Don't have two things to transpose"))
  (let* ((start (save-excursion (forward-line -1) (point)))
         (end (point))
         (target (progn (goto-char (if (> count 0) end start))
                        (if (and (> (forward-line count) 0) (> count 0)) (insert "\n"))
                        (or (bolp) (insert "\n"))
                        (point))))
    (cond ((> target end)
           (transpose-regions start end end target)
           (goto-char target))
          ((< target start)
           (transpose-regions target start start end)
           (goto-char (+ target (- end start)))))))

;; ---- Typing

(defun quoted-insert (count)
  "Insert the next typed letter, COUNT times. It may be a control character.
Up to three octal digits insert the character with that code."
  (interactive "*p")
  (let ((letter (read-quoted-letter)))
    (while (> count 0)
      (insert letter)
      (setq count (1- count)))))

(defun read-quoted-letter ()
  "Return the next letter that is typed, or the character of up to three octal digits, as a string.
C-g does not quit, but is returned, too."
  (let* ((inhibit-quit t) (character (read-char)) (code 0) (digits 0))
    (setq quit-flag nil)
    (if (or (< character ?0) (> character ?7))
        (typed-letter character)
      (while (and (< digits 3) (>= character ?0) (<= character ?7))
        (setq code (+ (* 8 code) (- character ?0))
              digits (1+ digits))
        (if (< digits 3) (setq character (read-char))))
      (if (< digits 3)
          (setq unread-command-events (cons (character-to-event character) unread-command-events)))
      (char-to-string (logand code 255)))))

(defconst blink-matching-distance 25000
  "How many characters before a typed closing parenthesis the opening one is searched.")

(defun blink-matching-open ()
  "Show the opening parenthesis that matches the closing one just typed, for a second or until the next key."
  (let* ((close (preceding-char))
         (open (save-restriction
                 (narrow-to-region (max (point-min) (- (point) blink-matching-distance)) (point))
                 (scan-sexps (point) -1 nil t))))
    (cond ((or (null open) (buffer-syntactic-context)) nil)
          ((not (eq close (matching-paren (char-after open)))) (message "Mismatched parentheses"))
          ((pos-visible-in-window-p open) (save-excursion (goto-char open) (sit-for 1)))
          (t (message "Matches %s" (save-excursion
                                     (goto-char open)
                                     (buffer-substring (progn (back-to-indentation) (point)) (point-at-eol))))))))
(setq blink-paren-function 'blink-matching-open)

(defun overwrite-mode (&optional argument)
  "Toggle whether typed characters replace those after point. A positive prefix argument turns this on."
  (interactive "P")
  (setq overwrite-mode (if (mode-after-toggle overwrite-mode argument) 'overwrite-mode-textual))
  (redraw-modeline))

(defun keyboard-quit ()
  "Quit the command that is running."
  (interactive)
  (zquill-deactivate-region)
  (signal 'quit nil))

;; ---- Prefix arguments

(defun universal-argument ()
  "Begin a prefix argument. Digits give its value. Without digits, each \\[universal-argument] multiplies it by 4.
After digits, \\[universal-argument] ends the argument, so that the next key may be a digit, too."
  (interactive "_")
  (read-prefix-argument 4 nil nil))

(defun digit-argument ()
  "Begin a prefix argument with the digit of this key."
  (interactive "_")
  (read-prefix-argument 1 (- (logand (event-to-character last-command-event nil t) 127) ?0) nil))

(defun negative-argument ()
  "Begin a negative prefix argument."
  (interactive "_")
  (read-prefix-argument 1 nil t))

(defun read-prefix-argument (factor digits negative)
  "Read the rest of a prefix argument and set `prefix-arg' to it.
FACTOR, DIGITS and NEGATIVE are what was typed so far. The next command reads the first key that is no part of it."
  (let (keys more)
    (while (progn
             (setq keys (events-typed-here (lambda () (read-key-sequence nil t)))
                   more (and (eq (event-type (aref keys 0)) 'key-press)
                             (key-part-of-argument (aref keys 0) digits negative)))
             (cond ((memq more '(nil end)) nil)
                   ((eq more '-) (setq negative t))
                   ((eq more 'again) (setq factor (* 4 factor)))
                   (t (let ((longer (+ (* 10 (or digits 0)) more)))
                        (if (/= (/ longer 10) (or digits 0)) (error "The prefix argument is too large"))
                        (setq digits longer))))
             (and more (not (eq more 'end)))))
    (or more (unread-keys keys))
    (setq prefix-arg (cond (digits (if negative (- digits) digits))
                           (negative '-)
                           (t (list factor))))))

(defun key-part-of-argument (event digits negative)
  "Return what the key EVENT adds to a prefix argument: a digit's value, `-', `again', `end' or nil."
  (let ((key (event-key event)))        ; Meta does not matter: it may be held down for all digits
    (cond ((and (integerp key) (>= key ?0) (<= key ?9)) (- key ?0))
          ((and (eq key ?-) (null digits) (not negative)) '-)
          ((eq (key-binding (vector event)) 'universal-argument)
           (if (or digits negative) 'end 'again)))))
