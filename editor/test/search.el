;; Searching: the dialect of regular expressions, the commands, match data.

(defun match-of (regexp text)
  "Return the match data of the first match in TEXT, nil, or the error message."
  (condition-case error
      (and (string-match regexp text) (match-data))
    (error (or (car-safe (cdr-safe error)) error))))

(defun check-matches (rows)
  (while rows
    (check (concat "matching " (prin1-to-string (car (car rows)))) (nth 2 (car rows))
           (match-of (car (car rows)) (nth 1 (car rows))))
    (setq rows (cdr rows))))

;; ---- The dialect

(setq case-fold-search nil)

(check-matches
 '(("" "ab" (0 0))
   ("b" "abc" (1 2))
   ("a.c" "a\nc abc" (4 7))
   ("a\\.c" "abc a.c" (4 7))
   ("ab*" "abbb" (0 4))
   ("ab+" "a abb" (2 5))
   ("ab?c" "ac" (0 2))
   ("ab?c" "abbc" nil)
   ("ab+?c" "ac" (0 2))                 ; successive operators count as one
   ("ab?+c" "abbbc" (0 5))
   ("ab**c" "abbc" (0 4))
   ("*a" "x*a" (1 3))                   ; nothing to repeat: * is a character
   ("^*a" "*a" (0 2))
   ("\\(*a\\|+b\\)" "+b" (0 2 0 2))
   ("a\\{2\\}" "a{2}" (0 4))
   ("a{2}(b)|c" "a{2}(b)|c" (0 9))
   ("[]a]+" "x]a]" (1 4))
   ("[^]a]" "]a\n" (2 3))
   ("[a-]+" "b-a-" (1 4))
   ("[a-c-e]+" "xabcde-" (1 6))
   ("[z-a]" "z-a" nil)
   ("[\\n]+" "\\n" (0 2))
   ("[^z-a]" "\n" (0 1))
   ("a^b$c" "a^b$c" (0 5))
   ("^b" "ab\nb" (3 4))
   ("a$" "ab\na" (3 4))
   ("\\(^a\\|b$\\)c?" "xa\nab" (3 4 3 4))
   ("\\`b" "a\nb" nil)
   ("a\\'" "a\nba" (3 4))
   ("\\n\\q" "nq" (0 2))
   ("\\<b" "ab b" (3 4))
   ("b\\>" "bc b" (3 4))
   ("\\<" "--" nil)
   ("\\bb\\b" "abb b" (4 5))
   ("a\\Bb" "ab" (0 2))
   ("\\w+" "--a1--" (2 4))
   ("\\W+" "ab, c" (2 4))
   ("\\s-+" "ab \tc" (2 4))
   ("\\S.+" ".,a" (2 3))
   ("\\s\"" "a\"" (1 2))
   ("a\\|ab" "ab" (0 1))                ; the first alternative that matches
   ("\\(a\\|ab\\)\\(c\\|bcd\\)" "abcd" (0 4 0 1 1 4))
   ("x\\|y\\|z" "az" (1 2))
   ("\\(\\|a\\)b" "ab" (0 2 0 1))
   ("\\(a\\)\\|b" "b" (0 1))
   ("\\(a\\)\\|\\(b\\)" "b" (0 1 nil nil 0 1))
   ("\\(a\\)b\\|ac" "ac" (0 2))         ; a failed alternative leaves no group
   ("\\(.+\\)-\\1" "xab-ab" (1 6 1 3))
   ("\\(a\\)?b\\1" "baba" (1 4 1 2))
   ("\\(a\\1\\)" "aa1" (1 3 1 3))       ; in its own group, \1 matches the digit
   ("a\\b*-" "a-" (0 2))
   ("ab\\>*c" "abb c" nil)))

(check-matches
 '(("\\(a\\)\\2" "" "Invalid back reference")
   ("a\\|b\\)" "" "Unmatched ) or \\)")
   ("\\(a" "" "Unmatched ( or \\(")
   ("[a" "" "Unmatched [ or [^")
   ("[]" "" "Unmatched [ or [^")
   ("a\\" "" "Trailing backslash")
   ("\\sq" "" "Invalid syntax designator")
   ("\\s" "" "Premature end of regular expression")))
