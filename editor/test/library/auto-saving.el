;; Auto-save files, and recovering texts from them.

(defun yes-or-no-p (question) (push question questions) answer)
(defvar questions nil)
(defvar answer t)
(defun short (name) (and name (file-name-nondirectory name)))
(defun own-list ()
  (mapcar (lambda (entry) (cons (short (car entry)) (short (cdr entry)))) (read-auto-save-list auto-save-list-file-name)))

(defmacro after-crash (&rest body)
  "Run BODY in a folder with the file f and its newer auto-save file #f#, both from an earlier run."
  (list 'in-folder
        '(setq default-directory (file-truename default-directory))
        '(put-file "f" "saved\n")
        '(put-file "#f#" "auto-saved\n")
        (list 'let '((folder default-directory) (require-final-newline nil)
                     (auto-save-directory (concat default-directory "own")) auto-save-list-file-name)
              '(begin-auto-save-list)
              (list 'unwind-protect (cons 'progn body)
                    '(dolist (buffer (buffer-list))
                       (when (or (buffer-file-name buffer) (string-match "#" (buffer-name buffer)))
                         (set-buffer buffer)
                         (set-buffer-modified-p nil)
                         (kill-buffer buffer)))))))

(check "the auto-save file of an earlier run stays until it is recovered or deleted"
       '("#f<2>#" "new saved\n" "auto-saved\n" (nil "auto-saved\n"))
       (after-crash
        (find-file "f")
        (insert "new ")
        (do-auto-save t)
        (list (short buffer-auto-save-file-name) (file-text "#f<2>#") (file-text "#f#")
              (progn (save-buffer) (list (file-exists-p "#f<2>#") (file-text "#f#"))))))

