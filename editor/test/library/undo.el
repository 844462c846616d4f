;; Taking back changes, also where a program writes meanwhile.

(edits "undoing"
       ("a|" (progn (setq buffer-undo-list nil) (insert "b") (undo-boundary) (insert "c") (undo-boundary) (undo 1)) "ab|")
       ("a|" (progn (setq buffer-undo-list nil) (insert "b") (undo-boundary) (undo 1) (undo-boundary) (undo 1)) "a|b")
       ("a|" (progn (setq buffer-undo-list nil) (insert "b") (undo-boundary) (undo 1) (undo-boundary)
                    (let ((last-command this-command)) (undo 1) (setq last-command this-command) (undo 1)))
        "a|")
       ("a b c|" (progn (setq buffer-undo-list nil) (transpose-regions 1 2 5 6) (undo-boundary) (narrow-to-region 1 3)
                        (condition-case nil (undo 1) (error (widen) (insert "!"))))
        "c !|b a"))

(defun undone-in-little-memory-p (free change)
  "Say whether undoing CHANGE brings back all letters where only FREE times 10 KB are left."
  (let ((text (make-string 200000 ?a)) hog)
    (save-excursion
      (set-buffer (get-buffer-create "undo"))
      (insert text)
      (undo-boundary)
      (goto-char 1)
      (eval change)
      (condition-case nil (while t (setq hog (cons (make-vector 2500 0) hog))) (error nil))
      (setq hog (nthcdr free hog))
      (garbage-collect)
      (undo 1)
      (setq hog nil)
      (garbage-collect)
      (prog1 (string= (buffer-string) text)
        (kill-buffer (current-buffer))))))
