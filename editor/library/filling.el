;;; filling.el --- breaking and joining lines to fit a width

;; A paragraph is a group of lines with text. Program modes fill only comments. A line can begin with blanks and a mark,
;; such as `;;' in Lisp or `>' in a quotation. They are not part of the text: they stay, and new lines get them, too.

(defvar fill-line-beginning nil
  "In program modes, a regular expression for the blanks and marks before the text of a comment's lines.")
(make-variable-buffer-local 'fill-line-beginning)
(defconst fill-item "\f\\|\\([-*+]\\|\342\200\242\\|[0-9]+[.)]\\|[A-Za-z])\\)\\([ \t]+\\|$\\)"
  "A regular expression for what begins a paragraph: the number or mark of a list's item, or a page break.")

;; ---- Lines

(defun fill-marks-end ()
  "Return the end of the indentation and marks of a line that begins at point."
  ;; Without a program mode, a line can begin with `#' (a comment in a script or makefile) or `>' (quoted text in a
  ;; mail).
  (looking-at (or fill-line-beginning "[ \t]*\\(#+\\([ \t]+\\|$\\)\\|>[> \t]*\\)?"))
  (match-end 0))

(defun fill-text-start ()
  "Go to the text of this line, after its indentation and marks. Return the position."
  (beginning-of-line)
  (goto-char (fill-marks-end)))

(defun fill-item-p ()
  "Say whether the text at point would begin an item of a list."
  (or (looking-at fill-item)
      (and fill-line-beginning (looking-at "@[a-z]")))) ; such as @param

(defun fill-skip-item-mark ()
  "If an item of a list begins at point, go to its text."
  (if (and (fill-item-p) (match-beginning 1)) (goto-char (match-end 0))))

