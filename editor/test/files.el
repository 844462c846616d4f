;; Reading, writing, copying and renaming files, and their attributes.

(defun visit (name)
  (set-buffer (get-buffer-create (concat "visiting " name)))
  (setq buffer-undo-list t)
  (insert-file-contents-internal name t))

(defun outcome (form) (condition-case e (eval form) (error e)))

(defun without-folder (value)
  "Replace the name of the test's directory in VALUE."
  (cond ((consp value) (cons (without-folder (car value)) (without-folder (cdr value))))
        ((and (stringp value) (> (length value) (length default-directory))
              (string-equal (substring value 0 (length default-directory)) default-directory))
         (substring value (length default-directory)))
        (t value)))

;; ---- Reading

(check "a file, or a part of it, is inserted after point"
       '((("f" 6) "a012345b" 2) (("f" 2) "a23b" 2) (("f" 3) "a345b" 2) (("f" 4) "a2345b" 2))
       (in-folder
        (put-file "f" "012345")
        (mapcar '(lambda (range)
                   (in-text "ab"
                     (goto-char 2)
                     (cons (without-folder (apply 'insert-file-contents-internal "f" nil range))
                           (text-and-point))))
                '(nil (2 4) (3) (2 1)))))

(check "replacing keeps the common text at both ends, with its markers"
       '(("abcXYZghi" 3 3 8) ("abc" 0 3 4) ("abcdefghi" 0 3 8) ("" 0 1 1) ("aXbcdefghi" 1 4 9)
         ("ab" 0 3 3))
       (in-folder
        (mapcar '(lambda (text)
                   (put-file "f" text)
                   (in-text "abcdefghi"
                     (goto-char 3)
                     (let* ((m (set-marker (make-marker) 8))
                            (count (nth 1 (insert-file-contents-internal "f" nil nil nil t))))
                       (list (buffer-substring) count (point) (marker-position m)))))
                '("abcXYZghi" "abc" "abcdefghi" "" "aXbcdefghi" "ab"))))

(check "replacing a long text with bytes of all kinds changes only its middle"
       '(t 5 40002)
       (in-folder
        (let ((part (make-string 40000 ?\377)) (new nil))
          (put-file "f" (concat part "_new_" part))
          (in-text (concat part "old" part)
            (goto-char 3)
            (let* ((m (set-marker (make-marker) 40002))
                   (count (nth 1 (insert-file-contents-internal "f" nil nil nil t))))
              (list (string-equal (buffer-substring) (concat part "_new_" part))
                    count (if (> (marker-position m) 40000) 40002)))))))

(check "`after-insert-file-functions' get the inserted length, and can change it"
       '(("f" 9) "-abcdef!" ((7 2)))
       (in-folder
        (put-file "f" "abcdef!")
        (in-text "-"
          (let* (seen (after-insert-file-functions
                       (list '(lambda (length) (setq seen (cons (list length (point)) seen)) nil)
                             '(lambda (length) 9))))
            (list (without-folder (insert-file-contents-internal "f")) (buffer-substring) seen)))))

(check "what cannot be read"
       '((file-error "Opening input file" "no such file or directory" "none")
         (file-error "not a regular file" ".")
         (error "Attempt to visit less than an entire file")
         (wrong-type-argument integerp x)
         (file-error "Setting file position" "invalid argument" "f"))
       (in-folder
        (put-file "f" "")
        (let ((folder (directory-file-name default-directory)))
          (in-text ""
            (mapcar '(lambda (form)
                       (let ((value (outcome form)))
                         (if (equal (nth 2 value) folder)
                             (list 'file-error (nth 1 value) ".")
                           (without-folder value))))
                    '((insert-file-contents-internal "none")
                      (insert-file-contents-internal ".")
                      (insert-file-contents-internal "f" t 0 1)
                      (insert-file-contents-internal "f" nil 'x)
                      (insert-file-contents-internal "f" nil -1)))))))
(check "writing to a pipe without a reader is an error"
       '(file-error "Opening output file" "no such device or address" "pipe")
       (in-folder
        (call-process-internal "mkfifo" nil nil nil (expand-file-name "pipe"))
        (without-folder (outcome '(write-region-internal "x" nil "pipe")))))
(check-t "files of the kernel have no size, but can be read"
         (in-text "" (> (nth 1 (insert-file-contents-internal "/proc/self/status")) 100)))

;; ---- Visiting

(check "a visited file counts as unchanged until another program changes it"
       '((nil t "f" 3) (t t) (t nil nil) t)
       (in-folder
        (put-file "f" "abc")
        (save-excursion
          (visit "f")
          (prog1
              (list (list (buffer-modified-p) (verify-visited-file-modtime (current-buffer))
                          (without-folder buffer-file-name) buffer-saved-size)
                    (progn (insert "x")
                           (list (buffer-modified-p) (verify-visited-file-modtime (current-buffer))))
                    ;; A difference of one second is no change: some file systems only keep even seconds.
                    (let ((time (visited-file-modtime)))
                      (mapcar '(lambda (seconds)
                                 (set-visited-file-modtime (cons (car time) (- (cdr time) seconds)))
                                 (verify-visited-file-modtime (current-buffer)))
                              (if (> (cdr time) 3) '(1 2 3) '(-1 -2 -3))))
                    (progn (clear-visited-file-modtime)
                           (verify-visited-file-modtime (current-buffer))))
            (set-buffer-modified-p nil)
            (kill-buffer (current-buffer))))))

(check "changes by others are noticed within the same second; a new date alone is no change"
       '(t nil t nil nil nil)
       (in-folder
        (save-excursion
          (put-file "f" "abc")
          (visit "f")
          (prog1
              (mapcar '(lambda (change)
                         (eval change)
                         (verify-visited-file-modtime (current-buffer)))
                      '((call-process-internal "touch" nil nil nil "f")
                        (call-process-internal "sh" nil nil nil "-c" "printf xyz >f")
                        (call-process-internal "sh" nil nil nil "-c" "printf abc >f")
                        (progn (delete-file "f") (put-file "f" "xyz"))
                        (put-file "f" "xyz")
                        (put-file "f" "abcd")))
            (kill-buffer (current-buffer))))))

(check "changes by others are noticed even if the old file was dated 1970" '((0 . 0) t nil)
       (in-folder
        (save-excursion
          (put-file "f" "abc")
          (call-process-internal "touch" nil nil nil "-d" "@0" "f")
          (visit "f")
          (prog1 (list (visited-file-modtime) (verify-visited-file-modtime (current-buffer))
                       (progn (put-file "f" "theirs") (verify-visited-file-modtime (current-buffer))))
            (kill-buffer (current-buffer))))))

(check "file-name handlers are asked for the times of files"
       '((file-error "Opening input file" "no such file or directory" "/x:f") (1 . 2) handled)
       (let ((file-name-handler-alist
              '(("^/x:" . (lambda (operation &rest arguments)
                            (cond ((eq operation 'insert-file-contents)
                                   (set-visited-file-modtime '(65535 . 65535))
                                   (list (car arguments) 0))
                                  ((eq operation 'set-buffer-modtime) 'handled)
                                  ((eq operation 'file-exists-p) t)
                                  (t (car arguments))))))))
         (save-excursion
           (let ((error (outcome '(visit "/x:f"))) value)
             (setq buffer-file-name "/x:f")
             (set-visited-file-modtime '(1 . 2))
             (setq value (set-buffer-modtime (current-buffer)))
             (prog1 (list error (visited-file-modtime) value)
               (set-buffer-modified-p nil)
               (kill-buffer (current-buffer)))))))

(check "visiting a file that does not exist signals an error, but the buffer visits it"
       '((file-error "Opening input file" "no such file or directory" "new") "new" nil
         (65535 . 65535) t nil)
       (in-folder
        (save-excursion
          (let ((value (outcome '(visit "new"))))
            (prog1
                (list (without-folder value) (without-folder buffer-file-name) (buffer-modified-p)
                      (visited-file-modtime) (verify-visited-file-modtime (current-buffer))
                      (progn (put-file "new" "") (verify-visited-file-modtime (current-buffer))))
              (kill-buffer (current-buffer)))))))

;; ---- Writing

(check "writing a range, a string or the whole text; appending; annotations"
       '("bc" "text" "abcd" "abcdbc" "<a>bcd[end]" "ab")
       (in-folder
        (in-text "abcd"
          (narrow-to-region 2 4)
          (list (progn (write-region-internal 2 4 "f" nil 'quiet) (file-text "f"))
                (progn (write-region-internal "text" nil "f" nil 'quiet) (file-text "f"))
                (progn (write-region-internal nil nil "f" nil 'quiet) (file-text "f"))
                (progn (write-region-internal 4 2 "f" t 'quiet) (file-text "f"))
                (let ((write-region-annotate-functions
                       '((lambda (start end) (list (cons start "<") (cons end "[end]")))
                         (lambda (start end) (list (cons 2 ">") (cons 3 nil) (cons 9 "behind"))))))
                  (write-region-internal nil nil "f" nil 'quiet)
                  (file-text "f"))
                (let ((write-region-annotate-functions
                       '((lambda (start end)
                           (set-buffer (get-buffer-create "scratch to write"))
                           (insert "ab")
                           nil))))
                  (write-region-internal nil nil "f" nil 'quiet)
                  (if (get-buffer "scratch to write") 'left-over (file-text "f")))))))

(check "carriage returns of hidden lines are written as newlines"
       "a\nb\n"
       (in-folder
        (in-text "a\rb\n"
          (let ((selective-display t)) (write-region-internal nil nil "f" nil 'quiet))
          (file-text "f"))))

;; Each write to /proc/self/comm replaces its whole text.
(check "a text for a file of the kernel is written by one system call"
       '("other\n" "parts\n")
       (list (in-text "oter"
               (goto-char 3)
               (insert "h")             ; moves the gap into the text
               (write-region-internal nil nil "/proc/self/comm")
               (file-text "/proc/self/comm"))
             (in-folder
              (put-file "f" "parts")
              (copy-file "f" "/proc/self/comm" t)
              (file-text "/proc/self/comm"))))

(check "with VISIT, the buffer visits the written file"
       '(("f" nil 4 t) ("g" nil) "f")
       (in-folder
        (save-excursion
          (set-buffer (get-buffer-create "saved"))
          (insert "text")
          (prog1
              (list (progn (write-region-internal nil nil "f" nil t)
                           (list (without-folder buffer-file-name) (buffer-modified-p)
                                 buffer-saved-size (verify-visited-file-modtime (current-buffer))))
                    (progn (insert "x")
                           (write-region-internal nil nil "f" nil "g")
                           (list (without-folder buffer-file-name) (buffer-modified-p)))
                    (progn (write-region-internal nil nil "f" nil t)
                           (without-folder buffer-file-name)))
            (kill-buffer (current-buffer))))))

(check "writing keeps the other names, the owner and the attributes of a file"
       '("new" "-rwxr-x--x" 1 "new" "new" t)
       (in-folder
        (put-file "f" "old")
        (set-file-modes "f" 489)
        (make-symbolic-link "f" "link")
        (put-file "one" "old")
        (add-name-to-file "one" "other")
        (put-file "link" "new")
        (put-file "one" "new")
        (list (file-text "f") (nth 8 (file-attributes "f")) (nth 1 (file-attributes "f"))
              (file-text "link") (file-text "other")
              (equal (directory-files default-directory) '("." ".." "f" "link" "one" "other")))))

(check "what cannot be written"
       '((file-error "Opening output file" "no such file or directory" "none/f")
         (error "IO error writing /dev/full: No space left on device")
         (args-out-of-range 1 9))
       (in-folder
        (in-text "text"
          (mapcar '(lambda (form)
                     (let ((value (without-folder (outcome form))))
                       (if (eq (car value) 'args-out-of-range) '(args-out-of-range 1 9) value)))
                  '((write-region-internal nil nil "none/f" nil 'quiet)
                    (write-region-internal nil nil "/dev/full" nil 'quiet)
                    (write-region-internal 1 9 "f" nil 'quiet))))))

;; ---- Copying, renaming, linking, deleting

(check "a copy has the same permissions and, if wanted, dates; it can go to a directory"
       '("text" "-rwx------" t "text" ("." ".." "f"))
       (in-folder
        (put-file "f" "text")
        (set-file-modes "f" 448)
        (make-directory-internal "d")
        (copy-file "f" "g" nil t)
        (copy-file "f" "d")
        (list (file-text "g") (nth 8 (file-attributes "g"))
              (equal (nth 5 (file-attributes "f")) (nth 5 (file-attributes "g")))
              (file-text "d/f") (directory-files "d"))))

(if (= (user-uid) 0)
    (check "a copy that belongs to another user has no set-user-id bit"
           '("-rwsr-xr-x" "-rwxr-xr-x" "-rwsr-xr-x" ("-rwxr-xr-x" 1234))
           (in-folder
            (put-file "own" "program")
            (put-file "theirs" "program")
            (call-process-internal "chown" nil nil nil "1234" (expand-file-name "theirs"))
            (mapcar '(lambda (name) (set-file-modes name 2541)) '("own" "theirs"))
            (copy-file "own" "copy")
            (copy-file "theirs" "copy of theirs")
            (copy-file "theirs" "backup" 'anew)
            (list (nth 8 (file-attributes "copy")) (nth 8 (file-attributes "copy of theirs"))
                  (nth 8 (file-attributes "theirs"))
                  (list (nth 8 (file-attributes "backup")) (nth 2 (file-attributes "backup")))))))

(check "a file is not replaced by a link to itself"
       '((file-error "Making symbolic link" "file exists" "f" "f")
         (file-error "Making symbolic link" "file exists" "l" "f") "text" "g")
       (in-folder
        (put-file "f" "text")
        (make-symbolic-link "f" "l")
        (add-name-to-file "f" "g")
        (list (without-folder (outcome '(make-symbolic-link "f" "f" t)))
              (without-folder (outcome '(make-symbolic-link "l" "f" t)))
              (file-text "f")
              (progn (make-symbolic-link "g" "f" t) (file-symlink-p "f")))))

(check "existing files are replaced only with permission"
       '((file-already-exists "File already exists" "b")
         (file-already-exists "File already exists" "b")
         (file-already-exists "File already exists" "b")
         (file-already-exists "File already exists" "b")
         "b" ("File %s already exists; copy to it anyway? ") "a"
         (file-error "Input and output files are the same" "b" "b"))
       (in-folder
        (put-file "a" "a")
        (put-file "b" "b")
        (let* (asked (answer nil)
               (same nil)
               (first (append (mapcar '(lambda (function)
                                         (without-folder (outcome (list function "a" "b"))))
                                      '(copy-file rename-file add-name-to-file make-symbolic-link))
                              (list (file-text "b")))))
          (fset 'yes-or-no-p '(lambda (question)
                                (setq asked (list (concat (substring question 0 5) "%s"
                                                          (substring question -36))))
                                t))
          (copy-file "a" "b" 1)
          (setq same (without-folder (outcome '(copy-file "b" "b" t))))
          (append first (list asked (file-text "b")
                              (list (car same) (nth 1 same) (nth 3 same) (nth 4 same)))))))

(check "renaming, further names and links"
       '(("." ".." "b" "c" "d") "text" "text" "b" nil ("." ".." "c") 2
         (file-error "Renaming" "no such file or directory" "none" "x")
         (file-error "Adding new name" "no such file or directory" "none" "b") "text"
         (file-error "Removing old name" "no such file or directory" "none"))
       (in-folder
        (put-file "a" "text")
        (make-directory-internal "d")
        (rename-file "a" "b")
        (add-name-to-file "b" "c")
        (list (directory-files default-directory) (file-text "c")
              (progn (make-symbolic-link "b" "l") (file-text "l")) (file-symlink-p "l")
              (file-symlink-p "b")
              (progn (rename-file "c" "d") (delete-file "l") (directory-files "d"))
              (nth 1 (file-attributes "b"))
              (without-folder (outcome '(rename-file "none" "x")))
              ;; The error leaves the old file "b" as it is.
              (without-folder (outcome '(add-name-to-file "none" "b" t)))
              (file-text "b")
              (without-folder (outcome '(delete-file "none"))))))

(check "a file can move to another disk, with its date; a device keeps its permissions"
       '(nil "text" t t)
       (in-folder
        (put-file "f" "text")
        (call-process-internal "touch" nil nil nil "-d" "2001-02-03" (expand-file-name "f"))
        (let ((other (make-temp-name "/dev/shm/tessel-test-"))
              (time (nth 5 (file-attributes "f")))
              (null-modes (file-modes "/dev/null")))
          (rename-file "f" other)
          (copy-file other "/dev/null" t)
          (prog1 (list (file-exists-p "f") (file-text other)
                       (equal time (nth 5 (file-attributes other)))
                       (equal null-modes (file-modes "/dev/null")))
            (delete-file other)))))

(if (= (user-uid) 0)
    (check "a file that is moved to another disk keeps its owner and permissions"
           '((1234 "-r--r-----") (1234 "-r--r-----") "text")
           (in-folder
            (let ((other (make-temp-name "/dev/shm/tessel-test-")))
              (unwind-protect
                  (append
                   (mapcar '(lambda (name)
                              (put-file name "text")
                              (set-file-modes name 288)
                              (call-process-internal "chown" nil nil nil "1234" (expand-file-name name))
                              (rename-file name other t)
                              (list (nth 2 (file-attributes other)) (nth 8 (file-attributes other))))
                           '("first" "second"))
                   (list (file-text other)))
                (delete-file other))))))

(check "directories are made one by one and deleted when empty"
       '((file-error "Creating directory" "no such file or directory" "a/b")
         (file-error "Creating directory" "file exists" "a")
         (file-error "Removing directory" "directory not empty" "a") nil)
       (in-folder
        (list (without-folder (outcome '(make-directory-internal "a/b")))
              (progn (make-directory-internal "a/")
                     (without-folder (outcome '(make-directory-internal "a"))))
              (progn (put-file "a/f" "") (without-folder (outcome '(delete-directory "a"))))
              (progn (delete-file "a/f") (delete-directory "a/") (file-exists-p "a")))))

;; ---- Attributes

(check "predicates"
       '((t t nil nil t nil) (t nil t t t nil) (t t nil nil t "f") (nil nil nil nil nil "none")
         (nil nil nil nil t nil))
       (in-folder
        (put-file "f" "")
        (make-directory-internal "d")
        (make-symbolic-link "f" "l")
        (make-symbolic-link "none" "n")
        (mapcar '(lambda (name)
                   (list (file-exists-p name) (file-regular-p name) (file-directory-p name)
                         (file-accessible-directory-p name)
                         (and (null (equal name "n")) (file-writable-p name))
                         (file-symlink-p name)))
                '("f" "d/" "l" "n" "new"))))

(check "attributes of a link are its own"
       '("somewhere" ?l nil)
       (in-folder
        (make-symbolic-link "somewhere" "l")
        (let ((facts (file-attributes "l")))
          (list (nth 0 facts) (aref (nth 8 facts) 0) (file-attributes "none")))))

(check "permissions as letters and as a number"
       '(("-rwsr-xr-x" 2541) ("-r-Sr-Sr-T" 3876) ("-r---w---x" 273))
       (in-folder
        (put-file "f" "")
        (mapcar '(lambda (modes)
                   (set-file-modes "f" modes)
                   (list (nth 8 (file-attributes "f")) (file-modes "f")))
                '(2541 3876 273))))

(check "the permissions of new files"
       '(384 "-rw-------" 384)
       (let ((old (default-file-modes)))
         (unwind-protect
             (in-folder
              (set-default-file-modes 384)
              (put-file "f" "")
              (list (default-file-modes) (nth 8 (file-attributes "f")) (default-file-modes)))
           (set-default-file-modes old))))

(check "a missing file is older than any other"
       '(nil t nil)
       (in-folder
        (put-file "f" "")
        (list (file-newer-than-file-p "none" "f") (file-newer-than-file-p "f" "none")
              (file-newer-than-file-p "f" "f"))))

;; ---- Functions of the library

(setq load-path (cons (expand-file-name "../library" (car load-path)) load-path))
(mapcar '(lambda (file) (load file nil t)) '("control" "lists" "files"))
(setq lock-directory nil)

(check "a text is decoded when it is read, and encoded when it is written"
       '(("f" 6) "secret" (marked) nil t "MARK\nsecret!")
       (in-folder
        (put-file "f" "MARK\nsecret")
        (let ((file-formats '((other "OTHER" ignored ignored)
                              (marked "MARK\n" (lambda (start end) (delete-region start (+ start 5)))
                                      (lambda (start end) (list (cons start "MARK\n")))))))
          (save-excursion
            (set-buffer (get-buffer-create "decoded"))
            (setq default-directory (file-truename default-directory))
            (prog1
                (list (without-folder (insert-file-contents "f" t)) (buffer-substring)
                      buffer-file-format (buffer-modified-p)
                      (equal buffer-file-truename buffer-file-name)
                      (progn (goto-char (point-max))
                             (insert "!")
                             (write-region nil nil "f" nil t)
                             (let ((file-formats nil)) (file-text "f"))))
              (kill-buffer "decoded"))))))
