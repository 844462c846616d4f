;; The compiler: compiled code does what the interpreter does with the same forms.

(setq load-path (cons (expand-file-name "../library" (car load-path)) load-path))
(mapcar '(lambda (file) (load file nil t))
        '("messages" "control" "backquote" "lists" "bytecode" "byte-compile"))

(defvar global 'global)
(defvar user-option 1 "*An option.")
(defmacro twice (form) (list 'progn form form))
(defun add (a &optional b &rest c) (list a b c))
(defun signal-it (&rest data) (signal 'error data))
(defun log (x) (setq logged (cons x logged)) x)

(defun outcome (function)
  "Call FUNCTION. Return its value or error, what it logged, and the variables that it may have changed."
  (let ((logged nil) (a 1) (b 2) (l (list 1 2 3)))
    (let ((value (condition-case error (funcall function) (t (list 'signalled error)))))
      (list value logged a b l global (current-buffer)))))

(defun differences (forms)
  "Return those of FORMS whose result changes when they are compiled, with both results."
  (let (result)
    (if collecting                      ; collecting garbage at every call is slow: test only the first form
        (setcdr forms nil))
    (while forms
      (let* ((function (list 'lambda nil (car forms)))
             (interpreted (outcome function))
             (compiled (outcome (byte-compile function))))
        (or (equal interpreted compiled)
            (setq result (cons (list (car forms) interpreted compiled) result))))
      (setq forms (cdr forms)))
    result))

(check "constants, variables and quoting"
       nil
       (differences '(1 "s" 1.5 nil t :key [a b] 'a '(a . b) a no-such-variable user-option
                      (function car) (funcall (function (lambda (x) (* x 2))) 4) (progn a nil))))
(check "conditions"
       nil
       (differences
        '((if a 1 2) (if nil 1 2 3) (if nil 1) (if 1 2) (if t (note 1) (note 2)) (if nil (note 1) (note 2))
          (if (not a) 1 2) (if (null (not a)) 1 2)
          (if (and a b) 1 2) (if (and a nil b) 1 2) (if (or nil a) 1 2) (if (or nil (not a)) 1 2)
          (if (and (or nil a) (not (and a nil))) 1 2) (if (and) 1 2) (if (or) 1 2)
          (if (or (and a (not b)) (and nil a) (not a)) 1 2)
          (and) (or) (and a) (or a) (and a b) (and a nil b) (or nil b) (or nil nil) (not a) (not nil)
          (progn (and a (note 1)) (or a (note 2)) (and nil (note 3)) (or nil (note 4)) (if nil (note 5)))
          (cond) (cond (a)) (cond (nil)) (cond (nil 1) (b)) (cond (nil 1) (t 2 3)) (cond ((not a) 1))
          (cond ((not a) 1) ((eq a 1) (note 5) 6) (t 7)) (progn (cond (nil) ((note 1)) ((note 2))) 3)
          (list (cond (nil 1) (t 2) (3 4)) (if a (cond (nil 1)) 5) (or (cond (b)) 3)))))
(check "loops"
       nil
       (differences
        '((while nil) (let ((i 0)) (while (< i 5) (note i) (setq i (1+ i))) i)
          (let ((i 0)) (while (not (= (setq i (1+ i)) 5)))  i)
          (let ((i 0)) (while (progn (note i) (setq i (1+ i)) (and (< i 5) (/= i 3)))) i)
          (catch 'end (while t (setq a (1+ a)) (if (> a 10) (throw 'end a))))
          (list (let (x) (while (setq x (cdr l)) (setq l x)) x) l)
          (dolist (x l (note 'end)) (note x)))))
(check "sequences"
       nil
       (differences '((progn) (progn 1 2) (prog1 (note 1) (note 2)) (prog2 (note 1) (note 2) (note 3))
                      (progn (prog1 (note 1) 2) (prog2 1 (note 2)) 3) (twice (setq a (* a 3)))
                      (list (prog1 a (setq a 2)) (progn (setq a 3) a)))))
(check "variables"
       nil
       (differences
        '((setq) (setq a 5) (setq a 5 b (1+ a)) (progn (setq a 5 b (1+ a)) nil) (list (setq a b b a) a b)
          (setq nil 1) (setq :key 1) (setq-default global 1) (setq-default global 2 user-option global)
          (let ((x 1)) x) (let (a b) (list a b)) (let ((a b) (b a)) (list a b)) (let* ((a b) (b a)) (list a b))
          (let ((a) b) (setq a 1) (list a b)) (let* () 1) (let nil) (let ((a 5) (a 6)) (list a b))
          (let* ((a 5) (a (1+ a))) (list a b)) (progn (let ((a 5)) (note a)) (note a))
          (let ((a 5)) (let ((a 6)) (setq a 7) (note a)) (note a)) (let ((nil 1)) 1)
          (let ((a1 1) (a2 2) (a3 3) (a4 4) (a5 5) (a6 6) (a7 7) (a8 8))
            (setq a8 (+ a8 a7)) (list a1 a2 a3 a4 a5 a6 a7 a8))
          (let ((max-specpdl-size 1000)) max-specpdl-size) (let ((debug-on-next-call nil)) (setq inhibit-quit 5))
          (let ((fill-column 10)) (list fill-column (default-value 'fill-column))))))
(check "calls"
       nil
       (differences
        '((add 1) (add 1 2) (add 1 2 3 4) (add) (no-such-function a) ((lambda (x y) (list y x)) 1 2)
          (funcall 'add 1 2) (funcall (lambda (&rest x) x) 1 2 3 4 5 6 7 8) (apply 'add 1 '(2 3 4))
          (funcall 'if a b) ("text" 1) (list) (list 1) (list 1 2) (list 1 2 3 4) (list 1 2 3 4 5 6 7)
          (concat) (concat "a") (concat "a" "b") (concat "a" '(98 99) [100] "e" "f") (add (note 1) (note 2))
          (mapcar (lambda (x) (+ x a)) l) (mapcar '1+ l) (list (+) (+ 1) (+ 1 2) (+ 1 2 3) (+ 134217727 1 1.0))
          (list (- 5) (- 5 1) (- 5 1 1) (- 1.5) (-)) (list (* 2 3) (* 2 3 4) (/ 7 2) (/ 8 2 2) (% 7 -2))
          (/ 1 0) (list (max 1 2) (max 1) (max 1 2 3) (min 1 2)) (- 'x) (car) (car 1 2) (cons 1)
          (list (cadr l) (caddr l) (cddr l)) (cadr 1) (cadr 1 2) (substring "abcd" 1) (substring "abcd" 1 2)
          (list (< 1 2) (< 1 2 3) (> 1 2) (= 1 1.0) (>= 1 1) (<= 2 1)))))
(check "exits, and what they restore"
       nil
       (differences
        '((catch 'x (note 1) (throw 'x 2)) (catch 'x 1 2) (catch 'x) (throw 'x 1) (list (catch a b) 1)
          (catch 'x (let ((a 5)) (throw 'x a))) (progn (catch 'x (note 1)) 2)
          (unwind-protect (note 1) (note 2) (note 3)) (unwind-protect 1)
          (catch 'x (unwind-protect (throw 'x 1) (setq a 7))) (progn (unwind-protect (note 1) (note 2)) 2)
          (condition-case e (signal-it 1 2) (error e)) (condition-case nil (signal-it) (error 1 2))
          (condition-case e (car 1) ((void-variable wrong-type-argument) (note (cdr e)) 3))
          (condition-case e (progn (note 1) a)) (condition-case e (car 1) (void-variable 3))
          (list 1 (condition-case nil no-such-variable (error)) 2)
          (let ((x 5)) (condition-case x (signal-it x) (error (cdr x)))))))
(check "definitions inside of functions"
       nil
       (differences
        '((progn (defun defined-in (x) "Text." (* x a)) (defined-in 4)) (defun defined-in (x) x)
          (progn (makunbound 'var-in) (defvar var-in (note 1) "*Text.") (defvar var-in (note 2))
                 (list var-in (user-variable-p 'var-in)))
          (defconst const-in a) (defmacro macro-in (x) (list 'note x)) (progn (macro-in 1) 2)
          (eval-when-compile (+ 1 2)))))
(check "buffers"
       nil
       (differences
        '((in-text "one two"
            (goto-char (point-min))
            (list (point) (forward-char) (char-after) (char-after 1) (following-char) (preceding-char) (bobp)
                  (save-excursion (goto-char 4) (insert "-" "+") (eobp)) (buffer-substring) (point)))
          (in-text "one two"
            (list (save-restriction (narrow-to-region 2 4) (list (point-min) (point-max) (buffer-substring)))
                  (point-max) (progn (save-excursion (goto-char 1) (insert "x")) (point)) (insert) (insert ?a))))))

;; ---- Properties of compiled functions

(check "parameters, documentation and `interactive' form"
       '((x &optional y) "Doc." (interactive "P") (interactive nil) nil "value" t)
       (let ((f (byte-compile '(lambda (x &optional y) "Doc." (interactive "P") x))))
         (list (compiled-function-arglist f) (compiled-function-doc-string f) (compiled-function-interactive f)
               (compiled-function-interactive (byte-compile '(lambda () (interactive) 1)))
               (compiled-function-interactive (byte-compile '(lambda () 1)))
               (funcall (byte-compile '(lambda () "value")))
               (compiled-function-p (byte-compile 'add)))))
(check "many constants, variables and long jumps"
       (if collecting '(6 6) '(45150 45150))
       (let ((forms '(sum)) (i 0))
         (while (< i (if collecting 3 300))
           (setq i (1+ i)
                 forms (cons (list 'if 'flag (list 'setq 'sum (list '+ 'sum (intern (concat "v" i))))) forms))
           (set (intern (concat "v" i)) i))
         (let ((flag t) (sum 0))
           (list (eval (cons 'progn forms))
                 (progn (setq sum 0) (funcall (byte-compile (list 'lambda nil (cons 'progn forms)))))))))
(or collecting
    (check "code that is too long is an error"
           '(error "70000 bytes of code in one function; the limit is 65535")
           (byte-compile (cons 'lambda (cons nil (make-list 35000 'a))))))
(check "mistakes in special forms are errors"
       '("too few arguments for `if'" "`setq' without a value for `b'"
         "`let' bindings can have only one value-form: (a 1 2)")
       (mapcar '(lambda (form) (condition-case error (byte-compile (list 'lambda nil form)) (error (nth 1 error))))
               '((if a) (setq a 1 b) (let ((a 1 2)) a))))
(defun called (&optional x)
  (interactive)
  (list (interactive-p) (condition-case nil (progn (if (interactive-p) t)) (error 1))))
(check "`interactive-p' in compiled functions"
       '((nil nil) (t t) (nil nil) (t t))
       (let ((noninteractive nil))
         (append (list (called) (call-interactively 'called))
                 (progn (byte-compile 'called) (list (called) (call-interactively 'called))))))

(or collecting
    (check "instructions that call functions are used only for numbers of arguments that these accept"
           nil
           (let (wrong)
             (mapatoms '(lambda (name)
                          (let ((arguments (get name 'bytecode-arguments)))
                            (and arguments (fboundp name)
                                 (or (< (car arguments) (function-min-args name))
                                     (> (cdr arguments) (or (function-max-args name) 8)))
                                 (setq wrong (cons name wrong))))))
             wrong)))
