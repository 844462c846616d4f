;;; c-mode.el --- C and what looks like it

(defvar c-mode-map (make-sparse-keymap 'c-mode-map) "Keys of C mode.")
(defvar c-mode-hook nil "Functions that are called when C mode begins.")
(defvar c-basic-offset 4 "*How many columns a block is indented.")

(defvar c-mode-syntax-table (copy-syntax-table) "Syntax in C mode.")
(mapc (lambda (entry) (modify-syntax-entry (car entry) (cdr entry) c-mode-syntax-table))
      '((?_ . "_") (?\\ . "\\") (?\" . "\"") (?' . "\"") (?/ . ". 1456") (?* . ". 23") (?\n . "> b")
        (?$ . ".") (?% . ".")))

(defconst c-keywords
  (list (list (concat "\\b\\(auto\\|bool\\|break\\|case\\|char\\|class\\|const\\|continue\\|default\\|delete\\|do\\|"
                      "double\\|else\\|enum\\|extern\\|false\\|float\\|for\\|goto\\|if\\|inline\\|int\\|long\\|"
                      "namespace\\|new\\|private\\|protected\\|public\\|return\\|short\\|signed\\|sizeof\\|static\\|"
                      "struct\\|switch\\|template\\|this\\|throw\\|true\\|try\\|typedef\\|union\\|unsigned\\|using\\|"
                      "virtual\\|void\\|volatile\\|while\\)\\b")
              1 'font-lock-keyword-face)
        (list "^[ \t]*\\(#[ \t]*[a-z]+\\)" 1 'font-lock-keyword-face)
        (list "^[A-Za-z_][^=;(\n]*[ *&]\\([A-Za-z_][A-Za-z0-9_:]*\\)[ \t]*(" 1 'font-lock-function-name-face))
  "What C mode shows in faces.")

(defun c-mode ()
  "Major mode for C and C++ programs. A line is indented by the brackets that are open before it.
\\{c-mode-map}"
  (interactive)
  (begin-major-mode 'c-mode "C" c-mode-map c-mode-syntax-table 'c-mode-hook)
  (setq indent-line-function 'c-indent-line
        font-lock-keywords c-keywords)
  (font-lock-begin))

(defun c-indent-line ()
  "Indent the line as C code."
  (interactive "*")
  (let ((column (save-excursion (beginning-of-line) (c-indentation))))
    (if column (indent-line-to column))))

(defun c-indentation ()
  "Return the column of the C line that begins at point; nil inside of a comment or string."
  (let* ((here (point))
         (state (save-excursion (beginning-of-defun) (parse-partial-sexp (point) here)))
         (open (nth 1 state)))
    (skip-chars-forward " \t")
    (cond ((or (nth 3 state) (nth 4 state)) nil)
          ((eq (following-char) ?#) 0)
          ((null open) 0)
          ((not (eq (char-after open) ?{))        ; in parentheses: under the first thing in them
           (goto-char (1+ open))
           (skip-chars-forward " \t")
           (current-column))
          (t (let ((closing (eq (following-char) ?}))
                   (label (looking-at "\\(case\\b.*\\|default[ \t]*\\|[A-Za-z_]+[ \t]*\\):\\([^:]\\|$\\)")))
               (+ (c-block-indentation open)
                  (cond (closing 0) (label 0) (t c-basic-offset))
                  (if closing 0 (c-continuation here open))))))))

(defun c-block-indentation (open)
  "Return the column of the line that the block with the brace at OPEN belongs to."
  (goto-char open)
  (skip-chars-backward " \t")
  (unless (bolp)
    (if (eq (preceding-char) ?\)) (forward-sexp -1)))  ; the head may have several lines
  (current-indentation))

(defun c-continuation (here open)
  "Return how much deeper the line at HERE stands because the statement before it has not ended.
OPEN is the brace around both."
  (goto-char here)
  (skip-chars-backward " \t\n")
  (if (or (<= (point) (1+ open)) (memq (preceding-char) '(?\; ?} ?{ ?: ?,)) (buffer-syntactic-context))
      0
    c-basic-offset))

(define-keys c-mode-map '("\t" c-indent-line "}" c-electric-brace))

(defun c-electric-brace (count)
  "Insert the character typed, and indent the line if nothing else is in it."
  (interactive "*p")
  (let ((alone (save-excursion (skip-chars-backward " \t") (bolp))))
    (self-insert-command count)
    (if alone (c-indent-line))))
