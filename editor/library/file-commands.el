;;; file-commands.el --- visiting and saving files

;; ---- Major modes by file name

(defvar auto-mode-alist
  '(("\\.el\\'" . lisp-mode)
    ("\\.\\(lisp\\|lsp\\|scm\\|tessel\\)\\'" . lisp-mode) ; also for ~/.tessel
    ("\\.\\([chCH]\\|cc\\|hh\\|cpp\\|hpp\\|cxx\\|java\\|js\\)\\'" . c-mode)
    ("\\.\\(te?xt\\|md\\)\\'" . text-mode))
  "The major modes of new buffers: ((REGEXP . MODE) ...), the first whose REGEXP matches the file's name.")

(defvar first-line-modes '(("c++" . c-mode))
  "Other names of major modes in first lines: ((NAME . MODE) ...).")

(defun normal-mode ()
  "Choose the major mode by a first line that says -*- MODE -*-, or by the name of the file."
  (interactive)
  (let (mode)
    (condition-case problem
        (progn (setq mode (mode-of-file))
               (funcall mode))
      (error
       (unless (eq major-mode mode)     ; the error came after the mode's hook began
         (fundamental-mode))
       (message "Error in %s: %s" (or mode 'auto-mode-alist) (error-message-string problem))))))

(defun mode-of-file ()
  "Return the major mode for this text, by its first line or the name of its file."
  (let ((mode (mode-of-first-line)) (rules (if buffer-file-name auto-mode-alist)))
    (while (and (null mode) rules)
      (if (string-match (car (car rules)) buffer-file-name) (setq mode (cdr (car rules))))
      (setq rules (cdr rules)))
    (or mode default-major-mode 'fundamental-mode)))

(defun mode-of-first-line ()
  "Return the mode that the first line names, as in -*- MODE -*- or -*- mode: MODE; ... -*-, or nil.
Only modes of `auto-mode-alist' count: others are for the user to choose, and could do harm."
  (save-excursion
    (goto-char (point-min))
    ;; A regexp for the whole line could take hours if the line is long.
    (let* ((line-end (point-at-eol))
           (start (search-forward "-*-" line-end t))
           (end (if start (search-forward "-*-" line-end t))))
      (when end
        (save-restriction
          (narrow-to-region start (- end 3))
          (goto-char start)
          (if (looking-at "\\(.*[ \t;]mode:\\)?[ \t]*\\([-A-Za-z0-9+]+\\)[ \t]*\\(;.*\\)?\\'")
              (let* ((name (downcase (match-string 2)))
                     (mode (or (cdr (assoc name first-line-modes)) (intern (concat name "-mode")))))
                (if (rassq mode auto-mode-alist) mode))))))))

;; ---- Visiting

(defvar find-file-hooks nil
  "Functions that are called when a file has been read into its own buffer.")

(defvar find-file-not-found-hooks nil
  "Functions that are called for a file that does not exist, until one returns non-nil.")

(defun find-file (name)
  "Edit the file NAME: show its buffer, after reading the file if no buffer visits it."
  (interactive "FFind file: ")
  (switch-to-buffer (find-file-noselect name)))

(defun find-file-other-window (name)
  "Edit the file NAME in another window."
  (interactive "FFind file in other window: ")
  (switch-to-buffer-other-window (find-file-noselect name)))

(defun find-file-read-only (name)
  "Visit the file NAME in a read-only buffer."
  (interactive "fFind file read-only: ")
  (find-file name)
  (setq buffer-read-only t))

(defun find-alternate-file (name)
  "Edit the file NAME in place of the current buffer, which is killed."
  (interactive (list (read-file-name "Find alternate file: " nil buffer-file-name)))
  (let ((old (current-buffer)))
    ;; The question below comes only for buffers that have a file or are auto-saved.
    ;; So turn on auto-saving for text that the user wrote in a buffer without a file.
    (auto-save-notes)
    (if (and (buffer-modified-p)
             (or buffer-file-name buffer-auto-save-file-name)
             (not (yes-or-no-p (format "Buffer %s is modified; kill anyway? " (buffer-name)))))
        (error "Aborted"))
    (if (eq (buffer-visiting name) old)
        (revert-buffer t t)
      (find-file name)
      (save-excursion
        (set-buffer old)
        (set-buffer-modified-p nil)
        (delete-auto-save-file-if-necessary))
      (kill-buffer old))))

(defun buffer-name-of-file (name)
  "Return the name for a buffer that visits the file NAME: that of the file without its directory."
  (let ((short (file-name-nondirectory name)))
    (cond ((string= short "") name)
          ;; Names that begin with a blank or * are for the editor's own buffers.
          ((memq (aref short 0) '(?\  ?*)) (concat "|" short))
          (t short))))

(defun create-file-buffer (name)
  "Make a buffer for the file NAME, and name it after the file."
  (generate-new-buffer (buffer-name-of-file name)))

(defun generate-new-buffer (name)
  "Make a buffer called NAME, or NAME<2> and so on if that name is taken."
  (get-buffer-create (generate-new-buffer-name name)))

(defun buffer-visiting (file)
  "Return the buffer that visits FILE by this name or, through links, by another name; or nil."
  (or (get-file-buffer file)
      (let ((find-file-compare-truenames t)) (get-file-buffer file))))

(defun find-file-noselect (name)
  "Return the buffer that visits the file NAME, after reading the file if there was none."
  (let* ((file (expand-file-name name)) (buffer (buffer-visiting file)))
    (cond ((file-directory-p file) (error "%s is a directory" file))
          (buffer (find-file-check-changed buffer))
          (t (setq buffer (create-file-buffer file))
             (save-excursion
               (set-buffer buffer)
               (condition-case problem
                   (buffer-gets-file file t)
                 (t (set-buffer-modified-p nil)
                    (kill-buffer buffer)
                    (signal (car problem) (cdr problem))))
               (after-find-file))))
    buffer))

(defun agreed-for-visited-file-p (question)
  "Ask QUESTION about the file of the current buffer, and return t if the answer is yes.
It is an error if the buffer was killed or got another file while the question was open."
  (let ((file buffer-file-name))
    (when (yes-or-no-p question)
      (or (equal file buffer-file-name)
          (error "%s is no longer the file of this text" (file-name-nondirectory file))))))

(defun find-file-check-changed (buffer)
  "If the file of BUFFER has changed on disk, offer to read it again."
  (let ((current (current-buffer)))     ; `save-excursion' would lose the place that `revert-buffer' returns to
    (unwind-protect
        (progn
          (set-buffer buffer)
          (if (and (visited-file-changed-p)
                   (file-exists-p buffer-file-name)
                   (agreed-for-visited-file-p (format (if (buffer-modified-p)
                                                          "File %s changed on disk; discard your edits? "
                                                        "File %s changed on disk; read it again? ")
                                                      (file-name-nondirectory buffer-file-name))))
              (revert-buffer t t)))
      (if (buffer-name current) (set-buffer current)))))

(defun buffer-gets-file (file &optional read)
  "Let the current buffer visit FILE, an absolute name, and adapt what depends on the name.
With READ, read the file. Otherwise the buffer keeps its text, and counts as modified."
  (unlock-buffer)
  (setq buffer-file-truename nil)       ; so that the next line does not lock the old file
  (set-buffer-modified-p (not read))
  (setq buffer-file-name file
        default-directory (file-name-directory file)
        buffer-backed-up nil)
  (let ((truename (compute-buffer-file-truename)))
    ;; FILE may be the auto-save file of some buffer. That buffer must no longer overwrite or delete it.
    (dolist (buffer (buffer-list))
      (save-excursion
        (set-buffer buffer)
        (setq own-auto-save-files (delete truename own-auto-save-files)))))
  (setq buffer-read-only nil)           ; the default may be t
  (if read
      (progn
        (read-visited-file)
        (setq buffer-backed-up (in-temporary-directory-p buffer-file-truename))) ; no backup of temporary files
    (set-visited-file-modtime '(65535 . 65535)) ; means that there is no file
    (if (file-exists-p file) (set-visited-file-modtime))
    (unless (string= (buffer-name) (buffer-name-of-file file))
      (rename-buffer (buffer-name-of-file file) t)))
  (setq buffer-read-only (and (file-exists-p file) (not (file-writable-p file))))
  (if (or buffer-auto-save-file-name auto-save-default) (rename-auto-save-file))
  (lock-buffer))

(defun in-temporary-directory-p (file)
  "Say whether FILE is in a directory for temporary files, where everybody can make files but delete only their own."
  (let ((modes (file-modes (file-name-directory file))))
    (and modes (= (logand modes 514) 514)))) ; sticky, and others can write

(defun read-visited-file ()
  "Read the file of the current buffer, which is empty, if the file exists."
  (condition-case problem
      (insert-file-contents buffer-file-name t)
    (file-error
     (if (file-exists-p buffer-file-name)
         (signal (car problem) (cdr problem)))
     (unless (run-hook-with-args-until-success 'find-file-not-found-hooks)
       (message (if (file-directory-p default-directory)
                    "(New file)"
                  "(New file; its directory does not exist, M-x make-directory creates it)"))))))

(defun after-find-file ()
  "Set up a buffer after its file was read: its mode, hooks, and a message if there is an auto-save file."
  (goto-char (point-min))
  (let ((saved (newer-auto-save-file buffer-file-name t)))
    (normal-mode)
    (run-hook-reporting-errors 'find-file-hooks)
    (if saved                           ; shown last, so that no message of a hook hides it
        (message (if (file-newer-than-file-p buffer-file-name saved)
                     "Auto save file %s has an older text; consider M-x recover-file"
                   "Auto save file %s is newer; consider M-x recover-file")
                 (file-name-nondirectory saved)))))

(defun run-hook-reporting-errors (hook)
  "Call the functions of HOOK, a symbol. Report an error as a message, and return normally."
  (condition-case problem
      (run-hooks hook)
    (error (message "Error in %s: %s" hook (error-message-string problem)))))

(defun insert-file (name)
  "Insert the text of the file NAME after point, and set the mark after it."
  (interactive "*fInsert file: ")
  (push-mark (+ (point) (cadr (insert-file-contents name)))))

(defun revert-buffer (&optional ignore-auto-save no-question)
  "Replace the text of the current buffer by that of its file.
Offer the auto-save file instead when it is newer, unless IGNORE-AUTO-SAVE. Ask first, unless NO-QUESTION.
Point stays at its text; if that was replaced, it stays in its line and column."
  (interactive)
  (let* ((saved (and (not ignore-auto-save) buffer-auto-save-file-name (recent-auto-save-p)
                     (file-exists-p buffer-auto-save-file-name)
                     (agreed-for-visited-file-p
                      "Buffer has been auto-saved recently.  Revert from auto-save file? ")))
         (file (if saved buffer-auto-save-file-name buffer-file-name)))
    (cond ((null file) (error "This buffer has no file"))
          ((not (file-readable-p file)) (error "File %s cannot be read" file)))
    (when (or no-question (agreed-for-visited-file-p (format "Revert buffer from file %s? " file)))
      (widen)
      (let ((buffer-read-only nil) (recovering-text saved)
            (before (point)) (after (- (point-max) (point)))
            (line (1+ (count-lines 1 (point-at-bol)))) (column (current-column)))
        (replace-text-by-file file (not saved))
        (or saved (delete-auto-save-file-if-necessary))
        (unless (or (= (point) before) (= (- (point-max) (point)) after))
          (goto-line line)
          (move-to-column column)))
      t)))

;; ---- Saving

(defun make-directory (directory &optional parents)
  "Create DIRECTORY; with PARENTS, as when called interactively, also its missing parents."
  (interactive (list (read-file-name "Create directory: ") t))
  (let* ((name (directory-file-name (expand-file-name directory)))
         (above (file-name-directory name)))
    (if (and parents (not (file-directory-p above)))
        (make-directory above t))
    (make-directory-internal name)))

(defvar make-backup-files t
  "*Non-nil means that the first save of a file copies the old one to a backup, whose name ends in ~.
Files in directories for temporary ones, such as /tmp, get no backup.")

(defvar require-final-newline 'keep
  "*Non-nil means that saving adds a newline at the end of the text if there is none; `ask' means to ask first.
`keep' means to add one unless the old file has none either.")

(defvar write-file-hooks nil
  "Functions that are called before a buffer is saved. If one returns non-nil, it has saved the buffer itself.")

(defvar after-save-hook nil
  "Functions that are called when a buffer has been saved.")

(defun save-buffer ()
  "Save the current buffer in its file if it is modified, or if its file does not exist."
  (interactive)
  (cond ((null buffer-file-name)
         (call-interactively 'write-file))
        ((and (not (buffer-modified-p)) (file-exists-p buffer-file-name))
         (message "(No changes need to be saved)"))
        (t
         (let ((truename (file-truename buffer-file-name)))
           (unless (equal truename buffer-file-truename) ; a link leads elsewhere now
             (unlock-buffer)
             (setq buffer-file-truename truename
                   buffer-backed-up nil)
             (if buffer-auto-save-file-name (rename-auto-save-file)))
           ;; If the file was deleted, the buffer can be unmodified. But its text is in no file now, so mark it as
           ;; modified until it is saved.
           (set-buffer-modified-p t)
           (save-visited-file)))))

(defun save-visited-file ()
  "Save the current buffer in its file."
  (save-restriction
    (widen)
    (add-final-newline)
    (or (run-write-file-hooks) (save-buffer-to-file)))
  (delete-auto-save-file-if-necessary)
  (set-buffer-auto-saved)
  (run-hook-reporting-errors 'after-save-hook))

(defun run-write-file-hooks ()
  "Return non-nil if a function of `write-file-hooks' has saved the buffer. After an error, offer to save it anyway."
  (let ((buffer (current-buffer)))
    (prog1 (condition-case problem
               (run-hook-with-args-until-success 'write-file-hooks)
             ((error quit)              ; quit: the user stops an endless function with C-g
              (if (or (noninteractive)
                      (not (yes-or-no-p (format "Error in write-file-hooks: %s; save anyway? "
                                                (error-message-string problem)))))
                  (signal (car problem) (cdr problem)))))
      (set-buffer buffer))))

(defun add-final-newline ()
  "Add a newline at the end of the text if `require-final-newline' says so."
  (if (and (> (buffer-size) 0)
           (not (eq (char-before (point-max)) ?\n))
           (cond ((eq require-final-newline 'keep) (not without-final-newline))
                 ((eq require-final-newline 'ask)
                  (y-or-n-p (format "Buffer %s does not end in newline.  Add one? " (buffer-name))))
                 (t require-final-newline)))
      (save-excursion
        (let ((buffer-read-only nil))
          (goto-char (point-max))
          (condition-case nil           ; the end of the text may be read-only
              (insert "\n")
            (error nil)))))
  (setq without-final-newline (not (memq (char-before (point-max)) '(nil ?\n)))))

(defun save-buffer-to-file ()
  "Write the whole buffer to its file. The first time, copy the old file to a backup."
  (let* ((file buffer-file-truename)
         (modes (file-modes file))
         (protected (and modes (not (file-writable-p file))))
         (skipped-questions '(lock))
         problem)
    (if (and protected
             (not (agreed-for-visited-file-p (format "File %s is write-protected; try to save anyway? "
                                                     (file-name-nondirectory file)))))
        (error "Not saved: the file is write-protected"))
    (when (and (file-exists-p file) (visited-file-changed-p))
      (ring-for-question)
      (or (agreed-for-visited-file-p (format "%s has changed on disk.  Overwrite it? "
                                             (file-name-nondirectory buffer-file-name)))
          (error (substitute-command-keys "Not saved; \\[write-file] saves the text under another name")))
      (setq skipped-questions '(lock changes)
            buffer-backed-up nil))      ; so that the changed file is backed up
    (if (and make-backup-files (not buffer-backed-up) (file-regular-p file))
        (condition-case condition
            (progn (copy-file file (concat file "~") 'anew t)
                   (setq buffer-backed-up t))
          (file-error (setq problem condition))))
    (unwind-protect
        (progn (if protected (set-file-modes file (logior modes 128))) ; the owner can write
               (write-region nil nil file nil buffer-file-name file))
      (if protected (set-file-modes file modes))
      (setq skipped-questions '(lock changes))
      (lock-buffer))                    ; a buffer that is still modified needs its lock
    (if problem
        (message "Wrote %s without a backup: %s" (file-name-nondirectory file)
                 (or (nth 2 problem) (error-message-string problem))))))

(defun set-visited-file-name (name)
  "Let the current buffer visit the file NAME, without reading it. Ask first if the file exists.
If NAME is a directory, the file there gets the name of the old file or of the buffer."
  (interactive "FSet visited file name: ")
  (let ((file (expand-file-name name)) (auto-save-default auto-save-default))
    (if (file-directory-p file)
        (setq file (expand-file-name (if buffer-file-name (file-name-nondirectory buffer-file-name) (buffer-name))
                                     file)))
    (unless (or (file-exists-p file) (file-writable-p file))
      (error (if (file-directory-p (file-name-directory file)) "Directory %s cannot be written"
               "Directory %s does not exist")
             (file-name-directory file)))
    (confirm-overwriting file)
    (if (and buffer-file-name (null buffer-auto-save-file-name))
        (setq auto-save-default nil))   ; the user has turned auto-saving off: leave it off
    (let ((chosen (not (or buffer-file-name (eq major-mode 'lisp-interaction-mode)))))
      (buffer-gets-file file)
      ;; A mode that the user has chosen for a text without a file stays, unless the name asks for another one.
      (unless (memq (mode-of-file) (list major-mode (if chosen default-major-mode)))
        (normal-mode)))))

(defun write-file (name)
  "Save the current buffer as the file NAME, which it visits from now on."
  (interactive (list (read-file-name (if buffer-file-name "Write file: " "File to save in: ") nil buffer-file-name)))
  (set-visited-file-name name)
  (save-visited-file))

(defun append-to-file (start end name)
  "Write the text between START and END to the end of the file NAME."
  (interactive "r\nFAppend to file: ")
  (write-region start end (expand-file-name name) t))

(defun cd (directory)
  "Make DIRECTORY the one to which file names in this buffer are relative."
  (interactive "DChange default directory: ")
  (let ((directory (file-name-as-directory (expand-file-name directory))))
    (or (file-accessible-directory-p directory) (error "Cannot cd to %s" directory))
    (setq default-directory directory)
    (pwd)))

(defun pwd ()
  "Show the directory to which file names in this buffer are relative."
  (interactive)
  (message "Directory %s" default-directory))

(defun save-some-buffers (&optional no-question)
  "Offer to save each modified buffer that visits a file. With a prefix argument, save them without asking."
  (interactive "P")
  (let ((count 0) problems)
    (dolist (buffer (unsaved-buffers))
      (when (or no-question (y-or-n-p (format "Save file %s? " (buffer-file-name buffer))))
        (save-excursion
          (set-buffer buffer)
          (condition-case problem
              (save-buffer)
            (error (push (error-message-string problem) problems))))
        (setq count (1+ count))))
    (if problems (error "%s" (mapconcat 'identity (nreverse problems) "; ")))
    (if (= count 0) (message "(No files need saving)"))))

(defun unsaved-buffers ()
  "Return the modified buffers that visit files."
  (delq nil (mapcar (lambda (buffer) (if (and (buffer-file-name buffer) (buffer-modified-p buffer)) buffer))
                    (buffer-list))))

(defvar kill-quill-hook nil
  "Functions that are called before the editor ends.")

(defun save-buffers-kill-quill (&optional no-question)
  "Offer to save each modified buffer, then end the editor. Ask first if that ends running programs.
With a prefix argument, save the buffers without asking."
  (interactive "P")
  (let ((enable-recursive-minibuffers t)) ; another question may already be open
    (save-some-buffers no-question)
    (when (and (or (null (unsaved-buffers))
                   (yes-or-no-p (format "Not saved: %s; exit anyway? "
                                        (mapconcat 'buffer-name (unsaved-buffers) ", "))))
               (processes-may-end-p))
      (let ((kill-quill-hook kill-quill-hook))
        (add-hook 'kill-quill-hook 'delete-auto-save-files-at-the-end t) ; last: other functions may prevent the exit
        (condition-case problem
            (kill-quill)
          ((error quit)
           (when (yes-or-no-p (format "Error in kill-quill-hook: %s; exit anyway? " (error-message-string problem)))
             (setq kill-quill-hook '(delete-auto-save-files-at-the-end))
             (kill-quill))))))))
