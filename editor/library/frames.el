;;; frames.el --- commands on frames

(defun frame-list ()
  "Return a list of all frames."
  (let (frames)
    (dolist (console (console-list))
      (unless (eq (console-type console) 'stream) ; its frame is not visible
        (dolist (device (console-device-list console))
          (setq frames (append (device-frame-list device) frames)))))
    frames))

(defun frame-height (&optional frame)
  "Return how many lines FRAME has."
  (frame-property (or frame (selected-frame)) 'height))

(defun frame-width (&optional frame)
  "Return how many columns FRAME has."
  (frame-property (or frame (selected-frame)) 'width))

(defun new-frame (&optional properties)
  "Make a new frame that shows the current buffer, and select it."
  (interactive)
  (let ((buffer (current-buffer)))
    (select-frame (make-frame properties))
    (switch-to-buffer buffer)))

(defun make-initial-minibuffer-frame (device)
  "Return a frame on DEVICE with a minibuffer for frames that have none. Make one if necessary.
The editor calls this for the first frame without a minibuffer."
  (or (catch 'found
        (dolist (frame (device-frame-list device))
          (if (memq (frame-property frame 'minibuffer) '(t only)) (throw 'found frame))))
      (make-frame '(minibuffer only width 80 height 1) device)))

(defun other-frame (count)
  "Select the COUNTth next frame."
  (interactive "p")
  (let ((frame (selected-frame)))
    (while (> count 0) (setq frame (next-frame frame) count (1- count)))
    (while (< count 0) (setq frame (previous-frame frame) count (1+ count)))
    (raise-frame frame)
    (select-frame frame)))

(defun suspend-or-iconify ()
  "Suspend the editor and return to the shell. On X displays, iconify the selected frame."
  (interactive)
  (if (eq (console-type) 'x)
      (iconify-frame)
    (do-auto-save) ; the user may end the editor from the shell
    (suspend-quill)))

(defun find-file-other-frame (name)
  "Edit the file NAME in a new frame."
  (interactive "FFind file in other frame: ")
  (let ((buffer (find-file-noselect name)))
    (new-frame)
    (switch-to-buffer buffer)))

(defvar ctl-x-5-map (make-sparse-keymap 'ctl-x-5-map) "Keys that follow C-x 5: commands on frames.")
(define-function 'ctl-x-5-prefix ctl-x-5-map)
(define-key ctl-x-map "5" 'ctl-x-5-prefix)
(define-keys ctl-x-5-map
  '("0" delete-frame  "2" new-frame  "f" find-file-other-frame  "\C-f" find-file-other-frame  "o" other-frame))

;; ---- The keyboard focus

(defun leave-region-of-other-frame ()
  "Deactivate the region if it is not in the buffer of the selected window."
  (if (and zquill-region-active-p (not (eq (zquill-region-buffer) (window-buffer))))
      (zquill-deactivate-region)))
(add-hook 'select-frame-hook 'leave-region-of-other-frame)
