;; Auto-saving.

(defmacro in-saved-buffer (size &rest body)
  "Run BODY in a buffer with SIZE characters that has an auto-save file and was just saved to the file f."
  (list 'in-folder
        (list 'let '((auto-save-list-file-name (expand-file-name "list")))
              (list 'in-text (list 'make-string size ?x)
                    '(write-region-internal nil nil "f" nil t)
                    '(setq buffer-auto-save-file-name (expand-file-name "#f#"))
                    (list 'unwind-protect (cons 'progn body)
                          '(progn (set-buffer "in-text") (set-buffer-modified-p nil)))))))

(defun save-state ()
  (list (if (file-exists-p "#f#") (file-text "#f#")) (recent-auto-save-p) (buffer-modified-p)))

(check "a changed text is auto-saved once, and again only after the next change"
       '((nil nil nil) ("xx1" t t) (nil t t) ("xx12" t t) ("xx12" nil nil))
       (in-saved-buffer 2
         (list (progn (do-auto-save t) (save-state))
               (progn (insert "1") (do-auto-save t) (save-state))
               (progn (delete-file "#f#") (do-auto-save t) (save-state))
               (progn (insert "2") (do-auto-save t) (save-state))
               (progn (write-region-internal nil nil "f" nil t) (do-auto-save t) (save-state)))))

(check "the same users can read a file and its auto-save file"
       '("-rw-------" "-rw-r-----")
       (in-saved-buffer 2
         (set-file-modes "f" 288)
         (insert "1")
         (let ((modes nil))
           (do-auto-save t)
           (setq modes (nth 8 (file-attributes "#f#")))
           (delete-file "#f#")
           (setq buffer-file-name nil)
           (insert "2")
           (do-auto-save t)
           (list (nth 8 (file-attributes "#f#")) modes))))

(check "an auto-save file replaces links and pipes of its name, and nothing is written through them"
       '(("xx1" nil "mine") ("xx1" nil "mine") ("xx1" nil "mine"))
       (mapcar '(lambda (plant)
                  (in-saved-buffer 2
                    (put-file "mine" "mine")
                    (eval plant)
                    (insert "1")
                    (do-auto-save t)
                    (list (file-text "#f#") (file-symlink-p "#f#") (file-text "mine"))))
               '((make-symbolic-link "mine" "#f#")
                 (add-name-to-file "mine" "#f#")
                 (call-process-internal "mkfifo" nil nil nil (expand-file-name "#f#")))))

(check "a failed auto-save is repeated, and leaves no file"
       '((nil nil ("f")) ("text1" t))
       (in-folder
        (in-text "text"
          (write-region-internal nil nil "f" nil t)
          (setq buffer-auto-save-file-name (expand-file-name "d/#f#"))
          (insert "1")
          (do-auto-save t)
          (prog1 (list (list (file-exists-p "d/#f#") (recent-auto-save-p)
                             (directory-files default-directory nil "^[^.]"))
                       (progn (make-directory-internal "d")
                              (do-auto-save t)
                              (list (file-text "d/#f#") (recent-auto-save-p))))
            (set-buffer "in-text")
            (set-buffer-modified-p nil)))))

(check "functions for annotations that fail do not prevent auto-saving"
       "<xx1"
       (in-saved-buffer 2
         (insert "1")
         (let ((write-region-annotate-functions
                '((lambda (start end) (set-buffer (get-buffer-create "other")) (error "No"))
                  no-such-function
                  (lambda (start end) (list (cons start "<"))))))
           (do-auto-save t))
         (file-text "#f#")))

(check "a buffer that has shrunk a lot is not auto-saved at once, except without messages"
       '((4000 t 4000) (-1 nil 4000) (4000 t 4000))
       (mapcar '(lambda (sizes)
                  (in-saved-buffer (car sizes)
                    (delete-region 1 (- (point-max) 4000))
                    (do-auto-save (nth 1 sizes))
                    (list buffer-saved-size (file-exists-p "#f#")
                          (progn (do-auto-save) buffer-saved-size))))
               '((5000 nil) (6000 nil) (6000 t))))

(check "the list contains the auto-save files of all unsaved buffers"
       '(("f\n#f#\n") ("f\n#f#\n\n#new#\n" t) (nil))
       (in-saved-buffer 2
         (let* ((folder default-directory)
                (list-text
                 '(lambda ()
                    (if (file-exists-p "list")
                        (let ((text (file-text "list")) start)
                          (while (setq start (string-match (regexp-quote folder) text))
                            (setq text (concat (substring text 0 start)
                                               (substring text (match-end 0)))))
                          text)))))
           (list (progn (insert "1") (do-auto-save t) (list (funcall list-text)))
                 (progn (set-buffer (get-buffer-create "new"))
                        (setq default-directory folder
                              buffer-auto-save-file-name (expand-file-name "#new#"))
                        (insert "new")
                        (do-auto-save t)
                        (do-auto-save t)
                        (prog1 (list (funcall list-text) (file-exists-p "#new#"))
                          (kill-buffer "new")
                          (set-buffer "in-text")))
                 (progn (set-buffer-modified-p nil) (do-auto-save t) (list (funcall list-text)))))))

(check "one auto-save file that cannot be written does not prevent the others"
       '(nil "xx1" 1)
       (in-saved-buffer 2
         (insert "1")
         (save-excursion
           (set-buffer (get-buffer-create "hopeless"))
           (setq buffer-auto-save-file-name "/no/such/folder")
           (insert "text"))
         (let ((attempts 0))
           (fset 'choose-auto-save-file
                 '(lambda (failed)
                    (if (and failed (string-equal (buffer-name) "hopeless")) (setq attempts (1+ attempts)))
                    nil))
           (unwind-protect
               (list (do-auto-save) (file-text "#f#") attempts)
             (fmakunbound 'choose-auto-save-file)
             (kill-buffer "hopeless")))))

(check "on a full disk, only the first failure shows the message of three seconds"
       3
       (in-saved-buffer 2
         (let ((buffers (mapcar 'get-buffer-create '("a" "b"))) (sleep-for (symbol-function 'sleep-for)) (seconds 0))
           (mapcar '(lambda (buffer)
                      (set-buffer buffer)
                      (setq buffer-auto-save-file-name "/no/such/folder")
                      (insert "text"))
                   buffers)
           (fset 'sleep-for '(lambda (pause) (setq seconds (+ seconds pause))))
           (unwind-protect
               (let (noninteractive) (do-auto-save))
             (fset 'sleep-for sleep-for)
             (mapcar 'kill-buffer buffers))
           seconds)))
