;;; file-commands.el --- visiting and saving files

;; ---- Major modes by file name

(defvar auto-mode-alist
  '(("\\.el\\'" . lisp-mode)
    ("\\.\\(lisp\\|lsp\\|scm\\|tessel\\)\\'" . lisp-mode) ; also the init file
    ("\\.\\([chCH]\\|cc\\|hh\\|cpp\\|hpp\\|cxx\\|java\\|js\\)\\'" . c-mode)
    ("\\.\\(te?xt\\|md\\)\\'" . text-mode))
  "The major modes of new buffers: ((REGEXP . MODE) ...), the first whose REGEXP matches the file's name.")

(defvar first-line-modes '(("c++" . c-mode))
  "The major modes that a first line names in another way: ((NAME . MODE) ...).")

(defun normal-mode ()
  "Choose the major mode by a first line that says -*- MODE -*-, or by the name of the file."
  (interactive)
  (let ((mode (or (mode-of-file) default-major-mode 'fundamental-mode)))
    (condition-case problem
        (funcall mode)
      (error
       (unless (eq major-mode mode)     ; its hooks come last
         (fundamental-mode))
       (message "Error in %s: %s" mode (error-message-string problem))))))

(defun mode-of-file ()
  "Return the major mode that the first line or the name of the visited file asks for, or nil."
  (let* ((mode (mode-of-first-line))
         (rules (if buffer-file-name auto-mode-alist))
         (left (safe-length rules)))    ; the list is a circle when it was appended to itself
    (condition-case problem
        (while (and (null mode) rules (>= (setq left (1- left)) 0))
          (if (string-match (car (car rules)) buffer-file-name) (setq mode (cdr (car rules))))
          (setq rules (cdr rules)))
      (error (message "Error in auto-mode-alist: %s" (error-message-string problem))))
    mode))

(defun mode-of-first-line ()
  "Return the mode that the first line names, as in -*- MODE -*- or -*- mode: MODE; ... -*-, or nil."
  (save-excursion
    (goto-char (point-min))
    ;; The signs are looked for one by one: a pattern of the whole line would take hours for some lines.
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
                (if (mode-for-files-p mode) mode))))))))

