;;; other-users.el --- several people who use one editor at their terminals and displays

;; Undoing, killing or selecting in several steps goes on where it was, whatever others type in between.
;;
;; A command that waits for a key lets others go on meanwhile: what they type runs within it, as commands of theirs.
;; Calls end in the order of a stack. So who is asked has to wait while others, who were asked later, have not answered:
;; what he types is kept until then.

(defun typed-at-p (console event)
  "Say whether EVENT is for CONSOLE, not from somebody who goes on at another terminal or display."
  (or executing-kbd-macro               ; wherever it was recorded
      (memq (cdfw-console (event-channel event)) (list nil console))))

(defvar events-kept nil
  "What was typed by those who have to wait, the last event first: ((CONSOLE SINCE EVENT) ...).
SINCE is when the first event of CONSOLE was kept, in seconds.")

(defun next-event-typed-here ()
  "Return the next event that is typed at the selected terminal or display. Who works at another one goes on meanwhile."
  (let ((console (selected-console)) (window (selected-window)) (buffer (current-buffer)) (question (car message-stack))
        (cursor-in-echo-area cursor-in-echo-area)
        (place (make-marker))
        events-kept event others hidden)
    (unwind-protect
        (while (not (typed-at-p console (setq event (next-event-for-question question))))
          (or hidden (set-marker place (point)))
          (act-for-others-or-keep event console)
          (or (console-live-p console) (quit-for-lost-console))
          (or (and (window-live-p window) (buffer-name buffer)) (signal 'quit nil))
          (select-window window)
          (set-buffer buffer)
          (if hidden (goto-char place))
          (setq hidden (hidden-place-p place) ; others have narrowed the text
                others t
                cursor-in-echo-area nil) ; it is in their text
          (show-message-again (or (recent-note-for-who-waits) question)))
      (when (and others (eq console (selected-console)))
        (continue-own-row)              ; until now, others have kept the parts that they see
        (if (and hidden (marker-buffer place)) (goto-char place (marker-buffer place))))
      (read-kept-events)
      (set-marker place nil))
    (when others
      (clear-message nil nil nil t)     ; a new key does so, but not one that was kept
      (show-message-again question))
    event))

(defun event-typed-at-once ()
  "Return the next event that is typed at the selected terminal or display if it comes within a moment, else nil.
What others type before it is read later."
  (let ((tries 10) event events-of-others) ; they may type on and on
    (unwind-protect                     ; C-g takes nothing of theirs away
        (while (and (null event) (> (setq tries (1- tries)) 0) (not (sit-for 0.3)) (input-pending-p))
          (setq event (next-command-event))
          (unless (typed-at-p (selected-console) event)
            (push event events-of-others)
            (setq event nil)))
      (setq unread-command-events (append (nreverse events-of-others) unread-command-events)))
    event))

(defvar console-awaiting-key nil
  "Where a key is awaited, while timeouts may run; nil: nowhere, or `consoles-asked' has it.")

(defun next-event-for-question (question)
  "Return the next event of a user. If others have got a message in place of QUESTION, that shows again after two seconds."
  (let ((timer (if (and question message-stack (not (equal question (car message-stack))))
                   (add-timeout 2 'show-question-again question))))
    (unwind-protect
        (let ((console-awaiting-key (selected-console))) (next-command-event))
      (if timer (disable-timeout timer)))))

(defun show-question-again (question)
  "Show QUESTION, as `message-stack' had it, in place of any message."
  (clear-message nil nil nil t)
  (show-message-again question))

(defun act-for-others-or-keep (event console)
  "Act on EVENT, which was typed elsewhere while a key is awaited at CONSOLE, or keep it if who typed it has to wait."
  (let ((typed-at (cdfw-console (event-channel event))))
    (if (or (memq typed-at consoles-asked)
            (waits-since typed-at)
            (catch 'too-early (act-for-others event console) nil))
        (cond ((keep-event event) (signal 'quit nil))
              (last-input-is-new
               (tell-who-waits event)
               (let ((inhibit-quit t)) ; the quit character is the next key
                 (if (sit-for 2) (clear-message 'waiting))
                 (setq quit-flag nil)))))))

(defun act-for-others (event console)
  "Act on EVENT, which was typed elsewhere, as the command loop does, while a key is awaited at CONSOLE."
  (let ((consoles-asked (cons console (append (consoles-that-wait) consoles-asked)))
        (this-command this-command)
        (current-prefix-arg current-prefix-arg)
        (cursor-in-echo-area nil)
        (inhibit-quit t)                ; who quits twice must not end what is asked at CONSOLE
        x-latin-letters-wanted          ; who is asked may type text behind his answer, which is kept
        events-kept)
    (save-match-data
      (select-console (cdfw-console (event-channel event)))
      (set-buffer (window-buffer))
      (condition-case problem
          (let ((inhibit-quit nil)) (dispatch-event event))
        ((error quit) (command-error problem) (setq last-command t))))
    (read-kept-events)
    (setq quit-flag nil)))

(defun consoles-that-wait ()
  "Return where events were typed that are kept. What comes from there later has to wait, too."
  (let (consoles)
    (dolist (kept events-kept) (or (memq (car kept) consoles) (push (car kept) consoles)))
    consoles))

(defun waits-since (console)
  "Return when the first event of CONSOLE was kept, in seconds; nil: there is none."
  (cadr (assq console events-kept)))    ; the last one has it, too: a long text may have been pasted

(defun keep-event (event)
  "Keep EVENT until those who were asked later have answered. Return t if it is C-g and he has waited for long.
One that was kept before may have been typed early, and for what was typed before it."
  (let* ((console (cdfw-console (event-channel event))) (since (waits-since console)) (now (nth 1 (current-time))))
    (push (list console (or since now) (record-in-kbd-macro-later (copy-event event))) events-kept)
    (and since last-input-is-new (> (abs (- now since)) 2) (eq (event-to-character event) ?\C-g))))

(defconst note-for-who-waits
  '(waiting . "Waits until somebody else has answered; after some seconds, C-g ends that")
  "What those read who have to wait, as `message-stack' has it.")

(defvar note-for-who-waits-since 0 "When that was last shown to somebody who had typed something, in seconds.")

(defun tell-who-waits (event)
  "Tell who typed EVENT that it was kept."
  (select-console (cdfw-console (event-channel event)))
  (clear-message 'waiting)
  (append-message (car note-for-who-waits) (cdr note-for-who-waits))
  (setq note-for-who-waits-since (nth 1 (current-time))))

(defun recent-note-for-who-waits ()
  "Return `note-for-who-waits' if he may not have read it yet: each key of others clears the echo area."
  (if (and events-kept (<= (abs (- (nth 1 (current-time)) note-for-who-waits-since)) 2)) note-for-who-waits))

(defun who-waits-types-p ()
  "Say whether somebody who had to wait has typed something a moment ago: `note-for-who-waits' would still be shown."
  (< (abs (- (nth 1 (current-time)) note-for-who-waits-since)) 2))

(defun keep-for-later (event)
  "Keep EVENT, which was typed where a key is awaited, until the command loop that others have begun since has ended."
  (if (keep-event event) (throw 'exit t))
  (tell-who-waits event))

(defun read-kept-events ()
  "Let the events that were kept be read next."
  (when events-kept
    (clear-message 'waiting)
    (dolist (kept events-kept) (push (nth 2 kept) unread-command-events))
    (setq events-kept nil)))

(defun show-message-again (shown)
  "Show the message SHOWN, as `message-stack' had it, unless there is another one by now."
  (if (and shown (null message-stack)) (append-message (car shown) (cdr shown))))

(defun forget-lost-console (place)
  "Forget what was asked at a terminal or display that is gone. Who has the selected window was at PLACE."
  (clear-message)
  (set-buffer (window-buffer))
  (if (eq (marker-buffer place) (current-buffer)) (goto-char place)))

(defun read-keys-typed-here (prompt)
  "Show PROMPT and return the keys that the user types until they have a command or none, as a vector of events."
  (let* ((console (selected-console))
         (keys (let ((console-awaiting-key console)) (read-key-sequence prompt))))
    (while (not (typed-at-p console (aref keys 0)))
      (setq unread-command-events (append keys unread-command-events))
      (or (console-live-p console) (quit-for-lost-console))
      (message "%s" prompt)
      (setq unread-command-events (cons (next-event-typed-here) unread-command-events))
      (message nil)
      (setq keys (let ((console-awaiting-key console)) (read-key-sequence prompt t)))) ; a prefix typed before counts
    keys))

;; ---- Commands in a row

(defvar variables-of-rows
  '(undo-user-mark last-command undo-buffer last-undo-buffer temporary-goal-column yank-beginning kill-line-emptied
    copies-begun letter-overwritten own-place own-parts point-before-scrolling)
  "What commands tell the next one of the same user.")

(defvar variables-for-debugging
  '(debug-on-error debug-on-signal debug-on-quit stack-trace-on-error stack-trace-on-signal)
  "What counts only for the errors of who has set it.")

(defvar debugging-of-newcomers nil "The values of `variables-for-debugging' before the first command.")

(defvar rows-of-others nil
  "Where others were when somebody else typed a command: ((CONSOLE MARKS MARK REGION-ACTIVE NEWEST-KILL . VALUES) ...).")

;; When that was, the first of VALUES tells: `undo-user-mark' is new for each command.
(defun row-of-neighbour-p (row)
  "Say whether ROW, one of `rows-of-others', belongs to somebody who has typed a command within the last two minutes."
  (let ((mark (nth 5 row)))
    (and mark (<= (% (+ (- (nth 1 (current-time)) (aref mark 1)) 65536) 65536) 120))))

(defun consoles-of-neighbours ()
  "Return the consoles at which others have typed commands within the last two minutes."
  (let (consoles)
    (dolist (row rows-of-others)
      ;; Behind the values of a lost terminal or display stands who has come since: he may have been its user.
      (if (and (row-of-neighbour-p row) (not (memq (selected-console) (cdr row)))) (push (car row) consoles)))
    consoles))

(defun call-for-neighbour (neighbour-called-for function-for-neighbour argument-for-neighbour)
  "Call a function with an argument for the user of a console: where he is, if he is a neighbour."
  (if (not (or (memq neighbour-called-for (consoles-of-neighbours))
               (and console-awaiting-key (eq neighbour-called-for console-of-last-command)))) ; he has typed since
      (funcall function-for-neighbour argument-for-neighbour)
    (let ((console-before-neighbour (selected-console))
          ;; If he is asked something, who searches goes on with that when he has answered, and has to wait.
          (consoles-asked (delq neighbour-called-for
                                (append (if console-awaiting-key (list console-awaiting-key)) consoles-asked nil)))
          (console-awaiting-key nil)
          ;; A program that waits may be writing into a text that the neighbour sees.
          (place-before-neighbour (if (not (eq (current-buffer) (window-buffer))) (point-marker))))
      (unwind-protect
          (progn (select-console neighbour-called-for)
                 (continue-own-row)     ; his place may be outside of the part to which others have narrowed the text
                 (set-buffer (window-buffer))
                 (funcall function-for-neighbour argument-for-neighbour))
        (when (console-live-p console-before-neighbour)
          (select-console console-before-neighbour)
          (continue-own-row))
        (when (and place-before-neighbour (marker-buffer place-before-neighbour))
          (set-buffer (marker-buffer place-before-neighbour))
          (goto-char place-before-neighbour)
          (set-marker place-before-neighbour nil))))))

(defun note-of-killed-text (directory)
  "Return the buffer that tells neighbours that theirs was killed. DIRECTORY is where they will look for its file."
  (save-excursion
    (set-buffer (get-buffer-create " *Killed*"))
    (when (= (buffer-size) 0)
      (insert "Somebody else has killed the buffer that was here.\n\nC-x b shows another one, C-x C-f a file.\n")
      (goto-char (point-min))
      (set-buffer-modified-p nil))
    (setq buffer-read-only t
          default-directory directory)
    (current-buffer)))

(defun tell-neighbours-of-killed-text ()
  "Show neighbours a note in place of the current buffer, which is being killed.
They may type on before they see that. It goes into no other text: the note can't be changed."
  (let ((killed (current-buffer)))
    (unless (equal (buffer-name) " *Killed*")
      (dolist (console (consoles-of-neighbours))
        (let ((selected (selected-window-at console)) window)
          (while (and selected (setq window (get-buffer-window killed (window-frame selected))))
            (set-window-buffer window (note-of-killed-text default-directory))))))))

(defvar console-that-was-alone nil
  "Where the changes were made that have no `undo-user-mark': nobody else had typed anything yet.")

(defun mark-of-last-command ()
  "Return a marker where the next command looks for the mark of the active region or the yanked text; nil: for none.
Others may set the mark of the same text meanwhile."
  (let ((buffer (or (zquill-region-buffer) (and (eq last-command 'yank) yank-beginning (marker-buffer yank-beginning)))))
    (if buffer (copy-marker (mark-marker t buffer)))))

(defun selected-window-at (console)
  "Return the selected window of the selected frame of CONSOLE; nil if it has none."
  (let* ((device (if (and console (console-live-p console)) (selected-device console)))
         (frame (if device (selected-frame device))))
    (if frame (frame-selected-window frame))))

(defun windows-at (console)
  "Return the windows of the selected frame of CONSOLE."
  (let* ((first (selected-window-at console)) (window first) windows)
    (while window
      (push window windows)
      (setq window (next-window window t (window-frame first)))
      (if (eq window first) (setq window nil)))
    windows))

(defun marks-of-texts-at (console)
  "Return markers where the marks are of the texts that the selected frame of CONSOLE shows."
  (let (marks)
    (dolist (window (windows-at console) marks)
      (let ((mark (mark-marker t (window-buffer window))))
        (if (marker-buffer mark) (push (copy-marker mark) marks))))))

(defun place-at (console)
  "Return a marker where the user of CONSOLE is in his text; nil if there is none."
  (let ((window (selected-window-at console)))
    (if window
        (save-excursion
          (set-buffer (window-buffer (minibuffer-window))) ; `window-point' tells the point of the current buffer
          (set-marker (make-marker) (window-point window) (window-buffer window))))))

(defun neighbour-at-p (position)
  "Say whether a neighbour is at POSITION of the current buffer."
  (let (found)
    (dolist (console (consoles-of-neighbours) found)
      (let ((place (place-at console)))
        (when place
          (if (and (eq (marker-buffer place) (current-buffer)) (= place position)) (setq found t))
          (set-marker place nil))))))

(defvar own-place nil
  "Where the user of `console-of-last-command' was when somebody else typed a command: a marker, or nil.")

(defvar own-parts nil
  "To which parts texts were narrowed for him then: ((START END EMPTY) ...), the first two of them markers.")

(defun narrowed-parts ()
  "Return to which parts texts are narrowed, as `own-parts' has them."
  (let (parts)
    (dolist (text (buffer-list) parts)
      (if (< (- (point-max text) (point-min text)) (buffer-size text))
          (push (list (point-min-marker text) (point-max-marker text) (= (point-min text) (point-max text))) parts)))))

(defun hidden-place-p (place)
  "Say whether PLACE, a marker, is outside of the part to which its text is narrowed."
  (let ((text (marker-buffer place)))
    (and text (or (< place (point-min text)) (> place (point-max text))))))

(defun continue-in-own-parts (parts)
  "Narrow texts to `own-parts' in place of PARTS, those of others, and go to `own-place' if it was hidden."
  (let ((hidden (and own-place (hidden-place-p own-place))))
    (dolist (part parts) (widen (marker-buffer (car part))))
    (dolist (part own-parts)
      (let* ((start (pop part)) (end (pop part)) (text (marker-buffer start)))
        ;; If others have replaced or read anew what he saw, he gets the whole text.
        (if (and text (or (car part) (< start end))) (narrow-to-region start end text))
        (set-marker start nil)
        (set-marker end nil)))
    (if hidden (goto-char own-place (marker-buffer own-place)))))

(defun continue-own-row ()
  "Let who uses the selected terminal or display go on with what he did last, such as undoing or selecting text."
  (unless (eq (selected-console) console-of-last-command)
    (let ((inhibit-quit t))             ; broken off halfway, it would take him for one of the others
      (if (null undo-user-mark) (setq console-that-was-alone console-of-last-command))
      (or console-of-last-command (setq debugging-of-newcomers (mapcar 'symbol-value variables-for-debugging)))
      (setq own-place (place-at console-of-last-command)
            own-parts (if console-of-last-command (narrowed-parts))) ; what the start has narrowed stays so
      (push (append (list console-of-last-command (marks-of-texts-at console-of-last-command) (mark-of-last-command)
                          zquill-region-active-p (car-safe kill-ring))
                    (mapcar 'symbol-value variables-of-rows)
                    (mapcar 'symbol-value variables-for-debugging))
            rows-of-others)
      (continue-own-kills (selected-console) console-of-last-command)
      (setq console-of-last-command (selected-console))
      (let* ((row (assq console-of-last-command rows-of-others))
             (mark (nth 2 row))
             (buffer (if mark (marker-buffer mark)))
             (region-active (nth 3 row))
             (newest-kill (nth 4 row))
             (values (nthcdr 5 row))
             (parts own-parts))
        (dolist (other rows-of-others)
          ;; Whose terminal or display is lost was somebody else if both were in use. Who comes later may go on there.
          (cond ((or (eq other row) (not (or (console-live-p (car other)) (row-of-neighbour-p other))))
                 (setq rows-of-others (delq other rows-of-others)))
                ((not (or row (console-live-p (car other))))
                 (nconc other (list console-of-last-command)))))
        (dolist (own (nth 1 row))
          (let ((text (marker-buffer own)))
            (if (and text (get-buffer-window text)) (set-marker (mark-marker t text) own text))
            (set-marker own nil)))
        (let (zquill-activate-region-hook zquill-deactivate-region-hook) ; what other programs get stays the same
          (zquill-deactivate-region)
          ;; He may be asked something in the minibuffer by now.
          (when (and buffer (get-buffer-window buffer))
            (set-marker (mark-marker t buffer) mark buffer)
            (if region-active
                (save-excursion
                  (set-buffer buffer)
                  (zquill-activate-region)))))
        (if mark (set-marker mark nil))
        (dolist (variable variables-of-rows) (set variable (pop values)))
        (or row (setq values debugging-of-newcomers))
        (dolist (variable variables-for-debugging) (set variable (pop values)))
        (continue-in-own-parts parts)
        (if own-place (set-marker own-place nil))
        (if (and rows-of-others (null undo-user-mark))
            (setq undo-user-mark (vector console-of-last-command (nth 1 (current-time)))))
        ;; Nothing is added to what others have killed or yanked since; who yanked it may be the same person.
        (if (and (eq last-command 'kill-region)
                 (or (not (eq newest-kill (car-safe kill-ring))) (eq newest-kill text-yanked)))
            (setq last-command t))))))
