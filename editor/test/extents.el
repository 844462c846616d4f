;; Extents: moving with the text, finding them, and their properties.

(defun nothing (&rest ignore) nil)

(defun range (extent) (list (extent-start-position extent) (extent-end-position extent)))

(defun ranges-in (object &optional from to flags)
  (let (found)
    (map-extents '(lambda (extent ignore) (setq found (cons (range extent) found)) nil)
                 object from to nil flags)
    (nreverse found)))

(defun extent-with (from to &rest properties)
  (let ((extent (make-extent from to)))
    (while properties
      (set-extent-property extent (car properties) (nth 1 properties))
      (setq properties (nthcdr 2 properties)))
    extent))

;; ---- Following the text

(defun after-change (from to properties form)
  (in-text "abcdefghijkl"
    (let ((extent (apply 'extent-with from to properties)))
      (eval form)
      (range extent))))

(defun type-at (position) (goto-char position) (insert "XX"))

(check "inserted text joins an extent at its closed ends, and an empty one only at a closed end"
       '(((3 8) (3 6) (3 8)) ((5 8) (3 8) (3 8)) ((5 5) (5 7)))
       (list (mapcar '(lambda (position) (after-change 3 6 nil (list 'type-at position))) '(3 6 4))
             (mapcar '(lambda (position)
                        (after-change 3 6 '(start-open t end-closed t) (list 'type-at position)))
                     '(3 6 4))
             (list (after-change 5 5 nil '(type-at 5))
                   (after-change 5 5 '(end-closed t) '(type-at 5)))))

(check "deleted text detaches an extent or leaves it empty; others shrink or stay"
       '((nil nil) (4 4) (2 4) (1 4) (4 7))
       (mapcar '(lambda (case)
                  (after-change (car case) (nth 1 case) (nth 2 case) '(delete-region 4 9)))
               '((5 9) (5 9 (detachable nil)) (2 7) (1 4) (7 12))))

(check "an extent added after all others were detached can be detached too" nil
       (in-text "0123456789"
         (make-extent 8 10)
         (delete-region 6 11)
         (delete-region 2 6)
         (let ((extent (make-extent 1 2)) (inhibit-read-only t))
           (goto-char 1)
           (insert "x")
           (delete-extent extent)
           (extent-live-p extent))))

;; ---- Long random edits, compared with a second implementation of the rules

(defvar seed 1)
(defun pick (limit)
  "Return a pseudo-random number below LIMIT. Each run gets the same sequence."
  (setq seed (logand (+ (* seed 5129) 12345) 134217727))
  (% (/ seed 64) limit))

(defvar model nil)                      ; a list of (EXTENT START END); START nil: detached

(defun open-p (extent end) (extent-property extent end))

(defun model-insertion (position length)
  (mapcar '(lambda (entry)
             (let ((extent (car entry)) (start (nth 1 entry)) (end (nth 2 entry)))
               (if (null start) nil
                 (if (or (> start position)
                         (and (= start position) (/= start end) (open-p extent 'start-open)))
                     (setcar (cdr entry) (+ start length)))
                 (if (or (> end position) (and (= end position) (null (open-p extent 'end-open))))
                     (setcar (nthcdr 2 entry) (+ end length))))))
          model))

(defun model-deletion (from to)
  (mapcar '(lambda (entry)
             (let ((start (nth 1 entry)) (end (nth 2 entry))
                   (settle '(lambda (place)
                              (if (> place to) (- place (- to from)) (min place from)))))
               (cond ((null start))
                     ((and (<= from start) (<= end to)
                           (extent-property (car entry) 'detachable))
                      (setcdr entry (list nil nil)))
                     (t (setcdr entry (list (funcall settle start) (funcall settle end)))))))
          model))

(defun random-position () (1+ (pick (point-max))))

(defun random-step ()
  (let ((what (pick 10)) (place (random-position)) (other (random-position))
        (entry (nth (pick 30) model)))
    (cond ((< what 3)
           (goto-char place)
           (let ((length (pick 4)))
             (insert (make-string length ?x))
             (model-insertion place length)))
          ((and (< what 6) (> (point-max) 40))
           (let ((from (min place other)) (to (min (point-max) (+ (min place other) (pick 8)))))
             (delete-region from to)
             (if (< from to) (model-deletion from to))))
          ((< what 8)
           (set-extent-endpoints (car entry) place other)
           (setcdr entry (list (min place other) (max place other))))
          ((= what 8)
           (set-extent-property (car entry) (nth (pick 3) '(start-open end-open detachable))
                                (= 0 (pick 2))))
          (t (detach-extent (car entry))
             (setcdr entry (list nil nil))))))

(defun in-display-order ()
  "Return all extents in order, or signal an error if one is missing or in the wrong place."
  (let ((extent (next-extent nil)) last all (attached 0))
    (while extent
      (if (and last (or (< (extent-start-position extent) (extent-start-position last))
                        (and (= (extent-start-position extent) (extent-start-position last))
                             (> (extent-end-position extent) (extent-end-position last)))))
          (error "out of order"))
      (if (null (eq last (previous-extent extent))) (error "no way back"))
      (setq all (cons extent all) last extent extent (next-extent extent)))
    (mapcar '(lambda (entry) (if (nth 1 entry) (setq attached (1+ attached)))) model)
    (if (/= attached (length all)) (error "not all there"))
    (nreverse all)))

(defun filter (predicate list)
  (delq nil (mapcar '(lambda (element) (if (funcall predicate element) element)) list)))

(defun by-end (a b) (< (extent-end-position a) (extent-end-position b)))

(defun wrong-answer ()
  "Ask a random question about extents. Return it if the answer is wrong, else nil."
  (let* ((all (in-display-order))
         (a (random-position)) (b (random-position)) (from (min a b)) (to (max a b))
         (in-region (nth (pick 5) '(nil start-in-region end-in-region start-and-end-in-region
                                        start-or-end-in-region)))
         (flags (delq nil (list in-region
                                (nth (pick 5) '(nil all-extents-closed all-extents-open
                                                    all-extents-closed-open all-extents-open-closed))
                                (nth (pick 2) '(nil end-closed)) (nth (pick 2) '(nil start-open))
                                (nth (pick 2) '(nil negate-in-region)))))
         (expected (filter '(lambda (extent) (extent-in-region-p extent from to flags)) all))
         (ends (apply 'append (mapcar 'range all)))
         visited)
    (map-extents '(lambda (extent ignore) (setq visited (cons extent visited)) nil)
                 nil from to nil flags)
    (setq visited (nreverse visited))
    (if (and (eq in-region 'end-in-region) (null (memq 'negate-in-region flags)))
        (if (equal (mapcar 'extent-end-position visited)
                   (mapcar 'extent-end-position (sort (copy-sequence expected) 'by-end)))
            (setq visited (filter '(lambda (extent) (memq extent visited)) all))))
    (cond ((null (equal (mapcar 'cdr model) (mapcar '(lambda (entry) (range (car entry))) model)))
           (list 'place model))
          ((null (and (= (length visited) (length expected))
                     (null (filter '(lambda (pair) (null (eq (car pair) (cdr pair))))
                                   (let ((rest expected))
                                     (mapcar '(lambda (extent)
                                                (prog1 (cons extent (car rest)) (setq rest (cdr rest))))
                                             visited))))))
           (list 'map-extents from to flags visited expected))
          ((null (eq (extent-at a)
                    (car (nreverse (filter '(lambda (extent)
                                              (and (<= (extent-start-position extent) a)
                                                   (< a (extent-end-position extent))))
                                           all)))))
           (list 'extent-at a))
          ((/= (next-extent-change a)
               (apply 'min (point-max) (filter '(lambda (end) (> end a)) ends)))
           (list 'next-extent-change a))
          ((/= (previous-extent-change a)
               (apply 'max 1 (filter '(lambda (end) (< end a)) ends)))
           (list 'previous-extent-change a)))))

(check "extents stay in place and are found after any edits" nil
       (in-text (make-string 60 ?x)
         (let ((steps (many 20000)) (i 0) wrong)
           (setq model nil)
           (while (< i 30)
             (setq model (cons (list (make-extent nil nil) nil nil) model) i (1+ i)))
           (while (and (> steps 0) (null wrong))
             (random-step)
             (setq wrong (wrong-answer) steps (1- steps)))
           wrong)))

;; ---- Which extents a range touches

(check "ranges and extents may include or exclude their ends"
       '((t nil) (t t t) (nil t) (nil t))
       (in-text "abcdefghijklmn"
         (let ((at-start (make-extent 10 12)) (at-end (extent-with 2 5 'end-closed t))
               (empty (make-extent 5 5)))
           (list (list (extent-in-region-p (make-extent 5 8) 5 5)
                       (extent-in-region-p (make-extent 3 5) 5 5))
                 (list (extent-in-region-p empty 5 5) (extent-in-region-p empty 5 10)
                       (extent-in-region-p at-end 5 10))
                 (list (extent-in-region-p at-start 5 10) (extent-in-region-p at-start 5 10 t))
                 (list (extent-in-region-p (make-extent 3 8) 5 10 'start-in-region)
                       (extent-in-region-p (make-extent 3 8) 5 10
                                           '(start-in-region negate-in-region)))))))

(check "invalid flags and combinations are refused"
       '((error "Invalid `map-extents' flag" sideways)
         (error "Only one `all-extents-*' flag may be specified")
         (error "Only one `*-in-region' flag may be specified")
         (error "Invalid AT-FLAG in `extent-at'" sideways))
       (append (mapcar '(lambda (flags)
                          (condition-case error (map-extents 'nothing nil nil nil nil flags)
                            (error error)))
                       '(sideways (all-extents-open all-extents-closed)
                                  (end-in-region start-in-region)))
               (list (condition-case error (extent-at 1 nil nil nil 'sideways) (error error)))))

(check "the innermost extent at a position, on either side, or one around it"
       '((5 6) (1 10) (5 6) (1 10) (6 6) nil)
       (in-text "abcdefghijkl"
         (let* ((outer (make-extent 1 10)) (inner (make-extent 5 6)) (empty (make-extent 6 6)))
           (set-extent-property outer 'foo 1)
           (mapcar '(lambda (extent) (if extent (range extent)))
                   (list (extent-at 5) (extent-at 5 nil nil inner) (extent-at 6 nil nil nil 'before)
                         (extent-at 5 nil 'foo) (extent-at 6 nil nil nil 'at) (extent-at 10))))))

;; ---- Functions that change the extents or the text during map-extents

(defun visits (function)
  "Return how often `map-extents' calls FUNCTION for each of some extents, in the order of their property `n'."
  (in-text "abcdefghijklmnop"
    (let ((n 0) (counts (make-vector 6 0)))
      (mapcar '(lambda (ends)
                 (extent-with (car ends) (cdr ends) 'n n 'start-open (= n 2))
                 (setq n (1+ n)))
              '((1 . 17) (2 . 5) (2 . 5) (4 . 4) (6 . 9) (8 . 12)))
      (map-extents '(lambda (extent ignore)
                      (let ((n (extent-property extent 'n)))
                        (aset counts n (1+ (aref counts n))))
                      (funcall function extent)
                      nil)
                   nil 2 12)
      counts)))

(check "each extent is visited once, even if the function changes extents and text"
       (make-list 8 [1 1 1 1 1 1])
       (mapcar 'visits
               '(nothing
                 delete-extent
                 (lambda (extent) (set-extent-endpoints extent 10 11))
                 (lambda (extent) (set-extent-endpoints (copy-extent extent) 11 12))
                 (lambda (extent) (apply 'set-extent-endpoints (copy-extent extent) (range extent)))
                 (lambda (extent) (goto-char (extent-start-position extent)) (insert "xy"))
                 ;; After this deletion, extents 4 and 5 both start at 6. The longer one, extent 5, comes first now.
                 (lambda (extent) (if (= (extent-property extent 'n) 4) (delete-region 6 8)))
                 (lambda (extent) (goto-char 1) (insert "xy") (next-extent-change 14)
                   (ranges-in nil 9 12)))))

(check "a function that kills the buffer ends the walk, and so does one that returns a value"
       '(1 (2 done))
       (let ((calls 0))
         (list (in-text "abc"
                 (make-extent 1 2)
                 (make-extent 2 3)
                 (map-extents '(lambda (extent ignore) (setq calls (1+ calls)) (kill-buffer nil) nil))
                 calls)
               (in-text "abcd"
                 (make-extent 1 2)
                 (make-extent 2 3)
                 (make-extent 3 4)
                 (setq calls 0)
                 (let ((value (map-extents '(lambda (extent ignore)
                                              (setq calls (1+ calls))
                                              (if (= calls 2) 'done)))))
                   (list calls value))))))

(check "extents after another one, and only outermost ones"
       '(((2 5) (10 15)) ((1 10) (10 15)))
       (in-text "abcdefghijklmnopqrst"
         (let ((outer (make-extent 1 10)) found)
           (make-extent 2 5)
           (make-extent 10 15)
           (list (ranges-in outer nil 20)
                 (progn
                   (make-extent 12 13)
                   (map-extent-children
                    '(lambda (extent ignore) (setq found (cons (range extent) found)) nil) nil 1 20)
                   (nreverse found))))))

;; ---- Creating and deleting

(check "extents are detached, copied, and destroyed"
       '((nil nil) (nil nil 1) (t nil) (wrong-type-argument extent-live-p)
         (error "extent cannot be detached") (error "extent doesn't belong to a buffer or string"))
       (in-text "abcdefghijkl"
         (let* ((extent (extent-with 3 6 'foo 1)) (copy (copy-extent extent)))
           (delete-extent extent)
           (mapcar '(lambda (form) (condition-case error (eval form)
                                     (error (list (car error) (nth 1 error)))))
                   '((range (make-extent nil nil))
                     (append (range copy) (list (extent-property copy 'foo)))
                     (list (extentp extent) (extent-live-p extent))
                     (extent-object extent)
                     (extent-length copy)
                     (set-extent-begin-glyph (make-extent nil nil) nil))))))

(check "an extent of a killed buffer belongs to nothing" '(nil nil)
       (let (extent)
         (in-text "abc" (setq extent (make-extent 1 3)))
         (list (extent-object extent) (extent-start-position extent))))

(check "children look like their parent and change it; a copy has no children"
       '(red blue (blue 2) 0 t nil (error "Circular parent chain would result"))
       (in-text "abcdef"
         (let ((parent (extent-with 1 3 'color 'red)) (child (make-extent 2 4)))
           (set-extent-parent child parent)
           (list (extent-property child 'color)
                 (progn (set-extent-property child 'color 'blue) (extent-property parent 'color))
                 (progn (set-extent-priority child 2)
                        (list (extent-property parent 'color) (extent-priority parent)))
                 (length (extent-children (copy-extent parent)))
                 (eq (car (extent-children parent)) child)
                 (progn (delete-extent parent) (extent-parent child))
                 (condition-case error (set-extent-parent child child)
                   (error (list (car error) (nth 1 error))))))))

;; ---- Properties

(check "built-in properties and others"
       '((detached t duplicable t detachable t end-open t priority 5 foo 1)
         (t nil) nil none nil (error "Not yet implemented"))
       (let ((extent (make-extent nil nil)))
         (set-extent-property extent 'foo 1)
         (set-extent-property extent 'duplicable t)
         (set-extent-priority extent 5)
         (list (extent-properties extent)
               (list (extent-property extent 'start-closed) (extent-property extent 'end-closed))
               (progn (set-extent-property extent 'end-closed t) (extent-property extent 'end-open))
               (get extent 'bar 'none)
               (progn (set-extent-property extent 'bar nil) (extent-property extent 'bar 'none))
               (condition-case error (put extent 'foo 2) (error error)))))

(check "invalid values of properties"
       '((error "can only set `detached' to t") (error "can only set `destroyed' to t")
         (error "unknown glyph layout type" sideways) (wrong-type-argument integerp high)
         (wrong-type-argument glyphp 1))
       (in-text "abc"
         (let ((extent (make-extent 1 2)))
           (mapcar '(lambda (pair)
                      (condition-case error (set-extent-property extent (car pair) (cdr pair))
                        (error error)))
                   '((detached) (destroyed) (glyph-layout . sideways) (priority . high)
                     (begin-glyph . 1))))))

(check "an extent prints its range and its properties"
       '("#<extent [3, 7) %I foo " "#<extent (detached] " "#<destroyed extent>" "#<extent>")
       (in-text "abcdefgh"
         (let ((start '(lambda (extent) (let ((text (prin1-to-string extent)))
                                          (substring text 0 (string-match "0x.*" text)))))
               (extent (extent-with 3 7 'foo t 'bar nil 'invisible t 'read-only t)))
           (list (funcall start extent)
                 (funcall start (progn (detach-extent extent)
                                       (extent-with 1 2 'start-open t 'end-open nil 'detached t)))
                 (progn (delete-extent extent) (prin1-to-string extent))
                 (prin1-to-string (make-extent 1 1) t)))))

(check-t "extents with the same place and properties are equal"
         (in-text "abcdef"
           (let ((a (extent-with 2 4 'foo '(1))) (b (extent-with 2 4 'foo (list 1))))
             (and (equal a b)
                  (null (equal a (make-extent 2 4)))
                  (null (equal a (progn (set-extent-priority b 1) b)))))))

;; ---- Read-only text

(defun refused (extent-ends inhibit &rest changes)
  (in-text (make-string 40 ?x)
    (let ((inhibit-read-only inhibit))
      (extent-with (car extent-ends) (cdr extent-ends) 'read-only 'mine)
      (mapcar '(lambda (change)
                 (condition-case nil
                     (progn (if (cdr change)
                                (barf-if-buffer-read-only nil (car change) (cdr change))
                              (barf-if-buffer-read-only nil (car change)))
                            nil)
                   (buffer-read-only t)))
              changes))))

(check "read-only extents refuse changes, unless inhibit-read-only lists their value"
       '((t nil nil t) (nil nil nil nil) (t t nil nil))
       (list (refused '(10 . 20) nil '(10) '(20) '(20 . 25) '(19 . 25))
             (refused '(10 . 20) '(mine) '(10) '(20) '(20 . 25) '(19 . 25))
             (refused '(10 . 10) nil '(10) '(9 . 11) '(10 . 11) '(9 . 10))))

;; ---- Copying extents with text

(check "duplicable extents are copied between buffers and strings, and all extents between strings"
       '(((0 3)) ((20 23)) ((0 1) (3 4)) ((2 3) (5 6)))
       (in-text "abcdefghijklmnopqrstuvwxyz"
         (extent-with 3 8 'duplicable t)
         (make-extent 6 9)
         (let ((text (buffer-substring 5 15)) (other (make-string 6 ?x)))
           (list (ranges-in text)
                 (progn (goto-char 20) (insert text) (ranges-in nil 20 30))
                 (progn (make-extent 0 2 other)
                        (make-extent 4 6 other)
                        (ranges-in (substring other 1 5)))
                 (ranges-in (concat "ab" (substring other 1 5)))))))

(check "an extent's functions can prevent copying it"
       '(nil ((0 3)) ((1 4 20 23) (1 4)))
       (in-text "abcdefghijklmnopqrstuvwxyz"
         (let* (log
                (extent (extent-with 1 4 'duplicable t 'copy-function 'nothing)))
           (list (ranges-in (buffer-substring 1 10))
                 (progn (set-extent-property
                         extent 'copy-function
                         '(lambda (extent from to) (setq log (list from to))))
                        (ranges-in (buffer-substring 1 10)))
                 (let ((text (buffer-substring 1 10)))
                   (set-extent-property
                    (next-extent text) 'paste-function
                    '(lambda (extent from to) (setq log (append log (list from to))) nil))
                   (goto-char 20)
                   (insert text)
                   (cons log (ranges-in nil)))))))

(check "insert-extent extends an adjacent extent, and copies any other"
       '((5 12) t (20 22) nil nil)
       (in-text "abcdefghijklmnopqrstuvwxyz"
         (let* ((extent (make-extent 5 10)) (wider (insert-extent extent 8 12))
                (copy (insert-extent extent 20 22)))
           (set-extent-property extent 'paste-function 'nothing)
           (list (range wider) (eq wider extent) (range copy) (eq copy extent)
                 (insert-extent extent 24 25)))))

(defun ranges-when-undone (&rest forms)
  "Return the range of an extent from 3 to 6 after FORMS, and after undoing them."
  (in-text "abcdefghij"
    (let ((extent (extent-with 3 6 'duplicable t)))
      (undo-boundary)
      (mapcar 'eval forms)
      (undo-boundary)
      (list (ranges-in nil)
            (progn (primitive-undo 1 (cdr buffer-undo-list)) (ranges-in nil))))))

(check "undoing attaches and detaches extents"
       '((nil ((3 6))) (nil ((3 6))) (((3 6) (8 9)) ((3 6))) (((3 6) (8 9)) ((3 6))) (nil nil))
       (list (ranges-when-undone '(delete-region 2 8))
             (ranges-when-undone '(detach-extent extent))
             (ranges-when-undone '(set-extent-endpoints (copy-extent extent) 8 9))
             (ranges-when-undone '(insert-extent extent 8 9))
             (ranges-when-undone '(detach-extent extent) '(delete-extent extent))))

(check "constants cannot have extents" '(error "Attempt to modify read-only object")
       (condition-case error (make-extent 0 1 (symbol-name 'car)) (error error)))
