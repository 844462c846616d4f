;;; auto-saving.el --- what outlives a crash, and how to get it back

;; The auto-save file of x is #x# beside it. One that is there already holds what an earlier run of the editor, or
;; another one, has saved: then this one takes #x<2># and so on. Where it cannot be written beside x, the
;; directory of one's own below is used. There each run also keeps the list of its auto-save files.

(defvar auto-save-default t
  "*Non-nil means that every file that is visited is auto-saved.")

(defvar delete-auto-save-files t
  "*Non-nil means that saving a buffer deletes its auto-save file.")

(defconst usual-auto-save-directory "~/.tessel-saves/"
  "What serves when `auto-save-directory' names no directory.")

(defvar auto-save-directory usual-auto-save-directory
  "*The directory for lists of auto-save files, and for those that cannot be beside their files.")

(defun own-auto-save-directory ()
  "Return the absolute name of `auto-save-directory'."
  (file-name-as-directory (private-file-name (if (stringp auto-save-directory)
                                                 auto-save-directory
                                               usual-auto-save-directory))))

(defun auto-saved-target (file)
  "Return the name of what FILE leads to if it is a symbolic link, else FILE.
A text that was changed by one of these names may be opened by the other after a crash."
  (let ((target (file-symlink-p file)))
    (if target
        (condition-case nil
            (file-truename file)
          (file-error (expand-file-name target (file-name-directory file)))) ; its disk may not answer any more
      file)))

(defun auto-save-names (file elsewhere)
  "Return the names that auto-save files of FILE can have, the usual one first.
They are beside FILE; with ELSEWHERE, in `auto-save-directory'."
  (let* ((file (auto-saved-target file))
         (name (file-name-nondirectory file))
         (start (if elsewhere
                    ;; Files of the same name from several directories meet there.
                    (concat (own-auto-save-directory) "#" (substring name 0 (min (length name) 231))
                            "." (substring (md5 file) 0 8))
                  (concat (file-name-directory file) "#" name))))
    (mapcar (lambda (end) (concat start end))
            '("#" "<2>#" "<3>#" "<4>#" "<5>#" "<6>#" "<7>#" "<8>#" "<9>#"))))

(defun all-auto-save-names (file)
  "Return the names that auto-save files of FILE can have in either place."
  (append (auto-save-names file nil) (auto-save-names file t)))

(defun auto-saved-beside-p (file)
  "Say whether an auto-save file can be beside FILE."
  (let ((file (auto-saved-target file)))
    (and (file-writable-p (file-name-directory file))
         (<= (length (file-name-nondirectory file)) 240)))) ; a name has 255 bytes at most

(defun auto-save-file-name-of (file &optional taken elsewhere)
  "Return the name for a new auto-save file of FILE; a later one than TAKEN, if that is one of them.
With ELSEWHERE, or if it cannot be beside FILE, it is in `auto-save-directory', which is made if need be. So it is
when all names beside FILE are taken. Only when no name is left, the oldest auto-save file is written over."
  (let* ((all (append (if (and (not elsewhere) (auto-saved-beside-p file)) (auto-save-names file nil))
                      (auto-save-names file t)))
         (names (or (cdr (member taken all)) all))
         (oldest (car names))
         (free names))
    (while (and free (file-exists-p (car free)))
      (if (file-newer-than-file-p oldest (car free)) (setq oldest (car free)))
      (setq free (cdr free)))
    (if (and free (not (file-directory-p (file-name-directory (car free)))))
        (condition-case nil
            (make-private-directory (own-auto-save-directory))
          (file-error nil)))
    (or (car free) oldest)))

(defun auto-saved-by-owner-p (name file)
  "Say whether NAME exists and holds what the user or the owner of FILE has auto-saved; FILE may be nil.
Where others can write, they can make a file of that name."
  (let ((owner (nth 2 (file-attributes name))))
    (and owner
         (or (= owner (user-uid))
             (and file (eq owner (nth 2 (file-attributes (file-truename file)))))))))

