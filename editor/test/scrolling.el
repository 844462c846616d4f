;; Moving windows over their buffers. The text has 60 lines of 2 characters each.

(defmacro over-lines (&rest body)
  "Run BODY with a window of 10 lines over the text."
  (append
   '(progn
     (delete-other-windows)
     (set-frame-size nil 80 11)
     (set-window-buffer (selected-window) (get-buffer-create "lines"))
     (set-buffer "lines")
     (erase-buffer)
     (let ((n 10)) (while (< n 70) (insert (number-to-string n) "\n") (setq n (1+ n))))
     (goto-char 1)
     (set-window-start (selected-window) 1)
     (set-window-hscroll (selected-window) 0))
   body))

(defun top () (1+ (/ (window-start) 3)))
(defun line () (1+ (/ (point) 3)))
(defun caught (form) (condition-case error (eval form) (error (car error))))

(check "scrolling by lines keeps point visible"
       '((4 4) (2 4) (11 11) (1 10))
       (over-lines
         (mapcar '(lambda (n) (scroll-up n) (list (top) (line))) '(3 -2 9 -10))))

(check "scrolling by screenfuls keeps some lines in view; - scrolls the other way"
       '(9 17 9 1 9)
       (over-lines
         (mapcar '(lambda (form) (eval form) (top))
                 '((scroll-up) (scroll-up) (scroll-down) (scroll-up '-) (scroll-down '-)))))

(check "the last line stays in view" 60
       (over-lines (scroll-up 60) (top)))

(check "a window scrolls by at least one line"
       2
       (over-lines (let ((next-screen-context-lines 25)) (scroll-up)) (top)))

(check "signal-error-on-buffer-boundary makes the ends of the buffer an error"
       '(beginning-of-buffer nil end-of-buffer nil)
       (over-lines
         (let ((signal-error-on-buffer-boundary t) (quiet '(let (signal-error-on-buffer-boundary)
                                                             (scroll-down))))
           (list (caught '(scroll-down))
                 (caught quiet)
                 (progn (scroll-up 70) (caught '(scroll-up 30)))
                 (caught '(let (signal-error-on-buffer-boundary) (scroll-up 30)))))))

(check "recenter counts from the top or the bottom"
       '(31 28 22 26)
       (over-lines
         (goto-char 91)
         (mapcar '(lambda (n) (recenter n) (top)) '(0 3 -1 (4)))))

(check "move-to-window-line"
       '(21 25 30 26)
       (over-lines
         (set-window-start (selected-window) 61)
         (goto-char 61)
         (mapcar '(lambda (n) (move-to-window-line n) (line)) '(0 4 -1 nil))))

(check "scrolling by columns"
       '(-5 0 7 0)
       (over-lines
         (list (set-window-hscroll (selected-window) -5)
               (window-hscroll)
               (progn (scroll-left 7) (window-hscroll))
               (progn (scroll-right 9) (window-hscroll)))))

(check "pos-visible-in-window-p"
       '(t t nil nil)
       (over-lines
         (set-window-start (selected-window) 61)
         (mapcar 'pos-visible-in-window-p '(61 88 92 60))))

(check "window-end returns the end as last drawn, or with GUARANTEE the current one"
       '(181 30)
       (over-lines (list (window-end) (window-end nil t))))

(check "scroll-other-window"
       '(error (1 6))
       (over-lines
         (list (caught '(scroll-other-window 5))
               (let (other)
                 (set-frame-size nil 80 21)
                 (setq other (split-window))
                 (scroll-other-window 5)
                 (list (top) (1+ (/ (window-start other) 3)))))))

(delete-other-windows)
