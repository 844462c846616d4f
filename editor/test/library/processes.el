;; Commands of the shell that work on text.

(check "what a command writes takes the place of its input, wherever point is"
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

(check "nobody else can look into the input of a command, and while that runs nothing is left of it"
       '("drwx------" "")
       (in-folder
        (let* ((folder default-directory) mode
               (process-environment (cons (concat "TMPDIR=" folder) process-environment))
               (write-region-annotate-functions
                (list (lambda (start end)
                        (setq mode (nth 8 (file-attributes (car (directory-files folder t "^tessel")))))
                        nil))))
          (in-text "text"
            (call-process-region 1 5 "ls" t t nil folder)
            (list mode (buffer-string))))))