(check "reverting offers the auto-saved text only if it exists" '(("saved\n" 1) ("new saved\n" 2))
       (after-crash
        (find-file "f")
        (mapcar (lambda (auto-saving)
                  (insert "new ")
                  (set-buffer-modified-p t) ; as before a save that fails
                  (if auto-saving (do-auto-save t))
                  (setq questions nil)
                  (revert-buffer)
                  (list (buffer-string) (length questions)))
                '(nil t))))

(check "saving does not delete the auto-save file of another editor"
       '("other\n" "new saved\ner" ("#f#" "f"))
       (after-crash
        (delete-file "#f#")
        (find-file "f")
        (insert "new ")
        (put-file "#f#" "other\n")
        (do-auto-save t)
        (set-buffer-modified-p nil)     ; as after undoing all changes
        (goto-char (point-max))
        (insert "er")
        (do-auto-save t)
        (save-buffer)
        (list (file-text "#f#") (file-text "f") (directory-files folder nil "f#?\\'"))))

(check "an auto-save file that the user edits by hand is not overwritten"
       '("hand-written new saved\n" "newer new saved\n")
       (after-crash
        (delete-file "#f#")
        (find-file "f")
        (insert "new ")
        (do-auto-save t)
        (find-file "#f#")
        (insert "hand-written ")
        (save-buffer)
        (find-file "f")
        (goto-char (point-min))
        (insert "newer ")
        (do-auto-save t)
        (save-buffer)
        (list (file-text "#f#") (file-text "f"))))

(check "a recovered text keeps the format of its auto-save file, even if the file is gone"
       '("new auto-saved\n" "MARK\nnew auto-saved\n")
       (after-crash
        (let ((file-formats '((marked "MARK\n" (lambda (start end) (delete-region start (+ start 5)))
                                      (lambda (start end) (list (cons start "MARK\n")))))))
          (put-file "#f#" "MARK\nauto-saved\n")
          (delete-file "f")
          (recover-file "f")
          (insert "new ")
          (save-buffer)
          (list (buffer-string) (let (file-formats) (file-text "f"))))))

(check-t "without a valid `auto-save-directory', the default is used"
         (let ((auto-save-directory nil)) (string-match "/\\.tessel-saves/#f\\." (car (auto-save-names "/f" t)))))

(check "`recover-file' defaults to the visited file; the buffer takes over the auto-save file until it is saved"
       '("auto-saved\n" t "#f#" (("f" . "#f#")) (nil nil) "auto-saved\n")
       (after-crash
        (find-file "f")
        (let ((read-file-name (symbol-function 'read-file-name)))
          (fset 'read-file-name (lambda (prompt directory default) default)) ; as for an empty answer
          (unwind-protect (call-interactively 'recover-file)
            (fset 'read-file-name read-file-name)))
        (list (buffer-string) (buffer-modified-p) (short buffer-auto-save-file-name)
              (own-list)
              (progn (save-buffer) (mapcar 'file-exists-p (list "#f#" auto-save-list-file-name)))
              (file-text "f"))))

(check "auto-save files of discarded texts are removed from the list"
       '(nil nil nil)
       (after-crash
        (mapcar (lambda (give-up)
                  (find-file "f")
                  (insert "new ")
                  (do-auto-save t)
                  (eval give-up)
                  (file-exists-p auto-save-list-file-name))
                '((revert-buffer t t) (kill-buffer nil) (find-alternate-file "other")))))

(check "recovering another editor's text keeps the auto-save file of the replaced text"
       '("auto-saved\n" "mine saved\n")
       (after-crash
        (find-file "f")
        (insert "mine ")
        (do-auto-save t)
        (put-file "#f#" "auto-saved\n")
        (recover-file "f")
        (save-buffer)
        (list (file-text "f") (file-text "#f<2>#"))))

(check "saving a recovered text makes a backup of the old file"
       '("auto-saved\n" "mine saved\n")
       (after-crash
        (find-file "f")
        (insert "mine ")
        (save-buffer)
        (put-file "#f#" "auto-saved\n")
        (recover-file "f")
        (save-buffer)
        (list (file-text "f") (file-text "f~"))))

(check "an auto-save file that a running editor uses is recovered without taking it over"
       "auto-saved\n"
       (after-crash
        (find-file "f")
        (let ((function (symbol-function 'file-locked-p)))
          (fset 'file-locked-p (lambda (file) "somebody"))
          (unwind-protect (recover-file "f")
            (fset 'file-locked-p function)))
        (insert "new ")
        (do-auto-save t)
        (file-text "#f#")))

(check "an error in a hook does not hide the message about a newer auto-save file"
       "Auto save file %s is newer; consider M-x recover-file"
       (after-crash
        (let ((old (symbol-function 'message)) (find-file-hooks '(misspelt)) last)
          (fset 'message (lambda (format &rest arguments) (setq last format)))
          (unwind-protect (find-file "f")
            (fset 'message old))
          last)))

(check "`recover-session' finds the texts that earlier runs have listed, with and without files"
       '((("f" "auto-saved\n") ("#f<2>#" "older\n") ("#%notes#" "typed\n")) 3 ("(No auto-saved files to recover)"))
       (after-crash
        (put-file "#f<2>#" "older\n")
        (call-process "touch" nil nil nil "-d" "now - 2 days" "#f<2>#")
        (put-file "#%notes#" "typed\n")
        (make-directory "own")
        ;; The list of an earlier run that had the same process number, as can happen in containers.
        (put-file (format "own/list-%d-abcdef" (quill-pid))
                  (concat folder "f\n" folder "#f#\n" folder "f\n" folder "#f<2>#\n"
                          "\n" folder "#%notes#\n" folder "gone\n" folder "#gone#\n"))
        (recover-session)
        (list (mapcar (lambda (name) (save-excursion (set-buffer name) (list name (buffer-string))))
                      '("f" "#f<2>#" "#%notes#"))
              ;; The three recovered files are now in the list of this run.
              (length (own-list))
              (let (messages)
                (fset 'saved-message (symbol-function 'message))
                (fset 'message (lambda (format &rest arguments) (push format messages)))
                (unwind-protect (recover-session) (fset 'message (symbol-function 'saved-message)))
                messages))))

(check "of several lost texts of a file, the newest gets the buffer that visits it"
       "newest\n"
       (after-crash
        (call-process "touch" nil nil nil "-d" "now - 2 days" "#f#")
        (put-file "#f<2>#" "newest\n")
        (make-directory "own")
        (put-file "own/list-99999998-abcdef" (concat folder "f\n" folder "#f<2>#\n"))
        (put-file "own/list-99999999-abcdef" (concat folder "f\n" folder "#f#\n"))
        (recover-session)
        (save-excursion (set-buffer "f") (buffer-string))))

(check "`recover-session' does not overwrite this run's auto-save files"
       "long text\n"
       (after-crash
        (make-directory "own")
        (put-file "own/list-99999999-abcdef" (concat folder "f\n" folder "#f#\n"))
        (find-file "g")
        (insert "long text\n")
        (do-auto-save t)
        (erase-buffer)
        (recover-session)
        (file-text "#g#")))

(check "when a buffer gets another file, the list has the auto-save file's actual name"
       '((("g" . "#g#")) (("g" . "#f<2>#")))
       (let ((rename-file (symbol-function 'rename-file)))
         (mapcar (lambda (function)
                   (after-crash
                    (find-file "f")
                    (insert "new ")
                    (do-auto-save t)
                    (fset 'rename-file function)
                    (unwind-protect (set-visited-file-name "g") (fset 'rename-file rename-file))
                    (own-list)))
                 (list rename-file (lambda (old new ok) (signal 'file-error (list "No space" new)))))))

(check "a buffer that gets another file leaves its old auto-save file to others"
       "newer saved\n"
       (after-crash
        (delete-file "#f#")
        (find-file "f")
        (insert "new ")
        (do-auto-save t)
        (set-visited-file-name "g")
        (find-file "f")
        (insert "newer ")
        (do-auto-save t)
        (set-buffer "g")
        (save-buffer)
        (file-text "#f#")))

(check "a lost text on a disk that is not mounted is offered later" "typed\n"
       (after-crash
        (make-directory "own")
        (put-file "own/list-99999999-abcdef" (concat "\n" folder "usb/#notes#\n"))
        (recover-session)
        (make-directory "usb")
        (put-file "usb/#notes#" "typed\n")
        (recover-session)
        (buffer-string)))

(check "the old list stays if this run cannot write its own"
       '("auto-saved\n" t)
       (after-crash
        (make-directory "own")
        (put-file "own/list-99999999-abcdef" (concat "\n" folder "#f#\n"))
        (setq auto-save-list-file-name (concat folder "f/list"))
        (recover-session)
        (list (buffer-string)
              (file-exists-p "own/list-99999999-abcdef"))))

(check "the newest auto-save file is offered"
       "#f#"
       (after-crash
        (put-file "#f<2>#" "older\n")
        (while (not (file-newer-than-file-p "#f#" "#f<2>#")) (put-file "#f#" "auto-saved\n"))
        (short (newer-auto-save-file (concat folder "f")))))

(check "after one lost text was recovered and saved, the next one is offered"
       '("auto-saved\n" "older\n")
       (after-crash
        (put-file "#f<2>#" "older\n")
        (call-process "touch" nil nil nil "-d" "now - 2 days" "#f<2>#")
        (mapcar (lambda (command)
                  (funcall command "f")
                  (save-buffer)
                  (prog1 (buffer-string) (kill-buffer nil)))
                '(recover-file recover-file))))

(check "existing auto-save files are not overwritten until all names are taken; then the oldest is"
       '("own/" "#f<3>#")
       (after-crash
        (make-directory "own")
        (let ((take (lambda (name) (put-file name ""))))
          (mapcar take (auto-save-names (concat folder "f") nil))
          (let ((next (auto-save-file-name-of (concat folder "f"))))
            (mapcar take (auto-save-names (concat folder "f") t))
            (call-process "touch" nil nil nil "-d" "now - 2 days" "#f<3>#")
            (list (substring next (length folder) (+ (length folder) 4))
                  (short (auto-save-file-name-of (concat folder "f"))))))))

(check "the auto-save file is found by every link to the file"
       '(("#f#" "#f#" nil) ("#f#" "#f#" nil) (nil "#g#" "#g#"))
       (mapcar (lambda (name)
                 (after-crash
                  (delete-file "#f#")
                  (put-file "g" "")
                  (make-directory "links")
                  (make-symbolic-link "../f" "links/link")
                  (find-file (or name "links/link"))
                  (insert "new ")
                  (unless name          ; the link gets a new target before the text is saved
                    (make-symbolic-link "../g" (concat folder "links/link") t)
                    (save-buffer)
                    (insert "newer "))
                  (do-auto-save t)
                  (mapcar (lambda (name) (short (newer-auto-save-file (concat folder name)))) '("f" "links/link" "g"))))
               '("f" "links/link" nil)))

(check "a text is auto-saved even if the directory of its file cannot be reached"
       "new saved\n"
       (after-crash
        (make-directory "disk")
        (put-file "disk/f" "saved\n")
        (make-symbolic-link "disk/f" "link")
        (find-file "link")
        (insert "new ")
        (rename-file "disk" "away")
        (make-symbolic-link "disk" "disk") ; a link to itself
        (do-auto-save t)
        (file-text buffer-auto-save-file-name)))

(check "auto-save files that belong to other users are not offered"
       '(nil nil)
       (after-crash
        (make-directory "own")
        (put-file "own/list-99999999-abcdef" (concat folder "f\n" folder "#f#\n"))
        (let ((attributes (symbol-function 'file-attributes)) questions)
          (fset 'file-attributes
                (lambda (name)
                  (let ((list (funcall attributes name)))
                    (if (string-match "#f#" name) (setcar (nthcdr 2 list) (1+ (user-uid))))
                    list)))
          (unwind-protect (list (newer-auto-save-file (concat folder "f")) (progn (recover-session) questions))
            (fset 'file-attributes attributes)))))

(check "saving deletes the auto-save file, even after a change of the major mode"
       '("f")
       (after-crash
        (delete-file "#f#")
        (find-file "f")
        (insert "new ")
        (do-auto-save t)
        (lisp-mode)
        (save-buffer)
        (directory-files folder nil "f#?\\'")))

(check "an auto-saved text that is older than the file is offered as such until the user deletes it"
       '(1 2 2 nil)
       (after-crash
        (make-directory "own")
        (put-file "own/list-99999999-abcdef" (concat folder "f\n" folder "#f#\n"))
        (put-file "f" "saved later\n")
        (let (questions)
          (fset 'yes-or-no-p (lambda (question) (push question questions) (string-match answer question)))
          (unwind-protect
              (list (length (let ((answer "^none")) (recover-session) (lost-texts)))
                    (length questions)
                    (length (let ((answer "^Delete") questions)
                              (recover-session)
                              (or (string-match "older text" (nth 1 questions)) (error "%S" questions))
                              questions))
                    (lost-texts))
            (fset 'yes-or-no-p (lambda (question) (push question questions) answer))))))

(check "an auto-save file that several ended runs have listed is offered once"
       1
       (after-crash
        (make-directory "own")
        (dolist (list '("own/list-99999998-abcdef" "own/list-99999999-abcdef"))
          (put-file list (concat folder "f\n" folder "#f#\n")))
        (let (questions)
          (recover-session)
          (length questions))))

(check "a text that was recovered is not offered again"
       '(nil "more auto-saved\n")
       (after-crash
        (make-directory "own")
        (put-file "own/list-99999999-abcdef" (concat folder "f\n" folder "#f#\n"))
        (recover-file "f")
        (insert "more ")
        (let (questions)
          (recover-session)
          (do-auto-save t)
          (list questions (file-text "#f#")))))

(check "a new file name keeps auto-saving turned off, and turns it on for a buffer without a file"
       '(nil "#h#")
       (after-crash
        (list (progn (find-file "f") (auto-save-mode -1) (write-file "g") buffer-auto-save-file-name)
              (progn (switch-to-buffer "new") (write-file "h") (short buffer-auto-save-file-name)))))

(if (/= (user-uid) 0)                   ; root can write everywhere
    (check "without write access to the file's directory, `auto-save-directory' is used"
           '(t "new")
           (after-crash
            (make-directory "closed")
            (put-file "closed/f" "")
            (set-file-modes "closed" 365)
            (unwind-protect
                (progn (find-file "closed/f")
                       (insert "new")
                       (do-auto-save t)
                       (list (equal (file-name-directory buffer-auto-save-file-name) (concat folder "own/"))
                             (file-text (newer-auto-save-file buffer-file-name))))
              (set-file-modes (concat folder "closed") 493)))))

(check "only a line that calls a function, and maybe its value, are tried-out Lisp" '(t t nil nil nil nil nil)
       (mapcar (lambda (text)
                 (in-text text
                   (lisp-interaction-mode)
                   (search-backward "(")
                   (narrow-to-region (point) (point-max))
                   (tried-out-lisp-p)))
               '("(+ 1 2)" "(+ 1 2)\n3\n" "call Anna\n(+ 1 2)" "(+ 1 2)\n(+ 3 4)" "(defun f () 1)\nf\n" "; (+ 1 2)" "(+ 1 2) 3")))
