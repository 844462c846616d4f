;;; killing.el --- text that is cut, and put back elsewhere

(defvar kill-ring nil
  "Killed texts, the newest first.")

(defvar kill-ring-max 60
  "*How many killed texts are remembered.")

(defvar kill-ring-yank-pointer nil
  "The tail of `kill-ring' whose first text is the next one to be yanked.")

(defvar interprogram-cut-function nil
  "When it is a function, it is called with each killed text, to offer it to other programs.")

(defvar interprogram-paste-function nil
  "When it is a function, it returns the text that another program offers, or nil when ours is newer.")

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
  "Return the text STEPS after the last one yanked in `kill-ring', and count from it the next time unless STAY."
  (let ((offered (and (= steps 0) interprogram-paste-function (funcall interprogram-paste-function))))
    (if offered (let (interprogram-cut-function) (kill-new offered))) ; other programs have it already
    (if (null kill-ring) (error "Kill ring is empty"))
    (let* ((length (length kill-ring))
           (index (- length (length kill-ring-yank-pointer)))
           (tail (nthcdr (mod (+ index steps) length) kill-ring)))
      (unless stay (setq kill-ring-yank-pointer tail))
      (car tail))))

;; ---- Killing

(defun copy-region-as-kill (start end)
  "Remember the text between START and END as killed, but leave it in the buffer.
Consecutive kills make one text. An empty region is ignored."
  (interactive "r")
  (unless (= start end)
    (let ((text (buffer-substring start end)))
      (if (eq last-command 'kill-region)
          (kill-append text (< end start))
        (kill-new text)))
    (setq this-command 'kill-region)))

(defun kill-ring-save (start end)
  "Remember the text between START and END as killed, but leave it in the buffer."
  (interactive "r")
  (copy-region-as-kill start end)
  (setq this-command 'kill-ring-save))

(defun kill-region (start end)
  "Kill the text between START and END; it can be yanked with \\[yank].
Text that may not be deleted is remembered all the same."
  (interactive "r")
  (copy-region-as-kill start end)
  (delete-region start end))

(defun kill-line (&optional count)
  "Kill the rest of the line, or the line's end when nothing else is left.
With a prefix argument, kill that many lines, backward when it is negative."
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

(defun kill-backward-chars (count)
  "Kill the COUNT characters before point."
  (kill-forward-chars (- count)))

(defun zap-to-char (count letter)
  "Kill the text up to the COUNTth LETTER, a string or character, which goes too.
A capital letter finds no small one, as in searches."
  (interactive (list (prefix-numeric-value current-prefix-arg) (read-letter "Zap to char: ")))
  (let ((start (point)) (text (if (stringp letter) letter (char-to-string letter))))
    (or (search-as-typed 'search-forward text nil count) (error "Search failed: %s" text))
    (kill-region start (point))))

(defun append-next-kill ()
  "Let the next command, if it kills, add to the newest killed text."
  (interactive "_")
  (setq this-command 'kill-region))

;; ---- Yanking

(defvar yanked-text nil
  "The text that was yanked last.")

(defun insert-copied-text (text)
  "Insert TEXT, without the newlines at its end where a name is asked for: whole lines are copied, too."
  (setq yanked-text (if (and minibuffer-completion-table (window-minibuffer-p (selected-window)))
                        (substring text 0 (string-match "\n*\\'" text))
                      text))
  (insert yanked-text))

(defun yank (&optional argument)
  "Insert the newest killed text, with point after it and the mark before it.
With just a prefix argument it is the other way round; with a number, insert the text that many kills ago."
  (interactive "*P")
  (let ((text (current-kill (cond ((listp argument) 0)
                                  ((eq argument '-) -1)
                                  (t (1- argument))))))
    (push-mark (point) t)
    (insert-copied-text text)
    (if (consp argument) (exchange-point-and-mark t))
    (setq this-command 'yank)))

(defun yank-pop (steps)
  "Replace the text just yanked by the one killed before it, or STEPS before."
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
