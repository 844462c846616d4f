;;; c-mode.el --- major mode for C, C++ and similar languages

(defvar c-mode-map (make-sparse-keymap 'c-mode-map) "Keys of C mode.")
(defvar c-mode-hook nil "Functions that are called when C mode begins.")
(defvar c-basic-offset 4 "*By how many columns the first block of a file is indented. The others follow it.")

(defvar c-mode-syntax-table (copy-syntax-table) "Syntax in C mode.")
(mapc (lambda (entry) (modify-syntax-entry (car entry) (cdr entry) c-mode-syntax-table))
      '((?_ . "_") (?\\ . "\\") (?\" . "\"") (?' . "\" n") (?/ . ". 1456") (?* . ". 23") (?\n . "> bs")
        (?$ . ".") (?% . ".") (?& . ".") (?+ . ".") (?- . ".") (?< . ".") (?= . ".") (?> . ".") (?| . ".")))

(defconst c-keywords
  (list (list (concat "\\b\\("
                      (mapconcat 'symbol-name
                                 '(auto bool break case catch char class const constexpr continue default delete do
                                   double else enum explicit extern false float for friend goto if inline int long
                                   mutable namespace new noexcept nullptr operator override private protected public
                                   return short signed sizeof static struct switch template this throw true try
                                   typedef typename union unsigned using virtual void volatile while)
                                 "\\|")
                      "\\)\\b")
              1 'font-lock-keyword-face)
        (list "\\b\\(\\(const\\|dynamic\\|reinterpret\\|static\\)_cast\\)\\b" 1 'font-lock-keyword-face)
        (list "^[ \t]*\\(#[ \t]*[a-z]+\\)" 1 'font-lock-keyword-face)
        (list "^[A-Za-z_][^=;(\n]*[ *&]\\([A-Za-z_][A-Za-z0-9_:]*\\)[ \t]*(" 1 'font-lock-function-name-face))
  "The `font-lock-keywords' of C mode.")

(defconst c-definition-start "^\\(}\\|\\(namespace\\b\\|extern[ \t]+\"C\"\\)[^;{}\n]*\n?{\\)"
  "The `definition-start' of C mode: the end of a definition, or the beginning of a namespace or extern \"C\" block.")

(defun c-mode ()
  "Major mode for C and C++ programs.
\\{c-mode-map}"
  (interactive)
  (begin-major-mode 'c-mode "C" c-mode-map c-mode-syntax-table 'c-mode-hook
                    'indent-line-function 'c-indent-line  'indent-region-function 'c-indent-region
                    'font-lock-keywords c-keywords
                    'definition-start c-definition-start
                    'fill-line-beginning "[ \t]*\\(//+!?\\|/\\*+\\|\\*+\\)?[ \t]*"))

;; ---- Indentation

(defvar c-region-offset nil
  "While a region is indented, what `c-offset-of-text' returned before that: moving the lines changes its value.")

(defun c-offset-of-text (&optional line)
  "Return by how many columns the first block of the text is indented, or else `c-basic-offset'.
Blocks that begin with a label do not count. The one whose first line begins at LINE counts only if there is no other."
  (save-excursion
    (save-restriction
      (widen)
      (goto-char (point-min))
      (let ((offset c-basic-offset))
        (while (and (re-search-forward
                     "^\\([ \t]*\\)\\([^ \t\n#/*].*\\)?{[ \t\r\n]*\n\\1\\(\t\\|  \\).*[^:\r\n]\r?$" 100000 t)
                    (progn (setq offset (- (current-indentation)
                                           (save-excursion (goto-char (match-end 1)) (current-column))))
                           (eq (point-at-bol) line))))
        offset))))

(defconst c-label "case\\b.*:\\|default[ \t]*:\\|[A-Za-z_][A-Za-z0-9_]*[ \t]*:[ \t\r]*\\(/[/*]\\|$\\)"
  "A regular expression for labels, and for access specifiers such as `public:'.")
(defconst c-directive
  (concat "[ \t]*#\\($\\|[^a-zA-Z_$]\\|\\(\\(el\\)?if\\(n?def\\)?\\|else\\|endif\\|define\\|undef\\|include\\|embed"
          "\\|import\\|error\\|warning\\|pragma\\|line\\|ident\\)\\b\\)")
  "A regular expression for the beginning of a preprocessor's line, but not of a private field such as `#rest'.")
(defconst c-head "\\(}[ \t]*\\)?\\(if\\|else\\|for\\|[a-z_]*for_?each\\|while\\|do\\|switch\\)\\b"
  "A regular expression for the beginning of an `if' or similar, whose statement may be in the next line.
Names of macros such as `list_for_each' and `TAILQ_FOREACH' match, too.")

(defun c-indent-line ()
  "Indent the line as C code."
  (interactive "*")
  ;; A new file has no lines to follow yet: use tabs only if blocks are indented by whole tabs.
  (let ((indent-tabs-mode (and indent-tabs-mode (>= c-basic-offset tab-width))))
    (indent-code-line 'c-indentation)))

(defun c-indent-region (start end)
  "Indent the lines between START and END as C code."
  (let ((c-region-offset (c-offset-of-text)))
    (indent-lines start end 'c-indent-line)))

(defun c-indentation ()
  "Return the column for the C line that begins at point. Nil means that the line stays as it is."
  (let* ((line (point))
         (c-basic-offset (or c-region-offset (c-offset-of-text line)))
         (state (code-state))
         (open (nth 1 state))
         (next (progn (skip-chars-forward " \t")
                      (if (looking-at "/[/*]") ?\n (following-char))))) ; a comment is no operator
    (cond ((or (nth 3 state) (in-raw-string-p line)) nil)
          ((nth 4 state) (c-comment-indentation))
          ((looking-at c-directive) 0)
          ((c-in-directive-p line)
           (cond ((looking-at "}$")
                  (when open
                    (goto-char open)
                    (current-indentation)))
                 ((eolp)
                  (forward-line -1)
                  (+ (current-indentation) (if (looking-at "[ \t]*#\\|.*{[ \t]*\\\\") c-basic-offset 0)))))
          ((and open (c-bracket-column open)))
          ((and (looking-at "else\\b") (c-matching-if)))
          ((and open (looking-at c-label) (c-first-label open line c-label)))
          ((or (eq next ?}) (and open (looking-at c-label))) (c-block-indentation open))
          (t (goto-char line)
             (forward-comment (- (buffer-size)))
             (cond ((and (null open) (c-back-over-directive)) 0)
                   ((progn (c-backward-to-code) (not (c-after-statement-p open))) (c-continued-column next open))
                   (t (c-statement-column open)))))))

(defun c-statement-column (open)
  "Return the column for a statement in the block that begins at OPEN. Nil means that it stays as it is.
Line up definitions with the one before point, because some people indent them within a namespace."
  (let ((here (point)) (column (c-block-indentation open)))
    (cond ((and open (not (looking-at "namespace\\b\\|extern[ \t]+\"C\"")))
           (+ (or (c-first-label open here "case\\b") column) c-basic-offset))
          ((progn (goto-char here) (bobp)) 0)
          ((not (eq (preceding-char) ?{)) (c-back-to-statement) (current-indentation)))))

(defun c-bracket-column (open)
  "Return the column for lines within the bracket at OPEN, or nil if it begins a block."
  (save-excursion
    (goto-char (1+ open))
    (skip-chars-forward " \t")
    (cond ((not (looking-at "\r?$\\|/[/*]")) (current-column))
          ((not (eq (char-after open) ?{)) (+ (current-indentation) c-basic-offset)))))

(defun c-block-indentation (open)
  "Return the indentation of the statement whose block begins at OPEN, or 0 if that is nil."
  (if (null open)
      0
    (goto-char open)
    (c-back-to-statement)
    (current-indentation)))

(defun c-first-label (open limit label)
  "Return the indentation of the first line in the block at OPEN if it is before LIMIT and matches LABEL."
  (save-excursion
    (goto-char (1+ open))
    (forward-comment (buffer-size))
    (if (and (< (point) limit) (looking-at label)) (current-indentation))))

(defun c-continued-column (next open)
  "Return the column for a line that begins with the character NEXT and continues the code before point.
OPEN is the bracket around it, or nil."
  (let ((operator (c-operator-p next)))
    (if (eq next ?{) (c-back-to-statement) (c-back-to-line))
    (+ (current-indentation)
       (cond ((eq next ?{) 0)
             ((looking-at c-head) c-basic-offset)
             ((not operator) 0)         ; after a line such as `static int' or `template <class T>'
             ((and (eq next ?\") (looking-at "\"")) 0) ; strings that follow each other line up
             ((c-continuation-p open) (if (and (looking-at ": ") (not (memq next '(?, ?:)))) 2 0))
             (t c-basic-offset)))))

(defun c-operator-p (next)
  "Say whether an operator is before point, or is NEXT, the first character of the next line."
  (or (memq (preceding-char) (append "=+-/%&|^<?,\"" nil))
      (memq next (append "=+-*/%&|^<>?,\":." nil))))

(defun c-continuation-p (open)
  "Say whether the line whose text begins at point continues an expression, or a list that does not begin at OPEN."
  (let ((next (following-char)))
    (save-excursion
      (c-backward-to-code)
      (and (not (c-after-statement-p open)) (c-operator-p next)))))

(defun c-matching-if ()
  "Return the indentation of the `if' that the `else' at point belongs to, or nil."
  (save-excursion
    (let ((missing 1))
      (condition-case nil
          (while (and (> missing 0) (not (bobp)))
            (c-backward-to-code)
            (forward-sexp -1)
            (cond ((looking-at "if\\b") (setq missing (1- missing)))
                  ((looking-at "else\\b") (setq missing (1+ missing)))))
        (error nil))
      (if (= missing 0) (current-indentation)))))

(defun c-comment-indentation ()
  "Return the column for the line at point, which is in a comment. Line up stars, and other text with the line above."
  (if (eq (following-char) ?*)
      (progn (search-backward "/*") (1+ (current-column)))
    (beginning-of-line)
    (skip-chars-backward " \t\r\n")
    (beginning-of-line)
    (if (looking-at ".*/\\*+[ \t]*") (goto-char (match-end 0)) (back-to-indentation))
    (current-column)))

;; ---- Going back

(defun c-in-directive-p (line)
  "Say whether the line that begins at LINE continues the line above, which ends in a backslash."
  (eq (char-after (- line (if (eq (char-after (- line 2)) ?\r) 3 2))) ?\\))

(defun c-back-over-directive ()
  "If point is after the beginning of a directive, in the same line or its continuations, go there and return t."
  (let ((here (point)))
    (beginning-of-line)
    (while (c-in-directive-p (point)) (forward-line -1))
    (or (and (< (point) here) (looking-at c-directive))
        (progn (goto-char here) nil))))

(defun c-backward-to-code ()
  "Go back to the end of the code before point, over comments and directives."
  (while (progn (forward-comment (- (buffer-size)))
                (c-back-over-directive))))

(defun c-after-statement-p (open)
  "Say whether point is after a statement or label, or after an item of the list that begins at OPEN."
  (or (bobp)
      (memq (preceding-char) '(?\; ?{ ?} ?\())
      (and (eq (preceding-char) ?:) (save-excursion (back-to-indentation) (looking-at c-label)))
      (and open (eq (preceding-char) ?,) (c-list-p open))))

(defun c-list-p (open)
  "Say whether the brace at OPEN begins a list, not a block."
  (save-excursion
    (goto-char open)
    (or (looking-at "{[ \t\r\n]*\\.")   ; as in (struct a) {.b = 1}
        (progn (c-backward-to-code) (memq (preceding-char) '(?= ?, ?\( ?{ ?\])))
        (progn (c-back-to-statement) (looking-at "\\(typedef[ \t]+\\)?enum\\b")))))

(defun c-back-to-line ()
  "Go back to the first code of the line before point, past brackets of several lines."
  (condition-case nil
      (while (progn (c-backward-to-code)
                    (forward-sexp -1)
                    (skip-chars-backward "^][(){}\"';a-zA-Z0-9_\n")
                    (not (bolp))))
    (error nil))                        ; an opening bracket is before point
  (back-to-indentation))

(defun c-statement-begins-p ()
  "Say whether a statement begins at point. It may belong to a line above that matches `c-head'."
  (save-excursion
    (c-backward-to-code)
    (or (c-after-statement-p nil)
        (progn (c-back-to-line) (looking-at c-head)))))

(defun c-back-to-statement ()
  "Go back to the first line of the statement before or around point."
  (while (not (and (= (current-column) (current-indentation)) (c-statement-begins-p)))
    (c-back-to-line)))

;; ---- Commands

(defun c-beginning-of-function (count)
  "Go back to the first line of a function, COUNT times.
Other definitions that begin in column 0 and have a block count, too."
  (interactive "_p")
  (while (and (> count 0) (search-backward-in-code "{"))
    (c-back-to-statement)
    (if (bolp) (setq count (1- count)))))

(defun c-newline-and-indent ()
  "Start a new line and indent it. Before that, indent this line again, because its text may ask for another column.
Leave it if it is not where an empty line would be: then its file has another style."
  (interactive "*")
  (if (save-excursion
        (back-to-indentation)
        (let ((column (current-column)) (next (following-char)))
          (save-restriction
            (narrow-to-region (point-min) (point))
            (beginning-of-line)
            (and (not (eq next ?}))     ; typing it has indented the line
                 ;; People may type the blank before a comment's star themselves.
                 (memq (c-indentation) (list column (if (eq next ?*) (1- column))))))))
      (save-excursion (c-indent-line)))
  (newline-and-indent))

(defun c-electric-brace (count)
  "Insert the typed character COUNT times. Indent the line if it has no other text."
  (interactive "*p")
  ;; Indent first: `self-insert-command' shows the matching brace for a second.
  (when (save-excursion (skip-chars-backward " \t") (bolp))
    (insert "}")
    (c-indent-line)
    (delete-char -1))
  (self-insert-command count))

(define-keys c-mode-map
  '("\t" c-indent-line "\n" c-newline-and-indent "}" c-electric-brace "\M-\C-a" c-beginning-of-function))