(check "a large change is undone as a whole also where there is no memory for recording that" '(t t)
       (list (undone-in-little-memory-p 0 '(while (search-forward "a" nil t) (replace-match "xy")))
             (undone-in-little-memory-p 600 '(while (not (eobp)) (delete-char 1)))))

(check "a word that was put into capitals is there again at once, also when the text was saved meanwhile" "one\n"
       (in-folder
        (put-file "f" "one\n")
        (find-file "f")
        (upcase-region 1 4)
        (set-visited-file-modtime '(1 . 1))
        (undo-boundary)
        (undo 1)
        (prog1 (buffer-string)
          (set-buffer-modified-p nil)
          (kill-buffer (current-buffer)))))

(check "what one command has undone is there again at once, also when the text was saved before and after" "a\nb\n"
       (in-folder
        (find-file "f")
        (dolist (step '((insert "a\n") (save-buffer) (insert "b\n") (undo 2) (save-buffer) (undo 1)))
          (undo-boundary)
          (setq last-command nil)
          (eval step))
        (prog1 (buffer-string)
          (set-buffer-modified-p nil)
          (kill-buffer (current-buffer)))))

;; ---- Among the changes of a program

(defun do-as-program (form)
  "Evaluate FORM as programs do that write: between two commands, wherever the user is."
  (let (done)
    (add-async-timeout 0.001 (lambda (ignored) (save-excursion (eval form)) (setq done t)) nil)
    (while (not done))))

(defun text-after (text steps)
  "Return what becomes of TEXT, and whether it is modified.
Each of STEPS is a form for a command of the user, (program FORM), or how often to undo."
  (save-excursion
    (set-buffer (get-buffer-create "undo"))
    (let ((buffer-undo-list t)) (erase-buffer) (insert text))
    (setq buffer-undo-list nil)
    (set-buffer-modified-p nil)
    (dolist (step steps)
      (cond ((eq (car-safe step) 'program) (do-as-program (cadr step)))
            (t (undo-boundary)
               (if (integerp step)
                   (while (>= (setq step (1- step)) 0)
                     (undo 1)
                     (setq last-command 'undo))
                 (setq last-command nil)
                 (eval step)))))
    (prog1 (list (buffer-string) (buffer-modified-p))
      (kill-buffer (current-buffer)))))

(dolist (row '(("what it has written stays, and the text is not taken for the saved one"
                "abc" ((insert "X") (program (progn (goto-char 1) (insert "1"))) (insert "Y") 2) ("1abc" t))
               ("also within the user's words"
                "abc" ((insert "XYZ") (program (progn (goto-char 5) (insert "1"))) 1) ("abc1" t))
               ("a second undo finds its place, too"
                "abc" ((delete-region 2 3) (delete-region 1 2) 1 (program (progn (goto-char 1) (insert "1"))) 1) ("1abc" t))
               ("and so does the one that takes back both"
                "abc" ((delete-region 2 3) (program (progn (goto-char 1) (insert "1"))) 1 (insert "X") 2) ("1ac" t))
               ("what it has deleted does not come back"
                "abcd" ((insert "X") (program (delete-region 2 4)) 1) ("ad" t))
               ("nor does it keep older changes from being undone"
                "abcd" ((upcase-region 1 5) (program (progn (goto-char 3) (insert "1"))) 1) ("1abcd" t))
               ("but those before it can't be undone where it has deleted on both sides of a change"
                "abcd" ((insert "X") (delete-region 3 4) (program (delete-region 2 4)) 2) ("acX" t))
               ("places are right, too, where it has replaced the user's text"
                "abcdefgh" ((delete-region 7 8)
                            (progn (goto-char 4) (insert "X"))
                            (program (progn (delete-region 4 5) (goto-char 4) (insert "12")))
                            (program (progn (goto-char 8) (insert "3")))
                            2)
                ("abc12de3fgh" t))
               ("without its changes, the text is the saved one again"
                "abc" ((insert "X") 1) ("abc" nil))))
  (check-value (format "undoing where a program writes: %s" (car row)) (nth 3 row) (text-after (nth 1 row) (nth 2 row))))


(defun change-at-random ()
  "Insert two letters somewhere, or delete up to three."
  (let ((place (1+ (random (1+ (buffer-size))))))
    (goto-char place)
    (if (= (random 2) 0)
        (insert "XY")
      (delete-region place (min (point-max) (+ place 1 (random 3)))))))

(defun letters-of (text test)
  "Return the letters of TEXT for which TEST returns non-nil."
  (mapconcat (lambda (letter) (if (funcall test letter) (char-to-string letter))) text ""))

(check "what a program has written stays also when the collector has forgotten a part of the later changes" "1"
       (let ((undo-threshold 100) (undo-high-threshold 200))
         (letters-of (car (text-after "" '((program (insert "1"))
                                           (insert (make-string 500 ?X))
                                           (insert (make-string 500 ?Y))
                                           1
                                           (program (garbage-collect))
                                           2)))
                     (lambda (letter) (eq letter ?1)))))

(check "undoing finds its places also among those of very many changes"
       '("abc" 49999 nil)
       (let ((text (car (text-after "abc"
                                    '((progn (goto-char 2) (insert "X"))
                                      (program (while (< (buffer-size) 50000)
                                                 (goto-char (1+ (random (buffer-size))))
                                                 (insert "1")))
                                      (progn (goto-char 20000) (insert "Y"))
                                      2)))))
         (list (letters-of text (lambda (letter) (>= letter ?a))) (length text) (string-match "[XY]" text))))

(check "whatever the user has changed, in the end all other letters are there, and what the program has written" nil
       (let ((sessions 50) steps wrong)
         (while (and (null wrong) (> sessions 0))
           (setq steps '(30)
                 sessions (1- sessions))
           (while (< (length steps) 20)
             (push (nth (random 3) '((change-at-random)
                                     1
                                     (program (progn (goto-char (1+ (random (1+ (buffer-size))))) (insert "1")))))
                   steps))
           (let ((left (car (text-after "abcdefghij" steps))))
             (if (not (and (string= (letters-of left (lambda (letter) (>= letter ?A))) "abcdefghij")
                           (= (- (length left) 10) (length (delq nil (mapcar (lambda (step) (eq (car-safe step) 'program)) steps))))))
                 (setq wrong (list steps left)))))
         wrong))
