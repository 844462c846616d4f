;; Programs and shell commands.

(check "the output of a command replaces its input, wherever point is"
       '("a\nb\nrest|" "a\nb\n|rest" "|0:a\nb\nrest")
       (mapcar (lambda (place)
                 (in-text (if (eq place 1) "0:b\na\nrest" "b\na\nrest")
                   (goto-char (if (eq place 'end) (point-max) place))
                   (if (eq place 1)
                       (shell-command-on-region 3 7 "sort" nil t)
                     (shell-command-on-region 1 5 "sort" nil t))
                   (insert "|")
                   (buffer-string)))
               '(end 3 1)))

(check "the input file of a command is private, and is deleted once the command has opened it"
       '("drwx------" "" "text")
       (in-folder
        (let* ((folder default-directory) mode
               (process-environment (cons (concat "TMPDIR=" folder) process-environment))
               (write-region-annotate-functions (list (lambda (start end) (list (cons start "MARK")))))
               (write (symbol-function 'write-region)))
          (fset 'write-region (lambda (&rest arguments)
                                (setq mode (nth 8 (file-attributes (car (directory-files folder t "^tessel")))))
                                (apply write arguments)))
          (unwind-protect
              (in-text "text"
                (call-process-region 1 5 "ls" t t nil folder)
                (list mode (buffer-string)
                      (progn (insert "text") (call-process-region 1 5 "cat" t t) (buffer-string))))
            (fset 'write-region write)))))

(check "a command is not run if the buffer's directory does not exist" '((error error error) "")
       (in-folder
        (put-file "file" "")
        (let ((folder default-directory) (default-directory (concat default-directory "gone/too/")))
          (list (mapcar (lambda (form) (condition-case problem (eval form) (error (car problem))))
                        '((shell-command "echo above > file") (shell-command "echo above > file &")
                          (shell-command-on-region 1 1 "echo above > file")))
                (file-text (concat folder "file"))))))

(check "quitting a command removes its output" "text"
       (in-text "text"
         (condition-case nil
             (let* ((text (current-buffer))
                    (after-change-functions
                     (list (lambda (&rest ignored) (if (eq (current-buffer) text) (signal 'quit nil))))))
               (shell-command-on-region 1 5 "cat" nil t))
           (quit (buffer-string)))))

(check "a TMPDIR that does not exist is ignored" "b"
       (let ((process-environment (cons "TMPDIR=/no/such" process-environment)))
         (in-text "a" (shell-command-on-region 1 2 "tr a b" nil t) (buffer-string))))
