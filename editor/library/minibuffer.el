;;; minibuffer.el --- questions in the minibuffer, with completion and history

;; `read-from-minibuffer' makes a buffer for the question, shows it in the minibuffer window, and runs the command loop
;; there until a command throws to `exit'.

(defvar minibuffer-local-map (make-sparse-keymap 'minibuffer-local-map)
  "Keys in the minibuffer.")
(defvar minibuffer-local-completion-map (make-sparse-keymap 'minibuffer-local-completion-map)
  "Keys in the minibuffer for questions with completion.")
(defvar minibuffer-local-must-match-map (make-sparse-keymap 'minibuffer-local-must-match-map)
  "Keys in the minibuffer for questions that accept only existing names.")

(set-keymap-parents minibuffer-local-completion-map (list minibuffer-local-map))
(set-keymap-parents minibuffer-local-must-match-map (list minibuffer-local-completion-map))

(define-keys minibuffer-local-map
  '("\r" exit-minibuffer  "\n" exit-minibuffer  "\C-g" abort-recursive-edit
    "\e\e\e" abort-recursive-edit       ; for users who don't know C-g
    "\e\C-g" abort-recursive-edit       ; for users who type C-g after ESC
    "\M-p" previous-history-element  up previous-history-element
    "\M-n" next-history-element  down next-history-element))
(define-keys minibuffer-local-completion-map
  '("\t" minibuffer-complete  "?" minibuffer-completion-help))
(define-keys minibuffer-local-must-match-map
  '("\r" minibuffer-complete-and-exit  "\n" minibuffer-complete-and-exit
    " " minibuffer-complete-word))      ; in other questions, blanks are text

(defvar minibuffer-history nil
  "Lines that were entered in the minibuffer, the newest first.")
(defvar minibuffer-history-variable 'minibuffer-history
  "The variable with the history for the current question.")
(defvar minibuffer-history-position 0
  "The number of the history line that is shown. 0 is the line being typed.")
(defvar minibuffer-typed-line ""
  "The line being typed, while a history line is shown.")
(defvar minibuffer-completion-table nil
  "The argument TABLE of `completing-read'.")
(defvar minibuffer-completion-predicate nil
  "The argument PREDICATE of `completing-read'.")
;; Each open question has its own values.
(mapc 'make-variable-buffer-local
      '(minibuffer-history-variable minibuffer-history-position minibuffer-typed-line
        minibuffer-completion-table minibuffer-completion-predicate))
(defvar enable-recursive-minibuffers nil
  "*Non-nil means that commands in the minibuffer may ask questions there, too.")

(defun visible-prompt (prompt)
  "Return PROMPT, shortened if it leaves no room for an answer. Its end, which has the question, is kept."
  (let* ((window (minibuffer-window))
         (room (max 20 (- (* (window-width window) (window-height window)) 10))))
    (text-cut prompt room (max 0 (- room 45)))))

(defun read-in-minibuffer-window (prompt initial keymap history)
  "Do the work of `read-from-minibuffer' when there is a frame: return the line entered."
  (if (and (> (minibuffer-depth) 0) (not enable-recursive-minibuffers) (eq (selected-window) (minibuffer-window)))
      (error "First answer this question, or cancel it with C-g"))
  (let* ((directory default-directory)
         (buffer (get-buffer-create (format " *Minibuf-%d*" (1+ (minibuffer-depth)))))
         (history (or history 'minibuffer-history))
         (table minibuffer-completion-table)
         (predicate minibuffer-completion-predicate)
         ;; Commands in the minibuffer must not change these for the command that asks.
         (current-prefix-arg current-prefix-arg)
         (last-command last-command)
         (this-command this-command)
         line)
    (save-window-excursion
      (set-buffer buffer)
      (kill-all-local-variables)
      (without-change-hooks-here)       ; an error in one would prevent every question
      (setq buffer-read-only nil        ; C-x C-q may have set it
            auto-fill-function nil)     ; answers have one line
      (erase-buffer)
      (setq default-directory directory
            minibuffer-history-variable history
            minibuffer-completion-table table
            minibuffer-completion-predicate predicate
            ;; A window of one line scrolls a long answer sideways.
            truncate-lines (= (window-height (minibuffer-window)) 1)
            prompt-columns (text-columns (visible-prompt prompt)))
      (setq buffer-undo-list nil)       ; undoing must not bring back earlier answers
      (use-local-map (or keymap minibuffer-local-map))
      (if initial (insert (if (consp initial) (car initial) initial)))
      (if (consp initial) (goto-char (cdr initial)))
      (if (catch 'exit (read-minibuffer-internal (visible-prompt prompt))) (signal 'quit nil))
      (setq line (save-excursion (set-buffer buffer) (buffer-string))))
    (minibuffer-remember line history)
    line))

(defun minibuffer-remember (line history)
  "Add LINE to the front of the list in the variable HISTORY."
  (let ((lines (if (boundp history) (symbol-value history))))
    (unless (or (string= line "") (equal line (car lines)))
      (set history (cons line lines)))))

(defun exit-minibuffer ()
  "Enter the line in the minibuffer."
  (interactive)
  (if (and (window-minibuffer-p (selected-window)) (not (eq (window-buffer) (innermost-question))))
      (error "First answer the newer question"))
  (throw 'exit nil))

(defun abort-recursive-edit ()
  "Quit the innermost question or recursive edit."
  (interactive)
  (if (or (> (minibuffer-depth) 0) (> command-loop-level 0))
      (throw 'exit t)
    (error "No recursive edit is in progress")))

(defun exit-recursive-edit ()
  "End the recursive edit and continue the command that started it."
  (interactive)
  (cond ((= command-loop-level 0) (error "No recursive edit is in progress"))
        ((innermost-question) (error "First answer the question in the minibuffer")))
  (throw 'exit nil))

(defun top-level ()
  "Quit all recursive edits and questions."
  (interactive)
  (throw 'top-level nil))

;; ---- History

(defun next-history-element (count)
  "Show the history line that is COUNT lines newer than this one."
  (interactive "p")
  (let* ((lines (symbol-value minibuffer-history-variable))
         (position (- minibuffer-history-position count)))
    (cond ((< position 0) (error "End of history; no next item"))
          ((> position (length lines)) (error "Beginning of history; no preceding item")))
    (if (= minibuffer-history-position 0) (setq minibuffer-typed-line (buffer-string)))
    (erase-buffer)
    (insert (if (= position 0) minibuffer-typed-line
              (let ((line (nth (1- position) lines))) (if (stringp line) line (prin1-to-string line)))))
    (setq minibuffer-history-position position)))

(defun previous-history-element (count)
  "Show the history line that is COUNT lines older than this one."
  (interactive "p")
  (next-history-element (- count)))

;; ---- Completion

(defun minibuffer-try-completion ()
  "Complete the text in the minibuffer as far as possible.
Return nil if no name matches, `unique' if the text is the only match, `exact' if it is one of several, `longer' if the
text has grown without becoming unique, or `stuck'."
  (let* ((text (buffer-string))
         (completion (try-completion text minibuffer-completion-table minibuffer-completion-predicate)))
    (cond ((null completion) nil)
          ((eq completion t) 'unique)
          ((string= completion text)
           (if (minibuffer-complete-p) 'exact 'stuck))
          (t (erase-buffer)
             (insert completion)
             (if (and (eq t (try-completion completion minibuffer-completion-table minibuffer-completion-predicate)))
                 'unique
               'longer)))))

(defun minibuffer-complete-p ()
  "Say whether the text in the minibuffer is one of the names."
  (completion-known-p (buffer-string) minibuffer-completion-table minibuffer-completion-predicate))

(defun minibuffer-complete ()
  "Complete the text in the minibuffer. If it can't grow, show the possible completions."
  (interactive)
  (let ((result (minibuffer-try-completion)))
    (cond ((null result) (minibuffer-failure "[No match]"))
          ((eq result 'exact)
           ;; For a directory, show what it contains.
           (if (or (eq last-command this-command) (eq (char-before (point-max)) ?/))
               (minibuffer-completion-help)
             (minibuffer-note " [Complete, but not unique]")))
          ((eq result 'stuck) (minibuffer-completion-help))
          ((and (eq result 'unique) (eq last-command this-command)) (minibuffer-note " [Sole completion]")))
    (not (null result))))

(defun minibuffer-complete-word ()
  "Complete the text in the minibuffer by one word at most."
  (interactive)
  (let* ((text (buffer-string))
         (completion (try-completion text minibuffer-completion-table minibuffer-completion-predicate)))
    (cond ((null completion) (minibuffer-failure "[No match]"))
          ((or (eq completion t) (<= (length completion) (length text)))
           (let ((separator (or (completion-after text " ") (completion-after text "-"))))
             (if (and separator (not (eq completion t)))
                 (progn (goto-char (point-max)) (insert separator))
               (minibuffer-complete))))
          (t (goto-char (point-max))
             (insert (substring completion (length text)
                                (if (string-match "\\W" completion (length text)) (match-end 0))))))))

(defun completion-after (text separator)
  "Return SEPARATOR if a possible completion begins with TEXT and SEPARATOR, else nil."
  (and (try-completion (concat text separator) minibuffer-completion-table minibuffer-completion-predicate)
       separator))

(defun minibuffer-complete-and-exit ()
  "Enter the text in the minibuffer if it is a name, or can be completed to one."
  (interactive)
  (if (or (= (buffer-size) 0) (minibuffer-complete-p))
      (exit-minibuffer)
    (let ((result (minibuffer-try-completion)))
      (cond ((memq result '(unique exact)) (exit-minibuffer))
            ((null result) (minibuffer-failure "[No match]"))
            ((minibuffer-complete-p) (minibuffer-note " [Confirm]"))
            (t (minibuffer-completion-help))))))

(defun minibuffer-failure (text)
  "Ring the bell, which ends a keyboard macro, and show TEXT as `minibuffer-note' does."
  (ding)
  (minibuffer-note (concat " " text)))

(defun minibuffer-note (text)
  "Show TEXT after the minibuffer's text until a key is typed, at most for two seconds."
  (save-excursion
    (let ((start (point-max))
          (inhibit-quit t))             ; so the note is deleted after C-g, too
      (goto-char start)
      (insert text)
      (goto-char start)
      (sit-for 2)
      (setq quit-flag nil)
      (delete-region start (+ start (length text))))))

(defun minibuffer-completion-help ()
  "Show the possible completions of the text in the minibuffer."
  (interactive)
  (let ((names (all-completions (buffer-string) minibuffer-completion-table minibuffer-completion-predicate)))
    (if (null names)
        (minibuffer-failure "[No completions]")
      (with-output-to-temp-buffer "*Completions*"
        (display-completion-list (sort names 'string<))))))

(defun display-completion-list (names)
  "Print NAMES in columns."
  (let* ((width (+ 2 (apply 'max (mapcar 'text-columns names))))
         (columns (max 1 (/ (1- (window-width)) width)))
         (column 0))
    (princ "Possible completions are:\n")
    (dolist (name names)
      (setq column (1+ column))
      (if (< column columns)
          (princ (text-padded name width))
        (princ name)
        (terpri)
        (setq column 0)))))

;; ---- File names

;; Names with these ends are completed only if no others match.
(setq completion-ignored-extensions '("~" ".elc" ".o"))

(defun read-file-name-internal (text predicate action)
  "Complete the file name TEXT. This function is a TABLE for `completing-read'."
  (let* ((text (substitute-in-file-name text))
         (name (file-name-nondirectory text))
         (directory (file-name-directory text))
         (full (expand-file-name (or directory "") default-directory)))
    (cond ((eq action 'known) (file-exists-p (expand-file-name text default-directory)))
          ((eq action t)
           (if (file-directory-p full) (file-name-all-completions name full)))
          ((not (file-directory-p full)) nil)
          (t (let ((completion (file-name-completion name full)))
               (if (stringp completion)
                   (quote-dollars (concat directory completion))
                 completion))))))

(defun quote-dollars (name)
  "Return the file name NAME with $$ for each dollar, as `substitute-in-file-name' needs it."
  (mapconcat (lambda (character) (if (eq character ?$) "$$" (char-to-string character))) name ""))

;; ---- Short questions

(defun typed-at-p (console event)
  "Say whether EVENT is from CONSOLE, not from another terminal or display."
  (or executing-kbd-macro               ; its events may come from another console
      (memq (cdfw-console (event-channel event)) (list nil console))))

(defun unread-keys (keys)
  "Let the next commands read KEYS, a list or vector of events, again."
  (setq unread-command-events (append keys unread-command-events)))

(defun events-typed-here (read)
  "Return the events that the function READ returns.
If they are for another window, for example on another terminal, quit, and let the next command there read them."
  (let* ((console (selected-console)) (window (selected-window)) (events (funcall read)))
    (unless (and (typed-at-p console (aref events 0)) (eq window (selected-window)))
      (unread-keys events)
      (signal 'quit nil))
    events))

(defun next-event-typed-here ()
  "Return the user's next event. Quit if it is for another window."
  (prog1 (aref (events-typed-here (lambda () (vector (copy-event (next-command-event))))) 0)
    (clear-message 'command)))          ; such as "C-q -", which is shown after a pause

(defun read-keys-typed-here (prompt)
  "Return the keys that the user types after PROMPT, like `read-key-sequence'. Quit if they are for another window."
  (events-typed-here (lambda () (read-key-sequence prompt))))

(defun read-char ()
  "Return the character of the next key that has one."
  (let (character)
    (save-excursion                     ; the user may go to another frame before typing
      (while (null (setq character (event-to-character (next-event-typed-here) nil t)))))
    character))

(defun y-or-n-p (question)
  "Ask QUESTION; return t for the key y or SPC, nil for n or DEL."
  (if (answers-are-lines-p)
      (yes-or-no-p question)
    (show-selected-frame)
    (let ((prompt question)
          (x-latin-letters-wanted t)    ; so y and n work on keyboards of other scripts
          answer)
      (while (not (memq answer '(?y ?\  ?n 127)))
        (if answer (ding))              ; this also ends a keyboard macro
        (setq answer (let ((cursor-in-echo-area t))
                       (message "%s(y or n) " (visible-prompt prompt))
                       (downcase (read-char)))
              prompt (concat "Please answer y or n.  " question))
        (if (= answer 7) (signal 'quit nil)))
      (message "%s(y or n) %s" (visible-prompt question) (if (memq answer '(?y ?\ )) "y" "n"))
      (not (null (memq answer '(?y ?\ )))))))
