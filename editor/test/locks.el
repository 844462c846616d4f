;; Lock files. Process 1, which always lives, stands for another editor.

(defmacro with-locks (&rest body)
  "Run BODY in a directory with the locks in locks/, visiting the file f."
  (list 'in-folder
        '(setq default-directory (file-truename default-directory))
        '(make-directory-internal "locks")
        '(put-file "f" "text")
        (list 'let '((lock-directory (expand-file-name "locks"))
                     (superlock-file (expand-file-name "super")))
              (list 'in-text ""
                    '(insert-file-contents-internal "f" t)
                    '(setq buffer-file-truename buffer-file-name)
                    (list 'unwind-protect (cons 'progn body)
                          '(progn (set-buffer "in-text") (set-buffer-modified-p nil)))))))

(defun lock-name ()
  (let ((name (concat default-directory "f")) (i 0))
    (while (< i (length name))
      (if (eq (aref name i) ?/) (aset name i ?!))
      (setq i (1+ i)))
    (concat "locks/" name)))
(defun lock-text () (if (file-exists-p (lock-name)) (file-text (lock-name))))

(check "a lock lasts from the first change to the saving"
       (let ((own (concat (quill-pid) " ")))
         (list nil nil own t "-rw-rw-rw-" nil own nil nil))
       (with-locks
        (list (lock-text) (file-locked-p "f")
              (progn (insert "x") (lock-text))
              (file-locked-p "f") (nth 8 (file-attributes (lock-name)))
              (progn (write-region-internal nil nil "f" nil t) (lock-text))
              (progn (insert "x") (lock-text))
              (progn (set-buffer-modified-p nil) (lock-text))
              (file-exists-p "super"))))

(check "killing a modified buffer removes its lock" '(t nil)
       (with-locks
        (let ((file (expand-file-name "f")))
          (insert "x")
          (list (file-locked-p file)
                (progn (kill-buffer (current-buffer))
                       (get-buffer-create "in-text") ; `with-locks' expects it
                       (file-locked-p file))))))

(check "an error in an annotation function leaves no lock, but a modified buffer keeps its own"
       '(nil t)
       (with-locks
        (let ((write-region-annotate-functions '((lambda (start end) (error "no")))))
          (insert "x")
          (mapcar '(lambda (name)
                     (condition-case nil (write-region-internal 1 2 name nil 'quiet) (error nil))
                     (file-locked-p name))
                  '("g" "f")))))

(defun zombie ()
  "Return the id of a process that has ended, but still exists because its parent does not wait for it."
  (in-text ""
    (call-process-internal "sh" nil t nil "-c" "(: & echo $!; exec sleep 5 >&- 2>&-) & sleep 0.1")
    (buffer-substring)))

(check "locks of ended processes and damaged locks are ignored"
       '(t t t t)
       (mapcar '(lambda (text)
                  (with-locks
                   (put-file (lock-name) text)
                   (insert "x")
                   (file-locked-p "f")))
               (list "99999999 " "" "no number" (zombie))))

(check "a lock that is older than the process with its number is ignored"
       t
       (with-locks
        (put-file (lock-name) "1 ")
        (call-process-internal "touch" nil nil nil "-d" "2001-01-01" (lock-name))
        (insert "x")
        (file-locked-p "f")))

(defun contested (answer)
  "Change f, which process 1 has locked. Return the owner of the lock after that, the text, and the owner before."
  (with-locks
   (put-file (lock-name) "1 and more")
   (fset 'ask-user-about-lock
         '(lambda (file user) (setq owner user) (if (eq answer 'refuse) (error "no") answer)))
   (let (owner)
     (condition-case nil (insert "x") (error nil))
     (list (file-locked-p "f") (buffer-substring) owner))))

(check "another editor's lock can be taken over, ignored or respected"
       (let ((user (user-real-login-name)))
         (list (list t "xtext" user) (list user "xtext" user) (list user "text" user)))
       (mapcar 'contested '(t nil refuse)))

(check "a change of a file that others have changed needs a confirmation"
       '("/f" "text")
       (with-locks
        (fset 'ask-user-about-supersession-threat
              '(lambda (file) (setq asked (substring file -2)) (error "no")))
        (set-visited-file-modtime '(100 . 0))
        (let (asked)
          (condition-case nil (insert "x") (error nil))
          (list asked (buffer-substring)))))

(check "without `lock-directory', no files are locked"
       '(nil (".." ".") t)
       (with-locks
        (let ((lock-directory nil))
          (insert "x")
          (list (file-locked-p "f") (nreverse (directory-files "locks")) (buffer-modified-p)))))
