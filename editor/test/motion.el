;; Moving by characters and lines, deleting characters, and what typed characters do.

(defun tried (form) (list (condition-case e (eval form) (error (car e))) (point)))

(check "characters, up to the limits of the buffer"
       '((nil 3) (nil 2) (end-of-buffer 4) (beginning-of-buffer 1) (nil 4)
         (wrong-type-argument 4))
       (in-text "abc"
         (goto-char 2)
         (list (tried '(forward-char)) (tried '(backward-char 1)) (tried '(forward-char 5))
               (tried '(forward-char -5))
               (let ((signal-error-on-buffer-boundary nil)) (tried '(forward-char 5)))
               (tried '(forward-char 'x)))))

(defun lines-from (start count) (goto-char start) (list (forward-line count) (point)))

(check "lines, and the number of missing ones"
       '((0 4) (0 6) (1 6) (2 6) (0 1) (0 4) (-1 1) (0 1) (1 6))
       (in-text "ab\nc\nd"
         (narrow-to-region 1 6)
         (mapcar '(lambda (args) (apply 'lines-from args))
                 '((1 1) (1 2) (6 1) (1 4) (2 0) (6 -1) (5 -2) (4 -1) (4 2)))))

(check "a last line may lack its newline" '((0 3) (1 3) (1 3))
       (list (in-text "ab" (lines-from 1 1)) (in-text "ab" (lines-from 3 1))
             (in-text "ab" (lines-from 1 2))))

(check "beginnings and ends of lines"
       '((1 3 4 5 7 7) (1 4 6) (1 3) (5 4 nil))
       (in-text "ab\nc\nd"
         (list (progn (goto-char 2)
                      (list (point-at-bol) (point-at-eol) (point-at-bol 2) (point-at-eol 2)
                            (point-at-bol 9) (point-at-eol 9)))
               (progn (goto-char 4) (list (point-at-bol 0) (point-at-bol 1) (point-at-bol 2)))
               (progn (goto-char 1) (list (point-at-eol 0) (progn (goto-char 5) (point-at-eol 0))))
               (progn (goto-char 4) (end-of-line)
                      (list (point) (progn (beginning-of-line) (point)) (end-of-line))))))

(check "the gap does not end a line" '((0 6) (0 1))
       (in-text "abcd\ne"
         (goto-char 3) (insert "X") (delete-region 3 4)
         (list (lines-from 1 1) (lines-from 5 0))))

(defun kill-forward-chars (count) (setq killed count))
(defvar killed nil)

(check "deleting characters" '((nil 2) (nil 1) "cd" (beginning-of-buffer 1) (end-of-buffer 1) "cd" -2)
       (in-text "abXcd"
         (goto-char 2)
         (append (list (progn (delete-char 2) (list nil (point))) (tried '(delete-backward-char 1))
                       (buffer-substring) (tried '(delete-char -1)) (tried '(delete-char 9))
                       (buffer-substring))
                 (progn (delete-backward-char 2 t) (list killed)))))

;; ---- Typing

(defun typed (text at character &optional count)
  (goto-char at)
  (erase-buffer)
  (insert text)
  (goto-char at)
  (let ((last-command-char character)) (self-insert-command (or count 1)))
  (text-and-point))

(check "typed characters are inserted" '(("axxxb" 5) ("a\311b" 3) (wrong-type-argument integerp x))
       (in-text ""
         (list (typed "ab" 2 ?x 3) (typed "ab" 2 201)
               (condition-case e (self-insert-command 'x) (error e)))))

(check "overwriting keeps newlines, and tabs until they are filled"
       '(("axc" 3) ("ax\n" 3) ("a\nbc" 3) ("x\tb" 2) ("1234567xb" 9) ("ax" 3))
       (in-text ""
         (setq overwrite-mode t)
         (list (typed "abc" 2 ?x) (typed "a\n" 2 ?x) (typed "abc" 2 ?\n) (typed "\tb" 1 ?x)
               (typed "1234567\tb" 8 ?x)
               (progn (setq overwrite-mode 'overwrite-mode-binary) (typed "a\n" 2 ?x)))))
(check "typing before a read-only letter that would be overwritten changes nothing"
       '(buffer-read-only "abc")
       (in-text "abc"
         (setq overwrite-mode t)
         (let ((field (make-extent 2 3)))
           (set-extent-property field 'start-open t) ; so that text can be inserted before it
           (set-extent-property field 'read-only t))
         (goto-char 2)
         (list (condition-case problem (self-insert-internal ?x) (error (car problem))) (buffer-substring))))

(check "a line is filled once, with point before a new newline"
       '(("a   " 5) ((5)) ("ab\n" 4) ((3 5)) ("ab" 3) ((3 5)))
       (in-text ""
         (let (calls)
           (setq auto-fill-function '(lambda () (setq calls (cons (point) calls))))
           (list (typed "a" 2 ?\  3) (list calls) (typed "ab" 3 ?\n) (list calls)
                 (typed "a" 2 ?b) (list calls)))))

(check "without UTF-8, letters are bytes"
       '(("a\303\303\303\251b" 6) ("ax\251b" 3) (1 2) "\303\203\302\251\303\251" "\303\251")
       (in-text ""
         (list (progn (typed "ab" 2 ?\303 3)
                      (let ((last-command 'self-insert-command)) (typed (buffer-substring) 5 ?\251)))
               (progn (setq overwrite-mode t) (typed "a\303\251b" 2 ?x))
               (list (letter-beginning 1 "\303\251") (letter-end 1 "\303\251"))
               (text-in-utf-8 "\303\251\351") (text-in-utf-8 "\303\251")))) ; one wrong byte makes a text Latin-1

;; ---- Abbrevs

(defun expanded (text)
  (erase-buffer)
  (insert text)
  (cons (expand-abbrev) (text-and-point)))

(defmacro with-abbrev (name expansion &rest body)
  (list 'in-text ""
        (list 'let '((global-abbrev-table (make-vector 7 0)))
              (list 'set (list 'intern name 'global-abbrev-table) expansion)
              (cons 'progn body))))

(check "an expansion gets the case of its abbrev"
       '((t "find outer otter" 17) (t "Find outer otter" 17) (t "Find Outer Otter" 17)
         (t "FIND OUTER OTTER" 17) (t "a find outer otter. " 21) (nil "x" 2) (nil "  " 3))
       (with-abbrev "foo" "find outer otter"
         (list (expanded "foo") (expanded "Foo") (expanded "FOO")
               (let ((abbrev-all-caps t)) (expanded "FOO")) (expanded "a foo. ") (expanded "x")
               (expanded "  "))))
(check "an abbrev in capitals expands to one word in capitals" '(t "OTTER" 6)
       (with-abbrev "o" "otter" (expanded "O")))

(check "an abbrev counts its uses and calls its function; the table of the buffer comes first"
       '((t "global" 7) (t "local!" 7) 2 "ab" 1 t)
       (with-abbrev "ab" "global"
         (list (expanded "ab")
               (let ((symbol (intern "ab" (setq local-abbrev-table (make-vector 1 0)))))
                 (set symbol "local")
                 (fset symbol '(lambda () (insert "!")))
                 (setplist symbol 1)
                 (prog1 (expanded "ab") (setq killed (symbol-plist symbol))))
               killed last-abbrev-text last-abbrev-location
               (eq last-abbrev (intern "ab" local-abbrev-table)))))

(check "a change function may kill the buffer during an expansion" '(t nil)
       (with-abbrev "ab" "global"
         (insert "Ab")
         (let ((after-change-functions '((lambda (&rest change) (kill-buffer "in-text")))))
           (list (expand-abbrev) (get-buffer "in-text")))))

(check "a dash can separate an abbrev from a prefix" '(t "reotter" 8 nil)
       (with-abbrev "o" "otter"
         (insert "re-o")
         (setq abbrev-start-location 3 abbrev-start-location-buffer (current-buffer))
         (append (cons (expand-abbrev) (text-and-point)) (list abbrev-start-location))))

(check "a hook that changes the buffer counts as an expansion" '(t "xy" 3)
       (in-text "x"
         (let ((pre-abbrev-expand-hook '(lambda () (insert "y"))))
           (cons (expand-abbrev) (text-and-point)))))

(check "a character that ends a word expands it" '(("otter " 7) ("ob" 3) ("o " 3))
       (with-abbrev "o" "otter"
         (setq abbrev-mode t)
         (list (typed "o" 2 ?\  ) (typed "o" 2 ?b) (progn (setq abbrev-mode nil) (typed "o" 2 ?\  )))))
