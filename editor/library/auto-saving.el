;;; auto-saving.el --- auto-save files, and recovering texts from them

;; The auto-save file of x is #x#, beside x. If that name is taken, it is #x<2># and so on; if nothing can be written
;; beside x, it is in `auto-save-directory'. Buffers without a file have their auto-save files there, too.
;;
;; The auto-save file is deleted when its text is saved or given up. If it still exists when x is visited, a message
;; says so. Each run of the editor also keeps a list of its auto-save files, for `recover-session'.

(defvar auto-save-default t
  "*Non-nil means that changed texts are auto-saved.")

(defvar delete-auto-save-files t
  "*Non-nil means that saving a buffer deletes its auto-save file.")

(defvar auto-save-directory "~/.tessel-saves/"
  "*The directory for auto-save files that cannot be beside their files, and for lists of auto-save files.")

(defun own-auto-save-directory ()
  "Return the absolute name of `auto-save-directory', or of its default if that is not a string."
  (file-name-as-directory
   (private-file-name (if (stringp auto-save-directory) auto-save-directory "~/.tessel-saves/"))))

(defun make-auto-save-directory ()
  "Make `auto-save-directory' if it does not exist. Return non-nil if files can be written there."
  (let ((directory (own-auto-save-directory)))
    (unless (file-directory-p directory)
      (condition-case nil (make-private-directory directory) (file-error nil)))
    (file-writable-p directory)))

;; ---- Names

(defun auto-save-names (file elsewhere)
  "Return the names for auto-save files of FILE beside it; with ELSEWHERE, those in `auto-save-directory'."
  (let* ((file (condition-case nil
                   (file-truename file) ; the same for all links to the file
                 (file-error file)))
         (name (file-name-nondirectory file))
         (start (if elsewhere
                    ;; The digest distinguishes files of the same name in several directories.
                    (concat (own-auto-save-directory) "#" (substring name 0 (min (length name) 231))
                            "." (substring (md5 file) 0 8))
                  (concat (file-name-directory file) "#" name))))
    (mapcar (lambda (end) (concat start end))
            '("#" "<2>#" "<3>#" "<4>#" "<5>#" "<6>#" "<7>#" "<8>#" "<9>#"))))

(defun auto-save-file-name-of (file &optional elsewhere)
  "Return an unused name for an auto-save file of FILE; with ELSEWHERE, one in `auto-save-directory'.
If all names are taken, return that of the oldest file."
  (let* ((names (append (unless elsewhere (auto-save-names file nil)) (auto-save-names file t)))
         (oldest (car names)))
    (while (and names (file-exists-p (car names)))
      (if (file-newer-than-file-p oldest (car names)) (setq oldest (car names)))
      (setq names (cdr names)))
    (or (car names) oldest)))

(defun auto-saved-file ()
  "Return the name of the current buffer's file. For a buffer without a file, make one up in `auto-save-directory'."
  (or buffer-file-name
      (concat (own-auto-save-directory) "%"
              (mapconcat (lambda (character) (if (eq character ?/) "!" (char-to-string character)))
                         (buffer-name) ""))))

;; ---- Auto-saving

(defvar own-auto-save-files nil
  "The names of the auto-save files that the current buffer has written since its file was saved.")
(make-variable-buffer-local 'own-auto-save-files)
(put 'own-auto-save-files 'permanent-local t) ; a new major mode keeps it

(defun auto-save-mode (&optional argument)
  "Turn auto-saving of the current buffer on or off; with a prefix argument, on if it is positive."
  (interactive "P")
  (if (mode-after-toggle buffer-auto-save-file-name argument)
      (progn (rename-auto-save-file)
             (setq buffer-saved-size (max buffer-saved-size 0)))
    (setq buffer-auto-save-file-name nil
          buffer-saved-size -1))        ; keeps `auto-save-notes' from turning it on again
  (if (interactive-p) (message "Auto-save %s" (if buffer-auto-save-file-name "on" "off")))
  buffer-auto-save-file-name)

(defun auto-save-notes ()
  "Turn on auto-saving for all changed buffers of the user that have no file. Each auto-save calls this.
Names of programs' buffers begin with a star or a blank. All others are the user's, and so is \"*scratch*\"."
  (save-match-data                      ; this runs in the middle of commands
    (dolist (buffer (buffer-list))
      (save-excursion
        (set-buffer buffer)
        (if (and auto-save-default (not (noninteractive))
                 (buffer-modified-p) (null buffer-file-name) (null buffer-auto-save-file-name)
                 (> (buffer-size) 0)
                 (>= buffer-saved-size 0) ; else the user has turned auto-saving off
                 (or (equal (buffer-name) "*scratch*") (not (string-match "\\`[* ]" (buffer-name))))
                 (make-auto-save-directory)) ; without the directory, each auto-save would report an error
            (rename-auto-save-file))))))

