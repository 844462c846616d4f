;; Upper and lower case, and case tables.

(check "strings"
       '("ABC1" "abc1" "Hello World" "Hello WORLD" "aBc1")
       (let ((text "aBc1"))
         (list (upcase text) (downcase text) (capitalize "hello WORLD")
               (upcase-initials "hello wORLD") text)))

(check "characters; other integers have no case" '(65 97 65 300 -1 223)
       (list (upcase 97) (downcase 65) (capitalize 97) (upcase 300) (downcase -1) (upcase 223)))
(check "other objects are rejected" '(wrong-type-argument char-or-string-p x) (downcase 'x))

(check "a converted region is one change"
       '("aBCDe" ((2 5) (2 5 3)) 1 (("bcd" . 2)))
       (in-text "abcde"
         (set-buffer-modified-p nil)
         (setq buffer-undo-list nil)
         (goto-char 3)
         (let* (calls (tick (buffer-modified-tick))
                (before-change-functions '((lambda (&rest args) (setq calls (cons args calls)))))
                (after-change-functions before-change-functions))
           (upcase-region 5 2)
           (list (buffer-substring) (nreverse calls) (- (buffer-modified-tick) tick)
                 (let (texts (tail buffer-undo-list))
                   (while tail
                     (if (stringp (car-safe (car tail))) (setq texts (cons (car tail) texts)))
                     (setq tail (cdr tail)))
                   texts)))))

(check "a conversion in a read-only buffer changes nothing" '((buffer-read-only) nil "ab")
       (in-text "ab"
         (set-buffer-modified-p nil)
         (setq buffer-read-only t)
         (list (condition-case e (upcase-region 1 3) (buffer-read-only (list (car e))))
               (buffer-modified-p) (buffer-substring))))

(check "converting words after point moves over them, converting those before it does not"
       '(("one TWO Three FOUR" 19) ("one two" 8) ("ONE" 4))
       (list (in-text "one two three four"
               (goto-char 8)
               (upcase-word -1)
               (capitalize-word 1)
               (upcase-word 5)
               (text-and-point))
             (in-text "one TWO" (downcase-word -1) (text-and-point))
             (in-text "one" (goto-char 1) (upcase-word 1) (text-and-point))))

;; 201 and 233 are É and é in Latin-1.
(defun table-with-accents ()
  (let ((down (copy-sequence (car (standard-case-table)))))
    (aset down 201 233)
    down))

(check "missing parts of a case table are computed from its first string" '("\311A" 233 t (4 256 256 256 256))
       (in-text ""
         (set-case-table (list (table-with-accents)))
         (list (upcase "\351a") (downcase 201) (case-table-p (current-case-table))
               (cons (length (current-case-table)) (mapcar 'length (current-case-table))))))
(check "a buffer's table does not affect others" 233 (upcase 233))
(check "new buffers start with the standard table" '(201 233)
       (let ((standard (standard-case-table)))
         (unwind-protect
             (progn (set-standard-case-table (list (table-with-accents)))
                    (list (in-text "" (upcase 233)) (upcase 233)))
           (set-standard-case-table standard))))
(check "a case table needs strings of 256 bytes"
       '(nil (wrong-type-argument case-table-p ("abc")))
       (list (case-table-p (list (make-string 255 ?a)))
             (condition-case e (set-case-table '("abc")) (error e))))