(defun mode-for-files-p (mode)
  "Say whether a text may ask for MODE, a symbol: not if it has the property `not-for-files', or an argument.
Minor modes have one. They are for the user: no text switches off its own auto-saving."
  (and (commandp mode)
       (not (get mode 'not-for-files))
       (condition-case nil
           (eq (function-max-args mode) 0)
         (error t))))                   ; it cannot be loaded: who calls it tells that

;; Those that are no major modes, and the one in which C-j evaluates what stands in the text.
(dolist (mode '(describe-mode indent-according-to-mode lisp-interaction-mode normal-mode))
  (put mode 'not-for-files t))

;; ---- Visiting

(defvar find-file-hooks nil
  "Functions that are called when a file has been read into its own buffer.")

(defvar find-file-not-found-hooks nil
  "Functions that are called for a file that does not exist, until one returns non-nil.")

(defun find-file (name)
  "Edit the file NAME: show its buffer, and read the file first when there is none."
  (interactive "FFind file: ")
  (switch-to-buffer (find-file-noselect name)))

(defun find-file-other-window (name)
  "Edit the file NAME in another window."
  (interactive "FFind file in other window: ")
  (switch-to-buffer-other-window (find-file-noselect name)))

(defun find-file-read-only (name)
  "Look at the file NAME without changing it."
  (interactive "fFind file read-only: ")
  (find-file name)
  (setq buffer-read-only t))

(defun find-alternate-file (name)
  "Edit the file NAME in place of the current buffer, which is killed."
  (interactive (list (read-file-name "Find alternate file: " nil buffer-file-name)))
  (let ((old (current-buffer)) (tick (buffer-modified-tick)))
    (if (and (buffer-modified-p)
             (or buffer-file-name buffer-auto-save-file-name
                 ;; Who means C-x C-f does not want to lose a short note, either.
                 (auto-save-long-note (if (null executing-kbd-macro) 'if-note)))
             (not (yes-or-no-p (format "Buffer %s is modified; kill anyway? " (buffer-name)))))
        (error "Aborted"))
    (if (eq (buffer-visiting name) old)
        (revert-buffer t t)
      (find-file name)
      (when (eq tick (buffer-modified-tick old)) ; else `kill-buffer' asks about what was written meanwhile
        (save-excursion
          (set-buffer old)
          (set-buffer-modified-p nil)
          (delete-auto-save-file-if-necessary)))
      (kill-buffer old))))

(defun buffer-name-of-file (name)
  "Return what the buffer of the file NAME is called: as the file without its directory."
  (let ((short (file-name-nondirectory name)))
    (cond ((string= short "") name)
          ((eq (aref short 0) ?\ ) (concat "|" short)) ; a blank in front would hide the buffer
          (t short))))

(defun create-file-buffer (name)
  "Make a buffer for the file NAME, called like the file without its directory."
  (generate-new-buffer (buffer-name-of-file name)))

(defun generate-new-buffer (name)
  "Make a buffer called NAME, or NAME<2> and so on when there is one."
  (get-buffer-create (generate-new-buffer-name name)))

(defun buffer-visiting (file)
  "Return the buffer that visits FILE by this name or, through links, by another one; nil if there is none."
  (or (get-file-buffer file)
      (let ((find-file-compare-truenames t)) (get-file-buffer file))))

(defun find-file-noselect (name)
  "Return the buffer of the file NAME, and read the file first when there is none."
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
While it is open, one may save the text elsewhere or kill the buffer: nobody has agreed to anything about what is there
then."
  (let ((file buffer-file-name))
    (when (yes-or-no-p question)
      (check-visited-file file))))

(defun check-visited-file (file)
  "Return t if the current buffer visits FILE, as it did before a question was asked; otherwise that is an error."
  (or (equal file buffer-file-name)
      (error "%s is no longer the file of this text" (file-name-nondirectory file))))

(defun find-file-check-changed (buffer)
  "Offer to read the file of BUFFER again when it changed on disk."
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
  "Let the current buffer visit FILE, an absolute name, and what depends on the name follow.
With READ, its text is that of the file. Otherwise the file gets the text when the buffer is saved, whatever it
holds now."
  (unlock-buffer)
  (setq buffer-file-truename nil)       ; so that nothing is locked yet
  (set-buffer-modified-p (not read))
  (setq buffer-file-name file
        default-directory (file-name-directory file)
        buffer-backed-up nil)
  (compute-buffer-file-truename)
  (leave-auto-save-file-to-user file)
  (setq buffer-read-only nil)           ; the default may be t
  (if read
      (progn
        (read-visited-file)
        (setq buffer-backed-up (private-temporary-file-p buffer-file-truename))) ; this text needs no backup
    (set-visited-file-modtime '(65535 . 65535)) ; there is none
    (if (file-exists-p file) (set-visited-file-modtime))
    (unless (string= (buffer-name) (buffer-name-of-file file))
      (rename-buffer (buffer-name-of-file file) t))
    (let ((mode (mode-of-file)))
      ;; Notes from "*scratch*" are a text like others now.
      (if (if mode (not (eq mode major-mode)) (eq major-mode 'lisp-interaction-mode)) (normal-mode))))
  (setq buffer-read-only (and (file-exists-p file) (not (file-writable-p file))))
  (if (or buffer-auto-save-file-name auto-save-default) (rename-auto-save-file))
  (lock-buffer))

(defun private-temporary-file-p (file)
  "Say whether only its owner may read FILE, and it lies in a directory for temporary files.
Programs put there what their user is to edit, such as passwords that are encrypted elsewhere. They remove it
afterwards, but would leave a backup."
  (let* ((directory (file-name-directory file))
         (modes (file-modes file)) (directory-modes (file-modes directory)))
    (and modes directory-modes          ; others may remove them at any moment
         (= (logand modes 63) 0)        ; nothing is allowed to the group or others
         (or (= (logand directory-modes 514) 514) ; all may put files there, and remove their own
             (string= directory (file-name-as-directory (file-truename (temporary-directory))))))))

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
  "Finish a buffer into which its file was read. An error in a hook is told, and the buffer can be used all the same."
  (goto-char (point-min))
  (let* ((left (left-auto-save-files buffer-file-name))
         (saved (newer-auto-save-file buffer-file-name left)))
    (normal-mode)
    (run-hook-telling-errors 'find-file-hooks)
    ;; Told last, where no message of a hook hides it.
    (cond ((and (not (assoc saved left)) (hears-of-text-p left))
           (message "Older text of yours was never saved; consider M-x recover-session"))
          (saved
           (message "Auto save file %s is newer; consider M-x recover-file" (file-name-nondirectory saved))))))

(defun run-hook-telling-errors (hook)
  "Call the functions of HOOK, a symbol. An error in one is told, and no reason to give up what was done before."
  (condition-case problem
      (run-hooks hook)
    (error (message "Error in %s: %s" hook (error-message-string problem)))))

(defun insert-file (name)
  "Insert the text of the file NAME behind point, and set the mark behind it."
  (interactive "*fInsert file: ")
  (push-mark (+ (point) (cadr (insert-file-contents name)))))

(defun revert-buffer (&optional ignore-auto-save no-question)
  "Replace the text of the current buffer by that of its file.
Offer the auto-save file instead when it is newer, unless IGNORE-AUTO-SAVE. Ask first, unless NO-QUESTION.
Point stays at its text or, if that is another one now, in its line and column."
  (interactive)
  (let* ((saved (and (not ignore-auto-save) buffer-auto-save-file-name (recent-auto-save-p)
                     (auto-saved-by-owner-p buffer-auto-save-file-name buffer-file-name)
                     (agreed-for-visited-file-p
                      "Buffer has been auto-saved recently.  Revert from auto-save file? ")))
         (file (if saved buffer-auto-save-file-name buffer-file-name)))
    (cond ((null file) (error "Buffer does not seem to be associated with any file"))
          ((not (file-readable-p file)) (error "File %s cannot be read" file)))
    (when (or no-question (agreed-for-visited-file-p (format "Revert buffer from file %s? " file)))
      (widen)
      (let* ((buffer-read-only nil) (recovering-text saved)
             (point (point-marker))
             (places (lines-of-places (cons point (places-in-text (current-buffer))))))
        (replace-text-by-file file (not saved))
        (or saved (delete-auto-save-file-if-necessary))
        (return-to-lines places)
        (goto-char point)
        (set-marker point nil))
      t)))

(defun lines-of-places (places)
  "Return where PLACES, markers in the current buffer, are: ((MARKER POSITION BEHIND LINE COLUMN) ...)."
  (save-excursion
    (mapcar (lambda (place)
              (goto-char place)
              (list place (point) (- (buffer-size) (point)) (1+ (count-lines 1 (point-at-bol))) (current-column)))
            places)))

(defun return-to-lines (places)
  "Put markers whose text is another one now in their old line and column. PLACES is what `lines-of-places' returned."
  (save-excursion
    (dolist (old places)
      (let ((place (car old)))
        ;; As a formatter may have changed that often while the user types.
        (unless (or (not (eq (marker-buffer place) (current-buffer)))
                    (= place (nth 1 old))
                    (= (- (buffer-size) place) (nth 2 old)))
          (goto-line (nth 3 old))
          (move-to-column (nth 4 old))
          (set-marker place (point)))))))

;; ---- Saving

(defun make-directory (directory &optional parents)
  "Create DIRECTORY; with PARENTS, as when called interactively, also those above it that do not exist."
  (interactive (list (read-file-name "Create directory: ") t))
  (let* ((name (directory-file-name (expand-file-name directory)))
         (above (file-name-directory name)))
    (if (and parents (not (file-directory-p above)))
        (make-directory above t))
    (make-directory-internal name)))

(defvar make-backup-files t
  "*Non-nil means that the first save of a file keeps the old one, under its name with ~ added.
Private files in directories for temporary ones, as programs make them for their users to edit, have no backup.")

(defvar require-final-newline 'keep
  "*Non-nil means that a saved text gets a newline at its end when there is none, after a question if `ask'.
With `keep', a file that had none when it was read stays without: some, such as those of passwords, must have none.")

(defvar write-file-hooks nil
  "Functions that are called before a buffer is saved; one that returns non-nil has saved it.")

(defvar after-save-hook nil
  "Functions that are called when a buffer has been saved.")

(defun save-buffer ()
  "Save the current buffer in its file if it is modified, or if there is no such file."
  (interactive)
  (cond ((and (null (buffer-modified-p))
              (if buffer-file-name
                  (file-exists-p buffer-file-name)
                ;; Who is asked something means the text behind the question, which may have changes.
                (and (= (buffer-size) 0) (not (eq (current-buffer) (window-buffer (minibuffer-window)))))))
         (message (if (and buffer-file-name (visited-file-changed-p))
                      "(No changes need to be saved, but others have changed the file)"
                    "(No changes need to be saved)")))
        ((null buffer-file-name)
         (write-file (read-name-to-save-in "File to save in: ")))
        (t
         ;; Where the name leads now, the text goes: that is another file when a link was changed.
         (let* ((file-of-settled-lock (settle-lock)) ; what the file holds is looked at behind that question
                (truename (file-truename buffer-file-name))
                (gone (not (or (file-exists-p truename) (verify-visited-file-modtime (current-buffer)))))
                overwriting-is-agreed)
           (unless (or (and (equal truename buffer-file-truename) (not (visited-file-changed-p)))
                       (not (file-exists-p truename)))
             (agree-on-overwriting))
           (unless (equal truename buffer-file-truename)
             (unlock-buffer)
             (setq buffer-file-truename truename
                   buffer-backed-up nil
                   file-of-settled-lock (settle-lock)) ; before the backup
             (if buffer-auto-save-file-name (rename-auto-save-file)))
           (if gone (set-buffer-modified-p t)) ; the text is in no file, also if it cannot be written now
           (save-visited-file)
           ;; Its disk may be gone, too, and the new file be hidden when that comes back.
           (if gone (message "Wrote %s anew: the file was gone" buffer-file-name))))))

(defun agree-on-overwriting ()
  "Ask whether the text may replace what others have written to its file. If not, that is an error."
  (ring-for-question)
  (unless (agreed-for-visited-file-p (format "%s has changed on disk.  Overwrite it? "
                                             (file-name-nondirectory buffer-file-name)))
    (error (substitute-command-keys "Not saved; \\[write-file] saves the text under another name")))
  (setq overwriting-is-agreed t))

(defun settle-lock ()
  "Ask about the lock that another editor has on the file of the current buffer, which is about to be saved.
Return the file's true name if that is done. The other editor may save while the question is open: who is asked may
well go and tell its user to do so."
  (when (and (buffer-modified-p) (not (noninteractive))
             (equal (file-truename buffer-file-name) buffer-file-truename))
    (let ((file buffer-file-name)
          (overwriting-is-agreed t))    ; whether others have changed the file is asked next
      (lock-buffer)
      (check-visited-file file))
    buffer-file-truename))

(defun save-visited-file ()
  "Save the current buffer in its file."
  (let* ((buffer (current-buffer))
         (start (point-min))
         (end (point-max))
         ;; `save-restriction' would count from the end of the text, where a newline may come.
         (part (if (< (- end start) (buffer-size))
                   (cons (point-min-marker) (copy-marker end (> end (buffer-size)))))))
    (unwind-protect
        (progn
          (widen)
          (add-final-newline)
          (unless (run-write-file-hooks)
            (save-buffer-to-file)))
      (if (buffer-name buffer) (widen buffer))
      (when part
        ;; If a hook has replaced the text, as programs that lay it out do, nothing is left of the part.
        (if (and (marker-buffer (car part)) (or (= start end) (< (car part) (cdr part))))
            (narrow-to-region (car part) (cdr part) buffer))
        (set-marker (car part) nil)
        (set-marker (cdr part) nil))))
  (delete-auto-save-file-if-necessary)
  (set-buffer-auto-saved)
  (run-hook-telling-errors 'after-save-hook))

(defun run-write-file-hooks ()
  "Return non-nil if a function of `write-file-hooks' has saved the buffer. One that fails need not keep it unsaved."
  (let ((buffer (current-buffer)))
    (prog1 (condition-case problem
               (run-hook-with-args-until-success 'write-file-hooks)
             ((error quit)              ; C-g is what ends an endless one
              (if (or (noninteractive)
                      (not (yes-or-no-p (format "Error in write-file-hooks: %s; save anyway? "
                                                (error-message-string problem)))))
                  (signal (car problem) (cdr problem)))))
      (set-buffer buffer))))            ; a function may leave another one current

(defun add-final-newline ()
  "Add a newline at the end of the text if `require-final-newline' wants it.
What holds a NUL, as programs, pictures and archives do, has no lines: one more byte could spoil it."
  (let ((wanted (and require-final-newline (> (buffer-size) 0) (not (eq (char-before (point-max)) ?\n))
                     (not (save-excursion
                            (goto-char (point-min))
                            (search-forward "\0" nil t)))
                     (cond ((eq require-final-newline 'keep) (not without-final-newline))
                           ((eq require-final-newline 'ask)
                            (y-or-n-p (format "Buffer %s does not end in newline.  Add one? " (buffer-name))))
                           (t)))))
    (widen)                             ; others may have narrowed the text since the question
    (if wanted
        (save-excursion
          (let ((buffer-read-only nil))
            (goto-char (point-max))
            (condition-case nil         ; a hook for changes that fails does not prevent the saving
                (insert "\n")
              (error nil)))))
    (if (eq (char-before (point-max)) ?\n) (setq without-final-newline nil))))

(defun save-buffer-to-file ()
  "Write the whole buffer to its file, and keep a copy of the old file as a backup the first time."
  (let* ((file buffer-file-truename)
         (modes (file-modes file))
         (protected (and modes (not (file-writable-p file))))
         (overwriting-is-agreed overwriting-is-agreed)
         problem)
    (if (and protected
             (not (agreed-for-visited-file-p (format "File %s is write-protected; try to save anyway? "
                                                     (file-name-nondirectory file)))))
        (error "Attempt to save to a file which you aren't allowed to write"))
    (unwind-protect
        ;; Others may have saved theirs while a question was open, or do so at this moment.
        (while (null (call-in-turn
                      file
                      (lambda ()
                        (let ((changed (and (file-exists-p file) (visited-file-changed-p))))
                          (when (or overwriting-is-agreed (not changed))
                            (if changed (setq buffer-backed-up nil)) ; nobody else may have what they wrote
                            (setq problem (back-up-file file))
                            (unwind-protect
                                (progn
                                  (if protected (copy-file file file 'anew t)) ; one's own copy can be written
                                  (widen) ; others may have narrowed the text while a question was open
                                  (write-region (point-min) (point-max) file nil buffer-file-name file))
                              (if protected (set-file-modes file modes)))
                            t)))))
          (agree-on-overwriting))
      (if (equal file buffer-file-truename) ; others may have closed the text
          (let ((overwriting-is-agreed t)) ; the next save asks
            (lock-buffer))))            ; if it could not be saved
    (cond (problem
           (message "Wrote %s without a backup: %s" (file-name-nondirectory file)
                    (or (nth 2 problem) (error-message-string problem))))
          ((and make-backup-files (string-match "[^/]~\\'" file) (file-exists-p (substring file 0 -1)))
           (message "Wrote %s, which a later save of %s will replace" (file-name-nondirectory file)
                    (file-name-nondirectory (substring file 0 -1)))))))

(defun back-up-file (file)
  "Copy FILE to its backup if that is due. Return nil, or the error that prevented it."
  (when (and make-backup-files (not buffer-backed-up) (file-regular-p file))
    (condition-case problem
        (progn (copy-file file (concat file "~") 'anew t)
               (setq buffer-backed-up t)
               nil)
      (file-error problem))))

(defun set-visited-file-name (name)
  "Let the current buffer visit the file NAME, which is not read. It is saved there from now on.
If NAME is a directory, the file gets the name that it has. Ask first when there is such a file."
  (interactive "FSet visited file name: ")
  (let ((file (expand-file-name name)))
    (if (file-directory-p file)
        (setq file (expand-file-name (if buffer-file-name (file-name-nondirectory buffer-file-name) (buffer-name))
                                     file)))
    (unless (or (file-exists-p file) (file-writable-p file))
      (error (if (file-directory-p (file-name-directory file)) "Directory %s cannot be written"
               "Directory %s does not exist")
             (file-name-directory file)))
    (confirm-overwriting file)
    ;; Who has ended auto-saving, as for a text that is a secret, wants none under another name.
    (let ((ended (and buffer-file-name (null buffer-auto-save-file-name))))
      (buffer-gets-file file)
      (if ended (setq buffer-auto-save-file-name nil)))))

(defun read-name-to-save-in (prompt)
  "Ask with PROMPT for the file that the current text is to be saved in.
Whoever wants to save a note wants to keep it, however short it is: it can be recovered if it gets into no file."
  (auto-save-long-note t)
  (let ((text (current-buffer)))
    (prog1 (read-file-name prompt nil buffer-file-name)
      (set-buffer text))))              ; if its frame was closed meanwhile, the question has moved to another text

(defun write-file (name)
  "Save the current buffer as the file NAME, which it visits from now on."
  (interactive (list (read-name-to-save-in "Write file: ")))
  (set-visited-file-name name)          ; this asks about another editor's lock
  (let ((file-of-settled-lock buffer-file-truename))
    (save-visited-file)))

(defun append-to-file (start end name)
  "Write the text between START and END to the end of the file NAME."
  (interactive "r\nFAppend to file: ")
  (write-region start end (expand-file-name name) t))

(defun cd (directory)
  "Let file names in this buffer be relative to DIRECTORY."
  (interactive "DChange default directory: ")
  (let ((directory (file-name-as-directory (expand-file-name directory))))
    (or (file-accessible-directory-p directory) (error "Cannot cd to %s" directory))
    (setq default-directory directory)
    (pwd)))

(defun pwd ()
  "Tell the directory to which file names in this buffer are relative."
  (interactive)
  (message "Directory %s" default-directory))

(defun no-directory-editor ()
  "Say how to work with directories, for which there is no mode."
  (interactive)
  (error "%s" (substitute-command-keys
               "Directories cannot be edited; \\[find-file] with TAB lists what is in them")))

(defun save-some-buffers (&optional no-question)
  "Save the modified buffers that visit files, after a question about each unless NO-QUESTION."
  (interactive "P")
  (let ((count 0) problems)
    (dolist (buffer (buffer-list))
      (when (and (buffer-modified-p buffer) (buffer-file-name buffer)
                 (or no-question (y-or-n-p (format "Save file %s? " (buffer-file-name buffer)))))
        (save-excursion
          (set-buffer buffer)
          (condition-case problem
              (save-buffer)
            (error (push (error-message-string problem) problems))))
        (setq count (1+ count))))
    (if problems (error "%s" (mapconcat 'identity (nreverse problems) "; ")))
    (if (= count 0) (message "(No files need saving)"))))

(defun unsaved-texts ()
  "Return the modified buffers that visit files, each with its `buffer-modified-tick': ((BUFFER . TICK) ...)."
  (let (texts)
    (dolist (buffer (buffer-list) texts)
      (if (and (buffer-file-name buffer) (buffer-modified-p buffer))
          (push (cons buffer (buffer-modified-tick buffer)) texts)))))

(defun save-before-the-end (no-question)
  "Offer to save each modified buffer, and ask whether the others may be given up.
Return nil if not, else (t . OTHERS), as `unsaved-texts' returns them."
  (save-some-buffers no-question)
  (let ((texts (unsaved-texts)))
    (if (or (null texts)
            ;; A key that bounces or repeats has answered more than the question that was read.
            (yes-or-no-p (format "Not saved: %s; exit anyway? "
                                 (mapconcat (lambda (text) (buffer-name (car text))) (reverse texts) ", "))))
        (cons t texts))))

(defun save-buffers-kill-quill (&optional no-question)
  "Offer to save each modified buffer, then end the editor.
Ask before that if others use it, or if it ends programs that it runs."
  (interactive "P")
  (let* ((enable-recursive-minibuffers t) ; a question may be open
         (agreed (save-before-the-end no-question)))
    (when (and agreed
               (others-agree-p "Others use this editor, too; end it for all? ")
               (processes-may-end-p)
               ;; Texts may have been changed while these questions were open.
               (let ((texts (unsaved-texts)))
                 (while (and texts (member (car texts) agreed)) (pop texts))
                 (or (null texts) (save-before-the-end no-question))))
      (add-hook 'kill-quill-hook 'delete-auto-save-files-at-the-end t) ; when no other function prevents the end
      (unwind-protect
          (condition-case problem
              (kill-quill)
            ((error quit)
             (if (yes-or-no-p (format "Error in kill-quill-hook: %s; exit anyway? " (error-message-string problem)))
                 (let ((kill-quill-hook '(delete-auto-save-files-at-the-end)))
                   (kill-quill)))))
        (remove-hook 'kill-quill-hook 'delete-auto-save-files-at-the-end)))))
