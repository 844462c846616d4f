;; Directories: listing them, and completing the names in them.

(defmacro in-full-folder (&rest body)
  "Run BODY in a directory with some files."
  (list 'in-folder
        '(mapcar '(lambda (name) (put-file name "")) '("b" "a" "x.o" "x.c" "only.o" "lone" "Foo"))
        '(make-directory-internal "foobar")
        '(make-directory-internal "lib")
        '(make-symbolic-link "lib" "link")
        (cons 'progn body)))

(check "all names, those that match, only files, only directories, full names"
       '(("." ".." "Foo" "a" "b" "foobar" "lib" "link" "lone" "only.o" "x.c" "x.o")
         ("only.o" "x.o") ("Foo" "a" "b") ("." ".." "foobar" "lib" "link") t t 12
         (file-error "Opening directory" "no such file or directory") wrong-type-argument
         invalid-regexp)
       (in-full-folder
        (list (directory-files default-directory)
              (directory-files default-directory nil "\\.o$")
              (directory-files default-directory nil "^[a-zF]o*$" nil t)
              (directory-files default-directory nil nil nil 'directories)
              (equal (directory-files default-directory t "^a$")
                     (list (concat default-directory "a")))
              (equal (directory-files default-directory t)
                     (directory-files (directory-file-name default-directory) t))
              (length (directory-files default-directory nil nil t))
              (condition-case e (directory-files "none") (error (list (car e) (nth 1 e) (nth 2 e))))
              (condition-case e (directory-files "." nil 5) (error (car e)))
              (condition-case e (directory-files "." nil "\\(") (error (car e))))))

(defun complete (name) (file-name-completion name default-directory))

(check "completion returns the common beginning of the names"
       '(nil "lib/" "l" "li" t "x." "foobar/" "Foo" "x.c" "only.o")
       (in-full-folder
        (append (mapcar 'complete '("none" "lib" "l" "li" "a" "x" "f" "F"))
                (let ((completion-ignored-extensions '(".o")))
                  (mapcar 'complete '("x" "on"))))))

(defvar completion-ignore-case nil)
(check "completion can ignore case, and prefers the typed case"
       '("Foo" "foo" "Foo" "lone")
       (in-full-folder
        (let ((completion-ignore-case t)) (mapcar 'complete '("F" "f" "fO" "LO")))))

(defvar completion-regexp-list nil)
(check "a regular expression can restrict completion"
       "x.c"
       (in-full-folder (let ((completion-regexp-list '("c$"))) (complete "x"))))

(check "all completions"
       '(("lib/" "link/" "lone") nil ("x.c" "x.o"))
       (in-full-folder
        (let ((completion-ignored-extensions '(".o")))
          (mapcar '(lambda (name) (sort (file-name-all-completions name default-directory)
                                        'string-lessp))
                  '("l" "none" "x")))))

(check "handlers get the arguments as they are"
       '((directory-files "/x:" nil nil nil) (directory-files "/x:" t "a" nil t)
         (file-name-completion "f" "/x:") (file-name-completion "/x:" "/")
         (file-name-all-completions "f" "/x:") (file-attributes "/x:"))
       (let ((file-name-handler-alist '(("^/x:" . list))))
         (list (directory-files "/x:") (directory-files "/x:" t "a" nil t)
               (file-name-completion "f" "/x:") (file-name-completion "/x:" "/")
               (file-name-all-completions "f" "/x:")
               (let ((inhibit-file-name-operation 'expand-file-name)
                     (inhibit-file-name-handlers '(list)))
                 (file-attributes "/x:")))))
