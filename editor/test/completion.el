;; Completion of names from lists and obarrays.

(check "what all names that begin with the text have in common"
       '("foo" "foo" t nil "Foo" "foo" "f")
       (append (mapcar '(lambda (case) (apply 'try-completion case))
                       '(("fo" (("foo") ("foobar") ("bar"))) ("fo" (("foo"))) ("foo" (("foo")))
                         ("foo" nil)))
               (let ((completion-ignore-case t))
                 (list (try-completion "fo" '(("Foo"))) (try-completion "fo" '(("Foo") ("foo")))))
               (list (try-completion "" '(("foo") ("fun"))))))

(check "names with a blank in front count only when one was typed; patterns and predicates narrow"
       '(("shown") (" hidden") ("ab") ("b"))
       (let ((names '((" hidden") ("shown"))))
         (list (all-completions "" names) (all-completions " " names)
               (let ((completion-regexp-list '("b$"))) (all-completions "a" '(("ab") ("ac"))))
               (all-completions "" '(("a") ("b" . t)) 'cdr))))

(check "a predicate may take the names out of the collection"
       '(("foo") ("fox" "foo"))
       (let ((names (list (list (concat "fo" "o")) (list (concat "fo" "x")))) (table (make-vector 1 0)))
         (intern (concat "fo" "o") table)
         (intern (concat "fo" "x") table)
         (list (all-completions "fo" names '(lambda (element)
                                              (setcar element nil)
                                              (setcdr names nil)
                                              (garbage-collect)
                                              t))
               (all-completions "fo" table '(lambda (symbol)
                                              (aset table 0 0)
                                              (garbage-collect)
                                              t)))))
