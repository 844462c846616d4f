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
  "Read the arguments of a replacing command; WHAT tells what it does. An empty answer means the last ones."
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
  (if (string= from "") (error "There is nothing to replace"))
  (if (and words regexp) (setq to (shift-groups to)))
  (let* ((pattern (cond ((not words) from)
                        (regexp (concat "\\b\\(" (shift-groups from) "\\)\\b"))
                        (t (regexp-quote from))))
         (search (cond (words 'search-whole-words) (regexp 're-search-forward) (t 'search-forward)))
         (folds-elsewhere case-fold-search)
         (case-fold-search (and case-fold-search (not (has-capitals-p from regexp))))
         (exactly (or (not case-fold-search) (has-capitals-p to regexp))) ; who types capitals means them
         (whole-letters t)
         (syntax-of-names (if words (make-syntax-of-names)))
         (count 0)
         (match (replace-next-match search pattern (or (replace-left-at search pattern) (point))))
         places)                        ; that were asked about: (START), where replaced (START OLD-TEXT NEW-END)
    (push-mark)
    (unwind-protect
        (while match
          (let ((start (car match)) (end (cadr match)) (answer 'yes) old next)
            (goto-char end)
            (when query
              (setq old (buffer-substring start end)
                    ;; Programs may run meanwhile, and others search in the same text.
                    answer (let ((case-fold-search folds-elsewhere) whole-letters) (replace-ask start from to)))
              ;; Others may have written there: what they have left of the match is asked about anew.
              (if (and (memq answer '(yes all last)) (not (string= old (buffer-substring start end))))
                  (setq answer 'changed)))
            (if (memq answer '(back changed))
                (progn (cond ((eq answer 'changed) (goto-char start))
                             (places (if (replace-take-back (pop places)) (setq count (1- count))))
                             (t (ding) (goto-char start)))
                       (setq next (replace-next-match search pattern (point))))
              ;; What is replaced may be the beginning of a line or word, which the text behind it is not.
              (unless (memq answer '(quit last))
                (setq next (replace-next-match search pattern end t)))
              (if (eq answer 'quit) (replace-leave start search pattern))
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

(defvar syntax-of-names nil
  "The syntax table that tells names apart while whole words are replaced.")

(defun make-syntax-of-names ()
  "Return the `syntax-of-names' for the current buffer."
  (let ((table (copy-syntax-table (syntax-table))))
    (modify-syntax-entry ?$ "." table)  ; $name is a place where name is used, and so is a%name
    (modify-syntax-entry ?% "." table)
    ;; An underscore joins names, but that of x_n in a formula of TeX begins an index.
    (unless (or (eq major-mode 'text-mode) (tex-file-p)) (modify-syntax-entry ?_ "w" table))
    (if (eq major-mode 'text-mode) (modify-syntax-entry ?' "." table)) ; see `apostrophe-joins-p'
    table))

(defun search-whole-words (pattern limit noerror)
  "Do as `re-search-forward', but pass over what is part of a longer name."
  (let ((table (syntax-table)) found)
    (unwind-protect
        (progn
          (set-syntax-table syntax-of-names)
          (while (and (setq found (re-search-forward pattern limit noerror))
                      (< (match-beginning 0) (match-end 0))
                      (or (name-goes-on-p (match-beginning 0)) (name-goes-on-p (match-end 0))))
            (goto-char (match-beginning 0))
            (forward-letter 1)))
      (set-syntax-table table))
    found))

(defun name-goes-on-p (position)
  "Say whether the characters before and after POSITION belong to one name.
In prose, _words_ may be emphasised: there, an underscore belongs to a name only where it joins two words.
In TeX, it never does."
  (save-excursion
    (save-match-data
      (goto-char position)
      (or (looking-at "\\B\\w")
          (and (eq major-mode 'text-mode)
               (or (save-excursion (apostrophe-joins-p))
                   (and (not (tex-file-p))
                        (progn (skip-chars-backward "_") (not (bobp)))
                        (looking-at "\\b_+\\w"))))))))

(defun apostrophe-joins-p ()
  "Say whether an apostrophe beside point joins the letters around it, as in can't. Anna is whole in Anna's and 'Anna'."
  (let ((case-fold-search t) (ends-there (looking-at "'")))
    (unless ends-there (skip-chars-backward "'"))
    (and (not (bobp))
         (looking-at "\\b'\\w")
         (not (and ends-there (looking-at "'s\\b"))))))

(defvar replace-left nil
  "The match that the user has last left without an answer: (START END TEXT SEARCH PATTERN).")

(defun replace-leave (start search pattern)
  "Remember that the user has left the match between the marker START and point without an answer."
  (replace-forget-match (list (car replace-left) (cadr replace-left)))
  (setq replace-left (list (copy-marker start) (point-marker) (buffer-substring start (point)) search pattern)))

(defun replace-left-at (search pattern)
  "Return where the match begins that the user has left without an answer, or nil if point is not behind it any more.
He is asked about it again, whatever was written elsewhere meanwhile. Keyboard macros go from match to match by
leaving each, and edit there."
  (let ((start (car replace-left)) (end (cadr replace-left)))
    (if (and (null executing-kbd-macro) (null defining-kbd-macro)
             end
             (eq (marker-buffer end) (current-buffer))
             (= end (point))
             (<= (point-min) start)
             (equal (cddr replace-left) (list (buffer-substring start end) search pattern)))
        (marker-position start))))

(defun replace-next-match (search pattern start &optional behind-match)
  "Call SEARCH for PATTERN from START on, and return its match data, or nil. It goes along when the text changes.
BEHIND-MATCH means that the last match ended at START: an empty one there is no new place. Nor is what follows the
last newline."
  (save-excursion
    (goto-char start)
    (let ((more t) match)
      (while (and more (funcall search pattern nil t))
        (if (and (= (match-beginning 0) (match-end 0))
                 (or (and behind-match (= (point) start)) (and (eobp) (bolp) (not (bobp)))))
            (if (eobp) (setq more nil) (forward-letter 1))
          (setq match (match-data)
                more nil)))
      match)))

(defun replace-forget-match (match)
  "Let the markers of MATCH go: each one that is left slows down all changes of the text."
  (while match
    (if (car match) (set-marker (car match) nil))
    (setq match (cdr match))))

(defun replace-take-back (place)
  "Go back to PLACE, as `perform-replace' remembers it, and return non-nil if its old text had to be put back."
  (let ((start (car place)) (end (nth 2 place)))
    ;; START goes along with what comes right behind an empty new text, END does not.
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
    (?? . help) (?\C-h . help) (?\t . help) (?\n . help))
  "The keys that answer the question about a match, and what they mean.")

(defvar replace-command-event nil
  "The event that the user has typed in place of an answer, if it has a command.")

(defun replace-read-answer (frame)
  "Return the character of the next key. If it is no answer, but a command, set `replace-command-event'.
Whatever the user types in another frame than FRAME, where he was asked, is a command: he writes there."
  (let* ((character (read-answer 0)) (here (eq (selected-frame) frame)))
    (if (and here (or (assq character replace-answers) (not (command-key-p character))))
        character
      (setq replace-command-event (with-meta-from-escape (copy-event last-input-event) "" t))
      (if here (or (event-to-character replace-command-event) character) 0))))

(defun replace-ask (start from to)
  "Ask about the match between START and point. Return `yes', `no', `all', `last', `back' or `quit'."
  (isearch-highlight start (point))
  (auto-show-make-point-visible)
  (let ((question (format "Query replacing %s with %s: " from to)) (frame (selected-frame)) answer)
    (unwind-protect
        (save-excursion                 ; the user may go to another frame meanwhile
          (while (null answer)
            (message "%s(? for help) " question)
            (let (replace-command-event)
              (setq answer (cdr (assq (read-answer-to question (mapcar 'car replace-answers)
                                                      (lambda () (replace-read-answer frame)))
                                      replace-answers)))
              ;; Who goes on with a command has forgotten the question. What it reads, such as a name, is no answer.
              (when (and (null answer) replace-command-event)
                (push (record-in-kbd-macro-later replace-command-event (character-to-event ?q)) unread-command-events)
                (setq answer 'quit)))
            (when (memq answer '(nil help))
              (setq answer nil)
              (message "y: replace  n: skip  !: replace all  .: replace, stop  ^: take back  q: stop")
              (sit-for 5))))
      ;; A keyboard macro has ended here: who goes on replacing is asked about this match, too.
      (if (null answer) (goto-char start)))
    answer))

(defun search-matching-line (regexp)
  "Search for the next line that REGEXP matches, and return non-nil if there is one.
Behind the last newline there is no line, though a pattern may match the empty text there."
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
  "Tell how many matches of REGEXP are from here on."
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
    ;; Lines in a row go as one text: undoing has no room for each line of several large logs.
    (let* ((start (point-at-bol)) (end start))
      (while (search-matching-line regexp)
        ;; A match that ends with a newline has nothing of the line behind it.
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
    (let ((start (point)))              ; of the lines that go, as one text, when the next one that stays is found
      (while (not (eobp))
        (let ((stays (search-as-typed 're-search-forward regexp (save-excursion (end-of-line) (point)))))
          (when stays
            (beginning-of-line)
            (delete-region start (point)))
          (forward-line 1)
          (if stays (setq start (point)))))
      (delete-region start (point)))))
