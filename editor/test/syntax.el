;; Syntax tables and motion over words.

(check "the standard table"
       "w ..()\"\\__w"
       (mapconcat '(lambda (c) (char-to-string (char-syntax c))) "a\n.?(]\"\\_+$" ""))
(check "matching characters" '(?\) ?\( ?\} nil nil)
       (list (matching-paren ?\() (matching-paren ?\)) (matching-paren ?{) (matching-paren ?a)
             (matching-paren ?\")))
(check "an inheriting entry uses that of the standard table" '("(" ?\))
       (let ((table (copy-syntax-table)))
         (aset table ?\( 13)
         (list (char-to-string (char-syntax ?\( table)) (matching-paren ?\( table))))
(check "invalid tables and entries" '(nil (wrong-type-argument syntax-table-p [1]) ?\  )
       (list (syntax-table-p (make-vector 255 0))
             (condition-case e (set-syntax-table [1]) (error e))
             (let ((table (copy-syntax-table)))
               (aset table ?a 'x)
               (char-syntax ?a table))))

(defun words-from (start count)
  (goto-char start)
  (list (forward-word count) (point)))

(check "words, and the limits of the buffer"
       '((t 4) (t 8) (nil 11) (t 6) (t 2) (nil 1) (t 5))
       (in-text " ab, cd- ."
         (mapcar '(lambda (args) (apply 'words-from args))
                 '((1 1) (1 2) (1 3) (11 -1) (11 -2) (11 -3) (5 0)))))
(check "the gap does not end a word" '((t 7) (t 1))
       (in-text "foobar baz"
         (goto-char 4) (insert "X") (delete-region 4 5)
         (list (words-from 1 1) (words-from 7 -1))))
(check "escape characters are parts of words if the variable says so" '(2 5)
       (in-text "a\\bc"
         (list (car (cdr (words-from 1 1)))
               (let ((words-include-escapes t)) (car (cdr (words-from 1 1)))))))
(check "each buffer has its own table" '(3 2)
       (in-text "a_b"
         (let ((first (progn (words-from 1 1) (point))))
           (set-syntax-table (copy-syntax-table))
           (aset (syntax-table) ?_ 14)
           (aset (syntax-table) ?b 1)
           (list (progn (words-from 1 1) (point)) first))))
