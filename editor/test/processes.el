;; Running programs, their environment, and signals.

(defun outcome (form) (condition-case e (eval form) (error e)))
(defun run (program &rest arguments)
  (in-text "" (let ((status (apply 'call-process-internal program nil t nil arguments)))
                (list status (buffer-substring)))))
(defun sh (command) (run "sh" "-c" command))

(check "`call-process' returns the exit status or the signal"
       '(0 3 "kill" "interrupt" "write on a pipe with no one to read it" nil)
       (append (mapcar '(lambda (command) (car (sh command)))
                       '("true" "exit 3" "kill -9 $$" "kill -2 $$" "kill -13 $$"))
               (list (call-process-internal "sh" nil 0 nil "-c" "exit 3"))))

(check "destinations of the output and of error messages"
       '("<out\nerr\n>" "<out\n>" "<out\n>err\n" "<>err\n")
       (in-folder
        (mapcar '(lambda (destination)
                   (in-text "<>"
                     (goto-char 2)
                     (call-process-internal "sh" nil destination nil "-c" "echo out; echo err >&2")
                     (concat (buffer-substring)
                             (if (file-exists-p "errors") (file-text "errors") ""))))
                '(t (t nil) ("in-text" "errors") nil))))

(check "the input comes from a file or is empty"
       '("text" "")
       (in-folder
        (put-file "f" "text")
        (mapcar '(lambda (name) (in-text "" (call-process-internal "cat" name t) (buffer-substring)))
                '("f" nil))))

(check "a program whose directory does not exist runs in that of the editor, with its PWD"
       '("PWD=/old\n" t)
       (let ((own (in-text "" (call-process-internal "readlink" nil t nil (format "/proc/%d/cwd" (quill-pid)))
                           (buffer-substring)))
             (process-environment (cons "PWD=/old" process-environment))
             (default-directory "/none/"))
         (list (in-text "" (call-process-internal "sh" nil t nil "-c" "tr '\\0' '\\n' </proc/$$/environ | grep ^PWD=")
                        (buffer-substring))
               (equal own (in-text "" (call-process-internal "readlink" nil t nil "/proc/self/cwd")
                                   (buffer-substring))))))

(check "what cannot be run, read or written is an error"
       '((file-error "Searching for program" "no such file or directory" "no-such-program")
         (file-error "Opening process input file" "no such file or directory" "/none/f")
         (file-error "Cannot open" "no such file or directory" "/none/f")
         (wrong-type-argument bufferp "no such buffer")
         (wrong-type-argument bufferp symbol)
         (wrong-type-argument stringp 1))
       (mapcar 'outcome
               '((call-process-internal "no-such-program")
                 (call-process-internal "cat" "/none/f")
                 (call-process-internal "cat" nil '(t "/none/f"))
                 (call-process-internal "cat" nil "no such buffer")
                 (call-process-internal "cat" nil 'symbol)
                 (call-process-internal "no-such-program" nil nil nil 1))))

(check "a file that is not a program causes a message in the output"
       '(1 t)
       (in-folder
        (put-file "f" "#!/no/such/program\n")
        (set-file-modes "f" 448)
        (if (file-executable-p "f")
            (let* ((name (expand-file-name "f")) (result (run name)))
              (list (car result) (equal (nth 1 result) (concat "Cant't exec program " name "\n"))))
          '(1 t))))                     ; some machines allow no programs in /tmp

(check "a program gets three descriptors, its own process group, and no blocked signals"
       '(0 "0 1 2 3\nown\n0000000000000000\n")
       (sh "echo $(ls /proc/self/fd); set -- $(sed 's/.*)//' /proc/$$/stat)
            [ $3 = $$ ] && echo own; echo $(sed -n 's/^SigBlk:.//p' /proc/$$/status)"))

(check "the environment is `process-environment'; the first entry for a name counts"
       '(0 "1 / 2 []\n")
       (let ((process-environment (append '("A=1" "A=3" "AB=2" "PWD=/nowhere") process-environment))
             (default-directory "/"))
         (sh "echo $A $(printenv PWD) $AB [$HOMER]")))

(check "getenv finds whole names"
       '("1" "" nil nil)
       (let ((process-environment '("A=1" "A=2" "B=" "CD=3")))
         (mapcar 'getenv '("A" "B" "C" "CDE"))))

(check "a long output arrives complete and in order"
       (list 0 (many 2000000) t)
       (in-text ""
         (let ((status (call-process-internal "sh" nil t nil "-c"
                                              (format "yes 0123456 | head -c %d" (many 2000000)))))
           (list status (buffer-size)
                 (progn (goto-char 1) (null (re-search-forward "[^0-6\n]\\|6[^\n]\\|\n[^0]" nil t)))))))

(check "an error while output is inserted ends the program"
       '((buffer-read-only) t)
       (in-text ""
         (setq buffer-read-only t)
         (let ((error (outcome '(call-process-internal "sh" nil t nil "-c" "echo $$; exec sleep 100"))))
           (setq buffer-read-only nil)
           (list (list (car error)) (null (process-list))))))

(check "signals have names and numbers"
       '(0 -1 (error "Undefined signal name sighup") (wrong-type-argument integerp "1"))
       (mapcar 'outcome '((signal-process (quill-pid) 0) (signal-process 134217727 'SIGHUP)
                          (signal-process (quill-pid) 'sighup) (signal-process "1" 1))))

(check "in batch mode, asynchronous processes and connections are errors"
       '((error "Can't start subprocesses in -batch mode")
         (file-error "Searching for program" "no such file or directory" "no-such-program")
         (error "Specified program for new process is a directory")
         (wrong-type-argument stringp 1)
         (error "Unknown service \"no-such-service\"")
         nil)
       (append (mapcar 'outcome '((start-process-internal "a" nil "cat")
                                  (start-process-internal "a" nil "no-such-program")
                                  (start-process-internal "a" nil "/tmp")
                                  (start-process-internal "a" nil "cat" 1)
                                  (open-network-stream-internal "a" nil "127.0.0.1" "no-such-service")))
               (list (process-list))))

(check "the profiler counts the function that runs"
       '(t nil t nil)
       (progn
         (defun busy (n) (while (> n 0) (setq n (1- n))))
         (start-profiling 100)
         (let ((active (profiling-active-p)) counts)
           (while (null (get-profiling-info)) (busy (many 1000000)))
           (stop-profiling)
           (setq counts (get-profiling-info))
           (prog1 (list active (profiling-active-p) (equal counts (get-profiling-info))
                        (progn (clear-profiling-info) (get-profiling-info))))))) 

;; ---- Functions of the library

(setq load-path (cons (expand-file-name "../library" (file-name-directory (nth 3 command-line-args))) load-path))
(mapcar '(lambda (file) (load file nil t)) '("control" "lists" "messages" "files" "processes"))

(check "the output of a command can replace the region"
       '((0 "abc|CBA" 8) (0 "a|CB" 5) (0 "aBC" 4) (3 "a" 2))
       (let ((process-environment (cons "TMPDIR=/tmp" process-environment)))
         (mapcar '(lambda (arguments)
                    (in-text "abc"
                      (list (apply 'call-process-region arguments) (buffer-substring) (point))))
                 '((1 4 "sh" nil t nil "-c" "printf '|'; tr a-z A-Z | rev")
                   (4 2 "sh" t t nil "-c" "printf '|'; tr a-z A-Z | rev")
                   (2 4 "tr" t t nil "a-z" "A-Z")
                   (2 4 "sh" t nil nil "-c" "exit 3")))))

(check "a region stays when the program cannot be run"
       '((file-error "Searching for program" "no such file or directory" "none") "abc" nil)
       (in-folder
        (let ((process-environment (cons (concat "TMPDIR=" default-directory) process-environment)))
          (in-text "abc"
            (list (outcome '(call-process-region 1 4 "none" t t)) (buffer-substring)
                  (directory-files default-directory nil "tessel"))))))

(check "shell commands write to a buffer or at point"
       '((0 2 "a") "1\n2\n" "a3\n" "atwo" "ATWO")
       (let ((shell-file-name "/bin/sh"))
         (in-text "a"
           (list (list (shell-command "echo 1; echo 2") (point) (buffer-substring))
                 (save-excursion (set-buffer "*Shell Command Output*") (buffer-substring))
                 (progn (shell-command "echo 3" t) (buffer-substring))
                 (progn (delete-region 2 (point-max)) (insert "two") (buffer-substring))
                 (progn (shell-command-on-region 1 5 "tr a-z A-Z" nil t) (buffer-substring))))))
