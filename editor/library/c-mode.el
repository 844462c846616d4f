;;; c-mode.el --- C and what looks like it

(defvar c-mode-map (make-sparse-keymap 'c-mode-map) "Keys of C mode.")
(defvar c-mode-hook nil "Functions that are called when C mode begins.")
(defvar c-basic-offset 4 "*How many columns a block is indented.")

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
  "What C mode shows in faces.")

(defconst c-definition-start
  "^\\(}[^{/\n]*\\(//.*\\|/\\*.*\\*/[^{\n]*\\)?\\|\\(namespace[^;{}\n]*\\|extern[ \t]+\"C\"[ \t\r]*\\)\n?[ \t]*{.*\\)$"
  "What stands before definitions: the end of another one, or the beginning of a block that holds several.")

(defun c-mode ()
  "Major mode for C and C++ programs. A line is indented by the brackets that are open before it.
\\{c-mode-map}"
  (interactive)
  (begin-major-mode 'c-mode "C" c-mode-map c-mode-syntax-table 'c-mode-hook
                    'indent-line-function 'c-indent-line  'font-lock-keywords c-keywords
                    'definition-start c-definition-start  'raw-text-start 'c-raw-string-start
                    'fill-line-beginning "[ \t]*\\(//+!?\\|/\\*+\\|\\*+\\)?[ \t]*"))

;; ---- Indentation

(defun c-indent-line ()
  "Indent the line as C code."
  (interactive "*")
  (indent-code-line 'c-indentation))

(defun c-indentation ()
  "Return the column of the C line that begins at point; nil inside of a string."
  (let* ((here (point))
         (found (code-state 'c-between-definitions-p 'c-read))
         (state (nth 0 found))
         (open (nth 1 state))
         (place (nth 2 found)))
    (skip-chars-forward " \t")
    (cond ((nth 3 state) nil)
          ((nth 4 state) (c-comment-indentation))
          ((eq (following-char) ?#) 0)
          ((null open)
           (cond ((eq (following-char) ?}) 0)
                 ((c-continued-list-column here place))
                 ((c-continued-value-column here place))
                 (t (+ (if (looking-at c-list-line) c-basic-offset 0)
                       (c-outer-indentation (nth 1 found))))))
          ((c-outer-block-p open)
           (if (memq (following-char) '(?\r ?\n ?})) 0 (current-indentation)))
          ((c-list-indentation open))
          ((c-continued-list-column here (1+ open)))
          ((and (looking-at "else\\b") (c-matching-if)))
          (t (c-statement-indentation here open)))))

(defun c-between-definitions-p (state place)
  "Say whether a definition ends before point, whose STATE is that of `parse-partial-sexp', or none has begun since PLACE."
  (not (or (nth 1 state) (nth 3 state) (nth 4 state)
           (save-excursion
             (c-backward-to-code place)
             (not (or (= (point) place) (memq (preceding-char) '(?\; ?}))))))))

(defun c-list-indentation (open)
  "Return the column of lines in the parentheses or the list that begin at OPEN; nil if a block begins there."
  (save-excursion
    (goto-char (1+ open))
    (skip-chars-forward " \t")
    (cond ((not (looking-at "\\\\?\r?$\\|/[/*]")) (current-column)) ; under the first thing in them
          ((not (eq (char-after open) ?{)) (+ (current-indentation) c-basic-offset)))))

(defun c-matching-if ()
  "Return the indentation of the `if' that the `else' at point belongs to, or nil."
  (save-excursion
    (let ((missing 1))
      (condition-case nil
          (while (progn
                   (forward-sexp -1)
                   (cond ((c-directive-start))
                         ((looking-at "if\\b") (setq missing (1- missing)))
                         ((looking-at "else\\b") (setq missing (1+ missing))))
                   (and (> missing 0) (not (bobp)))))
        (error nil))
      (if (= missing 0) (current-indentation)))))

;; Raw strings, such as R"(...)", hold any text in any number of lines. Syntax tables know none of them.

(defconst c-raw-string "\\b\\(u8\\|[uUL]\\)?R\"\\([^ ()\\\t\n\"]*\\)("
  "How a raw string begins.")

(defconst c-raw-string-reach 100000
  "A raw string is looked for so many characters back.")

(defun c-raw-string-start ()
  "Return where the raw string begins that point is in, or nil."
  (let ((here (point)) case-fold-search)
    (save-excursion
      (save-restriction
        (widen)
        (narrow-to-region (max (point-min) (- here c-raw-string-reach)) here)
        (when (and (search-backward "R\"" nil t) ; most programs have none, and this finds out soon
                   (progn (end-of-line) (search-backward-in-code c-raw-string)))
          (let ((start (point)))
            (if (not (c-end-of-raw-string here)) start)))))))

(defun c-end-of-raw-string (limit)
  "Go behind the raw string that begins at point, and return non-nil if it ends before LIMIT."
  (looking-at c-raw-string)
  (let ((end (concat ")" (match-string 2) "\"")))
    (goto-char (min limit (match-end 0)))
    (search-forward end limit 'move)))

(defun c-find-raw-string (limit)
  "Say whether a raw string begins before LIMIT that has quotes or several lines. Others read like ordinary ones."
  (let (found)
    (while (and (not found) (re-search-forward c-raw-string limit t))
      (let ((end (concat ")" (match-string 2))))
        (skip-chars-forward "^\"\n")
        (setq found (not (and (eq (following-char) ?\")
                              (string= end (buffer-substring (- (point) (length end)) (point))))))))
    found))

(defvar c-read-from nil
  "Where `c-read' has begun last, if it found no raw string. Who indents a long table has each row read from there.")
(make-variable-buffer-local 'c-read-from)

(defun c-read (from to)
  "Return what `parse-partial-sexp' tells of TO, read from FROM, with raw strings as strings."
  (let (case-fold-search)
    (goto-char (if (and (eq from c-read-from) (eq (car code-cache) (buffer-modified-tick)))
                   (min to (max from (nth 2 code-cache))) ; so far, there was none
                 from))
    (setq c-read-from (if (c-find-raw-string to) nil from))
    (if c-read-from
        (parse-partial-sexp from to)
      (c-read-without-raw-strings (buffer-substring from to) (1- from) (syntax-table)))))

(defun c-read-without-raw-strings (code offset table)
  "Do the work of `c-read' for the text CODE, behind OFFSET characters of its buffer, in a buffer of its own."
  (save-excursion
    (set-buffer (get-buffer-create " *code*"))
    (set-syntax-table table)
    (without-change-hooks
     (let ((known 1) state open)
       (erase-buffer)
       (insert code)
       (goto-char 1)
       (while (and (null open) (re-search-forward c-raw-string nil t))
         (let ((start (match-beginning 0)))
           (setq state (parse-partial-sexp known start nil nil state)
                 known start)
           (if (or (nth 3 state) (nth 4 state))
               (forward-char 1)
             (setq open (not (c-end-of-raw-string (point-max))))
             (insert (prog1 (make-string (- (point) start) ?x) (delete-region start (point)))))))
       (setq state (parse-partial-sexp 1 (point-max)))
       (erase-buffer)
       (if open (setcar (nthcdr 3 state) ?\"))
       (dolist (place (list (nthcdr 1 state) (nthcdr 2 state)))
         (if (car place) (setcar place (+ (car place) offset))))
       state))))

;; Constructor initialisers and declarators go on in further lines.

(defconst c-list-line "[:,]\\([^:]\\|$\\)"
  "How a line begins that has initialisers, or what a class inherits.")

(defconst c-declaration
  "\\([A-Za-z_][A-Za-z0-9_:]*\\(<[^;=(){}]*>\\)?[ \t\r\n*&]+\\)+\\([A-Za-z_][A-Za-z0-9_]*\\)\\([ \t]*=\\)?"
  "Types, the name of the first declarator, and the sign before its value if it has one.")

(defun c-continued-list-column (here limit)
  "Return the column of the line at HERE if it goes on with a list that begins behind LIMIT, else nil.
Point is at the text of the line. Lines are lined up with those above; the second one tells what is listed."
  (save-excursion
    (let ((closing (eq (following-char) ?})) before)
      (goto-char here)
      (c-backward-to-code limit)
      (if (and (eq (preceding-char) ?,) (not closing))
          (condition-case nil
              (progn
                (while (null (setq before (progn (forward-sexp -1) (c-list-start limit)))))
                (cond ((eq before ?,) (current-indentation))
                      ((eq before ?:) (current-column))
                      ((or (not (looking-at c-declaration)) (c-enumeration-p (1- limit))) nil)
                      ((match-beginning 4)
                       (goto-char (match-beginning 3))
                       (skip-chars-backward "*&")
                       (current-column))
                      (t (+ (current-indentation) c-basic-offset))))
            (error nil))))))

(defun c-enumeration-p (open)
  "Say whether the names of an enumeration begin at OPEN: what stands behind one is no declarator."
  (and (eq (char-after open) ?{)
       (save-excursion
         (goto-char open)
         (skip-chars-backward " \t\r\n")
         (beginning-of-line)
         (looking-at "[ \t]*\\(typedef[ \t]+\\)?enum\\b"))))

(defun c-continued-value-column (here limit)
  "Return the column of the line at HERE, outside of blocks, if it goes on with a macro or a value; else nil.
Point is at the text of the line."
  (save-excursion
    (let ((brace (eq (following-char) ?{)) (string (eq (following-char) ?\")))
      (goto-char here)
      (cond ((c-continued-directive-p)
             (forward-line -1)
             (+ (current-indentation) (if (looking-at "[ \t]*#") c-basic-offset 0)))
            ((progn (c-backward-to-code limit) (or brace (<= (point) limit))) nil)
            ((eq (preceding-char) ?=) (+ (current-indentation) c-basic-offset))
            ((not (memq (preceding-char) '(?\" ?+ ?- ?\|))) nil)
            ((> (current-indentation) 0) (current-indentation))
            ((or string (not (eq (preceding-char) ?\"))) c-basic-offset)))))

(defun c-list-start (limit)
  "Go back over operators. If a list begins there, or one of its lines, return what stands before, a `;' at LIMIT."
  (let ((start (point)))
    (while (progn (c-backward-to-code limit)
                  (/= (skip-chars-backward "-+*/%&|^~!=<>.?") 0))
      (setq start (point)))
    (prog1 (cond ((or (<= (point) limit) (memq (preceding-char) '(?\; ?{ ?}))) ?\;)
                 ((eq (preceding-char) ?,)
                  (if (< (point) (save-excursion (goto-char start) (point-at-bol))) ?,))
                 ((eq (preceding-char) ?:) ; behind the head of a function or class
                  (forward-char -1)
                  (skip-chars-backward " \t")
                  (if (or (bolp) (eq (preceding-char) ?\))) ?:)))
      (goto-char start))))

(defun c-statement-indentation (here open)
  "Return the column of the line at HERE, whose text is at point, in the block with the brace at OPEN."
  (let ((brace (memq (following-char) '(?{ ?})))
        (closing (eq (following-char) ?}))
        (label (and (not (looking-at "\\(enum\\|struct\\|class\\)\\b")) ; without a name, but with a type
                    (looking-at "\\(case[ \t(].*\\|default[ \t]*\\|[A-Za-z_]+[ \t]*\\):\\([^:]\\|$\\)")))
        head)
    (goto-char here)
    (c-backward-to-code (1+ open))
    (setq head (c-head-indentation (1+ open)))
    (cond ((and head (not closing)) (if brace head (+ head c-basic-offset)))
          (t (+ (code-block-column open 'c-block-indentation)
                (if (or closing label) 0 c-basic-offset)
                (if (or brace (c-after-statement-p (1+ open))) 0 c-basic-offset))))))

(defun c-head-indentation (limit)
  "Return the indentation of the statement whose head, such as if (...), ends at point; nil if none does."
  (save-excursion
    (let ((keywords "\\(else\\|do\\)\\b") end)
      (when (eq (preceding-char) ?\))
        (c-back-over-parentheses)
        (skip-chars-backward " \t\r\n" limit)
        (setq keywords "\\(if\\|constexpr\\|for\\|while\\|switch\\)\\b"))
      (setq end (point))
      (skip-chars-backward "A-Za-z0-9_" limit)
      (if (and (looking-at keywords) (= (match-end 0) end)) (current-indentation)))))

(defun c-comment-indentation ()
  "Return the column of this line inside of a comment: that of the line above, or under its text."
  (let ((star (eq (following-char) ?*)) (here (point-at-bol)))
    (beginning-of-line)
    (save-excursion
      (skip-chars-backward " \t\r\n")
      (back-to-indentation)
      (cond ((and star (not (eq (following-char) ?*)))
             (goto-char here)
             (goto-char (c-comment-start))
             (1+ (current-column)))
            ((looking-at "/\\*+[ \t\r]*")
             (if (= (match-end 0) (point-at-eol)) (forward-char 1) (goto-char (match-end 0)))
             (current-column))
            (t (current-column))))))

(defun c-outer-indentation (start)
  "Return the column of definitions, the first of which begins at START, or at point if a block ends above."
  (beginning-of-line)
  (skip-chars-backward " \t\r\n")
  (beginning-of-line)
  (if (eq (following-char) ?})
      0
    (goto-char start)
    (skip-chars-backward " \t\r\n")
    (if (eq (preceding-char) ?{) (progn (goto-char start) (current-indentation)) 0)))

(defun c-outer-block-p (open)
  "Say whether the brace at OPEN begins a block of definitions. People indent these, or don't: the first one decides."
  (save-excursion
    (goto-char (1+ open))
    (let ((end (point)))
      (beginning-of-line)
      (if (looking-at "{") (forward-line -1))
      (and (looking-at c-definition-start) (<= end (match-end 0))))))

(defun c-block-indentation (open)
  "Return the column of the line that the block with the brace at OPEN belongs to."
  (goto-char open)
  (skip-chars-backward " \t")
  (unless (bolp)                        ; the head may have several lines
    (c-back-over-parameters)
    (or (memq (preceding-char) '(?= ?, ?\( ?{ ?\])) (c-back-over-list)))
  (current-indentation))

(defun c-back-over-parameters ()
  "If parameters end before point, or before words such as `const' and `noexcept', go to where they begin."
  (let ((here (point)))
    (skip-chars-backward "-A-Za-z0-9_:<>*& \t")
    (if (eq (preceding-char) ?\)) (c-back-over-parentheses) (goto-char here))))

(defun c-back-over-parentheses ()
  "Go back over the parentheses that end before point, if they have a beginning."
  (condition-case nil
      (forward-sexp -1)
    (error nil)))

(defun c-back-over-list ()
  "Go from constructor initialisers, or from what a class inherits, to the line that these belong to."
  (let ((here (point)) (limit (or (c-directive-start) (point-min))) before end)
    (if (save-excursion
          (back-to-indentation)
          (or (looking-at c-list-line)
              (progn (c-backward-to-code limit) (eq (preceding-char) ?,))))
        (condition-case nil
            (progn
              (while (memq before '(nil ?,))
                (setq end (point))
                (forward-sexp -1)
                (if (and (eq (following-char) ?{) (search-forward "\n" end t))
                    (error "A table"))  ; it may have thousands of rows
                (setq before (c-list-start limit)))
              (cond ((eq before ?:)
                     (c-backward-to-code limit)
                     (forward-char -1)
                     (c-backward-to-code limit)
                     (c-back-over-parameters))
                    ((not (looking-at "\\(template\\|class\\|struct\\|enum\\)\\b")) (goto-char here))))
          (error (goto-char here))))))

(defun c-after-statement-p (start)
  "Say whether a statement ends at point, or the block that begins at START has none yet.
Templates and attributes that have a line of their own stand before a statement like one."
  (or (<= (point) start)
      (memq (preceding-char) '(?\; ?} ?{ ?: ?,))
      (let ((here (point)))
        (save-excursion
          (back-to-indentation)
          (and (looking-at "template\\b.*>\\|\\[\\[.*\\]\\]") (= (match-end 0) here))))))

(defun c-backward-to-code (limit)
  "Go back to the end of the code before point, over comments and directives, but not beyond LIMIT."
  (let (start)
    (while (progn (skip-chars-backward " \t\r\n")
                  (setq start (and (> (point) limit) (or (c-directive-start) (c-comment-start)))))
      (goto-char start))
    (if (< (point) limit) (goto-char limit))))

(defun c-continued-directive-p ()
  "Say whether the line above the one that begins at point ends in a backslash, and so belongs to the same directive."
  (let ((end (1- (point))))
    (eq (char-before (if (eq (char-before end) ?\r) (1- end) end)) ?\\)))

(defun c-directive-start ()
  "Return where the directive begins that point is in, or nil."
  (save-excursion
    (beginning-of-line)
    (while (c-continued-directive-p) (forward-line -1))
    (if (looking-at "[ \t]*#") (point))))

(defun c-comment-start ()
  "Return where the comment begins that point is in or right behind, or nil."
  (save-excursion
    (when (or (c-in-comment-p) (progn (forward-char -1) (c-in-comment-p)))
      (while (and (re-search-backward "/[/*]" nil 'move) (c-in-comment-p)))
      (skip-chars-backward "/")         ; there may be three of them
      (point))))

(defun c-in-comment-p ()
  "Say whether point is in a comment."
  (memq (buffer-syntactic-context) '(comment block-comment)))

;; ---- Functions

(defun c-beginning-of-function (count)
  "Go back to the first line of a function or of anything else that has a block, COUNT times."
  (interactive "_p")
  (while (> count 0)
    (let ((here (point)) (more t) found)
      (while (and more (null found))
        (setq more (beginning-of-defun)
              found (save-excursion (c-last-function here))))
      (if found (goto-char found)))
    (setq count (1- count))))

(defun c-last-function (limit)
  "Return the beginning of the last thing with a block that begins between point and LIMIT, or nil."
  (let (start found)
    (condition-case nil
        (while (progn (c-forward-to-code) (< (point) limit))
          (setq start (point))
          (while (progn (forward-sexp 1) (not (or (eobp) (eq (preceding-char) ?}) (looking-at "[ \t]*;")))))
          (if (eq (preceding-char) ?}) (setq found start))
          (skip-chars-forward " \t;"))
      ;; The block around the functions ends, or the one that begins here has no end yet.
      (error (if (looking-at "[ \t\n]*{") (setq found start))))
    found))

(defun c-forward-to-code ()
  "Go forward over blanks, comments and directives."
  (while (progn (forward-comment (buffer-size))
                (eq (following-char) ?#))
    (while (progn (end-of-line) (and (eq (preceding-char) ?\\) (not (eobp))))
      (forward-line 1))))

(define-keys c-mode-map
  '("\t" c-indent-line "\n" c-newline-and-indent "}" c-electric-brace "\M-\C-a" c-beginning-of-function))

(defun c-newline-and-indent ()
  "Indent this line, now that it tells what it is, and begin a new one.
A line that stands elsewhere than an empty one would stays there: somebody wanted it so."
  (interactive "*")
  (if (save-excursion
        (back-to-indentation)
        (or (eq (following-char) ?*)    ; in comments, people type the blank before it
            (save-restriction
              (narrow-to-region (point-min) (point))
              (eq (current-column) (progn (beginning-of-line) (c-indentation))))))
      (save-excursion (c-indent-line)))
  (newline-and-indent))

(defun c-electric-brace (count)
  "Insert the character typed, and indent the line if nothing else is in it."
  (interactive "*p")
  (let ((alone (save-excursion (skip-chars-backward " \t") (bolp))))
    (self-insert-command count)
    (if alone (c-indent-line))))
