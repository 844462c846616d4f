;;; letters.el --- letters outside of ASCII, each of which is several characters

;; Text is bytes. In UTF-8 locales, a letter outside of ASCII has two to four bytes, and each mark on it adds some.
;; Keyboards send the bytes one after the other. The commands here treat all of them as one letter.

(defun utf-8-locale-p ()
  "Say whether the environment asks for UTF-8."
  (let (locale)
    (dolist (name '("LANG" "LC_CTYPE" "LC_ALL"))
      (let ((value (getenv name)))
        (if (and value (not (string= value ""))) (setq locale value))))
    (and locale (string-match "utf-?8" (downcase locale)) t)))

;; ---- Around point

(defun size-of-letters (count &optional separate-marks)
  "Return how many characters the next COUNT letters have.
If COUNT is negative, take the letters before point, and return a negative number.
If the text has too few letters, each missing one counts as one character.
With SEPARATE-MARKS, a mark on a letter before point counts as a letter."
  (let ((place (point)))
    (while (and (> count 0) (< place (point-max)))
      (setq place (letter-end place)
            count (1- count)))
    (while (and (< count 0) (> place (point-min)))
      (setq place (letter-beginning (1- place) nil separate-marks)
            count (1+ count)))
    (+ (- place (point)) count)))

(defun forward-letter (&optional count)
  "Go over the next COUNT letters."
  (interactive "_p")
  (forward-char (size-of-letters (or count 1))))

(defun backward-letter (&optional count)
  "Go back over COUNT letters."
  (interactive "_p")
  (forward-letter (- (or count 1))))

(defun delete-letter (count &optional kill)
  "Delete the next COUNT letters. With a prefix argument, kill them.
If COUNT is negative, delete letters before point; a mark on a letter counts as a letter there."
  (interactive "*p\nP")
  (delete-char (size-of-letters count t) kill))

(defun delete-backward-letter (count &optional kill)
  "Delete the COUNT letters before point. With a prefix argument, kill them."
  (interactive "*p\nP")
  (delete-letter (- count) kill))

(defun delete-by-key (count &optional kill)
  "Delete the COUNT letters after point.
On terminals, delete those before point, because the backspace key runs this command there.
With a prefix argument, kill them."
  (interactive "*p\nP")
  (delete-letter (if (eq (console-type) 'x) count (- count)) kill))

;; ---- Typed letters

(defun typed-letter (first)
  "Return the letter that begins with the character FIRST, as a string. Read its further characters."
  (let ((letter (char-to-string first)) event longer)
    ;; Do not wait for more input: FIRST may be a complete letter in Latin-1.
    (while (and (null event) (unfinished-letter-p letter)
                (or executing-kbd-macro (input-pending-p)))
      (setq event (save-excursion (next-event-typed-here))
            longer (concat letter (char-to-string (or (event-to-character event nil t) 0))))
      (if (or (unfinished-letter-p longer) (= (letter-end 0 longer) (length longer)))
          (setq letter longer
                event nil)))
    (if event (setq unread-command-events (cons event unread-command-events)))
    letter))

(defun letter-of-last-key (keys)
  "Return the letter that begins with the last of KEYS, as a string, or nil if it is no character.
Read the rest of the letter, so that it is not inserted."
  (let* ((event (aref keys (1- (length keys))))
         (key (if (eq (event-type event) 'key-press) (event-key event))))
    (if (integerp key) (typed-letter key))))

(defun read-letter (prompt)
  "Show PROMPT and return the letter that is typed, as a string. Quit if it is C-g."
  (message "%s" prompt)
  (let ((letter (let ((cursor-in-echo-area t)) (typed-letter (read-char)))))
    (clear-message)
    (if (equal letter "\C-g") (signal 'quit nil))
    letter))

;; ---- Columns

(defun text-padded (text columns)
  "Return TEXT, padded with blanks to COLUMNS."
  (concat text (make-string (max 0 (- columns (text-columns text))) ?\ )))

(defun text-cut (text columns start)
  "Return TEXT. If it has more than COLUMNS, replace a part after its first START columns by three dots."
  (if (<= (text-columns text) columns)
      text
    (let ((first 0) (last (length text)) room next)
      (while (<= (text-columns (substring text 0 (setq next (letter-end first text)))) start)
        (setq first next))
      (setq room (- columns 3 (text-columns (substring text 0 first))))
      (while (<= (text-columns (substring text (setq next (letter-beginning (1- last) text)))) room)
        (setq last next))
      (concat (substring text 0 first) "..." (substring text last)))))
