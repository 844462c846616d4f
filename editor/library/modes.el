;;; modes.el --- major modes

(defvar text-mode-map (make-sparse-keymap 'text-mode-map) "Keys of text mode.")
(defvar lisp-mode-map (make-sparse-keymap 'lisp-mode-map) "Keys of Lisp mode.")
(defvar text-mode-hook nil "Functions that are called when text mode begins.")
(defvar lisp-mode-hook nil "Functions that are called when Lisp mode begins.")
(defvar lisp-interaction-mode-map (make-sparse-keymap 'lisp-interaction-mode-map)
  "Keys of Lisp interaction mode.")

(defvar text-mode-syntax-table (copy-syntax-table) "Syntax in text mode.")
(defvar lisp-mode-syntax-table (copy-syntax-table) "Syntax in Lisp mode.")

(modify-syntax-entry ?\" "." text-mode-syntax-table)
(modify-syntax-entry ?' "w" text-mode-syntax-table)
(let ((symbols "-_*+/<>=!?$%&:~^{}."))
  (mapc (lambda (character) (modify-syntax-entry character "_" lisp-mode-syntax-table)) symbols))
(modify-syntax-entry ?\; "<" lisp-mode-syntax-table)
(modify-syntax-entry ?\n ">" lisp-mode-syntax-table)
(modify-syntax-entry ?\" "\"" lisp-mode-syntax-table)
(modify-syntax-entry ?\\ "\\" lisp-mode-syntax-table)
(modify-syntax-entry ?\[ "(]" lisp-mode-syntax-table)
(modify-syntax-entry ?\] ")[" lisp-mode-syntax-table)
(mapc (lambda (character) (modify-syntax-entry character "'" lisp-mode-syntax-table)) "'`,@#")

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

(defconst lisp-keywords
  '(("(\\(def[a-z-]*\\)[ \t]+'?\\(\\(\\sw\\|\\s_\\)+\\)" 1 font-lock-keyword-face)
    ("(\\(def[a-z-]*\\)[ \t]+'?\\(\\(\\sw\\|\\s_\\)+\\)" 2 font-lock-function-name-face)
    ("(\\(let\\*?\\|if\\|cond\\|while\\|when\\|unless\\|dolist\\|lambda\\|progn\\|prog1\\|catch\\|condition-case\\|unwind-protect\\|save-[a-z-]+\\|interactive\\)\\b" 1 font-lock-keyword-face))
  "What Lisp mode shows in faces beside comments and strings.")

(defun lisp-mode ()
  "Major mode for Lisp programs. \\[eval-last-sexp] evaluates the expression before point.
\\{lisp-mode-map}"
  (interactive)
  (begin-major-mode 'lisp-mode "Lisp" lisp-mode-map lisp-mode-syntax-table 'lisp-mode-hook)
  (setq indent-line-function 'lisp-indent-line
        font-lock-keywords lisp-keywords)
  (font-lock-begin))

(defun lisp-interaction-mode ()
  "Major mode for trying Lisp: \\[eval-print-last-sexp] evaluates the expression before point and inserts its value.
\\{lisp-interaction-mode-map}"
  (interactive)
  (begin-major-mode 'lisp-interaction-mode "Lisp Interaction" lisp-interaction-mode-map lisp-mode-syntax-table
                    'lisp-mode-hook)
  (setq indent-line-function 'lisp-indent-line))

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

(defun lisp-indent-line ()
  "Indent the line as Lisp code."
  (interactive "*")
  (let ((column (save-excursion (beginning-of-line) (lisp-indentation))))
    (if column (indent-line-to column))))

(defun lisp-indentation ()
  "Return the column of the Lisp line that begins at point; nil inside a string."
  (let* ((here (point))
         (state (save-excursion (beginning-of-defun) (parse-partial-sexp (point) here)))
         (open (nth 1 state)))
    (cond ((nth 3 state) nil)
          ((null open) 0)
          (t (goto-char (1+ open))
             (let* ((inside (current-column))
                    (name (if (looking-at "\\(\\sw\\|\\s_\\)+") (intern-soft (match-string 0))))
                    (special (and name (get name 'lisp-indent-function))))
               (cond ((and (null name) (not (looking-at "\\(\\sw\\|\\s_\\)"))) inside)
                     (special
                      (if (< (lisp-arguments-before here) special) (+ inside 3) (1+ inside)))
                     ((and name (string-match "^def" (symbol-name name))) (1+ inside))
                     (t (forward-sexp 1)
                        (skip-chars-forward " \t")
                        (if (or (eolp) (looking-at ";")) inside (current-column)))))))))

(defun lisp-arguments-before (limit)
  "Return how many arguments of the call whose function's name begins at point stand before LIMIT."
  (let ((count -1))
    (save-excursion
      (condition-case nil
          (while (< (point) limit)
            (forward-sexp 1)
            (if (< (point) limit) (setq count (1+ count))))
        (error nil)))
    (max count 0)))

(mapc (lambda (rule) (put (car rule) 'lisp-indent-function (cdr rule)))
      '((let . 1) (let* . 1) (while . 1) (when . 1) (unless . 1) (dolist . 1) (if . 2) (progn . 0) (prog1 . 1)
        (lambda . 1) (save-excursion . 0) (save-restriction . 0) (save-match-data . 0) (catch . 1)
        (condition-case . 2) (unwind-protect . 1) (with-output-to-temp-buffer . 1)))

;; ---- Lisp expressions

(defun beginning-of-defun (&optional count)
  "Go back to the beginning of a definition: an opening parenthesis in the first column."
  (interactive "_p")
  (if (re-search-backward "^\\s(" nil 'move (or count 1))
      (progn (beginning-of-line) t)))

(defun end-of-defun (&optional count)
  "Go to the end of a definition."
  (interactive "_p")
  (let ((here (point)))
    (end-of-line)
    (beginning-of-defun)
    (forward-sexp 1)
    (forward-line 1)
    (when (<= (point) here)
      (if (re-search-forward "^\\s(" nil 'move)
          (progn (beginning-of-line) (forward-sexp 1) (forward-line 1))))
    (if (> (or count 1) 1) (end-of-defun (1- count)))))

(defun preceding-sexp ()
  "Return the Lisp object whose text ends at point."
  (let ((end (point)))
    (save-excursion
      (forward-sexp -1)
      (read (buffer-substring (point) end)))))

(defun eval-last-sexp (insert)
  "Evaluate the Lisp expression before point and show its value; with a prefix argument, insert it."
  (interactive "P")
  (let ((value (eval (preceding-sexp))))
    (if insert (prin1 value (current-buffer)) (message "%s" (prin1-to-string value)))))

(defun eval-print-last-sexp ()
  "Evaluate the Lisp expression before point and insert its value in a line of its own."
  (interactive "*")
  (let ((value (eval (preceding-sexp))))
    (insert "\n" (prin1-to-string value) "\n")))

(defun eval-defun ()
  "Evaluate the definition that point is in."
  (interactive)
  (message "%s" (prin1-to-string
                 (eval (save-excursion (end-of-defun) (beginning-of-defun) (read (current-buffer)))))))

(defun eval-expression (expression)
  "Evaluate EXPRESSION and show its value."
  (interactive "xEval: ")
  (message "%s" (prin1-to-string (eval expression))))

;; ---- Filling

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
