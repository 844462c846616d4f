;; Primitives that insert, extract, compare and rewrite text.

(check "characters and strings" '("A" "\001" 65 0 (wrong-type-argument characterp x))
       (list (char-to-string ?A) (char-to-string 257) (string-to-char "AB") (string-to-char "")
             (condition-case e (char-to-string 'x) (error e))))

(check "arguments before a wrong one are inserted"
       '((wrong-type-argument char-or-string-p x) "abc")
       (in-text "" (list (condition-case e (insert "ab" ?c 'x "d") (error e)) (buffer-substring))))

(check "insert-char inserts long texts in parts" '(2000 (768 768 464) "xx" (1 "a"))
       (in-text ""
         (let* (lengths
                (after-change-functions '((lambda (start end old)
                                            (setq lengths (cons (- end start) lengths))))))
           (insert-char ?x 2000)
           (list (buffer-size) (nreverse lengths) (buffer-substring 1999 2001)
                 (progn (erase-buffer) (insert-char ?a) (insert-char ?b 0) (insert-char ?b -3)
                        (list (buffer-size) (buffer-substring)))))))

(check "text of other buffers"
       '("yzYZ" "YZ" (error "No buffer named no such buffer") (args-out-of-range 1 9))
       (in-text "YZ"
         (let ((source (current-buffer)))
           (save-excursion
             (set-buffer (get-buffer-create "target"))
             (unwind-protect
                 (progn
                   (insert-string "yz" "target")
                   (insert-buffer-substring "in-text")
                   (insert-buffer-substring source 2 2)
                   (list (buffer-substring) (buffer-substring nil nil source)
                         (condition-case e (insert-buffer-substring "no such buffer") (error e))
                         (condition-case e (insert-buffer-substring source 1 9)
                           (error (list (car e) (nth 2 e) (nth 3 e))))))
               (kill-buffer "target"))))))

(check "texts in buffers are compared by their first difference, then by length"
       '(0 -3 3 -1 2 1 0)
       (in-text "ababcABa"
         (goto-char 4) (insert "X") (delete-region 4 5)
         (mapcar '(lambda (row)
                    (let ((case-fold-search (car row)))
                      (compare-buffer-substrings nil (nth 1 row) (nth 2 row)
                                                 "in-text" (nth 3 row) (nth 4 row))))
                 '((nil 1 3 3 5) (nil 1 3 3 6) (nil 3 6 1 3) (nil 1 3 2 4) (nil 1 3 8 9)
                   (nil 1 2 6 7) (t 1 3 6 8)))))
(check "char-equal follows case-fold-search" '(t nil nil t)
       (list (let ((case-fold-search t)) (char-equal ?a ?A))
             (let ((case-fold-search nil)) (char-equal ?a ?A))
             (char-equal ?a ?b) (char-equal 300 300)))

(defun rewritten (text form)
  "Evaluate FORM. Return the text, its value, whether the buffer is modified, and the number of hook calls."
  (in-text text
    (set-buffer-modified-p nil)
    (setq buffer-undo-list nil)
    (let* ((calls 0) (after-change-functions '((lambda (&rest args) (setq calls (1+ calls))))))
      (list (eval form) (buffer-substring) (buffer-modified-p) calls
            (progn (primitive-undo 1 buffer-undo-list) (buffer-substring))))))

(check "replacing characters in place is one change, and can be undone"
       '((nil "-b--b-" t 1 "ab--ba") (nil "xbxxbx" nil 1 "xbxxbx") (3 "A-BA\nb" t 1 "a-ba\nb")
         (0 "ab" nil 0 "ab"))
       (list (rewritten "ab--ba" '(subst-char-in-region 1 7 ?a ?-))
             (rewritten "abaaba" '(subst-char-in-region 7 1 ?a ?x t))
             (rewritten "a-ba\nb" '(translate-region 1 5 (upcase (car (standard-case-table)))))
             (rewritten "ab" '(translate-region 1 3 ""))))

(check "a hook that deletes the text ends the replacement" '(0 "a")
       (in-text "abab"
         (let ((before-change-functions '((lambda (start end) (delete-region 2 5)))))
           (list (translate-region 2 5 (make-string 256 ?x)) (buffer-substring)))))

(check "two regions change places"
       '("cd-ab." (error "transposed regions not properly ordered")
         (error "transposed region may not be of length 0"))
       (in-text "ab-cd."
         (transpose-regions 1 3 6 4)
         (list (buffer-substring)
               (condition-case e (transpose-regions 1 3 2 5) (error e))
               (condition-case e (transpose-regions 1 3 3 3) (error e)))))

(check "if one region is read-only, the other does not change either" '((buffer-read-only t) "ab-cd.")
       (in-text "ab-cd."
         (put-text-property 1 3 'read-only t)
         (list (condition-case e (transpose-regions 1 3 4 6) (error (list (car e) (bufferp (nth 1 e)))))
               (buffer-substring))))

(check "regions are not exchanged if a copy function kills or empties the buffer"
       '(nil nil "")
       (mapcar '(lambda (action)
                  (in-text "abcdef"
                    (let ((extent (make-extent 1 3)))
                      (set-extent-property extent 'duplicable t)
                      (set-extent-property extent 'copy-function (list 'lambda '(&rest arguments) action))
                      (transpose-regions 1 3 5 7)
                      (if (get-buffer "in-text") (buffer-substring)))))
               '((kill-buffer "in-text") (progn (kill-buffer "in-text") t) (progn (setq buffer-undo-list t) (erase-buffer)))))
