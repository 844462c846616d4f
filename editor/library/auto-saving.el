;;; auto-saving.el --- what outlives a crash, and how to get it back

;; The auto-save file of x is #x# beside it. One that is there already holds what an earlier run of the editor, or
;; another one, has saved: then this one takes #x<2># and so on. Where the directory cannot be written, the
;; directory of one's own below is used. There each run also keeps the list of its auto-save files.

(defvar auto-save-default t
  "*Non-nil means that every file that is visited is auto-saved.")

(defvar delete-auto-save-files t
  "*Non-nil means that saving a buffer deletes its auto-save file.")

(defvar auto-save-directory "~/.tessel-saves/"
  "*The directory for lists of auto-save files, and for those that cannot be beside their files.")

(defun own-auto-save-directory ()
  "Return `auto-save-directory' as an absolute name, and make it if need be."
  (let ((directory (expand-file-name auto-save-directory)))
    (or (file-directory-p directory)
        (condition-case nil
            (make-private-directory directory)
          (file-error nil)))
    directory))

(defun auto-save-names (file)
  "Return the names that auto-save files of FILE can have, the usual one first."
  (let* ((directory (file-name-directory file))
         (name (file-name-nondirectory file))
         (longest 240)                  ; a name has 255 bytes at most
         (start (if (and (file-writable-p directory) (<= (length name) longest))
                    (concat directory "#" name)
                  ;; Files of the same name from several directories meet there.
                  (concat (own-auto-save-directory) "#" (substring name 0 (min (length name) (- longest 9)))
                          "." (substring (md5 file) 0 8)))))
    (mapcar (lambda (end) (concat start end))
            '("#" "<2>#" "<3>#" "<4>#" "<5>#" "<6>#" "<7>#" "<8>#" "<9>#"))))

(defun auto-save-file-name-of (file &optional taken)
  "Return the name for a new auto-save file of FILE; a later one than TAKEN, if that is one of them."
  (let* ((all (auto-save-names file))
         (names (or (cdr (member taken all)) all)))
    (while (and (cdr names) (file-exists-p (car names)))
      (setq names (cdr names)))
    (car names)))

(defun newer-auto-save-file (file)
  "Return the newest auto-save file of FILE if it is newer than FILE, else nil."
  (let (newest)
    (dolist (name (auto-save-names file))
      (if (file-newer-than-file-p name (or newest file)) (setq newest name)))
    newest))

(defun auto-save-mode (&optional argument)
  "Begin or end to auto-save the current buffer; with a prefix argument, begin if it is positive."
  (interactive "P")
  (if (if argument (> (prefix-numeric-value argument) 0) (null buffer-auto-save-file-name))
      (progn (rename-auto-save-file)
             ;; A buffer that had shrunk a lot is saved again, too.
             (setq buffer-saved-size (max buffer-saved-size 0)))
    (setq buffer-auto-save-file-name nil))
  (if (interactive-p) (message "Auto-save %s" (if buffer-auto-save-file-name "on" "off")))
  buffer-auto-save-file-name)

(defun rename-auto-save-file ()
  "Give the auto-save file of the current buffer the name that belongs to the buffer's file now."
  (let ((old buffer-auto-save-file-name)
        (file (or buffer-file-name
                  (expand-file-name (concat "%" (mapconcat (lambda (character)
                                                             (if (eq character ?/) "!" (char-to-string character)))
                                                           (buffer-name) ""))))))
    (unless (member old (auto-save-names file))
      (setq buffer-auto-save-file-name (auto-save-file-name-of file))
      (if (and old (recent-auto-save-p) (file-exists-p old))
          (rename-file old buffer-auto-save-file-name t)))))

(defvar own-auto-save-file nil
  "The name of the auto-save file that only the current buffer has written since its file was saved, or nil.")
(make-variable-buffer-local 'own-auto-save-file)

(defun keep-auto-save-file-of-others ()
  "Before the first change of the current buffer, give it another auto-save file if somebody has written that one.
One that is older than the buffer's file has no more use."
  (when (and buffer-file-name buffer-auto-save-file-name)
    (if (and (not (equal own-auto-save-file buffer-auto-save-file-name)) ; left when all changes were undone
             (file-newer-than-file-p buffer-auto-save-file-name buffer-file-name))
        (setq buffer-auto-save-file-name (auto-save-file-name-of buffer-file-name)))
    (setq own-auto-save-file buffer-auto-save-file-name)))
(add-hook 'first-change-hook 'keep-auto-save-file-of-others)

(defun leave-auto-save-file-to-others ()
  "Give the current buffer another auto-save file, unless it has written this one: another editor may do so."
  (if (and buffer-file-name buffer-auto-save-file-name (not (recent-auto-save-p)))
      (setq buffer-auto-save-file-name (auto-save-file-name-of buffer-file-name buffer-auto-save-file-name))))

(defun delete-auto-save-file-if-necessary ()
  "Delete the auto-save file of the current buffer, if `delete-auto-save-files' says so.
It is the buffer's own: there was none of that name, or an old one, before the buffer was changed."
  (setq own-auto-save-file nil)
  (if (and buffer-auto-save-file-name delete-auto-save-files
           (file-exists-p buffer-auto-save-file-name))
      (delete-file buffer-auto-save-file-name)))

;; ---- Recovery

(defun recover-file (name)
  "Visit the file NAME with the text of its auto-save file."
  (interactive (list (read-file-name "Recover file: " nil buffer-file-name)))
  (let* ((file (expand-file-name name)) (saved (newer-auto-save-file file)))
    (unless saved
      (error "Auto-save file %s not current" (car (auto-save-names file))))
    (when (yes-or-no-p (format "Recover auto save file %s? " saved))
      (find-file file)
      (recover-text saved))))

(defun recover-text (saved)
  "Give the current buffer the text of the auto-save file SAVED, which is the buffer's own from now on."
  (let ((buffer-read-only nil))
    (widen)
    (erase-buffer)
    (insert-file-contents saved))
  (goto-char (point-min))
  (setq buffer-auto-save-file-name saved)
  (set-buffer-auto-saved)
  (message "This is the auto-saved text; save it to keep it"))

(defun begin-auto-save-list ()
  "Choose the file that lists the auto-save files of this run."
  (setq auto-save-list-file-name
        (make-temp-name (expand-file-name (format "list-%d-" (quill-pid)) auto-save-directory))))

(defun recover-session ()
  "Offer the files that earlier runs of the editor have auto-saved and not saved, one by one."
  (interactive)
  (let ((count 0))
    (dolist (list (lists-of-ended-runs))
      (let (left)
        (dolist (entry (read-auto-save-list list))
          (when (file-exists-p (cdr entry))
            (setq count (1+ count))
            (if (yes-or-no-p (format "Recover %s? " (file-name-nondirectory (or (car entry) (cdr entry)))))
                (progn (if (and (car entry) (not (visited-and-modified-p (car entry))))
                           (find-file (car entry))
                         (switch-to-buffer (generate-new-buffer (file-name-nondirectory (cdr entry)))))
                       (recover-text (cdr entry)))
              (setq left t))))
        (do-auto-save t)                ; writes the list of this run, which has what was recovered
        (unless left (delete-file list))))
    (if (= count 0) (message "(No auto-saved files to recover)"))))

(defun visited-and-modified-p (file)
  "Say whether a buffer holds changes of FILE that are not saved, such as another text that was recovered."
  (let ((buffer (get-file-buffer file)))
    (and buffer (buffer-modified-p buffer))))

(defun lists-of-ended-runs ()
  "Return the names of the lists that editors have left which run no longer."
  (let ((directory (expand-file-name auto-save-directory)) lists)
    (if (file-directory-p directory)
        (dolist (list (directory-files directory t "\\`list-[0-9]+-"))
          (unless (editor-runs-p (string-to-number (substring list (+ (length directory) 5))))
            (push list lists))))
    lists))

(defun editor-runs-p (process)
  "Say whether the process of number PROCESS is an editor."
  (let ((name (format "/proc/%d/comm" process)))
    (and (file-exists-p name)
         (string-match "tessel" (car (lines-of-file name))))))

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
