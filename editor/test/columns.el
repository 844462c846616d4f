;; Columns and indentation.

(defun column-after (text) (in-text text (current-column)))

(check "tabs reach the next stop; invalid widths count as 8"
       '(9 1 12 9 9 3)
       (list (column-after "ab\tc") (column-after "ab\tc\nx")
             (in-text "ab\tc\t" (setq tab-width 4) (+ (current-column) 4))
             (in-text "ab\tc" (setq tab-width 0) (current-column))
             (in-text "ab\tc" (setq tab-width 2000) (current-column))
             (in-text "a\rbcd" (current-column) (setq selective-display t) (current-column))))

(check "the column is correct after every kind of change" '(9 5 1 9 2)
       (in-text "ab\tc"
         (list (current-column)
               (progn (setq tab-width 4) (current-column))
               (progn (setq tab-width 8)
                      (save-restriction (narrow-to-region 4 5) (current-column)))
               (current-column)
               (progn (goto-char 3) (current-column)))))

(defun indented (text column &optional minimum)
  (in-text text (list (indent-to column minimum) (buffer-substring))))

(check "indentation with tabs and without"
       '((10 "abc\t  ") (10 "abc       ") (8 "abcdef\t") (8 "abcdef  ") (6 "abcdef")
         (8 "abcdefgh"))
       (list (indented "abc" 10)
             (let ((indent-tabs-mode nil)) (indented "abc" 10))
             (indented "abcdef" 5 2)
             (let ((indent-tabs-mode nil)) (indented "abcdef" 5 2))
             (indented "abcdef" 6)
             (indented "abcdefgh" 5 -9)))

(check "the indentation of a line" '(11 0)
       (list (in-text "x\n \t   abc" (current-indentation)) (in-text " x\nabc" (current-indentation))))

(defun moved (text column &optional force)
  (in-text text (goto-char 2) (cons (move-to-column column force) (text-and-point))))

(check "moving to a column, with force also by splitting a tab or extending the line"
       '((2 "abc\nd" 3) (3 "abc\nd" 4) (8 "a\tb" 3) (4 "a       b" 5) (20 "ab\t\t    " 9)
         (wrong-type-argument natnump -1))
       (list (moved "abc\nd" 2) (moved "abc\nd" 9) (moved "a\tb" 4) (moved "a\tb" 4 t)
             (moved "ab" 20 t) (condition-case e (moved "ab" -1) (error e))))

(check "hidden text after point does not affect indentation" '("a   b" "  ab")
       (let ((indent-tabs-mode nil))
         (mapcar '(lambda (position)
                    (in-text "ab"
                      (set-extent-property (make-extent position 3) 'invisible t)
                      (goto-char position)
                      (indent-to (* 2 position))
                      (buffer-substring)))
                 '(2 1))))

(check "indentation is inserted before invisible text"
       '((10 "a       bcd" 11) 0 (error "Visible portion of buffer not modifiable"))
       (let ((indent-tabs-mode nil))
         (in-text "abcd"
           (set-extent-property (make-extent 2 5) 'invisible t)
           (goto-char 4)
           (list (cons (indent-to 10) (text-and-point))
                 (progn (erase-buffer) (insert "  a")
                        (set-extent-property (make-extent 1 3) 'invisible t)
                        (current-indentation))
                 (progn (goto-char 2) (condition-case e (indent-to 10) (error e)))))))
