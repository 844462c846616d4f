;; Evaluation and hooks.

;; ---- Calls

(check "every object but a symbol and a list is its own value"
       '(5 "s" [a] 1.5 nil t :key)
       (list (eval 5) (eval "s") (eval [a]) (eval 1.5) nil t :key))
(check "optional and rest parameters"
       '((1 nil nil) (1 2 (3 4)))
       (list ((lambda (a &optional b &rest c) (list a b c)) 1)
             ((lambda (a &optional b &rest c) (list a b c)) 1 2 3 4)))
(check "wrong numbers of arguments name the function and the number"
       '((wrong-number-of-arguments (lambda (x) x) 0)
         (wrong-number-of-arguments (lambda nil 1) 1)
         (wrong-number-of-arguments if 1))
       (list (condition-case e ((lambda (x) x)) (error e))
             (condition-case e ((lambda () 1) 2) (error e))
             (condition-case e (eval '(if 1)) (error (list (car e) 'if (nth 2 e))))))
(check "omitted arguments of a primitive are nil however it is called"
       '("bcd" "bcd" "bcd")
       (list (substring "abcd" 1) (funcall 'substring "abcd" 1) (apply 'substring "abcd" '(1))))
(check "apply spreads its last argument"
       '(10 0 (1) (wrong-type-argument listp x))
       (list (apply '+ 1 2 '(3 4)) (apply '+ '()) (apply 'list '(1))
             (condition-case e (apply 'list 'x) (error e))))
(check "apply takes long lists"
       (many 500000)
       (apply '+ (make-list (many 500000) 1)))
(check "calling something that is no function is an error"
       '(invalid-function invalid-function void-function cyclic-function-indirection)
       (mapcar '(lambda (form) (condition-case e (eval form) (error (car e))))
               '((funcall 'if t 1) (funcall '(macro lambda (x) x) 1) (no-such-function)
                 (progn (fset 'loop-a 'loop-b) (fset 'loop-b 'loop-a) (loop-a)))))
(check "minimum and maximum numbers of arguments"
       '(1 1 2 nil nil)
       (list (function-min-args '(lambda (a &optional b) a))
             (function-min-args '(lambda (a &rest b) a))
             (function-max-args '(lambda (a &optional b) a))
             (function-max-args '(lambda (a &rest b) a))
             (function-max-args 'progn)))

;; ---- Special forms

(check "values of the special forms"
       '(t nil nil nil 5 nil 3 2 1 nil)
       (list (and) (or) (progn) (cond) (cond (5)) (if nil 1) (if nil 1 2 3) (prog2 1 2 3)
             (prog1 1 2) (while nil)))
(check "setq needs an even number of arguments"
       '(nil (wrong-number-of-arguments setq 1) 2)
       (list (setq) (condition-case e (eval '(setq a)) (error e)) (let (a b) (setq a 1 b 2))))
(check "let binds all variables together, let* one after another"
       '(1 2)
       (list (let ((x 1)) (let ((x 2) (y x)) y)) (let ((x 1)) (let* ((x 2) (y x)) y))))
(check "an element of let has one value form"
       '(error "`let' bindings can have only one value-form" (x 1 2))
       (let ((x 1 2)) x))
;; The form in `cut' removes a part of the code that is running. If the collector frees that part too early,
;; the new list overwrites it.
(defun cut-off ()
  (eval cut)
  (garbage-collect)
  (make-list (many 100000) 5)
  1)
(check "parts that a running form removes from itself are collected only after it has ended"
       '((1 2 3) (1 2 3) (1 2) (1 2) 1 2 2 2)
       (mapcar '(lambda (row)
                  (fset 'short-lived (list 'lambda (list 'a 'b 'c) (list 'list 'a 'b 'c)))
                  (let ((cut (car row)) (form (copy-tree (nth 1 row)))) (eval form)))
               '(((setcdr form nil)       (list (cut-off) 2 3))
                 ((fset 'short-lived nil) (short-lived (cut-off) 2 3))
                 ((setcar (cdr form) nil) (let ((a (cut-off)) (b 2)) (list a b)))
                 ((setcar (cdr form) nil) (let* ((a (cut-off)) (b 2)) (list a b)))
                 ((setcdr (nth 1 form) nil) (let ((a (cut-off)) (b 2)) a))
                 ((setcar (cdr form) nil) (cond ((cut-off) 2)))
                 ((setcdr form nil)       (if (cut-off) 2))
                 ((setcdr form nil)       (catch (cut-off) 2)))))
(defvar defined-once 1)
(defvar defined-once (setq evaluated t))
(defconst defined-again 1)
(defconst defined-again 2 "*An option.")
(check "defvar keeps an old value, defconst replaces it"
       '(1 2 nil t)
       (list defined-once defined-again (boundp 'evaluated) (user-variable-p 'defined-again)))
(check "a variable that is defined while a `let' binds it keeps that value afterwards"
       '((bound 1 1) (2 2 2) (bound 1 1))
       (mapcar '(lambda (form)
                  (makunbound 'defined-late)
                  (let (inner)
                    (list (let ((defined-late 'bound))
                            (let ((defined-late 'bound)) (eval form) (setq inner defined-late))
                            inner)
                          defined-late
                          (progn (eval form) defined-late))))
               '((defvar defined-late 1) (defconst defined-late 2)
                 (progn (defvar defined-late 1) (make-variable-buffer-local 'defined-late)))))
(defmacro twice (form) (list 'progn form form))
(check "macros are expanded, unless the environment shadows them"
       '(2 (progn x x) (twice x) (in-circles x))
       (list (let ((n 0)) (twice (setq n (1+ n))) n)
             (macroexpand-internal '(twice x))
             (macroexpand-internal '(twice x) '((twice)))
             (progn (fset 'in-circles 'circling)
                    (fset 'circling 'in-circles)
                    (macroexpand-internal '(in-circles x)))))

;; ---- Bindings

(check "a binding ends with its form, also for a void variable"
       '(2 nil)
       (list (let ((void-outside 2)) void-outside) (boundp 'void-outside)))
(check "native variables are bound and restored"
       '(300 500)
       (list (let ((max-lisp-eval-depth 300)) max-lisp-eval-depth) max-lisp-eval-depth))
(check "constants cannot be bound"
       '(setting-constant nil 1)
       (let ((nil 1)) nil))
(check "too many bindings are an error, which restores all of them"
       '(error nil)
       (list (condition-case e
                 (progn (defun bind-forever (deep) (bind-forever deep))
                        (let ((max-lisp-eval-depth 100000)) (bind-forever 1)))
               (error (car e)))
             (boundp 'deep)))

;; ---- Exits

(check "throw goes to the innermost catch of its tag"
       '(1 (no-catch b 1))
       (list (catch 'a (catch 'b (throw 'a 1)) 2) (condition-case e (throw 'b 1) (error e))))
(check "clean-up forms run innermost first on throw, error and quit"
       '(4 3 2 1)
       (let (order)
         (catch 'out
           (unwind-protect
               (unwind-protect (throw 'out 1) (setq order (cons 1 order)))
             (setq order (cons 2 order))))
         (condition-case nil
             (unwind-protect (error-of-some-kind) (setq order (cons 3 order)))
           (error nil))
         (condition-case nil
             (unwind-protect (signal 'quit nil) (setq order (cons 4 order)))
           (quit nil))
         order))
(check "a clean-up form cannot throw to a catch that is being left"
       '(1 (no-catch inner 2))
       (let (seen)
         (list (catch 'outer
                 (unwind-protect (catch 'inner (throw 'outer 1))
                   (condition-case e (throw 'inner 2) (error (setq seen e)))))
               seen)))
(check "too many arguments for the stack are an error, also the second time"
       '(error error)
       (mapcar '(lambda (form) (condition-case e (eval form) (error (car e))))
               '((byte-code "\300\207" [1] 16777216) (byte-code "\300\207" [1] 16777216))))
(defun recurse-forever () (unwind-protect (1+ (recurse-forever)) (setq cleaned (1+ cleaned))))
(check "clean-up forms have room after runaway recursion"
       '(error t)
       (let ((cleaned 0))
         (list (condition-case e (recurse-forever) (error (car e))) (> cleaned 30))))
(defun fail-cleaning-up () (unwind-protect (fail-cleaning-up) (signal 'error nil)))
(defun recurse-cleaning-up () (unwind-protect (recurse-cleaning-up) (recurse-cleaning-up)))
(defun recurse-handling (condition) (recurse-handling condition))
(check "runaway recursion ends in an error at any depth"
       nil
       (let ((max-lisp-eval-depth (many 1000000)) (max-specpdl-size 10000000) (cleaned 0))
         (delq 'error
               (mapcar '(lambda (form) (condition-case e (eval form) (error (car e))))
                       (if collecting
                           '((recurse-forever))
                         '((recurse-forever) (fail-cleaning-up) (recurse-cleaning-up)
                           (call-with-condition-handler 'recurse-handling 'recurse-forever)
                           (recurse-forever)))))))

;; ---- Conditions

(check "handlers are chosen by the conditions of the error"
       '((wrong-type-argument x) arith not-an-error outer)
       (list (condition-case e (signal 'wrong-type-argument '(x)) (error e))
             (condition-case nil (/ 1 0) (arith-error 'arith) (error 'other))
             (condition-case nil (signal 'quit nil) (error 'error) (t 'not-an-error))
             (condition-case nil
                 (condition-case nil (car 5) (arith-error 'inner))
               ((file-error wrong-type-argument) 'outer))))
(check "the error symbols and their ancestors"
       '((end-of-file io-error error) (underflow-error domain-error arith-error error) "error")
       (list (get 'end-of-file 'error-conditions) (get 'underflow-error 'error-conditions)
             (get 'error 'error-message)))
(check "malformed handlers are refused"
       '(error "Invalid condition handler" 5)
       (condition-case nil 1 5))
(check "a handler function runs before anything is unwound, and the search goes on"
       '((inner void-variable) caught)
       (let ((where 'outer) seen)
         (list
          (condition-case nil
              (call-with-condition-handler
               '(lambda (e) (setq seen (list where (car e))))
               '(lambda () (let ((where 'inner)) no-such-variable)))
            (error seen))
          'caught)))
(check "a throw out of a handler function leaves the outer handlers active"
       '(thrown caught)
       (list
        (condition-case nil
            (catch 'tag
              (call-with-condition-handler '(lambda (e) (throw 'tag 'thrown)) 'car 5))
          (error 'lost))
        (condition-case nil (car 5) (error 'caught))))
(check "an error in a handler function does not call that function again"
       '(caught 1)
       (let ((calls 0))
         (list (condition-case nil
                   (call-with-condition-handler '(lambda (e) (setq calls (1+ calls)) (car 5)) 'car 5)
                 (error 'caught))
               calls)))
(check "the debugger's value replaces a wrong argument"
       '((error (wrong-type-argument listp 5)) 1)
       (let* (reason
              (debugger '(lambda (&rest args) (setq reason args) '(1 2)))
              (value (let ((debug-on-signal t)) (car 5))))
         (list reason value)))
(defun answered (form &rest answers)
  "The value of FORM when the debugger returns one of ANSWERS each time, and the last one from then on."
  (let* ((debug-on-signal t)
         (debugger '(lambda (&rest reason)
                      (garbage-collect)
                      (prog1 (if (numberp (car answers)) (car answers) (copy-sequence (car answers)))
                        (if (cdr answers) (setq answers (cdr answers)))))))
    (eval form)))
(check "a value from the debugger is used without asking again, and is not collected too early"
       '("zzz" 3.5)
       (list (answered '(fillarray 5 'x) "abc" ?z) (answered '(+ 1 'a) 2.5 9)))
(check "a value from the debugger can replace the end of a dotted list"
       '((1 . 5) (1 3) (1 . 5) (3 1) (1 nil) (1 2 3) (1 5 6) [1 5 6] [1 2] "\1\2")
       (list (answered '(delq nil (cons 1 5)) nil) (answered '(delete 2 (cons 1 5)) '(2 3))
             (answered '(remassq 2 (cons 1 5)) nil) (answered '(nreverse (cons 1 5)) '(3))
             (answered '(apply 'list (cons 1 5)) nil) (answered '(apply 'list (cons 1 5)) '(2 3))
             (answered '(mapcar 'identity (cons 1 [2 3])) '(5 6)) (answered '(vconcat (cons 1 [2 3])) '(5 6))
             (answered '(vconcat (cons 1 5)) '(2) (make-list 1000 2))
             (answered '(concat (cons 1 5)) '(2) (make-list 1000 2))))
(check "the debugger can be entered at the next call and when it returns"
       '((exit 3) (t))
       (let* (reasons (debugger '(lambda (&rest args) (setq reasons (cons args reasons)) nil)))
         (funcall '(lambda (f) (setq debug-on-next-call t) (funcall f 1 2)) '+)
         (mapcar '(lambda (r) (if (eq (car r) 'exit) r r)) (list (car reasons) (nth 1 reasons)))))

;; ---- Hooks

(setq order nil)
(defun note-a (&rest args) (setq order (cons (cons 'a args) order)) nil)
(defun note-b (&rest args) (setq order (cons (cons 'b args) order)) 5)
(check "hooks run one function or a list, with their arguments"
       '((b 1) (a 1) (a))
       (let ((one-hook 'note-a) (two-hook '(note-a note-b)))
         (run-hooks 'one-hook)
         (run-hook-with-args 'two-hook 1)
         order))
(check "hooks stop at the first success or failure"
       '(5 nil t nil)
       (let ((some-hook '(note-b note-a)) (empty-hook nil))
         (list (run-hook-with-args-until-success 'some-hook)
               (run-hook-with-args-until-failure 'some-hook)
               (run-hook-with-args-until-failure 'empty-hook)
               (run-hook-with-args-until-success 'empty-hook))))
(check "an error in a trapped hook is a warning, also when its data cannot be printed"
       '((error "Error in pre-gc-hook: (an error whose data cannot be printed)" warning))
       (let (warnings (circle (list 1 2)))
         (setcdr (cdr circle) circle)
         (fset 'display-warning '(lambda (&rest warning) (setq warnings (cons warning warnings))))
         (setq pre-gc-hook '(lambda () (setq pre-gc-hook nil) (signal 'circular-list circle)))
         (garbage-collect)
         (progn (fmakunbound 'display-warning) warnings)))

(check "a quit enters the debugger only if `debug-on-quit' is non-nil"
       '(nil (error (quit)))
       (let* (reason (debugger '(lambda (&rest arguments) (setq reason arguments) (throw 'debugger nil))))
         (list (condition-case nil (signal 'quit nil) (quit reason))
               (let ((debug-on-quit t)) (condition-case nil (signal 'quit nil) (quit reason))))))

;; ---- Text that is evaluated

(check "the forms in `after-load-alist' are evaluated after their file"
       '(2 nil)
       (in-folder
        (put-file "f.el" "(setq loaded 1)")
        (let* ((file (expand-file-name "f.el")) waited
               (after-load-alist (list (list file '(setq waited (1+ loaded))) (list "other" '(setq loaded nil)))))
          (load file nil t)
          (list waited (null loaded)))))
(check "`load-path' may contain ~; changes of its directories are noticed"
       '(mine theirs mine)
       (in-folder
        (mapcar '(lambda (name) (make-directory-internal name)
                   (put-file (concat name "/f.el") (concat "(setq from '" name ")")))
                '("mine" "theirs"))
        (let ((process-environment (list (concat "HOME=" default-directory)))
              (load-path (list "~/mine" (expand-file-name "theirs"))))
          (mapcar '(lambda (change)
                     (eval change)
                     (load "f" nil t)
                     from)
                  '(nil (rename-file "mine/f.el" "f.el") (rename-file "f.el" "mine/f.el"))))))
(check "`eval-buffer' acts on the current buffer and keeps point in both buffers"
       '("here: there" 4 t)
       (in-text "(insert \"there\")"
         (goto-char 4)
         (setq program (current-buffer))
         (save-excursion
           (set-buffer (get-buffer-create "here"))
           (insert "here: ")
           (eval-buffer program)
           (list (buffer-substring) (progn (set-buffer program) (point)) (kill-buffer "here")))))
(check "`eval-region' evaluates only that part, and restores the narrowing"
       '(2 1 22)
       (in-text "(setq a 1)(setq a 2)x"
         (eval-region 11 21)
         (list a (point-min) (point-max))))