(defun auto-save-killed-notes ()
  "Call `auto-save-notes' if the user, not a program, is killing a buffer.
`kill-buffer' calls this first, because it asks only about buffers that are auto-saved."
  (if (or (consp this-command)          ; chosen in a menu
          (memq this-command '(kill-buffer delete-windows-and-buffer buffer-menu-execute)))
      (auto-save-notes)))

(defun rename-auto-save-file ()
  "Name the current buffer's auto-save file after the buffer's file. Rename it if it exists already."
  (let ((old buffer-auto-save-file-name))
    (setq buffer-auto-save-file-name (auto-save-file-name-of (auto-saved-file)))
    (when (and (member old own-auto-save-files) (file-exists-p old))
      (condition-case nil
          (progn (rename-file old buffer-auto-save-file-name t)
                 (setcar (member old own-auto-save-files) buffer-auto-save-file-name))
        (file-error                     ; the disk may be full
         (setq buffer-auto-save-file-name old)))
      (list-auto-save-files))))

(defun list-auto-save-files ()
  "Write the list of this run's auto-save files anew, without auto-saving anything."
  (save-excursion
    (set-buffer (get-buffer-create " *nothing to save*"))
    (let (auto-save-hook) (do-auto-save t t))))

(defun choose-auto-save-file (failed)
  "Choose the file for the text of the current buffer, which is about to be auto-saved. The editor calls this.
FAILED means that the last choice could not be written. Return nil if there is no other place."
  (save-match-data                      ; this runs in the middle of commands
    (let ((file (auto-saved-file)) (name buffer-auto-save-file-name))
      (make-auto-save-directory)
      (cond ((not failed)
             ;; Do not overwrite another run's file. If `buffer-saved-size' is negative, a lot of text was deleted:
             ;; then do not overwrite this run's file either, because it still has that text.
             (if (and (or (< buffer-saved-size 0) (not (member name own-auto-save-files))) (file-exists-p name))
                 (setq name (auto-save-file-name-of file))))
            ((member name (auto-save-names file t)) (setq name nil))
            (t (setq name (auto-save-file-name-of file t))))
      (when name
        (or (member name own-auto-save-files) (push name own-auto-save-files))
        (setq buffer-auto-save-file-name name)))))

(defun delete-auto-save-file-if-necessary ()
  "Delete the auto-save files of the current buffer, unless `delete-auto-save-files' is nil."
  (when own-auto-save-files
    (if delete-auto-save-files
        (dolist (name own-auto-save-files)
          (condition-case nil
              (if (file-exists-p name) (delete-file name))
            (error nil))))
    (setq own-auto-save-files nil)
    (list-auto-save-files)))

