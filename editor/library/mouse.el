;;; mouse.el --- point, the region and scrolling with the mouse

(defconst multi-click-time 400
  "Clicks belong together when no more than so many milliseconds lie between them.")

(defvar mouse-last-click '(0 nil 0)
  "The last click of the first button: (TIME (WINDOW . POSITION) COUNT).")

(defun mouse-count-click (event position)
  "Return how many clicks in a row, EVENT the last, there were at POSITION; after the third it begins anew."
  (let* ((time (event-timestamp event))
         (passed (- time (car mouse-last-click)))
         (place (cons (event-window event) position))
         (again (and (equal place (cadr mouse-last-click))
                     (<= (abs passed) multi-click-time)
                     ;; A keyboard macro has the times of when it was recorded.
                     (or (null executing-kbd-macro) (> passed 0))))
         (count (if again (1+ (% (nth 2 mouse-last-click) 3)) 1)))
    (setq mouse-last-click (list time place count))
    count))

(defun mouse-unit (position clicks)
  "Return what CLICKS clicks select at POSITION, (START . END): nothing, a word, or a line."
  (save-excursion
    (goto-char position)
    (cond ((= clicks 1) (cons position position))
          ((= clicks 3) (cons (point-at-bol) (progn (forward-line-with-hidden 1) (point))))
          ((eobp) (cons position position))
          ((let ((whole-letters t)) (looking-at "\\sw"))
           (forward-word 1)
           (cons (save-excursion (forward-word -1) (point)) (point)))
          (t
           (let* ((whole-letters t)
                  (alike (format "\\s%c+" (if (looking-at "\\s.") ?. (char-syntax (char-after))))))
             (while (and (not (bobp)) (save-excursion (backward-letter) (looking-at alike))) (backward-letter))
             (looking-at alike)
             (cons (point) (match-end 0)))))))

(defun mouse-select (anchor position clicks)
  "Let the region be from ANCHOR, a unit, to the unit at POSITION, with point at the latter's far end."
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
  "Return how far EVENT is above WINDOW, below 0, or below it, in pixels; 0 for beside or in it."
  (let ((edges (window-pixel-edges window)) (y (event-y-pixel event)))
    (cond ((< y (nth 1 edges)) (- y (nth 1 edges)))
          ((>= y (nth 3 edges)) (1+ (- y (nth 3 edges))))
          (t 0))))

(defun mouse-drag-scroll (drag)
  "Scroll while the mouse is held above or below the window. DRAG is as in `mouse-follow-region'."
  (let ((distance (if (and (eq (selected-window) (car drag))
                           (cdr (assq (selected-console) buttons-held)))
                      (mouse-scroll-distance (nth 3 drag) (selected-window))
                    0)))                ; a question is asked, or has got the release
    (unless (= distance 0)
      (condition-case nil
          (scroll-up (if (< distance 0) -1 1))
        (error nil))
      (mouse-select (nth 1 drag)
                    (if (< distance 0)
                        (window-start)
                      (save-excursion
                        (move-to-window-line -1)
                        ;; There may be fewer lines than before: a picture has come into view.
                        (while (and (> (point) (window-start)) (not (pos-visible-in-window-p)))
                          (vertical-motion -1))
                        (point)))
                    (nth 2 drag)))))

