;;; undo.el --- taking back what the user has changed

;; What programs write into a text meanwhile stays: `changes-to-undo' tells what is to be changed then.

(defvar pending-undo-list nil
  "What remains to be undone by further undo commands in a row.")

(defvar undo-buffer nil
  "Where the last undo command was.")

(defvar undo-row-end nil
  "The value of `buffer-undo-list' after the last undo command; nil when that came to no good end.")

;; They can be long, and go with the buffer.
(mapc 'make-variable-buffer-local '(pending-undo-list undo-row-end))

(defun undo (&optional count)
  "Take back your last change, COUNT times. Again at once, take back the one before.
After any other command, what was undone is itself a change that can be taken back."
  (interactive "*p")
  (if (eq buffer-undo-list t) (error "No undo information in this buffer"))
  (let ((overwriting-is-agreed (and buffer-undo-list (agreed-to-first-change-p))))
    (undo-last-changes (or count 1))))

(defun undo-last-changes (left)
  "Take back the user's last LEFT changes, or those before what his last command has taken back."
  (if (and (eq last-command 'undo) (eq undo-buffer (current-buffer)) undo-row-end)
      (or (undo-tail-p undo-row-end) (setq pending-undo-list nil)) ; it is so much that a part was forgotten
    (setq pending-undo-list buffer-undo-list))
  (setq undo-row-end nil)               ; after an error, the next undo command begins anew
  (undo-boundary)
  (let* ((mixed (or (memq undo-program-mark pending-undo-list) (memq undo-program-mark buffer-undo-list)))
         (process (get-buffer-process (current-buffer)))
         (behind (if (and process (marker-position (process-mark process))) (copy-marker (process-mark process) t)))
         undone)
    ;; Without what came between, nobody knows where the older changes are by now.
    (if (and mixed (not (undo-tail-p pending-undo-list))) (setq pending-undo-list nil))
    (while (and (> left 0) pending-undo-list)
      (when (undo-whole-group mixed)
        (setq undone t
              left (1- left))))
    (if behind (undo-process-mark (process-mark process) behind))
    (if undone
        (message (if (eq buffer-undo-list pending-undo-list) "Undo!  (This was too much to be brought back)" "Undo!"))
      (ding)
      (message "No further undo information")))
  (undo-boundary)                       ; what programs write is a record of its own
  (setq undo-buffer (current-buffer)
        undo-row-end buffer-undo-list
        ;; Not even the end ends the row of undo commands: the next one would bring back what this row has undone.
        this-command 'undo))

(defun undo-together (records)
  "Let one undo command take back all that was recorded since `buffer-undo-list' was RECORDS.
No text in between was the saved one."
  (let ((last (if (and (consp buffer-undo-list) (not (eq buffer-undo-list records))) buffer-undo-list)))
    (while (and (cdr last) (not (eq (cdr last) records)))
      (if (and (cadr last) (not (eq (car-safe (cadr last)) t)))
          (setq last (cdr last))
        (setcdr last (cddr last))))))

(defun undo-process-mark (mark behind)
  "Choose where a process goes on to write when text came back between its MARK and BEHIND: at the beginning of a line."
  (if (and (< mark behind)
           (eq (char-before behind) ?\n)
           (or (= behind (point-max)) (not (eq (char-before mark) ?\n))))
      (set-marker mark behind))
  (set-marker behind nil))

(defun undo-tail-p (records)
  "Say whether `buffer-undo-list' ends with the list RECORDS."
  (let ((rest buffer-undo-list))
    (while (and rest (not (eq rest records)))
      (pop rest))
    rest))

(defun undo-whole-group (mixed)
  "Do what `undo-group' does, or nothing at all: a part of its changes may be outside of what a narrowed buffer shows."
  (let ((records buffer-undo-list) (here (point)))
    (condition-case problem
        (undo-group mixed)
      (error
       (let ((rest buffer-undo-list) done)
         (while (and (consp rest) (not (eq rest records)))
           (push (pop rest) done))
         (when (eq rest records)
           (primitive-undo 1 (delq nil (nreverse done)))
           (setq buffer-undo-list records)
           (goto-char here)))
       (signal (car problem) (cdr problem))))))

(defun undo-group (mixed)
  "Undo the next group of `pending-undo-list'. Return nil if nothing of it was the user's, or there to be undone.
MIXED says whether programs have written here, too."
  (if mixed
      (let* ((records pending-undo-list)
             (changes (changes-to-undo records (undo-pass-group))))
        (if changes (primitive-undo 1 changes))
        changes)
    ;; That is faster by far for a group of many changes.
    (prog1 (car pending-undo-list)
      (let ((next (cdr (memq nil pending-undo-list))))
        ;; It ends early at the record of a saved text that is no longer the file's.
        (while (progn (setq pending-undo-list (primitive-undo 1 pending-undo-list))
                      (and (car pending-undo-list) (not (eq pending-undo-list next)))))))))

(defun undo-pass-group ()
  "Go on in `pending-undo-list' behind the user's next changes that belong together, and return where they end."
  (let (written)
    (while (and pending-undo-list (or (car pending-undo-list) (not written)))
      (if (undo-own-p (car pending-undo-list) (cadr pending-undo-list)) (setq written t))
      (pop pending-undo-list))
    pending-undo-list))

(defun undo-own-p (record mark)
  "Say whether RECORD tells of a change that the user may take back; MARK stands behind it."
  (and (or (consp record) (extentp record))
       (not (eq (car-safe record) t))
       (not (memq undo-program-mark (list record mark)))))
