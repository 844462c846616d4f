;;; toolbars.el --- what pressing the buttons of toolbars does

(defvar toolbar-map (make-sparse-keymap 'toolbar-map)
  "What mouse buttons do over toolbars.")

(defun press-toolbar-button (event)
  "Show the toolbar button at EVENT as pressed, and run its command if the mouse is released on it."
  (interactive "e")
  (select-frame (event-channel event))  ; the window manager may focus it only later
  (let ((button (event-toolbar-button event)))
    (if (and button (toolbar-button-enabled-p button) (hold-toolbar-button button))
        (let ((callback (toolbar-button-callback button)))
          (if (symbolp callback) (call-interactively callback) (eval callback))))))

(defun hold-toolbar-button (button)
  "Show BUTTON as pressed while the mouse is on it, until it is released. Return true if it is on BUTTON then."
  (let (over)
    (unwind-protect
        (progn
          (set-toolbar-button-down-flag button t)
          (and (mouse-track (lambda (event)
                              (setq over (eq button (event-toolbar-button event)))
                              (set-toolbar-button-down-flag button over)))
               over))
      (set-toolbar-button-down-flag button nil))))

(define-key toolbar-map 'button1 'press-toolbar-button)

(defun init-toolbar-from-resources (locale)
  "Make toolbars as large as the window system's resources say for LOCALE."
  (set-sizes-from-resources '((top-toolbar-height "topToolBarHeight" "TopToolBarHeight")
                              (bottom-toolbar-height "bottomToolBarHeight" "BottomToolBarHeight")
                              (left-toolbar-width "leftToolBarWidth" "LeftToolBarWidth")
                              (right-toolbar-width "rightToolBarWidth" "RightToolBarWidth"))
                            locale))
