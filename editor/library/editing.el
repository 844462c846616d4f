;;; editing.el --- everyday commands on text

;; ---- Lines and blanks

(defun newline (&optional count)
  "Start COUNT new lines, as typing does: the old one may end in an abbreviation, or be too long."
  (interactive "*p")
  (expand-typed-abbrev)
  (break-line (or count 1)))

(defun expand-typed-abbrev ()
  "Expand the abbreviation that ends at point, if `abbrev-mode' is on."
  (if (and abbrev-mode (memq (char-syntax (preceding-char)) '(?w ?e)))
      (expand-abbrev)))

(defun break-line (count)
  "Start COUNT new lines; with `auto-fill-function' set, break the old one first if it is too long."
  (if (and auto-fill-function (> (current-column) fill-column))
      (funcall auto-fill-function))
  (insert-char ?\n count))

(defun open-line (count)
  "Start COUNT new lines and leave point before them."
  (interactive "*p")
  (save-excursion (break-line count)))

(defun newline-and-indent ()
  "Start a new line and indent it as the mode wants it."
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
  "Leave one blank in place of those around point."
  (interactive "*")
  (delete-horizontal-space)
  (insert " "))

(defun delete-blank-lines ()
  "Leave one of the empty lines around point; delete a single one, or those behind a line with text."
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
  "Join this line to the one before, with one blank between them; with a prefix argument, the next to this one."
  (interactive "*P")
  (beginning-of-line)
  (if next (forward-line 1))
  (when (eq (preceding-char) ?\n)
    (delete-region (point) (1- (point)))
    (delete-horizontal-space)
    (unless (or (bolp) (eolp) (looking-at "\\s)") (memq (preceding-char) '(?\( ?\[)))
      (insert " "))))

(defun split-line ()
  "Move the rest of the line down, under where it stood."
  (interactive "*")
  (skip-chars-forward " \t")
  (let ((column (current-column)))
    (save-excursion
      (break-line 1)
      (indent-to column))))

;; ---- Exchanging

(defun transpose-subr (mover count)
  "Exchange the unit before point with the next COUNT ones. MOVER goes over so many units.
When point is in the last unit or behind it, that one is exchanged with the one before."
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
  "Exchange the letters around point and go on; at the end of a line, the two before point."
  (interactive "*P")
  (if (and (null count) (eolp) (not (bobp)))
      (backward-letter))
  (transpose-subr 'forward-letter (prefix-numeric-value count)))

(defun transpose-words (count)
  "Exchange the words around point and go behind both."
  (interactive "*p")
  (transpose-subr 'forward-word count))

(defun transpose-sexps (count)
  "Exchange the balanced expressions around point and go behind both."
  (interactive "*p")
  (transpose-subr 'forward-sexp count))

(defun transpose-lines (count)
  "Exchange this line with the one before and go behind both. With a prefix argument, move that one COUNT lines down."
  (interactive "*p")
  (beginning-of-line)
  (if (bobp) (forward-line 1))
  (if (not (and (bolp) (> (point) (point-min)))) (error "Don't have two things to transpose"))
  (let* ((start (save-excursion (forward-line -1) (point)))
         (end (point))
         (target (progn (goto-char (if (> count 0) end start))
                        (if (> (forward-line count) 0) (insert "\n"))
                        (or (bolp) (insert "\n"))
                        (point))))
    (cond ((> target end)
           (transpose-regions start end end target)
           (goto-char target))
          ((< target start)
           (transpose-regions target start start end)
           (goto-char (+ target (- end start)))))))

;; ---- Typing

(defun with-meta-from-escape (event characters)
  "Return EVENT, but if it is ESC and one of CHARACTERS follows, the event of that character with Meta.
Terminals send a key with Meta as these two. Code that reads events itself has to put them together."
  (if (not (and (eq (event-type event) 'key-press) (eq (event-to-character event) ?\e)))
      event
    (let* ((next (next-command-event))
           (character (if (eq (event-type next) 'key-press) (event-to-character next))))
      (if (memq character (append characters nil))
          (character-to-event (list 'meta character))
        (setq unread-command-events (cons next unread-command-events))
        event))))

(defun quoted-insert (count)
  "Insert the next letter that is typed, whatever it means otherwise, COUNT times.
Three octal digits give the character with that code."
  (interactive "*p")
  (let ((letter (read-quoted-letter)))
    (while (> count 0)
      (insert letter)
      (setq count (1- count)))))

(defun read-quoted-letter ()
  "Return the next letter that is typed, or the character of up to three octal digits, as a string.
The quit character is one like others."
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
  "How far before a closing parenthesis the opening one is looked for when it is typed.")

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
  "Let typed characters replace those that are there, or no longer; with a prefix argument, begin if positive."
  (interactive "P")
  (setq overwrite-mode (if (mode-after-toggle overwrite-mode argument) 'overwrite-mode-textual))
  (redraw-modeline))

(defun keyboard-quit ()
  "Give up what is going on."
  (interactive)
  (zquill-deactivate-region)
  (signal 'quit nil))

;; ---- Undoing

(defvar pending-undo-list nil
  "What remains to be undone by further undo commands in a row.")

(defvar undo-row-end nil
  "The value of `buffer-undo-list' after the last undo command.")

(defvar undo-others nil
  "What others than undo commands, such as programs that write, have changed during a row of these.
Each element is (POSITION . SIZE), SIZE being negative for a deletion. The records of `pending-undo-list' know nothing
of them.")

(defun undo (&optional count)
  "Take back the last change, COUNT times. Again at once, take back the one before.
After any other command, what was undone is itself a change that can be taken back."
  (interactive "*p")
  (if (eq buffer-undo-list t) (error "No undo information in this buffer"))
  (unless (and (eq last-command 'undo) (undo-note-others))
    (setq pending-undo-list buffer-undo-list
          undo-others nil)
    (undo-boundary)
    (setq pending-undo-list (primitive-undo 1 pending-undo-list)))
  (if pending-undo-list
      (progn (if undo-others
                 (undo-among-others (or count 1))
               (setq pending-undo-list (primitive-undo (or count 1) pending-undo-list)))
             (message "Undo!"))
    (ding)
    (message "No further undo information"))
  (undo-boundary)                       ; what others write is a record of its own
  (setq undo-row-end buffer-undo-list)
  ;; Neither point's own place in the newest group nor the end may end the row of undo commands: the next one would
  ;; bring back what this row has undone.
  (setq this-command 'undo))

;; ---- Undoing while others write

(defun undo-note-others ()
  "Add to `undo-others' what was changed since the last undo command; return nil if that was in another buffer."
  (let ((records buffer-undo-list) new)
    (while (and records (not (eq records undo-row-end)))
      (push (pop records) new))
    (when (eq records undo-row-end)
      (dolist (record new)
        (cond ((and (consp record) (stringp (car record)))
               (setq undo-others (nconc undo-others (list (cons (abs (cdr record)) (- (length (car record))))))))
              ((and (consp record) (integerp (car record)))
               (let ((last (nth (1- (length undo-others)) undo-others)) (size (- (cdr record) (car record))))
                 (if (and last (> (cdr last) 0) (= (car record) (+ (car last) (cdr last))))
                     (setcdr last (+ (cdr last) size))
                   (setq undo-others (nconc undo-others (list (cons (car record) size)))))))))
      t)))

(defun undo-among-others (count)
  "Undo COUNT groups of `pending-undo-list' at the places where `undo-others' have moved them."
  (while (and (> count 0) pending-undo-list)
    (let (group record)
      (while (setq record (pop pending-undo-list))
        (setq group (nconc (nreverse (undo-moved-record record)) group)))
      (primitive-undo 1 (nreverse group)))
    (setq count (1- count))))

(defun undo-moved-record (record)
  "Return the records that do among `undo-others' what RECORD does without them, and move these as it does."
  (cond ((integerp record) (list (undo-moved-place record)))
        ((not (consp record)) (list record))
        ((eq (car record) t) nil)       ; with their text, the buffer is not what was saved
        ((consp (cdr record)) (list (cons (car record) (mapcar 'undo-moved-place (cdr record)))))
        (t (let ((records (list record)) moved)
             (dolist (change undo-others)
               (let ((pair (undo-cross records (list change))))
                 (setq records (car pair)
                       moved (nconc moved (cdr pair)))))
             (setq undo-others moved)
             records))))

(defun undo-moved-place (place)
  "Return where PLACE is after `undo-others'."
  (dolist (change undo-others)
    (let ((at (car change)) (size (cdr change)))
      (if (<= at place) (setq place (max at (+ place size))))))
  place)

(defun undo-cross (records changes)
  "Return (RECORDS . CHANGES): what undoes the same after CHANGES, and what changes the same after RECORDS."
  (if (not (and records changes))
      (cons records changes)
    (let* ((record (car records))
           (first (if (stringp (car record))
                      (undo-cross-insertion (car record) (cdr record) (car changes))
                    (undo-cross-deletion (car record) (cdr record) (car changes))))
           (down (undo-cross (car first) (cdr changes)))
           (rest (undo-cross (cdr records) (append (cdr first) (cdr down)))))
      (cons (append (car down) (car rest)) (cdr rest)))))

(defun undo-cross-insertion (text position change)
  "Do what `undo-cross' does for TEXT that is put back at POSITION and a single CHANGE."
  (let* ((at (car change)) (size (cdr change)) (end (- at size)) (place (abs position)) (length (length text))
         (new (cond ((< place at) place)
                    ((or (> size 0) (>= place end)) (+ place size))
                    (t at))))
    (cons (list (cons text (if (< position 0) (- new) new)))
          (cond ((< place at) (list (cons (+ at length) size)))
                ((or (> size 0) (>= place end)) (list change))
                ((= place at) (list (cons (+ at length) size)))
                (t (list (cons at (- at place)) (cons (+ at length) (- place end))))))))

(defun undo-cross-deletion (start end change)
  "Do what `undo-cross' does for the deletion of the text between START and END and a single CHANGE."
  (let* ((at (car change)) (size (cdr change)) (length (- end start)))
    (cond ((> size 0)
           (cond ((<= at start) (cons (list (cons (+ start size) (+ end size))) (list change)))
                 ((>= at end) (cons (list (cons start end)) (list (cons (- at length) size))))
                 (t (cons (list (cons (+ at size) (+ end size)) (cons start at)) (list (cons start size))))))
          (t
           (let* ((stop (- at size))
                  (new-start (if (<= start at) start (max at (+ start size))))
                  (new-end (if (<= end at) end (max at (+ end size))))
                  (left (- stop at (- length (- new-end new-start)))))
             (cons (if (< new-start new-end) (list (cons new-start new-end)))
                   (if (> left 0)
                       (list (cons (cond ((< at start) at) ((< at end) start) (t (- at length))) (- left))))))))))

;; ---- Prefix arguments

(defun universal-argument ()
  "Begin a prefix argument: digits give its value; without them each \\[universal-argument] multiplies by 4.
Behind digits it ends the argument, so that the next key may be a digit, too."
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
FACTOR, DIGITS and NEGATIVE hold what was typed of it. The first key that is no part of it is left unread."
  (let (event more)
    (while (progn
             (setq event (with-meta-from-escape (next-command-event) "0123456789-")
                   more (and (eq (event-type event) 'key-press)
                             (key-part-of-argument event digits negative)))
             (cond ((memq more '(nil end)) nil)
                   ((eq more '-) (setq negative t))
                   ((eq more 'again) (setq factor (* 4 factor)))
                   (t (setq digits (+ (* 10 (or digits 0)) more))))
             (and more (not (eq more 'end)))))
    (or more (setq unread-command-events (cons event unread-command-events)))
    (setq prefix-arg (cond (digits (if negative (- digits) digits))
                           (negative '-)
                           (t (list factor))))))

(defun key-part-of-argument (event digits negative)
  "Return what the key EVENT adds to a prefix argument: a digit's value, `-', `again', `end' or nil."
  (let ((key (event-key event)))        ; without Meta, which may be held down all the time
    (cond ((and (integerp key) (>= key ?0) (<= key ?9)) (- key ?0))
          ((and (eq key ?-) (null digits) (not negative)) '-)
          ((eq (key-binding (vector event)) 'universal-argument)
           (if (or digits negative) 'end 'again)))))
