;; Point, the mark, the region, narrowing, and saving them.

(check "point stays in the accessible region" '(1 4 3 (wrong-type-argument integer-or-marker-p "a"))
       (in-text "abc"
         (list (progn (goto-char 0) (point)) (progn (goto-char 1000) (point))
               (progn (goto-char (copy-marker 3)) (point))
               (condition-case e (goto-char "a") (error e)))))

(check "characters next to a position"
       '((?b ?a ?b ?a) (0 nil ?c ?c) (?a nil nil) nil nil)
       (in-text "abc"
         (goto-char 2)
         (let ((inside (list (following-char) (preceding-char) (char-after) (char-before))))
           (goto-char 4)
           (list inside
                 (list (following-char) (char-after) (char-before) (preceding-char))
                 (list (char-after 1) (char-before 1) (char-after 4))
                 (char-after 1000) (char-before 0)))))

(check "beginnings and ends of lines and of the buffer"
       '((1 t nil t nil) (2 nil nil nil t) (3 nil nil t nil) (4 nil t nil t))
       (in-text "a\nb"
         (mapcar '(lambda (p) (goto-char p) (list p (bobp) (eobp) (bolp) (eolp))) '(1 2 3 4))))

(check "narrowing takes positions of the whole text, in any order, and moves point into it"
       '((2 4 2 3 t nil) (5 6 5) (1 6 5 5))
       (in-text "abcde"
         (goto-char 1)
         (narrow-to-region 4 2)
         (let ((first (list (point-min) (point-max) (point) (marker-position (copy-marker 3)) (bobp)
                            (eobp)))
               second)
           (narrow-to-region 5 6)
           (setq second (list (point-min) (marker-position (point-max-marker)) (point)))
           (widen)
           (list first second (list (point-min) (point-max) (point) (buffer-size))))))

(check "save-restriction keeps its distance from both ends, and widens when the text has gone"
       '((2 8) (1 1))
       (in-text "abcdef"
         (narrow-to-region 2 5)
         (list (progn (save-restriction (widen) (goto-char 3) (insert "XYZ"))
                      (list (point-min) (point-max)))
               (progn (save-restriction (widen) (delete-region 1 (point-max)))
                      (list (point-min) (point-max))))))

(check "save-excursion restores buffer, point and mark, also after an error"
       '("in-text" 4 2)
       (in-text "abcd"
         (goto-char 3)
         (set-marker (mark-marker t) 2)
         (condition-case nil
             (save-excursion
               (goto-char 1)
               (insert "X")
               (set-marker (mark-marker t) nil)
               (set-buffer "*scratch*")
               (error "out"))
           (error nil))
         (list (buffer-name) (point) (1- (marker-position (mark-marker t))))))

(check "save-excursion accepts that its buffer is killed" '("*scratch*" t)
       (let (inside)
         (save-excursion
           (set-buffer (get-buffer-create "short-lived"))
           (save-restriction
             (save-excursion
               (kill-buffer "short-lived")
               (setq inside (buffer-name (set-buffer "*scratch*")))))
           (list inside (equal (buffer-name) inside)))))

(check "the region, from the mark and point in either order"
       '((error "There is no region now") (2 4) (2 4))
       (in-text "abcde"
         (list (condition-case e (region-beginning) (error e))
               (progn (set-marker (mark-marker t) 2) (goto-char 4)
                      (list (region-beginning) (region-end)))
               (progn (set-marker (mark-marker t) 4) (goto-char 2)
                      (list (region-beginning) (region-end))))))

(check "mark-marker returns the mark of an inactive region only on request" '(nil t t)
       (list (mark-marker) (markerp (mark-marker t))
             (let ((zquill-regions nil)) (markerp (mark-marker)))))
