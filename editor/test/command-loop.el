;; Running commands with keys. The keys come from keyboard macros, since a batch run has no other input.

(defvar trace nil)
(defun command (name &rest forms)
  "A command that notes NAME, and then evaluates FORMS."
  (list 'lambda nil '(interactive) (list 'setq 'trace (list 'cons (list 'quote name) 'trace)) (cons 'progn forms)))

(defun typing (keys bindings result)
  "Execute KEYS while BINDINGS, a list of (KEYS COMMAND), are the only key bindings. Then evaluate RESULT."
  (let ((map (make-keymap)) (old (current-global-map)) (trace nil))
    (mapcar '(lambda (row) (define-key map (car row) (eval (nth 1 row)))) bindings)
    (unwind-protect
        (progn (use-global-map map) (execute-kbd-macro keys) (eval result))
      (use-global-map old))))

(defun described (events) (mapcar '(lambda (event) (append (event-modifiers event) (list (event-key event)))) events))

(check "sequences run their commands"
       '(b a b)
       (typing "ba\C-xb" '(("a" (command 'a)) ("b" (command 'b)) ("\C-xb" (command 'b))) 'trace))

(check "an unfinished key sequence at the end of a macro is dropped"
       '(a)
       (typing "\C-x" '(("a" (command 'a)) ("\C-xa" (command 'b))) '(progn (execute-kbd-macro "a") trace)))

(check "an undefined sequence is an error with its events; the next starts anew"
       '((undefined-keystroke-sequence ((control ?x) (?z))) (a))
       (typing "a" '(("a" (command 'a)) ("\C-xb" (command 'b)))
               '(progn (setq trace nil)
                      (list (condition-case failure (execute-kbd-macro "\C-xz")
                              (error (list (car failure) (described (nth 1 failure)))))
                            (progn (execute-kbd-macro "a") trace)))))

(check "escape and a key are one key with meta"
       '(((meta ?x)) ((meta ?x)))
       (let (seen)
         (typing [27 ?x (meta ?x)]
                 '(("\M-x" '(lambda () (interactive) (setq seen (cons (described (this-command-keys)) seen)))))
                 'seen)))

(check "a capital letter is tried as a small one, if wanted"
       '((a) error)
       (typing "A" '(("a" (command 'a)))
               '(list trace (let ((retry-undefined-key-binding-unshifted nil))
                             (condition-case nil (execute-kbd-macro "A")
                               (undefined-keystroke-sequence 'error))))))

(check "`this-command' and `last-command'"
       '((second first) (first t))
       (let (seen)
         (fset 'first '(lambda () (interactive) (setq seen (cons (list this-command last-command) seen))))
         (fset 'second (symbol-function 'first))
         (typing "ab" '(("a" 'first) ("b" 'second)) 'seen)))

(check "hooks run before and after each command; one with an error is set to nil"
       '(nil (after before after a before))
       (let ((pre-command-hook '(lambda () (setq trace (cons 'before trace))))
             (post-command-hook '(lambda () (setq trace (cons 'after trace)))))
         (typing "ab" '(("a" (command 'a)) ("b" '(lambda () (interactive) (setq pre-command-hook 'no-such))))
                 '(let ((so-far trace))
                    (execute-kbd-macro "a")
                    (list pre-command-hook so-far)))))

(check "a run of typed characters is undone in parts"
       '(nil (22 . 23) nil (1 . 22))
       (in-text ""
         (set-window-buffer (selected-window) (current-buffer))
         (setq buffer-undo-list nil)
         (typing "" '(("a" 'self-insert-command))
                 '(let ((left 22))
                    (while (> left 0)
                      (dispatch-event (character-to-event ?a))
                      (setq left (1- left)))
                    (undo-boundary)
                    (let ((list buffer-undo-list))
                      (list (car list) (nth 1 list) (nth 2 list) (nth 3 list)))))))

(check "macros can be repeated and named by symbols; an empty one ends at once"
       '(6 error)
       (let ((count 0))
         (typing "" '(("a" '(lambda () (interactive) (setq count (1+ count)))))
                 '(progn (fset 'named-macro "aa")
                        (execute-kbd-macro 'named-macro 3)
                        (execute-kbd-macro [] 0)
                        (list count (condition-case nil (execute-kbd-macro 5) (error 'error)))))))

(check "the characters that a terminal sends for a function key become that key"
       '((up) ((f1)) (b up))
       (let (seen)
         (define-key function-key-map "\e[A" [up])
         (define-key function-key-map "\e[B" [f1])
         (typing "\e[A" '((up (command 'up)) ("b" (command 'b))
                          ("r" '(lambda () (interactive) (setq seen (read-key-sequence nil)))))
                 '(list (prog1 trace (setq trace nil))
                        (progn (execute-kbd-macro "r\e[B") (described seen))
                        (progn (execute-kbd-macro "\e[Ab") trace)))))

(check "a throw to `exit' ends a recursive edit and lowers `command-loop-level'"
       '((0 1) quit 0)
       (typing "rx" '(("r" '(lambda () (interactive) (recursive-edit)
                             (setq trace (cons command-loop-level trace))))
                     ("x" '(lambda () (interactive) (setq trace (cons command-loop-level trace))
                             (throw 'exit nil)))
                     ("q" '(lambda () (interactive) (throw 'exit t))))
               '(list trace
                     (condition-case nil (execute-kbd-macro "rq") (quit 'quit))
                     command-loop-level)))

(check "the last hundred keys are remembered"
       '(100 ?b ?a)
       (typing (concat (make-string 60 ?b) (make-string 90 ?a)) '(("a" (command 'a)) ("b" (command 'b)))
               '(let ((keys (recent-keys)))
                  (list (length keys) (event-key (aref keys 0)) (event-key (aref keys 99))))))

;; ---- Unread events

(check "unread events are read first; they must be keys, mouse events or menu choices"
       '(?a (wrong-type-argument consp 5 unread-command-events) nil
         (wrong-type-argument command-event-p x unread-command-events)
         (wrong-type-argument eventp x unread-command-event) nil)
       (progn
         (setq unread-command-events (list (character-to-event ?a)))
         (list (event-key (next-command-event))
               (condition-case failure (progn (setq unread-command-events 5) (next-event)) (error failure))
               unread-command-events
               (condition-case failure (progn (setq unread-command-events '(x)) (next-event)) (error failure))
               (condition-case failure (progn (setq unread-command-event 'x) (next-event)) (error failure))
               unread-command-event)))

(check "`discard-input' keeps events that the user did not cause"
       '(eval setq-done)
       (let (done)
         (enqueue-eval-event '(lambda (value) (setq done value)) 'setq-done)
         (discard-input)
         (let ((event (next-event)))
           (list (event-type event) (progn (dispatch-event event) done)))))

(check "wrong times to wait are errors; in batch mode `sit-for' does not wait"
       '("timeout is negative" "timeout is non-positive"
         "timeout would exceed 32 bits when represented in milliseconds" "Can't add timeouts in -batch mode"
         "Can't read events in -batch mode" nil)
       (append (mapcar '(lambda (form) (condition-case failure (eval form) (error (nth 1 failure))))
                       '((add-timeout -1 'ignore nil) (add-timeout 0 'ignore nil)
                         (add-timeout 4294967 'ignore nil) (add-timeout 0.5 'ignore nil) (next-event)))
               (list (sit-for 100))))
