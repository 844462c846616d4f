;;; buffers.el --- choosing and listing buffers

(defun buffer-string (&optional buffer)
  "Return the accessible text of BUFFER, by default the current one."
  (buffer-substring nil nil buffer))

(defun switch-to-buffer (buffer &optional no-record)
  "Show BUFFER, a buffer or a name, in the selected window. Create a buffer if none has this name.
Nil means the other buffer that was used last. With NO-RECORD, BUFFER does not count as used now."
  (interactive "BSwitch to buffer: ")
  (let ((buffer (if buffer (buffer-for-user buffer) (other-buffer (current-buffer)))))
    (if (window-dedicated-p (selected-window))
        (pop-to-buffer buffer)
      (or no-record (record-buffer buffer))
      (set-window-buffer (window-for-text) buffer)
      (set-buffer buffer))
    buffer))

(defun window-for-text ()
  "Return the selected window. If that is a minibuffer, return another window, which may be in another frame."
  (let ((window (selected-window)))
    (if (window-minibuffer-p window) (setq window (next-window window 'none)))
    (if (window-minibuffer-p window) (frame-selected-window (last-nonminibuf-frame)) window)))

(defun buffer-for-user (name)
  "Return the buffer NAME, a buffer or a name. If there is none, create it in the default major mode."
  (or (get-buffer name)
      (let ((buffer (get-buffer-create name)))
        (set-buffer-major-mode buffer)
        buffer)))

(defun switch-to-buffer-other-window (buffer)
  "Show BUFFER in another window and select that."
  (interactive "BSwitch to buffer in other window: ")
  (pop-to-buffer (buffer-for-user buffer) t))

(defun get-next-buffer-window (buffer not-this-window)
  "Return a window for BUFFER, never a minibuffer: one that shows it, or else another, which may be a new one.
With NOT-THIS-WINDOW, do not return the selected window if there can be another."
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
  "Show BUFFER in a window and return the window. With NOT-THIS-WINDOW, use another one than the selected window.
If FRAME is not the selected frame, use a window of FRAME."
  (interactive "bDisplay buffer: ")
  (let* ((buffer (get-buffer buffer))
         (window (if (and frame (not (eq frame (selected-frame))))
                     (or (get-buffer-window buffer frame) (frame-selected-window frame))
                   (get-next-buffer-window buffer not-this-window))))
    (set-window-buffer window buffer)
    window))

(defun pop-to-buffer (buffer &optional not-this-window)
  "Show BUFFER in a window, as `display-buffer' does, and select this window."
  (let ((buffer (if buffer (buffer-for-user buffer) (other-buffer (current-buffer)))))
    (select-window (display-buffer buffer not-this-window))
    (set-buffer buffer)
    buffer))

(defun toggle-read-only ()
  "Toggle whether the current buffer is read-only."
  (interactive)
  (setq buffer-read-only (not buffer-read-only))
  (redraw-modeline))

(defun insert-buffer (buffer)
  "Insert the text of BUFFER at point, and set the mark after it."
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
In the list, * means modified, and % means read-only. RET shows the buffer of the line, d marks it for deletion, s marks
it for saving, and x saves and deletes the marked buffers."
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
                            (text-padded name 22) size (text-padded (if (stringp mode) mode "") 16)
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
  "Mark the buffer of this line for deletion."
  (interactive)
  (buffer-menu-mark 0 ?D))

(defun buffer-menu-save ()
  "Mark the buffer of this line for saving."
  (interactive)
  (buffer-menu-mark 1 ?S))

(defun buffer-menu-unmark ()
  "Remove the marks of this line."
  (interactive)
  (let ((modified (buffer-modified-p (buffer-menu-buffer))))
    (buffer-menu-mark 0 ?\ )
    (forward-line -1)
    (buffer-menu-mark 1 (if modified ?* ?\ ))))

(defun buffer-menu-execute ()
  "Save the buffers that are marked for saving, and delete those marked for deletion."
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