(defun fill-line-p ()
  "Say whether this line has text that can be filled."
  (save-excursion
    (fill-text-start)
    (not (or (looking-at "[ \t\f]*$\\|#!") ; the first line of a script names its program
             (looking-at "```\\||.*|[ \t]*$") ; the border of a code block, or a row of a table, in Markdown
             (fill-tex-comment-p)
             (and fill-line-beginning
                  (or (looking-at "\\*?/[ \t]*$") ; the end of a comment, in a line of its own
                      (looking-at ".*\\\\$") ; a line of a macro
                      (not (memq (buffer-syntactic-context) '(comment block-comment)))))))))

(defun fill-tex-comment-p ()
  "Say whether this line has a TeX comment. Text joined to the line would become part of the comment."
  (and (string-match "\\.\\(tex\\|ltx\\|sty\\|cls\\)\\'" (or buffer-file-name ""))
       (save-excursion
         (beginning-of-line)
         (re-search-forward "\\(^\\|[^\\\n]\\)\\(\\\\\\\\\\)*%" (point-at-eol) t))))

(defun fill-mark ()
  "Return the mark that each line of this comment or quotation has, \"\" if there is none.
Return nil in the first line of a /* comment."
  (save-excursion
    (let ((beginning (buffer-substring (point-at-bol) (fill-text-start))))
      (cond ((string-match "/\\*" beginning) nil)
            ((string-match "//+!?\\|;+\\|#+\\|>\\([ \t]*>\\)*" beginning)
             (substring beginning (match-beginning 0) (match-end 0)))
            (t "")))))

(defun fill-continues-p ()
  "Say whether this line belongs to the same paragraph as the one above."
  (and (fill-line-p)
       (save-excursion (fill-text-start) (not (fill-item-p)))
       (save-excursion
         (let ((mark (fill-mark)))
           (and mark
                (= (forward-line -1) 0)
                (fill-line-p)
                (string= mark (or (fill-mark) ""))
                (not (and fill-line-beginning (looking-at ".*\\*/[ \t]*$"))))))))

(defun fill-next-line ()
  "Go to the next line. Say whether it belongs to the same paragraph."
  (forward-line 1)
  (and (bolp) (not (eobp)) (fill-continues-p)))

(defun fill-next-beginning ()
  "Return the blanks and marks for the beginning of a new line after this one."
  (save-excursion
    (let* ((text (fill-text-start)) (column (current-column)))
      (beginning-of-line)
      (if (and fill-line-beginning (search-forward "/*" text t))
          (concat (buffer-substring (point-at-bol) (- (point) 2))
                  (make-string (- column (current-column) -2) ?\ ))
        (goto-char text)
        (fill-skip-item-mark)           ; line up with the item's text
        (concat (buffer-substring (point-at-bol) text) (make-string (- (current-column) column) ?\ ))))))

(defun fill-replace-blanks (text)
  "Replace the blanks around point by TEXT. Markers at the end of the blanks move to the end of TEXT."
  (skip-chars-backward " \t")
  (insert text)
  (delete-region (point) (progn (skip-chars-forward " \t") (point))))

(defun fill-mark-follows-p ()
  "Say whether the text after the blanks at point would count as a mark at the beginning of a line."
  (save-excursion
    (skip-chars-forward " \t")
    (or (> (fill-marks-end) (point)) (fill-item-p))))

(defun fill-break-line (limit beginning)
  "Break this line at the last blank before `fill-column'. If there is none, break it at the first blank before LIMIT.
The new line begins with BEGINNING. Return nil if there is nothing to break."
  (let ((text (save-excursion (fill-text-start) (fill-skip-item-mark) (point))))
    (move-to-column (1+ fill-column))
    (when (> (current-column) fill-column)
      (while (progn (skip-chars-backward "^ \t\n")
                    (and (> (point) text) (fill-mark-follows-p)))
        (skip-chars-backward " \t"))
      (when (<= (save-excursion (skip-chars-backward " \t") (point)) text)
        (goto-char text)
        (while (progn (skip-chars-forward "^ \t\n" limit)
                      (and (< (point) limit) (fill-mark-follows-p)))
          (skip-chars-forward " \t")))
      (when (< (point) limit)
        (skip-chars-backward " \t")
        ;; First replace several blanks by one: the line may then be short enough.
        (fill-replace-blanks (if (looking-at "\t\\|[ \t][ \t]") " " (concat "\n" beginning)))
        t))))

;; ---- While typing

(defun auto-fill-mode (&optional argument)
  "Toggle whether lines longer than `fill-column' are broken while typing. A positive prefix argument turns this on."
  (interactive "P")
  (setq auto-fill-function (if (mode-after-toggle auto-fill-function argument) 'do-auto-fill))
  (redraw-modeline))

(defun do-auto-fill ()
  "Break the line before point if it is longer than `fill-column'. In program modes, break only comments."
  (when (and (> (save-excursion (skip-chars-backward " \t") (current-column)) fill-column) (fill-line-p))
    (let ((here (copy-marker (point) t)) (beginning (fill-next-beginning)))
      (while (fill-break-line here beginning))
      (goto-char here)
      (set-marker here nil))))

(defun set-fill-column (column)
  "Set `fill-column' to COLUMN, the prefix argument, or else to the column of point."
  (interactive "P")
  (setq fill-column (if column (prefix-numeric-value column) (current-column)))
  (message "fill-column set to %d" fill-column))

;; ---- Paragraphs

(defun fill-lines (end)
  "Fill the lines from this one to the marker END as one paragraph.
New lines begin with the blanks and marks of the second line, or else of the first."
  (let ((beginning (save-excursion
                     (end-of-line)
                     (if (< (point) end)
                         (progn (forward-line 1) (buffer-substring (point) (fill-text-start)))
                       (fill-next-beginning)))))
    (while (< (progn (end-of-line) (point)) end)
      (fill-replace-blanks " ")
      (delete-region (point) (save-excursion (forward-line 1) (fill-text-start))))
    (beginning-of-line)
    (while (fill-break-line end beginning))))

(defun fill-region (start end)
  "Fill each paragraph between START and END. In program modes, fill each comment."
  (interactive "*r")
  (save-excursion
    (let ((end (copy-marker (min end (point-max)))) (last (make-marker)))
      (goto-char start)
      (beginning-of-line)
      (while (< (point) end)
        (when (fill-line-p)
          (set-marker last (save-excursion
                             (while (and (fill-next-line) (< (point) end)))
                             (skip-chars-backward " \t\n")
                             (if (and fill-line-beginning (eq (preceding-char) ?/)) (skip-chars-backward "/* \t"))
                             (point)))
          (fill-lines last)
          (goto-char last))
        (forward-line 1))
      (set-marker end nil)
      (set-marker last nil))))

(defun fill-paragraph ()
  "Fill the paragraph around or after point. In program modes, fill the comment around point."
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
      (fill-region (point) (progn (while (fill-next-line)) (point))))))
