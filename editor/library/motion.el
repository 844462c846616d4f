;;; motion.el --- moving point, and showing where it is

(defvar goal-column nil
  "The column to which `next-line' and `previous-line' always go, or nil.")

(defvar temporary-goal-column 0
  "The column in which consecutive vertical motions began.")

(defvar next-line-add-newlines nil
  "*Non-nil means that `next-line' makes new lines at the end of the buffer.")

(defun next-line (count)
  "Go down COUNT lines, to the same column if the line is long enough."
  (interactive "_p")
  (line-move count))

(defun previous-line (count)
  "Go up COUNT lines, to the same column if the line is long enough."
  (interactive "_p")
  (line-move (- count)))

(defun line-hidden-p ()
  "Say whether this line is hidden: by `selective-display', or by the property `invisible' of its first character."
  (or (and (integerp selective-display)
           (> selective-display 0)
           (>= (current-indentation) selective-display))
      (text-hidden-p (point-at-bol))))

(defun leave-hidden-lines ()
  "Go from a hidden line to the end of the line shown above it."
  (when (line-hidden-p)
    (while (and (line-hidden-p) (= (forward-line -1) 0)))
    (end-of-line)))

(defun forward-shown-line (count)
  "Go down COUNT lines, up when it is negative, without counting hidden ones. Return how many lines are missing."
  (let ((here (point)) (step (if (< count 0) -1 1)) (missing (abs count)))
    (while (and (> missing 0)
                (= (forward-line step) 0)
                (bolp))                 ; `forward-line' also succeeds when it goes to the end of the last line
      (unless (line-hidden-p)
        (setq here (point) missing (1- missing))))
    (if (line-hidden-p) (goto-char here)) ; all further lines are hidden
    missing))

(defun line-move (count)
  "Do the work of `next-line' and, if COUNT is negative, `previous-line'."
  (unless (memq last-command '(next-line previous-line))
    (setq temporary-goal-column (if (and (eolp) (not (bolp))) 99999 (current-column))))
  (let ((missing (forward-shown-line count)))
    (cond ((= missing 0))
          ((< count 0) (signal 'beginning-of-buffer nil))
          (next-line-add-newlines (goto-char (point-max)) (break-line missing))
          (t (signal 'end-of-buffer nil))))
  (move-to-column (or goal-column temporary-goal-column)))

(defun beginning-of-buffer (&optional tenths)
  "Go to the beginning of the buffer. Set the mark where point was, unless the region is active.
With a prefix argument, go that many tenths of the buffer from its beginning."
  (interactive "_P")
  (push-mark-unless-active)
  (goto-char (point-min))
  (if tenths (goto-tenth (prefix-numeric-value tenths))))

(defun end-of-buffer (&optional tenths)
  "Go to the end of the buffer. Set the mark where point was, unless the region is active.
With a prefix argument, go that many tenths of the buffer from its end."
  (interactive "_P")
  (push-mark-unless-active)
  (goto-char (point-max))
  (if tenths (goto-tenth (- 10 (prefix-numeric-value tenths)))))

(defun goto-tenth (tenth)
  "Go to the line that begins about TENTH tenths from the beginning of the buffer."
  (goto-char (+ (point-min) (part-of tenth 10 (- (point-max) (point-min)))))
  (forward-line 1))

(defun backward-word (count)
  "Go back COUNT words."
  (interactive "_p")
  (forward-word (- count)))

(defun forward-sexp (&optional count)
  "Go over COUNT balanced expressions, backward if COUNT is negative."
  (interactive "_p")
  (let ((count (or count 1)))
    (goto-char (or (scan-sexps (point) count) (if (> count 0) (point-max) (point-min))))
    (if (< count 0) (backward-prefix-chars))))

(defun backward-sexp (&optional count)
  "Go back over COUNT balanced expressions."
  (interactive "_p")
  (forward-sexp (- (or count 1))))

(defun up-list (&optional count)
  "Go back to the opening parenthesis around point, COUNT levels up. If COUNT is negative, go after the closing one."
  (interactive "_p")
  (let ((count (or count 1)))
    (goto-char (or (scan-lists (point) (if (> count 0) -1 1) (abs count)) (error "Not in parentheses")))))

(defun down-list (&optional count)
  "Go into the next parentheses, COUNT levels down. If COUNT is negative, go back into those before point."
  (interactive "_p")
  (let ((count (or count 1)))
    (goto-char (or (scan-lists (point) (if (> count 0) 1 -1) (- (abs count))) (error "No parentheses here")))))

(defun back-to-indentation ()
  "Go to the first character of the line that is not a blank."
  (interactive "_")
  (beginning-of-line)
  (skip-chars-forward " \t"))

(defun goto-line (line)
  "Go to the beginning of line LINE, counted from 1."
  (interactive "_NGoto line: ")
  (save-restriction
    (widen)
    (goto-char (point-min))
    (forward-line (1- line))))

(defun forward-paragraph (&optional count)
  "Go to the end of the paragraph, COUNT times. If COUNT is negative, go back to its beginning."
  (interactive "_p")
  (let ((count (or count 1)))
    (while (> count 0)
      ;; From the end of a line, skipping blanks could lead to the next paragraph.
      (beginning-of-line)
      (skip-chars-forward " \t\n")
      (if (re-search-forward "\n[ \t]*\n" nil t)
          (goto-char (1+ (match-beginning 0)))
        (goto-char (point-max)))
      (setq count (1- count)))
    (while (< count 0)
      (skip-chars-backward " \t\n")
      (if (re-search-backward "\n[ \t]*\n" nil t)
          (progn (goto-char (match-end 0)) (beginning-of-line) (forward-line -1))
        (goto-char (point-min)))
      (setq count (1+ count)))))

(defun backward-paragraph (&optional count)
  "Go to the beginning of the paragraph, COUNT times."
  (interactive "_p")
  (forward-paragraph (- (or count 1))))

;; ---- Places

(defun part-of (dividend divisor whole)
  "Return WHOLE * DIVIDEND / DIVISOR. The product may be too large for an integer."
  (truncate (/ (* 1.0 dividend whole) divisor)))

(defun what-cursor-position ()
  "Show the character at point, its code and its position."
  (interactive "_")
  (let ((place (format "point=%d of %d (%d%%) column %d" (point) (buffer-size)
                       (if (> (buffer-size) 0) (part-of (1- (point)) (buffer-size) 100) 0)
                       (current-column))))
    (if (eobp)
        (message "%s" place)
      (let ((code (following-char)))
        (message "Char: %s (0%o, %d, 0x%x)  %s" (text-char-description code) code code code place)))))

(defun count-lines (start end)
  "Return the number of lines between START and END, including an incomplete last line."
  (save-excursion
    (save-restriction
      (narrow-to-region start end)
      (goto-char (point-min))
      (- (buffer-size) (forward-line (buffer-size))))))

(defun what-line ()
  "Show the number of the line that point is in."
  (interactive "_")
  (save-restriction
    (widen)
    (message "Line %d" (1+ (count-lines 1 (point-at-bol))))))

(defun count-letters (start end)
  "Return how many characters of UTF-8 are between START and END; in other locales each byte is one."
  (let ((count (- end start)))
    (when (utf-8-locale-p)
      (save-excursion
        (goto-char start)
        (while (progn (skip-chars-forward "^\200-\277" end) (< (point) end))
          (setq count (- count (skip-chars-forward "\200-\277" end))))))
    count))

(defun count-lines-region (start end)
  "Show how many lines and characters the region has."
  (interactive "_r")
  (let ((lines (count-lines start end)) (letters (count-letters start end)))
    (message "Region has %d line%s, %d character%s" lines (if (= lines 1) "" "s") letters (if (= letters 1) "" "s"))))
