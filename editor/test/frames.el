;; Frames, tested with the only frame of batch mode.

(defun error-of (form) (condition-case error (eval form) (error error)))

(check "errors of frame names"
       '((error ". not allowed in frame names" "a.b") (wrong-type-argument stringp 5))
       (list (error-of '(make-frame '(name "a.b")))
             (error-of '(make-frame '((name . 5))))))

(check "frame arguments"
       '((wrong-type-argument framep 5) t nil)
       (list (error-of '(frame-name 5)) (framep (selected-frame)) (frame-live-p 5)))

(check "the first value in a property list counts, and a later call replaces it"
       '(1 3 2 none)
       (progn
         (set-frame-properties nil '(test-a 1 test-b 2 test-a 5))
         (list (frame-property nil 'test-a)
               (progn (set-frame-properties nil '(test-a 3)) (frame-property nil 'test-a))
               (frame-property nil 'test-b)
               (frame-property nil 'test-c 'none))))

(check "built-in properties appear once, with their real values"
       '(t t t 1)
       (let ((rows (frame-property nil 'height)) places)
         (set-frame-properties nil '(height 50 width 70 unsplittable t))
         (setq places (frame-properties))
         (prog1
             (list (equal (plist-get places 'height) rows)
                   (plist-get places 'unsplittable)
                   (plist-get places 'minibuffer)
                   (let ((n 0))
                     (while places
                       (if (eq (car places) 'width) (setq n (1+ n)))
                       (setq places (cdr (cdr places))))
                     n))
           (set-frame-properties nil '(unsplittable nil)))))

(check "aliases of properties"
       '(7 7)
       (progn
         (put 'test-alias 'frame-property-alias 'test-real)
         (set-frame-properties nil '(test-alias 7))
         (list (frame-property nil 'test-real) (frame-property nil 'test-alias))))

(check "an unsplittable frame"
       '(error "Attempt to split unsplittable frame")
       (unwind-protect
           (progn (set-frame-properties nil '(unsplittable t)) (error-of '(split-window)))
         (set-frame-properties nil '(unsplittable nil))))

(check "the smallest sizes"
       '(3 2)
       (progn (set-frame-size nil 1 1)
              (list (frame-property nil 'height) (frame-property nil 'width))))

(check "a single frame is its own next and previous frame"
       '(t t t)
       (list (eq (next-frame) (selected-frame))
             (eq (previous-frame) (selected-frame))
             (eq (next-frame nil 'visible t) (selected-frame))))

(check "frame-modified-tick counts changes"
       t
       (progn
         (set-frame-size nil 80 25)
         (let ((tick (frame-modified-tick)))
           (split-window)
           (delete-other-windows)
           (< tick (frame-modified-tick)))))

(check "selecting a window of a frame"
       '((wrong-type-argument windowp nothing) t)
       (list (error-of '(set-frame-selected-window nil 'nothing))
             (eq (set-frame-selected-window nil (selected-window)) (selected-window))))

(check "redraw-frame works in batch mode" nil (progn (redraw-frame nil t) (redraw-frame nil t)))