(defun saved-later-p (file saved)
  "Say whether FILE was changed after its auto-save file SAVED was written.
A date that is still to come does not tell that: it was a wrong clock's, or belongs to an archive."
  (and (file-newer-than-file-p file saved)
       (let ((date (nth 5 (file-attributes (file-truename file)))) (now (current-time)))
         (or (< (car date) (car now))
             (and (= (car date) (car now)) (<= (cadr date) (cadr now)))))))

(defun newer-auto-save-file (file &optional left)
  "Return the newest auto-save file of FILE if it is newer than FILE, else nil.
One that the user has left himself comes before those of others who change the same file. LEFT is what
`left-auto-save-files' returns for FILE, if that is known."
  (let (newest)
    (dolist (names (list (mapcar 'car (or left (left-auto-save-files file))) (all-auto-save-names file)))
      (unless newest
        (dolist (name names)
          (if (and (auto-saved-by-owner-p name file)
                   (not (saved-later-p file name))
                   (or (null newest) (file-newer-than-file-p name newest)))
              (setq newest name)))))
    newest))

(defun left-auto-save-files (file)
  "Return ((AUTO-SAVE-FILE . LIST) ...): those of FILE that earlier runs of the user's editor left, and in which lists.
They can be older than FILE: others may have saved theirs while the user was changing his text."
  (condition-case nil
      (let ((names (all-auto-save-names file)) left)
        (dolist (list (lists-of-other-runs nil))
          (dolist (entry (read-auto-save-list list))
            (if (and (member (cdr entry) names)
                     (auto-saved-by-owner-p (cdr entry) file)
                     (not (others-auto-save-there-p (cdr entry))))
                (push (cons (cdr entry) list) left))))
        left)
    (error nil)))                       ; the file can be visited all the same

(defun hears-of-text-p (left)
  "Say whether one of the texts LEFT, as `left-auto-save-files' returns them, is news to the user."
  (let (news)
    (dolist (entry left)
      (let ((told (told-of-list (cdr entry))))
        (unless (and (file-readable-p told) (member (car entry) (lines-of-file told)))
          (setq news t))))
    news))

