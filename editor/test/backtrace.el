;; `backtrace', `backtrace-frame', `backtrace-debug' and `interactive-p'.

(defun shown-calls (form &optional detailed)
  "The backtrace inside of FORM, which calls `trace', up to FORM."
  (in-text ""
    (let* ((standard-output (current-buffer))
           (trace-detailed detailed))
      (eval form)
      (goto-char 1)
      (search-forward "\n" nil t)       ; the call of `backtrace' itself
      (buffer-substring (point) (progn (search-forward "  eval(") (match-beginning 0))))))
(defun trace (&rest args) (backtrace nil trace-detailed))

(check "calls with their arguments, innermost first"
       "  trace(1 \"a\")\n  (list (trace 1 \"a\") 2)\n"
       (shown-calls '(list (trace 1 "a") 2)))

(check "with bindings, catches and clean-up forms"
       (concat "  # bind (args)\n  trace()\n  # (unwind-protect ...)\n  (unwind-protect (trace))\n"
               "  # (catch tag ...)\n  (catch (quote tag) (unwind-protect (trace)))\n"
               "  # (condition-case ... . ((error 1)))\n"
               "  (condition-case nil (catch (quote tag) (unwind-protect ...)) (error 1))\n"
               "  # bind (y x)\n"
               "  (let ((x 1) (y 2)) (condition-case nil (catch ... ...) (error 1)))\n")
       (shown-calls '(let ((x 1) (y 2))
                       (condition-case nil (catch 'tag (unwind-protect (trace))) (error 1)))
                    t))

(check "one call, evaluated or not" '((t backtrace-frame 0) (nil if t (backtrace-frame 1)) nil)
       (list (eval '(backtrace-frame 0)) (eval '(if t (backtrace-frame 1)))
             (backtrace-frame 10000)))

(check "`interactive-p'" '((t) (nil) (t) (nil) (nil))
       (progn
         (fset 'command '(lambda () (interactive) (if t (list (interactive-p)))))
         (setq noninteractive nil)
         (prog1 (list (command-execute 'command) (command) (call-interactively 'command)
                      (let ((executing-macro t)) (command-execute 'command))
                      (progn (setq noninteractive t) (command-execute 'command)))
           (setq noninteractive t))))

(check "a marked call enters the debugger when it returns; the debugger can replace its value"
       '(new (exit old) "* marked()")
       (let* (reason star
              (debugger '(lambda (&rest args) (setq reason args) 'new))
              (value (progn
                       (fset 'marked
                             '(lambda ()
                                (backtrace-debug 1 t)
                                (setq star (in-text "" (backtrace (current-buffer))
                                             (goto-char 1)
                                             (re-search-forward "^\\* .*")
                                             (buffer-substring (match-beginning 0) (point))))
                                'old))
                       (marked))))
         (list value reason star)))

(check-t "a stream function may bind more variables than ever before while bindings are printed"
         (let* ((text "") (depth 200) vectors (max-specpdl-size 100000) (max-lisp-eval-depth 100000)
                (nest '(lambda (n a b c d) (if (> n 0) (funcall nest (1- n) 1 2 3 4))))
                (grow '(lambda ()
                         (funcall nest (setq depth (* 2 depth)) 1 2 3 4)
                         ;; Use the memory where the binding stack was.
                         (setq vectors (cons (make-vector 1000 7) vectors))))
                (write '(lambda (c)
                          (setq text (concat text (char-to-string c)))
                          (if (and (eq c ?#) (< depth 1600)) (funcall grow)))))
           (funcall grow)
           (let ((first 1)) (backtrace write t))
           (string-match "^  # bind (first)$" text)))
