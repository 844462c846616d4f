;; What the library adds to the Lisp language and to its environment.

(check "templates of vectors" '([1 2] [a b] [a 1 2 b] [(a b) 3])
       (let ((items '(1 2)))
         (list `[,@items] `[a ,'b] `[a ,@items b] `[(a ,'b) ,(+ 1 2)])))

(check "add-to-list adds only new elements" '((b a) (b a) (b a))
       (let ((some-list '(a)))
         (list (add-to-list 'some-list 'b) (add-to-list 'some-list 'a) some-list)))

(check "save-match-data leaves no markers in the text" '(2 3 (nil nil))
       (in-text "abc"
         (let ((match-data (symbol-function 'match-data)) places)
           (goto-char 1)
           (search-forward "b")
           (unwind-protect
               (progn (fset 'match-data (lambda () (setq places (funcall match-data))))
                      (save-match-data (search-forward "c")))
             (fset 'match-data match-data))
           (list (match-beginning 0) (match-end 0) (mapcar 'marker-buffer places)))))

(check "user variables are those whose documentation begins with a star" '(t t nil nil nil)
       (progn
         (put 'strange-text 'variable-documentation '("a" "b"))
         (put 'strange-place 'variable-documentation '(5 . -5))
         (mapcar 'user-variable-p '(fill-column kill-ring-max last-command strange-text strange-place))))

(check "apropos also lists symbols whose documentation was in a file that is gone" "gone-one\ngone-two\n  Variable: Two.\n"
       (progn
         (defvar gone-one 1)
         (defvar gone-two 2 "Two.")
         (put 'gone-one 'variable-documentation '("/gone.elc" . 5))
         (apropos "^gone-")
         (save-excursion (set-buffer "*Help*") (buffer-string))))

(edits "abbreviations"
       ("a|" (progn (define-global-abbrev "Ab" "first expansion")
                    (abbrev-mode 1)
                    (mapc (lambda (c) (setq last-command-char c) (self-insert-command 1)) "b, AB xab "))
        "first expansion, First Expansion xab |")
       ("x ab|" (progn (abbrev-mode 1) (newline)) "x first expansion\n|")
       ("x ab|" (progn (abbrev-mode 1) (newline-and-indent)) "x first expansion\n|")
       ("x ab|" (progn (abbrev-mode 1) (open-line 1)) "x ab|\n")
       ("ab|" (progn (define-mode-abbrev "ab" "of this mode") (expand-abbrev)) "of this mode|" text-mode)
       ("ab|" (expand-abbrev) "first expansion|" c-mode)
       ("ab|" (progn (define-global-abbrev "ab" "") (expand-abbrev)) "ab|" c-mode))

(check "long options can be abbreviated, and have their value after `='"
       '((("f") "ann") (("f") "ann") (("f") nil) (("--no-init=1" "f") "") (("--no-" "f") ""))
       (mapcar '(lambda (words)
                  (let ((init-file-user ""))
                    (list (command-line-early-options words) init-file-user)))
               '(("-u" "ann" "f") ("--us=ann" "f") ("--no-init" "f") ("--no-init=1" "f") ("--no-" "f"))))

(check "a line number applies to the next file, also after `--'" '((command-line-file "-x" 2) ())
       (let ((command-line-args-left '("--" "-x")) command-line-files-only)
         (list (command-line-call "+2") command-line-args-left)))

(check "lines of help texts are broken between words, and their rest is joined to the next line"
       "one two three four five\nsix seven eight.\nC-a  one two three four\nfive six\nC-b  two"
       (in-text "one two three four five six\nseven eight.\nC-a  one two three four five six\nC-b  two"
         (let ((standard-output (current-buffer)))
           (break-long-help-lines)
           (buffer-string))))
