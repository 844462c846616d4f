;;; windows.el --- commands on windows

(defun one-window-p (&optional no-minibuffer)
  "Say whether the selected frame has one window, not counting the minibuffer while it is not in use."
  (let ((window (selected-window)))
    (if (and no-minibuffer (eq window (minibuffer-window)))
        (setq window (next-window window)))
    (eq window (next-window window (if no-minibuffer 'none)))))

(defun split-window-vertically (&optional lines)
  "Split the selected window into one above the other. LINES is the height of the upper one."
  (interactive "P")
  (split-window nil (and lines (prefix-numeric-value lines))))

(defun split-window-horizontally (&optional columns)
  "Split the selected window into two side by side. COLUMNS is the width of the left one."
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

(defun window-truncates-lines-p ()
  "Say whether the selected window shows only the beginning of long lines."
  (or truncate-lines
      (> (window-hscroll) 0)
      (and truncate-partial-width-windows (< (window-width) (frame-width)))))

(defvar auto-show-scrolled nil
  "The window that was last scrolled sideways to show point, and how far: (WINDOW . COLUMNS).")

(defun auto-show-make-point-visible ()
  "Scroll the selected window sideways until point can be seen, and back when that is no longer needed.
The editor calls this after every command."
  (when (and (eq (window-buffer) (current-buffer))
             (window-truncates-lines-p)
             (not (memq this-command '(scroll-left scroll-right))))
    (let* ((column (current-column))
           (scroll (window-hscroll))
           (width (- (window-width) 2)) ; signs for what is left out may stand at both ends
           (new (cond ((and (> scroll 0) (< column width)
                            (or (<= column scroll) (equal auto-show-scrolled (cons (selected-window) scroll))))
                       0)
                      ((or (and (> scroll 0) (<= column scroll)) (>= (- column scroll) width))
                       (max 0 (- column (/ width 2))))
                      (t scroll))))
      (unless (= new scroll)
        (set-window-hscroll (selected-window) new)
        (setq auto-show-scrolled (cons (selected-window) new))))))

(defun balance-windows ()
  "Give windows that stand one above the other the same height, and the same width to those side by side."
  (interactive)
  (let ((window (selected-window)))
    (if (eq window (minibuffer-window)) (setq window (next-window window 'none)))
    (while (window-parent window) (setq window (window-parent window)))
    (balance-children window)))

(defun balance-children (window)
  "Do the work of `balance-windows' for the windows that WINDOW is made of."
  (let* ((side (not (null (window-first-hchild window))))
         (size (if side 'window-width 'window-height))
         (child (if side (window-first-hchild window) (window-first-vchild window)))
         children)
    (while child
      (push child children)
      (setq child (window-next-child child)))
    (when children
      (let ((share (/ (apply '+ (mapcar size children)) (length children))))
        ;; One that grows takes from its neighbours what these can give; so it may take several rounds.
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
