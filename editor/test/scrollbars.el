;; The commands of scrollbars. The text has 60 lines of 2 characters each, the window shows 10.

(set-frame-size nil 80 11)
(setq window (selected-window))
(set-window-buffer window (get-buffer-create "lines"))
(set-buffer "lines")
(let ((n 10)) (while (< n 70) (insert (number-to-string n) "\n") (setq n (1+ n))))

(defun lines-after (form)
  "Evaluate FORM with line 10 at the top of the window. Return the line at the top, and that of point."
  (set-window-start window 28)
  (goto-char 34)
  (eval form)
  (list (1+ (/ (window-start window) 3)) (1+ (/ (point) 3))))

(check "scrolling by lines and screenfuls; point stays while visible, and the ends of the text are no error"
       '((11 12) (9 12) (18 18) (2 11) (1 10))
       (mapcar 'lines-after
               '((scrollbar-line-down window) (scrollbar-line-up window)
                 (scrollbar-page-down (list window)) (scrollbar-page-up (list window))
                 (progn (scrollbar-page-up (list window)) (scrollbar-page-up (list window))
                        (scrollbar-line-up window)))))

(check "scrolling to the ends of the text, and to a position"
       '((1 10) (54 54) (5 12) (31 31))
       (mapcar 'lines-after
               '((scrollbar-to-top window) (scrollbar-to-bottom window)
                 (scrollbar-vertical-drag (cons window 14)) (scrollbar-vertical-drag (cons window 92)))))

(check "scrolling sideways up to the widest line, and errors"
       '(0 (wrong-type-argument integerp left) (wrong-type-argument windowp 3))
       (list (progn (scrollbar-set-hscroll window 'max) (window-hscroll window))
             (condition-case error (scrollbar-set-hscroll window 'left) (error error))
             (condition-case error (scrollbar-line-up 3) (error error))))

(check "a deleted window is an error"
       'window-live-p
       (let ((other (split-window)))
         (delete-window other)
         (condition-case error (scrollbar-line-up other) (error (nth 1 error)))))
