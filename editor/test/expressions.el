;; Balanced expressions, comments, and the state of program text at a position.

;; A table like that of C: /* */ in style a, // up to the end of the line in style b.
(defvar c-table
  (let ((table (copy-syntax-table)))
    (aset table ?/ (logior 1 (lsh (+ 128 64 16 2) 16)))
    (aset table ?* (logior 1 (lsh (+ 32 8) 16)))
    (aset table ?\n (logior 12 (lsh 1 16)))
    (aset table ?\' 7)
    table))
;; A table like that of Lisp: a comment begins with ";", and "'" quotes an expression.
(defvar lisp-table
  (let ((table (copy-syntax-table)))
    (aset table ?\; (logior 11 (lsh 128 16)))
    (aset table ?\n (logior 12 (lsh 2 16)))
    (aset table ?\' 6)
    table))

(defmacro in-code (table text &rest body)
  (list 'in-text text (list 'set-syntax-table table) (cons 'progn body)))

(defun tried (form) (condition-case e (eval form) (error (nth 1 e))))

(check "lists forward and backward"
       '(10 2 5 1 nil "Unbalanced parentheses" nil "Containing expression ends prematurely")
       (in-code lisp-table "(a (b) c) (d"
         (list (scan-lists 1 1 0) (scan-lists 1 1 -1) (scan-lists 2 1 -1) (scan-lists 10 -1 0)
               (scan-lists 14 1 0) (tried '(scan-lists 11 1 0)) (scan-lists 11 1 0 nil t)
               (tried '(scan-lists 7 1 0)))))

(check "expressions: words, strings, quoted characters"
       '(4 9 18 22 nil 19 10 5 1)
       (in-code lisp-table "foo 'bar \"a\\\"b x\" b\\)"
         (list (scan-sexps 1 1) (scan-sexps 1 2) (scan-sexps 1 3) (scan-sexps 1 4) (scan-sexps 1 5)
               (scan-sexps 22 -1) (scan-sexps 22 -2) (scan-sexps 22 -3) (scan-sexps 22 -4))))

(check "many escape characters are counted once" 1
       (in-code lisp-table (make-string 300000 ?\\)
         (scan-sexps (point-max) -1)))

(check "an unfinished string ends with its line, and a quote in a number starts none"
       '((2 6 20 26) (16 9 4 1) (0 nil) (1 nil))
       (in-code c-table "x 'ab\nf(1'000, 'a') 0xA'B y\n"
         (aset (syntax-table) ?\n (logior (aref (syntax-table) ?\n) (lsh 1 24)))
         (aset (syntax-table) ?\' (logior 7 (lsh 1 25)))
         (list (list (scan-sexps 1 1) (scan-sexps 3 1) (scan-sexps 8 1) (scan-sexps 20 1))
               (list (scan-sexps 19 -1) (scan-sexps 13 -1) (scan-sexps 7 -1) (scan-sexps 2 -1))
               (let ((state (parse-partial-sexp 1 7))) (list (car state) (nth 3 state)))
               (let ((state (parse-partial-sexp 1 11))) (list (car state) (nth 3 state))))))

(check "the quote after an escaped digit ends a character" '(12 8 3)
       (in-code c-table "f('a', '\\0')"
         (aset (syntax-table) ?\' (logior 7 (lsh 1 25)))
         (list (scan-sexps 8 1) (scan-sexps 12 -1) (scan-sexps 6 -1))))

(check "delimiters paired with themselves, also doubled and in a list" '(6 12 20 13)
       (in-code lisp-table "$a b$ $$c$$ ($d$ e)"
         (aset (syntax-table) ?$ 8)
         (list (scan-sexps 1 1) (scan-sexps 6 1) (scan-sexps 12 1) (scan-sexps 20 -1))))

(check "comments are skipped if the variable says so" '(6 17 1 11)
       (in-code lisp-table "(a ; )\n ; (\n b c)"
         (list (let ((parse-sexp-ignore-comments nil)) (1- (scan-lists 1 1 0)))
               (let ((parse-sexp-ignore-comments t)) (1- (scan-lists 1 1 0)))
               (let ((parse-sexp-ignore-comments t)) (scan-lists 18 -1 0))
               (scan-lists 18 -1 0))))

(check "a quote in a comment does not hide that a starter is in a string" 1
       (in-code lisp-table "(foo \"a;b\") ; a 5\" disk\n"
         (let ((parse-sexp-ignore-comments t)) (scan-sexps (point-max) -1))))

(check "a comment may contain delimiters of other comments" '((1 2 9) (1 2) (1 2) (1 2 9))
       (let ((parse-sexp-ignore-comments t))
         (mapcar '(lambda (text)
                    (in-code c-table text
                      (let ((position (point-max)) found)
                        (while (setq position (scan-sexps position -1))
                          (setq found (cons position found)))
                        found)))
                 '("f(0)    (/* see http://x */\n // (a)\n)"
                   "f(0) /* http://x */\n"
                   "f(0) // x/*\n /* ( */"
                   "f(0)    'x' /* it's */ /* don't ( */"))))

(defun commented (start count)
  (goto-char start)
  (list (forward-comment count) (point)))

(check "moving over comments of both styles"
       '((t 9) (t 14) (nil 16) (t 16) (t 10) (t 2) (t 1) (nil 17))
       (in-code c-table " /* a */ // b\n x"
         (mapcar '(lambda (args) (apply 'commented args))
                 '((1 1) (9 1) (1 3) (16 0) (15 -1) (9 -1) (2 -5) (17 -1)))))

(check "the second character of a starter does not end the comment" '((t 9) (t 1))
       (in-code c-table "/*/ x */ y" (list (commented 1 1) (commented 9 -1))))

(check "a comment starter in a string does not count" '(t 11)
       (in-code c-table "(x \"/*\" y /* c */" (commented 18 -1)))

(defun state-in (table text &rest args)
  "Return the value of `parse-partial-sexp' for TEXT and the position where it stopped."
  (in-code table text
    (let ((state (apply 'parse-partial-sexp 1 (point-max) args)))
      (append state (list (point))))))

(check "the state in lists, strings and comments, and after an escape character"
       '((1 1 2 ?\" nil nil 0 nil 7) (2 4 5 nil nil nil 0 nil 6) (-1 nil 1 nil nil nil -1 nil 3)
         (0 nil 1 nil t nil 0 nil 7) (0 nil 1 nil t nil 0 t 7) (0 nil nil nil nil t 0 nil 3))
       (list (state-in lisp-table "(a \"b ") (state-in lisp-table "(a (b")
             (state-in lisp-table "a)") (state-in c-table "a /* b") (state-in c-table "a // b")
             (state-in lisp-table "a\\")))

(check "parsing stops at a depth, an expression or a comment"
       '(2 4 7)
       (let ((last (function (lambda (list) (car (reverse list))))))
         (list (funcall last (state-in lisp-table "(a (b)" 1))
               (funcall last (state-in lisp-table "   (b)" nil t))
               (funcall last (state-in c-table "abc /* d */" nil nil nil t)))))

;; Parses TEXT in two parts, for each possible cut. Returns the cuts that give another state than a single parse.
(defun same-in-two-parts (table text)
  (in-code table text
    (let ((whole (parse-partial-sexp 1 (point-max))) (cut 2) different)
      (while (< cut (point-max))
        (let ((state (parse-partial-sexp 1 cut)))
          (setq state (parse-partial-sexp cut (point-max) nil nil state))
          ;; Ignore the minimum depth: the second parse finds only that of its own part.
          (setcar (nthcdr 6 state) (nth 6 whole))
          (or (and (= (car state) (car whole)) (equal (nthcdr 3 state) (nthcdr 3 whole)))
              (setq different (cons cut different)))
          (setq cut (1+ cut))))
      different)))

(check "a state can be resumed, but not between the two characters of a starter" '(nil (8))
       (list (same-in-two-parts lisp-table "(a \"b\\\" (\" c\\( ; (\n (d")
             (same-in-two-parts c-table "a(b); // c (\n \"x")))

(defvar seed 1)
(defun pick (limit)
  "Return a pseudo-random number below LIMIT. Each run gets the same sequence."
  (setq seed (logand (+ (* seed 5129) 12345) 134217727))
  (% (/ seed 64) limit))

(check "a parse that continues from the last one gives the same state as a new one" nil
       (in-code c-table "f(a, \"b\\\\\", '/')\n/* c (\n */ [d] // e\n{\n}\n"
         (let ((steps (many 4000)) wrong)
           (while (and (> steps 0) (null wrong))
             (goto-char (+ 2 (pick (1- (point-max)))))
             (if (= (pick 4) 0)
                 (if (> (point-max) 60)
                     (delete-region (1- (point)) (point))
                   (insert (aref "(){}\"'/*\\\n a" (pick 12)))))
             (if (= (pick 50) 0) (aset (syntax-table) ?a (pick 3)))
             (let ((end (point)))
               ;; The first parse may continue an earlier one. The second starts anew, because it has a target depth.
               ;; That depth is never reached.
               (if (null (equal (parse-partial-sexp 1 end) (parse-partial-sexp 1 end 5000)))
                   (setq wrong (list end (buffer-substring)))))
             (setq steps (1- steps)))
           wrong)))

(check "nesting has a limit" '("Nesting too deep for parser" 99)
       (list (tried '(state-in lisp-table (make-string 100 ?\()))
             (car (state-in lisp-table (make-string 99 ?\()))))

(check "prefix characters belong to the expression after them" '(1 4)
       (in-code lisp-table "''(a) b"
         (list (progn (goto-char 3) (backward-prefix-chars) (point))
               (progn (goto-char 4) (backward-prefix-chars) (point)))))
