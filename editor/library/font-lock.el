;;; font-lock.el --- comments, strings and keywords in faces of their own

;; What a place is, a comment or a string, the syntax table tells; what counts as a keyword, the major mode.
;; Changes are shown before the screen is drawn again, all of a buffer in one pass: in their lines, and in those behind
;; them as far as they have become something else.

(dolist (entry '((font-lock-comment-face "comments" "firebrick" "salmon" "red" dim)
                 (font-lock-string-face "strings" "dark green" "light green" "green" nil)
                 (font-lock-keyword-face "keywords" "blue" "light sky blue" "magenta" highlight)
                 (font-lock-function-name-face "names where they are defined" "dark cyan" "cyan" "cyan" highlight)))
  (let ((face (make-face (car entry) (nth 1 entry))))
    (when (valid-specifier-tag-p 'x)
      (set-face-property face 'foreground (nth 2 entry) nil '(x color))
      (push (list (car entry) 'foreground (nth 2 entry) (nth 3 entry)) colors-by-background))
    ;; A terminal has eight colours, on white or on black.
    (when (valid-specifier-tag-p 'tty)
      (set-face-property face 'foreground (nth 4 entry) nil '(tty color))
      (if (nth 5 entry) (set-face-property face (nth 5 entry) t nil '(tty mono))))))

(defvar font-lock-keywords nil
  "What is shown in this mode beside comments and strings: ((REGEXP GROUP FACE) ...).")
(make-variable-buffer-local 'font-lock-keywords)

(defvar font-lock-mode nil
  "Non-nil while this buffer shows comments, strings and keywords in faces.")
(make-variable-buffer-local 'font-lock-mode)

(defvar font-lock-maximum-size 400000
  "*Buffers with more characters are left as they are when their mode begins.")

(defun font-lock-mode (&optional argument)
  "Begin or end to show comments, strings and keywords in faces; with a prefix argument, begin if positive."
  (interactive "P")
  (setq font-lock-mode (mode-after-toggle font-lock-mode argument))
  (if font-lock-mode
      (progn (add-hook 'after-change-functions 'font-lock-after-change nil t)
             (font-lock-fontify (point-min) (point-max)))
    (remove-hook 'after-change-functions 'font-lock-after-change t)
    (font-lock-quietly (lambda () (put-nonduplicable-text-property (point-min) (point-max) 'face nil)))))

(defun font-lock-end ()
  "Take away the faces, which the next major mode does not know."
  (if font-lock-mode (font-lock-mode 0)))
(add-hook 'change-major-mode-hook 'font-lock-end)

(defun font-lock-begin ()
  "Show faces in the current buffer, unless it is too large for that or nobody sees them."
  (if (and (not (noninteractive)) (<= (buffer-size) font-lock-maximum-size))
      (font-lock-mode 1)))

(defun font-lock-quietly (function)
  "Call FUNCTION, which changes faces; for the buffer's user nothing has changed."
  (let ((modified (buffer-modified-p))
        (buffer-undo-list t)
        (inhibit-read-only t))
    (save-excursion
      (save-match-data (funcall function)))
    (if (not modified) (set-buffer-modified-p nil))))

(defun font-lock-in-symbol-p (position)
  "Say whether the character before POSITION, such as an underscore, makes words parts of a longer name."
  (let ((character (char-before position)))
    (and character (eq (char-syntax character) ?_))))

(defun font-lock-fontify (start end)
  "Show the text between START and END as what it is."
  (font-lock-quietly
   (lambda ()
     (put-nonduplicable-text-property start end 'face nil)
     (syntactically-sectionize
      (lambda (from to context depth)
        (put-nonduplicable-text-property
         from to 'face (if (eq context 'string) 'font-lock-string-face 'font-lock-comment-face)))
      start end)
     (dolist (keyword font-lock-keywords)
       (goto-char start)
       (while (re-search-forward (car keyword) end t)
         (let ((from (match-beginning (nth 1 keyword))) (to (match-end (nth 1 keyword))))
           (if (and from
                    (null (get-text-property from 'face))
                    (not (font-lock-in-symbol-p from))
                    (not (font-lock-in-symbol-p (1+ to))))
               (put-nonduplicable-text-property from to 'face (nth 2 keyword)))))))))

(defvar font-lock-changes nil
  "Where buffers have changed since their text was last shown as what it is: ((BUFFER START . END) ...), with markers.")

(defun font-lock-after-change (start end old-length)
  "Remember that the text between START and END is new."
  (let ((known (cdr (assq (current-buffer) font-lock-changes))))
    (if (null known)
        (push (cons (current-buffer) (cons (copy-marker start) (copy-marker end t))) font-lock-changes)
      (if (< start (car known)) (set-marker (car known) start))
      (if (> end (cdr known)) (set-marker (cdr known) end)))))

(defun font-lock-show-changes ()
  "Show in all buffers what the changed text has become."
  (while font-lock-changes
    (let* ((change (pop font-lock-changes)) (start (nth 1 change)) (end (cddr change)))
      (when (buffer-live-p (car change))
        (save-excursion
          (set-buffer (car change))
          (save-restriction
            (widen)
            (if font-lock-mode (font-lock-show-change start end)))))
      (set-marker start nil)
      (set-marker end nil))))

(add-hook 'pre-idle-hook 'font-lock-show-changes)

(defconst font-lock-reach 1000
  "How much of a line on either side of a change is shown anew; the rest of a long one is only if it has to.")

(defun font-lock-line-start (position)
  "Return where the line of POSITION begins, or a word before it that is near enough."
  (save-excursion
    (goto-char position)
    (let ((start (point-at-bol)))
      (goto-char (max start (- position font-lock-reach)))
      (if (> (point) start) (re-search-backward "\\<" start 'move))
      (point))))

(defun font-lock-line-end (position)
  "Return where the line behind POSITION begins, or a word behind it that is far enough.
That word is shown as code: if it still is, so is what follows, while one string may have become part of another."
  (save-excursion
    (goto-char position)
    (let ((end (progn (forward-line 1) (point))))
      (goto-char (min end (+ position font-lock-reach)))
      (if (< (point) end) (re-search-forward "\\<" end 'move))
      (while (and (< (point) end)
                  (memq (get-text-property (point) 'face) '(font-lock-string-face font-lock-comment-face)))
        (goto-char (next-single-property-change (point) 'face nil end))
        (re-search-forward "\\<" end 'move))
      (point))))

(defun font-lock-show-change (start end)
  "Show what the text between START and END has become, and the text behind it that is something else now."
  (let ((from (font-lock-line-start start))
        (to (font-lock-line-end (if (font-lock-only-words-p start end) end (font-lock-lines-below end)))))
    (font-lock-fontify from to)
    (while (and (< to (point-max)) (font-lock-differs-p to))
      (setq from to
            to (save-excursion (goto-char from) (forward-line 20) (point)))
      (font-lock-fontify from to))))

(defun font-lock-only-words-p (start end)
  "Say whether the text between START and END is part of words, so that nothing behind it has become something else."
  (save-excursion
    (goto-char start)
    (and (< start end) (progn (skip-chars-forward "a-zA-Z0-9_ " end) (= (point) end)))))

(defun font-lock-lines-below (position)
  "Return where the lines end that are likely to be seen below POSITION."
  (save-excursion
    (goto-char position)
    (forward-line 20)
    (min (point) (+ position font-lock-reach))))

(defun font-lock-differs-p (position)
  "Say whether the text at POSITION is in a string or comment and does not look so, or the other way round."
  (let ((shown (font-lock-shown position)) (begins (font-lock-context position)))
    (cond ((eq (char-syntax (char-after position)) ?\") ; it looks like code, whether a string ends or begins there
           (not (eq (font-lock-shown (1+ position)) (font-lock-context (1+ position)))))
          ((not (eq shown begins))
           ;; It may also begin there; a comment with two signs.
           (or begins
               (not (eq shown (font-lock-context (min (+ position (if (eq shown 'string) 1 2)) (point-max)))))))
          ;; One that began here may have ended earlier; what only goes on here ends where it did.
          ((and begins (not (memq (char-syntax (char-after position)) '(?\  ?w ?_ ?>))))
           (let ((end (next-single-property-change position 'face nil (point-max))))
             (and (< end (point-max))
                  (eq begins (font-lock-context (1+ end)))))))))

(defun font-lock-shown (position)
  "Return `string', `comment' or nil: what the text at POSITION looks like."
  (cdr (assq (get-text-property position 'face)
             '((font-lock-string-face . string) (font-lock-comment-face . comment)))))

(defun font-lock-context (position)
  "Return `string', `comment' or nil: what POSITION is in."
  (save-excursion
    (goto-char position)
    (let ((context (buffer-syntactic-context)))
      (if (eq context 'block-comment) 'comment context))))
