;; What buffer-undo-list records, and undoing it.

(defmacro in-new-buffer (&rest body)
  (list 'save-excursion
        '(set-buffer (get-buffer-create "undo"))
        (list 'unwind-protect (cons 'progn body) '(kill-buffer "undo"))))

(check "insertions in a row are one record, behind the time of the unmodified file"
       '((1 . 4) (t 0 . 0))
       (in-new-buffer (insert "a") (insert "b") (insert "c") buffer-undo-list))

(check "a deletion tells on which side point was" '(("b" . 2) ("c" . -3) (1 . 5) (t 0 . 0))
       (in-new-buffer
        (insert "abcd")
        (goto-char 4)
        (delete-region 3 4)
        (goto-char 1)
        (delete-region 2 3)
        buffer-undo-list))

(check "boundaries do not pile up" '(nil (1 . 2) (t 0 . 0))
       (in-new-buffer (insert "a") (undo-boundary) (undo-boundary) buffer-undo-list))

(check "undoing brings back text, point and the unmodified state, and can be undone"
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
  "The sizes of deleted texts that stay recorded when each of SIZES was one command."
  (in-new-buffer
   (setq buffer-undo-list
         (apply 'append (mapcar '(lambda (size) (list nil (cons (make-string size ?x) 1))) sizes)))
   (garbage-collect)
   (delq nil (mapcar '(lambda (entry) (if entry (length (car entry)))) buffer-undo-list))))

(check "a collection forgets old commands, but never the last one"
       '((40000) (15000 10000) (15000) (10 10))
       (mapcar 'kept-by-a-collection
               '((40000 10 10) (15000 10000 10) (15000 20000 10) (10 10))))
