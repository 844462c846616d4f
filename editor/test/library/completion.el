(check "names are completed by whole letters" "\321\204"
       (try-completion "" '(("\321\204\320\260") ("\321\204\320\276"))))

(check "file names are completed in their directory; dollars are doubled, and generated files come last"
       '("prog.c" "pay$$x" "dir/sub/" t nil ("prog.c" "prog.c~" "prog.o"))
       (in-folder
        (mapcar (lambda (name) (put-file name "")) '("prog.c" "prog.c~" "prog.o" "pay$x"))
        (make-directory "dir/sub" t)
        (append (mapcar (lambda (text) (read-file-name-internal text nil nil)) '("pr" "pa" "dir/s" "prog.o" "x"))
                (list (sort (read-file-name-internal "pr" nil t) 'string<)))))

(check "the question for an existing file repeats until one is named; an empty answer does not mean the directory"
       '("f" ("File: " "Name a file.  File: " "Name a file.  File: " "There is no x.  File: "))
       (in-folder
        (put-file "f" "")
        (let ((read-from-minibuffer (symbol-function 'read-from-minibuffer))
              (answers (list "" default-directory "x/" "f")) questions)
          (fset 'read-from-minibuffer (lambda (question &rest others) (push question questions) (pop answers)))
          (unwind-protect
              (list (file-name-nondirectory (read-file-name "File: " nil nil t)) (nreverse questions))
            (fset 'read-from-minibuffer read-from-minibuffer)))))

(check "the question for a whole number repeats with an explanation after a wrong answer"
       '(25 ("Minutes: " "Enter a whole number.  Minutes: " "Enter a whole number.  Minutes: "))
       (let ((read-string (symbol-function 'read-string))
             (answers (list "2.5" "" "25")) questions)
         (fset 'read-string (lambda (question) (push question questions) (pop answers)))
         (unwind-protect
             (list (call-interactively (lambda (minutes) (interactive "nMinutes: ") minutes)) (nreverse questions))
           (fset 'read-string read-string))))
