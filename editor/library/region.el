;;; region.el --- the mark, and the region between it and point

;; Commands such as `set-mark-command' make the region active. The next command makes it inactive, unless it sets
;; `zquill-region-stays'. An extent highlights the active region. Commands on the region refuse to run while it is
;; inactive.

(defvar mark-ring nil
  "Earlier marks of this buffer, the newest first.")
(make-variable-buffer-local 'mark-ring)
(put 'mark-ring 'permanent-local t)

(defvar mark-ring-max 16
  "*How many earlier marks each buffer remembers.")

(defvar zquill-activate-region-hook nil
  "Functions that are called when the region has become active.")

(defvar zquill-deactivate-region-hook nil
  "Functions that are called when the region becomes inactive.")

(defvar zquill-region-extent nil
  "The extent that shows the active region.")

(defun mark (&optional inactive buffer)
  "Return the position of the mark, or nil if there is none.
If the region is inactive, return nil, unless INACTIVE is non-nil or `zquill-regions' is nil."
  (let ((marker (mark-marker inactive buffer)))
    (and marker (marker-position marker))))

(defun set-mark (position &optional buffer)
  "Set the mark to POSITION, nil for no mark, and make the region active."
  (let ((buffer (or buffer (current-buffer))))
    (set-marker (mark-marker t buffer) position buffer)
    (if position (zquill-activate-region) (zquill-deactivate-region))))

(defun push-mark (&optional position quiet activate)
  "Set the mark to POSITION, by default point, and add the old mark to `mark-ring'.
Show a message, unless QUIET or in a keyboard macro. With ACTIVATE, make the region active."
  (let ((marker (mark-marker t)))
    (when (marker-position marker)
      (push (copy-marker marker) mark-ring)
      (when (> (length mark-ring) mark-ring-max)
        (let ((last (nthcdr (1- mark-ring-max) mark-ring)))
          (set-marker (cadr last) nil)
          (setcdr last nil))))
    (set-marker marker (or position (point)) (current-buffer))
    (unless (or quiet executing-kbd-macro)
      (message "Mark set"))
    (when activate (zquill-activate-region))))

(defun push-mark-unless-active (&optional position quiet)
  "If the region is inactive, set the mark as `push-mark' does, and return t. Else return nil.
So searches, and motions to an end of the buffer, extend an active region."
  (unless (eq (zquill-region-buffer) (current-buffer))
    (push-mark position quiet)
    t))

(defun pop-mark ()
  "Set the mark to the newest position of `mark-ring', and put the old mark at the end of that list."
  (when mark-ring
    (let ((marker (mark-marker t)))
      (setq mark-ring (nconc mark-ring (list (copy-marker marker))))
      (set-marker marker (marker-position (car mark-ring)) (current-buffer))
      (set-marker (pop mark-ring) nil))))

(defun set-mark-command (jump)
  "Set the mark at point. With a prefix argument, go to the mark, and then to earlier marks."
  (interactive "P")
  (cond ((null jump) (push-mark nil nil t))
        ((null (mark t)) (error "No mark set in this buffer"))
        (t (goto-char (mark t))
           (pop-mark))))

(defun exchange-point-and-mark (&optional inactive)
  "Exchange point and the mark, and make the region active. With a prefix argument, don't make it active."
  (interactive "P")
  (let ((mark (mark t)))
    (if (null mark) (error "No mark set in this buffer"))
    (set-marker (mark-marker t) (point) (current-buffer))
    (goto-char mark)
    (unless inactive
      (zquill-activate-region)
      (setq zquill-region-stays t))))

(defun mark-whole-buffer ()
  "Put point at the beginning of the buffer, and the mark at its end."
  (interactive)
  (push-mark)
  (push-mark (point-max) t t)
  (goto-char (point-min)))

(defun mark-paragraph ()
  "Put point at the beginning of the paragraph, and the mark at its end."
  (interactive)
  (push-mark)
  (forward-paragraph 1)
  (push-mark nil t t)
  (backward-paragraph 1))

(defun mark-word (count)
  "Set the mark at the end of the next COUNT words."
  (interactive "p")
  (push-mark (save-excursion (forward-word count) (point)) nil t))

;; ---- The active region. Native code calls these functions, except `zquill-activate-region'

(defun zquill-activate-region ()
  "Make the region active and highlight it, if `zquill-regions' is non-nil and there is a mark."
  (when (and zquill-regions (marker-position (mark-marker t)))
    (setq zquill-region-active-p t
          zquill-region-stays t)
    (zquill-update-region)
    (run-hooks 'zquill-activate-region-hook)
    t))

(defun zquill-deactivate-region ()
  "Make the region inactive."
  (when zquill-region-active-p
    (setq zquill-region-active-p nil
          zquill-region-stays nil)
    (if zquill-region-extent (detach-extent zquill-region-extent))
    (run-hooks 'zquill-deactivate-region-hook)
    t))

(defun zquill-region-buffer ()
  "Return the buffer of the active region, or nil."
  (if (and zquill-region-active-p zquill-region-extent)
      (extent-object zquill-region-extent)))

(defun zquill-update-region ()
  "Highlight the active region between the mark and point."
  (when zquill-region-active-p
    (let ((mark (mark t)))
      (unless (and zquill-region-extent (extent-live-p zquill-region-extent))
        (setq zquill-region-extent (make-extent nil nil))
        (set-extent-property zquill-region-extent 'face 'zquill-region))
      (if mark
          (set-extent-endpoints zquill-region-extent (min mark (point)) (max mark (point))
                                (current-buffer))))))
