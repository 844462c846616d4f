;;; mouse.el --- point, the region and scrolling with the mouse

(defconst multi-click-time 400
  "The longest time between the clicks of a double click, in milliseconds.")

(defvar mouse-last-click '(0 nil 0)
  "The last click of the first button: (TIME (WINDOW . POSITION) COUNT).")

(defun mouse-count-click (event position)
  "Return which of several quick clicks at POSITION the click EVENT is: 1, 2 or 3, then 1 again."
  (let* ((time (event-timestamp event))
         (passed (- time (car mouse-last-click)))
         (place (cons (event-window event) position))
         (again (and (equal place (cadr mouse-last-click))
                     (> passed 0)       ; 0 or less if a keyboard macro repeats its clicks
                     (<= passed multi-click-time)))
         (count (if again (1+ (% (nth 2 mouse-last-click) 3)) 1)))
    (setq mouse-last-click (list time place count))
    count))

(defun mouse-unit (position clicks)
  "Return (START . END) of what CLICKS clicks at POSITION select: nothing, a word or other character, or a line."
  (save-excursion
    (goto-char position)
    (cond ((= clicks 1) (cons position position))
          ((= clicks 3) (cons (point-at-bol) (progn (forward-line 1) (point))))
          ((eobp) (cons position position))
          (t (call-with-names-as-words
              (lambda ()
                (if (let ((whole-letters t)) (looking-at "\\sw"))
                    (progn (forward-word 1)
                           (cons (save-excursion (forward-word -1) (point)) (point)))
                  (cons position (letter-end position)))))))))

(defun mouse-select (anchor position clicks)
  "Select from ANCHOR, a unit (START . END), to the unit at POSITION, with point at the end away from ANCHOR."
  (let* ((unit (mouse-unit position clicks))
         (backward (< (car unit) (car anchor)))
         (mark (if backward (cdr anchor) (car anchor))))
    (goto-char (if backward (car unit) (max (cdr unit) (cdr anchor))))
    (set-marker (mark-marker t) mark (current-buffer))
    (if (= (point) mark)
        (zquill-deactivate-region)
      (zquill-activate-region))))

;; ---- Dragging

(defun mouse-scroll-distance (event window)
  "Return how many pixels EVENT is below WINDOW; a negative number if it is above, 0 if it is neither."
  (let ((edges (window-pixel-edges window)) (y (event-y-pixel event)))
    (cond ((< y (nth 1 edges)) (- y (nth 1 edges)))
          ((>= y (nth 3 edges)) (1+ (- y (nth 3 edges))))
          (t 0))))

(defun mouse-drag-scroll (drag)
  "Scroll while the mouse is held above or below the window. DRAG is (WINDOW ANCHOR CLICKS LAST-EVENT)."
  ;; Don't scroll while a question has selected the minibuffer.
  (let ((distance (if (eq (selected-window) (car drag))
                      (mouse-scroll-distance (nth 3 drag) (car drag))
                    0)))
    (unless (= distance 0)
      (condition-case nil
          (scroll-up (if (< distance 0) -1 1))
        (error nil))
      (mouse-select (nth 1 drag)
                    (if (< distance 0)
                        (window-start)
                      (save-excursion (move-to-window-line -1) (point)))
                    (nth 2 drag)))))

