;; Reading, printing and formatting.

(defun read-all (text) (car (read-from-string text)))
(defun error-of (text) (condition-case e (read-all text) (error e)))

;; ---- What is printed reads back

(check "printed objects read back equal"
       t
       (let ((objects (list 12 -5 1.5 1e100 "a\"b\\c\nd\000\377" 'a\.b '\.5 '\12 '\+5 '- '\1e5
                            [1 (2 . 3) "x"] #*0110 '(quote x) '(a . b) (make-string 3 200)
                            (make-byte-code '(x) "\300\207" [5] 1 "Doc." nil))))
         (let ((print-readably t))
           (or (equal objects (read-all (prin1-to-string objects)))
               (prin1-to-string objects)))))
(check "texts of objects"
       '("\\12" "a\\.b" "1.0" "0.5" "1e+100" "(quote x)" "#<subr car>" "#<special-form if>" "[]"
         "(a . b)")
       (mapcar 'prin1-to-string (list '\12 'a.b 1.0 0.5 1e100 ''x (symbol-function 'car)
                                      (symbol-function 'if) [] '(a . b))))
(check "limits on what is printed"
       '("(1 2 ...)" "[1 2 ...]" "(1 2 3)" "[ ...]" "(...)" "\"abc ...\"")
       (list (let ((print-length 2)) (prin1-to-string '(1 2 3)))
             (let ((print-length 2)) (prin1-to-string [1 2 3]))
             (let ((print-length 0)) (prin1-to-string '(1 2 3)))
             (let ((print-length 0)) (prin1-to-string [1 2 3]))
             (let ((print-level 1)) (prin1-to-string '((1))))
             (let ((print-string-length 3)) (prin1-to-string "abcdef"))))
(check "circular structures are errors, nested or along the cdrs"
       '((error "Apparently circular structure being printed")
         (error "Apparently circular structure being printed"))
       (mapcar '(lambda (x) (condition-case e (prin1-to-string x) (error e)))
               (list (let ((x (list 1))) (setcar x x) x) (let ((x (list 1 2))) (setcdr (cdr x) x) x))))
(check "limits hold for each text, also when another one is printed meanwhile"
       t
       (let* ((text "") (x (list (make-string 9000 ?a) '(((deep))))) (print-level 2)
              (whole (prin1-to-string x)))
         (prin1 x '(lambda (c)
                     (if (equal text "") (error-message-string '(error "other")))
                     (setq text (concat text (list c)))))
         (or (equal text whole) text)))
(check "a list is printed to its old end if that is cut off meanwhile"
       t
       (let* ((text "") (x (mapcar 'number-to-string (make-list 400 7)))
              (whole (prin1-to-string x)))
         (prin1 x '(lambda (c)
                     (if (cdr x) (progn (setcdr x nil) (garbage-collect)))
                     (setq text (concat text (list c)))))
         (or (equal text whole) text)))
(check "unreadable objects are refused when asked to print readably"
       'error
       (condition-case e (let ((print-readably t)) (prin1-to-string (current-buffer))) (error (car e))))
(check "messages of errors"
       '("Foo: 1, \"x\"" "Wrong type argument: listp, 5" "Opening: no such file, f" "Peculiar error: a")
       (mapcar 'error-message-string
               '((error "Foo" 1 "x") (wrong-type-argument listp 5)
                 (file-error "Opening" "no such file" "f") (no-such-error a))))

(check "characters above 255 from a source function end no symbol"
       '(a 2)
       (let* ((input (list ?\( ?a ?\  290 ?b ?\))) (reads 0)
              (object (read '(lambda (&optional again)
                               (if (> (setq reads (1+ reads)) 100) (signal 'error '("endless")))
                               (if again (setq input (cons again input))
                                 (prog1 (car input) (setq input (cdr input))))))))
         (list (car object) (length object))))
(check "a source function may itself read other objects"
       '(hello "a text" 12 (a b))
       (mapcar '(lambda (text)
                  (let ((next -1))
                    (read '(lambda (&optional again)
                             (read-from-string "(zz \"zz\" 9)")
                             (if again (setq next (1- next))
                               (setq next (1+ next))
                               (if (< next (length text)) (aref text next)))))))
               '("hello" "\"a text\"" "12" "(a b)")))

;; ---- Where it is printed to

(check "a function gets each character, a stream argument nil means standard-output"
       '("\"ab\"" "\"ab\"")
       (let* (got (collect '(lambda (c) (setq got (concat got (list c))))))
         (list (progn (prin1 "ab" collect) got)
               (progn (setq got "") (let ((standard-output collect)) (prin1 "ab")) got))))
(check "a buffer of temporary output may be killed meanwhile" 'value
       (with-output-to-temp-buffer "*output*" (kill-buffer "*output*") 'value))
(check "output is inserted at the position of a buffer or marker"
       "x(1)y"
       (progn (set-buffer (get-buffer-create "print target"))
              (erase-buffer)
              (princ "xy" (current-buffer))
              (let ((m (make-marker)))
                (set-marker m 2)
                (prin1 '(1) m)
                (princ (marker-position m) '(lambda (c))))
              (buffer-substring)))

;; ---- Reading

(check "numbers, and symbols that look like numbers"
       '(1 1.0 0.5 5 0 31 511 5 1 t t)
       (append (mapcar 'read-all '("1." "1.0" ".5" "+5" "-0" "#x1F" "#o777" "#b101" "?\\C-a"))
               (list (symbolp (read-all "1.e5")) (symbolp (read-all "+")))))
(check "characters"
       '(127 225 65 65 10 2097249)
       (mapcar 'read-all '("?\\^?" "?\\M-a" "?\\101" "?\\x41" "?\\n" "?\\S-a")))
(check "an incomplete character is an error"
       '(end-of-file end-of-file end-of-file error)
       (mapcar '(lambda (text) (car (error-of text))) '("?" "?\\" "?\\C-" "?\\C")))
(check "reading a keyword makes it its own value" ':key
       (progn (set ':key 5) (symbol-value (read-all ":key"))))
(check "quoting and backquoting"
       '((quote a) (function a) (backquote (a (\, b) (\,@ c))) (\` (a (\, b))) \,x)
       (mapcar 'read-all '("'a" "#'a" "`(a ,b ,@c)" "(` (a (, b)))" ",x")))
(check "comments, skipped text, uninterned symbols, strings over lines"
       '((a b) x "ab" nil)
       (list (read-all "(a ; (\n b)") (read-all "#@5abcdex") (read-all "\"a\\\nb\"")
             (eq (read-all "#:a") 'a)))
(check "malformed text gives its message"
       '((invalid-read-syntax ")") (invalid-read-syntax ". in wrong context")
         (invalid-read-syntax "\".\" in a vector") (invalid-read-syntax "\"]\" in a list")
         (invalid-read-syntax "#") (invalid-read-syntax "Cannot read unreadable object")
         (end-of-file "internal input stream")
         (invalid-read-syntax "Integer constant overflow in reader" "134217728" 10)
         (invalid-read-syntax "Invalid integer constant in reader" "102" 2)
         (invalid-read-syntax "structure type not specified")
         (invalid-read-syntax "#[...] used with wrong number of elements"))
       (mapcar 'error-of '(")" "(a . b c)" "[a . b]" "(a ]" "#~" "#<x>" "(a" "134217728" "#b102" "#s()"
                           "#[(x) \"\" [1]]")))
(check "text nested without end is an error, not a crash"
       '(error error)
       (mapcar '(lambda (text) (car (error-of text)))
               (list (make-string (many 3000000) ?\()
                     (concat "?\\" (apply 'concat (make-list 300000 "M-\\"))))))
(check "a function as the source"
       '(ab 1)
       (let ((text '(?a ?b ?\  ?1)) (index -1))
         (defun next-char (&optional back)
           (if back (setq index (1- index)) (setq index (1+ index)) (nth index text)))
         (list (read 'next-char) (read 'next-char))))
(check "read-from-string returns where it stopped, counted from the beginning of the string"
       '((a . 3) (b . 5))
       (list (read-from-string "  a b") (read-from-string "  a b" 3)))

;; ---- format

(check "conversions, widths, precisions, numbered arguments"
       '("3 3.142 ff 010 +5" "   ab|ab   |a" "b a" "\"x\" x" "%" "A" "2 2.000000" "00042" "ab")
       (list (format "%d %.3f %x %#o %+d" 3 3.14159 255 8 5) (format "%5s|%-5s|%.1s" "ab" "ab" "ab")
             (format "%2$s %1$s" "a" "b") (format "%S %s" "x" 'x) (format "%%") (format "%c" 65)
             (format "%d %f" 2.7 2) (format "%05d" 42) (format "%5.2s" "abcdef")))
(check "padding with zeros comes after the sign, and never after the number"
       '("-0003" "-0003.50" "3    |" "0x00ff" "  inf")
       (list (format "%05d" -3) (format "%08.2f" -3.5) (format "%-05d|" 3) (format "%#06x" 255)
             (format "%05f" (* 1e300 1e300))))
(check "any precision fits"
       '(752 t)
       (list (length (format "%.450f" 1e300)) (> (length (format "%.9999f" 1e300)) 700)))
(check "malformed formats"
       '((wrong-number-of-arguments format 1 "%d %d") (error "Premature end of format string")
         (error "Invalid converter character y")
         (error "format specifier %d doesn't match argument type"))
       (mapcar '(lambda (form) (condition-case e (eval form) (error e)))
               '((format "%d %d" 1) (format "%") (format "%y" 1) (format "%d" "x"))))
(check-t "if a temporary buffer cannot be emptied, the same buffer stays current"
         (let ((here (current-buffer)))
           (in-text "old"
             (let ((before-change-functions '((lambda (from to) (signal 'error nil)))))
               (set-buffer here)
               (condition-case nil (with-output-to-temp-buffer "in-text" nil) (error nil))
               (eq here (current-buffer))))))
