;; The byte-code interpreter: every instruction, and code that is broken.

(defun run (constants depth &rest bytes)
  "Run the code of BYTES, a list of numbers and of lists of numbers."
  (byte-code (concat (apply 'append (mapcar '(lambda (x) (if (listp x) x (list x))) bytes))) constants depth))

(defun call (opcode arguments &rest operands)
  "Return the result of the instruction OPCODE with ARGUMENTS on the stack, or the symbol of its error."
  (let ((pushes nil) (i 0))
    (while (< i (length arguments))
      (setq pushes (cons (+ 192 i) pushes) i (1+ i)))
    (condition-case error
        (run (vconcat arguments) (1+ i) (nreverse pushes) opcode operands 135)
      (error (car error)))))

(defun wrong-rows (rows)
  "Return those of ROWS, each (OPCODE VALUE ARGUMENT...), that have another result, with that result."
  (let (wrong)
    (while rows
      (let ((value (call (car (car rows)) (cdr (cdr (car rows))))))
        (or (equal value (nth 1 (car rows)))
            (setq wrong (cons (list (car rows) value) wrong))))
      (setq rows (cdr rows)))
    wrong))

(defvar v 'value)
(setplist 'v '(property 5))
(fset 'function-of-v 'car)

(check "instructions on data"
       nil
       (wrong-rows
        (list '(56 b 1 (a b c)) '(56 nil 5 (a)) '(56 wrong-type-argument a (a)) '(56 wrong-type-argument 1 (a . b))
              '(57 t a) '(57 nil "a") '(58 t (a)) '(58 nil nil) '(59 t "a") '(59 nil a) '(60 t nil) '(60 t (a))
              '(60 nil a) '(61 t a a) '(61 nil (a) (a)) '(62 (b c) b (a b c)) '(63 t nil) '(63 nil a)
              '(64 a (a b)) '(64 nil nil) '(64 wrong-type-argument a) '(65 (b) (a b)) '(65 nil nil)
              '(65 wrong-type-argument a) '(66 (a . b) a b) '(67 (a) a) '(68 (a b) a b) '(69 (a b c) a b c)
              '(70 (a b c d) a b c d) '(71 3 "abc") (list 72 ?b "abc" 1) '(72 args-out-of-range [a] 1)
              (list 73 'x (vector 1 2) 1 'x) '(74 value v) '(74 void-variable no-such-variable)
              '(75 car function-of-v) '(76 5 v 5) '(77 cdr function-of-v cdr) '(78 5 v property)
              '(79 "bc" "abcd" 1 3) '(80 "ab" "a" "b") '(81 "abc" "a" "b" "c") '(82 "abcd" "a" "b" "c" "d")
              '(150 "AB" "ab") '(151 "ab" "AB") '(152 t "a" a) '(152 nil "a" "A") '(153 t "a" "b")
              '(154 t (a "b") (a "b")) '(155 (c) 2 (a b c)) '(156 c (a b c) 2) '(157 ("b") "b" ("a" "b"))
              '(158 (b . 2) b ((a . 1) (b . 2))) (list 159 '(c b a) (list 'a 'b 'c)) (list 160 'x (list 1) 'x)
              (list 161 'x (list 1) 'x) '(162 a (a)) '(162 nil a) '(163 (b) (a b)) '(163 nil a)
              (list 164 '(1 2 3) (list 1) '(2 3)) '(167 t 1) '(167 t 1.5) '(167 nil a) '(168 t 1) '(168 nil 1.5))))
(check "instructions on numbers"
       nil
       (wrong-rows
        (list '(83 4 5) '(83 134217727 -134217728) '(83 0.5 1.5) '(84 -134217728 134217727) '(84 2.5 1.5)
              '(84 wrong-type-argument a) '(85 t 1 1.0) '(85 nil 1 2) '(85 wrong-type-argument 1 a) '(86 t 2 1)
              '(86 nil 1 1) '(87 t 1 2) '(88 t 1 1) '(88 nil 1.5 1) '(89 t 1 1) '(89 nil 1 2) '(90 2 5 3)
              '(90 0.5 2 1.5) '(91 -5 5) '(91 -134217728 -134217728) '(91 -1.5 1.5) '(92 8 5 3)
              '(92 -134217728 134217727 1) '(92 wrong-type-argument a 1) '(93 5 5 3) '(94 3 5 3) '(95 15 5 3)
              '(165 2 7 3) '(165 arith-error 1 0) '(166 1 7 3))))
(check "markers are converted to their positions"
       '(t 6)
       (in-text "abcdef" (list (call 85 (list (copy-marker 5) 5)) (call 92 (list (copy-marker 5) 1)))))
(check "instructions on text"
       '((3 7 1 99 98 2 nil nil nil nil) (6 102 nil) (5 t) ("cde" 3 -2) (0 wrong-type-argument)
         ("de" (4 6) 1 7) ("abf" 4) 119 "axxyyz")
       (list
        (in-text "abcdef"
          (goto-char 3)
          (mapcar '(lambda (opcode) (call opcode nil)) '(96 100 101 103 104 105 108 109 110 111)))
        (in-text "abcdef" (list (call 98 '(6)) (call 102 '(nil)) (call 102 '(9))))
        (in-text "abcdef"
          (goto-char 1)
          (list (progn (call 117 '(4)) (point)) (call 118 '(1))))
        (in-text "abcdef"
          (list (call 123 '(3 6)) (progn (goto-char 1) (+ (call 119 '("a-c" nil)) 0)) (call 120 '("bc" nil))))
        (in-text "ab\ncd" (goto-char 1) (list (call 121 '(1)) (call 121 '(a))))
        (in-text "abcdef"
          (call 125 '(4 6))
          (list (buffer-substring) (list (point-min) (point-max)) (progn (call 126 nil) (point-min)) (point-max)))
        (in-text "abcdef" (call 124 '(3 6)) (list (buffer-substring) (progn (goto-char 1) (call 127 '(1)) (point))))
        (call 122 '(?a))
        (in-text "a" (call 99 '("xx")) (call 177 '("y" ?y "z") 3) (buffer-substring))))
(check "buffers, markers and columns"
       '(t t 5 8)
       (in-text "abcdef"
         (list (eq (call 112 nil) (current-buffer))
               (eq (call 113 (list (current-buffer))) (current-buffer))
               (marker-position (call 147 (list (make-marker) 5 (current-buffer))))
               (progn (call 106 '(8)) (current-column)))))

;; ---- Variables, calls and bindings

(check "variables, by each width of the operand"
       '(value (void-variable no-such-variable) (wrong-type-argument symbolp "a") 500 5 (1 2))
       (let ((long (make-vector 300 'v)) (v 'value))
         (list (run [v] 1 8 135)
               (condition-case e (run [no-such-variable] 1 8 135) (error e))
               (condition-case e (run ["a"] 1 8 135) (error e))
               (run [max-lisp-eval-depth] 1 8 135)
               (progn (aset long 299 5) (run long 2 129 43 1 22 10 15 10 0 135))
               (run [v w 1 2] 2 194 24 195 25 8 9 68 42 135))))
(check "calls take the function and its arguments"
       '((1 2) 28 (void-function no-such-function))
       (list (run [list 1 2] 3 192 193 194 34 135)
             (run [+ 1 2 3 4 5 6 7] 8 192 193 194 195 196 197 198 199 38 7 135)
             (condition-case e (run [no-such-function] 1 192 32 135) (error e))))
(check "lists and strings of any length"
       '((a b c d e) "abcde")
       (list (call 175 '(a b c d e) 5) (call 176 '("a" "b" "c" "d" "e") 5)))
(check "conditional jumps, absolute and relative, with nil and with a"
       '((yes no) (no yes) (nil no) (no a) (yes no) (no yes) (nil no) (no a))
       (mapcar '(lambda (bytes)
                  (mapcar '(lambda (value) (run (vector value 'no 'yes) 1 bytes)) '(nil a)))
               '((192 131 6 0 193 135 194 135) (192 132 6 0 193 135 194 135)
                 (192 133 6 0 193 135 135) (192 134 6 0 193 135 135)
                 (192 171 130 193 135 194 135) (192 172 130 193 135 194 135)
                 (192 173 130 193 135 135) (192 174 130 193 135 135))))
(check "jumps back"
       '(10 10)
       (list (let ((v 0)) (run [v 10] 2 8 84 137 16 193 85 131 0 0 8 135))
             (let ((v 0)) (run [v 10] 2 8 84 137 16 193 85 171 120 8 135))))
(check-t "a loop of jumps can be interrupted"
         (condition-case nil
             (run [quit-flag t] 1 193 16 130 2 0)
           (quit t)))

;; ---- Instructions that evaluate forms or restore a state

(check "catch, condition-case and unwind-protect"
       '(5 (wrong-type-argument listp 1) (a done))
       (list (run [x (throw 'x 5)] 2 192 193 141 135)
             (run [e (car 1) ((error e))] 3 192 193 194 143 135)
             (let ((v nil)) (list (run [((setq v 'done)) a] 2 192 142 193 41 135) v))))
(check "saved excursions and restrictions"
       '(2 1 (3 . 1) 1)
       (in-text "abcdef"
         (goto-char 2)
         (list (run [5] 2 138 192 98 136 41 96 135)
               (run [3 5] 3 140 192 193 125 136 41 101 135)
               (run [3 5] 3 140 192 193 125 136 101 146 101 66 135)
               (point-min))))
(check "output to a temporary buffer"
       '(a "text")
       (progn (run ["name" princ "text" a] 4 192 144 193 194 33 136 195 145 135)
              (list 'a (save-excursion (set-buffer "name") (buffer-substring)))))

(check "`read-char' and `save-window-excursion'"
       '(120 nil (b restored))
       (let ((restored nil))
         (fset 'read-char '(lambda () ?x))
         (fset 'current-window-configuration '(lambda () 'restored))
         (fset 'set-window-configuration '(lambda (configuration) (setq restored configuration)))
         (list (call 114 nil) (call 116 nil) (list (call 139 '(('a 'b))) restored))))

;; ---- Invalid code

(check "invalid code is an error"
       '("no such opcode" "no such opcode" "no such opcode" "cut short" "cut short" "no such constant"
         "no such constant" "no such constant" "stack overflow" "stack overflow" "stack underflow"
         "stack underflow" "stack underflow" "stack underflow" "jump outside the code"
         "jump outside the code" "jump outside the code" "unbind without a binding")
       (mapcar '(lambda (bytes)
                  (condition-case error
                      (run [a b] 2 bytes)
                    (error (substring (nth 1 error) (length "Invalid byte code: ")))))
               '((0 135) (180 135) () (130 0) (129) (194 135) (14 200 135) (129 0 1 135)
                 (192 192 192 135) (192 137 137 135) (135) (136 135) (192 66 135) (192 36 135)
                 (130 200 0) (170 0) (192 132 255 255 135) (41 135))))
(check "bindings that the code does not undo are an error"
       '(error "binding stack not balanced (serious byte compiler bug)")
       (let ((v 1)) (run [v 1] 1 193 24 193 135)))
(check "arguments of byte-code"
       '((wrong-type-argument stringp 5) (wrong-type-argument vectorp 5) (wrong-type-argument natnump -1))
       (mapcar '(lambda (arguments) (condition-case e (apply 'byte-code arguments) (error e)))
               '((5 [] 1) ("" 5 1) ("" [] -1))))
(check "a stack that is too deep is an error"
       '(a error)
       (list (byte-code "\300\207" [a] 1000000)
             (condition-case e (byte-code "\300\207" [a] 134217727) (error (car e)))))

;; ---- Code that stays in its file until it is needed

(check "the code of a function is read when it is first called"
       '((cons 2) (string 2))
       (let ((f (make-byte-code '(x) (cons (expand-file-name "lazy-code.txt" (car load-path)) 8) nil 1)))
         (list (list (if (consp (compiled-function-instructions f)) 'cons) (funcall f 1))
               (list (if (stringp (compiled-function-instructions f)) 'string) (funcall f 1)))))
