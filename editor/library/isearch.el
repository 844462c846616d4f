;;; isearch.el --- searching while the user types

;; Each key adds a new state to the front of a list, so DEL can go back to the state before.

(defun isearch-text (state) "Return what STATE searches for." (car state))
(defun isearch-place (state) "Return where point is in STATE: at one end of what was found last." (nth 1 state))
(defun isearch-found-p (state) "Say whether the text of STATE was found." (eq (nth 2 state) t))
(defun isearch-failed-p (state) "Say whether the text of STATE was not found." (null (nth 2 state)))
(defun isearch-forward-p (state) "Say whether STATE searches forward." (nth 3 state))
(defun isearch-wrapped-p (state) "Say whether STATE has gone on at the other end of the buffer." (nth 4 state))
(defun isearch-other-end (state) "Return the other end of what was found last." (nth 5 state))

(defvar search-ring nil
  "Texts that were searched for, the newest first.")
(defvar regexp-search-ring nil
  "Regular expressions that were searched for, the newest first.")

(defvar isearch-extent nil
  "The extent that highlights the match.")

(defun isearch-forward (&optional regexp)
  "Search forward while you type. With a prefix argument, search for a regular expression.
C-s goes to the next match, C-r to the one before. DEL takes back the last key. C-w adds the next word of the buffer,
C-y adds the text that was killed or copied last, and M-p and M-n bring back earlier texts. RET ends the search, C-g
returns to where it began. Any other command ends the search and then runs. If you type RET first, the editor asks for
the whole text."
  (interactive "_P")
  (isearch t regexp))

(defun isearch-backward (&optional regexp)
  "Search backward while you type. The keys are those of \\[isearch-forward]."
  (interactive "_P")
  (isearch nil regexp))

(defun isearch-forward-regexp ()
  "Search forward for a regular expression while you type."
  (interactive "_")
  (isearch t t))

(defun isearch-backward-regexp ()
  "Search backward for a regular expression while you type."
  (interactive "_")
  (isearch nil t))