(defun delete-auto-save-files-at-the-end ()
  "Delete the auto-save files when the editor ends, and keep it from writing them again.
Those of changed buffers without a file stay, because the user was not asked whether to save these buffers. But stray
letters, or a line of Lisp in *scratch*, are not worth a message at the next start."
  (dolist (buffer (buffer-list))
    (save-excursion
      (set-buffer buffer)
      (when (or buffer-file-name (not (buffer-modified-p)) (< (buffer-size) 4) (tried-out-lisp-p))
        (delete-auto-save-file-if-necessary)
        (setq buffer-auto-save-file-name nil
              buffer-saved-size -1))))) ; keeps `auto-save-notes' from turning it on again

(defun tried-out-lisp-p ()
  "Say whether the current buffer is for Lisp, and has only one line that calls a function, and maybe its value."
  (and (eq major-mode 'lisp-interaction-mode)
       (save-restriction
         (widen)
         (condition-case nil
             (let* ((text (concat "(" (buffer-string) ")")) (result (read-from-string text)) (forms (car result)))
               (and (= (cdr result) (length text))
                    (fboundp (car (car forms))) ; not a note such as (call Anna)
                    (not (string-match "(def\\|;" text)) ; definitions and comments are somebody's work
                    (atom (nth 1 forms)) ; a list may be another call
                    (= (count-lines 1 (point-max)) (length forms))
                    (<= (length forms) 2)))
           (error nil)))))

;; ---- Recovery

(defun auto-saved-by-owner-p (name file)
  "Say whether the auto-save file NAME exists and belongs to the user or to the owner of FILE, which may be nil.
In a directory that others can write to, they can make a file of that name."
  (let ((owner (nth 2 (file-attributes name))))
    (and owner
         (or (= owner (user-uid))
             (and file (eq owner (nth 2 (file-attributes (file-truename file)))))))))

(defun newer-auto-save-file (file &optional or-older)
  "Return the newest auto-save file of FILE, or nil if FILE is newer. With OR-OLDER, return it even if FILE is newer."
  (let ((newest (if (not or-older) file)))
    (dolist (name (append (auto-save-names file nil) (auto-save-names file t)))
      (if (and (auto-saved-by-owner-p name file)
               (not (and newest (file-newer-than-file-p newest name))))
          (setq newest name)))
    (if (not (eq newest file)) newest)))

(defun agreed-to-recover-p (file saved)
  "Ask whether to recover the text of FILE from its auto-save file SAVED. If not, offer to delete SAVED.
FILE is nil for a text without a file."
  (or (yes-or-no-p (format (if (and file (file-newer-than-file-p file saved))
                               "Recover the older text of %s? "
                             "Recover %s? ")
                           (or file saved)))
      (if (yes-or-no-p "Delete the auto-saved text? ") (delete-file saved))))

(defun recover-file (name)
  "Visit the file NAME with the text of its auto-save file."
  (interactive (list (read-file-name "Recover file: " nil buffer-file-name)))
  (let* ((file (expand-file-name name)) (saved (newer-auto-save-file file t)))
    (or saved (error "%s has no auto-save file" file))
    (when (agreed-to-recover-p file saved)
      (find-file file)
      (recover-text saved))))

(defun recover-text (saved)
  "Replace the text of the current buffer by that of SAVED, which becomes the buffer's auto-save file.
If another editor is changing the same file, SAVED stays that editor's."
  (let ((others (and buffer-file-name (stringp (file-locked-p buffer-file-name))))
        (file-is-newer (and buffer-file-name (file-newer-than-file-p buffer-file-name saved)))
        (buffer-read-only nil) (recovering-text t))
    (widen)
    (replace-text-by-file saved nil)
    (if file-is-newer (treat-file-as-changed))
    (goto-char (point-min))
    (setq buffer-auto-save-file-name saved
          own-auto-save-files (if (not others) (list saved))
          buffer-backed-up nil))
  (set-buffer-auto-saved)
  (list-auto-save-files)
  (message "This is the auto-saved text; save it to keep it"))

(defun recover-session ()
  "Offer the texts that earlier runs of the editor have auto-saved and that were not saved since, one by one."
  (interactive)
  (let ((texts (lost-texts)))
    (if (null texts) (message "(No auto-saved files to recover)"))
    (dolist (text texts)
      (let* ((file (car text)) (saved (cdr text)) (buffer (if file (buffer-visiting file))))
        (when (agreed-to-recover-p file saved)
          ;; If the file's buffer has changes, put this text into another buffer.
          (if (and file (not (and buffer (buffer-modified-p buffer))))
              (find-file file)
            (switch-to-buffer (generate-new-buffer (file-name-nondirectory saved))))
          (recover-text saved))))
    (setq texts (lost-texts))
    (dolist (list (auto-save-lists nil))
      (let (needed)
        (dolist (entry (read-auto-save-list list))
          (if (or (member entry texts)
                  (not (file-directory-p (file-name-directory (cdr entry))))) ; its disk may be mounted later
              (setq needed t)))
        (or needed (delete-file list))))))

(defun lost-texts (&optional only-notes)
  "Return the auto-saved texts of earlier runs of the editor, the newest first, without those of running ones.
The value is ((FILE . AUTO-SAVE-FILE) ...). FILE is nil for a text without a file; ONLY-NOTES means only those."
  (let ((known (mapcar 'cdr (apply 'append (mapcar 'read-auto-save-list (auto-save-lists t))))) texts)
    (dolist (entry (apply 'append (mapcar 'read-auto-save-list (auto-save-lists nil))))
      (when (and (not (and only-notes (car entry)))
                 (not (member (cdr entry) known))
                 (auto-saved-by-owner-p (cdr entry) (car entry)))
        (push (cdr entry) known)        ; several runs may have listed it
        (push entry texts)))
    (sort texts (lambda (a b) (file-newer-than-file-p (cdr a) (cdr b))))))

(defun begin-auto-save-list ()
  "Choose the file that lists the auto-save files of this run."
  (setq auto-save-list-file-name
        (make-temp-name (concat (own-auto-save-directory) (format "list-%d-" (quill-pid))))))

(defun auto-save-lists (running)
  "Return the names of the lists of auto-save files that earlier runs of the editor have left.
With RUNNING t, return those of the editors that are running, including this one."
  (let ((directory (own-auto-save-directory)) lists)
    (if (file-directory-p directory)
        (dolist (list (directory-files directory t "\\`list-[0-9]+-"))
          (let ((process (string-to-number (substring list (+ (length directory) 5)))))
            (if (eq running (or (equal list auto-save-list-file-name)
                                ;; Another list with this editor's process number is from an earlier run:
                                ;; in containers, each run may get the same number.
                                (and (/= process (quill-pid)) (editor-runs-p process))))
                (push list lists)))))
    lists))

(defun editor-runs-p (process)
  "Return t if the process with the number PROCESS is an editor, else nil."
  (let ((program (file-symlink-p (format "/proc/%d/exe" process))))
    (and program (string-match "/tessel[^/]*\\'" program) t)))

(defun read-auto-save-list (list)
  "Return the entries of the file LIST: ((FILE . AUTO-SAVE-FILE) ...). FILE is nil for a buffer without a file."
  (let ((buffer (generate-new-buffer " *list*")) entries)
    (unwind-protect
        (save-excursion
          (set-buffer buffer)
          (insert-file-contents list)
          (while (looking-at "\\(.*\\)\n\\(.+\\)\n")
            (push (cons (if (/= (match-end 1) (point)) (match-string 1)) (match-string 2)) entries)
            (goto-char (match-end 0))))
      (kill-buffer buffer))
    (nreverse entries)))
