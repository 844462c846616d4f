;;; buffers.el --- choosing and listing buffers

(defun buffer-string (&optional buffer)
  "Return the text of BUFFER, the current one when it is nil; when narrowed, only the visible part."
  (buffer-substring nil nil buffer))

(defun switch-to-buffer (buffer &optional no-record)
  "Show BUFFER in the selected window; make it when it is the name of none. Nil means another buffer.
With NO-RECORD, do not count it as used."
  (interactive "BSwitch to buffer: ")
  (let ((buffer (if buffer (buffer-for-user buffer) (other-buffer (current-buffer)))))
    (if (window-dedicated-p (selected-window))
        (pop-to-buffer buffer)
      (or no-record (record-buffer buffer))
      (set-window-buffer (window-for-text) buffer)
      (set-buffer buffer))
    buffer))

(defun window-for-text ()
  "Return the selected window or, when that is a minibuffer's, another one, if need be of another frame."
  (let ((window (selected-window)))
    (if (window-minibuffer-p window) (setq window (next-window window 'none)))
    (if (window-minibuffer-p window) (frame-selected-window (last-nonminibuf-frame)) window)))

(defun buffer-for-user (name)
  "Return the buffer that NAME is or names; a new one gets the default major mode."
  (or (get-buffer name)
      (let ((buffer (get-buffer-create name)))
        (set-buffer-major-mode buffer)
        buffer)))

(defun switch-to-buffer-other-window (buffer)
  "Show BUFFER in another window and select that."
  (interactive "BSwitch to buffer in other window: ")
  (pop-to-buffer (buffer-for-user buffer) t))

(defun get-next-buffer-window (buffer not-this-window)
  "Return a window that shows BUFFER or may show it, never the minibuffer's, splitting one if need be."
  (or (let ((shown (get-buffer-window buffer)))
        (and shown (not (and not-this-window (eq shown (selected-window)))) shown))
      (let ((window (window-for-text)))
        (cond ((not (eq (window-frame window) (selected-frame))) window)
              ((not (one-window-p t))
               (setq window (get-lru-window))
               (if (and not-this-window (eq window (selected-window))) (next-window window 'none) window))
              ((and (> (window-height window) (* 2 window-min-height))
                    (not (frame-property (selected-frame) 'unsplittable)))
               (split-window window))
              (t window)))))

(defun display-buffer (buffer &optional not-this-window frame)
  "Show BUFFER in some window, with NOT-THIS-WINDOW in another than the selected one. Return the window.
A window of FRAME is taken when that is not the selected frame."
  (interactive "bDisplay buffer: ")
  (let* ((buffer (get-buffer buffer))
         (window (if (and frame (not (eq frame (selected-frame))))
                     (or (get-buffer-window buffer frame) (frame-selected-window frame))
                   (get-next-buffer-window buffer not-this-window))))
    (set-window-buffer window buffer)
    window))

(defun pop-to-buffer (buffer &optional not-this-window)
  "Show BUFFER in some window, as `display-buffer' does, and select that."
  (let ((buffer (if buffer (buffer-for-user buffer) (other-buffer (current-buffer)))))
    (select-window (display-buffer buffer not-this-window))
    (set-buffer buffer)
    buffer))

(defun toggle-read-only ()
  "Allow changes of the current buffer, or forbid them when they are allowed."
  (interactive)
  (setq buffer-read-only (not buffer-read-only))
  (redraw-modeline))

(defun insert-buffer (buffer)
  "Insert the text of BUFFER here, with the mark after it."
  (interactive "*bInsert buffer: ")
  (push-mark (save-excursion (insert-buffer-substring (get-buffer buffer)) (point))))

(defun not-modified (&optional modified)
  "Mark the current buffer as saved; with a prefix argument, as modified."
  (interactive "P")
  (message (if modified "Modification-flag set" "Modification-flag cleared"))
  (set-buffer-modified-p modified))

;; ---- The list of buffers

(defvar buffer-menu-mode-map (make-sparse-keymap 'buffer-menu-mode-map)
  "Keys of the buffer list.")
(define-keys buffer-menu-mode-map
  '("\r" buffer-menu-select  "o" buffer-menu-select-other-window
    "d" buffer-menu-delete  "s" buffer-menu-save  "u" buffer-menu-unmark  "x" buffer-menu-execute
    "g" list-buffers  "q" bury-buffer  "n" next-line  "p" previous-line))

(defun list-buffers (&optional files-only)
  "Show a list of the buffers, with a prefix argument only of those that visit files.
* marks a modified buffer, % one that is read-only. In the list, RET shows the buffer of a line, d marks it
to be deleted and s to be saved, x does what the marks say."
  (interactive "P")
  (let ((buffers (buffer-list)) (here (current-buffer)))
    (save-excursion
      (set-buffer (get-buffer-create "*Buffer List*"))
      (setq buffer-read-only nil)
      (erase-buffer)
      (insert " MR Buffer                   Size  Mode             File\n"
              " -- ------                   ----  ----             ----\n")
      (dolist (buffer buffers)
        (let ((name (buffer-name buffer)) (file (buffer-file-name buffer)) size mode modified read-only)
          (unless (or (eq (aref name 0) ?\ ) (and files-only (null file)))
            (save-excursion
              (set-buffer buffer)
              (setq size (buffer-size) mode mode-name modified (buffer-modified-p) read-only buffer-read-only))
            (insert (format "%s%s%s %s %6d  %s %s\n"
                            (if (eq buffer here) "." " ") (if modified "*" " ") (if read-only "%" " ")
                            (text-filled-up name 22) size (text-filled-up (if (stringp mode) mode "") 16)
                            (or file ""))))))
      (goto-char (point-min))
      (forward-line 2)
      (buffer-menu-mode))
    (display-buffer "*Buffer List*")))

(defun buffer-menu-mode ()
  "Major mode of the buffer list.
\\{buffer-menu-mode-map}"
  (kill-all-local-variables)
  (use-local-map buffer-menu-mode-map)
  (setq major-mode 'buffer-menu-mode mode-name "Buffer List" buffer-read-only t truncate-lines t)
  (buffer-disable-undo (current-buffer))
  (set-buffer-modified-p nil))

(defun buffer-menu-buffer ()
  "Return the buffer of this line."
  (save-excursion
    (beginning-of-line)
    (or (and (looking-at "[ .D>][ *S][ %] \\(.*[^ ]\\) +[0-9]+  ") (get-buffer (match-string 1)))
        (error "No buffer on this line"))))

(defun buffer-menu-select ()
  "Show the buffer of this line in this window."
  (interactive)
  (switch-to-buffer (buffer-menu-buffer)))

(defun buffer-menu-select-other-window ()
  "Show the buffer of this line in another window."
  (interactive)
  (switch-to-buffer-other-window (buffer-menu-buffer)))

(defun buffer-menu-mark (column character)
  "Write CHARACTER into COLUMN of this line and go to the next one."
  (buffer-menu-buffer)
  (let ((buffer-read-only nil))
    (beginning-of-line)
    (forward-char column)
    (delete-char 1)
    (insert character)
    (forward-line 1)))

(defun buffer-menu-delete ()
  "Mark the buffer of this line to be deleted."
  (interactive)
  (buffer-menu-mark 0 ?D))

(defun buffer-menu-save ()
  "Mark the buffer of this line to be saved."
  (interactive)
  (buffer-menu-mark 1 ?S))

(defun buffer-menu-unmark ()
  "Take the marks of this line away."
  (interactive)
  (let ((modified (buffer-modified-p (buffer-menu-buffer))))
    (buffer-menu-mark 0 ?\ )
    (forward-line -1)
    (buffer-menu-mark 1 (if modified ?* ?\ ))))

(defun buffer-menu-execute ()
  "Save and delete the buffers that are marked so."
  (interactive)
  (let (save delete)
    (save-excursion
      (goto-char (point-min))
      (forward-line 2)
      (while (not (eobp))
        (if (eq (char-after (1+ (point))) ?S) (push (buffer-menu-buffer) save))
        (if (eq (following-char) ?D) (push (buffer-menu-buffer) delete))
        (forward-line 1)))
    (dolist (buffer save) (save-excursion (set-buffer buffer) (save-buffer)))
    (dolist (buffer delete) (kill-buffer buffer))
    (list-buffers)))
