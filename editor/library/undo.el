;;; undo.el --- taking back what the user has changed

;; What programs and other users write into a text meanwhile stays. The records of `buffer-undo-list' name places in the
;; text as it was right behind each change. So `undo' keeps account of how that text, the old one, differs from the one
;; that there is.

(defvar pending-undo-list nil
  "What remains to be undone by further undo commands in a row.")

(defvar undo-buffer nil
  "Where the last undo command was.")

(defvar undo-row-end nil
  "The value of `buffer-undo-list' after the last undo command; nil when that came to no good end.")

(defvar undo-pieces nil
  "How the text that `pending-undo-list' belongs to became the one that there is, from the last place of interest on.
Each element is (OLD . NEW): (5 . 5) are five letters that both have, (0 . 5) are in the new text only, where others have
written them, and (5 . 0) were deleted by others. Behind the last element, both are the same.
Thousands of them would be a long way. So pieces become bundles, ((OLD . NEW) EARLIER . LATER), of two pieces or bundles
that have OLD and NEW letters together, and only those are opened in which something is looked for.")

(defvar undo-passed nil
  "The pieces before that place, the nearest one first.")

(defvar undo-passed-size '(0 . 0)
  "(OLD . NEW), how many letters they have.")

(defvar undo-neighbours nil
  "The consoles of those who are at work, too, here or in other texts: what they have changed is left alone.")

(defvar undo-row-user nil
  "The console of the last undo command, which the values above belong to.")

(defvar undo-rows nil
  "Those of others who have undone something in this buffer: ((CONSOLE . VALUES) ...).")

;; They can be long, and go with the buffer.
(defvar undo-row-variables '(pending-undo-list undo-row-end undo-pieces undo-passed undo-passed-size undo-neighbours))
(mapc 'make-variable-buffer-local (append '(undo-row-user undo-rows) undo-row-variables))

(defun undo-continue-own-row ()
  "Get back what the last undo command of this user has left, if others have undone something here since."
  (unless (eq undo-row-user (selected-console))
    (push (cons undo-row-user (mapcar 'symbol-value undo-row-variables)) undo-rows)
    (setq undo-row-user (selected-console))
    (let* ((row (assq undo-row-user undo-rows)) (values (cdr row)))
      (dolist (variable undo-row-variables) (set variable (pop values)))
      (dolist (other undo-rows)
        (if (or (eq other row) (not (console-live-p (car other)))) (setq undo-rows (delq other undo-rows)))))))

(defun undo (&optional count)
  "Take back your last change, COUNT times. Again at once, take back the one before.
After any other command, what was undone is itself a change that can be taken back."
  (interactive "*p")
  (if (eq buffer-undo-list t) (error "No undo information in this buffer"))
  (undo-continue-own-row)
  (if (and (eq last-command 'undo) (eq undo-buffer (current-buffer)) undo-row-end)
      (undo-account-for-new-changes)
    (setq pending-undo-list buffer-undo-list
          undo-pieces nil
          undo-passed nil
          undo-passed-size '(0 . 0)
          undo-neighbours (if undo-user-mark (consoles-of-neighbours))))
  (setq undo-row-end nil)               ; after an error, the next undo command begins anew
  (undo-boundary)
  (let* ((left (or count 1))
         (mixed (or undo-passed undo-pieces undo-user-mark (memq undo-program-mark pending-undo-list)))
         (process (get-buffer-process (current-buffer)))
         (behind (if (and process (marker-position (process-mark process))) (copy-marker (process-mark process) t)))
         undone)
    (while (and (> left 0) pending-undo-list)
      (when (undo-whole-group mixed)
        (setq undone t
              left (1- left))))
    (if behind (undo-process-mark (process-mark process) behind))
    (if undone
        (message (if (eq buffer-undo-list pending-undo-list) "Undo!  (This was too much to be brought back)" "Undo!"))
      (ding)
      (message "No further undo information")))
  (undo-boundary)                       ; what others write is a record of its own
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

(defun undo-account-for-new-changes ()
  "Put into `undo-pieces' what others have changed since the last undo command."
  (let ((records buffer-undo-list) new)
    (while (and records (not (eq records undo-row-end)))
      (push (pop records) new))
    (if records
        (dolist (record new)
          (undo-account-for record 'cdr))
      (setq pending-undo-list nil))))   ; it is so much that a part was forgotten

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
MIXED says whether others have written here, too."
  (if mixed
      (let ((group 'none) (own t) record mark undone boundary)
        (while (and pending-undo-list
                    (undo-group-goes-on-p (setq record (car pending-undo-list))
                                          (setq mark (undo-mark (cadr pending-undo-list)))
                                          group undone boundary))
          (pop pending-undo-list)
          (cond ((null record) (setq boundary t))
                ((not (undo-change-p record)) ; it belongs to the change before it in the list
                 (if (or own (consp record)) (undo-record record mark)))
                (t
                 (if mark (pop pending-undo-list))
                 (if (not (setq own (undo-own-p mark)))
                     (undo-account-for record 'car)
                   (setq group mark
                         boundary nil)
                   (if (undo-record record mark) (setq undone t))))))
        undone)
    ;; That is faster by far for a group of many changes.
    (prog1 (car pending-undo-list)
      (let ((next (cdr (memq nil pending-undo-list))))
        ;; It ends early at the record of a saved text that is no longer the file's.
        (while (progn (setq pending-undo-list (primitive-undo 1 pending-undo-list))
                      (and (car pending-undo-list) (not (eq pending-undo-list next)))))))))

(defun undo-group-goes-on-p (record mark group undone boundary)
  "Say whether RECORD, which would have MARK, is undone together with GROUP, the mark of what was undone last.
GROUP is `none' before that. UNDONE says whether there was text to be changed, and BOUNDARY whether one lies in between.
What one command has changed may stand between changes of others, and their boundaries."
  (cond ((null record) (or group (not undone)))
        ((and (undo-change-p record) (undo-own-p mark)) (or (not boundary) (memq group (list 'none mark))))
        (t t)))

(defun undo-change-p (record)
  "Say whether RECORD tells of a change, behind which there may be the mark of who made it."
  (not (or (null record) (integerp record) (eq (car-safe record) t))))

(defun undo-mark (record)
  "Return RECORD if it is the mark of who made a change, else nil."
  (if (or (eq record undo-program-mark) (vectorp record)) record))

(defun undo-own-p (mark)
  "Say whether the user may take back a change with MARK: his own, and those of users who are no neighbours now.
He himself may have made them at another terminal."
  (and (or (null mark) (vectorp mark))
       (let ((console (if mark (aref mark 0) console-that-was-alone)))
         (or (eq console (selected-console)) (not (memq console undo-neighbours))))))

(defun undo-record (record mark)
  "Undo what RECORD tells, where that is now. Return nil if there was no change to undo.
MARK is that of who made the change."
  (cond ((integerp record)
         (primitive-undo 1 (list (undo-place record)))
         nil)
        ((extentp record) (primitive-undo 1 (list record)) t)
        ((eq (car record) t)
         (if (undo-same-text-p) (primitive-undo 1 (list record))) ; else the text is not that of the file
         nil)
        ((stringp (car record)) (undo-deletion (car record) (cdr record)) t)
        ((consp (cdr record))
         (primitive-undo 1 (list (cons (car record) (mapcar 'undo-place (cdr record)))))
         t)
        (t (undo-insertion (car record) (cdr record) mark))))

(defun undo-deletion (text place)
  "Put TEXT back to PLACE of the old text, which is negative if point was behind TEXT."
  (let ((new (undo-place (abs place))) (written (undo-next)))
    ;; It goes behind what others have written there, but not between a line and its end.
    (when (and written (= (car written) 0)
               (or (= new 1) (eq (char-after (1- new)) ?\n) (not (eq (char-after (+ new (cdr written) -1)) ?\n))))
      (undo-pass (pop undo-pieces))
      (setq new (+ new (cdr written))))
    (undo-pass (cons (length text) (length text)))
    (primitive-undo 1 (list (cons text (if (< place 0) (- new) new))))))

(defun undo-insertion (start end mark)
  "Delete what is left of the letters between START and END of the old text. Return nil if that is nothing.
MARK is that of who inserted them.
When they took the place of as many others, those come back where these are. If others have written between them or have
deleted some, each letter does so, but only if just its case was changed."
  (let* ((place (undo-place start))
         (pieces (undo-take (- end start) 'car))
         (old (car pending-undo-list))
         (text (when (and (stringp (car-safe old)) (= (length (car old)) (- end start)) (= (abs (cdr old)) start)
                          (eq (undo-mark (cadr pending-undo-list)) mark)
                          (or (assq (- end start) pieces) (undo-alike-p (car old) pieces place))
                          ;; The end of a line stays with it.
                          (eq (eq (aref (car old) 0) ?\n)
                              (eq (char-after (+ place (if (= (car (car pieces)) 0) (cdr (car pieces)) 0))) ?\n)))
                 (pop pending-undo-list)
                 (if mark (pop pending-undo-list))
                 (car old)))
         (offset 0) undone)
    (dolist (piece pieces)
      (let ((size (car piece)))
        (when (and (> size 0) (> (cdr piece) 0))
          (primitive-undo 1 (list (cons place (+ place size))))
          (setq undone t)
          (when text
            (primitive-undo 1 (list (cons (substring text offset (+ offset size))
                                          (if (< (cdr old) 0) (- place) place))))))
        (setq offset (+ offset size))
        (when (or text (= size 0))
          (undo-pass piece)
          (setq place (+ place (cdr piece))))))
    undone))

(defun undo-alike-p (text pieces place)
  "Say whether what is left of PIECES, from PLACE on, are the letters of TEXT in upper or lower case.
Other texts have no letters in common, not even places where one ends."
  (let ((whole-letters t) (offset 0) (alike t))
    (dolist (piece pieces)
      (let* ((size (car piece)) (new (cdr piece)) (end (+ place new)))
        (if (and (> size 0) (> new 0) (>= place (point-min)) (<= end (point-max))
                 (not (string= (downcase (substring text offset (+ offset size)))
                               (downcase (buffer-substring place end)))))
            (setq alike nil))
        (setq offset (+ offset size)
              place end)))
    alike))

;; ---- The account

;; WHICH is `car' for the old text, and `cdr' for the new one.
;; An ITEM is a piece or a bundle.

(defun undo-account-for (record which)
  "Put into `undo-pieces' what others have changed, as RECORD tells: one of the new text, or of the old text.
With the latter, that becomes the text from before the change."
  (if (and (consp record) (not (eq (car record) t)) (not (consp (cdr record))))
      (let* ((deleted (stringp (car record)))
             (start (if deleted (abs (cdr record)) (car record)))
             (size (if deleted (length (car record)) (- (cdr record) start)))
             (old (eq which 'car)))
        (undo-go-to (1- start) which)
        (if (eq deleted old)
            (undo-pass (cond ((not old) (cons 0 size))
                             ((undo-came-back-p (car record)) (undo-take size 'cdr) (cons size size))
                             (t (cons size 0))))
          (dolist (piece (undo-take size which))
            (undo-pass (if old (cons 0 (cdr piece)) (cons (car piece) 0))))))))

(defun undo-came-back-p (text)
  "Say whether others who deleted TEXT here have put it back."
  (let ((piece (undo-next)) (start (1+ (cdr undo-passed-size))))
    (and piece (= (car piece) 0) (>= (cdr piece) (length text))
         (>= start (point-min)) (<= (+ start (length text)) (point-max))
         (string= text (buffer-substring start (+ start (length text)))))))

(defun undo-place (place)
  "Go to PLACE of the old text, and return where that is in the new one."
  (undo-go-to (1- place) 'car)
  (1+ (cdr undo-passed-size)))

(defun undo-same-text-p ()
  "Say whether the old text and the new one are the same."
  (undo-go-to 0 'car)
  (null (undo-next)))

(defun undo-go-to (size which)
  "Go behind the first SIZE letters of the WHICH text, but not behind pieces that have none there."
  (setq undo-pieces (undo-bundled (nconc (nreverse undo-passed) undo-pieces))
        undo-passed nil
        undo-passed-size '(0 . 0))
  (let (item)
    (while (and (setq item (car undo-pieces))
                (or (consp (car item)) (< (funcall which item) size)))
      (if (and (consp (car item)) (>= (funcall which (car item)) size))
          (undo-open-bundle)
        (undo-pass (pop undo-pieces))
        (setq size (- size (funcall which (undo-sizes item))))))
    (mapc 'undo-pass (undo-take size which))))

(defun undo-pass (item)
  "Put ITEM before the place where we are."
  (unless (equal item '(0 . 0))
    (push item undo-passed)
    (setq undo-passed-size (undo-sum undo-passed-size item))))

(defun undo-take (size which)
  "Take the next SIZE letters of the WHICH text off `undo-pieces', and return their pieces."
  (let (taken)
    (while (> size 0)
      (let* ((piece (or (undo-next) (cons size size)))
             (old (car piece)) (new (cdr piece)))
        (pop undo-pieces)
        (when (> (funcall which piece) size)
          (setq piece (cons (min old size) (min new size)))
          (push (cons (- old (car piece)) (- new (cdr piece))) undo-pieces))
        (push piece taken)
        (setq size (- size (funcall which piece)))))
    (nreverse taken)))

(defun undo-next ()
  "Return the next piece, which becomes one with those of its kind right behind it.
Return nil if both texts are the same from here to the end."
  (let (piece item)
    (while (and (setq item (car undo-pieces))
                (or (consp (car item)) (null piece) (eq (undo-kind item) (undo-kind piece))))
      (if (consp (car item))
          (undo-open-bundle)
        (setq piece (if piece (undo-sum piece item) item))
        (pop undo-pieces)))
    (if (or undo-pieces (and piece (undo-kind piece))) (push piece undo-pieces))
    (car undo-pieces)))

(defun undo-kind (piece)
  "Say whose PIECE is: `new' or `old' if only that text has it, nil if both have."
  (cond ((= (car piece) 0) 'new)
        ((= (cdr piece) 0) 'old)))

(defun undo-sizes (item)
  "Return (OLD . NEW), how many letters ITEM has."
  (if (consp (car item)) (car item) item))

(defun undo-sum (item other)
  "Return (OLD . NEW), how many letters ITEM and OTHER have together."
  (let ((sizes (undo-sizes item)) (others (undo-sizes other)))
    (cons (+ (car sizes) (car others)) (+ (cdr sizes) (cdr others)))))

(defun undo-bundled (items)
  "Return ITEMS as a short list: as long as they are many, each two neighbours become one."
  (while (nthcdr 16 items)
    (let (bundles)
      (while items
        (let ((earlier (pop items)) (later (pop items)))
          (push (if later (cons (undo-sum earlier later) (cons earlier later)) earlier) bundles)))
      (setq items (nreverse bundles))))
  items)

(defun undo-open-bundle ()
  "Put both items of the bundle that `undo-pieces' begins with in its place."
  (let ((bundle (pop undo-pieces)))
    (setq undo-pieces (cons (cadr bundle) (cons (cddr bundle) undo-pieces)))))
