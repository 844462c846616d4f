;; Inserting, deleting and replacing text: point, markers, hooks, read-only buffers.

;; Makes COUNT pseudo-random edits in a buffer and in a string, and compares the results.
(defun edits-match-a-string (count)
  (let ((seed 1) (model "") (marker (copy-marker 1)) (at 1) (good t) from to text)
    (while (and good (> count 0))
      (setq seed (logand (+ (* seed 1103) 12345) 65535)
            from (1+ (% seed (1+ (length model))))
            count (1- count))
      (goto-char from)
      (if (= (% seed 3) 0)
          (progn
            (setq to (min (1+ (length model)) (+ from (% seed 97))))
            (delete-region from to)
            (setq model (concat (substring model 0 (1- from)) (substring model (1- to)))
                  at (if (< at from) at (if (< at to) from (- at (- to from))))))
        (setq text (make-string (% seed 89) (+ ?a (% seed 26))))
        (insert text)
        (setq model (concat (substring model 0 (1- from)) text (substring model (1- from)))
              at (if (> at from) (+ at (length text)) at)))
      (if (= (% count 50) 0) (set-marker marker (setq at (1+ (/ (length model) 2)))))
      (setq good (and (equal (buffer-substring) model) (= (marker-position marker) at))))
    (list good (> (length model) 1000))))

(check "text and markers follow a long series of edits" '(t t)
       (in-text "" (edits-match-a-string 500)))

