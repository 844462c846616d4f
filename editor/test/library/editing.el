;; The editor's commands on text. A row has the text before, with | where point is, the forms, and the text after.

(defmacro edits (what &rest rows)
  (list 'check-edits what (list 'quote rows)))

(defun check-edits (what rows)
  (dolist (row rows)
    (check-value (format "%s: %S" what (cadr row)) (caddr row)
                 (after-edit (car row) (cadr row) 'fundamental-mode))))

(defun after-edit (text form mode)
  "The text, with point in it, after FORM ran in a buffer of MODE that holds TEXT."
  (save-excursion
    (set-buffer (get-buffer-create "edits"))
    (erase-buffer)
    (funcall mode)
    (insert text)
    (goto-char (point-min))
    (if (search-forward "|" nil t) (delete-char -1))
    (let ((last-command nil))
      (condition-case problem
          (progn (eval form) (insert "|") (buffer-string))
        (error (car problem))))))

(edits "cutting"
       ("ab|c def" (kill-word 1) "ab| def")
       ("ab|c\nx" (kill-line) "ab|\nx")
       ("ab|\nx" (kill-line) "ab|x")
       ("a|b\nc\nd" (kill-line 2) "a|d")
       ("ab c|" (backward-kill-word 1) "ab |")
       ("ab|" (kill-line) end-of-buffer)
       ("(a (b)) |(c d) e" (kill-sexp 1) "(a (b)) | e")
       ("one, two|, three" (zap-to-char 1 ?e) "one, two|e")
       ("a|bc" (progn (kill-region 2 4) (yank) (yank)) "abcbc|")
       ("|x" (progn (kill-new "1") (kill-new "2") (yank) (setq last-command 'yank) (yank-pop 1)) "1|x"))
(edits "exchanging"
       ("abc|d" (transpose-chars) "abdc|")
       ("abcd|" (transpose-chars) "abdc|")
       ("one| two three" (transpose-words 1) "two one| three")
       ("one two.|" (transpose-words 1) "two one|.")
       ("one t|wo three" (transpose-words 1) "two one| three")
       ("one| two three" (transpose-words 2) "two three one|")
       ("|one" (transpose-words 1) error)
       ("one\ntw|o\nthree\n" (transpose-lines 1) "two\none\n|three\n")
       ("(a)| (b c)" (transpose-sexps 1) "(b c) (a)|")
       ("((a) b|)" (transpose-sexps 1) "(b (a)|)"))
(edits "lines and blanks"
       ("a\n\n|\n\nb" (delete-blank-lines) "a\n|\nb")
       ("one\n  t|wo" (delete-indentation) "one |two")
       ("a  |  b" (just-one-space) "a |b")
       ("ab  |cd" (split-line) "ab  |\n    cd")
       ("a|b" (open-line 2) "a|\n\nb"))
(edits "motion"
       ("abc\nde|f\nghij" (progn (next-line 1) (let ((last-command 'next-line)) (previous-line 2))) "ab|c\ndef\nghij")
       ("abcdef\nx\nabcde|f" (progn (previous-line 1) (let ((last-command 'previous-line)) (previous-line 1)))
        "abcde|f\nx\nabcdef")
       ("a\nb|" (next-line 1) end-of-buffer)
       ("a b\nc\n\nd| e\n" (backward-paragraph 1) "a b\nc\n|\nd e\n")
       ("|a\nb\nc" (goto-line 3) "a\nb\n|c"))
(edits "undoing"
       ("a|" (progn (setq buffer-undo-list nil) (insert "b") (undo-boundary) (insert "c") (undo-boundary) (undo 1)) "ab|")
       ("a|" (progn (setq buffer-undo-list nil) (insert "b") (undo-boundary) (undo 1) (undo-boundary) (undo 1)) "a|b"))
(edits "replacing"
       ("|a cat, Cat" (replace-string "cat" "dog") "a dog, Dog|")
       ("|ab12" (replace-regexp "\\([a-z]+\\)\\([0-9]+\\)" "\\2\\1") "12ab|")
       ("|aaa" (replace-regexp "x*" "-") "-a-a-a-|")
       ("|baab" (replace-regexp "a*" "-") "-b-b-|")
       ("|x1\ny\nx2\n" (delete-matching-lines "^x") "|y\n")
       ;; Behind the last newline these patterns match, but there is no line.
       ("|a\n\nb\n\n" (delete-matching-lines "^$") "|a\nb\n")
       ("a\n|b\nc" (delete-matching-lines "$") "a\n|")
       ("|a\n\nb\n" (insert (how-many "^$")) "1 occurrences|a\n\nb\n")
       ("|a\n\nb\n" (progn (occur "$") (set-buffer "*Occur*") (goto-char (point-min)))
        "|3 lines matching \"$\" in buffer edits:\n    1:a\n    2:\n    3:b\n"))

(check "a search that fails ends a keyboard macro" '(error "z#z#z#")
       (save-excursion
         (switch-to-buffer "macro")
         (insert "zzz")
         (goto-char 1)
         (prog1 (list (condition-case e (execute-kbd-macro "\C-sz\r#" 0) (error (car e))) (buffer-string))
           (kill-buffer "macro"))))
(check "filling" "one two three four\nfive six seven eight|\n"
       (after-edit "one two three| four five\nsix seven eight\n"
                   '(progn (setq fill-column 20) (fill-paragraph) (goto-char (1- (point-max))))
                   'text-mode))
(check "Lisp code is indented"
       "(defun f (x)\n  (let ((a 1)\n\t(b 2))\n    (if a\n\tb\n      (foo 1\n\t   2))))|"
       (after-edit "(defun f (x)\n(let ((a 1)\n(b 2))\n(if a\nb\n(foo 1\n2))))|" '(indent-region 1 (point-max))
                   'lisp-mode))
(check "C code is indented"
       "int f(int a,\n      int b)\n{\n    if (a)\n\treturn b;\n    switch (a) {\n    case 1:\n\tb = \"{\";\n    }\n}|"
       (after-edit "int f(int a,\nint b)\n{\nif (a)\nreturn b;\nswitch (a) {\ncase 1:\nb = \"{\";\n}\n}|"
                   '(indent-region 1 (point-max)) 'c-mode))
(check "comments, strings and keywords have faces, and changes renew them"
       '((keyword comment string) (nil nil comment))
       (let (faces)
         (after-edit "if /* x */ \"y\"" 
                     '(let ((look (lambda ()
                                    (mapcar (lambda (place)
                                              (let ((face (get-text-property place 'face)))
                                                (if face (intern (substring (symbol-name face) 10 -5)))))
                                            '(1 6 13)))))
                        (font-lock-mode 1)
                        (push (funcall look) faces)
                        (goto-char 1)
                        (insert "a*/ /*")
                        (delete-region 4 7)
                        (push (funcall look) faces))
                     'c-mode)
         (nreverse faces)))
