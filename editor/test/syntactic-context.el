;; The syntactic context of a position: strings, comments, parentheses.

(defvar defun-searches 0)
(defun beginning-of-defun ()
  (setq defun-searches (1+ defun-searches))
  (if (null (re-search-backward "^(" nil t)) (goto-char (point-min))))

;; Comments from /* to */ (style a) and from // to the end of the line (style b).
(defconst like-c (copy-syntax-table))
(aset like-c ?/ (+ 1 (* 65536 (+ 128 64 16 2)))) ; the first character of // and /*, the second of // and */
(aset like-c ?* (+ 1 (* 65536 (+ 32 8))))
(aset like-c ?\n (+ 12 (* 65536 1)))

;; Comments from ; to the end of the line.
(defconst like-lisp (copy-syntax-table))
(aset like-lisp ?\; (+ 11 (* 65536 128)))
(aset like-lisp ?\n (+ 12 (* 65536 8)))

(defun context-letter ()
  (cdr (assq (buffer-syntactic-context)
             '((nil . ".") (string . "s") (comment . "c") (block-comment . "b")))))

(defun contexts ()
  "Return a string with the context letter of each position."
  (let ((result "") (position (point-min)))
    (while (<= position (point-max))
      (goto-char position)
      (setq result (concat result (context-letter)) position (1+ position)))
    result))

(defmacro in-code (table text &rest body)
  (list 'in-text text (list 'set-syntax-table table) (cons 'progn body)))

(check "strings, and comments of both styles"
       '("...sss." "..ssss..." "....bbb....bb." "....bbbbb....")
       (list (in-code like-c "a \"/*\"" (contexts))
             (in-code like-c "a\"\\\"b\" c" (contexts))
             (in-code like-c "a /* */* /**/" (contexts))
             (in-code like-c "a // /*b\nc d" (contexts))))

(check "a comment with a delimiter of one character, and the depth in parentheses outside of strings"
       '("....cccc..." (0 1 2 2 1 0))
       (list (in-code like-lisp "(a ;(b\"\nc)" (contexts))
             (in-code like-lisp "(a(\"(\"))"
               (mapcar '(lambda (p) (goto-char p) (buffer-syntactic-context-depth)) '(1 2 4 7 8 9)))))

(check "later positions need no new search, earlier ones do"
       '(("." "s" "." "s") 2)
       (in-code like-lisp "(a \"b\")\n(c \"d\")\n"
         (setq defun-searches 0)
         (let ((letters (mapcar '(lambda (p) (goto-char p) (context-letter)) '(12 14 11 5))))
           (list letters defun-searches))))

(check "text typed after an unfinished comment belongs to it" '("b" "b")
       (in-code like-c "/* a\n"
         (let ((context-at '(lambda (position) (goto-char position) (context-letter))))
           (funcall context-at (point-max))
           (insert "b\nc\nd\n")
           (mapcar context-at (list (point-max) 7)))))

(check "going backward through many lines gives the same results as going forward" t
       (in-code like-c (apply 'concat (make-list 100 "(a \"b\" /* c\n d */\n // e\n f)\n"))
         (let ((contexts '(lambda (position step)
                            (let (letters)
                              (while (and (> position 0) (<= position (point-max)))
                                (goto-char position)
                                (setq letters (cons (context-letter) letters) position (+ position step)))
                              letters))))
           (equal (funcall contexts 1 3) (nreverse (funcall contexts (- (point-max) (% (1- (point-max)) 3)) -3))))))

(check "the cache is adjusted to changes of the text"
       '("s" "s" "." "s" "c")
       (in-code like-lisp "x\n(a \"bcd\"\ne)"
         (mapcar '(lambda (change) (eval change) (goto-char (- (point-max) 5)) (context-letter))
                 '(nil
                   (progn (goto-char 1) (insert "some text (\n"))      ; in an earlier line
                   (progn (search-backward "\"") (delete-char 1))       ; in the same line
                   (progn (beginning-of-line) (forward-char 3) (insert "\""))
                   (progn (beginning-of-line) (insert ";"))))))

(check "a comment stays one after a part of it was alone accessible" '("." "b" "b" "b" "b")
       (in-code like-c "/* a\nb\nc\nd\ne */"
         (mapcar '(lambda (step) (eval (car step)) (goto-char (nth 1 step)) (context-letter))
                 '(((narrow-to-region 6 8) 7) ((widen) 7)
                   ((narrow-to-region 1 6) 5) ((widen) 12) (nil 8)))))

(check "ranges contain strings without quotes, but comments with delimiters"
       '(("bc" string 1) (";d\n" comment 0) ("e" string 0))
       (in-code like-lisp "(a \"bc\") ;d\n\"e\" f"
         (let (found)
           (syntactically-sectionize
            '(lambda (start end context depth)
               (setq found (cons (list (buffer-substring start end) context depth) found)))
            (point-min) (point-max))
           (nreverse found))))
