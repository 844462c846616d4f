;;; undo.el --- taking back what the user has changed

(defun undo (&optional count)
  "Take back your last change, COUNT times. Again at once, take back the one before.
After any other command, what was undone is itself a change that can be taken back.
What programs write into the text meanwhile stays."
  (interactive "*p")
  (if (eq buffer-undo-list t) (error "No undo information in this buffer"))
  (let ((overwriting-is-agreed (and buffer-undo-list (agreed-to-first-change-p))))
    (undo-last-changes (or count 1))))

(defun undo-last-changes (left)
  "Take back the last LEFT changes, or those before what the last command has taken back."
  (if (not (and (eq last-command 'undo) (eq undo-buffer (current-buffer))))
      (setq pending-undo-list buffer-undo-list
            undo-buffer (current-buffer)))
  (undo-boundary)
  (let (undone)
    (while (and (> left 0) pending-undo-list)
      (when (undo-group)
        (setq undone t
              left (1- left))))
    (if undone
        (message (if (eq buffer-undo-list pending-undo-list) "Undo!  (This was too much to be brought back)" "Undo!"))
      (ding)
      (message "No further undo information")))
  ;; Even at the end of the records, the next undo command must not undo this one.
  (setq this-command 'undo))

(defun undo-group ()
  "Undo the next group of `pending-undo-list', or nothing of it: a part may be outside of what a narrowed buffer shows.
Return nil if there was no change in it."
  (let ((records buffer-undo-list)
        (here (point))
        (changed (car pending-undo-list))
        (next (cdr (memq nil pending-undo-list))))
    (condition-case problem
        ;; It ends early at the record of a saved text that is no longer the file's.
        (while (progn (setq pending-undo-list (primitive-undo 1 pending-undo-list))
                      (and (car pending-undo-list) (not (eq pending-undo-list next)))))
      (error
       (undo-to records here)
       (signal (car problem) (cdr problem))))
    changed))

(defun undo-to (records place)
  "Take back what was done since `buffer-undo-list' was RECORDS and point at PLACE."
  (let ((rest buffer-undo-list) done)
    (while (and (consp rest) (not (eq rest records)))
      (push (pop rest) done))
    (when (eq rest records)
      (primitive-undo 1 (delq nil (nreverse done)))
      (setq buffer-undo-list records)
      (goto-char place))))

(defun undo-together (records)
  "Let one undo command take back all that was recorded since `buffer-undo-list' was RECORDS.
No text in between was the saved one."
  (let ((last (if (and (consp buffer-undo-list) (not (eq buffer-undo-list records))) buffer-undo-list)))
    (while (and (cdr last) (not (eq (cdr last) records)))
      (if (and (cadr last) (not (eq (car-safe (cadr last)) t)))
          (setq last (cdr last))
        (setcdr last (cddr last))))))
