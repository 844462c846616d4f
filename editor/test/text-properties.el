(defun runs (property &optional object)
  "Return the runs of text with PROPERTY, as (START END VALUE)."
  (let (found)
    (map-extents '(lambda (extent property)
                    (setq found (cons (list (extent-start-position extent)
                                            (extent-end-position extent)
                                            (extent-property extent property))
                                      found))
                    nil)
                 object nil nil property nil 'text-prop property)
    (nreverse found)))

(defun runs-after (&rest changes)
  "Set the property `foo' for each (START END VALUE). Return its runs."
  (in-text "abcdefghijklmnopqrst"
    (mapcar '(lambda (change)
               (put-text-property (car change) (nth 1 change) 'foo (nth 2 change)))
            changes)
    (runs 'foo)))

(check "runs are joined with those of the same value, and shorten others"
       '(((1 8 a)) ((1 8 a)) ((1 4 a) (4 6 b) (6 10 a)) nil nil ((1 9 a)) ((1 3 a) (7 9 a))
         ((3 5 b) (5 9 a)) ((1 5 a) (5 9 b)))
       (list (runs-after '(1 5 a) '(3 8 a))
             (runs-after '(1 5 a) '(5 8 a))
             (runs-after '(1 10 a) '(4 6 b))
             (runs-after '(1 10 a) '(1 10 nil))
             (runs-after '(5 5 a))
             (runs-after '(1 3 a) '(7 9 a) '(4 6 b) '(3 7 a))
             (runs-after '(1 3 a) '(4 6 b) '(7 9 a) '(3 7 nil))
             (runs-after '(3 7 b) '(9 5 a))
             (runs-after '(1 9 a) '(5 9 b))))

(defun value-at-each-position (property)
  (let ((position (point-max)) values)
    (while (> position (point-min))
      (setq position (1- position)
            values (cons (get-text-property position property) values)))
    values))

(defvar seed 1)
(defun pick (limit)
  (setq seed (logand (+ (* seed 5129) 12345) 134217727))
  (% (/ seed 64) limit))

(defun random-puts (steps)
  "Set a property to random values in random ranges. Return the first difference from a vector, or nil."
  (let ((values (make-vector 20 nil)) wrong)
    (while (and (> steps 0) (null wrong))
      (let* ((a (1+ (pick 21))) (b (1+ (pick 21))) (from (min a b)) (to (max a b))
             (value (nth (pick 4) '(nil a b c))) (i from) last)
        (put-text-property a b 'foo value)
        (while (< i to) (aset values (1- i) value) (setq i (1+ i)))
        (if (null (equal (append values nil) (value-at-each-position 'foo)))
            (setq wrong (list from to value values (runs 'foo))))
        (mapcar '(lambda (run)
                   (if (and last (= (nth 1 last) (car run)) (eq (nth 2 last) (nth 2 run)))
                       (setq wrong (list 'not-joined last run)))
                   (setq last run))
                (runs 'foo))
        (setq steps (1- steps))))
    wrong))

(check "each character has the value that was set last, and there are as few runs as possible" nil
       (in-text "abcdefghijklmnopqrst" (random-puts (many 5000))))

(check "setting several properties returns whether anything changed"
       '(t nil (1 nil) t nil nil)
       (in-text "abcdef"
         (put-text-property 1 3 'bar 2)
         (list (add-text-properties 1 5 '(foo 1 bar))
               (add-text-properties 1 5 '(foo 1))
               (list (get-text-property 2 'foo) (get-text-property 2 'bar))
               (remove-text-properties 1 5 '(foo))
               (remove-text-properties 1 5 '(foo nil))
               (next-extent nil))))

(check "get-char-property also considers other extents and defaults" '(nil 1 7 nil nil t)
       (in-text "abcdef"
         (let ((default-text-properties '(bar 7)))
           (set-extent-property (make-extent 2 4) 'foo 1)
           (list (get-text-property 3 'foo) (get-char-property 3 'foo)
                 (get-char-property 3 'bar) (get-text-property 3 'bar)
                 (get-text-property 3 'start-open) (get-text-property 3 'end-open)))))

(check "where a property changes" '(5 nil 9 7 5 nil 3)
       (in-text "abcdefgh"
         (put-text-property 1 5 'foo 'a)
         (put-text-property 5 9 'foo 'b)
         (put-text-property 2 3 'bar 1)
         (list (next-single-property-change 1 'foo) (next-single-property-change 5 'foo)
               (next-single-property-change 5 'foo nil 9) (next-single-property-change 5 'foo nil 7)
               (previous-single-property-change 9 'foo) (previous-single-property-change 5 'foo)
               (previous-single-property-change 5 'foo nil 3))))

(defun type-at (position) (goto-char position) (insert "XX"))

(check "text inserted at the ends of a run joins it if its properties say so"
       '(((3 8 a)) ((5 10 a)))
       (mapcar '(lambda (properties)
                  (in-text "abcdefghijk"
                    (put-text-property 3 6 'foo 'a)
                    (add-text-properties 3 6 properties)
                    (type-at 3)
                    (type-at 8)
                    (runs 'foo)))
               '(nil (start-open t end-closed t))))

(check "properties are copied with text and joined with adjacent runs"
       '(((0 3 a)) ((0 3 a)) ((2 5 a)) ((1 8 a)) nil)
       (in-text "abcdefghijkl"
         (put-text-property 1 5 'foo 'a)
         (put-nonduplicable-text-property 1 5 'bar 'b)
         (let ((text (buffer-substring 2 5)))
           (list (runs 'foo text)
                 (runs 'foo (copy-sequence text))
                 (runs 'foo (concat "xy" text))
                 (progn (goto-char 5) (insert text) (runs 'foo))
                 (runs 'bar text)))))

(check "undoing restores properties" '(((1 5 a)) ((1 2 a)) ((1 5 a)))
       (in-text "abcdefghijkl"
         (put-text-property 1 5 'foo 'a)
         (undo-boundary)
         (list (runs 'foo)
               (progn (delete-region 2 8) (runs 'foo))
               (progn (undo-boundary) (primitive-undo 1 (cdr buffer-undo-list)) (runs 'foo)))))

(check "a collection keeps the properties of live strings and constants"
       '(((1 4 (a))) nil "a text with properties")
       (let ((text (copy-sequence "a text with properties")) constant)
         (put-text-property 1 4 'foo (list 'a) text)
         (let ((purify-flag t)) (setq constant (purecopy text)))
         (garbage-collect)
         (make-list (many 100000) 1)
         (garbage-collect)
         (list (runs 'foo text) (next-extent constant) constant)))

(check "an invalid value changes nothing"
       '((wrong-type-argument integerp high) ((1 5 3)))
       (in-text "abcdef"
         (put-text-property 1 5 'priority 3)
         (list (condition-case error (put-text-property 2 4 'priority 'high) (error error))
               (runs 'priority))))
