;; Runs one test file: tquill -batch -l check.el FILE
;;
;; A test file holds rows (check "what it shows" EXPECTED FORM): the value of FORM must be `equal' to that
;; of EXPECTED. If FORM signals an error, its value is (ERROR-SYMBOL . DATA). (check-t "what" FORM) accepts any
;; value except nil.

(setq purify-flag nil)                  ; keeps the definitions of tests out of pure space

;; tquill-collecting is slow, since it collects garbage at every call. So `many' makes long loops shorter there.
(defconst collecting (equal (invocation-name) "tquill-collecting"))
(if collecting (garbage-collect))
(defun many (n) (if collecting (/ n 500) n))

(defvar checks-passed 0)
(defvar checks-failed 0)

(defun check-value (what expected value)
  (if (equal expected value)
      (setq checks-passed (1+ checks-passed))
    (setq checks-failed (1+ checks-failed))
    (princ (concat "FAILED: " what "\n  expected " (prin1-to-string expected)
                   "\n  got      " (prin1-to-string value) "\n"))))

(defmacro check (what expected form)
  (list 'check-value what expected
        (list 'condition-case 'check-error form '(t check-error))))

(defmacro check-t (what form)
  (list 'check what t (list 'if form t)))

;; ---- For tests of text

(defmacro in-text (text &rest body)
  "Run BODY in a new buffer that holds TEXT, with point at its end, and kill the buffer."
  (list 'save-excursion
        '(set-buffer (get-buffer-create "in-text"))
        (list 'insert text)
        (list 'unwind-protect (cons 'progn body)
              '(if (get-buffer "in-text") (kill-buffer "in-text")))))

(defun text-and-point () (list (buffer-substring) (point)))

;; ---- For tests of the Lisp library

(defmacro edits (what &rest rows)
  "Each of ROWS is (TEXT FORM NEW-TEXT [MODE]). In both texts, | shows where point is."
  (list 'check-edits what (list 'quote rows)))

(defun check-edits (what rows)
  (dolist (row rows)
    (check-value (format "%s: %S" what (cadr row)) (caddr row)
                 (after-edit (car row) (cadr row) (or (nth 3 row) 'fundamental-mode)))))

(defun after-edit (text form mode)
  "Evaluate FORM in a buffer of MODE that holds TEXT, as in `edits'. Return the new text, with | where point is."
  (save-excursion
    (set-buffer (get-buffer-create "edits"))
    (erase-buffer)
    (insert text)
    (goto-char (point-min))
    (if (search-forward "|" nil t) (delete-char -1))
    (funcall mode)
    (let ((last-command nil))
      (condition-case problem
          (progn (eval form) (insert "|") (buffer-string))
        (error (car problem))))))

;; ---- For tests of files

(defun delete-tree (name)
  (if (and (file-directory-p name) (null (file-symlink-p name)))
      (progn (mapcar '(lambda (file) (if (member file '("." "..")) nil
                                       (delete-tree (concat name "/" file))))
                     (directory-files name))
             (delete-directory name))
    (delete-file name)))

(defmacro in-folder (&rest body)
  "Run BODY with a new directory as `default-directory'. Then delete the directory with all that is in it."
  (list 'let '((default-directory (concat (make-temp-name "/tmp/tessel-test-") "/")))
        '(make-directory-internal default-directory)
        (list 'unwind-protect (cons 'progn body)
              '(delete-tree (directory-file-name default-directory)))))

(defun put-file (name text) (write-region-internal text nil name nil 'quiet))
(defun file-text (name)
  (save-excursion
    (let ((folder default-directory))
      (set-buffer (get-buffer-create "file-text"))
      (setq default-directory folder))
    (insert-file-contents-internal name nil nil nil t)
    (buffer-substring)))

(setq load-path (list (file-name-directory load-file-name)))
(load (expand-file-name (nth 3 command-line-args)) nil t)

(princ (concat checks-passed " passed, " checks-failed " failed\n"))
(kill-quill (if (= checks-failed 0) 0 1))
