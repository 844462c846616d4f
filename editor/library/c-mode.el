;;; c-mode.el --- major mode for C, C++ and similar languages

(defvar c-mode-map (make-sparse-keymap 'c-mode-map) "Keys of C mode.")
(defvar c-mode-hook nil "Functions that are called when C mode begins.")
(defvar c-basic-offset 4 "*By how many columns blocks are indented, unless the text has another habit.")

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
                    'fill-line-beginning "[ \t]*\\(//+!?\\|/\\*+\\|\\*+\\)?[ \t]*")
  (c-follow-text 0 0))

;; ---- Indentation

(defvar c-continued-offset nil "*By how many columns lines are indented that continue others. Nil: as blocks.")
(defvar c-case-offset 0 "*By how many columns `case' is indented behind `switch'.")
(defvar c-access-offset 0 "*By how many columns `public:' and the like are indented behind `class'.")

(defconst c-habits
  '(;; The first line of a block, unless it is a label.
    (c-basic-offset 2 "^[ \t]*\\([^ \t\n#].*\\)?{[ \t\r\n]*\\(\n ?p[a-z]+:[ \t\r]*\\)?\n.*[^: \t\r\n][ \t\r]*$")
    (c-continued-offset 2 "^[ \t]*[^ \t\n#].*[[(=][ \t\r]*\n")
    (c-case-offset 0 "^[ \t]*switch\\b[^;{]*{[ \t\r\n]*\n[ \t]*case\\b")
    (c-access-offset 0 "^[ \t]*\\(class\\|struct\\)\\b[^;{]*{[ \t\r\n]*\n[ \t]*p[a-z]+[ \t]*:"))
  "Lists (VARIABLE MINIMUM REGEXP).
An example for the value of VARIABLE is the indentation of the last line of a match of REGEXP, relative to the code around
it, unless that is below MINIMUM or above 16.")

(defun c-follow-text (start end)
  "Set the variables in `c-habits' to the first examples in the text. Those without an example keep their values.
The lines between START and END are about to move: they are no examples."
  (save-excursion
    (save-restriction
      (widen)
      (mapc (lambda (habit)
              (let ((offset (c-first-example (nth 1 habit) (nth 2 habit) start end)))
                (if offset (set (make-local-variable (car habit)) offset))))
            c-habits))))

(defun c-first-example (minimum regexp start end)
  "Return the value of the first example for MINIMUM and REGEXP. See `c-habits', and `c-follow-text' for START and END."
  (goto-char (point-min))
  (let (offset)
    (while (and (null offset) (re-search-forward regexp 100000 t))
      (beginning-of-line)               ; the next match may begin here
      (if (or (< (point) start) (>= (point) end))
          (setq offset (c-offset-from (match-beginning 0) minimum))))
    offset))

(defun c-offset-from (start minimum)
  "Return the indentation of the line at point relative to the code around it, which begins at START.
Return nil if that is below MINIMUM or above 16, or if the line is in a comment."
  (let ((column (current-indentation)))
    (and (>= (- column (save-excursion (goto-char start) (current-indentation))) minimum)
         (not (nth 4 (code-state)))
         (let ((offset (- column (c-outer-column start)))) ; this may scan the whole text
           (if (and (>= offset minimum) (<= offset 16)) offset)))))

(defun c-outer-column (start)
  "Return the indentation of START, or that of the line with the bracket that closes the list around point, if deeper.
It is deeper in a piece that was copied from its first letter."
  (save-excursion
    (goto-char (condition-case nil (1- (scan-lists (point) 1 1)) (error start)))
    (skip-chars-backward " \t")
    (max (if (bolp) (current-indentation) 0)
         (progn (goto-char start) (current-indentation)))))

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
  (c-follow-text (point-at-bol) (1+ (point-at-eol)))
  (c-indent-like-text))

