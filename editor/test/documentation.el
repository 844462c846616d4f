;; Documentation of functions and variables, and the names of keys in it. (text-at N) refers to the text at position N
;; of the file texts.doc.

(defvar texts (cons (expand-file-name "texts.doc" (car load-path)) 0))
(defun text-at (position) (cons (car texts) position))

(defvar variable 1 "*A variable.")
(fset 'alias 'with-text)
(defun with-text (x) "The text." x)
(defmacro macro-with-text (x) "The macro's text." x)

(check "documentation of every kind of function"
       '("The text." "The text." "The macro's text." "Keyboard macro." "Keyboard macro." nil nil "Loaded later."
         (invalid-function 5) (void-function no-such-function))
       (mapcar '(lambda (function) (condition-case error (documentation function) (error error)))
               '(with-text alias macro-with-text "abc" [a] (lambda (x) x) (lambda (x) 5)
                 (autoload "file" "Loaded later." nil nil) 5 no-such-function)))
(check "texts are read from a file by position, with their escapes"
       '("First." "Second \001, \037 and \000." "*A variable." "Second \001, \037 and \000."
         (error "Invalid data in documentation file -- ^A followed by weird code" 120)
         (error "Cannot open doc string file \"/no/such\""))
       (progn
         (put 'variable 'by-position (text-at -10))
         (list (documentation (list 'lambda nil (text-at 2) 1))
               (documentation (make-byte-code nil "\300\207" [1] 1 (text-at 10)))
               (documentation-property 'variable 'variable-documentation)
               (documentation-property 'variable 'by-position)
               (condition-case error (documentation (list 'lambda nil (text-at 32) 1)) (error error))
               (condition-case error (documentation (list 'lambda nil '("/no/such" . 1) 1)) (error error)))))
(check "a last number is the body of a function, not documentation"
       nil
       (documentation (list 'lambda nil 2)))
(defvar some-map (make-sparse-keymap))
(define-key some-map [a] 'some-command)
(check "keys of commands"
       '("Type a or M-x other-command." "\\[x]" "a\\b" "\nUses keymap \"no-such-map\", which is not currently defined.\n"
         t t t (wrong-type-argument stringp 5) nil)
       (let ((plain "plain") (bindings (substitute-command-keys "\\{some-map}")))
         (list (substitute-command-keys "\\<some-map>Type \\[some-command] or \\[other-command].")
               (substitute-command-keys "\\=\\[x]") (substitute-command-keys "a\\b")
               (substitute-command-keys "\\{no-such-map}")
               (and (string-match "^a\\b.*some-command" bindings) t)
               (equal bindings (substitute-command-keys "\\{some-map}"))
               (eq (substitute-command-keys plain) plain)
               (condition-case error (substitute-command-keys 5) (error error))
               (substitute-command-keys nil))))
(check "nothing of a description that was broken off is in the next one"
       '((error) t)
       (let ((whole (substitute-command-keys "\\{some-map}")))
         (list (condition-case error
                   (let ((after-change-functions '((lambda (from to old) (signal 'error nil)))))
                     (substitute-command-keys "\\{some-map}"))
                 (error error))
               (equal whole (substitute-command-keys "\\{some-map}")))))
