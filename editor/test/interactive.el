;; Commands and how they get their arguments.

(defvar asked nil)

;; The reading functions return the elements of `answers' and record their prompts.
(defvar answers nil)
(defun answer (&rest question)
  (setq asked (cons question asked))
  (prog1 (car answers) (setq answers (cdr answers))))
(mapcar '(lambda (reader) (fset reader 'answer))
        '(read-string read-number read-buffer read-file-name read-directory-name read-variable
          read-function read-command read-expression completing-read read-char read-key-sequence))
(fset 'key-description '(lambda (keys) "C-x"))

(defun called (spec &optional record prefix replies)
  "The arguments that a command with SPEC got, what was asked, and what went into the history."
  (setq asked nil command-history nil answers replies current-prefix-arg prefix)
  (fset 'command (list 'lambda '(&rest args) (list 'interactive spec) 'args))
  (let ((result (condition-case e (call-interactively 'command record) (error (nth 1 e)))))
    (list result (nreverse asked) command-history)))

(check "numbers of prefix arguments" '(1 -1 4 7 1)
       (mapcar 'prefix-numeric-value '(nil - (4) 7 x)))

(check "an answer shows in the next prompt, and the call in the history"
       '((1 "Ann" 5) (("Name: ") ("Age of Ann: " t)) ((command 1 "Ann" 5)))
       (called "p\nsName: \nnAge of %2$s: \n" nil nil '("Ann" 5)))

(check "each code letter calls its reading function"
       '((a b B ?c C D f F nil [k] 4 (4) (4) sym v (x) 7) 14)
       (let ((result (called "aA\nbB\nBB\ncC\nCC\nDD\nfF\nFF\ni\nkK\nN\nP\nP\nSS\nvV\nxX\nXX"
                             nil '(4) '(a b B ?c C D f F [k] "" "sym" v (x) (+ 3 4)))))
         (list (car result) (length (nth 1 result)))))

(check "arguments that are positions"
       '(((4) (2) (2 4)) ((command (point))) ((command (region-beginning) (region-end))) (4 2 2 4)
         "The mark is not set now" "The region is not active now")
       (in-text "abcdef"
         (let ((zquill-regions nil))
           (goto-char 4)
           (set-marker (mark-marker t) 2)
           (list (mapcar '(lambda (spec) (car (called spec))) '("d" "m" "r"))
                 (nth 2 (called "d" t)) (nth 2 (called "r" t))
                 (progn (goto-char 2) (set-marker (mark-marker t) 4)
                        (append (car (called "m")) (car (called "d")) (car (called "r"))))
                 (progn (set-marker (mark-marker t) 1 (get-buffer "*scratch*"))
                        (car (called "r")))
                 (let ((zquill-regions t)) (car (called "r")))))))

(check "a form can compute the arguments; the history records calls for positions"
       '((1 a) nil ((command (point) 'a)) nil (nil nil nil))
       (append (in-text "" (called '(let (x) (list (point) 'a)) t))
               (list (nth 2 (called '(list 1))) (called nil))))

(check "with `lambda', only the arguments are returned" '((1 "x") nil ((1) nil nil))
       (list (car (called "p\nsX" 'lambda nil '("x"))) (nth 2 (called "p" 'lambda))
             (called '(list 1) 'lambda)))

(check "the special characters before the code letters"
       '(t (1) (buffer-read-only) "`+' is not used in `interactive' for ordinary commands"
         "Invalid `interactive' control letter \"z\" (#o172)."
         "command must be bound to a mouse or misc-user event")
       (in-text ""
         (setq zquill-region-stays nil buffer-read-only t)
         (let ((first (car (called "_p"))))
           (list zquill-region-stays first
                 (condition-case e (call-interactively '(lambda () (interactive "*")))
                   (buffer-read-only (list (car e))))
                 (car (called "+p")) (car (called "zX")) (car (called "e"))))))

(check "`commandp'"
       '(t nil (interactive) nil t nil "p" (invalid-function ((1) 2))
         (wrong-type-argument commandp car))
       (list (commandp "abc") (commandp 'car) (commandp '(lambda () (interactive) 1))
             (commandp '(lambda () 1)) (commandp 'forward-char) (commandp 'no-such-function)
             (commandp '(autoload "file" nil "p")) (condition-case e (commandp '((1) 2)) (error e))
             (condition-case e (call-interactively 'car) (error e))))

(check "a command gets the prefix argument once; a disabled one runs the hook"
       '((4 (4)) (1 nil) nil disabled)
       (progn
         (fset 'command '(lambda (n) (interactive "p") (list n current-prefix-arg)))
         (setq prefix-arg '(4))
         (list (command-execute 'command) (command-execute 'command)
               (let (said)
                 (put 'command 'disabled t)
                 (setq disabled-command-hook '(lambda () (setq said 'disabled)))
                 (prog1 (command-execute 'command)
                   (put 'command 'disabled nil)
                   (setq asked said)))
               asked)))
(check "a string runs as a keyboard macro; an object that is no command is an error"
       '(("keys" 3) (wrong-type-argument commandp 5) (wrong-type-argument commandp number 5))
       (progn
         (fset 'execute-kbd-macro 'list)
         (fset 'number 5)
         (setq prefix-arg 3)
         (list (command-execute "keys") (condition-case e (command-execute 5) (error e))
               (condition-case e (command-execute 'number) (error e)))))
(check "the call of a command shows in a backtrace" '(t call-interactively command)
       (progn
         (fset 'command '(lambda () (interactive) (caller-of-command)))
         (fset 'caller-of-command
               '(lambda () (let ((n 0) found)
                             (while (null (eq (nth 1 (setq found (backtrace-frame n)))
                                              'call-interactively))
                               (setq n (1+ n)))
                             found)))
         (command-execute 'command)))