(defun mouse-track (follow)
  "Call FOLLOW with each motion of the mouse, and with the release of its button. Return true after the release.
A key, another click or a choice from a menu ends this, too, and then has its usual effect."
  (let ((event (make-event)) (console (selected-console)) (window (selected-window)) released ended)
    (while (not (or released ended))
      (next-event event)
      (cond ((and (memq (event-type event) '(motion button-release)) (typed-at-p console event))
             (setq released (eq (event-type event) 'button-release))
             (funcall follow event))
            ((memq (event-type event) '(key-press button-press misc-user))
             (setq ended t)
             (push event unread-command-events))
            (t
             (dispatch-event event)
             (or (console-live-p console) (signal 'quit nil))
             (if (window-live-p window) (select-window window)) ; programs may select another one
             (set-buffer (window-buffer)))))
    released))

(defun mouse-track-region (anchor clicks)
  "Let the region follow the mouse until its button is released, and offer it to other programs."
  (let* ((anchor (cons (copy-marker (car anchor)) (copy-marker (cdr anchor)))) ; programs may insert text before it
         (dragged-window (selected-window))
         (last-event (copy-event current-mouse-event))
         (scroll-on-clipped-lines nil)  ; scrolling would put other text under the mouse
         (timer (add-timeout 0.05 'mouse-drag-scroll (list dragged-window anchor clicks last-event) 0.05)))
    (unwind-protect
        (mouse-track (lambda (event)
                       ;; Motions tell where the mouse is by now: if the editor was busy, only the release tells where
                       ;; the drag ended. But if the mouse did not move, other text may have scrolled under it.
                       (let ((position (and (not (and (eq (event-x-pixel event) (event-x-pixel last-event))
                                                      (eq (event-y-pixel event) (event-y-pixel last-event))))
                                            (eq (event-window event) dragged-window)
                                            (event-closest-point event))))
                         (copy-event event last-event)
                         (if position (mouse-select anchor position clicks)))))
      (disable-timeout timer))
    (setq zquill-region-stays t)
    (mouse-offer-region)))

(defun mouse-offer-region ()
  "Offer the text that the mouse has selected to other programs."
  (if (mark) (own-selection (buffer-substring (point) (mark)))))

;; ---- Commands

(defun mouse-set-point (event)
  "Select the window that EVENT happened in, and go to its place. Return that position, or nil if there is none.
Do nothing if the mouse is on a minibuffer without a question."
  (interactive "e")
  (let ((window (event-window event)) (position (event-closest-point event)))
    (when window
      (select-window window)
      (setq point-before-scroll nil)
      (if position (goto-char position)))))

(defun mouse-drag-region (event)
  "Go to where the mouse is, and select the text that it is dragged over.
Two clicks in a row select whole words, three whole lines."
  (interactive "e")
  (zquill-deactivate-region)
  (let ((position (mouse-set-point event)))
    (when position
      (let* ((clicks (mouse-count-click event position))
             (anchor (mouse-unit position clicks)))
        (push-mark position t)
        (mouse-select anchor position clicks)
        (mouse-track-region anchor clicks)
        (if (eq (point) (mark t)) (leave-hidden-lines))))))

(defun mouse-extend-region (event)
  "Extend the region to the mouse. Without a region, select from point to there."
  (interactive "e")
  (if (eq (event-window event) (selected-window))
      (let* ((start (or (mark) point-before-scroll (point))) (anchor (cons start start)))
        (mouse-select anchor (or (event-closest-point event) (point)) 1)
        (mouse-track-region anchor 1))))

(defun mouse-yank (event)
  "Insert the text that is selected, in the editor or another program, at the mouse."
  (interactive "*e")
  (let ((text (or (get-selection)
                  (let ((text (x-get-cutbuffer-internal 'CUT_BUFFER0))) (and text (text-from-latin-1 text))))))
    (if (null text) (error "No text is selected"))
    (when (mouse-set-point event)
      (barf-if-buffer-read-only)
      (leave-hidden-lines)
      (push-mark (point) t)
      (insert-copied-text text))))

(defun mouse-drag-modeline (event)
  "Move the border between the window above the mouse and the one below it, until the button is released."
  (interactive "e")
  (let ((dragged-window (event-window event)))
    (mouse-track (lambda (event)
                   (condition-case nil
                       (let* ((edges (window-pixel-edges dragged-window))
                              (line (/ (window-pixel-height dragged-window) (window-height dragged-window)))
                              ;; Below `window-min-height', the window would be deleted.
                              (lines (max (/ (- (event-y-pixel event) (- (nth 3 edges) line)) line)
                                          (- window-min-height (window-height dragged-window)))))
                         (if (/= lines 0) (enlarge-window lines nil dragged-window)))
                     (error nil))))))   ; there is no window below, or no room, or the window was deleted

(defconst mouse-wheel-lines 3
  "How many lines one notch of the mouse wheel scrolls.")

(defun mouse-scroll (event scroll amount)
  "Call SCROLL with AMOUNT in the window under the mouse."
  (let ((selected (selected-window)) (window (event-window event)))
    (when window
      (unwind-protect
          (progn
            (select-window window)
            (condition-case nil (funcall scroll amount) (error nil)))
        (select-window selected))))
  (setq zquill-region-stays t
        this-command scroll)) ; see `sideways-scrolling-commands'

(defun mouse-wheel-up (event)
  "Scroll the window under the mouse towards the beginning of its text."
  (interactive "e")
  (mouse-scroll event 'scroll-down mouse-wheel-lines))

(defun mouse-wheel-down (event)
  "Scroll the window under the mouse towards the end of its text."
  (interactive "e")
  (mouse-scroll event 'scroll-up mouse-wheel-lines))

(defun mouse-wheel-left (event)
  "Scroll the window under the mouse towards the beginnings of its lines."
  (interactive "e")
  (mouse-scroll event 'scroll-right mouse-wheel-lines))

(defun mouse-wheel-right (event)
  "Scroll the window under the mouse towards the ends of its lines."
  (interactive "e")
  (mouse-scroll event 'scroll-left mouse-wheel-lines))

(defun mouse-edit-menu (event)
  "Show the commands of the Edit menu where the mouse is."
  (interactive "e")
  (or executing-kbd-macro               ; no menu: the macro contains the command that was chosen
      (popup-menu (assoc "Edit" default-menubar) event)))

;; ---- What is under the mouse

(defvar mouse-help-button nil
  "The button of a toolbar whose help is shown, or nil.")

(defun mouse-show-help (button)
  "Show the help of BUTTON, a button of a toolbar, instead of the last one's. If it is nil, show none."
  (unless (eq button mouse-help-button)
    (let ((help (and button (toolbar-button-help-string button))))
      (setq mouse-help-button button)
      (clear-message 'help-echo nil nil help)
      (if help (append-message 'help-echo help)))))

(defun mouse-show-place (event)
  "Show the help of the toolbar button at EVENT, or highlight the text there if it has a mouse face."
  (mouse-show-help (event-toolbar-button event))
  (let ((position (event-point event)))
    (highlight-extent (and position (extent-at position (window-buffer (event-window event)) 'mouse-face)) t)))

(defun mouse-leave-frame (frame)
  "Hide what `mouse-show-place' has shown in FRAME."
  (mouse-show-help nil)
  (highlight-extent nil))

(setq mouse-motion-handler 'mouse-show-place)
(add-hook 'mouse-leave-frame-hook 'mouse-leave-frame)

(define-keys global-map
  '(button1 mouse-drag-region    (shift button1) mouse-extend-region    button2 mouse-yank
    button3 mouse-edit-menu      button4 mouse-wheel-up                 button5 mouse-wheel-down
    (shift button4) mouse-wheel-left    button6 mouse-wheel-left
    (shift button5) mouse-wheel-right   button7 mouse-wheel-right
    (shift button6) mouse-wheel-left    (shift button7) mouse-wheel-right
    button0 ignore  (shift button0) ignore)) ; `button0' is any button after the seventh

(defvar modeline-map (make-sparse-keymap 'modeline-map)
  "What mouse buttons do over modelines.")
(define-key modeline-map 'button1 'mouse-drag-modeline)
