;; What buffer-undo-list records, and undoing it.

(defmacro in-new-buffer (&rest body)
  (list 'save-excursion
        '(set-buffer (get-buffer-create "undo"))
        (list 'unwind-protect (cons 'progn body) '(kill-buffer "undo"))))

(check "successive insertions are one record, which follows the time of the unmodified file"
       '((1 . 4) (t 0 . 0))
       (in-new-buffer (insert "a") (insert "b") (insert "c") buffer-undo-list))

(check "a deletion records on which side of the text point was" '(("b" . 2) ("c" . -3) (1 . 5) (t 0 . 0))
       (in-new-buffer
        (insert "abcd")
        (goto-char 4)
        (delete-region 3 4)
        (goto-char 1)
        (delete-region 2 3)
        buffer-undo-list))

(check "two boundaries in a row are one" '(nil (1 . 2) (t 0 . 0))
       (in-new-buffer (insert "a") (undo-boundary) (undo-boundary) buffer-undo-list))

(check "undoing restores text, point and the unmodified state, and can be undone"
       '(("xbc" 2 t) ("abc" 3 nil) ("xbc" t))
       (in-new-buffer
        (insert "abc")
        (undo-boundary)
        (set-buffer-modified-p nil)
        (goto-char 3)
        (delete-region 1 2)
        (goto-char 1)
        (insert "x")
        (undo-boundary)
        (let* ((before (list (buffer-substring) (point) (buffer-modified-p)))
               (rest (primitive-undo 1 (cdr buffer-undo-list)))
               (undone (list (buffer-substring) (progn (goto-char 3) (point)) (buffer-modified-p))))
          (undo-boundary)
          (primitive-undo 1 (cdr buffer-undo-list))
          (list before undone (list (buffer-substring) (buffer-modified-p))))))

;; Saves a text, changes it and evaluates EVENT. Then undoes the change, and returns the text, whether it counts as
;; modified, and whether the buffer still knows the same date of its file.
(defun undone-after (event)
  (in-folder
   (in-new-buffer
    (setq buffer-file-name (expand-file-name "file"))
    (insert "x")
    (write-region-internal nil nil "file" nil t)
    (let ((time (visited-file-modtime)))
      (undo-boundary)
      (insert "y")
      (eval event)
      (undo-boundary)
      (primitive-undo 1 (cdr buffer-undo-list))
      (list (buffer-substring) (buffer-modified-p) (equal time (visited-file-modtime)))))))

(check "a buffer does not count as saved if the file has a newer text, even of the same second" '("x" t t)
       (let* ((save '(write-region-internal nil nil "file" nil t)) (result (undone-after save)))
         (if (nth 2 result) result (undone-after save)))) ; the second may have ended between the saves

(check "a buffer counts as saved until it learns that another program has written its file" '(("x" nil t) ("x" t nil))
       (mapcar 'undone-after
               '((call-process-internal "touch" nil nil nil "-d" "2001-01-01" "file")
                 (progn (call-process-internal "touch" nil nil nil "-d" "2001-01-01" "file")
                        (set-buffer-modtime (current-buffer))))))

(check "undoing a deletion puts point on its old side of the text" '(4 2)
       (in-new-buffer
        (insert "abcd")
        (mapcar '(lambda (place)
                   (undo-boundary)
                   (goto-char place)
                   (delete-region 3 place)
                   (undo-boundary)
                   (goto-char 1)
                   (primitive-undo 1 (cdr buffer-undo-list))
                   (point))
                '(4 2))))

(check "inserting an empty string is not a change" '(nil nil)
       (in-new-buffer (insert "") (list (buffer-modified-p) buffer-undo-list)))

(defun undone-deletion (from to)
  "Delete the text between FROM and TO and undo that, twice.
Return the start, end and property `foo' of each extent."
  (let (found)
    (mapcar '(lambda (n)
               (undo-boundary)
               (delete-region from to)
               (undo-boundary)
               (primitive-undo 1 (cdr buffer-undo-list)))
            '(1 2))
    (map-extents '(lambda (extent data)
                    (setq found (cons (list (extent-start-position extent) (extent-end-position extent)
                                            (extent-property extent 'foo))
                                      found))
                    nil))
    (nreverse found)))

(check "restored text has its old properties, and extents around it are not duplicated"
       '(((4 6 bold)) ((1 6 bold)) ((4 6 bold)) ((3 9 bold)))
       (list (in-new-buffer (insert "ab cd") (put-text-property 4 6 'foo 'bold) (undone-deletion 1 4))
             (in-new-buffer (insert "ab cd") (put-text-property 1 6 'foo 'bold) (undone-deletion 1 4))
             (in-new-buffer (insert "ab cdef") (put-text-property 4 6 'foo 'bold) (undone-deletion 6 8))
             (in-new-buffer
              (insert "abcdefghij")
              (let ((extent (make-extent 3 9)))
                (set-extent-property extent 'duplicable t)
                (set-extent-property extent 'foo 'bold))
              (undone-deletion 5 7))))

(check "text outside of the accessible region is not undone"
       '(error "Changes to be undone are outside visible portion of buffer")
       (in-new-buffer
        (insert "abcdefgh")
        (narrow-to-region 5 8)
        (condition-case error (primitive-undo 1 '((1 . 4))) (error error))))

(check "a read-only buffer is not changed by undoing" 'buffer-read-only
       (in-new-buffer
        (insert "abc")
        (setq buffer-read-only t)
        (condition-case error (primitive-undo 1 buffer-undo-list) (error (car error)))))

(defun kept-by-a-collection (sizes)
  "Return the sizes of the deletions that stay recorded, if each of SIZES was one command."
  (in-new-buffer
   (setq buffer-undo-list
         (apply 'append (mapcar '(lambda (size) (list nil (cons (make-string size ?x) 1))) sizes)))
   (garbage-collect)
   (delq nil (mapcar '(lambda (entry) (if entry (length (car entry)))) buffer-undo-list))))

(check "a collection drops the records of old commands, but never those of the last one"
       '((40000) (15000 10000) (15000) (10 10))
       (mapcar 'kept-by-a-collection
               '((40000 10 10) (15000 10000 10) (15000 20000 10) (10 10))))

(check "a collection accepts a circular list" t
       (in-new-buffer
        (let ((list (list 1 2 nil 3)))
          (setcdr (nthcdr 3 list) list)
          (setq buffer-undo-list list)
          (garbage-collect)
          (prog1 (eq buffer-undo-list (nthcdr 4 list))
            (setq buffer-undo-list t)))))

(check "undo records do not fill the memory" nil
       (let ((undo-threshold 4000000) (undo-high-threshold 16000000) (text (make-string 500000 ?x)) (n 500) buffers)
         (save-excursion
           (prog1 (condition-case error
                      (while (> n 0)
                        (if (= (% n 10) 0)
                            (setq buffers (cons (set-buffer (get-buffer-create (format "undo %d" n))) buffers)))
                        (insert text)
                        (undo-boundary)
                        (delete-region 1 (point-max))
                        (undo-boundary)
                        (setq n (1- n)))
                    (error error))
             (mapcar 'kill-buffer buffers)))))

;; ---- Random changes, undone

(defvar seed 1)
(defun pick (limit)
  (setq seed (logand (+ (* seed 5129) 12345) 134217727))
  (% (/ seed 64) limit))

(defun characters-with-properties ()
  (let ((place (point-max)) result)
    (while (> place 1)
      (setq place (1- place)
            result (cons (list (char-after place) (get-text-property place 'foo) (get-text-property place 'bar))
                         result)))
    result))

(defun undone-difference (changes)
  "Make random CHANGES and undo them all. Return nil if this restores the text and its properties."
  (in-new-buffer
   (insert "abcdefghijklmnop")
   (mapcar '(lambda (property) (put-text-property (1+ (pick 17)) (1+ (pick 17)) property (1+ (pick 3))))
           '(foo bar foo bar))
   (setq buffer-undo-list nil)
   (let ((before (characters-with-properties)) (start seed) rest)
     (while (> changes 0)
       (goto-char (1+ (pick (point-max))))
       (if (= (pick 3) 0) (insert "XY") (delete-region (point) (1+ (pick (point-max)))))
       (undo-boundary)
       (setq changes (1- changes)))
     (setq rest buffer-undo-list)
     (while rest (setq rest (primitive-undo 1 rest)))
     (if (equal before (characters-with-properties)) nil (list start before (characters-with-properties))))))

(check "undoing everything restores the text and its properties" nil
       (let ((rounds (if collecting 10 300)) difference)
         (while (and (> rounds 0) (null difference))
           (setq difference (undone-difference 6) rounds (1- rounds)))
         difference))