(check "patterns that are too big" '("Regular expression too big" "Regular expression too big")
       (list (match-of (make-string 70000 ?a) "")
             (match-of (concat "\\(" (make-string 40000 ?a) "\\)*") "")))

;; A loop ends even if its body can match an empty text. Groups keep their last match.
(check-matches
 '(("\\(a*\\)*b" "b" (0 1 0 0))
   ("\\(a*\\)*" "aab" (0 2 0 2))
   ("\\(a*\\)+" "b" (0 0 0 0))
   ("\\(a\\|b*\\)*c" "abbac" (0 5 3 4))
   ("\\(\\(a\\)\\|b\\)*" "ab" (0 2 1 2 0 1))
   ("\\(a*\\)\\1*c" "aac" (0 3 0 2))
   ("\\(a\\|\\s-\\|[bc]\\)*b" "xa cb" (1 5 3 4))
   ("\\(a\\|b\\)*c" "xc" (1 2))
   ("\\(\\(a\\|b\\)*c\\)*" "abcc" (0 4 3 4 1 2))
   ("a*\\b*-" "aa-" (0 3))
   ("\\(\\(\\)\\)*\\(x*\\)*y" "xy" (0 2 0 0 0 0 0 1))))

(defun posix-match-of (regexp text) (and (posix-string-match regexp text) (match-data)))
(check "posix functions find the longest match"
       '((0 2) (0 4) (0 4 0 2 2 4) (0 6 4 6 5 6) (0 3))
       (list (posix-match-of "a\\|ab" "ab") (posix-match-of "ab\\|abca\\|abc" "abcabc")
             (posix-match-of "\\(a\\|ab\\)\\(c\\|cd\\)" "abcd")
             (posix-match-of "\\(a?\\(ab\\|b\\)?\\)*" "ababab")
             (posix-match-of "a*" "aaab")))

;; ---- Strings

(check "string-match begins at an index" '(nil 1 3 (args-out-of-range "xa" 3) (args-out-of-range "xa" -3))
       (mapcar '(lambda (args) (condition-case error (apply 'string-match args) (error error)))
               '(("a" "xa" 2) ("a" "xa" -1) ("a" "a\0\0a" 1) ("a" "xa" 3) ("a" "xa" -3))))

(check "matching ignores case as the buffer does" '(0 nil)
       (in-text ""
         (list (let ((case-fold-search t)) (string-match "ABC[D-E]\\(x\\)\\1" "abcdXx"))
               (let ((case-fold-search nil)) (string-match "ABC" "abc")))))

;; ---- Buffers

