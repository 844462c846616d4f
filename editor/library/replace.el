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

(defvar last-replacement nil
  "What was replaced last by which text: (FROM . TO).")

(defun replace-arguments (what)
  "Read the arguments of a replacing command; WHAT describes what it does. An empty answer means the last ones."
  (let* ((last last-replacement)
         (from (read-string (concat what (if last (format " (default %s -> %s): " (car last) (cdr last)) ": "))
                            nil 'query-replace-history)))
    (cond ((not (string= from ""))
           (setq last (cons from (read-string (concat what " " from " with: ") nil 'query-replace-history))))
          ((null last) (error "There is nothing to replace yet")))
    (setq last-replacement last)
    (list (car last) (cdr last) current-prefix-arg)))

(defun query-replace (from to &optional words)
  "Replace FROM by TO from here on, after a question about each place; ? lists the answers.
With a prefix argument, replace only whole words."
  (interactive (replace-arguments "Query replace"))
  (perform-replace from to t nil words))

(defun query-replace-regexp (from to &optional words)
  "Replace what matches the regular expression FROM by TO, after a question about each place.
In TO, \\& means the match and \\DIGIT what a pair of parentheses matched."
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
  (if (string= from "") (error "There is nothing to replace"))
  (if (and words regexp) (setq to (shift-groups to)))
  (let* ((pattern (cond ((not words) from)
                        (regexp (concat "\\b\\(" (shift-groups from) "\\)\\b"))
                        (t (concat "\\b" (regexp-quote from) "\\b"))))
         (search (if (or words regexp) 're-search-forward 'search-forward))
         (case-fold-search (and case-fold-search (not (has-capitals-p from regexp))))
         (exactly (or (not case-fold-search) (has-capitals-p to regexp)))
         (whole-letters t)
         (count 0)
         (match (replace-next-match search pattern (point)))
         places)                        ; that were asked about: (START), where replaced (START OLD-TEXT NEW-END)
    (push-mark)
    (unwind-protect
        (while match
          (let* ((start (car match)) (end (cadr match))
                 (old (if query (buffer-substring start end)))
                 (answer (progn (goto-char end) (if query (let (whole-letters) (replace-ask start from to)) 'yes)))
                 next)
            ;; A program may have changed the match while the question was open.
            (if (and query (memq answer '(yes all last)) (not (string= old (buffer-substring start end))))
                (setq answer 'no))
            (if (eq answer 'back)
                (progn (if places
                           (if (replace-take-back (pop places)) (setq count (1- count)))
                         (ding)
                         (goto-char start))
                       (setq next (replace-next-match search pattern (point))))
              ;; A replacement may leave text at the beginning of a line or word that was not there before.
              (or (memq answer '(quit last)) (setq next (replace-next-match search pattern end t)))
              (if (memq answer '(no quit))
                  (push (list (copy-marker start t)) places)
                (store-match-data match)
                (replace-match to exactly (not regexp))
                (setq count (1+ count))
                (if query (push (list (copy-marker start t) old (point-marker)) places))))
            (if (eq answer 'all) (setq query nil))
            (replace-forget-match match)
            (setq match next)))
      (isearch-unhighlight))
    (message "Replaced %d occurrence%s" count (if (= count 1) "" "s"))
    count))

(defun replace-next-match (search pattern start &optional after-match)
  "Call SEARCH for PATTERN from START on. Return the match data, whose markers move with the text, or nil.
AFTER-MATCH means that the last match ended at START: an empty match there does not count. Nor does one after the last
newline."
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

(defun replace-forget-match (match)
  "Let the markers of MATCH go: each marker slows down all changes of the text."
  (while match
    (if (car match) (set-marker (car match) nil))
    (setq match (cdr match))))

(defun replace-take-back (place)
  "Go back to PLACE, as `perform-replace' remembers it, and return non-nil if its old text had to be put back."
  (let ((start (car place)) (end (nth 2 place)))
    ;; Text that is inserted at an empty replacement moves START, but not END.
    (goto-char (if end (min start end) start))
    (when end
      (if (< start end) (delete-region start end))
      (save-excursion (insert (nth 1 place)))
      t)))

(defun shift-groups (text)
  "Return the regular expression or replacement TEXT for a pattern with one more pair of parentheses around it."
  (let ((start 0))
    (while (string-match "\\\\." text start)
      (let ((character (aref text (1- (match-end 0)))))
        (setq start (match-end 0))
        (if (and (>= character ?1) (<= character ?8))
            (setq text (concat (substring text 0 (1- start)) (char-to-string (1+ character)) (substring text start))))))
    text))

(defconst replace-answers
  '((?y . yes) (?\  . yes) (?n . no) (127 . no) (?! . all) (?. . last) (?^ . back) (?q . quit) (?\r . quit) (7 . quit)
    (?? . help))
  "The keys that answer the question about a match, and what they mean.")

(defun replace-ask (start from to)
  "Ask about the match between START and point. Return `yes', `no', `all', `last', `back' or `quit'.
Any other key or click, and any in another window, means `quit', and then does what it does elsewhere."
  (isearch-highlight start (point))
  (auto-show-make-point-visible)
  (let ((x-latin-letters-wanted t) (window (selected-window)) answer event)
    (save-excursion                     ; the user may go to another frame
      (while (memq answer '(nil help))
        (message (if answer
                     "y: replace  n: skip  !: replace all  .: replace, stop  ^: take back  q: stop"
                   "Query replacing %s with %s: (? for help) ")
                 from to)
        (setq event (with-meta-from-escape (next-event-typed-here) "")
              answer (if (eq window (selected-window))
                         (cdr (assq (event-to-character event nil t) replace-answers))))
        (when (and (null answer) (not (eq (event-type event) 'button-release)))
          (setq answer 'quit)
          (push (copy-event event) unread-command-events))))
    answer))

(defun search-matching-line (regexp)
  "Search for the next line that REGEXP matches, and return non-nil if there is one.
There is no line after the last newline, though a pattern may match the empty text there."
  (and (not (eobp))
       (search-as-typed 're-search-forward regexp)
       (not (and (eobp) (bolp) (= (match-beginning 0) (match-end 0))))))

(defvar occur-mode-map (make-sparse-keymap 'occur-mode-map) "Keys of the list that `occur' makes.")
(define-keys occur-mode-map '("\r" occur-go-to-line  "\n" occur-go-to-line))

(defvar occur-places nil
  "In the list that `occur' makes, the places of its lines as markers.")

(defun occur (regexp)
  "Show the lines from here on that match REGEXP. RET in the list goes to a line."
  (interactive "sList lines matching regexp: ")
  (let ((count 0) (name (buffer-name)) lines places)
    (save-excursion
      (let ((line (1+ (count-lines (point-min) (save-excursion (beginning-of-line) (point))))) (last (point)))
        (while (search-matching-line regexp)
          (goto-char (match-beginning 0)) ; the match may go on in other lines
          (setq line (+ line (count-lines last (save-excursion (beginning-of-line) (point)))))
          (beginning-of-line)
          (setq last (point) count (1+ count))
          (push (format "%5d:%s\n" line (buffer-substring (point) (save-excursion (end-of-line) (point)))) lines)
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
  "Major mode of the list that \\[occur] makes: \\<occur-mode-map>\\[occur-go-to-line] goes to the line.")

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
  "Show how many matches of REGEXP are from here on."
  (interactive "sHow many matches for (regexp): ")
  (let ((count 0))
    (save-excursion
      (while (search-matching-line regexp)
        (setq count (1+ count))
        (if (and (= (match-beginning 0) (match-end 0)) (not (eobp))) (forward-letter 1))))
    (message "%d occurrences" count)))

(defun delete-matching-lines (regexp)
  "Delete the lines from here on that match REGEXP."
  (interactive "*sDelete lines matching regexp: ")
  (save-excursion
    ;; Delete consecutive lines as one text: a record for each line would exceed the limits of undoing.
    (let* ((start (point-at-bol)) (end start))
      (while (search-matching-line regexp)
        ;; A match that ends with a newline has nothing of the next line.
        (or (and (bolp) (> (point) (match-beginning 0))) (forward-line 1))
        (let ((line (save-excursion (goto-char (match-beginning 0)) (beginning-of-line) (point))))
          (when (> line end)
            (delete-region start end)
            (setq start (- line (- end start))))
          (setq end (point))))
      (delete-region start end))))

(defun delete-non-matching-lines (regexp)
  "Delete the lines from here on that do not match REGEXP."
  (interactive "*sKeep lines matching regexp: ")
  (save-excursion
    (or (bolp) (forward-line 1))
    (let ((start (point)))              ; of the lines to delete, up to the next one that stays
      (while (not (eobp))
        (let ((stays (search-as-typed 're-search-forward regexp (save-excursion (end-of-line) (point)))))
          (when stays
            (beginning-of-line)
            (delete-region start (point)))
          (forward-line 1)
          (if stays (setq start (point)))))
      (delete-region start (point)))))
