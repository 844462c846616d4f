;;; modes.el --- major and minor modes, the modeline, indentation and definitions

(defvar text-mode-map (make-sparse-keymap 'text-mode-map) "Keys of text mode.")
(define-key text-mode-map "\t" 'indent-relative)
(defvar text-mode-hook nil "Functions that are called when text mode begins.")

(defvar text-mode-syntax-table (copy-syntax-table) "Syntax in text mode.")

(modify-syntax-entry ?\" "." text-mode-syntax-table)
(modify-syntax-entry ?' "w" text-mode-syntax-table)

(defvar indent-line-function 'indent-like-line-above
  "The function that indents a line in this mode.")
(make-variable-buffer-local 'indent-line-function)
(defvar indent-region-function nil
  "The function that indents a region in this mode. Nil means that `indent-line-function' indents each line.")

(defun begin-major-mode (mode name map table hook &rest variables)
  "Begin the major mode MODE in the current buffer. NAME is for the modeline, MAP is its keymap, TABLE its syntax table.
VARIABLES are names and values of variables to set in the buffer. HOOK runs last, so that users can change all of this."
  (kill-all-local-variables)
  (setq major-mode mode mode-name name local-abbrev-table (mode-abbrev-table mode))
  (use-local-map map)
  (set-syntax-table table)
  (while variables
    (set (make-local-variable (car variables)) (cadr variables))
    (setq variables (cddr variables)))
  (if font-lock-keywords (font-lock-begin))
  (run-hooks hook))

(defun fundamental-mode ()
  "Major mode without special keys or settings."
  (interactive)
  (kill-all-local-variables))

(defun text-mode ()
  "Major mode for texts that people read.
\\{text-mode-map}"
  (interactive)
  (begin-major-mode 'text-mode "Text" text-mode-map text-mode-syntax-table 'text-mode-hook))

;; ---- The modeline

(defvar minor-mode-alist
  '((abbrev-mode " Abbrev")
    (overwrite-mode " Ovwrt")
    (auto-fill-function " Fill")
    (defining-kbd-macro " Def"))
  "What the modeline shows for minor modes: ((VARIABLE TEXT) ...). It shows TEXT if VARIABLE is non-nil.")

(defvar minor-mode-map-alist nil
  "The keymaps of minor modes: ((VARIABLE . KEYMAP) ...). KEYMAP is active if VARIABLE is non-nil.")

(defun modeline-part-in-face (face element)
  "Return a part of a `modeline-format' that shows ELEMENT in FACE."
  (let ((extent (make-extent nil nil)))
    (set-extent-face extent face)
    (cons extent element)))

(setq-default modeline-format
              (list "-%*%+- " (list 16 (modeline-part-in-face 'modeline-buffer-id "%b")) "  " 'global-mode-string "  %[("
                    (modeline-part-in-face 'modeline-mousable 'mode-name)
                    (modeline-part-in-face 'modeline-mousable-minor-mode 'minor-mode-alist) "%n)%]"
                    '(line-number-mode "--L%l") '(column-number-mode "--C%c") "--%p%-"))

;; ---- Minor modes

(defun mode-after-toggle (value argument)
  "Return the new value of a minor mode whose value is VALUE and whose command has the prefix ARGUMENT."
  (if argument (> (prefix-numeric-value argument) 0) (not value)))

(defvar line-number-mode t "*Non-nil means that the modeline shows the line number.")
(defun line-number-mode (&optional argument)
  "Toggle the line number in the modeline. A positive prefix argument turns it on."
  (interactive "P")
  (setq line-number-mode (mode-after-toggle line-number-mode argument))
  (redraw-modeline t))

(defvar column-number-mode t "*Non-nil means that the modeline shows the column of point.")
(defun column-number-mode (&optional argument)
  "Toggle the column of point in the modeline. A positive prefix argument turns it on."
  (interactive "P")
  (setq column-number-mode (mode-after-toggle column-number-mode argument))
  (redraw-modeline t))

(defun toggle-truncate-lines (&optional argument)
  "Toggle whether long lines are cut off at the edge of the window. A positive prefix argument turns this on."
  (interactive "P")
  (setq truncate-lines (mode-after-toggle truncate-lines argument)))

(defun set-selective-display (columns)
  "Hide the lines that are indented by COLUMNS or more. Without a prefix argument, show all lines."
  (interactive "P")
  (setq selective-display (and columns (prefix-numeric-value columns))))

;; ---- Indentation

(defun indent-according-to-mode ()
  "Indent the line according to the major mode."
  (interactive "*")
  (funcall indent-line-function))

(defun indent-for-tab-command ()
  "Indent the line according to the major mode. Insert a tab if the mode has no indentation.
After blanks that begin the line, insert 4 more. Insert 4 also at its beginning in Python and YAML, which allow no tab
there."
  (interactive "*")
  (cond ((not (eq indent-line-function 'indent-like-line-above)) (funcall indent-line-function))
        ((save-excursion
           (let ((blanks (skip-chars-backward " ")))
             (and (bolp)
                  (or (< blanks -1)     ; lines of patches have one blank before their text
                      (and (string-match "\\.\\(py\\|ya?ml\\)\\'" (or buffer-file-name ""))
                           (let (indent-tabs-mode) (not (indented-with-tabs-p))))))))
         (insert-char ?\  4))
        (t (insert "\t"))))

(defun indent-line-to (column)
  "Indent the line to COLUMN. If point is in the indentation, move it to the end of that."
  (let ((after-text (> (current-column) (current-indentation))))
    (save-excursion
      (beginning-of-line)
      (unless (= (current-indentation) column)
        (indent-as-here-to column)
        (delete-region (point) (progn (skip-chars-forward " \t") (point)))))
    (unless after-text (back-to-indentation))))

(defun indent-as-here-to (column)
  "Insert tabs or blanks up to COLUMN, as other lines here have them."
  (let ((indent-tabs-mode (and (>= column tab-width) (indented-with-tabs-p))))
    (indent-to column)))

(defun indented-with-tabs-p ()
  "Say whether the nearest line that is indented by `tab-width' or more begins with a tab.
If there is none, return `indent-tabs-mode', but nil if any line begins with two blanks."
  (let ((wide (concat "^\\(\t\\|" (make-string tab-width ?\ ) "\\)")))
    (save-excursion
      (if (or (re-search-backward wide nil t) (re-search-forward wide nil t)
              (re-search-backward "^  " nil t) (re-search-forward "^  " nil t))
          (eq (char-after (point-at-bol)) ?\t)
        indent-tabs-mode))))

(defun indent-code-line (indentation)
  "Indent the line to the column that the function INDENTATION returns at its beginning, unless that is nil."
  (let ((column (save-excursion (beginning-of-line) (funcall indentation))))
    (if column (indent-line-to column))))

(defun code-state ()
  "Return the value of `parse-partial-sexp' for point, the beginning of a line of code."
  (parse-partial-sexp (save-excursion (beginning-of-defun) (point)) (point)))

(defun indent-like-line-above ()
  "Indent an empty line like the last line with text. Leave other lines as they are."
  (if (save-excursion (beginning-of-line) (looking-at "[ \t]*$"))
      (indent-line-to (save-excursion
                        (beginning-of-line)
                        (skip-chars-backward " \t\n")
                        (current-indentation)))))

(defun indent-relative ()
  "Go to the next column in which a word of the line above begins, or to the next tab stop.
After text, insert a tab."
  (interactive "*")
  (let* ((start (current-column))
         (column (save-excursion
                   (skip-chars-backward " \t")
                   (when (and (bolp) (re-search-backward "^[^\n]" nil t))
                     (let ((end (point-at-eol)))
                       (move-to-column start)
                       (or (looking-at "[ \t]") (skip-chars-forward "^ \t" end))
                       (skip-chars-forward " \t" end)
                       (if (< (point) end) (current-column)))))))
    (if (and column (> column start))
        (progn (delete-horizontal-space) (indent-as-here-to column))
      (insert "\t"))))

(defun indent-lines (start end indent)
  "Call the function INDENT in each line with text between START and END."
  (let ((end (copy-marker (min end (point-max)))))
    (save-excursion
      (goto-char start)
      (beginning-of-line)
      (while (< (point) end)
        (or (looking-at "[ \t]*\r?$") (funcall indent))
        (forward-line 1)))
    (set-marker end nil)))

(defun indent-region (start end &optional column)
  "Indent each line between START and END according to the major mode. With a prefix argument, indent them to COLUMN."
  (interactive "*r\nP")
  (cond (column (indent-lines start end (lambda () (indent-line-to (prefix-numeric-value column)))))
        (indent-region-function (funcall indent-region-function start end))
        (t (indent-lines start end indent-line-function))))

(defun indent-rigidly (start end columns)
  "Move the lines between START and END to the right by COLUMNS, or to the left if COLUMNS is negative."
  (interactive "*r\np")
  (indent-lines start end (lambda () (indent-line-to (max 0 (+ (current-indentation) columns))))))

(defun tab-to-tab-stop ()
  "Insert blanks up to the next tab stop."
  (interactive "*")
  (indent-to (* tab-width (1+ (/ (current-column) tab-width)))))

;; ---- Definitions

(defvar definition-start nil
  "A regular expression for what is directly before a definition.
Its second group matches the beginning of a block that contains definitions, such as a namespace.
Nil means that definitions begin with an opening parenthesis in the first column.")

(defun beginning-of-defun (&optional count)
  "Go back to the beginning of a definition, COUNT times. Return t if there is one."
  (interactive "_p")
  (let ((count (or count 1)) (found t))
    (while (and found (> count 0))
      (setq found (beginning-of-one-defun) count (1- count)))
    found))

(defun beginning-of-one-defun ()
  "Go back to the beginning of one definition. This must be fast, as native code calls it for each scan."
  (if (null definition-start)
      (search-backward-in-code "^\\s(")
    (let ((here (point)) start)
      (while (and (null start) (search-backward-in-code definition-start))
        (save-excursion
          (goto-char (match-end 0))
          (skip-chars-forward "; \t\r\n")
          (if (< (point) here) (setq start (point)))))
      (if start (progn (goto-char start) t)))))

(defun search-backward-in-code (pattern)
  "Go back to a match of the regular expression PATTERN outside of comments and strings. Return t if there is one.
Comments and strings are recognised by their faces, if there are any."
  (let (found)
    (while (and (setq found (re-search-backward pattern nil 'move))
                (or (memq (get-text-property (point) 'face) '(font-lock-comment-face font-lock-string-face))
                    (in-raw-string-p (point)))))
    (if found t)))

(defun in-raw-string-p (position)
  "Say whether POSITION is in a raw string of C++, at most 100000 characters after its beginning.
Syntax tables can't describe raw strings."
  (save-excursion
    (goto-char position)
    (let (case-fold-search found)
      (while (and (search-backward "R\"" (max (point-min) (- position 100000)) t)
                  (not (setq found (looking-at "R\"\\([-=*#~A-Za-z0-9_]*\\)("))))) ; not as in "ERROR",f(1)
      (and found
           (not (search-forward (concat ")" (match-string 1) "\"") position t))))))

(defun end-of-defun (&optional count)
  "Go to the line after the end of a definition, COUNT times."
  (interactive "_p")
  (let ((count (or count 1)))
    (while (> count 0)
      (let ((here (point)))
        (end-of-line)
        (beginning-of-defun)
        (forward-definition)
        (while (and (<= (point) here) (not (eobp)))
          (forward-definition)))
      (setq count (1- count)))))

(defun forward-definition ()
  "Go from the beginning of a definition to the line after it."
  (if definition-start
      (while (condition-case nil
                 (progn (forward-sexp 1) (not (or (eobp) (eq (preceding-char) ?}))))
               (error (condition-case nil (up-list -1) ; leave the block around the definitions
                        (error (goto-char (point-max))))
                      nil)))
    (if (or (looking-at "\\s(") (re-search-forward "^\\s(" nil 'move))
        (progn (beginning-of-line) (forward-sexp 1))))
  (forward-line 1))