(defun c-indent-like-text ()
  "Indent the line by the variables that `c-follow-text' sets."
  ;; A new file has no lines to follow yet: use tabs only if blocks are indented by whole tabs.
  (let ((indent-tabs-mode (and indent-tabs-mode (>= c-basic-offset tab-width))))
    (indent-code-line 'c-indentation)))

(defun c-indent-region (start end)
  "Indent the lines between START and END as C code."
  (c-follow-text 0 0)                   ; there may be no other example than these lines
  (c-follow-text start end)
  (indent-lines start end 'c-indent-like-text))

(defun c-indentation ()
  "Return the column for the C line that begins at point. Nil means that the line stays as it is."
  (let* ((line (point))
         (state (code-state))
         (open (nth 1 state))
         (next (progn (skip-chars-forward " \t")
                      (if (looking-at "/[/*]") ?\n (following-char)))) ; a comment is no operator
         (label (and open (looking-at c-label) (not (c-list-p open)))))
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
          ((and label (c-first-column open line c-label)))
          (label
           (let ((offset (cond ((looking-at "case\\b\\|default\\b") c-case-offset)
                               ((looking-at "p[a-z]+[ \t]*:") c-access-offset)
                               (t 0))))
             (+ (c-block-indentation open) offset)))
          ((eq next ?}) (c-block-indentation open))
          (t (goto-char line)
             (forward-comment (- (buffer-size)))
             (cond ((and (null open) (c-back-over-directive)) 0)
                   ((progn (c-backward-to-code) (not (c-after-statement-p open))) (c-continued-column next open))
                   (t (c-statement-column open)))))))

(defun c-statement-column (open)
  "Return the column for a statement in the block that begins at OPEN. Nil means that it stays as it is.
It lines up with the first one of its block or, outside of blocks and in a namespace, with the one before point."
  (let ((here (point)) (column (c-block-indentation open)))
    (cond ((and open (not (looking-at "namespace\\b\\|extern[ \t]+\"C\"")))
           (let ((first (c-first-column open here "[^#]")))
             (cond ((c-first-column open here "case\\b") (+ first c-basic-offset))
                   ((or (null first) (c-first-column open here c-label)) (+ column c-basic-offset))
                   (t first))))
          ((progn (goto-char here) (bobp)) 0)
          ((not (eq (preceding-char) ?{)) (c-back-to-statement) (current-indentation)))))

(defun c-bracket-column (open)
  "Return the column for the line at point, within the bracket at OPEN. Return nil if a block begins there.
The line lines up with the one above in the bracket or, if it begins an argument, with the last one that does."
  (let* ((closes (memq (following-char) '(?\) ?\])))
         (argument (c-argument-begins-p))
         (above (save-excursion
                  (beginning-of-line)
                  (while (progn (c-back-to-line)
                                (and argument (> (point) open) (not (c-argument-begins-p)))))
                  (if (> (point) open) (current-indentation)))))
    (save-excursion
      (goto-char (1+ open))
      (skip-chars-forward " \t")
      (cond ((not (looking-at "\r?$\\|/[/*]")) (or above (current-column)))
            ((eq (char-after open) ?{) nil)
            (closes (current-indentation))
            (above)
            (t (+ (current-indentation) (or c-continued-offset c-basic-offset)))))))

(defun c-argument-begins-p ()
  "Say whether a statement, or an argument after a comma, begins at point."
  (save-excursion
    (c-backward-to-code)
    (or (eq (preceding-char) ?,) (c-after-statement-p nil))))

(defun c-block-indentation (open)
  "Return the indentation of the statement whose block begins at OPEN, or 0 if that is nil."
  (if (null open)
      0
    (goto-char open)
    (or (and (= (current-column) (current-indentation)) (c-statement-begins-p))
        (c-back-to-line))
    (or (eq (following-char) ?.)        ; the block belongs to a call such as `.map(...)'
        (c-back-to-statement))
    (current-indentation)))

(defun c-first-column (open limit text)
  "Return the indentation of the first code in the bracket at OPEN if it is before LIMIT and matches TEXT."
  (save-excursion
    (goto-char (1+ open))
    (forward-comment (buffer-size))
    (if (and (< (point) limit) (looking-at text)) (current-indentation))))

(defun c-continued-column (next open)
  "Return the column for a line that begins with the character NEXT and continues the code before point.
OPEN is the bracket around it, or nil."
  (let ((operator (c-operator-p next)) (head (c-after-head-p)))
    (cond ((eq next ?{) (c-back-to-statement))
          ((progn (c-back-to-line) (or operator head)))
          ;; The line above is one such as `static int', or it ends a statement without a semicolon.
          (t (while (or (and (c-continuation-p open) (not (c-semicolons-p)))
                        (save-excursion (c-backward-to-code) (c-after-head-p)))
               (c-back-to-line))))
    (+ (current-indentation)
       (cond ((eq next ?{) 0)
             (head c-basic-offset)
             ((not operator) 0)
             ((and (eq next ?\") (looking-at "\"")) 0) ; strings that follow each other line up
             ((c-continuation-p open) (if (and (looking-at ": ") (not (memq next '(?, ?:)))) 2 0))
             (t (or c-continued-offset c-basic-offset))))))

(defun c-semicolons-p ()
  "Say whether statements end in semicolons in this text. People leave them out in JavaScript."
  (save-excursion
    (goto-char (point-min))
    (re-search-forward ";[ \t\r]*$" (+ (point) 100000) t)))

(defun c-after-head-p ()
  "Say whether point is where the statement of an `if' or similar begins."
  (save-excursion
    (and (memq (char-syntax (preceding-char)) '(?w ?\)))
         (condition-case nil
             (progn (forward-sexp -1)
                    (if (eq (following-char) ?\() (forward-sexp -1))
                    (if (looking-at "constexpr[ \t]*(") (forward-sexp -1))
                    (and (looking-at c-head) (not (eq (preceding-char) ?.))))
           (error nil)))))

(defun c-operator-p (next)
  "Say whether an operator is before point, or is NEXT, the first character of the next line."
  (or (and (memq (preceding-char) (append "=+-/%&|^<?:,\"" nil))
           (not (member (buffer-substring (max (- (point) 2) (point-min)) (point)) '("++" "--" "::"))))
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
      (memq (preceding-char) '(?\; ?{ ?} ?\( ?\[))
      (and (eq (preceding-char) ?:) (save-excursion (back-to-indentation) (looking-at c-label)))
      (and open (eq (preceding-char) ?,) (c-list-p open))))

(defun c-list-p (open)
  "Say whether the brace at OPEN begins a list, not a block."
  (save-excursion
    (goto-char open)
    (or (looking-at "{[ \t\r\n]*\\.")   ; as in (struct a) {.b = 1}
        (progn (c-backward-to-code) (memq (preceding-char) '(?= ?, ?\( ?{ ?\[ ?\])))
        (and (eq (preceding-char) ?:) (not (c-after-statement-p nil))) ; as in a = {b: {c: 1}}
        (progn (c-back-to-statement)
               (looking-at (concat "\\(typedef[ \t]+\\)?enum\\b\\|\\(export\\([ \t]+default\\)?\\|import\\|return\\|throw"
                                   "\\|yield\\|const\\|let\\|var\\)[ \t]*{"))))))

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
  "Say whether a statement or an argument begins at point.
A statement may belong to a line above that matches `c-head', or follow a deeper line without a semicolon."
  (let ((next (following-char)) (column (current-column)))
    (save-excursion
      (or (progn (c-backward-to-code) (c-after-statement-p nil))
          (and (eq (preceding-char) ?,)
               (memq (char-after (condition-case nil (scan-lists (point) -1 1) (error (point)))) '(?\( ?\[)))
          (let ((operator (c-operator-p next)))
            (c-back-to-line)
            (or (looking-at c-head) (and (not operator) (> (current-column) column))))))))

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
  (c-follow-text (point-at-bol) (1+ (point-at-eol)))
  (if (save-excursion
        (back-to-indentation)
        (let ((column (current-column)) (next (following-char)))
          (save-restriction
            (narrow-to-region (point-min) (point))
            (beginning-of-line)
            (and (not (eq next ?}))     ; typing it has indented the line
                 ;; People may type the blank before a comment's star themselves.
                 (memq (c-indentation) (list column (if (eq next ?*) (1- column))))))))
      (save-excursion (c-indent-like-text)))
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