(defun mouse-track (follow &optional drag)
  "Call FOLLOW with each event that tells where the mouse is, the release of its button the last one, and with DRAG.
The selected window stays selected, whatever the user does meanwhile. Return nil if the button was released.
A question that begins meanwhile may get the release. That calls FOLLOW, too, if DRAG is not nil."
  (let* ((event (make-event)) (console (selected-console)) (window (selected-window))
         (held (cons console (if drag (list follow drag) t))) (buttons-held (cons held buttons-held)))
    (unwind-protect
        (while (cdr held)
          (next-event event)
          (cond ((and (memq (event-type event) '(motion button-release)) (typed-at-p console event))
                 (if (eq (event-type event) 'button-release) (setcdr held nil))
                 (funcall follow event drag))
                (t
                 (dispatch-event event)
                 (or (console-live-p console) (signal 'quit nil))
                 (if (and (window-live-p window) (cdr held)) ; after the release, he may have gone to another window
                     (select-window window))
                 (set-buffer (window-buffer)))))
      (deallocate-event event))
    (cdr held)))

(defun mouse-same-place-p (one other)
  "Say whether the mouse was at the same place of a frame in the events ONE and OTHER."
  (and (eq (event-x-pixel one) (event-x-pixel other)) (eq (event-y-pixel one) (event-y-pixel other))))

(defun mouse-follow-region (event drag)
  "Let the region reach to where the mouse was at EVENT, and offer it to other programs when that is the release.
DRAG is (WINDOW ANCHOR CLICKS LAST-EVENT)."
  (when (eq (selected-window) (car drag)) ; the user is asked nothing
    ;; The last motions are lost when a question is asked meanwhile.
    (let ((position (and (not (mouse-same-place-p event (nth 3 drag)))
                         (eq (event-window event) (car drag))
                         (event-closest-point event))))
      (copy-event event (nth 3 drag))
      (if position (mouse-select (nth 1 drag) position (nth 2 drag))))
    (if (eq (event-type event) 'button-release) (mouse-offer-region))))

(defun mouse-track-region (anchor clicks)
  "Let the region follow the mouse until its button is released, and offer it to other programs."
  (let* (;; Programs may write above meanwhile.
         (anchor (cons (copy-marker (car anchor)) (copy-marker (cdr anchor))))
         (drag (list (selected-window) anchor clicks (copy-event current-mouse-event)))
         ;; Else a window scrolls when point comes to a last line that shows in part. The mouse would be over
         ;; other text then, which is selected at its next motion.
         (scroll-on-clipped-lines nil)
         (timer (add-timeout 0.05 'mouse-drag-scroll drag 0.05)))
    (unwind-protect
        (if (mouse-track 'mouse-follow-region drag) (mouse-offer-region))
      (disable-timeout timer))
    (setq zquill-region-stays t)))

(defun mouse-offer-region ()
  "Offer the text that the mouse has selected to other programs."
  (if (mark) (own-selection (buffer-substring (point) (mark)))))

;; ---- Commands

(defun mouse-set-point (event)
  "Select the window that EVENT happened in, and go to its place. Return it, or nil if there is no text.
A minibuffer that asks nothing is no window for the mouse."
  (interactive "e")
  (let ((window (event-window event)) (position (event-closest-point event)))
    (when window
      (select-window window)
      (setq point-before-scrolling nil)
      (if (and position (or (event-over-text-area-p event) (mouse-left-of-text-p event))) (goto-char position)))))

(defun mouse-left-of-text-p (event)
  "Say whether the mouse was on the left border of the frame at EVENT. Who aims at the beginning of a line gets there.
The right border is at the scrollbar."
  (and (event-over-border-p event)
       (< (event-x-pixel event) (frame-property (event-channel event) 'internal-border-width))))

(defun mouse-drag-region (event)
  "Go to where the mouse is, and select the text that it is dragged over.
Two clicks in a row select whole words, three whole lines."
  (interactive "e")
  (zquill-deactivate-region)
  (let ((position (mouse-set-point event)) (scroll-on-clipped-lines nil))
    (when position
      (let* ((clicks (mouse-count-click event position))
             (anchor (mouse-unit position clicks)))
        (push-mark position t)
        (mouse-select anchor position clicks)
        (mouse-track-region anchor clicks)
        (if (eq (point) (mark t)) (leave-hidden-text))
        (sit-for (/ multi-click-time 1000.0)))))) ; the next click may belong to this one

(defun point-before-scrolling ()
  "Return where the user has left point in the selected window. Scrolling with the mouse may have taken it along since."
  (let ((place (cdr (cdr point-before-scrolling))))
    (if (and place (eq (marker-buffer place) (current-buffer))
             (eq (car point-before-scrolling) (selected-window)) (eq (nth 1 point-before-scrolling) (point)))
        (marker-position place)
      (point))))

(defun mouse-extend-region (event)
  "Let the region reach from the mark, or from point when there is no region, to where the mouse is."
  (interactive "e")
  (if (eq (event-window event) (selected-window))
      (let* ((start (or (mark) (point-before-scrolling))) (anchor (cons start start)))
        (mouse-select anchor (or (event-closest-point event) (point)) 1)
        (mouse-track-region anchor 1))))

(defun mouse-yank (event)
  "Insert the text that is selected, here or in another program, where the mouse is."
  (interactive "*e")
  (let ((text (or (get-selection)
                  (let ((text (x-get-cutbuffer-internal 'CUT_BUFFER0)))
                    (and text (text-as-offered 'CLIPBOARD (text-from-latin-1 text)))))))
    (if (null text) (error "No text is selected"))
    (when (mouse-set-point event)
      (barf-if-buffer-read-only)
      (leave-hidden-text)
      (push-mark (point) t)
      (insert-copied-text text))))

(defun mouse-follow-modeline (event window)
  "Move the border below WINDOW to where the mouse was at EVENT."
  (condition-case nil
      (let* ((edges (window-pixel-edges window))
             (line (/ (window-pixel-height window) (window-height window)))
             ;; A window that gets smaller than that is deleted.
             (lines (max (/ (- (event-y-pixel event) (- (nth 3 edges) line)) line)
                         (- window-min-height (window-height window)))))
        (if (/= lines 0) (enlarge-window lines nil window)))
    (error nil)))                       ; there is no window below, or no room, or WINDOW was deleted

(defun mouse-drag-modeline (event)
  "Move the border between the window above the mouse and the one below it, until the button is released."
  (interactive "e")
  (mouse-track 'mouse-follow-modeline (event-window event)))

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
        this-command scroll)) ; point may stay where it is, out of sight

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
  (or executing-kbd-macro               ; which has what was chosen
      (popup-menu (assoc "Edit" default-menubar) event)))

;; ---- What is under the mouse

(defvar mouse-help-button nil
  "The button of a toolbar whose help is shown, or nil.")

(defun mouse-show-help (button)
  "Show the help of BUTTON, of a toolbar, in place of the last one's. Nil shows none."
  (unless (eq button mouse-help-button)
    (let ((help (and button (toolbar-button-help-string button))))
      (setq mouse-help-button button)
      (clear-message 'help-echo nil nil help)
      (if help (append-message 'help-echo help)))))

(defun mouse-show-place (event)
  "Show what the mouse is on: the help of a toolbar's button, text with a mouse face in that face."
  (mouse-show-help (event-toolbar-button event))
  (let ((position (event-point event)))
    (highlight-extent (and position (extent-at position (window-buffer (event-window event)) 'mouse-face)) t)))

(defun mouse-leave-frame (frame)
  "Take back what `mouse-show-place' has shown in FRAME."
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
    button0 ignore  (shift button0) ignore)) ; all buttons behind the seventh

(dolist (button '(button4 button5 button6 button7 button0))
  (dolist (modifiers '((control) (meta) (control shift) (meta shift) (control meta) (control meta shift)))
    (define-key global-map (append modifiers (list button)) 'ignore)))

(defvar modeline-map (make-sparse-keymap 'modeline-map)
  "What mouse buttons do over modelines.")
(define-key modeline-map 'button1 'mouse-drag-modeline)
