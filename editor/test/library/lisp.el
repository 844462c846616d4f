;; What the library adds to the Lisp language and to its environment.

(check "templates of vectors" '([1 2] [a b] [a 1 2 b] [(a b) 3])
       (let ((items '(1 2)))
         (list `[,@items] `[a ,'b] `[a ,@items b] `[(a ,'b) ,(+ 1 2)])))

(check "lists grow by what is not in them yet" '((b a) (b a) (b a))
       (let ((some-list '(a)))
         (list (add-to-list 'some-list 'b) (add-to-list 'some-list 'a) some-list)))

(edits "abbreviations"
       ("a|" (progn (define-global-abbrev "Ab" "first expansion")
                    (abbrev-mode 1)
                    (mapc (lambda (c) (setq last-command-char c) (self-insert-command 1)) "b, AB xab "))
        "first expansion, First Expansion xab |")
       ("ab|" (progn (define-mode-abbrev "ab" "of this mode") (expand-abbrev)) "of this mode|" text-mode)
       ("ab|" (expand-abbrev) "first expansion|" c-mode)
       ("ab|" (progn (define-global-abbrev "ab" "") (expand-abbrev)) "ab|" c-mode))
