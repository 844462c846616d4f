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

(defun scroll-other-window-down (&optional lines)
  "Scroll the other window down by LINES, or by a screenful."
  (interactive "_P")
  (scroll-other-window (if lines (- (prefix-numeric-value lines)) '-)))

(defun delete-windows-and-buffer ()
  "Kill the current buffer and delete its window, if another is left."
  (interactive)
  (kill-buffer (current-buffer))
  (or (one-window-p t) (delete-window)))
