;; replace-match, and moving over sets of characters.

(defun replaced (text regexp new &rest options)
  "Replace the first match of REGEXP in TEXT by NEW. Return the result in a buffer and, if it differs, in a string."
  (let* ((case-fold-search t)
         (in-buffer (in-text text
                      (goto-char 1)
                      (re-search-forward regexp)
                      (apply 'replace-match new options)
                      (insert "|")
                      (buffer-substring)))
         (in-string (progn (string-match regexp text)
                           (replace-match new (car options) (nth 1 options) text))))
    (if (equal in-string (apply 'concat (split-at-bar in-buffer)))
        in-buffer
      (list in-buffer in-string))))

(defun split-at-bar (text)
  (string-match "|" text)
  (list (substring text 0 (match-beginning 0)) (substring text (match-end 0))))

(defun check-replacements (rows)
  (while rows
    (check (concat "replacing " (prin1-to-string (car rows))) (car (car rows))
           (apply 'replaced (cdr (car rows))))
    (setq rows (cdr rows))))

(check-replacements
 '(("(baz|)" "(foo)" "foo" "baz")
   ("Baz Q| x" "Foo Bar x" "foo bar" "baz q")
   ("BAZ|" "FOO" "foo" "baz")
   ("baz|" "FOO" "foo" "baz" t)
   ("YZ|" "X" "x" "yz")                 ; a word of one capital counts as upper case
   ("Yz|" "Xx" "xx" "yz")
   ("yz|" "Foo bar" "foo bar" "yz")
   ("a-b-ab-\\|" "ab" "\\(a\\)\\(b\\)" "\\1-\\2-\\&-\\\\")
   ("a\\&b|" "x" "x" "a\\&b" t t)
   ("bA|c" "abc" "\\(a\\)\\(b\\)" "\\2\\u\\1" t)
   ("ABc-Dx|" "abcd" "\\(ab\\)\\(cd\\)" "\\U\\1\\Ec-\\u\\ldx" t)
   ("Foo|" "FOO" "foo" "\\u\\L\\&" t)   ; \u applies to the first character, \L to the others
   ("Foo|" "fOO" "foo" "\\L\\u\\&" t)
   ("fOO|" "Foo" "foo" "\\U\\l\\&" t)
   ("xY|" "a" "a" "\\lXY\\U" t)
   (("aqb|" "a\\qb") "x" "x" "a\\qb")
   (("a|" "\\2a") "a" "\\(a\\)\\|\\(b\\)" "\\2a")
   ("a\\|" "x" "x" "a\\")))

(check "after a plain search there are no groups" '("" "x1")
       (list (in-text "ab"
               (goto-char 1)
               (re-search-forward "\\(a\\)")
               (goto-char 1)
               (search-forward "ab")
               (replace-match "\\1")
               (buffer-substring))
             (progn (store-match-data '(0 1)) (replace-match "x1" nil nil "a"))))

(check "errors of replace-match"
       '("last thing matched was not a buffer" "last thing matched was not a string"
         (args-out-of-range 5 9) (args-out-of-range 2 9) (wrong-type-argument stringp 1))
       (in-text "abc"
         (mapcar '(lambda (row)
                    (store-match-data (eval (car row)))
                    (condition-case error (apply 'replace-match (cdr row))
                      (error (if (eq (car error) 'error) (nth 1 error) error))))
                 '(('(1 2) "x") ((list (copy-marker 1) 2) "x" nil nil "abc")
                   ('(5 9) "x" nil nil "abc") ((list (copy-marker 2) 9) "x") ('(1 2) 1)))))

(check "copying the match may kill its buffer" nil
       (in-text "ab"
         (let ((extent (make-extent 1 3)))
           (set-extent-property extent 'duplicable t)
           (set-extent-property extent 'copy-function '(lambda (&rest ignored) (kill-buffer "in-text"))))
         (goto-char 1)
         (re-search-forward "ab")
         (replace-match "\\u\\&" t)))

(check "a replacement is announced and undone as one change" '(((2 4 1) (2 3)) "a--b" "a+b")
       (in-text "a+b"
         (let* (calls
                (before-change-functions (list '(lambda (from to) (setq calls (cons (list from to) calls)))))
                (after-change-functions
                 (list '(lambda (from to old) (setq calls (cons (list from to old) calls))))))
           (goto-char 1)
           (undo-boundary)
           (re-search-forward "[+]")
           (replace-match "--")
           (list calls (buffer-substring)
                 (progn (primitive-undo 1 buffer-undo-list) (buffer-substring))))))

;; ---- Skipping

(defun skipped (text function &rest args)
  "Return how far FUNCTION with ARGS moves point in TEXT, where \"|\" marks point."
  (in-text text
    (search-backward "|")
    (delete-region (point) (1+ (point)))
    (let* ((start (point)) (distance (apply function args)))
      (if (= (- (point) start) distance) distance (list distance (point))))))

(check "skipping" '(3 1 2 0 2 3 -2 -1 2 3 2 1 -3 0)
       (mapcar '(lambda (args) (apply 'skipped args))
               '(("|abcD" skip-chars-forward "a-z")
                 ("|Dabc" skip-chars-forward "^a-z")
                 ("|abcD" skip-chars-forward "a-z" 3)
                 ("|abcD" skip-chars-forward "a-")
                 ("|--a" skip-chars-forward "\\-")
                 ("|^-^a" skip-chars-forward "\\^\\-")
                 ("abc|" skip-chars-backward "b-c")
                 ("abc|" skip-chars-backward "a-c" 3)
                 ("|ab" skip-chars-forward "a-z" 99)
                 ("|a_b c" skip-syntax-forward "w_")
                 ("|  a" skip-syntax-forward "-")
                 ("|,a" skip-syntax-forward "^w")
                 ("ab1|" skip-syntax-backward "w")
                 ("|ab" skip-chars-forward ""))))
(check "an invalid syntax class" '(error "Invalid syntax designator" ?q)
       (condition-case error (skip-syntax-forward "q") (error error)))
