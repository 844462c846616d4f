;;; windows.el --- commands on windows

(defun one-window-p (&optional no-minibuffer)
  "Say whether the selected frame has only one window. The minibuffer counts only while it is active.
With NO-MINIBUFFER, it never counts."
  (let ((window (selected-window)))
    (if (and no-minibuffer (eq window (minibuffer-window)))
        (setq window (next-window window)))
    (eq window (next-window window (if no-minibuffer 'none)))))

(defun split-window-vertically (&optional lines)
  "Split the selected window into two, one above the other. LINES is the height of the upper one."
  (interactive "P")
  (split-window nil (and lines (prefix-numeric-value lines))))

(defun split-window-horizontally (&optional columns)
  "Split the selected window into two, side by side. COLUMNS is the width of the left one."
  (interactive "P")
  (split-window nil (and columns (prefix-numeric-value columns)) t))

(defun enlarge-window-horizontally (columns)
  "Make the selected window COLUMNS wider."
  (interactive "p")
  (enlarge-window columns t))

(defun shrink-window-horizontally (columns)
  "Make the selected window COLUMNS narrower."
  (interactive "p")
  (shrink-window columns t))

;; ---- Scrolling sideways to show point

(defconst sideways-scrolling-commands
  '(scroll-left scroll-right scrollbar-char-left scrollbar-char-right scrollbar-page-left scrollbar-page-right
    scrollbar-to-left scrollbar-to-right scrollbar-horizontal-drag)
  "The commands after which a window is not scrolled sideways to show point.")

(defvar prompt-columns 0
  "The width of the prompt before this buffer's first line.")
(make-variable-buffer-local 'prompt-columns)

(defun auto-show-make-point-visible ()
  "Scroll the selected window sideways if point is not visible, and back when it is visible without scrolling.
The editor calls this after each command."
  (let ((scroll (window-hscroll))
        (cuts-lines (or truncate-lines (and truncate-partial-width-windows (< (window-width) (frame-width))))))
    (when (and (or cuts-lines (> scroll 0))
               (eq (window-buffer) (current-buffer))
               (not (memq this-command sideways-scrolling-commands)))
      (let ((column (+ (current-column) (if (= (point-at-bol) (point-min)) prompt-columns 0)))
            (width (- (window-width) 2))) ; a mark at each edge may show that the text continues
        (cond ((or (not cuts-lines) (< column width)) (set-window-hscroll (selected-window) 0))
              ((not (and (< scroll column) (< column (+ scroll width))))
               (set-window-hscroll (selected-window) (- column (/ width 2)))))))))

(defun balance-windows ()
  "Give the same height to windows that are one above the other, and the same width to those side by side."
  (interactive)
  (let ((window (selected-window)))
    (if (eq window (minibuffer-window)) (setq window (next-window window 'none)))
    (while (window-parent window) (setq window (window-parent window)))
    (balance-children window)))

(defun balance-children (window)
  "Do the work of `balance-windows' for the parts of WINDOW."
  (let* ((side (not (null (window-first-hchild window))))
         (size (if side 'window-width 'window-height))
         (child (if side (window-first-hchild window) (window-first-vchild window)))
         children)
    (while child
      (push child children)
      (setq child (window-next-child child)))
    (when children
      (let ((share (/ (apply '+ (mapcar size children)) (length children))))
        ;; A window can only grow as far as its neighbours can shrink, so this may take several rounds.
        (dolist (round children)
          (dolist (child (reverse (cdr children)))
            (enlarge-window (- share (funcall size child)) side child))))
      (mapc 'balance-children children))))

(defun scroll-other-window-down (&optional lines)
  "Scroll the other window down by LINES, or by a screenful."
  (interactive "_P")
  (scroll-other-window (if lines (- (prefix-numeric-value lines)) '-)))

(defun delete-windows-and-buffer ()
  "Kill the current buffer and delete its window, if another is left."
  (interactive)
  (kill-buffer (current-buffer))
  (or (one-window-p t) (delete-window)))
