;;; filling.el --- lines that are broken and joined to fit a width

(defun auto-fill-mode (argument)
  "Begin or end to break lines that get longer than `fill-column'; with a prefix argument, begin if positive."
  (interactive "P")
  (setq auto-fill-function
        (if (if argument (> (prefix-numeric-value argument) 0) (null auto-fill-function)) 'do-auto-fill))
  (redraw-modeline))

(defun do-auto-fill ()
  "Break the line before point at the last blank that lets it end within `fill-column'."
  (let ((here (copy-marker (point) t)) (going t))
    (while (and going (> (current-column) fill-column))
      (move-to-column (1+ fill-column))
      (skip-chars-backward "^ \t\n")
      (setq going (save-excursion (skip-chars-backward " \t") (not (bolp))))
      (if going (progn (delete-horizontal-space) (newline-keeping-fill)))
      (goto-char here))
    (set-marker here nil)))

(defun newline-keeping-fill ()
  "Start a new line that is indented like this one."
  (let ((column (current-indentation)))
    (insert "\n")
    (indent-to column)))

(defun set-fill-column (column)
  "Let lines end at COLUMN when they are filled: the prefix argument, or where point is."
  (interactive "P")
  (setq fill-column (if column (prefix-numeric-value column) (current-column)))
  (message "fill-column set to %d" fill-column))

(defun fill-region (start end)
  "Fill the text between START and END as one paragraph."
  (interactive "*r")
  (save-restriction
    (narrow-to-region start end)
    (goto-char (point-min))
    (let ((margin (current-indentation)))
      (while (re-search-forward "[ \t]*\n[ \t]*" nil t)
        (if (eobp)
            nil
          (replace-match " " t t)))
      (goto-char (point-min))
      (end-of-line)
      (while (> (current-column) fill-column)
        (let ((before (point)))
          (do-auto-fill)
          (end-of-line)
          (if (= before (point)) (forward-line 1))
          (end-of-line)))
      margin)))

(defun fill-paragraph ()
  "Fill the paragraph that point is in."
  (interactive "*")
  (save-excursion
    (forward-paragraph 1)
    (skip-chars-backward " \t\n")
    (let ((end (point)))
      (backward-paragraph 1)
      (skip-chars-forward " \t\n")
      (beginning-of-line)
      (fill-region (point) end))))
