;;; replace.el --- replacing, and listing what matches

(defun match-string (group &optional string)
  "Return the text that the GROUPth pair of parentheses of the last search matched; 0 is the whole match.
Return nil when it matched nothing. STRING must be the one searched when that was `string-match'."
  (if (match-beginning group)
      (if string
          (substring string (match-beginning group) (match-end group))
        (buffer-substring (match-beginning group) (match-end group)))))

(defvar query-replace-history nil
  "Texts that were entered for replacing, the newest first.")

(defun replace-arguments (what)
  "Read the arguments of a replacing command; WHAT tells what it does."
  (let* ((from (read-string (concat what ": ") nil 'query-replace-history))
         (to (read-string (concat what " " from " with: ") nil 'query-replace-history)))
    (list from to current-prefix-arg)))

(defun query-replace (from to &optional words)
  "Replace FROM by TO from here on, after a question about each place; ? lists the answers.
With a prefix argument, replace only whole words."
  (interactive (replace-arguments "Query replace"))
  (perform-replace from to t nil words))

(defun query-replace-regexp (from to &optional words)
  "Replace what matches the regular expression FROM by TO, after a question about each place.
In TO, \\& stands for the match and \\DIGIT for what a pair of parentheses matched."
  (interactive (replace-arguments "Query replace regexp"))
  (perform-replace from to t t words))

(defun replace-string (from to &optional words)
  "Replace FROM by TO from here on. With a prefix argument, replace only whole words."
  (interactive (replace-arguments "Replace string"))
  (perform-replace from to nil nil words))

(defun replace-regexp (from to &optional words)
  "Replace what matches the regular expression FROM by TO from here on; TO is as in `query-replace-regexp'."
  (interactive (replace-arguments "Replace regexp"))
  (perform-replace from to nil t words))

(defun perform-replace (from to query regexp words)
  "Replace FROM by TO from here on.
QUERY, REGEXP and WORDS say whether to ask, what FROM is, and whether only whole words count."
  (let* ((pattern (if words (concat "\\b" (if regexp from (regexp-quote from)) "\\b") from))
         (search (if (or words regexp) 're-search-forward 'search-forward))
         (case-fold-search (and case-fold-search (string= from (downcase from))))
         (count 0) (going t) (previous-end 0) last)
    (push-mark)
    (while (and going (funcall search pattern nil t))
      (let ((start (match-beginning 0)) (end (match-end 0)) (data (match-data)) answer)
        ;; Nothing may match right behind a match: that is no new place.
        (unless (and (= start end) (= end previous-end))
          (setq answer (if query (replace-ask from to) 'yes))
          (store-match-data data)
          (cond ((eq answer 'no) (goto-char end))
                ((eq answer 'quit) (goto-char end) (setq going nil))
                ((eq answer 'back)
                 (if last (progn (goto-char last) (setq last nil)) (ding) (goto-char start)))
                (t (replace-match to (not case-fold-search) (not regexp))
                   (setq last start count (1+ count))
                   (if (eq answer 'all) (setq query nil))
                   (if (eq answer 'last) (setq going nil)))))
        (setq previous-end (point))
        ;; An empty match would be found for ever.
        (if (and going (= start end))
            (if (eobp) (setq going nil) (forward-char 1)))))
    (message "Replaced %d occurrence%s" count (if (= count 1) "" "s"))
    count))

(defun replace-ask (from to)
  "Ask about the match before point. Return `yes', `no', `all', `last', `back' or `quit'."
  (let (answer)
    (while (null answer)
      (message "Query replacing %s with %s: (? for help) " from to)
      (setq answer (cdr (assq (read-char) '((?y . yes) (?\  . yes) (?n . no) (127 . no) (?! . all) (?. . last)
                                            (?^ . back) (?q . quit) (?\r . quit) (7 . quit) (?? . help)))))
      (when (memq answer '(nil help))
        (setq answer nil)
        (message "y: replace  n: skip  !: replace all  .: replace and stop  ^: go back  q: stop")
        (sit-for 5)))
    answer))

(defun search-matching-line (regexp)
  "Search for the next line that REGEXP matches, and return non-nil if there is one.
Behind the last newline there is no line, though a pattern may match the empty text there."
  (and (not (eobp))
       (re-search-forward regexp nil t)
       (not (and (eobp) (bolp) (= (match-beginning 0) (match-end 0))))))

(defun occur (regexp)
  "Show the lines from here on that match REGEXP."
  (interactive "sList lines matching regexp: ")
  (let ((count 0) (name (buffer-name)) lines)
    (save-excursion
      (let ((line (1+ (count-lines (point-min) (save-excursion (beginning-of-line) (point))))) (last (point)))
        (while (search-matching-line regexp)
          (setq line (+ line (count-lines last (save-excursion (beginning-of-line) (point)))))
          (beginning-of-line)
          (setq last (point) count (1+ count))
          (push (format "%5d:%s\n" line (buffer-substring (point) (save-excursion (end-of-line) (point)))) lines)
          (forward-line 1))))
    (with-output-to-temp-buffer "*Occur*"
      (princ (format "%d line%s matching \"%s\" in buffer %s:\n" count (if (= count 1) "" "s") regexp name))
      (mapc 'princ (nreverse lines)))))

(defun how-many (regexp)
  "Tell how many matches of REGEXP are from here on."
  (interactive "sHow many matches for (regexp): ")
  (let ((count 0))
    (save-excursion
      (while (search-matching-line regexp)
        (setq count (1+ count))
        (if (and (= (match-beginning 0) (match-end 0)) (not (eobp))) (forward-char 1))))
    (message "%d occurrences" count)))

(defun delete-matching-lines (regexp)
  "Delete the lines from here on that match REGEXP."
  (interactive "*sDelete lines matching regexp: ")
  (save-excursion
    (while (search-matching-line regexp)
      (delete-region (save-excursion (goto-char (match-beginning 0)) (beginning-of-line) (point))
                     (progn (forward-line 1) (point))))))

(defun delete-non-matching-lines (regexp)
  "Delete the lines from here on that do not match REGEXP."
  (interactive "*sKeep lines matching regexp: ")
  (save-excursion
    (or (bolp) (forward-line 1))
    (while (not (eobp))
      (let ((start (point)) (end (save-excursion (end-of-line) (point))))
        (if (re-search-forward regexp end t)
            (forward-line 1)
          (delete-region start (save-excursion (forward-line 1) (point))))))))
