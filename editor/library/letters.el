;;; letters.el --- letters outside of ASCII, each of which is several characters

;; Text is bytes. In UTF-8 locales a letter outside of ASCII has two to four of them: keyboards send these one after
;; the other, and the commands here take them as one.

(defconst letter-of-several-bytes
  (concat "[\302-\337][\200-\277]\\|[\340-\357][\200-\277][\200-\277]"
          "\\|[\360-\364][\200-\277][\200-\277][\200-\277]")
  "Matches a letter outside of ASCII, in UTF-8.")

(defun utf-8-locale-p ()
  "Say whether the environment asks for UTF-8."
  (let (locale)
    (dolist (name '("LANG" "LC_CTYPE" "LC_ALL"))
      (let ((value (getenv name)))
        (if (and value (not (string= value ""))) (setq locale value))))
    (and locale (string-match "utf-?8" (downcase locale)) t)))

;; ---- Around point

(defun letter-size-after-point ()
  "Return how many characters the letter after point has."
  (if (looking-at letter-of-several-bytes) (- (match-end 0) (point)) 1))

(defun letter-size-before-point ()
  "Return how many characters the letter before point has."
  (let ((end (point)) (size (min 4 (- (point) (point-min)))))
    (save-excursion
      (while (and (> size 1)
                  (progn (goto-char (- end size)) (/= (letter-size-after-point) size)))
        (setq size (1- size))))
    (max size 1)))

(defun size-of-letters (count)
  "Return how many characters the next COUNT letters have, those before point when it is negative.
Where the text ends, the missing ones count as one each."
  (if (not (utf-8-locale-p))
      count
    (save-excursion
      (let ((start (point)) before)
        (while (and (> count 0) (not (eobp)))
          (setq before (point))
          (skip-chars-forward "\000-\177" (min (point-max) (+ before count)))
          (setq count (- count (- (point) before)))
          (when (and (> count 0) (not (eobp)))
            (forward-char (letter-size-after-point))
            (setq count (1- count))))
        (while (and (< count 0) (not (bobp)))
          (setq before (point))
          (skip-chars-backward "\000-\177" (max (point-min) (+ before count)))
          (setq count (+ count (- before (point))))
          (when (and (< count 0) (not (bobp)))
            (backward-char (letter-size-before-point))
            (setq count (1+ count))))
        (+ (- (point) start) count)))))

(defun forward-letter (&optional count)
  "Go over the next COUNT letters."
  (interactive "_p")
  (forward-char (size-of-letters (or count 1))))

(defun backward-letter (&optional count)
  "Go back over COUNT letters."
  (interactive "_p")
  (forward-letter (- (or count 1))))

(defun delete-letter (count &optional kill)
  "Delete the next COUNT letters; with a prefix argument, kill them."
  (interactive "*p\nP")
  (delete-char (size-of-letters count) kill))

(defun delete-backward-letter (count &optional kill)
  "Delete the COUNT letters before point; with a prefix argument, kill them."
  (interactive "*p\nP")
  (delete-letter (- count) kill))

(defun delete-by-key (count &optional kill)
  "Delete the COUNT letters before point on terminals, whose backspace key sends this; those behind it on displays.
With a prefix argument they are killed."
  (interactive "*p\nP")
  (delete-letter (if (eq (console-type) 'x) count (- count)) kill))

;; ---- Typed ones

(defun typed-letter (first)
  "Return the letter that begins with the character FIRST, as a string; what belongs to it is read."
  (let ((letter (char-to-string first))
        (missing (cond ((or (< first ?\302) (> first ?\364) (not (utf-8-locale-p))) 0)
                       ((< first ?\340) 1)
                       ((< first ?\360) 2)
                       (t 3))))
    (while (> missing 0)
      (let* ((event (next-command-event)) (next (event-to-character event nil t)))
        (if (and next (= (logand next ?\300) ?\200))
            (setq letter (concat letter (char-to-string next))
                  missing (1- missing))
          (setq unread-command-events (cons event unread-command-events)
                missing 0))))
    letter))

(defun read-letter (prompt)
  "Show PROMPT and return the letter that is typed, as a string."
  (message "%s" prompt)
  (prog1 (let ((cursor-in-echo-area t)) (typed-letter (read-char)))
    (clear-message)))
