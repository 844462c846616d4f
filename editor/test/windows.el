;; Windows: their tree, sizes and cyclic order, and window configurations.
;; Batch mode has a frame with windows, too.

(setq window-min-height 4 window-min-width 10)

(defmacro on-frame (lines &rest body)
  "Run BODY with one window, of LINES lines, 80 columns wide, that shows the buffer `text'."
  (list 'progn
        '(delete-other-windows)
        (list 'set-frame-size nil 80 (list '1+ lines))
        '(set-window-buffer (selected-window) (get-buffer-create "text"))
        (cons 'progn body)))

(defun tree (window)
  "The children of WINDOW as (vertical ...) or (horizontal ...), the heights or widths of leaves."
  (let ((child (or (window-first-vchild window) (window-first-hchild window)))
        (vertical (window-first-vchild window))
        result)
    (while child
      (setq result (cons (if (or (window-first-vchild child) (window-first-hchild child))
                             (tree child)
                           (if vertical (window-pixel-height child) (window-pixel-width child)))
                         result)
            child (window-next-child child)))
    (cons (if vertical 'vertical 'horizontal) (nreverse result))))
(defun frame-tree () (tree (frame-root-window)))

(defun all-edges () (mapcar 'window-pixel-edges (all-windows)))
(defun all-windows ()
  (let* ((first (frame-selected-window)) (result (list first)) (w (next-window first)))
    (while (null (eq w first))
      (setq result (cons w result) w (next-window w)))
    (nreverse result)))

;; ---- Splitting

(check "the old window keeps the upper half, rounded down"
       '(vertical 11 12)
       (on-frame 23 (split-window) (frame-tree)))

(check "splitting in the same direction adds a child, in the other direction a level"
       '((vertical 10 5 5) (vertical 10 (horizontal 40 40) 5))
       (on-frame 20
         (split-window)
         (split-window (next-window))
         (list (frame-tree)
               (progn (split-window (next-window) nil t) (frame-tree)))))

(check "windows tile their frame"
       '((0 0 80 12) (0 12 30 18) (30 12 80 18) (0 18 80 24))
       (on-frame 24
         (split-window nil 12)
         (split-window (next-window) 6)
         (split-window (next-window) 30 t)
         (all-edges)))

(check "errors of split-window"
       '((error "Window height 1 too small (after splitting)")
         (error "Window height 3 too small (after splitting)")
         (error "Window width 5 too small (after splitting)")
         (error "Attempt to split minibuffer window"))
       (on-frame 20
         (mapcar '(lambda (arguments)
                    (condition-case error (apply 'split-window arguments) (error error)))
                 (list '(nil 1) '(nil 17) '(nil 5 t) (list (minibuffer-window))))))

(check "the neighbour of an enlarged window begins where that ends"
       '((0 0 80 13) (0 13 80 20))
       (on-frame 20 (split-window) (enlarge-window 3) (all-edges)))

(check "a new window shows the same buffer at the same point"
       '(t 3)
       (on-frame 20
         (set-buffer "text")
         (erase-buffer)
         (insert "abcdef")
         (goto-char 3)
         (let ((new (split-window)))
           (list (eq (window-buffer new) (get-buffer "text")) (window-point new)))))

;; ---- Deleting

(check "the previous window takes the space of a deleted one, or else the next window"
       '((vertical 10 10) (vertical 15 5) (vertical 15 5))
       (on-frame 20
         (mapcar '(lambda (n)
                    (delete-other-windows)
                    (split-window)
                    (split-window (next-window))
                    (delete-window (nth n (all-windows)))
                    (frame-tree))
                 '(2 1 0))))

(check "an only child replaces its parent"
       '((vertical 10 10) t 0)
       (on-frame 20
         (let* ((below (split-window)) (beside (split-window below nil t)))
           (delete-window below)
           (list (frame-tree) (eq (window-next-child (selected-window)) beside)
                 (car (window-pixel-edges beside))))))

(check "a deleted window is dead, and the next one selected"
       '(nil t t)
       (on-frame 20
         (let* ((old (selected-window)) (new (split-window)))
           (delete-window old)
           (list (window-live-p old) (eq (selected-window) new) (eq (frame-root-window) new)))))

(check "the minibuffer window stays"
       '(error "Attempt to delete the minibuffer window")
       (on-frame 20 (delete-window (minibuffer-window))))

;; ---- Sizes

(check "windows keep their proportions when the frame changes its size"
       '((vertical 10 20 30) (vertical 5 10 15))
       (on-frame 60
         (split-window nil 10)
         (split-window (next-window) 20)
         (list (frame-tree) (progn (set-frame-height nil 31) (frame-tree)))))

(check "windows keep their proportions when the frame shrinks and grows line by line"
       '((vertical 14 13) (vertical 20 20))
       (on-frame 40
         (split-window)
         (mapcar '(lambda (height)
                    (while (/= (frame-property nil 'height) height)
                      (set-frame-height nil (funcall (if (< (frame-property nil 'height) height) '1+ '1-)
                                                     (frame-property nil 'height))))
                    (frame-tree))
                 '(28 41))))

(check "a window that was resized keeps its size when the frame grows and shrinks"
       '((vertical 17 16) (vertical 16 17))
       (on-frame 32
         (split-window)
         (set-frame-height nil 34)
         (list (frame-tree)
               (progn (shrink-window 1)
                      (set-frame-height nil 35)
                      (set-frame-height nil 34)
                      (frame-tree)))))

(check "windows that get too small are deleted"
       '(vertical 11 9)
       (on-frame 40
         (split-window nil 4)
         (split-window (next-window) 18)
         (set-frame-height nil 21)
         (frame-tree)))

(check "where there is no room for all windows, the selected one stays"
       '(((vertical 11 9) (vertical 11 9) (vertical 11 9)) ((horizontal) (horizontal) (horizontal)))
       (mapcar '(lambda (beside)
                  (mapcar '(lambda (number)
                             (on-frame 40
                               (split-window nil (if beside 20 4) beside)
                               (split-window (next-window) (if beside 20 18) beside)
                               (let ((window (select-window (nth number (all-windows)))))
                                 (set-frame-height nil (if beside 4 21))
                                 (if (eq (selected-window) window) (frame-tree)))))
                          '(0 1 2)))
               '(nil t)))

(check "enlarge-window shrinks the next window, else the previous one, else all others"
       '((vertical 13 7) (vertical 7 13) (vertical 16 4) (vertical 4 4 12))
       (on-frame 20
         (list (progn (split-window) (enlarge-window 3) (frame-tree))
               (progn (delete-other-windows) (split-window)
                      (enlarge-window 3 nil (next-window)) (frame-tree))
               (progn (delete-other-windows) (split-window)
                      (enlarge-window 100) (frame-tree))
               (progn (delete-other-windows) (split-window nil 5) (split-window (next-window) 5)
                      (enlarge-window 2 nil (nth 2 (all-windows))) (frame-tree)))))

(check "shrinking below the minimum deletes the window"
       t
       (on-frame 20 (let ((new (split-window)))
                      (shrink-window 7)
                      (eq (frame-root-window) new))))

;; The lines that both windows lose go to the minibuffer.
(check "windows side by side keep the minimum when all of them shrink"
       '((horizontal 40 40) 4)
       (on-frame 20
         (split-window nil nil t)
         (shrink-window 30)
         (list (frame-tree) (window-pixel-height (frame-root-window)))))

(check "enlarging a window never deletes it, even below the minimum" '((vertical 3 4 4) (vertical 3 4 4))
       (mapcar '(lambda (lines)
                  (on-frame 11
                    (let ((window-min-height 2)) (split-window nil 2) (split-window (next-window) 5))
                    (enlarge-window lines)
                    (frame-tree)))
               '(1 5)))

(check "errors of enlarge-window"
       '((error "Won't change only window") (error "No other window to side of this one"))
       (on-frame 20
         (list (condition-case error (enlarge-window 1) (error error))
               (progn (split-window) (condition-case error (enlarge-window 1 t) (error error))))))

(check "the minibuffer takes its lines from the other windows and gives them back"
       '((17 4) (20 1) (4 17))
       (on-frame 20
         (mapcar '(lambda (n)
                    (enlarge-window n nil (minibuffer-window))
                    (list (window-height) (window-height (minibuffer-window))))
                 '(3 -3 100))))

;; ---- Buffers

(check "a dedicated window keeps its buffer"
       '(error "Window is dedicated to buffer text")
       (on-frame 20
         (unwind-protect
             (progn
               (set-window-dedicated-p (selected-window) t)
               (set-window-buffer (selected-window) "text")
               (set-window-buffer (selected-window) "*scratch*"))
           (set-window-dedicated-p (selected-window) nil))))

(check "each window has its point; that of the selected one is its buffer's"
       '(2 5 5 2)
       (on-frame 20
         (select-window (selected-window))
         (set-buffer "text")
         (erase-buffer)
         (insert "abcdef")
         (goto-char 2)
         (let ((old (selected-window)) (new (split-window)))
           (set-window-point new 5)
           (list (point)
                 (progn (select-window new) (point))
                 (window-point new)
                 (window-point old)))))

(check "the last buffer is not killed" '(nil "*scratch*")
       (on-frame 20
         (mapcar '(lambda (buffer) (if (eq (aref (buffer-name buffer) 0) ? ) nil (kill-buffer buffer))) (buffer-list))
         (list (save-excursion (set-buffer " *Echo Area*") (kill-buffer "*scratch*"))
               (buffer-name (window-buffer)))))

(check "a window ends where its narrowed text does" 3
       (on-frame 20
         (set-buffer "text")
         (erase-buffer)
         (insert "abcdef")
         (narrow-to-region 1 3)
         (prog1 (window-end) (widen))))

(check "killing a buffer shows another one in its windows"
       '(nil nil)
       (on-frame 20
         (set-window-buffer (split-window) (get-buffer-create "gone"))
         (let ((other (next-window)))
           (kill-buffer "gone")
           (list (equal (buffer-name (window-buffer other)) "gone")
                 (null (buffer-name (window-buffer other)))))))

;; ---- Order

(check "the cyclic order, with and without the minibuffer"
       '(t t t t)
       (on-frame 20
         (let ((a (selected-window)) (b (split-window)))
           (list (eq (next-window b) a)
                 (eq (next-window b t) (minibuffer-window))
                 (eq (previous-window a t) (minibuffer-window))
                 (eq (previous-window a) b)))))

(check "other-window goes both ways"
       '(1 2 0)
       (on-frame 24
         (let (order)
           (split-window)
           (split-window)
           (setq order (all-windows))
           (mapcar '(lambda (n)
                      (other-window n)
                      (- 3 (length (memq (selected-window) order))))
                   '(1 -2 1)))))

(check "next-vertical-window returns the window below, and the first one after the last"
       '(t t)
       (on-frame 24
         (let ((top (selected-window)) (low (split-window)))
           (list (eq (next-vertical-window top) low) (eq (next-vertical-window low) top)))))

(check "which edges of the frame a window touches"
       '((t nil t t) (nil t t nil) (nil t nil t))
       (on-frame 24
         (let* ((top (selected-window)) (left (split-window)) (right (split-window left nil t)))
           (mapcar '(lambda (w) (list (window-highest-p w) (window-lowest-p w)
                                      (window-leftmost-p w) (window-rightmost-p w)))
                   (list top left right)))))

(check "the least recently used window as wide as the frame, and the largest window"
       '(t t)
       (on-frame 30
         (let* ((top (selected-window)) (left (split-window nil 10)) (right (split-window left nil t)))
           (select-window left)
           (select-window right)
           (select-window left)
           (list (eq (get-lru-window) top)
                 (eq (get-largest-window) left)))))

(check "finding and deleting windows by their buffers"
       '(t nil (vertical 15 5))
       (on-frame 20
         (let ((new (split-window)))
           (set-window-buffer new (get-buffer-create "other"))
           (split-window new)
           (list (eq (get-buffer-window "other") new)
                 (get-buffer-window "no such buffer")
                 (progn (set-window-buffer new "text")
                        (delete-windows-on "text")
                        (delete-other-windows)
                        (split-window nil 15)
                        (frame-tree))))))

;; ---- Window configurations

(check "a configuration restores the same window objects"
       '((vertical 10 (horizontal 40 40)) (vertical 10 (horizontal 40 40)) t)
       (on-frame 20
         (split-window (split-window) nil t)
         (let ((windows (all-windows)) (before (frame-tree)))
           (save-window-excursion (delete-other-windows))
           (list before (frame-tree) (equal windows (all-windows))))))

(check "a configuration restores points and buffers, except killed buffers"
       '("text" "*scratch*" 4 4)
       (on-frame 20
         (set-buffer "text")
         (erase-buffer)
         (insert "abcdef")
         (let* ((new (split-window)) saved)
           (set-window-point new 4)
           (setq saved (current-window-configuration))
           (save-window-excursion
             (select-window new)
             (goto-char 6)
             (set-window-buffer new "*scratch*"))
           (list (buffer-name (window-buffer new))
                 (progn (set-window-buffer new (get-buffer-create "gone"))
                        (let ((gone (current-window-configuration)))
                          (set-window-buffer new "*scratch*")
                          (kill-buffer "gone")
                          (set-window-configuration gone)
                          (buffer-name (window-buffer new))))
                 (progn (set-window-configuration saved) (window-point new))
                 (progn (save-window-excursion (select-window new) (goto-char 1))
                        (window-point new))))))

(check "a restored window follows the specifiers that changed while it was deleted" 5
       (on-frame 20
         (let* ((new (split-window)) (saved (current-window-configuration)))
           (delete-window new)
           (add-spec-to-specifier left-margin-width 5)
           (set-window-configuration saved)
           (prog1 (window-left-margin-pixel-width new)
             (remove-specifier left-margin-width)))))

(check "on a smaller frame, a configuration restores the windows that fit, at least the selected one"
       '(t (vertical 4 5) 4)
       (on-frame 59
         (let ((used (selected-window)) (saved (progn (split-window nil 5) (current-window-configuration))))
           (set-frame-size nil 80 10)
           (select-window (split-window))
           (set-window-configuration saved)
           (list (eq (selected-window) used)
                 (progn (split-window) (frame-tree))
                 window-min-height))))

;; The frame becomes too low for the selected window, and too narrow for two windows side by side.
(check "a configuration restores the selected window even without room for it"
       t
       (on-frame 20
         (let* ((used (select-window (split-window nil 40 t)))
                (below (split-window))
                (saved (current-window-configuration)))
           (select-window below)
           (set-frame-size nil 3 4)
           (set-window-configuration saved)
           (eq (selected-window) used))))

(check "configurations are equal until something changes"
       '(t nil)
       (on-frame 20
         (let* ((new (split-window)) (first (current-window-configuration)))
           (list (equal first (current-window-configuration))
                 (progn (set-window-point new 3)
                        (equal first (current-window-configuration)))))))

(check "a configuration can have more windows than there are unused records"
       12
       (on-frame 60
         (let ((n 11))
           (while (> n 0)
             (split-window (previous-window) 4)
             (setq n (1- n)))
           (save-window-excursion (delete-other-windows))
           (length (all-windows)))))

(delete-other-windows)
