;;; replace.el --- replacing text, and listing or deleting matching lines

(defun match-string (group &optional string)
  "Return the text that the GROUPth pair of parentheses of the last search has matched, or nil. 0 is the whole match.
After `string-match', STRING must be the string that was searched."
  (if (match-beginning group)
      (if string
          (substring string (match-beginning group) (match-end group))
        (buffer-substring (match-beginning group) (match-end group)))))

(defvar query-replace-history nil
  "Texts that were entered for replacing, the newest first.")

(defvar last-replacement nil
  "The arguments of the last replacing command: (FROM . TO).")

(defun replace-arguments (what)
  "Read the arguments of a replacing command. WHAT is for the prompt. An empty answer means the last arguments."
  (let* ((last last-replacement)
         (from (read-string (concat what (if last (format " (default %s -> %s): " (car last) (cdr last)) ": "))
                            nil 'query-replace-history)))
    (cond ((not (string= from ""))
           (setq last (cons from (read-string (concat what " " from " with: ") nil 'query-replace-history))))
          ((null last) (error "There is no earlier replacement")))
    (setq last-replacement last)
    (list (car last) (cdr last))))

(defun query-replace (from to &optional words)
  "Replace FROM by TO after point, and ask about each match. ? lists the answers.
With a prefix argument, replace only whole words."
  (interactive (append (replace-arguments "Query replace") (list current-prefix-arg)))
  (perform-replace from to t nil words))

(defun query-replace-regexp (from to)
  "Replace matches of the regular expression FROM by TO after point, and ask about each match.
In TO, \\& means the match, and \\DIGIT the match of a pair of parentheses."
  (interactive (replace-arguments "Query replace regexp"))
  (perform-replace from to t t nil))

(defun replace-string (from to &optional words)
  "Replace FROM by TO after point. With a prefix argument, replace only whole words."
  (interactive (append (replace-arguments "Replace string") (list current-prefix-arg)))
  (perform-replace from to nil nil words))

(defun replace-regexp (from to)
  "Replace matches of the regular expression FROM by TO after point. TO is as in `query-replace-regexp'."
  (interactive (replace-arguments "Replace regexp"))
  (perform-replace from to nil t nil))