(defmacro everywhere (text form)
  "Return the value of FORM in TEXT with point at 1. It must not depend on the position of the gap."
  (list 'let '((gap 1) value values)
        (list 'while (list '<= 'gap (1+ (length text)))
              (list 'setq 'value
                    (list 'in-text text
                          '(goto-char gap) '(insert "-") '(delete-region gap (1+ gap)) '(goto-char 1)
                          (list 'condition-case 'error form '(error error))))
              '(or (member value values) (setq values (cons value values)))
              '(setq gap (1+ gap)))
        '(if (cdr values) values (car values))))

(defun found (value)
  "Return VALUE, the result of a search, with point and the match data as integers."
  (list value (point)
        (and value (mapcar '(lambda (m) (and m (marker-position m))) (match-data)))))

(check "literal searches" '((6 6 (2 6)) (10 10 (6 10)) (nil 1 nil) (nil 8 nil) (1 1 (1 1)) (6 6 (6 10)))
       (everywhere "xabababab ab"
         (mapcar '(lambda (form) (goto-char 1) (found (eval form)))
                 '((search-forward "abab")
                   (search-forward "abab" nil nil 2) ; occurrences do not overlap
                   (search-forward "abab" 5 t)
                   (search-forward "ab." 8 1)
                   (search-forward "")
                   (progn (goto-char 11) (search-backward "abab" nil nil 1))))))

(check "regexp searches" '((4 4 (1 4 3 4)) (12 12 (10 12 11 12)) (nil 1 nil) (8 8 (8 11 nil nil 9 10)) (13 13 (13 13)))
       (everywhere "abb\nabbb\nabb"
         (mapcar '(lambda (form) (goto-char 1) (found (eval form)))
                 '((re-search-forward "ab\\(b\\)")
                   (re-search-forward "^a\\(b\\)" nil nil 3)
                   (re-search-forward "b+$" 3 t)
                   (progn (goto-char 13) (re-search-backward "b\\(.\\)?b*\\(\n\\|q\\)a" nil t))
                   (progn (goto-char 13) (re-search-backward "a*"))))))

(check "a match found backward does not pass point" '((2 2 (2 4)) (4 4 (4 4)))
       (everywhere "aabbb"
         (list (progn (goto-char 4) (found (re-search-backward "ab*"))) 
               (progn (goto-char 4) (found (re-search-backward "b*"))))))

(check "posix searches" '((3 3 (1 3)) (2 2 (1 2)) t)
       (everywhere "ab"
         (list (found (posix-search-forward "a\\|ab"))
               (progn (goto-char 1) (found (re-search-forward "a\\|ab")))
               (progn (goto-char 1) (and (posix-looking-at "a\\|ab") (= (match-end 0) 3))))))

(check "word searches" '((10 10 (2 10)) (2 2 (2 10)) (5 5 (5 5)) (nil 1 nil))
       (everywhere "-foo, bar food"
         (mapcar '(lambda (form) (goto-char 1) (found (eval form)))
                 '((word-search-forward " foo bar.")
                   (progn (goto-char 13) (word-search-backward "foo  bar"))
                   (progn (goto-char 5) (word-search-forward ", "))
                   (word-search-forward "bar foo" nil t)))))

(check "errors of searches"
       '((search-failed "x") (search-failed "x+") "Invalid search bound (wrong side of point)"
         "Invalid search bound (wrong side of point)" (invalid-regexp "Trailing backslash")
         (wrong-type-argument stringp 1))
       (in-text "abc"
         (goto-char 2)
         (mapcar '(lambda (form)
                    (condition-case error (eval form)
                      (error (if (eq (car error) 'error) (nth 1 error) error))))
                 '((search-forward "x") (re-search-backward "x+") (search-forward "c" 1)
                   (re-search-backward "a." 3) (re-search-forward "a\\") (search-forward 1)))))

(check "searches are limited to the accessible text" '(nil (4 4 (3 4)) t t nil)
       (everywhere "abbba"
         (progn (narrow-to-region 3 4)
                (prog1 (list (search-forward "a" nil t) (found (re-search-forward "\\`b\\'"))
                             (progn (goto-char 3) (looking-at "^b$")) (looking-at "\\=b")
                             (progn (search-forward "b") (looking-at "b")))
                  (widen)))))

(check "searches ignore case, also with the user's own case table" '(4 6 nil 7 7 1)
       (everywhere "FoOx#y"
         (let ((down (make-string 256 ?.)) (i 0))
           (while (< i 256) (aset down i i) (setq i (1+ i)))
           (aset down ?# ?x)
           (aset down ?Y ?y)
           (let* ((case-fold-search t) (plain (search-forward "fOO")))
             (set-case-table (list down))
             (goto-char 5)
             (list plain (search-forward "x") (progn (goto-char 1) (search-forward "foo" nil t))
                   (re-search-forward "x+Y") (progn (goto-char 1) (re-search-forward "#\\{?xY"))
                   (search-backward "F"))))))

;; The pattern is compiled only once, but each search must use the syntax table of its own buffer.
(check "syntax classes are those of the buffer searched" '(1 2 1)
       (let ((table (copy-syntax-table)))
         (aset table ?a 0)
         (aset table ?- 2)
         (mapcar '(lambda (own)
                    (in-text "a--"
                      (if own (set-syntax-table table))
                      (goto-char 1)
                      (re-search-forward "\\w")
                      (match-beginning 0)))
                 '(nil t nil))))

;; ---- Match data

(check "match-data and store-match-data"
       '((1 2 nil nil 5 6) nil 6 nil (args-out-of-range 99 30) nil (0 1))
       (progn
         (string-match "a" "a")
         (store-match-data '(1 2 nil nil 5 6))
         (list (match-data) (match-beginning 1) (match-end 2) (match-end 9)
               (condition-case error (match-end 99) (error error))
               (progn (store-match-data nil) (match-data))
               (progn (string-match "\\(a\\)\\|b" "b") (match-data)))))

(check "a plain search clears the groups of an earlier one, a failed search changes nothing"
       '((1 2 1 2) (2 3))
       (in-text "ab"
         (goto-char 1)
         (re-search-forward "\\(a\\)")
         (search-forward "x" nil t)
         (list (nth 2 (found t)) (progn (search-forward "b") (nth 2 (found t))))))

(check "match data of a buffer can be stored again" '(t (2 3))
       (in-text "abc"
         (goto-char 1)
         (search-forward "b")
         (let ((data (match-data)))
           (string-match "x" "x")
           (store-match-data data)
           (replace-match "")
           (insert "-")
           (list (eq (marker-buffer (car data)) (current-buffer))
                 (progn (store-match-data (list (copy-marker 2) (copy-marker 3)))
                        (nth 2 (found t)))))))

;; ---- Long texts

(defconst long (many 1000000))

(check "repetitions of one character have no limit" t
       (let ((text (concat (make-string long ?a) "x")))
         (and (string-match ".*x" text) (string-match "[a-w]+x" text) (string-match "\\w*.x" text)
              (string-match "\\(a\\|b\\)*" text)
              (= (match-end 0) long))))

(check "too many pending alternatives are an error" '(error "Stack overflow in regexp matcher")
       (condition-case error (string-match "\\(a\\|bb\\)*c" (concat (make-string 1000000 ?a) "-c")) (error error)))
(check "a failed match is not tried again at each letter of a word" '(nil nil t)
       (let ((word (make-string long ?a)))
         (list (string-match "\\(\\w\\|\\s_\\)+[ \t]*(" word)
               (string-match "\\(\\w\\|\\s_\\)+[ \t]*(" (concat word ") ("))
               (= (string-match "\\(\\w\\|\\s_\\)*(" (concat word ") (")) (+ long 2)))))
(check "long comments match" (+ 4 (/ long 4))
       (progn (string-match "/\\*\\([^*]\\|\\*[^/]\\)*\\*/" (concat "/*" (make-string (/ long 4) ?x) "*/"))
              (match-end 0)))

;; While a quit is pending, each quit check may run Lisp, which can move the text.
(check "searches go on after a quit check" (make-list 4 (+ long 2))
       (let ((inhibit-quit t))
         (in-text (concat (make-string long ?a) "b")
           (setq quit-flag t)
           (prog1 (mapcar '(lambda (form) (goto-char 1) (eval form))
                          '((search-forward "ab") (re-search-forward "[ab]b") (re-search-forward "a*ab")
                            (re-search-forward "\\`\\(b\\|a\\)*")))
             (setq quit-flag nil)))))

(defun search-and-quit (function wanted edit)
  "Return what FUNCTION finds if a quit interrupts it, and a debugger evaluates EDIT and continues."
  (in-text (concat (make-string 2000 ?-) "ab")
    (goto-char 1)
    (let ((debugger '(lambda (&rest reason) (eval edit))))
      (funcall function wanted nil (prog1 t (setq quit-flag 'critical))))))

(check "a buffer may change while it is searched" '((1003 1003) (52003 52003) (nil nil) (nil nil))
       (mapcar '(lambda (edit)
                  (list (search-and-quit 'search-forward "ab" edit)
                        (search-and-quit 're-search-forward "a[b]" edit)))
               '((delete-region 1 1001)
                 (progn (goto-char 1) (insert (make-string 50000 ?-)))
                 (erase-buffer)
                 (kill-buffer nil))))