(defun isearch (forward regexp)
  "Search while the user types, FORWARD or back, for a REGEXP or a text."
  (let* ((start (copy-marker (point) t)) ; programs may insert text before it
         (states (list (list "" start t forward nil start)))
         (ring (if regexp 'regexp-search-ring 'search-ring))
         keys new)
    (unwind-protect
        (while (not (memq new '(done unread)))
          (isearch-show (car states) regexp)
          (setq keys (read-keys-typed-here nil)
                new (isearch-step (car states) start regexp (aref keys 0) ring))
          (cond ((consp new)
                 ;; Do not ring if a regexp fails while it is being typed: it may match when it is longer, and the
                 ;; bell would end a keyboard macro.
                 (if (if (string= (isearch-text new) (isearch-text (car states)))
                         (or (isearch-failed-p new) (isearch-failed-p (car states)))
                       (and (isearch-failed-p new) (not (or regexp (isearch-failed-p (car states))))))
                     (ding))
                 (push new states))
                ((eq new 'back) (if (cdr states) (pop states) (ding)))
                ((isearch-found-p (car states))
                 (when (eq new 'quit)
                   (goto-char start)
                   (signal 'quit nil)))
                ((eq new 'quit) (while (not (isearch-found-p (car states))) (pop states)))
                (t (ding)))
          (goto-char (isearch-place (car states))))
      (isearch-unhighlight))
    (if (eq new 'unread) (unread-keys keys))
    (unless (string= (isearch-text (car states)) "")
      (set ring (cons (isearch-text (car states)) (delete (isearch-text (car states)) (symbol-value ring)))))
    (cond ((and (eq new 'done) (string= (isearch-text (car states)) ""))
           (search-for-line (isearch-forward-p (car states)) regexp ring))
          ((and (/= (point) start) (push-mark-unless-active start t))
           (message "Mark saved where search started"))
          (t (clear-message)))))

(defun search-for-line (forward regexp ring)
  "Ask for a text and search it. An empty answer means the last text in the variable RING."
  (let* ((last (car (symbol-value ring)))
         (answer (read-string (concat (if regexp "Regexp search" "Search") (if forward "" " backward")
                                      (if last (format " (default %s): " last) ": "))
                              nil ring))
         (text (if (string= answer "") last answer))
         (start (point)))
    (when text
      (if (search-as-typed (isearch-function forward regexp) text)
          (push-mark-unless-active start t)
        (error "Search failed: %s" text)))))

(defun search-as-typed (function text &optional bound count)
  "Call the search FUNCTION for a TEXT that the user has typed. Match whole letters, and case only if TEXT has capitals.
BOUND and COUNT are as for `search-forward'."
  (let* ((regexp (not (memq function '(search-forward search-backward))))
         (case-fold-search (and case-fold-search (not (has-capitals-p text regexp))))
         (whole-letters t))
    (funcall function text bound t count)))

(defun has-capitals-p (text regexp)
  "Say whether TEXT has capital letters. In a REGEXP, those after a backslash do not count."
  (let ((whole-letters t) case-fold-search)
    (while (and regexp (string-match "\\\\[A-Z\\]" text))
      (setq text (replace-match "" t t text)))
    (not (string= text (downcase text)))))

(defun isearch-function (forward regexp)
  "Return the function that searches FORWARD or back, for a REGEXP or a text."
  (if regexp
      (if forward 're-search-forward 're-search-backward)
    (if forward 'search-forward 'search-backward)))

(defun isearch-step (state start regexp event ring)
  "Return the state after STATE and EVENT, or what to do: `back', `quit', `done' or `unread'."
  (let* ((text (isearch-text state))
         (forward (isearch-forward-p state))
         (key-p (eq (event-type event) 'key-press))
         (character (if key-p (event-to-character event)))
         (command (if key-p (key-binding (vector event))))
         more)
    (cond ((setq more (pasted-text event)) (isearch-longer state (if regexp (regexp-quote more) more) regexp))
          ((not key-p) 'unread)
          ((eq command 'isearch-forward) (isearch-again state t regexp ring))
          ((eq command 'isearch-backward) (isearch-again state nil regexp ring))
          ((eq command 'keyboard-quit) 'quit)
          ((memq (event-key event) '(delete backspace)) 'back)
          ((or (eq (event-key event) 'return) (eq character ?\r)) 'done)
          ;; Don't compare characters here: letters of UTF-8 can begin with the codes of M-p and M-n.
          ((and (equal (event-modifiers event) '(meta)) (memq (event-key event) '(?p ?n)))
           (let* ((texts (symbol-value ring))
                  (texts (if (eq (event-key event) ?p) texts (reverse texts)))
                  (earlier (or (cadr (member text texts)) (car texts))))
             (if earlier (isearch-state state earlier forward regexp start) 'back)))
          ((setq more (isearch-more-text state command character regexp))
           (if (and regexp (member more '("*" "?" "|")))
               (isearch-state state (concat text more) forward regexp start)
             (isearch-longer state more regexp)))
          (t 'unread))))

(defun isearch-longer (state added regexp)
  "Return the state after STATE when ADDED is appended to its text. The new match may begin where the old one does."
  (let* ((text (concat (isearch-text state) added)) (here (isearch-place state)) (other-end (isearch-other-end state))
         (grown (and (< here other-end)
                     (save-excursion
                       (goto-char here)
                       (condition-case nil
                           (search-as-typed (lambda (pattern &rest ignored) (if (looking-at pattern) (match-end 0)))
                                            (if regexp text (regexp-quote text)))
                         (invalid-regexp nil))))))
    (isearch-state state text (isearch-forward-p state) regexp
                   (if (isearch-forward-p state) (min here other-end) (or grown (max here other-end))))))

(defun isearch-again (state forward regexp ring)
  "Return the state after STATE when the user asks for the next match, FORWARD or back."
  (let ((text (isearch-text state)) (from (isearch-place state)) wrapped)
    (cond ((string= text "") (setq text (or (car (symbol-value ring)) "")))
          ((not (eq forward (isearch-forward-p state)))) ; only the direction changes
          ((isearch-found-p state) (setq from (isearch-next-start state)))
          (t (setq from (if forward (point-min) (point-max)) wrapped t)))
    (isearch-state state text forward regexp from wrapped)))

(defun isearch-more-text (state command character regexp)
  "Return what the key of COMMAND and CHARACTER adds to the text of STATE, or nil."
  (let ((copied (cond ((eq command 'kill-region) ; C-w
                       (save-excursion
                         (goto-char (max (isearch-place state) (isearch-other-end state)))
                         (buffer-substring (point) (progn (forward-word 1) (point)))))
                      ((eq command 'yank) (condition-case nil (current-kill 0) (error ""))))))
    (cond (copied (if regexp (regexp-quote copied) copied))
          ((eq command 'quoted-insert) (read-quoted-letter))
          ((and character (or (>= character 32) (memq character '(?\t ?\n))) (/= character 127))
           (typed-letter character)))))

(defun isearch-next-start (state)
  "Return where the search for the next match begins. It must not find an empty match again."
  (let ((place (isearch-place state)))
    (if (= place (isearch-other-end state))
        (if (isearch-forward-p state) (letter-end place) (letter-beginning (max (1- place) (point-min))))
      place)))

(defun isearch-state (state text forward regexp from &optional wrapped)
  "Return the state after STATE when TEXT is searched from FROM."
  (save-excursion
    (goto-char from)
    (let* ((found (condition-case nil
                      (search-as-typed (isearch-function forward regexp) text)
                    (invalid-regexp 'unfinished)))
           (matches (integerp found)))
      (list text
            (if matches (copy-marker (point) t) (isearch-place state))
            (if matches t found)
            forward
            (or wrapped (isearch-wrapped-p state))
            (if matches (copy-marker (if forward (match-beginning 0) (match-end 0)) t) (isearch-other-end state))))))

(defun isearch-show (state regexp)
  "Show STATE in the echo area, and highlight its match."
  (goto-char (isearch-place state))
  (auto-show-make-point-visible)
  (cond ((= (isearch-place state) (isearch-other-end state)) (isearch-unhighlight))
        ((isearch-found-p state) (isearch-highlight (isearch-place state) (isearch-other-end state))))
  (message "%s%s%sI-search%s: %s"
           (if (isearch-found-p state) "" "Failing ")
           (if (isearch-wrapped-p state) "Wrapped " "")
           (if regexp "Regexp " "")
           (if (isearch-forward-p state) "" " backward") (isearch-text state)))

;; ---- Highlighting, also for replacing

(defun isearch-highlight (start end)
  "Highlight the match between START and END."
  (unless (and isearch-extent (extent-live-p isearch-extent))
    (setq isearch-extent (make-extent nil nil))
    (set-extent-property isearch-extent 'face 'isearch))
  (set-extent-endpoints isearch-extent (min start end) (max start end) (current-buffer)))

(defun isearch-unhighlight ()
  "Remove the highlighting of the match."
  (if isearch-extent (detach-extent isearch-extent)))
