;;; lisp-mode.el --- editing and evaluating Lisp programs

(defvar lisp-mode-map (make-sparse-keymap 'lisp-mode-map) "Keys of Lisp mode.")
(defvar lisp-mode-hook nil "Functions that are called when Lisp mode begins.")
(defvar lisp-interaction-mode-map (make-sparse-keymap 'lisp-interaction-mode-map)
  "Keys of Lisp interaction mode.")

(defvar lisp-mode-syntax-table (copy-syntax-table) "Syntax in Lisp mode.")
(let ((symbols "-_*+/<>=!?$%&:~^{}."))
  (mapc (lambda (character) (modify-syntax-entry character "_" lisp-mode-syntax-table)) symbols))
(modify-syntax-entry ?\; "<" lisp-mode-syntax-table)
(modify-syntax-entry ?\n ">" lisp-mode-syntax-table)
(modify-syntax-entry ?\" "\"" lisp-mode-syntax-table)
(modify-syntax-entry ?\\ "\\" lisp-mode-syntax-table)
(modify-syntax-entry ?\[ "(]" lisp-mode-syntax-table)
(modify-syntax-entry ?\] ")[" lisp-mode-syntax-table)
(mapc (lambda (character) (modify-syntax-entry character "'" lisp-mode-syntax-table)) "'`,@#")

(defconst lisp-keywords
  '(("(\\(def[a-z-]*\\)[ \t]+'?\\(\\(\\sw\\|\\s_\\)+\\)" 1 font-lock-keyword-face)
    ("(\\(def[a-z-]*\\)[ \t]+'?\\(\\(\\sw\\|\\s_\\)+\\)" 2 font-lock-function-name-face)
    ("(\\(let\\*?\\|if\\|cond\\|while\\|when\\|unless\\|dolist\\|lambda\\|progn\\|prog1\\|catch\\|condition-case\\|unwind-protect\\|save-[a-z-]+\\|interactive\\)\\b" 1 font-lock-keyword-face))
  "The `font-lock-keywords' of Lisp mode.")

(defconst lisp-comment-beginning "[ \t]*;*[ \t]*" "The `fill-line-beginning' of Lisp modes.")

(defun lisp-mode ()
  "Major mode for Lisp programs. \\[eval-last-sexp] evaluates the expression before point.
\\{lisp-mode-map}"
  (interactive)
  (begin-major-mode 'lisp-mode "Lisp" lisp-mode-map lisp-mode-syntax-table 'lisp-mode-hook
                    'indent-line-function 'lisp-indent-line  'font-lock-keywords lisp-keywords
                    'fill-line-beginning lisp-comment-beginning))

(defun lisp-interaction-mode ()
  "Major mode for trying out Lisp. \\[eval-print-last-sexp] evaluates the expression before point and inserts its value.
\\{lisp-interaction-mode-map}"
  (interactive)
  (begin-major-mode 'lisp-interaction-mode "Lisp Interaction" lisp-interaction-mode-map lisp-mode-syntax-table
                    'lisp-mode-hook
                    'indent-line-function 'lisp-indent-line  'fill-line-beginning lisp-comment-beginning))

;; ---- Indentation

(defun lisp-indent-line ()
  "Indent the line as Lisp code."
  (interactive "*")
  (indent-code-line 'lisp-indentation))

(defun lisp-indentation ()
  "Return the column of the Lisp line that begins at point; nil inside a string."
  (let* ((here (point))
         (state (code-state))
         (open (nth 1 state)))
    (cond ((nth 3 state) nil)
          ((null open) 0)
          (t (goto-char (1+ open))
             (let* ((inside (current-column))
                    (name (if (looking-at "\\(\\sw\\|\\s_\\)+") (intern-soft (match-string 0))))
                    (special (and name (get name 'lisp-indent-function))))
               (cond ((and (null name) (not (looking-at "\\(\\sw\\|\\s_\\)"))) inside)
                     ((and special (< (lisp-arguments-before here special) special)) (+ inside 3))
                     ((and special (> special 0)) (1+ inside))
                     ((and name (string-match "^def" (symbol-name name))) (1+ inside))
                     ((eq (char-after (1- open)) ?') inside) ; a list of data
                     (t (forward-sexp 1)
                        (skip-chars-forward " \t")
                        (cond ((not (or (eolp) (looking-at ";"))) (current-column))
                              (special (1+ inside))
                              (t inside)))))))))

(defun lisp-arguments-before (limit enough)
  "Return how many arguments of the call whose function's name begins at point are before LIMIT, at most ENOUGH."
  (let ((count -1))
    (save-excursion
      (condition-case nil
          (while (and (< count enough) (< (point) limit))
            (forward-sexp 1)
            (if (< (point) limit) (setq count (1+ count))))
        (error nil)))
    (max count 0)))

(mapc (lambda (rule) (put (car rule) 'lisp-indent-function (cdr rule)))
      '((let . 1) (let* . 1) (while . 1) (when . 1) (unless . 1) (dolist . 1) (if . 2) (progn . 0) (prog1 . 1)
        (lambda . 1) (save-excursion . 0) (save-restriction . 0) (save-match-data . 0) (catch . 1)
        (save-window-excursion . 0) (eval-when-compile . 0)
        (condition-case . 2) (unwind-protect . 1) (with-output-to-temp-buffer . 1)))

;; ---- Lisp expressions

(defun preceding-sexp ()
  "Return the Lisp object whose text ends at point."
  (let ((end (point)))
    (save-excursion
      (forward-sexp -1)
      (read (buffer-substring (point) end)))))

(defun eval-last-sexp (insert)
  "Evaluate the Lisp expression before point and show its value. With a prefix argument, insert the value."
  (interactive "P")
  (let ((value (eval (preceding-sexp))))
    (if insert (prin1 value (current-buffer)) (message "%s" (prin1-to-string value)))))

(defun eval-print-last-sexp ()
  "Evaluate the Lisp expression before point and insert its value in a new line."
  (interactive "*")
  (let ((value (eval (preceding-sexp))))
    (insert "\n" (prin1-to-string value) "\n")))

(defun eval-defun ()
  "Evaluate the definition around point."
  (interactive)
  (message "%s" (prin1-to-string
                 (eval (save-excursion (end-of-defun) (beginning-of-defun) (read (current-buffer)))))))

(defun eval-expression (expression)
  "Evaluate EXPRESSION and show its value."
  (interactive "xEval: ")
  (message "%s" (prin1-to-string (eval expression))))

;; ---- Compiling

(autoload 'byte-compile "byte-compile" "Compile the function of a symbol, or return a compiled lambda form.")
(autoload 'byte-compile-file "byte-compile-file" "Compile a Lisp file." t)
(autoload 'batch-byte-compile "byte-compile-file" "Compile the Lisp files of the command line.")
