;;; c-mode.el --- C and what looks like it

(defvar c-mode-map (make-sparse-keymap 'c-mode-map) "Keys of C mode.")
(defvar c-mode-hook nil "Functions that are called when C mode begins.")
(defvar c-basic-offset 4 "*How many columns a block is indented.")

(defvar c-mode-syntax-table (copy-syntax-table) "Syntax in C mode.")
(mapc (lambda (entry) (modify-syntax-entry (car entry) (cdr entry) c-mode-syntax-table))
      '((?_ . "_") (?\\ . "\\") (?\" . "\"") (?' . "\" n") (?/ . ". 1456") (?* . ". 23") (?\n . "> bs")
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

(defconst c-definition-start
  "^\\(}.*\\|\\(namespace[^;{}\n]*\\|extern[ \t]+\"C\"[ \t]*\\)\n?[ \t]*{.*\\)$"
  "What stands before definitions: the end of another one, or the beginning of a block that holds several.")

(defun c-mode ()
  "Major mode for C and C++ programs. A line is indented by the brackets that are open before it.
\\{c-mode-map}"
  (interactive)
  (begin-major-mode 'c-mode "C" c-mode-map c-mode-syntax-table 'c-mode-hook
                    'indent-line-function 'c-indent-line  'font-lock-keywords c-keywords
                    'definition-start c-definition-start
                    'fill-line-beginning "[ \t]*\\(//+\\|/\\*+\\|\\*+\\)?[ \t]*"))

;; ---- Indentation

(defun c-indent-line ()
  "Indent the line as C code."
  (interactive "*")
  (let ((column (save-excursion (beginning-of-line) (c-indentation))))
    (if column (indent-line-to column))))

(defun c-indentation ()
  "Return the column of the C line that begins at point; nil inside of a string."
  (let* ((here (point))
         (start (save-excursion (beginning-of-defun) (point)))
         (state (save-excursion (parse-partial-sexp start here)))
         (open (nth 1 state)))
    (skip-chars-forward " \t")
    (cond ((nth 3 state) nil)
          ((nth 4 state) (c-comment-indentation))
          ((eq (following-char) ?#) 0)
          ((null open) (if (eq (following-char) ?}) 0 (c-outer-indentation start)))
          ((c-outer-block-p open)
           (if (memq (following-char) '(?\n ?})) 0 (current-indentation)))
          ((not (eq (char-after open) ?{))        ; in parentheses: under the first thing in them
           (goto-char (1+ open))
           (skip-chars-forward " \t")
           (current-column))
          (t (let ((brace (memq (following-char) '(?{ ?})))
                   (label (looking-at "\\(case[ \t(].*\\|default[ \t]*\\|[A-Za-z_]+[ \t]*\\):\\([^:]\\|$\\)"))
                   (closing (eq (following-char) ?})))
               (+ (c-block-indentation open)
                  (if (or closing label) 0 c-basic-offset)
                  (if brace 0 (c-continuation here open))))))))

(defun c-comment-indentation ()
  "Return the column of this line inside of a comment: that of the line above, or under its text."
  (let ((star (eq (following-char) ?*)) (here (point-at-bol)))
    (beginning-of-line)
    (save-excursion
      (skip-chars-backward " \t\n")
      (back-to-indentation)
      (cond ((and star (not (eq (following-char) ?*)))
             (goto-char here)
             (goto-char (c-comment-start))
             (1+ (current-column)))
            ((looking-at "/\\*+[ \t]*")
             (if (= (match-end 0) (point-at-eol)) (forward-char 1) (goto-char (match-end 0)))
             (current-column))
            (t (current-column))))))

(defun c-outer-indentation (start)
  "Return the column of definitions, the first of which begins at START."
  (goto-char start)
  (skip-chars-backward " \t\n")
  (if (eq (preceding-char) ?{) (progn (goto-char start) (current-indentation)) 0))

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
  (unless (bolp)
    (if (eq (preceding-char) ?\)) (forward-sexp -1)))  ; the head may have several lines
  (current-indentation))

(defun c-continuation (here open)
  "Return how much deeper the line at HERE stands because the statement before it has not ended.
OPEN is the brace around both."
  (goto-char here)
  (c-backward-to-code (1+ open))
  (if (or (<= (point) (1+ open)) (memq (preceding-char) '(?\; ?} ?{ ?: ?,)))
      0
    c-basic-offset))

(defun c-backward-to-code (limit)
  "Go back to the end of the code before point, over comments and directives, but not beyond LIMIT."
  (let (start)
    (while (progn (skip-chars-backward " \t\n")
                  (setq start (and (> (point) limit) (or (c-directive-start) (c-comment-start)))))
      (goto-char start))
    (if (< (point) limit) (goto-char limit))))

(defun c-directive-start ()
  "Return where the directive begins that point is in, or nil."
  (save-excursion
    (beginning-of-line)
    (while (and (not (bobp)) (eq (char-after (- (point) 2)) ?\\)) (forward-line -1))
    (if (looking-at "[ \t]*#") (point))))

(defun c-comment-start ()
  "Return where the comment begins that point is in or right behind, or nil."
  (save-excursion
    (when (or (c-in-comment-p) (progn (forward-char -1) (c-in-comment-p)))
      (while (and (re-search-backward "/[/*]" nil 'move) (c-in-comment-p)))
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

(define-keys c-mode-map '("\t" c-indent-line "}" c-electric-brace "\M-\C-a" c-beginning-of-function))

(defun c-electric-brace (count)
  "Insert the character typed, and indent the line if nothing else is in it."
  (interactive "*p")
  (let ((alone (save-excursion (skip-chars-backward " \t") (bolp))))
    (self-insert-command count)
    (if alone (c-indent-line))))
