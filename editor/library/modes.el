;;; modes.el --- major modes, the modeline and indentation

(defvar text-mode-map (make-sparse-keymap 'text-mode-map) "Keys of text mode.")
(defvar text-mode-hook nil "Functions that are called when text mode begins.")

(defvar text-mode-syntax-table (copy-syntax-table) "Syntax in text mode.")

(modify-syntax-entry ?\" "." text-mode-syntax-table)
(modify-syntax-entry ?' "w" text-mode-syntax-table)

(defvar indent-line-function 'indent-to-left-margin
  "The function that indents a line in this mode.")
(make-variable-buffer-local 'indent-line-function)

(defun begin-major-mode (mode name map table hook)
  "Make MODE, shown as NAME, the major mode of the current buffer, with its keymap, syntax table and hook."
  (kill-all-local-variables)
  (setq major-mode mode mode-name name)
  (use-local-map map)
  (set-syntax-table table)
  (run-hooks hook))

(defun fundamental-mode ()
  "Major mode without anything special."
  (interactive)
  (kill-all-local-variables))

(defun text-mode ()
  "Major mode for texts that people read.
\\{text-mode-map}"
  (interactive)
  (begin-major-mode 'text-mode "Text" text-mode-map text-mode-syntax-table 'text-mode-hook)
  (setq indent-line-function 'indent-relative))

;; ---- The modeline

(defvar minor-mode-alist
  '((abbrev-mode " Abbrev")
    (overwrite-mode " Ovwrt")
    (auto-fill-function " Fill")
    (defining-kbd-macro " Def"))
  "What the modeline tells of minor modes: ((VARIABLE TEXT) ...), TEXT where VARIABLE is non-nil.")

(defvar minor-mode-map-alist nil
  "The keymaps of minor modes: ((VARIABLE . KEYMAP) ...), KEYMAP active where VARIABLE is non-nil.")

(setq-default modeline-format
              '("-%*%+- " (16 . ("%b")) "  " global-mode-string "  %[(" mode-name minor-mode-alist "%n)%]--L%l--C%c--%p%-"))

;; ---- Indentation

(defun indent-according-to-mode ()
  "Indent the line as the mode wants it."
  (interactive "*")
  (funcall indent-line-function))

(defun indent-for-tab-command ()
  "Indent the line as the mode wants it, or insert a tab where it wants nothing."
  (interactive "*")
  (if (eq indent-line-function 'indent-to-left-margin)
      (insert "\t")
    (funcall indent-line-function)))

(defun indent-line-to (column)
  "Make the line begin at COLUMN. Point stays with its text, or goes to the text from before it."
  (let ((after-text (> (current-column) (current-indentation))))
    (save-excursion
      (beginning-of-line)
      (unless (= (current-indentation) column)
        (delete-region (point) (progn (skip-chars-forward " \t") (point)))
        (indent-to column)))
    (unless after-text (back-to-indentation))))

(defun indent-to-left-margin ()
  "Make the line begin at the column `left-margin'."
  (indent-line-to left-margin))

(defun indent-relative ()
  "Go to the next column in which a word of the line above begins, or to the next tab stop."
  (interactive "*")
  (let* ((start (current-column))
         (column (save-excursion
                   (beginning-of-line)
                   (when (re-search-backward "^[^\n]" nil t)
                     (let ((end (save-excursion (end-of-line) (point))))
                       (move-to-column start)
                       (or (looking-at "[ \t]") (skip-chars-forward "^ \t" end))
                       (skip-chars-forward " \t" end)
                       (if (< (point) end) (current-column)))))))
    (if (and column (> column start))
        (progn (delete-horizontal-space) (indent-to column))
      (insert "\t"))))

(defun indent-region (start end &optional column)
  "Indent each line between START and END as the mode wants it, or with a prefix argument to that column."
  (interactive "*r\nP")
  (let ((end (copy-marker end)))
    (save-excursion
      (goto-char start)
      (beginning-of-line)
      (while (< (point) end)
        (cond ((looking-at "[ \t]*$"))
              (column (indent-line-to (prefix-numeric-value column)))
              (t (funcall indent-line-function)))
        (forward-line 1)))
    (set-marker end nil)))
