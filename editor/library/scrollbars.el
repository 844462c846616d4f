;;; scrollbars.el --- scrolling sideways with scrollbars, and how large they are

(defun scrollbar-char-left (window)
  "Scroll WINDOW one column to the left."
  (scrollbar-set-hscroll window (1- (window-hscroll window))))

(defun scrollbar-char-right (window)
  "Scroll WINDOW one column to the right."
  (scrollbar-set-hscroll window (1+ (window-hscroll window))))

(defun scrollbar-page-left (window)
  "Scroll WINDOW to the left by nearly its width."
  (scrollbar-set-hscroll window (- (window-hscroll window) (max 1 (- (window-width window) 2)))))

(defun scrollbar-page-right (window)
  "Scroll WINDOW to the right by nearly its width."
  (scrollbar-set-hscroll window (+ (window-hscroll window) (max 1 (- (window-width window) 2)))))

(defun scrollbar-to-left (window)
  "Show the beginnings of the lines in WINDOW."
  (scrollbar-set-hscroll window 0))

(defun scrollbar-to-right (window)
  "Show the end of the widest line in WINDOW."
  (scrollbar-set-hscroll window 'max))

(defun scrollbar-horizontal-drag (object)
  "OBJECT is (WINDOW . COLUMN): let the lines in WINDOW begin with COLUMN."
  (scrollbar-set-hscroll (car object) (cdr object)))

(defun set-sizes-from-resources (sizes locale)
  "Set specifiers to what the window system's resources give for LOCALE.
Each element of SIZES is (VARIABLE NAME CLASS)."
  (dolist (size sizes)
    (let ((pixels (resource-of-locale (nth 1 size) (nth 2 size) 'natnum locale)))
      (if pixels (set-specifier (symbol-value (car size)) pixels locale)))))

(defun init-scrollbar-from-resources (locale)
  "Make scrollbars as large as the window system's resources say for LOCALE."
  (set-sizes-from-resources '((scrollbar-width "scrollBarWidth" "ScrollBarWidth")
                              (scrollbar-height "scrollBarHeight" "ScrollBarHeight"))
                            locale))
