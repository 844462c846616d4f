;;; help.el --- help about keys, functions and variables

(defvar help-map (make-sparse-keymap 'help-map)
  "Keys that follow the help key.")
(define-function 'help-command help-map)

(defmacro with-help (&rest body)
  "Show what BODY prints in the buffer *Help*."
  (list 'with-output-to-temp-buffer "*Help*" (cons 'progn body) '(break-long-help-lines)))

(defun break-long-help-lines ()
  "Break lines that are longer than the screen between words.
Join the rest of such a line to the next one, unless either is part of a list."
  (save-excursion
    (set-buffer standard-output)
    (goto-char (point-min))
    (let ((fill-column (1- (frame-width))))
      (while (not (eobp))
        (end-of-line)
        (if (not (and (> (current-column) fill-column)
                      (progn (do-auto-fill) (<= (current-column) fill-column))
                      (looking-at "\n[^ \t\n]+\\( [^ \t\n]+\\)*$")
                      (not (memq (preceding-char) '(?. ?:)))))
            (forward-line 1)
          (delete-char 1)
          (insert " "))))))

(defun help-for-help ()
  "Show the keys for help."
  (interactive)
  (with-help
   (princ (substitute-command-keys "Keys for help (\\[delete-other-windows] closes this window):

\\[apropos-command]  commands whose names match a regular expression
\\[describe-bindings]  all keys
\\[describe-key-briefly]  the name of a key's command
\\[describe-function]  a function
\\[describe-key]  a key's command
\\[view-lossage]  the last keys typed
\\[describe-mode]  this buffer's major mode
\\[help-with-tutorial]  the tutorial
\\[describe-variable]  a variable
\\[where-is]  the keys of a command
"))))

(defun command-of-key (key)
  "Return the command that KEY runs, or nil. KEY is what `read-key-sequence' returns: keys or a menu item."
  (let ((event (and (vectorp key) (aref key 0))))
    (if (and (eventp event) (eq (event-type event) 'misc-user))
        (if (eq (event-function event) 'call-interactively)
            (event-object event)
          (list 'lambda nil (list (event-function event) (list 'quote (event-object event)))))
      (let ((command (key-binding key)))
        (if (integerp command) nil command)))))

(defun name-of-key (key)
  "Return the name of KEY for the beginning of a sentence. KEY is as for `command-of-key'."
  (if (and (vectorp key) (eventp (aref key 0)) (eq (event-type (aref key 0)) 'misc-user))
      "This menu item"
    (key-description key)))

(defun read-key-to-describe (prompt)
  "Show PROMPT and return the keys that are typed. If the last one begins a letter outside of ASCII, read all of it."
  (let ((keys (read-keys-typed-here prompt)))
    (letter-of-last-key keys)
    (clear-message)
    keys))

(defun describe-key-briefly (key)
  "Show the name of the command that KEY runs."
  (interactive (list (read-key-to-describe "Describe key briefly: ")))
  (let ((command (command-of-key key)))
    (if command
        (message "%s runs the command %s" (name-of-key key) (prin1-to-string command))
      (message "%s is undefined" (name-of-key key)))))

(defun describe-key (key)
  "Show the documentation of the command that KEY runs."
  (interactive (list (read-key-to-describe "Describe key: ")))
  (let ((command (command-of-key key)))
    (if (null command)
        (message "%s is undefined" (name-of-key key))
      (with-help
       (princ (format "%s runs the command %s\n\n" (name-of-key key) (prin1-to-string command)))
       (princ (or (documentation command) "not documented"))))))

(defun describe-function (function)
  "Show the arguments and the documentation of FUNCTION."
  (interactive "aDescribe function: ")
  (with-help
   (let ((definition (symbol-function function)))
     (princ (format "%s is %s.\n\n" function (function-kind definition)))
     (unless (subrp (indirect-function function)) ; the documentation of a primitive already shows its arguments
       (princ (format "%s\n\n" (function-call-form function))))
     (princ (or (documentation function) "not documented")))))

(defun function-kind (definition)
  "Return words for the kind of function that DEFINITION is."
  (concat (if (commandp definition) "an interactive " "a ")
          (cond ((subrp definition) "built-in function")
                ((compiled-function-p definition) "compiled Lisp function")
                ((symbolp definition) (format "alias for `%s'" definition))
                ((keymapp definition) "keymap")
                ((eq (car-safe definition) 'macro) "Lisp macro")
                ((eq (car-safe definition) 'autoload) "function that is loaded when it is called")
                (t "Lisp function"))))

(defun function-call-form (function)
  "Return a call of FUNCTION with its parameters' names in capital letters."
  (let* ((definition (indirect-function function))
         (definition (if (eq (car-safe definition) 'macro) (cdr definition) definition))
         (arguments (cond ((compiled-function-p definition) (compiled-function-arglist definition))
                          ((eq (car-safe definition) 'lambda) (cadr definition)))))
    (concat "(" (symbol-name function)
            (mapconcat (lambda (argument)
                         (concat " " (if (memq argument '(&optional &rest)) (symbol-name argument)
                                       (upcase (symbol-name argument)))))
                       arguments "")
            ")")))

(defun describe-variable (variable)
  "Show the value and the documentation of VARIABLE."
  (interactive (list (read-symbol-name "Describe variable: " 'boundp)))
  (let ((value (if (boundp variable) (prin1-to-string (symbol-value variable)) "void"))
        (local (local-variable-p variable (current-buffer))))
    (with-help
     (princ (format "%s is %s%s\n\n" variable value (if local "\n(its value in this buffer)" "")))
     (princ (or (documentation-property variable 'variable-documentation) "not documented")))))

(defun describe-mode ()
  "Show the documentation of the current buffer's major mode."
  (interactive)
  (let ((mode major-mode) (name mode-name))
    (with-help
     (princ (format "%s Mode:\n%s" name (documentation mode))))))

(defun describe-bindings (&optional prefix)
  "Show all keys that run commands in the current buffer. With PREFIX, show only those that begin with it."
  (interactive)
  (let ((maps (current-keymaps)) before)
    (with-help
     (save-excursion
       (set-buffer standard-output)
       (dolist (map maps)
         (let ((start (point-max)))
           (goto-char start)
           (describe-bindings-internal map nil before prefix)
           (push map before)
           (when (> (point-max) start)
             (goto-char start)
             (insert (format "%s:\n" (if (eq map (current-global-map)) "Global keys"
                                        (or (keymap-name map) "Keys here"))))
             (goto-char (point-max))
             (insert "\n"))))))))

(defun describe-prefix-bindings ()
  "Show the keys that may follow those typed before the help key."
  (interactive)
  (let ((keys (nreverse (cdr (nreverse (append (this-command-keys) nil))))))
    ;; The first keys may belong to a prefix argument.
    (while (and keys (not (keymapp (key-binding (vconcat keys))))) (setq keys (cdr keys)))
    (describe-bindings (vconcat keys))))
(setq prefix-help-command 'describe-prefix-bindings)

(defun where-is (command)
  "Show the keys that run COMMAND."
  (interactive "CWhere is command: ")
  (let (names)
    (dolist (keys (where-is-internal command (append (current-keymaps) (list other-keys-map))))
      (let ((name (key-description keys)))
        (or (member name names) (setq names (cons name names)))))
    (if names
        (message "%s is on %s" command (mapconcat 'identity (nreverse names) ", "))
      (message "%s is not on any keys" command))))

(defun view-lossage ()
  "Show the last keys typed."
  (interactive)
  (with-help
   (princ (key-description (recent-keys)))
   (terpri)))

(defun apropos (regexp &optional predicate)
  "Show the symbols whose names match REGEXP, with the first lines of their documentation.
With PREDICATE, show only symbols for which this function returns non-nil."
  (interactive "sApropos symbol (regexp): ")
  (let ((symbols (apropos-internal regexp (or predicate (lambda (symbol) (or (fboundp symbol) (boundp symbol)))))))
    (if (null symbols) (error "Nothing matches %s" regexp))
    (with-help
     (dolist (symbol (sort symbols 'string<))
       (let ((keys (if (and (fboundp symbol) (commandp symbol)) (where-is-internal symbol nil t))))
         (princ (format "%s%s\n" symbol (if keys (concat "  " (key-description keys)) ""))))
       (condition-case nil
           (progn (if (fboundp symbol) (apropos-line "Function: " (documentation symbol)))
                  (if (boundp symbol)
                      (apropos-line "Variable: " (documentation-property symbol 'variable-documentation))))
         (error nil))))))               ; a compiled file that has the texts may be gone

(defun apropos-line (label documentation)
  "Print LABEL and the first sentence of DOCUMENTATION, or its first line if that is shorter."
  (if documentation
      (princ (concat "  " label
                     (substring documentation 0 (if (string-match "\\. \\|\n" documentation)
                                                    (if (eq (aref documentation (match-beginning 0)) ?.)
                                                        (1+ (match-beginning 0))
                                                      (match-beginning 0))))
                     "\n"))))

(defun apropos-command (regexp)
  "Show the commands whose names match REGEXP."
  (interactive "sApropos command (regexp): ")
  (apropos regexp (lambda (symbol) (and (fboundp symbol) (commandp symbol)))))

(defun disabled-command-hook ()
  "Ask whether to run the disabled command `this-command'. Its symbol has the property `disabled'."
  (let ((command this-command))
    (if (y-or-n-p (format "The command `%s' is disabled. Run it anyway? " command))
        (call-interactively command))))

(defun execute-extended-command (command-prefix)
  "Read the name of a command and run it with the prefix argument COMMAND-PREFIX."
  (interactive "P") ; an argument `prefix' could hide a variable that the command sets
  (setq this-command (read-command (concat (cond ((null command-prefix) "") ((eq command-prefix '-) "- ")
                                                 ((consp command-prefix) (format "%d " (car command-prefix)))
                                                 (t (format "%d " command-prefix)))
                                           "M-x "))
        prefix-arg command-prefix)
  (command-execute this-command t))

(defvar command-history-lines nil
  "The minibuffer's history in `repeat-complex-command': the elements of `command-history' that `read' can read.")

(defun repeat-complex-command (number)
  "Edit and evaluate the last command that asked for arguments, as a Lisp expression.
With a prefix argument, take the NUMBERth last one."
  (interactive "p")
  (let* ((command-history-lines
          (delq nil (mapcar (lambda (call)
                              (let ((text (prin1-to-string call))) (if (string-match "#<" text) nil text)))
                            command-history)))
         (last (or (nth (1- number) command-history-lines) (error "There is no such command")))
         (form (read-from-minibuffer "Redo: " last nil t 'command-history-lines)))
    (or (equal form (car command-history)) (push form command-history))
    (let ((whole-letters t)) (eval form)))) ; as `call-interactively' does
