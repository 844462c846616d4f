;;; toolbars.el --- what pressing the buttons of toolbars does

(defvar toolbar-map (make-sparse-keymap 'toolbar-map)
  "What mouse buttons do over toolbars.")

(defvar pressed-toolbar-button nil
  "The button of a toolbar that the mouse holds down, or nil.")

(defun press-toolbar-button (event)
  "Press the button of the toolbar that EVENT happened on."
  (interactive "e")
  (setq pressed-toolbar-button (event-toolbar-button event))
  (if pressed-toolbar-button (set-toolbar-button-down-flag pressed-toolbar-button t)))

(defun release-toolbar-button (event)
  "Release the button of the toolbar that is pressed, and do what it is for if EVENT happened on it."
  (interactive "e")
  (let ((button pressed-toolbar-button))
    (when button
      (setq pressed-toolbar-button nil)
      (set-toolbar-button-down-flag button nil)
      (if (and (eq button (event-toolbar-button event)) (toolbar-button-enabled-p button))
          (let ((callback (toolbar-button-callback button)))
            (if (symbolp callback) (call-interactively callback) (eval callback)))))))

(define-key toolbar-map 'button1 'press-toolbar-button)
(define-key toolbar-map 'button1up 'release-toolbar-button)

(defun init-toolbar-from-resources (locale)
  "Make toolbars as large as the window system's resources tell for LOCALE."
  (set-sizes-from-resources '((top-toolbar-height "topToolBarHeight" "TopToolBarHeight")
                              (bottom-toolbar-height "bottomToolBarHeight" "BottomToolBarHeight")
                              (left-toolbar-width "leftToolBarWidth" "LeftToolBarWidth")
                              (right-toolbar-width "rightToolBarWidth" "RightToolBarWidth"))
                            locale))
