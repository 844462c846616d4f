;;; font-lock.el --- faces for comments, strings and keywords

;; The syntax table defines comments and strings, the major mode defines keywords.
;; Before the screen is redrawn, changed lines get new faces. If the change begins or ends a comment or string that
;; reaches further, the lines after the change get new faces, too.

(dolist (entry '((font-lock-comment-face "comments" "firebrick" "salmon" "red" dim)
                 (font-lock-string-face "strings" "dark green" "light green" "green" nil)
                 (font-lock-keyword-face "keywords" "blue" "light sky blue" "magenta" highlight)
                 (font-lock-function-name-face "names where they are defined" "dark cyan" "cyan" "cyan" highlight)))
  (let ((face (make-face (car entry) (nth 1 entry))))
    (when (valid-specifier-tag-p 'x)
      (set-face-property face 'foreground (nth 2 entry) nil '(x color))
      (push (list (car entry) 'foreground (nth 2 entry) (nth 3 entry)) colors-by-background))
    ;; A terminal has only eight colours, and its background may be white or black: use colours that suit both.
    (when (valid-specifier-tag-p 'tty)
      (set-face-property face 'foreground (nth 4 entry) nil '(tty color))
      (if (nth 5 entry) (set-face-property face (nth 5 entry) t nil '(tty mono))))))

(defvar font-lock-keywords nil
  "What gets a face in this mode besides comments and strings: ((REGEXP GROUP FACE) ...).
Matches next to a character with symbol syntax, such as `_' or by default `=', get none.")
(make-variable-buffer-local 'font-lock-keywords)

(defvar font-lock-mode nil
  "Non-nil while this buffer shows comments, strings and keywords in faces.")
(make-variable-buffer-local 'font-lock-mode)

(defvar font-lock-maximum-size 400000
  "*Buffers with more characters get no faces when their mode begins.")

(defun font-lock-mode (&optional argument)
  "Toggle faces for comments, strings and keywords. A positive prefix argument turns them on."
  (interactive "P")
  (setq font-lock-mode (mode-after-toggle font-lock-mode argument))
  (if font-lock-mode
      (progn (add-hook 'after-change-functions 'font-lock-after-change nil t)
             (font-lock-fontify (point-min) (point-max)))
    (remove-hook 'after-change-functions 'font-lock-after-change t)
    (font-lock-quietly (lambda () (put-nonduplicable-text-property (point-min) (point-max) 'face nil)))))

(defun font-lock-end ()
  "Remove the faces before another major mode begins."
  (if font-lock-mode (font-lock-mode 0)))
(add-hook 'change-major-mode-hook 'font-lock-end)

(defun font-lock-begin ()
  "Show faces in the current buffer, unless it is too large for that or this is batch mode."
  (if (and (not (noninteractive)) (<= (buffer-size) font-lock-maximum-size))
      (font-lock-mode 1)))

(defun font-lock-quietly (function)
  "Call FUNCTION, which changes faces, without marking the buffer as modified or recording anything for undo."
  (let ((modified (buffer-modified-p))
        (buffer-undo-list t)
        (inhibit-read-only t))
    (save-excursion
      (save-match-data (funcall function)))
    (if (not modified) (set-buffer-modified-p nil))))

(defun font-lock-in-symbol-p (position)
  "Say whether the character before POSITION, such as an underscore, joins words to a longer name."
  (let ((character (char-before position)))
    (and character (eq (char-syntax character) ?_))))

(defun font-lock-fontify (start end)
  "Put faces on the comments, strings and keywords between START and END."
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
       (while (let (case-fold-search) (re-search-forward (car keyword) end t))
         (let ((from (match-beginning (nth 1 keyword))) (to (match-end (nth 1 keyword))))
           (if (and from
                    (null (get-text-property from 'face))
                    (not (font-lock-in-symbol-p from))
                    (not (font-lock-in-symbol-p (1+ to))))
               (put-nonduplicable-text-property from to 'face (nth 2 keyword)))))))))

(defvar font-lock-changes nil
  "The changed parts of buffers whose faces are not up to date: ((BUFFER START . END) ...), with markers.")

(defun font-lock-after-change (start end old-length)
  "Add the new text between START and END to `font-lock-changes'."
  (let ((known (cdr (assq (current-buffer) font-lock-changes))))
    (if (null known)
        (push (cons (current-buffer) (cons (copy-marker start) (copy-marker end t))) font-lock-changes)
      (if (< start (car known)) (set-marker (car known) start))
      (if (> end (cdr known)) (set-marker (cdr known) end)))))

(defun font-lock-show-changes ()
  "Bring the faces of the changed text up to date in all buffers."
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

(defun font-lock-show-change (start end)
  "Renew the faces of the lines from START to END and of 20 lines after them. Continue while the next faces are wrong."
  (let ((from (save-excursion (goto-char start) (point-at-bol)))
        (to (save-excursion (goto-char end) (forward-line 20) (point))))
    (font-lock-fontify from to)
    (while (and (< to (point-max)) (font-lock-differs-p to))
      (setq from to
            to (save-excursion (goto-char from) (forward-line 20) (point)))
      (font-lock-fontify from to))))

(defun font-lock-differs-p (position)
  "Say whether the face at POSITION is wrong: that of a comment or string outside of one, or the other way round.
If comments begin at POSITION, look behind them: they have the same face inside another comment."
  (setq position (save-excursion (goto-char position) (forward-comment (buffer-size)) (point-at-bol)))
  (let ((shown (cdr (assq (get-text-property position 'face)
                          '((font-lock-string-face . string) (font-lock-comment-face . comment)))))
        (begins (font-lock-context position)))
    (not (or (eq shown begins)
             ;; At the start of a string or comment, the context is still nil: check it again after the delimiter.
             (and (null begins) (eq shown (font-lock-context (min (+ position 2) (point-max)))))))))

(defun font-lock-context (position)
  "Return `string', `comment' or nil: what POSITION is in."
  (save-excursion
    (goto-char position)
    (let ((context (buffer-syntactic-context)))
      (if (eq context 'block-comment) 'comment context))))
