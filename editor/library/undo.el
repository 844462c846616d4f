;;; undo.el --- taking back what the user has changed

;; What programs write into a text meanwhile stays. The records of `buffer-undo-list' name places in the text as it was
;; right behind each change. So `undo' keeps account of how that text, the old one, differs from the one that there is.

(defvar pending-undo-list nil
  "What remains to be undone by further undo commands in a row.")

(defvar undo-buffer nil
  "Where the last undo command was; nil when it came to no good end.")

(defvar undo-row-end nil
  "The value of `buffer-undo-list' after the last undo command.")

(defvar undo-pieces nil
  "How the text that `pending-undo-list' belongs to became the one that there is, from the beginning of both on.
Each element is (OLD . NEW): (5 . 5) are five letters that both have, (0 . 5) are in the new text only, where others have
written them, and (5 . 0) were deleted by others. Behind the last element, both are the same.")

(defun undo (&optional count)
  "Take back your last change, COUNT times. Again at once, take back the one before.
After any other command, what was undone is itself a change that can be taken back."
  (interactive "*p")
  (if (eq buffer-undo-list t) (error "No undo information in this buffer"))
  (if (and (eq last-command 'undo) (eq undo-buffer (current-buffer)))
      (undo-account-for-new-changes)
    (setq pending-undo-list buffer-undo-list
          undo-pieces nil))
  (setq undo-buffer nil)                ; after an error, the next undo command begins anew
  (undo-boundary)
  (let* ((left (or count 1))
         (process (get-buffer-process (current-buffer)))
         (behind (if (and process (marker-position (process-mark process))) (copy-marker (process-mark process) t)))
         undone)
    (while (and (> left 0) pending-undo-list)
      (when (undo-group)
        (setq undone t
              left (1- left))))
    (if behind (undo-process-mark (process-mark process) behind))
    (if undone
        (message "Undo!")
      (ding)
      (message "No further undo information")))
  (undo-boundary)                       ; what others write is a record of its own
  (setq undo-buffer (current-buffer)
        undo-row-end buffer-undo-list
        ;; Not even the end ends the row of undo commands: the next one would bring back what this row has undone.
        this-command 'undo))

(defun undo-process-mark (mark behind)
  "Choose where a process goes on to write when text came back between its MARK and BEHIND: at the beginning of a line."
  (if (and (< mark behind)
           (eq (char-before behind) ?\n)
           (or (= behind (point-max)) (not (eq (char-before mark) ?\n))))
      (set-marker mark behind))
  (set-marker behind nil))

(defun undo-account-for-new-changes ()
  "Put into `undo-pieces' what others have changed since the last undo command."
  (let ((records buffer-undo-list) new)
    (while (and records (not (eq records undo-row-end)))
      (push (pop records) new))
    (if records
        (dolist (record new)
          (undo-account-for record 'cdr))
      (setq pending-undo-list nil))))   ; it is so much that a part was forgotten

(defun undo-group ()
  "Undo the next group of `pending-undo-list'. Return nil if nothing of it was the user's, or there to be undone."
  (if (or undo-pieces (memq undo-program-mark pending-undo-list))
      (let (record undone)
        (while (setq record (pop pending-undo-list))
          (cond ((eq (car pending-undo-list) undo-program-mark)
                 (pop pending-undo-list)
                 (undo-account-for record 'car))
                ((undo-record record) (setq undone t))))
        undone)
    ;; Nobody else has written here: that is faster by far for a group of many changes.
    (prog1 (car pending-undo-list)
      (setq pending-undo-list (primitive-undo 1 pending-undo-list)))))

(defun undo-record (record)
  "Undo what RECORD tells, where that is now. Return nil if there was no change to undo."
  (cond ((integerp record)
         (primitive-undo 1 (list (undo-place record)))
         nil)
        ((extentp record) (primitive-undo 1 (list record)) t)
        ((eq (car record) t)
         (if (null undo-pieces) (primitive-undo 1 (list record))) ; else the text is not that of the file
         nil)
        ((stringp (car record)) (undo-deletion (car record) (cdr record)) t)
        ((consp (cdr record))
         (primitive-undo 1 (list (cons (car record) (mapcar 'undo-place (cdr record)))))
         t)
        (t (undo-insertion (car record) (cdr record)))))

(defun undo-deletion (text place)
  "Put TEXT back to PLACE of the old text, which is negative if point was behind TEXT."
  (let* ((parts (undo-cut undo-pieces (1- (abs place)) 'car))
         (before (car parts))
         (new (undo-size before))
         (written (car (cdr parts))))
    ;; It goes behind what others have written there, but not between a line and its end.
    (when (and written (= (car written) 0)
               (or (= new 0) (eq (char-after new) ?\n) (not (eq (char-after (+ new (cdr written))) ?\n))))
      (setq before (append before (list written))
            new (+ new (cdr written))
            parts (cdr parts)))
    (setq undo-pieces (undo-joined before (list (cons (length text) (length text))) (cdr parts)))
    (primitive-undo 1 (list (cons text (if (< place 0) (- (1+ new)) (1+ new)))))))

(defun undo-insertion (start end)
  "Delete what is left of the letters between START and END of the old text. Return nil if that is nothing.
When they took the place of as many others and all are there, each of those comes back where its successor is."
  (let* ((parts (undo-cut undo-pieces (1- start) 'car))
         (inner (undo-cut (cdr parts) (- end start) 'car))
         (place (1+ (undo-size (car parts))))
         ;; The first change of a saved text has its record of that twice.
         (rest (if (eq (car-safe (car pending-undo-list)) t) (cdr pending-undo-list) pending-undo-list))
         (old (car rest))
         (text (when (and (stringp (car-safe old)) (= (length (car old)) (- end start)) (= (abs (cdr old)) start)
                          (not (eq (cadr rest) undo-program-mark)) (not (rassq 0 (car inner))))
                 (setq pending-undo-list (cdr rest))
                 (car old)))
         (offset 0) undone left)
    (dolist (piece (car inner))
      (let ((size (car piece)))
        (when (and (> size 0) (> (cdr piece) 0))
          (primitive-undo 1 (list (cons place (+ place size))))
          (setq undone t)
          (when text
            (primitive-undo 1 (list (cons (substring text offset (+ offset size))
                                          (if (< (cdr old) 0) (- place) place))))
            (setq offset (+ offset size))))
        (when (or text (= size 0))
          (push piece left)
          (setq place (+ place (cdr piece))))))
    (setq undo-pieces (undo-joined (car parts) (nreverse left) (cdr inner)))
    undone))

;; ---- The account

;; WHICH is `car' for the old text, and `cdr' for the new one.

(defun undo-account-for (record which)
  "Put into `undo-pieces' what others have changed, as RECORD tells: one of the new text, or of the old text.
With the latter, that becomes the text from before the change."
  (if (and (consp record) (not (eq (car record) t)) (not (consp (cdr record))))
      (let* ((deleted (stringp (car record)))
             (start (if deleted (abs (cdr record)) (car record)))
             (size (if deleted (length (car record)) (- (cdr record) start)))
             (old (eq which 'car))
             (comes (eq deleted old))
             (parts (undo-cut undo-pieces (1- start) which))
             (inner (undo-cut (cdr parts) (if comes 0 size) which)))
        (setq undo-pieces
              (undo-joined (car parts)
                           (if comes
                               (list (if old (cons size 0) (cons 0 size)))
                             (mapcar (lambda (piece) (if old (cons 0 (cdr piece)) (cons (car piece) 0)))
                                     (car inner)))
                           (cdr inner))))))

(defun undo-place (place)
  "Return where PLACE of the old text is in the new one."
  (1+ (undo-size (car (undo-cut undo-pieces (1- place) 'car)))))

(defun undo-size (pieces)
  "Return how many letters of the new text PIECES have."
  (let ((size 0))
    (dolist (piece pieces) (setq size (+ size (cdr piece))))
    size))

(defun undo-cut (pieces size which)
  "Return (FRONT . BACK), which is PIECES cut behind the first SIZE letters of the WHICH text."
  (let (front)
    (while (> size 0)
      (let* ((piece (or (pop pieces) (cons size size)))
             (old (car piece)) (new (cdr piece)))
        (when (> (funcall which piece) size)
          (setq piece (cons (min old size) (min new size)))
          (push (cons (- old (car piece)) (- new (cdr piece))) pieces))
        (push piece front)
        (setq size (- size (funcall which piece)))))
    (cons (nreverse front) pieces)))

(defun undo-joined (&rest parts)
  "Return the pieces of all PARTS, with as few elements as possible."
  (let (joined)
    (dolist (piece (apply 'append parts))
      (let ((last (car joined)))
        (cond ((equal piece '(0 . 0)))
              ((and last (eq (= (car last) 0) (= (car piece) 0)) (eq (= (cdr last) 0) (= (cdr piece) 0)))
               (setcar joined (cons (+ (car last) (car piece)) (+ (cdr last) (cdr piece)))))
              (t (push piece joined)))))
    (if (and joined (= (car (car joined)) (cdr (car joined))))
        (pop joined))                   ; the same in both to the end
    (nreverse joined)))
