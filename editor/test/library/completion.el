;; Completion of file names.

(check "file names are completed in their directory; dollars are doubled, and made files come last"
       '("prog.c" "pay$$x" "dir/sub/" t nil ("prog.c" "prog.c~" "prog.o"))
       (in-folder
        (mapcar (lambda (name) (put-file name "")) '("prog.c" "prog.c~" "prog.o" "pay$x"))
        (make-directory "dir/sub" t)
        (append (mapcar (lambda (text) (read-file-name-internal text nil nil)) '("pr" "pa" "dir/s" "prog.o" "x"))
                (list (sort (read-file-name-internal "pr" nil t) 'string<)))))