(check "an insertion moves point and markers after it, and those at it with that insertion type"
       '(("abXYcd" 5) 3 5 1 6)
       (in-text "abcd"
         (let ((stays (copy-marker 3)) (goes (copy-marker 3 t)) (before (copy-marker 1))
               (after (copy-marker 4)))
           (goto-char 3)
           (insert "XY")
           (cons (text-and-point) (mapcar 'marker-position (list stays goes before after))))))

(check "insert-before-markers moves all markers after the text" '(5 5)
       (in-text "abcd"
         (let ((marker (copy-marker 3)))
           (goto-char 3)
           (insert-before-markers "XY")
           (list (marker-position marker) (marker-position (point-marker t))))))

(check "a deletion moves the markers in it to its start" '(("abgh" 3) 3 3 4)
       (in-text "abcdefgh"
         (let ((inside (copy-marker 5)) (at-end (copy-marker 7)) (after (copy-marker 8)))
           (goto-char 5)
           (delete-region 3 7)
           (cons (text-and-point) (mapcar 'marker-position (list inside at-end after))))))

;; ---- Hooks

(defvar calls nil)
(defun note-before (start end) (setq calls (cons (list 'before start end) calls)))
(defun note-after (start end length) (setq calls (cons (list 'after start end length) calls)))

(defmacro calls-during (&rest body)
  (list 'let '((calls nil) (before-change-functions '(note-before))
               (after-change-functions '(note-after)))
        (cons 'progn body)
        '(reverse calls)))

(check "change functions get the range before a change; after it, the new range and the old length"
       '((before 4 4) (after 4 7 0) (before 2 5) (after 2 2 3))
       (in-text "abc" (calls-during (insert "def") (delete-region 2 5))))

(check "a grouped change is announced once" '((before 2 6) (after 2 6 4))
       (in-text "abcdefgh" (calls-during (upcase-region 2 6))))

(check "changes made by a change function do not call it" '((before 1 1) (after 1 2 0))
       (in-text ""
         (calls-during
          (let ((before-change-functions '(note-before (lambda (a b) (insert "-")))))
            (insert "x")))))

(defmacro with-before-change (change &rest body)
  "Run BODY. A change function evaluates CHANGE before the first change of text."
  (list 'let (list (list 'before-change-functions (list 'quote (list (list 'lambda '(a b) change)))))
        (cons 'progn body)))

(check "a change function may kill the buffer" '(nil nil)
       (in-text "abc"
         (let ((buffer (current-buffer)))
           (with-before-change (kill-buffer "in-text") (insert "x"))
           (list (buffer-name buffer) (eq (current-buffer) buffer)))))

(check "a change function may delete the text that was to change" '("ab" "aBX")
       (list (in-text "abcdef" (with-before-change (delete-region 3 7) (delete-region 4 6))
                      (buffer-substring))
             (in-text "abcdef"
               (with-before-change (progn (delete-region 3 7) (insert "x")) (upcase-region 2 6))
               (buffer-substring))))

(check "first-change-hook runs before the first change only" 1
       (in-text "abc"
         (set-buffer-modified-p nil)
         (let* ((count 0) (first-change-hook '((lambda () (setq count (1+ count))))))
           (insert "x")
           (insert "y")
           count)))

;; ---- Read-only buffers

(check "a read-only buffer refuses every kind of change, and inhibit-read-only allows it"
       '(buffer-read-only buffer-read-only buffer-read-only ("ABd" 4))
       (in-text "abc"
         (setq buffer-read-only t)
         (nconc (mapcar '(lambda (change) (condition-case error (eval change) (error (car error))))
                        '((insert "x") (delete-region 1 2) (upcase-region 1 3)))
                (let ((inhibit-read-only t))
                  (upcase-region 1 4)
                  (delete-region 3 4)
                  (insert "d")
                  (list (text-and-point))))))

(check "barf-if-buffer-read-only checks its arguments and the buffer"
       '(nil args-out-of-range buffer-read-only)
       (in-text "abc"
         (list (barf-if-buffer-read-only nil 1 3)
               (condition-case error (barf-if-buffer-read-only nil 1 9) (error (car error)))
               (progn (setq buffer-read-only t)
                      (condition-case error (barf-if-buffer-read-only) (error (car error)))))))

(check "a refused change leaves the buffer unmodified" nil
       (in-text "abc"
         (set-buffer-modified-p nil)
         (setq buffer-read-only t)
         (condition-case nil (upcase-region 1 3) (error nil))
         (buffer-modified-p)))

;; ---- Markers

(check "a marker moves with the text, and points nowhere after its buffer is killed"
       '(4 1 nil nil "#<marker in no buffer>")
       (let ((marker (make-marker)))
         (nconc (in-text "abc"
                  (list (marker-position (set-marker marker 100))
                        (marker-position (set-marker marker -5))))
                (list (marker-position marker) (marker-buffer marker) (prin1-to-string marker)))))

(check "markers at one place are equal" '(t nil t)
       (in-text "abc"
         (list (equal (copy-marker 2) (copy-marker 2)) (equal (copy-marker 2) (copy-marker 3))
               (equal (make-marker) (make-marker)))))

(check "the marker of point moves point and stays in its buffer"
       '(2 3 (error "can't change buffer of point-marker")
           (error "can't make point-marker point nowhere"))
       (in-text "abcdef"
         (set-marker (point-marker t) 2)
         (let ((errors (mapcar '(lambda (arguments)
                                  (condition-case error
                                      (apply 'set-marker (point-marker t) arguments)
                                    (error (list (car error) (nth 1 error)))))
                               (list (list 1 (get-buffer "*scratch*")) '(nil)))))
           (cons (point)
                 (progn (narrow-to-region 3 5)
                        (set-marker (point-marker t) 1)
                        (cons (point) errors))))))

(check "a misspelt name in a hook is removed, but an error prevents the change" '("xa" nil nil (error "no") "xa")
       (in-text "a"
         (let ((before-change-functions '(no-such-function)) (kill-buffer-hook '(lambda () no-such-variable)))
           (goto-char 1)
           (insert "x")
           (kill-buffer (get-buffer-create "other"))
           (list (buffer-substring) before-change-functions (get-buffer "other")
                 (progn (setq before-change-functions '((lambda (start end) (signal 'error '("no")))))
                        (condition-case problem (insert "y") (error problem)))
                 (progn (setq before-change-functions nil) (buffer-substring))))))

(check "the other functions of a hook run even if it has a misspelt name" '((nil (refuse)) ((error "no") (forbid)))
       (in-text ""
         (fset 'refuse '(lambda () nil))
         (fset 'forbid '(lambda (from to) (signal 'error '("no"))))
         (let ((kill-buffer-query-functions '(no-such-function refuse))
               (before-change-functions '(no-such-function forbid)))
           (list (list (kill-buffer (current-buffer)) kill-buffer-query-functions)
                 (list (condition-case problem (insert "x") (error problem)) before-change-functions)))))