(defun perform-replace (from to query regexp words)
  "Replace FROM by TO after point, and return how many matches were replaced.
With QUERY, ask about each match. FROM is a regular expression if REGEXP, and only a whole word if WORDS is non-nil."
  (if (string= from "") (error "There is nothing to replace"))
  (let* ((pattern (if words (concat "\\b" (regexp-quote from) "\\b") from))
         (search (cond (words 'search-forward-for-name) (regexp 're-search-forward) (t 'search-forward)))
         (case-fold-search (and case-fold-search (not (has-capitals-p from regexp))))
         (exactly (or (not case-fold-search) (has-capitals-p to regexp)))
         (whole-letters t)
         (count 0)
         (match (replace-next-match search pattern (point)))
         places)                        ; the matches so far: (START), or if replaced, (START OLD-TEXT NEW-END)
    (push-mark)
    (unwind-protect
        (while match
          (let* ((start (car match)) (end (cadr match))
                 (old (if query (buffer-substring start end)))
                 (answer (progn (goto-char end) (if query (let (whole-letters) (replace-ask start from to)) 'yes)))
                 next)
            (if (eq answer 'back)
                (progn (if places
                           (if (replace-take-back (pop places)) (setq count (1- count)))
                         (ding)
                         (goto-char start))
                       (setq next (replace-next-match search pattern (point))))
              ;; Search before replacing. Otherwise, replacing "^a" by nothing would delete all of "aaa".
              (or (memq answer '(quit last)) (setq next (replace-next-match search pattern end t)))
              (if (memq answer '(no quit))
                  (push (list (copy-marker start t)) places)
                (store-match-data match)
                (replace-match to exactly (not regexp))
                (setq count (1+ count))
                (if query (push (list (copy-marker start t) old (point-marker)) places))))
            (if (eq answer 'all) (setq query nil))
            (restore-match-data match)        ; detaches the markers in `match'
            (setq match next)))
      (isearch-unhighlight))
    (message "Replaced %d occurrence%s" count (if (= count 1) "" "s"))
    count))

(defun search-forward-for-name (&rest arguments)
  "Call `re-search-forward' with ARGUMENTS, with names such as `max_length' as single words.
Ignore matches that are the letter of an escape, such as \\n."
  (call-with-names-as-words
   (lambda ()
     (let (found)
       (while (and (setq found (apply 're-search-forward arguments)) (escaped-letter-matched-p)))
       found))))

(defun escaped-letter-matched-p ()
  "Return t if the last match is a single character that a backslash makes special, like the n of \\n."
  (and (= (- (match-end 0) (match-beginning 0)) 1)
       (save-excursion
         (goto-char (match-beginning 0))
         (/= (% (skip-chars-backward "\\\\") 2) 0))))

(defun replace-next-match (search pattern start &optional after-match)
  "Call the function SEARCH for PATTERN after START. Return the match data, or nil if there is no match.
AFTER-MATCH means that the last match ended at START. Ignore an empty match there, and one after the last newline."
  (save-excursion
    (goto-char start)
    (let ((more t) match)
      (while (and more (funcall search pattern nil t))
        (if (and (= (match-beginning 0) (match-end 0))
                 (or (and after-match (= (point) start)) (and (eobp) (bolp) (not (bobp)))))
            (if (eobp) (setq more nil) (forward-letter 1))
          (setq match (match-data)
                more nil)))
      match)))

(defun replace-take-back (place)
  "Go back to PLACE, an element of `places' in `perform-replace'. If it was replaced, restore its text and return t."
  (let ((start (car place)) (end (nth 2 place)))
    ;; If the new text is empty, both markers are at the same place. Text that is inserted there later moves START,
    ;; but not END, so END is then before START.
    (goto-char (if end (min start end) start))
    (when end
      (if (< start end) (delete-region start end))
      (save-excursion (insert (nth 1 place)))
      t)))

(defconst replace-answers
  '((?y . yes) (?\  . yes) (?n . no) (127 . no) (?! . all) (?. . last) (?^ . back) (?q . quit) (?\r . quit) (7 . quit)
    (?? . help))
  "The keys that answer the question about a match, and their meanings.")

(defun replace-ask (start from to)
  "Ask about the match between START and point. Return `yes', `no', `all', `last', `back' or `quit'.
Any other key or click means `quit', and then takes effect."
  (isearch-highlight start (point))
  (auto-show-make-point-visible)
  (let ((x-latin-letters-wanted t) answer keys)
    (while (memq answer '(nil help))
      (message (if answer
                   "y: replace  n: skip  !: replace all  .: replace, stop  ^: take back  q: stop"
                 "Query replacing %s with %s: (? for help) ")
               from to)
      (setq keys (read-keys-typed-here nil)
            answer (cdr (assq (event-to-character (aref keys 0) nil t) replace-answers)))
      (when (and (null answer) (not (eq (event-type (aref keys 0)) 'button-release)))
        (setq answer 'quit)
        (unread-keys keys)))
    answer))

(defun search-matching-line (regexp)
  "Search for the next line that REGEXP matches, and return non-nil if there is one.
An empty match after the last newline does not count."
  (and (not (eobp))
       (search-as-typed 're-search-forward regexp)
       (not (and (eobp) (bolp) (= (match-beginning 0) (match-end 0))))))

(defvar occur-mode-map (make-sparse-keymap 'occur-mode-map) "Keys of the list that `occur' makes.")
(define-keys occur-mode-map '("\r" occur-go-to-line  "\n" occur-go-to-line))

(defvar occur-places nil
  "In the list that `occur' makes, markers at the listed lines.")

(defun occur (regexp)
  "Show the lines after point that match REGEXP. RET in the list goes to a line."
  (interactive "sList lines matching regexp: ")
  (let ((count 0) (name (buffer-name)) lines places)
    (save-excursion
      (let ((line (1+ (count-lines (point-min) (point-at-bol)))) (last (point)))
        (while (search-matching-line regexp)
          (goto-char (match-beginning 0)) ; the match may have several lines
          (setq line (+ line (count-lines last (point-at-bol))))
          (beginning-of-line)
          (setq last (point) count (1+ count))
          (push (format "%5d:%s\n" line (buffer-substring (point) (point-at-eol))) lines)
          (push (point-marker) places)
          (forward-line 1))))
    (with-output-to-temp-buffer "*Occur*"
      (princ (format "%d line%s matching \"%s\" in buffer %s:\n" count (if (= count 1) "" "s") regexp name))
      (mapc 'princ (nreverse lines)))
    (save-excursion
      (set-buffer "*Occur*")
      (begin-major-mode 'occur-mode "Occur" occur-mode-map (standard-syntax-table) 'occur-mode-hook
                        'occur-places (nreverse places)))))

(defun occur-mode ()
  "Major mode of the list that \\[occur] makes. \\<occur-mode-map>\\[occur-go-to-line] goes to the line.")

(defun occur-go-to-line ()
  "Go to the text that this line of the list shows."
  (interactive)
  (let* ((headlines (- (count-lines (point-min) (point-max)) (length occur-places)))
         (number (- (count-lines (point-min) (point-at-bol)) headlines))
         (place (if (>= number 0) (nth number occur-places))))
    (or (and place (marker-buffer place)) (error "No line of a buffer is shown here"))
    (pop-to-buffer (marker-buffer place))
    (goto-char place)))

(defun how-many (regexp)
  "Show the number of matches of REGEXP after point."
  (interactive "sHow many matches for (regexp): ")
  (let ((count 0))
    (save-excursion
      (while (search-matching-line regexp)
        (setq count (1+ count))
        (if (and (= (match-beginning 0) (match-end 0)) (not (eobp))) (forward-letter 1))))
    (message "%d occurrences" count)))

(defun delete-matching-lines (regexp)
  "Delete the lines after point that match REGEXP."
  (interactive "*sDelete lines matching regexp: ")
  (save-excursion
    ;; Delete consecutive lines together, because an undo record for each line could take too much memory.
    (let* ((start (point-at-bol)) (end start))
      (while (search-matching-line regexp)
        ;; Go to the line after the match. If the match ends with a newline, point is there already.
        (or (and (bolp) (> (point) (match-beginning 0))) (forward-line 1))
        (let ((line (save-excursion (goto-char (match-beginning 0)) (beginning-of-line) (point))))
          (when (> line end)
            (delete-region start end)
            (setq start (- line (- end start))))
          (setq end (point))))
      (delete-region start end))))

(defun delete-non-matching-lines (regexp)
  "Delete the lines after point that do not match REGEXP."
  (interactive "*sKeep lines matching regexp: ")
  (save-excursion
    (or (bolp) (forward-line 1))
    (let ((start (point)))              ; the beginning of the next lines to delete
      (while (not (eobp))
        (let ((stays (search-as-typed 're-search-forward regexp (point-at-eol))))
          (when stays
            (beginning-of-line)
            (delete-region start (point)))
          (forward-line 1)
          (if stays (setq start (point)))))
      (delete-region start (point)))))