(defun remember-refused-text (saved list)
  "Remember that the user wants no more reminders of the text in the auto-save file SAVED, which the file LIST names."
  (if (and (file-exists-p list) (hears-of-text-p (list (cons saved list))))
      (condition-case nil               ; the disk may be full
          (write-region (concat saved "\n") nil (told-of-list list) t 'quiet)
        (error nil))))

(defun auto-save-mode (&optional argument)
  "Begin or end to auto-save the current buffer; with a prefix argument, begin if it is positive."
  (interactive "P")
  (if (mode-after-toggle buffer-auto-save-file-name argument)
      (progn (rename-auto-save-file)
             ;; A buffer that had shrunk a lot is saved again, too.
             (setq buffer-saved-size (max buffer-saved-size 0)))
    (setq buffer-auto-save-file-name nil
          buffer-saved-size -1))        ; `auto-save-long-notes' must not begin it again
  (if (interactive-p) (message "Auto-save %s" (if buffer-auto-save-file-name "on" "off")))
  buffer-auto-save-file-name)

(defvar own-auto-save-files nil
  "The names of the auto-save files that the current buffer has written since its file was saved.")
(make-variable-buffer-local 'own-auto-save-files)
(put 'own-auto-save-files 'permanent-local t) ; a new major mode writes no files

(defun auto-saved-file ()
  "Return the name by which the auto-save files of the current buffer are called: that of its file, if it has one."
  (or buffer-file-name
      (expand-file-name (concat "%" (mapconcat (lambda (character)
                                                 (if (eq character ?/) "!" (char-to-string character)))
                                               (buffer-name) "")))))

(defun rename-auto-save-file ()
  "Give the auto-save file of the current buffer the name that belongs to the buffer's file now."
  (let ((old buffer-auto-save-file-name) (file (auto-saved-file)))
    (unless (member old (all-auto-save-names file))
      (setq buffer-auto-save-file-name (auto-save-file-name-of file))
      (when (and (member old own-auto-save-files) (file-exists-p old))
        (condition-case nil
            (progn (rename-file old buffer-auto-save-file-name t)
                   (push buffer-auto-save-file-name own-auto-save-files))
          (file-error                   ; the disk may be full
           (condition-case nil (delete-file buffer-auto-save-file-name) (file-error nil)) ; half of a copy
           (setq buffer-auto-save-file-name old)))
        (list-auto-save-files)))))

(defun list-auto-save-files ()
  "Write the list of this run, as it has to name files that were called something else."
  (save-excursion
    (set-buffer (get-buffer-create " *nothing to save*"))
    (let (auto-save-hook) (do-auto-save t t))))

(defun choose-auto-save-file (failed)
  "Choose the file for the text of the current buffer, which is about to be auto-saved. The editor calls this.
What others have written stays as it is. FAILED means that the file that was chosen cannot be written: its disk
may be full, or its directory gone. Return nil if there is no other place."
  (let ((file (auto-saved-file)) (name buffer-auto-save-file-name))
    (cond ((not failed)
           ;; A text that has shrunk a lot gets another file. The longer one stays.
           (if (and (or (< buffer-saved-size 0) (not (member name own-auto-save-files))) (file-exists-p name))
               (setq name (auto-save-file-name-of file))))
          ((member name (auto-save-names file t)) (setq name nil))
          (t (setq name (auto-save-file-name-of file nil t))))
    (when name
      (or (member name own-auto-save-files) (push name own-auto-save-files))
      (setq buffer-auto-save-file-name name))))

(defun leave-auto-save-file-to-others ()
  "Give the current buffer another auto-save file, unless it has written this one.
Another editor changes the same file, and both may be ended at the same moment."
  (if (and buffer-file-name buffer-auto-save-file-name
           (not (member buffer-auto-save-file-name own-auto-save-files)))
      (setq buffer-auto-save-file-name (auto-save-file-name-of buffer-file-name buffer-auto-save-file-name))))

(defun leave-auto-save-file-to-user (name)
  "Neither write nor delete the auto-save file NAME any more: the user may write there himself."
  (dolist (buffer (buffer-list))
    (save-excursion
      (set-buffer buffer)
      (setq own-auto-save-files (delete name own-auto-save-files)))))

(defvar auto-saved-unasked nil
  "The auto-save file that `auto-save-long-notes' has chosen for the current buffer. Nil: its user wants to keep it.")
(make-variable-buffer-local 'auto-saved-unasked)
(put 'auto-saved-unasked 'permanent-local t)

;; Not everybody knows that what he types belongs to no file until it is saved once.
(defun auto-save-long-notes ()
  "Begin to auto-save texts of no file that are as long as what a crash may cost: `auto-save-interval' letters.
Those are \"*scratch*\" and the buffers that users make; programs begin the names of theirs with a star or blank. Notes may be shorter, but nobody wants to hear of old trials in Lisp."
  (save-match-data                      ; a command may be asking whether to replace what it has found
    (dolist (buffer (buffer-list))
      (save-excursion
        (set-buffer buffer)
        (if (auto-save-long-note 'if-note) (setq auto-saved-unasked buffer-auto-save-file-name))))))

(defun auto-save-long-note (&optional short)
  "Begin to auto-save the current buffer if `auto-save-long-notes' is for such texts. Return non-nil if so.
With SHORT, it may be a short one; with `if-note', one that is none of Lisp."
  (if (eq short t) (setq auto-saved-unasked nil))
  (and auto-save-default (> auto-save-interval 0) (not (noninteractive))
       (buffer-modified-p) (null buffer-file-name) (null buffer-auto-save-file-name)
       (> (buffer-size) 0)
       (or (eq short t) (>= (buffer-size) auto-save-interval) (and short (is-note-p)))
       (= buffer-saved-size 0)          ; else the user has ended it
       (or (equal (buffer-name) "*scratch*")
           (not (string-match "\\`[* ]" (buffer-name))))
       (let ((name (auto-save-file-name-of (auto-saved-file) nil t)))
         ;; Where nothing can be kept, nobody who takes notes has to hear that again and again.
         (if (file-writable-p name) (setq buffer-auto-save-file-name name)))))

(defun is-note-p ()
  "Say whether the buffer has some letters, and more than Lisp that was tried out and what that has printed."
  (save-excursion
    (save-restriction
      (widen)
      (goto-char (point-min))
      (if (not (re-search-forward "^[(;]" nil t))
          (>= (buffer-size) 5)
        (goto-char (point-min))         ; several words that begin a line are no Lisp
        (re-search-forward "^[^][ \t\n\"'`#;()][^\n]* [^ \t\n\"'`#;()]" nil t)))))

(defun auto-save-long-note-before-its-end ()
  "Do what `auto-save-long-note' does if the user is about to kill the current buffer: then he is asked.
His programs and keyboard macros may kill what they have made. `kill-buffer' calls this.
A short note goes without a question, whether or not it happens to be auto-saved already."
  (when (and auto-saved-unasked
             (equal auto-saved-unasked buffer-auto-save-file-name)
             (< (buffer-size) auto-save-interval))
    (delete-auto-save-file-if-necessary)
    (setq buffer-auto-save-file-name nil
          buffer-saved-size (min buffer-saved-size 0))) ; auto-saving begins anew if the buffer stays
  (if (and (null executing-kbd-macro)
           (or (consp this-command)     ; chosen in a menu
               (memq this-command '(kill-buffer delete-windows-and-buffer buffer-menu-execute))))
      (auto-save-long-note)))

(add-hook 'auto-save-hook 'auto-save-long-notes)

(defun delete-auto-save-file-if-necessary ()
  "Delete what the current buffer has auto-saved, if `delete-auto-save-files' says so."
  (when own-auto-save-files
    (if delete-auto-save-files
        (dolist (name own-auto-save-files)
          (condition-case nil           ; the text is saved, or the user has given it up
              (if (file-exists-p name) (delete-file name))
            (error nil))))
    (setq own-auto-save-files nil)
    (list-auto-save-files)))            ; other editors may use the name from now on

(defun delete-auto-save-files-at-the-end ()
  "Delete what was auto-saved of texts that nobody needs any more, and let the end of the editor write none of them.
Those are the texts of all files: the user was asked. Changed texts without a file can be recovered, unless he has
erased them, or moved them elsewhere: nothing would come back."
  (dolist (buffer (buffer-list))
    (if (or (buffer-file-name buffer) (not (buffer-modified-p buffer)) (= (buffer-size buffer) 0))
        (save-excursion
          (set-buffer buffer)
          (delete-auto-save-file-if-necessary)
          (setq buffer-auto-save-file-name nil)))))

;; ---- Recovery

(defun recover-file (name)
  "Visit the file NAME with the text of its auto-save file."
  (interactive (list (read-file-name "Recover file: " nil buffer-file-name)))
  (let* ((file (expand-file-name name)) (saved (newer-auto-save-file file)))
    (unless saved
      (error "Auto-save file %s not current" (car (auto-save-names file nil))))
    (when (yes-or-no-p (format "Recover auto save file %s? " saved))
      (find-file file)
      (recover-text saved))))

(defun versions-of-list (list)
  "Return the name of the file that tells from which versions of their files the texts of the file LIST began."
  (concat (file-name-directory list) "versions-of-" (file-name-nondirectory list)))

(defun told-of-list (list)
  "Return the name of the file that tells of which texts of the file LIST the user has heard."
  (concat (file-name-directory list) "told-of-" (file-name-nondirectory list)))

(defun delete-list (list)
  "Delete the file LIST and those that tell more about its texts."
  (dolist (name (list list (versions-of-list list) (told-of-list list)))
    (if (file-exists-p name) (delete-file name))))

(defun version-of-auto-saved-text (saved)
  "Return from which version of its file the text in the auto-save file SAVED began, or nil if that is not known."
  (let ((truename (file-truename saved)) (directory (own-auto-save-directory)) newest version)
    (dolist (versions (if (file-readable-p directory) (directory-files directory t "\\`versions-of-")))
      (condition-case nil
          (dolist (entry (read-auto-save-list versions))
            (when (and (equal (file-name-nondirectory (car entry)) (file-name-nondirectory saved))
                       (equal (file-truename (car entry)) truename) ; asked last: a server may not answer
                       (or (null newest) (file-newer-than-file-p versions newest)))
              (setq newest versions
                    version (cdr entry))))
        (error nil)))                   ; it is damaged, or another editor has just saved everything
    version))

(defun recover-text (saved)
  "Give the current buffer the text of the auto-save file SAVED, which is the buffer's own from now on.
It stays that of another editor that is changing the same file, also when its lock was taken over, and that of
another user. Who saves the text is asked about what others have written since it began, or if that is not known."
  (let* ((version (version-of-auto-saved-text saved))
         (own (or version (assoc saved (left-auto-save-files buffer-file-name))))
         (others (or (not (or own (= (nth 2 (file-attributes saved)) (user-uid))))
                     (and buffer-file-name (stringp (file-locked-p buffer-file-name)))
                     (others-auto-save-there-p saved))))
    (let ((buffer-read-only nil) (recovering-text t))
      (widen)
      (replace-text-by-file saved nil))
    (cond ((null buffer-file-name))
          (version (set-visited-file-version version))
          ((not (or own (not (file-exists-p buffer-file-name)))) (set-visited-file-modtime '(0 . 1))))
    (goto-char (point-min))
    (setq buffer-auto-save-file-name saved
          own-auto-save-files (if (not others) (list saved)) ; what was auto-saved of the text that was here stays
          buffer-backed-up nil))        ; and so does what was saved, which the other text need not have
  (set-buffer-auto-saved)
  (list-auto-save-files)                ; tells other editors whose it is
  (take-off-earlier-lists saved)
  (message "This is the auto-saved text; save it to keep it"))

(defun outlives-crash-p (saved)
  "Say whether the next run will know of the current text, recovered from SAVED, without the lists of earlier ones."
  (or (not (buffer-modified-p))         ; it is what the file holds
      (condition-case nil               ; the disk may be full
          (rassoc saved (read-auto-save-list auto-save-list-file-name))
        (error nil))))

(defun take-off-earlier-lists (saved)
  "Take the auto-save file SAVED off the lists of earlier runs if that of this run has it.
Once the text is saved, another user who changes the same file may use the name."
  (dolist (list (if (outlives-crash-p saved) (lists-of-other-runs nil)))
    (dolist (name (list list (versions-of-list list)))
      (condition-case nil
          (let* ((entries (read-auto-save-list name))
                 (others (delq nil (mapcar (lambda (entry)
                                             (unless (member saved (list (car entry) (cdr entry))) entry))
                                           entries))))
            (cond ((equal others entries))
                  (others (write-region (mapconcat (lambda (entry) (concat (car entry) "\n" (cdr entry) "\n")) others "")
                                        nil name nil 'quiet))
                  ((equal name list) (delete-list list))
                  (t (delete-file name))))
        (error nil)))))                 ; the text is there all the same

(defun begin-auto-save-list ()
  "Choose the file that lists the auto-save files of this run."
  (setq auto-save-list-file-name
        (make-temp-name (concat (own-auto-save-directory) (format "list-%d-" (quill-pid))))))

(defun recover-session ()
  "Offer the files that earlier runs of the editor have auto-saved and not saved, one by one."
  (interactive)
  (let* ((count 0)
         (recovered (auto-save-files-of-changed-texts))
         (offered recovered))
    ;; Of several lost texts of a file, the first gets the buffer that visits it: that is the newest.
    (dolist (list (sort (lists-of-other-runs nil) 'file-newer-than-file-p))
      (let (left)
        (dolist (entry (if (file-exists-p list) (read-auto-save-list list))) ; another may have named the same only
          (if (or (member (cdr entry) recovered)
                  ;; It may be on a disk that is not mounted yet.
                  (not (file-directory-p (file-name-directory (cdr entry)))))
              (setq left t))
          ;; Whoever works on the same text each day may have many lists that name the same file.
          (when (and (not (member (cdr entry) offered)) (auto-saved-by-owner-p (cdr entry) (car entry)))
            (setq count (1+ count))
            (push (cdr entry) offered)
            (if (yes-or-no-p (format (if (and (car entry) (saved-later-p (car entry) (cdr entry)))
                                         "Saved later.  Recover the older text of %s? "
                                       "Recover %s? ")
                                     (or (car entry) (cdr entry)))) ; several may have the same last part
                (progn (if (and (car entry) (not (visited-and-modified-p (car entry))))
                           (find-file (car entry))
                         (switch-to-buffer (generate-new-buffer (file-name-nondirectory (cdr entry)))))
                       (recover-text (cdr entry))
                       (unless (outlives-crash-p (cdr entry)) (setq left t)))
              (remember-refused-text (cdr entry) list)
              (setq left t))))
        ;; That of this run has what was recovered. Nothing is auto-saved here: the user may look for what he has deleted.
        (list-auto-save-files)
        (unless left
          (delete-list list))))
    (if (= count 0) (message "(No auto-saved files to recover)"))))

(defun notes-to-recover-p ()
  "Say whether earlier runs of the editor have left auto-saved texts of no file that the user has not refused.
Of files, their user hears when he opens them; here, a server that does not answer could hold up the start."
  (condition-case nil
      (let (found)
        (dolist (list (lists-of-other-runs nil))
          (dolist (entry (read-auto-save-list list))
            (if (and (null (car entry)) (auto-saved-by-owner-p (cdr entry) nil)
                     (hears-of-text-p (list (cons (cdr entry) list))))
                (setq found t))))
        found)
    (error nil)))                       ; the editor starts all the same

(defun auto-save-files-of-changed-texts ()
  "Return the names of the auto-save files that unsaved texts of this run have. No other text may be written there."
  (let (names)
    (dolist (buffer (buffer-list))
      (if (buffer-modified-p buffer)
          (save-excursion
            (set-buffer buffer)
            (setq names (append own-auto-save-files names)))))
    names))

(defun visited-and-modified-p (file)
  "Say whether a buffer holds changes of FILE that are not saved, such as another text that was recovered."
  (let ((buffer (buffer-visiting file)))
    (and buffer (buffer-modified-p buffer))))

(defun others-auto-save-there-p (name)
  "Say whether the auto-save file NAME has a text that is being changed in another editor."
  (let ((truename (file-truename name)) found)
    (dolist (list (if (file-readable-p (own-auto-save-directory)) (lists-of-other-runs t)))
      (condition-case nil
          (dolist (entry (read-auto-save-list list))
            (if (equal (file-truename (cdr entry)) truename) (setq found t)))
        (file-error nil)))              ; that editor has just saved everything
    found))

(defun lists-of-other-runs (going-on)
  "Return the names of the lists that editors have left which run no longer; with GOING-ON t, those of others that do."
  (let ((directory (own-auto-save-directory)) lists)
    (if (file-directory-p directory)
        (dolist (list (directory-files directory t "\\`list-[0-9]+-"))
          (let ((process (string-to-number (substring list (+ (length directory) 5)))))
            ;; In a container, each run may have the same number.
            (if (and (not (equal list auto-save-list-file-name))
                     (eq going-on (and (/= process (quill-pid)) (editor-runs-p process) t)))
                (push list lists)))))
    lists))

(defun editor-runs-p (process)
  "Say whether the process of number PROCESS is an editor."
  (let ((program (file-symlink-p (format "/proc/%d/exe" process)))) ; whatever name it was started by
    (and program (string-match "/tessel[^/]*\\'" program))))

(defun lines-of-file (name)
  "Return the lines of the file NAME."
  (let ((buffer (generate-new-buffer " *lines*")) lines)
    (unwind-protect
        (save-excursion
          (set-buffer buffer)
          (insert-file-contents name)
          (while (not (eobp))
            (push (buffer-substring (point) (point-at-eol)) lines)
            (forward-line 1)))
      (kill-buffer buffer))
    (nreverse lines)))

(defun read-auto-save-list (list)
  "Return the entries of the file LIST: ((FILE . AUTO-SAVE-FILE) ...), FILE nil for a buffer without a file."
  (let ((lines (lines-of-file list)) entries)
    (while (cdr lines)
      (push (cons (if (string= (car lines) "") nil (car lines)) (cadr lines)) entries)
      (setq lines (cddr lines)))
    (nreverse entries)))
