;; Visiting and saving files.

(defmacro in-visited-file (text &rest body)
  "Run BODY in a folder, in the buffer that visits the file f there, which holds TEXT."
  (list 'in-folder
        '(setq default-directory (file-truename default-directory))
        (list 'put-file "f" text)
        (list 'let '((folder default-directory) (answers nil) (questions nil) (make-backup-files t)
                     (require-final-newline nil))
              '(set-buffer (find-file-noselect "f"))
              (list 'unwind-protect (cons 'progn body)
                    '(dolist (buffer (buffer-list))
                       (when (string-match "\\`/tmp/tessel-test-" (or (buffer-file-name buffer) ""))
                         (set-buffer buffer)
                         (set-buffer-modified-p nil)
                         (kill-buffer buffer)))
                    '(setq default-directory folder)))))

(defun yes-or-no-p (question)
  "Note QUESTION, and return the next element of `answers'. A list is evaluated first, and means yes."
  (push question questions)
  (let ((answer (pop answers)))
    (if (consp answer) (eval answer))
    answer))

(defun files () (directory-files folder nil "[^.]"))
(defun outcome (form) (condition-case e (eval form) (error (error-message-string e))))
(defun short (name) (and name (file-name-nondirectory name)))
(defun type (text) (goto-char (point-max)) (insert text))

(check "another file name changes the buffer's name, mode, auto-save file and permission, and releases the lock"
       '(("f" "#f#" fundamental-mode nil) ("g.c" "#g.c#" c-mode nil nil) "oldnew" fundamental-mode text-mode)
       (in-visited-file "old"
         (let ((lock-directory folder) (superlock-file (concat folder "superlock")))
           (list (list (buffer-name) (short buffer-auto-save-file-name) major-mode buffer-read-only)
                 (progn (type "new")
                        (setq buffer-read-only t)
                        (write-file "g.c")
                        (list (buffer-name) (short buffer-auto-save-file-name) major-mode buffer-read-only
                              (file-locked-p (concat folder "f"))))
                 (file-text "g.c")
                 ;; A text from *scratch* leaves Lisp interaction mode when it gets a file.
                 (progn (lisp-interaction-mode) (write-file "h") major-mode)
                 (save-excursion        ; but other modes stay
                   (set-buffer (get-buffer-create "notes"))
                   (text-mode)
                   (write-file "i")
                   (prog1 major-mode (kill-buffer (current-buffer))))))))

(check "every command asks before it replaces an existing file"
       '(("old" "Canceled") ("old" "Canceled") ("old" "Canceled") ("theirs" "Not saved; C-x C-w saves the text under another name"))
       (mapcar (lambda (way)
                 (in-visited-file "old"
                   (make-directory "d")
                   (put-file "d/g" "old")
                   (list (prog1 (let ((message (outcome way))) (setq way message) (file-text (concat folder "d/g"))))
                         way)))
               (list '(write-file "d/g")
                     '(progn (set-visited-file-name "g") (write-file "d"))
                     '(progn (set-buffer (get-buffer-create "g"))
                             (setq default-directory folder)
                             (insert "new")
                             (unwind-protect (write-file "d/") (set-buffer-modified-p nil) (kill-buffer "g")))
                     '(progn (delete-file "d/g")
                             (find-file "d/g")
                             (type "new")
                             (put-file "g" "theirs")
                             (save-buffer)))))

(check "a buffer keeps its changes when the file that should replace them cannot be read"
       '(("oldnew" t "File FILE cannot be read") ("oldnew" t "DIRECTORY is a directory"))
       (mapcar (lambda (form)
                 (in-visited-file "old"
                   (type "new")
                   (delete-file "f")
                   (setq answers '(t t))
                   (let ((message (outcome form)))
                     (set-buffer "f")
                     (list (buffer-string) (buffer-modified-p)
                           (cond ((string-match (regexp-quote buffer-file-name) message)
                                  (replace-match "FILE" t t message))
                                 ((string-match (regexp-quote folder) message)
                                  (replace-match "DIRECTORY" t t message)))))))
               '((revert-buffer) (find-alternate-file default-directory))))

(check "reverting can be undone, and the buffer is modified then"
       '(("old" nil "oldnew" t) ("" nil "old" t) ("theirs" nil "old" t))
       (mapcar (lambda (case)
                 (in-visited-file "old"
                   (let ((lock-directory folder) (superlock-file (concat folder "superlock")))
                     (eval (car case))
                     (undo-boundary)
                     (revert-buffer t t)
                     (append (list (buffer-string) (buffer-modified-p))
                             (progn (undo (cdr case)) (list (buffer-string) (buffer-modified-p)))))))
               '(((type "new") . 1)
                 ((put-file "f" "") . 1)
                 ;; Another program changes the file's text, but not its time.
                 ((progn (type "new")
                         (call-process "sh" nil nil nil "-c" "cp -p f g; printf theirs >f; touch -r g f")) . 2))))

(check "reverting leaves no position within a letter"
       '((3 3) (3 1))
       (mapcar (lambda (texts)
                 (in-visited-file (car texts)
                   (put-file "f" (cdr texts))
                   (goto-char (- (point-max) 2))
                   (let ((other (point-marker)))
                     (revert-buffer t t)
                     (list (point) (marker-position other)))))
               '(("xéé" . "éé") ("éaa" . "èaa")))) ; é and è begin with the same byte

(check "after reverting, point is at the same text or, if that has changed, in the same line"
       '("yes " "here " "x = 1")
       (in-visited-file "a  =  0\nx  =  1\ny\nhere yes no"
         (mapcar (lambda (case)
                   (goto-char (point-min))
                   (search-forward (car case))
                   (put-file "f" (cdr case))
                   (setq answers '(t))
                   (find-file "f")
                   (buffer-substring (point-at-bol) (point)))
                 '(("yes " . "new\na  =  0\nx  =  1\ny\nyes no")
                   ("yes " . "a  =  0\nx  =  1\ny\nhere no")
                   ("x  =  1" . "a = 0\nx = 1\ny = 2\nhere no")))))

(check "undoing to the saved text of another file leaves the buffer modified"
       '(("old" t) ("old" t))
       (mapcar (lambda (form)
                 (in-visited-file "old"
                   (type "new")
                   (undo-boundary)
                   (call-process "sh" nil nil nil "-c" "echo theirs >g; touch -r f g")
                   (setq answers '(t))
                   (eval form)
                   (undo 1)
                   (list (buffer-string) (buffer-modified-p))))
               '((set-visited-file-name "g") (write-file "h"))))

(check "saving follows a link that has changed, after a question if the new file exists"
       '(("1" "22" ("link has changed on disk.  Overwrite it? ") "Not saved; C-x C-w saves the text under another name")
         ("1" "1new" ("link has changed on disk.  Overwrite it? ") "link" "link")
         ("1new" "1" nil "link" "link"))
       (mapcar (lambda (answer)
                 (in-visited-file ""
                   (put-file "one" "1")
                   (put-file "two" (if (eq answer 'unmoved) "1" "22"))
                   (make-symbolic-link "one" "link")
                   (find-file "link")
                   (type "new")
                   (unless (eq answer 'unmoved) (make-symbolic-link "two" "link" t))
                   (setq answers (list answer))
                   ;; Use locks, because they can cause questions, too.
                   (let* ((lock-directory folder) (superlock-file (concat folder "superlock"))
                          (result (outcome '(progn (save-buffer) nil))))
                     (append (list (file-text (concat folder "one")) (file-text (concat folder "two")) questions)
                             (if result (list result)
                               (list (short buffer-file-name) (buffer-name (get-file-buffer "link"))))))))
               '(nil t unmoved)))

(check "an answer has no effect if the buffer got another file or was killed meanwhile"
       '(("f is no longer the file of this text" "theirs" "oldnew" "oldnew")
         ("f is no longer the file of this text" "theirs" "oldnew" "oldnew")
         ("f is no longer the file of this text" "theirs" "other" "other")
         ("f is no longer the file of this text" "theirs, too" "other" "other"))
       (mapcar (lambda (case)
                 (in-visited-file "old"
                   (type "new")
                   (put-file "f" "theirs")
                   (setq answers (list (cdr case)))
                   (list (outcome (car case)) (file-text (concat folder "f")) (file-text (concat folder "g"))
                         (progn (set-buffer (find-file-noselect (concat folder "g"))) (buffer-string)))))
               '(((save-buffer) . (write-file "g"))
                 ((revert-buffer) . (write-file "g"))
                 ((revert-buffer) . (progn (put-file "g" "other")
                                           (set-buffer-modified-p nil)
                                           (kill-buffer (current-buffer))
                                           (find-file "g")))
                 ;; The hook changes the file during the save, so `save-buffer' must ask after it has run the hook.
                 ((let ((write-file-hooks '((lambda () (put-file "f" "theirs, too") nil))))
                    (put-file "g" "other")
                    (revert-buffer t t)
                    (type "new")
                    (save-buffer)) . (progn (set-buffer-modified-p nil) (kill-buffer (current-buffer)))))))

(defun write-protected (operation &rest arguments)
  "A file-name handler that makes files look write-protected, even to root."
  (let (file-name-handler-alist)
    (and (not (eq operation 'file-writable-p)) (apply operation arguments))))
(check "a refused save does not change the permissions of the file"
       '("Not saved; C-x C-w saves the text under another name" "theirs" "-rw-r--r--")
       (in-visited-file "old"
         (type "new")
         (set-file-modes "f" 292)
         (setq answers '((progn (set-file-modes "f" 420) (put-file "f" "theirs")) nil))
         (list (let ((file-name-handler-alist '(("f\\'" . write-protected)))) (outcome '(save-buffer)))
               (file-text "f") (nth 8 (file-attributes "f")))))

(check "the first save of each file makes a backup, which replaces links of its name"
       '("oldnew" "old" "mine" "-rw-r-----" ("f" "f~" "mine") "oldnewer" "old" "theirs")
       (in-visited-file "old"
         (set-file-modes "f" 416)
         (put-file "mine" "mine")
         (make-symbolic-link "mine" "f~")
         (type "new")
         (save-buffer)
         (append (mapcar (lambda (name) (file-text (concat folder name))) '("f" "f~" "mine"))
                 (list (nth 8 (file-attributes "f~")) (files)
                       (progn (type "er") (save-buffer) (file-text (concat folder "f")))
                       (file-text (concat folder "f~"))
                       (progn (put-file "g" "theirs")
                              (setq answers '(t))
                              (write-file "g")
                              (file-text (concat folder "g~")))))))

(check "files in directories for temporary files get no backup, unless others have changed them"
       '(nil t t t)
       (mapcar (lambda (place)          ; the modes of the directory, and what happens to g
                 (in-visited-file "mine"
                   (put-file "g" "old")
                   (set-file-modes folder (car place))
                   (if (not (eq (nth 1 place) 'overwritten)) (set-buffer (find-file-noselect "g")))
                   (type "new")
                   (if (eq (nth 1 place) 'changed) (put-file "g" "theirs"))
                   (setq answers '(t))
                   (if (eq (nth 1 place) 'overwritten) (write-file "g") (save-buffer))
                   (file-exists-p "g~")))
               '((1023) (448) (1023 changed) (1023 overwritten))))

(check "when changes by others are overwritten, the backup has them"
       '(("oldnewer" "their text") (quit "their text" "old") 1)
       (in-visited-file "old"
         (type "new")
         (save-buffer)
         (type "er")
         (put-file "f" "their text")
         (setq answers '(t t))
         (goto-char (point-min))
         (let ((quit (let ((require-final-newline 'ask) (question (symbol-function 'y-or-n-p)))
                       (fset 'y-or-n-p (lambda (prompt) (signal 'quit nil)))
                       (unwind-protect (condition-case condition (save-buffer) (quit (car condition)))
                         (fset 'y-or-n-p question))))
               (kept (mapcar (lambda (name) (file-text (concat folder name))) '("f" "f~"))))
           (save-buffer)
           (list (mapcar (lambda (name) (file-text (concat folder name))) '("f" "f~"))
                 (cons quit kept) (length questions)))))

(check "changes by others during the question about the final newline are noticed"
       '("oldnew" "theirs" 1)
       (in-visited-file "old"
         (type "new")
         (let ((require-final-newline 'ask) (ask (symbol-function 'y-or-n-p)))
           (fset 'y-or-n-p (lambda (prompt) (put-file "f" "theirs") nil))
           (setq answers '(t))
           (unwind-protect (save-buffer) (fset 'y-or-n-p ask)))
         (list (file-text "f") (file-text "f~") (length questions))))

(check "saving does not ask about another editor's lock" '("oldnew" nil)
       (in-visited-file "old"
         (make-directory "locks")
         (let ((lock-directory (concat folder "locks")) (superlock-file (concat folder "superlock")))
           (type "new")
           (put-file (car (directory-files "locks" t "!f\\'")) "1 ") ; process 1 stands for another editor
           (let (noninteractive) (save-buffer)))
         (list (file-text "f") questions)))

(check "the whole text is saved, even if a hook narrows the buffer" "one\ntwo"
       (in-visited-file "one\n"
         (type "two")
         (let ((write-file-hooks '((lambda () (narrow-to-region 1 3) nil)))) (save-buffer))
         (file-text "f")))

(check "a wrong `default-directory' prevents neither saving nor auto-saving" '(("one!" "one!!") ("one!" "one!!"))
       (mapcar (lambda (directory)
                 (in-visited-file "one"
                   (type "!")
                   (setq default-directory directory)
                   (save-buffer)
                   (type "!")
                   (do-auto-save t t)
                   (list (file-text (concat folder "f")) (file-text buffer-auto-save-file-name))))
               '(nil 5)))

(check "saving adds a final newline unless the file had none"
       '("text\n!\n" "!\n" "text!" "text\n!\n")
       (mapcar (lambda (texts)          ; the old text of f, and texts that are added and saved
                 (in-visited-file (car texts)
                   (let ((require-final-newline 'keep))
                     (dolist (text (append (cdr texts) '("!")))
                       (type text)
                       (save-buffer)))
                   (file-text (concat folder "f"))))
               '(("text\n") ("") ("text") ("text" "\n"))))

;; A file in this format begins with MARK. Decoding can be made to fail.
(setq decoding-fails nil
      marked-format '(marked "MARK\n" (lambda (start end) (if decoding-fails (error "No")) (delete-region start (+ start 5)))
                             (lambda (start end) (list (cons (min start end) "MARK\n")))))

(check "a text is written in the format of its file, or unchanged if it could not be decoded"
       '(("old" "MARK\noldnew" "MARK\noldnew" "string") ("MARK\nold" "MARK\noldnew"))
       (let ((file-formats (list marked-format))
             (written (lambda (name) (let ((file-formats nil)) (file-text (concat folder name))))))
         (list (in-visited-file "MARK\nold"
                 (list (buffer-string)
                       (progn (type "new") (save-buffer) (funcall written "f"))
                       (progn (write-file "g.c") (funcall written "g.c"))
                       (progn (put-file "h" "string") (funcall written "h"))))
               (in-visited-file "MARK\nold"
                 (let ((decoding-fails t)) (outcome '(insert-file-contents "f" t nil nil t)))
                 (list (buffer-string)
                       (progn (type "new") (save-buffer) (funcall written "f")))))))

(check "reverting decodes the whole text; if that fails, the old text and format stay"
       '("old" ("No" "oldnew" t "MARK\noldnew") ("oldnew" "MARK\nother"))
       (let ((file-formats (list marked-format))
             (written (lambda () (let ((file-formats nil)) (file-text (concat folder "f"))))))
         ;; Decoding removes the first line, so the buffer contains MARS. Then the file becomes "MARK\nold". Reverting
         ;; keeps MAR, the common beginning, and inserts only "K\nold". But it must decode the whole "MARK\nold".
         (in-visited-file "MARK\nMARS"
           (let ((file-formats nil)) (put-file "f" "MARK\nold"))
           (revert-buffer t t)
           (list (buffer-string)
                 (progn (type "new")
                        (list (let ((decoding-fails t)) (outcome '(revert-buffer t t)))
                              (buffer-string)
                              (buffer-modified-p)
                              (progn (save-buffer) (funcall written))))
                 (progn (let ((file-formats nil)) (put-file "f" "MARK\nother"))
                        (undo-boundary)
                        (revert-buffer t t)
                        (let (last-command) (undo))
                        (list (buffer-string) (funcall written)))))))

(check "saving writes an unmodified buffer if its file does not exist"
       '("old" "")
       (in-visited-file "old"
         (delete-file "f")
         (save-buffer)
         (find-file "new")
         (save-buffer)
         (mapcar (lambda (name) (file-text (concat folder name))) '("f" "new"))))

(check "a deleted file gets its old permissions when it is saved again"
       '("-rw-------" "-rw-r--r--")
       (in-visited-file "secret"
         (set-default-file-modes 493) ; rwxr-xr-x, whatever this user's default is
         (set-file-modes "f" 384)
         (revert-buffer t t)
         (delete-file "f")
         (save-buffer)
         (write-file "g")
         (mapcar (lambda (name) (nth 8 (file-attributes name))) '("f" "g"))))

(check "a buffer whose deleted file cannot be saved again is modified"
       '(error t "old")
       (in-visited-file "old"
         (delete-file "f")
         (list (let ((write-region-annotate-functions (list (lambda (start end) (error "No space")))))
                 (condition-case problem (save-buffer) (error (car problem))))
               (buffer-modified-p)
               (progn (save-buffer) (file-text "f")))))

(check "visiting a file by a link shows the buffer that visits it already"
       '("f" "f" "oldnew")
       (in-visited-file "old"
         (make-symbolic-link "f" "link")
         (type "new")
         (list (buffer-name (find-file-noselect "link"))
               (progn (setq answers '(t))
                      (find-alternate-file "link")
                      (buffer-name))
               (progn (type "new") (buffer-string)))))

(check "a program does not write into a file that is called like its buffer"
       '("|*Buffer List*" "text")
       (in-visited-file ""
         (find-file "*Buffer List*")
         (type "text")
         (save-window-excursion (list-buffers))
         (list (buffer-name) (buffer-string))))

(check "rewriting a file with the same text causes no question"
       '((nil nil "oldnewer") (file-supersession ("File f changed on disk; read it again? ") "theirs"))
       (mapcar (lambda (text)
                 (in-visited-file "old"
                   (let ((write-anew (lambda () (delete-file "f") (put-file "f" text))))
                     (funcall write-anew)
                     (list (condition-case problem (progn (type "new") nil) (error (car problem)))
                           (progn (funcall write-anew)
                                  (find-file "f")
                                  (if (buffer-modified-p) (save-buffer))
                                  questions)
                           (progn (unless questions (type "er") (save-buffer))
                                  (file-text "f"))))))
               '("old" "theirs")))

(check "`save-some-buffers' goes on after an error"
       '("Not saved; C-x C-w saves the text under another name" "oldnew" "theirs")
       (in-visited-file "old"
         (type "new")
         (find-file "g")                ; `save-some-buffers' saves it first
         (type "new")
         (put-file "g" "theirs")
         (cons (outcome '(save-some-buffers t))
               (mapcar (lambda (name) (file-text (concat folder name))) '("f" "g")))))

(if (/= (user-uid) 0)                   ; root can write every file
    (check "saving a write-protected file needs a confirmation and keeps its permissions"
           '(("old" "-r--r--r--" nil 1) ("oldnew" "-r--r--r--" "old" 1))
           (mapcar (lambda (answer)
                     (in-visited-file "old"
                       (set-file-modes "f" 292)
                       (type "new")
                       (setq answers (list answer))
                       (outcome '(save-buffer))
                       (list (file-text (concat folder "f")) (nth 8 (file-attributes "f"))
                             (if (file-exists-p "f~") (file-text (concat folder "f~")))
                             (length questions))))
                   '(nil t))))

(defun failing-mode () (interactive) (error "No"))
(setq text-mode-hook nil)

;; A first line in which a search for a regular expression could take hours.
(setq long-line (mapconcat (lambda (part) (mapconcat 'identity (make-list 5000 part) "")) '("-*-!" " mode:a;" "x") ""))

(check "the mode comes from the first line or from the file's name"
       '((c-mode c-mode c-mode lisp-mode) (text-mode text-mode text-mode text-mode text-mode text-mode) fundamental-mode text-mode lisp-mode)
       (let ((mode (lambda (name line)
                     (in-folder
                      (put-file name line)
                      (set-buffer (find-file-noselect name))
                      (prog1 major-mode (kill-buffer (current-buffer)))))))
         (list (mapcar (lambda (line) (funcall mode "f.h" line))
                       '("// -*- C++ -*-" "/* -*- Mode: C++; tab-width: 8 -*- */" "-*- unheard-of -*-" "; -*- lisp -*-"))
               (mapcar (lambda (line) (funcall mode "f.txt" line))
                       (list "" "-*- normal -*-" "-*- auto-save -*-" "-*- debugger -*-" "-*- lisp-interaction -*-" long-line))
               (let ((auto-mode-alist '(("txt" . failing-mode)))) (funcall mode "f.txt" ""))
               ;; Errors in hooks do not prevent visiting.
               (let ((text-mode-hook 'no-such-function) (find-file-hooks '(nor-this)))
                 (funcall mode "f.txt" ""))
               (funcall mode ".tessel" ""))))

(check "the question about a lock takes only whole words, and lists them after another answer"
       '(t "Please answer steal, proceed or quit: ")
       (let ((functions (mapcar 'symbol-function '(noninteractive read-string)))
             (answers '("s" "steal")) asked)
         (fset 'noninteractive 'ignore)
         (fset 'read-string (lambda (question) (setq asked question) (pop answers)))
         (unwind-protect (list (ask-user-about-lock "/f" "Ann") asked)
           (fset 'noninteractive (car functions))
           (fset 'read-string (nth 1 functions)))))
