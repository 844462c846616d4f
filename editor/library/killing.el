;;; killing.el --- killing and yanking text

(defvar kill-ring nil
  "Killed texts, the newest first.")

(defvar kill-ring-max 60
  "*How many killed texts are remembered.")

(defvar kill-ring-yank-pointer nil
  "The tail of `kill-ring' whose first text is the next one to be yanked.")

(defvar interprogram-cut-function nil
  "Nil, or a function that is called with each killed text, to offer it to other programs.")

(defvar interprogram-paste-function nil
  "Nil, or a function that returns the text that another program offers, or nil if the last kill is newer.")

(defun kill-new (text)
  "Make TEXT the newest killed text."
  (push text kill-ring)
  (if (> (length kill-ring) kill-ring-max)
      (setcdr (nthcdr (1- kill-ring-max) kill-ring) nil))
  (setq kill-ring-yank-pointer kill-ring)
  (if interprogram-cut-function
      (funcall interprogram-cut-function text)))

(defun kill-append (text before)
  "Add TEXT to the end of the newest killed text, or with BEFORE to its beginning."
  (kill-new (if before
                (concat text (pop kill-ring))
              (concat (pop kill-ring) text))))

(defun current-kill (steps &optional stay)
  "Return the text that is STEPS after `kill-ring-yank-pointer' in `kill-ring'. Move the pointer there unless STAY."
  (let ((offered (and (= steps 0) interprogram-paste-function (funcall interprogram-paste-function))))
    (if offered (let (interprogram-cut-function) (kill-new offered))) ; without sending it back
    (if (null kill-ring) (error "Kill ring is empty"))
    (let* ((length (length kill-ring))
           (index (- length (length kill-ring-yank-pointer)))
           (tail (nthcdr (mod (+ index steps) length) kill-ring)))
      (unless stay (setq kill-ring-yank-pointer tail))
      (car tail))))

;; ---- Killing

(defun copy-region-as-kill (start end)
  "Add the text between START and END to the killed texts, but leave it in the buffer.
Consecutive kills make one text. An empty region is ignored."
  (interactive "r")
  (unless (= start end)
    (let ((text (buffer-substring start end)))
      (if (eq last-command 'kill-region)
          (kill-append text (< end start))
        (kill-new text)))
    (setq this-command 'kill-region)))

(defun kill-ring-save (start end)
  "Copy the text between START and END: add it to the killed texts, but leave it in the buffer."
  (interactive "r")
  (copy-region-as-kill start end)
  (setq this-command 'kill-ring-save))

(defun kill-region (start end)
  "Kill the text between START and END. \\[yank] inserts it again.
Read-only text stays where it is, but can be yanked, too."
  (interactive "r")
  (copy-region-as-kill start end)
  (delete-region start end))

(defun kill-line (&optional count)
  "Kill the rest of the line. If that has only blanks, kill the newline, too.
With a prefix argument, kill that many lines, backward if it is negative."
  (interactive "P")
  (kill-region (point)
               (save-excursion
                 (cond (count (forward-line (prefix-numeric-value count)))
                       ((eobp) (signal 'end-of-buffer nil))
                       ((looking-at "[ \t]*$") (forward-line 1))
                       (t (end-of-line)))
                 (point))))

(defun kill-word (count)
  "Kill the text up to the end of the COUNTth word from here."
  (interactive "p")
  (kill-region (point) (save-excursion (forward-word count) (point))))

(defun backward-kill-word (count)
  "Kill the text back to the beginning of the COUNTth word from here."
  (interactive "p")
  (kill-word (- count)))

(defun kill-sexp (count)
  "Kill the next COUNT balanced expressions."
  (interactive "p")
  (kill-region (point) (save-excursion (forward-sexp count) (point))))

(defun kill-forward-chars (count)
  "Kill the next COUNT characters."
  (let ((end (+ (point) count)))
    (cond ((< end (point-min)) (signal 'beginning-of-buffer nil))
          ((> end (point-max)) (signal 'end-of-buffer nil)))
    (kill-region (point) end)))

(defun zap-to-char (count letter)
  "Kill the text up to and including the COUNTth LETTER, a string or character.
A capital letter does not match a small one, as in searches."
  (interactive (list (prefix-numeric-value current-prefix-arg) (read-letter "Zap to char: ")))
  (let ((start (point)) (text (if (stringp letter) letter (char-to-string letter))))
    (or (search-as-typed 'search-forward text nil count) (error "Search failed: %s" text))
    (kill-region start (point))))

(defun append-next-kill ()
  "If the next command kills text, add that to the newest killed text."
  (interactive "_")
  (setq this-command 'kill-region))

;; ---- Yanking

(defvar yanked-text nil
  "The text that was yanked last.")

(defun insert-copied-text (text)
  "Insert TEXT and set `yanked-text'. When the minibuffer asks for a name, leave out newlines at the end of TEXT."
  (setq yanked-text (if (and minibuffer-completion-table (window-minibuffer-p (selected-window)))
                        (substring text 0 (string-match "\n*\\'" text))
                      text))
  (insert yanked-text))

(defun yank (&optional argument)
  "Insert the newest killed text, and leave point after it and the mark before it.
After \\[universal-argument] without digits, exchange them. With a number N, insert the Nth newest killed text."
  (interactive "*P")
  (let ((text (current-kill (cond ((listp argument) 0)
                                  ((eq argument '-) -1)
                                  (t (1- argument))))))
    (push-mark (point) t)
    (insert-copied-text text)
    (if (consp argument) (exchange-point-and-mark t))
    (setq this-command 'yank)))

(defun yank-pop (steps)
  "Replace the text just yanked by the text that was killed before it, or STEPS kills before it."
  (interactive "*p")
  (unless (eq last-command 'yank)
    (error "Previous command was not a yank"))
  (unless (string= (buffer-substring (point) (mark t)) yanked-text)
    (error "A program has changed the yanked text"))
  (setq this-command 'yank)
  (let ((before (< (point) (mark t))))
    (delete-region (point) (mark t))
    (set-marker (mark-marker t) (point) (current-buffer))
    (insert-copied-text (current-kill steps))
    (if before (exchange-point-and-mark t))))
