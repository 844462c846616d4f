;; Objects: types, numbers, symbols, variables, lists, sequences, equality.

;; ---- Types and conses

(check "type-of names every kind"
       '(cons symbol integer string vector float marker bit-vector subr buffer)
       (mapcar 'type-of (list '(1) 'a 1 "s" [1] 1.5 (make-marker) (make-bit-vector 1 0)
                              (symbol-function 'car) (current-buffer))))
(check "car and cdr accept only lists; those of nil are nil"
       '(nil nil (wrong-type-argument listp 5) (wrong-type-argument consp nil))
       (list (car nil) (cdr nil) (condition-case e (car 5) (error e))
             (condition-case e (setcar nil 1) (error e))))
(check "elements of arrays"
       '(98 2 1 (args-out-of-range "abc" 3) (args-out-of-range [1 2] -1)
         (wrong-type-argument bitp 5))
       (list (aref "abc" 1) (aref [1 2] 1) (aref #*010 1)
             (condition-case e (aref "abc" 3) (error e))
             (condition-case e (aref [1 2] -1) (error e))
             (condition-case e (aset (make-bit-vector 4 0) 2 5) (error e))))
(check "the name of a built-in symbol is read-only"
       '(error "Attempt to modify read-only object")
       (aset (symbol-name 'car) 0 ?x))

;; ---- Numbers

(check "integers wrap at 28 bits"
       '(-134217728 -2 -134217728 134217727)
       (list (+ 1 134217727) (* 134217727 2) (ash 1 27) (lsh -1 -1)))
(check "arithmetic"
       '(-5 0 7 3 -3 3.5 -1 1 -1 1.0 3.0 1 -1 -4 2)
       (list (- 5) (-) (- 10 1 2) (/ 7 2) (/ -7 2) (/ 7 2.0) (% -7 2) (mod -7 2) (mod 7 -2)
             (mod -7.0 2) (max 1 2.0 3) (min 3 1 1) (logand) (ash -8 -1) (ash 1 33)))
(check "division by zero, also if a debugger continues"
       '((arith-error) (arith-error) (arith-error))
       (list (condition-case e (/ 1 0) (error e)) (condition-case e (% 1 0) (error e))
             (condition-case e (/ 5 2 0) (error e))))
(check "comparisons accept markers, integers and floats"
       '(t t nil (wrong-type-argument number-or-marker-p a))
       (list (= 1 1.0) (< 1 2.5) (> 1 1) (condition-case e (< 1 'a) (error e))))
(check "numbers in strings"
       '("42" 12 1.5 1 0 1000.0 0.0)
       (list (number-to-string 42) (string-to-number " 12ab") (string-to-number "1.5")
             (string-to-number "1.5kg") (string-to-number "abc") (string-to-number "1e3")
             (string-to-number (concat "0." (make-string 400 ?0) "1"))))
(check "powers and rounding"
       '(1024 0 -1 1.0 -4 -4 3 2 4 -134217728 2.0)
       (list (expt 2 10) (expt 2 -1) (expt -1 -3) (expt 0.0 0.0) (floor -7 2) (floor 7 -2)
             (floor -7 -2) (round 2.5) (round 3.5) (truncate -134217728.5) (log 100 10.0)))
(check "errors of the math library name the condition and the function"
       '((domain-error "sqrt" -1.0) (singularity-error "log" 0.0) (overflow-error "exp" 1000.0)
         (underflow-error "exp" -1000.0) (singularity-error "pow" 0.0 -1.0)
         (range-error "truncate" 1.5e8))
       (mapcar '(lambda (form) (condition-case e (eval form) (error e)))
               '((sqrt -1) (log 0) (exp 1000) (exp -1000) (expt 0.0 -1) (truncate 1.5e8))))

;; ---- Symbols

(check "interning"
       '(t nil t nil t)
       (let ((table (make-vector 1 0)))
         (list (eq (intern "car") 'car) (intern-soft "no such name")
               (eq (intern "x" table) (intern "x" table)) (eq (intern "x" table) 'x)
               (progn (unintern "x" table) (eq (aref table 0) 0)))))
(check "an invalid `obarray' is replaced before the error"
       '((wrong-type-argument vectorp 5) t)
       (let* ((standard obarray) (e (condition-case e (progn (setq obarray 5) (intern "y")) (error e))))
         (list e (eq obarray standard))))
(check "mapatoms visits every symbol"
       '(b a)
       (let ((table (make-vector 1 0)) names)
         (intern "a" table)
         (intern "b" table)
         (mapatoms '(lambda (s) (setq names (cons (intern (symbol-name s)) names))) table)
         (nreverse names)))

;; ---- Variables

(check "native variables have a type and refuse other values"
       '(integer boolean object nil (wrong-type-argument integerp 1.5) 500 t)
       (list (built-in-variable-type 'max-lisp-eval-depth)
             (built-in-variable-type 'print-readably)
             (built-in-variable-type 'load-path)
             (built-in-variable-type 'checks-passed)
             (condition-case e (setq max-lisp-eval-depth 1.5) (error e))
             max-lisp-eval-depth
             (let ((print-gensym 0)) print-gensym)))
(check "constants and native variables cannot be made void"
       '((setting-constant nil 1) (setting-constant t) (error "Cannot makunbound" load-path))
       (list (condition-case e (set nil 1) (error e)) (condition-case e (makunbound t) (error e))
             (condition-case e (makunbound 'load-path) (error e))))
(setq aliased 1)
(check "an alias has its variable's value until it is removed"
       '(5 aliased 7 (cyclic-variable-indirection loop-1) (cyclic-variable-indirection loop-3)
         (error "Variable is magic and cannot be aliased" load-path))
       (list (progn (setq other-name 7) (defvaralias 'other-name 'aliased) (setq other-name 5) aliased)
             (indirect-variable 'other-name)
             (progn (defvaralias 'other-name nil) other-name)
             (condition-case e
                 (progn (defvaralias 'loop-1 'loop-2) (defvaralias 'loop-2 'loop-1) loop-1)
               (error e))
             (condition-case e (progn (defvaralias 'loop-3 'loop-3) loop-3) (error e))
             (condition-case e (defvaralias 'load-path 'x) (error e))))
(setq handled 1)
(check "a value handler replaces an operation"
       '((handled (3) set data nil) 1 nil)
       (let (seen)
         (dontusethis-set-symbol-value-handler
          'handled 'set-value '(lambda (&rest args) (setq seen args)) 'data)
         (set 'handled 3)
         (let ((value handled))
           (dontusethis-set-symbol-value-handler 'handled 'set-value nil)
           (list seen value (built-in-variable-type 'handled)))))

;; ---- Lists and sequences

(check "append, concat and vconcat accept every kind of sequence"
       '((1 2 . x) nil "12ab" "" [97 1 0] (49 50) ",")
       (list (append '(1) nil '(2) 'x) (append) (concat 12 "a" '(98)) (concat) (vconcat "a" #*10)
             (append 12 nil) (concat '(300))))
(check "parts of sequences"
       '([b c] "bc" (b c) (args-out-of-range (a b c) 2 1) (args-out-of-range [1 2] 0 3) nil a)
       (list (subseq [a b c d] -3 -1) (substring "abcd" -3 -1) (subseq '(a b c) 1)
             (condition-case e (subseq '(a b c) 2 1) (error e)) (condition-case e (subseq [1 2] 0 3) (error e))
             (elt '(a b) 5) (elt '(a b) -1)))
(check "the order of strings" '(t nil nil)
       (list (string-lessp "ab" "abc") (string-lessp "ab" "ab") (string-lessp "b" "abc")))
(check "searching and deleting"
       '((b c) (a . 1) (2 . b) (2) nil (1 3))
       (list (memq 'b '(a b c)) (assq 'a '(x (a . 1))) (rassq 'b '((1 . a) (2 . b)))
             (delq 1 (list 1 2 1)) (delete "x" (list "x")) (delete "x" (list 1 "x" 3))))
(check "nconc and nreverse"
       '((1 2) (1 . x) (3 2 1))
       (list (nconc nil (list 1) nil (list 2)) (nconc (list 1) 'x) (nreverse (list 1 2 3))))
(check "dotted and circular lists"
       '((wrong-type-argument listp 3) 2 t)
       (let ((circle (list 1 2 3)))
         (setcdr (nthcdr 2 circle) circle)
         (list (condition-case e (length '(1 2 . 3)) (error e)) (safe-length '(1 2 . 3))
               (integerp (safe-length circle)))))
(check "mapping"
       '((98 99) "a-b" "" (0 1))
       (list (mapcar '1+ "ab") (mapconcat 'identity '("a" "b") "-") (mapconcat 'identity nil "-")
             (mapcar 'identity #*01)))
(check "sort is stable"
       '((1 . a) (1 . b) (2 . c) (3 . d))
       (sort (list '(3 . d) '(1 . a) '(2 . c) '(1 . b)) '(lambda (x y) (< (car x) (car y)))))
(check "errors about wrong types contain the predicate"
       '((wrong-type-argument sequencep 5) (wrong-type-argument stringp 5)
         (wrong-type-argument natnump -1) (wrong-type-argument bitp 2))
       (mapcar '(lambda (form) (condition-case e (eval form) (error e)))
               '((length 5) (substring 5 1) (make-list -1 0) (bvconcat [1 0 2]))))

;; ---- Equality and properties

(defun nest (n) (let (x) (while (> n 0) (setq x (list x) n (1- n))) x))
(check "equal compares contents down to 200 levels"
       '(t nil t t (error "Stack overflow in equal"))
       (list (equal '(1 "a" [2.5]) (list 1 "a" (vector 2.5))) (equal 1 1.0)
             (equal (make-list 100000 1) (make-list 100000 1)) (equal #*10 #*10)
             (condition-case e (equal (nest 300) (nest 300)) (error e))))
(check "property lists"
       '(2 (a 3 b 2) (c 4 a 1) (b 2) nil (malformed-property-list (a 1 b) (b)) (a 1 b 2) t)
       (list (plist-get '(a 1 b 2) 'b) (plist-put (list 'a 1 'b 2) 'a 3) (plist-put (list 'a 1) 'c 4)
             (plist-remprop (list 'a 1 'b 2) 'a) (valid-plist-p '(a 1 b))
             (condition-case e (plist-get '(a 1 b) 'b) (error e))
             (canonicalize-plist (list 'a 1 'b 2 'a 3)) (plists-eq '(b 2 a 1) '(a 1 b 2))))
(check "properties of symbols and strings"
       '(1 2 none (p 2) t (error "Object type has no properties" [1]))
       (let ((s (make-string 3 ?a)))
         (put 'some-symbol 'p 1)
         (aset s 0 ?b)
         (put s 'p 2)
         (list (get 'some-symbol 'p) (get s 'p) (get s 'q 'none) (object-plist s)
               (remprop s 'p) (condition-case e (get [1] 'p) (error e)))))
