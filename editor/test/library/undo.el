;; The undo command, also when programs change the text.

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
  "Return t if undoing CHANGE restores the text when only FREE times 10 KB of memory are free."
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
(check "a large change is undone completely, even without memory for recording that" '(t t)
       (list (undone-in-little-memory-p 0 '(while (search-forward "a" nil t) (replace-match "xy")))
             (undone-in-little-memory-p 600 '(while (not (eobp)) (delete-char 1)))))

(check "one undo restores a word in capitals, even if the text was saved after the change" "one\n"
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

(check "one undo reverts an undo of several changes, even if the text was saved before and after it" "a\nb\n"
       (in-folder
        (find-file "f")
        (dolist (step '((insert "a\n") (save-buffer) (insert "b\n") (undo 2) (save-buffer) (undo 1)))
          (undo-boundary)
          (setq last-command nil)
          (eval step))
        (prog1 (buffer-string)
          (set-buffer-modified-p nil)
          (kill-buffer (current-buffer)))))

;; ---- With changes by programs

(defun do-as-program (form)
  "Evaluate FORM like a program that writes between two commands, and keep point."
  (let (done)
    (add-async-timeout 0.001 (lambda (ignored) (save-excursion (eval form)) (setq done t)) nil)
    (while (not done))))

(defun text-after (text steps)
  "Return what STEPS make of TEXT, and whether it is modified.
Each step is a command of the user, (program FORM), or a number of undo commands."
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

(dolist (row '(("its text stays, and the buffer is still modified"
                "abc" ((insert "X") (program (progn (goto-char 1) (insert "1"))) (insert "Y") 2) ("1abc" t))
               ("its text splits the user's text"
                "abc" ((insert "XYZ") (program (progn (goto-char 5) (insert "1"))) 1) ("abc1" t))
               ("it writes between two undo commands"
                "abc" ((delete-region 2 3) (delete-region 1 2) 1 (program (progn (goto-char 1) (insert "1"))) 1) ("1abc" t))
               ("it writes before an undo that is undone itself"
                "abc" ((delete-region 2 3) (program (progn (goto-char 1) (insert "1"))) 1 (insert "X") 2) ("1ac" t))
               ("text that it has deleted stays deleted"
                "abcd" ((insert "X") (program (delete-region 2 4)) 1) ("ad" t))
               ("it writes into text whose case was changed"
                "abcd" ((upcase-region 1 5) (program (progn (goto-char 3) (insert "1"))) 1) ("1abcd" t))
               ("if it deletes text on both sides of a change, older changes can't be undone"
                "abcd" ((insert "X") (delete-region 3 4) (program (delete-region 2 4)) 2) ("acX" t))
               ("it replaces the user's text"
                "abcdefgh" ((delete-region 7 8)
                            (progn (goto-char 4) (insert "X"))
                            (program (progn (delete-region 4 5) (goto-char 4) (insert "12")))
                            (program (progn (goto-char 8) (insert "3")))
                            2)
                ("abc12de3fgh" t))
               ("without it, undoing restores the unmodified state"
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

(check "a program's text stays even if the collector has dropped records" "1"
       (let ((undo-threshold 100) (undo-high-threshold 200))
         (letters-of (car (text-after "" '((program (insert "1"))
                                           (insert (make-string 500 ?X))
                                           (insert (make-string 500 ?Y))
                                           1
                                           (program (garbage-collect))
                                           2)))
                     (lambda (letter) (eq letter ?1)))))

(check "undoing finds its positions after very many changes by a program"
       '("abc" 49999 nil)
       (let ((text (car (text-after "abc"
                                    '((progn (goto-char 2) (insert "X"))
                                      (program (while (< (buffer-size) 50000)
                                                 (goto-char (1+ (random (buffer-size))))
                                                 (insert "1")))
                                      (progn (goto-char 20000) (insert "Y"))
                                      2)))))
         (list (letters-of text (lambda (letter) (>= letter ?a))) (length text) (string-match "[XY]" text))))

(check "after random changes, undoing restores the original text and keeps the program's" nil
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
