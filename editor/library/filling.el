;;; filling.el --- lines that are broken and joined to fit a width

;; A paragraph is made of lines that have text, between others that have none. Behind a page break a new one begins.
;; In program modes only comments are filled. What a line begins with, blanks and the marks of a comment, is no text:
;; it stays, and new lines get it too.
;; Scripts and makefiles have no mode of their own, so `#' is such a mark wherever the mode does not say what is, and
;; so is `>' for the quotations in letters. TeX has no mode either, and comments may stand behind text there: such
;; lines stay as they are, since a comment would swallow what is joined to it.

(defvar fill-line-beginning nil
  "In program modes, a regular expression for what stands before the text of a comment's lines.")
(make-variable-buffer-local 'fill-line-beginning)
(defconst fill-item "\\([-*+]\\|\342\200\242\\|[0-9][0-9]?[0-9]?[.)]\\|[A-Za-z])\\)\\([ \t]+\\|$\\)"
  "The number or mark that an item of a list begins with; years are none. Program modes have no lists.")

;; ---- Lines

(defun fill-marks-end ()
  "Return where the text of a line would begin that begins here, behind its indentation and the marks of a comment."
  (looking-at (or fill-line-beginning "[ \t]*\\(#+\\([ \t]+\\|$\\)\\|>[> \t]*\\)?"))
  (match-end 0))

(defun fill-text-start ()
  "Go to the text of this line, behind its indentation and the marks of a comment. Return the position."
  (beginning-of-line)
  (goto-char (fill-marks-end)))

(defun fill-tex-comment-p ()
  "Say whether a comment of TeX stands in this line."
  (and (tex-file-p)
       (save-excursion
         (beginning-of-line)
         (re-search-forward "\\(^\\|[^\\\\\n]\\)\\(\\\\\\\\\\)*%" (point-at-eol) t))))

(defun fill-line-p ()
  "Say whether this line has text that can be filled."
  (save-excursion
    (fill-text-start)
    (not (or (looking-at "[ \t\f]*$\\|#!") ; the first line of a script names its program
             (fill-tex-comment-p)
             (and fill-line-beginning
                  (or (looking-at "\\*?/[ \t]*$") ; the end of a comment, in a line of its own
                      (not (memq (buffer-syntactic-context) '(comment block-comment)))))))))

(defun fill-comment-mark ()
  "Return the mark that this line has like all lines of its comment, or nil if it begins a comment of several lines."
  (save-excursion
    (let ((beginning (buffer-substring (point-at-bol) (fill-text-start))))
      (cond ((string-match "/\\*" beginning) nil)
            ((string-match "//+!?\\|;+\\|#+" beginning) (substring beginning (match-beginning 0) (match-end 0)))
            ((string-match ">[> \t]*" beginning) (concat (delq ?\t (delq ?\  (append beginning nil)))))
            (t "")))))

(defun fill-item-columns ()
  "Return how many columns the number or mark takes that this line begins an item of a list with, or 0."
  (save-excursion
    (fill-text-start)
    (let ((column (current-column)))
      (if (and (not fill-line-beginning) (looking-at fill-item)) (goto-char (match-end 0)))
      (- (current-column) column))))

(defun fill-continues-p ()
  "Say whether this line belongs to the same paragraph as the one above."
  (and (fill-line-p)
       (= (fill-item-columns) 0)
       (not (looking-at "[ \t]*\f"))
       (save-excursion
         (let ((mark (fill-comment-mark)))
           (and mark
                (= (forward-line -1) 0)
                (fill-line-p)
                (string= mark (or (fill-comment-mark) ""))
                (not (and fill-line-beginning (looking-at ".*\\*/[ \t]*$"))))))))

(defun fill-go-on ()
  "Go to the next line, and say whether it belongs to the same paragraph."
  (forward-line 1)
  (and (bolp) (not (eobp)) (fill-continues-p)))

(defun fill-next-beginning ()
  "Return what a new line behind this one begins with."
  (save-excursion
    (let* ((text (fill-text-start)) (column (current-column)))
      (beginning-of-line)
      (if (and fill-line-beginning (search-forward "/*" text t))
          (concat (buffer-substring (point-at-bol) (- (point) 2))
                  (make-string (- column (current-column) -2) ?\ ))
        (concat (buffer-substring (point) text) (make-string (fill-item-columns) ?\ ))))))

(defun fill-from-margin ()
  "Let this line begin at `left-margin' or behind it. Comments, and what has other marks, stay where they are."
  (unless fill-line-beginning
    (save-excursion
      (back-to-indentation)
      (if (and (< (current-column) left-margin) (not (looking-at "[#>]")))
          (indent-to left-margin)))))

(defun fill-replace-blanks (text)
  "Put TEXT in place of the blanks that begin here. Who was behind one of them is behind TEXT then."
  (insert text)
  (delete-region (point) (progn (skip-chars-forward " \t") (point))))

(defun fill-break-line (limit beginning &optional join)
  "Break this line at the last blank that lets it end within `fill-column', or else at the first one before LIMIT.
The new line begins with BEGINNING. Return nil when there is nothing to break.
With JOIN, several blanks there only become one, as the line may be short enough then."
  (let ((text (save-excursion (fill-text-start))))
    (move-to-column (1+ fill-column))
    (when (> (current-column) fill-column)
      (while (progn (skip-chars-backward "^ \t\n")
                    ;; A sign of the text would look like the mark of a comment or list there.
                    (and (> (point) text)
                         (save-excursion
                           (skip-chars-forward " \t")
                           (or (> (fill-marks-end) (point))
                               (and (not fill-line-beginning) (looking-at fill-item))))))
        (skip-chars-backward " \t"))
      (when (<= (save-excursion (skip-chars-backward " \t") (point)) text)
        (goto-char text)
        (skip-chars-forward "^ \t\n" limit))
      (when (< (point) limit)
        (skip-chars-backward " \t")
        (fill-replace-blanks (if (and join (looking-at "\t\\|[ \t][ \t]")) " " (concat "\n" beginning)))
        t))))

;; ---- While typing

(defun auto-fill-mode (&optional argument)
  "Begin or end to break lines that get longer than `fill-column'; with a prefix argument, begin if positive."
  (interactive "P")
  (setq auto-fill-function (if (mode-after-toggle auto-fill-function argument) 'do-auto-fill))
  (redraw-modeline))

(defun do-auto-fill ()
  "Break the line before point so that its text ends within `fill-column'; in program modes only a comment's.
Blanks may stand behind that: who takes back one too many has the line as it was."
  (when (and (> (save-excursion (skip-chars-backward " \t") (current-column)) fill-column) (fill-line-p))
    (fill-from-margin)
    (let ((here (copy-marker (point) t)) (beginning (fill-next-beginning)))
      (while (fill-break-line here beginning))
      (goto-char here)
      (set-marker here nil))))

(defun set-fill-column (column)
  "Let lines end at COLUMN when they are filled: the prefix argument, or where point is."
  (interactive "P")
  (setq fill-column (if column (prefix-numeric-value column) (current-column)))
  (message "fill-column set to %d" fill-column))

;; ---- Paragraphs

(defun fill-lines (end)
  "Fill the lines from this one to the marker END as one paragraph.
Further lines begin as the second one does, or else as the first."
  (fill-from-margin)
  (let ((beginning (save-excursion
                     (end-of-line)
                     (if (< (point) end)
                         (progn (forward-line 1)
                                (fill-from-margin)
                                (buffer-substring (point) (fill-text-start)))
                       (fill-next-beginning)))))
    (while (< (progn (end-of-line) (point)) end)
      (skip-chars-backward " \t")
      (fill-replace-blanks " ")
      (delete-region (point) (save-excursion (forward-line 1) (fill-text-start))))
    (while (fill-break-line end beginning t))))

(defun fill-region (start end)
  "Fill each paragraph between START and END, in program modes each comment."
  (interactive "*r")
  (save-excursion
    (let ((end (copy-marker (min end (point-max)))) (last (make-marker)))
      (goto-char start)
      (beginning-of-line)
      (while (< (point) end)
        (when (fill-line-p)
          (set-marker last (save-excursion
                             (while (and (fill-go-on) (< (point) end)))
                             (skip-chars-backward " \t\n")
                             (if (and fill-line-beginning (eq (preceding-char) ?/)) (skip-chars-backward "/* \t"))
                             (point)))
          (fill-lines last)
          (goto-char last))
        (forward-line 1))
      (set-marker end nil)
      (set-marker last nil))))

(defun fill-paragraph ()
  "Fill the paragraph that point is in or before; in program modes the comment that point is in."
  (interactive "*")
  (save-excursion
    (beginning-of-line)
    (unless (or fill-line-beginning (fill-line-p))
      (skip-chars-forward " \t\n\f")
      (if (eobp) (skip-chars-backward " \t\n\f"))
      (beginning-of-line))
    (if (not (fill-line-p))
        (if fill-line-beginning (message "No comment here"))
      (while (fill-continues-p) (forward-line -1))
      (fill-region (point) (progn (while (fill-go-on)) (point))))))
