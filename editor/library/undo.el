;;; undo.el --- undoing changes

(defun undo (&optional count)
  "Undo your last change, COUNT times. If you call this again at once, undo the change before that.
After any other command, this undoes the undoing. Text that programs have written stays."
  (interactive "*p")
  (if (eq buffer-undo-list t) (error "No undo information in this buffer"))
  (undo-last-changes (or count 1)))

(defun undo-last-changes (left)
  "Undo the last LEFT changes. Directly after another undo command, go on from where it stopped."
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
        (message "Undo!")
      (ding)
      (message "No further undo information")))
  ;; The next undo command goes on from here, even if there was nothing to undo.
  (setq this-command 'undo))

(defun undo-group ()
  "Undo the next group of `pending-undo-list'. Return nil if there was no change in it.
After an error, as when a part is outside of a narrowed buffer, restore the text."
  (let ((records buffer-undo-list)
        (here (point))
        (changed (car pending-undo-list))
        (next (cdr (memq nil pending-undo-list))))
    (condition-case problem
        ;; `primitive-undo' may stop before the end of the group, after a record which says that the text was
        ;; unmodified. Then call it again for the rest.
        (while (progn (setq pending-undo-list (primitive-undo 1 pending-undo-list))
                      (and (car pending-undo-list) (not (eq pending-undo-list next)))))
      (error
       (undo-to records here)
       (signal (car problem) (cdr problem))))
    changed))

(defun undo-to (records place)
  "Undo what was done since `buffer-undo-list' was RECORDS and point was at PLACE."
  (let ((rest buffer-undo-list) done)
    (while (and (consp rest) (not (eq rest records)))
      (push (pop rest) done))
    (when (eq rest records)
      (primitive-undo 1 (delq nil (nreverse done)))
      (setq buffer-undo-list records)
      (goto-char place))))

(defun undo-together (records)
  "Join all changes since `buffer-undo-list' was RECORDS, so that one undo command undoes them.
Remove the records of saves between them."
  (let ((last (if (and (consp buffer-undo-list) (not (eq buffer-undo-list records))) buffer-undo-list)))
    (while (and (cdr last) (not (eq (cdr last) records)))
      (if (and (cadr last) (not (eq (car-safe (cadr last)) t)))
          (setq last (cdr last))
        (setcdr last (cddr last))))))
