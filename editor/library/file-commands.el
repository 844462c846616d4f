;;; file-commands.el --- visiting and saving files

;; ---- Major modes by file name

(defvar auto-mode-alist
  '(("\\.el\\'" . lisp-mode)
    ("\\.\\(lisp\\|lsp\\|scm\\)\\'" . lisp-mode)
    ("\\.\\([chCH]\\|cc\\|hh\\|cpp\\|hpp\\|cxx\\|java\\|js\\)\\'" . c-mode)
    ("\\.\\(te?xt\\|md\\)\\'" . text-mode))
  "The major modes of new buffers: ((REGEXP . MODE) ...), the first whose REGEXP matches the file's name.")

(defun normal-mode ()
  "Choose the major mode by the name of the file, or by a first line that says -*- MODE -*-."
  (interactive)
  (let ((mode (mode-of-first-line)) (name buffer-file-name) (rules auto-mode-alist))
    (while (and (null mode) name rules)
      (if (string-match (car (car rules)) name) (setq mode (cdr (car rules))))
      (setq rules (cdr rules)))
    (funcall (if (and mode (fboundp mode)) mode (or default-major-mode 'fundamental-mode)))))

(defun mode-of-first-line ()
  "Return the mode that the first line names, as in -*- MODE -*- or -*- mode: MODE; ... -*-, or nil."
  (save-excursion
    (goto-char (point-min))
    (if (looking-at ".*-\\*-\\(.*[ \t;]mode:\\)?[ \t]*\\([-A-Za-z0-9+]+\\)[ \t]*\\(;.*\\)?-\\*-")
        (intern (concat (downcase (match-string 2)) "-mode")))))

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
  (interactive "FFind alternate file: ")
  (let ((old (current-buffer)))
    (if (and (buffer-modified-p) buffer-file-name
             (not (yes-or-no-p (format "Buffer %s is modified; kill anyway? " (buffer-name)))))
        (error "Aborted"))
    (set-buffer-modified-p nil)
    (if (equal (expand-file-name name) buffer-file-name)
        (revert-buffer t t)
      (find-file name)
      (kill-buffer old))))

(defun create-file-buffer (name)
  "Make a buffer for the file NAME, called like the file without its directory."
  (let ((short (file-name-nondirectory name)))
    (generate-new-buffer (if (string= short "") name short))))

(defun generate-new-buffer (name)
  "Make a buffer called NAME, or NAME<2> and so on when there is one."
  (get-buffer-create (generate-new-buffer-name name)))

(defun find-file-noselect (name)
  "Return the buffer of the file NAME, and read the file first when there is none."
  (let* ((file (expand-file-name name)) (buffer (get-file-buffer file)))
    (cond ((file-directory-p file) (error "%s is a directory" file))
          (buffer (find-file-check-changed buffer))
          (t (setq buffer (create-file-buffer file))
             (condition-case problem
                 (find-file-read buffer file)
               (t (kill-buffer buffer)
                  (signal (car problem) (cdr problem))))))
    buffer))

(defun find-file-check-changed (buffer)
  "Offer to read the file of BUFFER again when it changed on disk."
  (save-excursion
    (set-buffer buffer)
    (if (and (not (verify-visited-file-modtime buffer))
             (file-exists-p buffer-file-name)
             (yes-or-no-p (format (if (buffer-modified-p)
                                      "File %s changed on disk; discard your edits? "
                                    "File %s changed on disk; read it again? ")
                                  (file-name-nondirectory buffer-file-name))))
        (revert-buffer t t))))

(defun find-file-read (buffer file)
  "Read FILE into BUFFER, which then visits it."
  (save-excursion
    (set-buffer buffer)
    (setq default-directory (file-name-directory file))
    (if (file-exists-p file)
        (progn
          (insert-file-contents file t)
          (setq buffer-read-only (not (file-writable-p file))))
      (unless (run-hook-with-args-until-success 'find-file-not-found-hooks)
        (message (if (file-directory-p (or (file-name-directory file) "."))
                     "(New file)"
                   "(New file; its directory does not exist, M-x make-directory creates it)"))))
    (setq buffer-file-name file)
    (compute-buffer-file-truename)
    (set-buffer-modified-p nil)
    (after-find-file)))

(defun after-find-file ()
  "Finish a buffer into which its file was read."
  (goto-char (point-min))
  (if (and (null buffer-read-only) auto-save-default) (auto-save-mode 1))
  (if (and buffer-auto-save-file-name (file-newer-than-file-p buffer-auto-save-file-name buffer-file-name))
      (message "Auto save file is newer; consider M-x recover-file"))
  (normal-mode)
  (run-hooks 'find-file-hooks))

(defun insert-file (name)
  "Insert the text of the file NAME behind point, and set the mark behind it."
  (interactive "*fInsert file: ")
  (push-mark (+ (point) (cadr (insert-file-contents name)))))

(defun revert-buffer (&optional ignore-auto-save no-question)
  "Replace the text of the current buffer by that of its file.
Offer the auto-save file instead when it is newer, unless IGNORE-AUTO-SAVE. Ask first, unless NO-QUESTION."
  (interactive)
  (let* ((place (point))
         (saved (and (not ignore-auto-save) buffer-auto-save-file-name (recent-auto-save-p)
                     (file-readable-p buffer-auto-save-file-name)
                     (yes-or-no-p "Buffer has been auto-saved recently.  Revert from auto-save file? ")))
         (file (if saved buffer-auto-save-file-name buffer-file-name)))
    (if (null file) (error "Buffer does not seem to be associated with any file"))
    (when (or no-question (yes-or-no-p (format "Revert buffer from file %s? " file)))
      (let ((buffer-read-only nil))
        (widen)
        (if saved
            (progn (erase-buffer) (insert-file-contents file))
          (insert-file-contents file t nil nil t)))
      (goto-char (min place (point-max)))
      t)))

(defun recover-file (name)
  "Visit the file NAME with the text of its auto-save file."
  (interactive "FRecover file: ")
  (let* ((file (expand-file-name name)) (saved (auto-save-file-name-of file)))
    (unless (and (file-exists-p saved) (file-newer-than-file-p saved file))
      (error "Auto-save file %s not current" saved))
    (when (yes-or-no-p (format "Recover auto save file %s? " saved))
      (find-file file)
      (let ((buffer-read-only nil))
        (erase-buffer)
        (insert-file-contents saved))
      (goto-char (point-min)))))

;; ---- Saving

(defun make-directory (directory &optional parents)
  "Create DIRECTORY; with PARENTS, as when called interactively, also those above it that do not exist."
  (interactive (list (read-file-name "Create directory: " default-directory default-directory) t))
  (let* ((name (directory-file-name (expand-file-name directory)))
         (above (file-name-directory name)))
    (if (and parents (not (file-directory-p above)))
        (make-directory above t))
    (make-directory-internal name)))

(defvar make-backup-files t
  "*Non-nil means that the first save of a file keeps the old one, under its name with ~ added.")

(defvar backup-by-copying nil
  "*Non-nil means that backups are copies; otherwise the old file itself is renamed.")

(defvar require-final-newline 'ask
  "*Non-nil means that a saved text gets a newline at its end when there is none, after a question if `ask'.")

(defvar write-file-hooks nil
  "Functions that are called before a buffer is saved; one that returns non-nil has saved it.")

(defvar after-save-hook nil
  "Functions that are called when a buffer has been saved.")

(defun save-buffer ()
  "Save the current buffer in its file if it is modified."
  (interactive)
  (if (and (null (buffer-modified-p)) (or buffer-file-name (= (buffer-size) 0)))
      (message "(No changes need to be saved)")
    (unless buffer-file-name
      (set-visited-file-name (read-file-name "File to save in: ") t))
    (if (not (or (verify-visited-file-modtime (current-buffer))
                 (not (file-exists-p buffer-file-name))
                 (yes-or-no-p (format "%s has changed since visited or saved.  Save anyway? "
                                      (file-name-nondirectory buffer-file-name)))))
        (error "Save not confirmed"))
    (save-restriction
      (widen)
      (add-final-newline)
      (unless (run-hook-with-args-until-success 'write-file-hooks)
        (save-buffer-to-file)))
    (delete-auto-save-file-if-necessary)
    (run-hooks 'after-save-hook)))

(defun add-final-newline ()
  "Add a newline at the end of the text if `require-final-newline' wants it."
  (if (and require-final-newline (> (buffer-size) 0) (not (eq (char-before (point-max)) ?\n))
           (or (not (eq require-final-newline 'ask))
               (y-or-n-p (format "Buffer %s does not end in newline.  Add one? " (buffer-name)))))
      (save-excursion
        (goto-char (point-max))
        (insert "\n"))))

(defun save-buffer-to-file ()
  "Write the whole buffer to its file, and keep the old file as a backup the first time."
  (let* ((file (or buffer-file-truename buffer-file-name))
         (modes (if (file-exists-p file) (file-modes file))))
    (if (and modes (not (file-writable-p file))
             (not (yes-or-no-p (format "File %s is write-protected; try to save anyway? "
                                       (file-name-nondirectory file)))))
        (error "Attempt to save to a file which you aren't allowed to write"))
    (let ((renamed (back-up-file file)) (written nil))
      (unwind-protect
          (progn
            (write-region (point-min) (point-max) file nil t)
            (setq written t))
        ;; Nothing may be lost when the disk is full: the old file comes back.
        (if (and renamed (not written)) (rename-file renamed file t)))
      (if (and renamed modes) (set-file-modes file modes)))))

(defun back-up-file (file)
  "Keep FILE under its backup name if that is due. Return that name when FILE was renamed."
  (when (and make-backup-files (not buffer-backed-up) (file-regular-p file))
    (let ((backup (concat file "~")))
      (condition-case nil
          (progn
            (if (or backup-by-copying (file-symlink-p file) (> (nth 1 (file-attributes file)) 1))
                (progn (copy-file file backup t t) (setq backup nil))
              (rename-file file backup t))
            (setq buffer-backed-up t)
            backup)
        (file-error (message "Cannot write backup file %s" backup)
                    nil)))))

(defun set-visited-file-name (name &optional keep-buffer-name)
  "Let the current buffer visit the file NAME, which is not read. It is saved there from now on."
  (interactive "FSet visited file name: ")
  (let ((file (expand-file-name name)))
    (if (file-directory-p file)
        (setq file (concat (file-name-as-directory file) (buffer-name))))
    (setq buffer-file-name file
          default-directory (file-name-directory file)
          buffer-backed-up nil)
    (compute-buffer-file-truename)
    (clear-visited-file-modtime)
    (rename-buffer (generate-new-buffer-name (file-name-nondirectory file) (buffer-name)))
    (if buffer-auto-save-file-name (rename-auto-save-file))
    (set-buffer-modified-p t)))

(defun write-file (name)
  "Save the current buffer as the file NAME, which it visits from now on."
  (interactive "FWrite file: ")
  (let ((file (expand-file-name name)))
    (if (and (file-exists-p file) (not (file-directory-p file))
             (not (yes-or-no-p (format "File %s exists; overwrite? " file))))
        (error "Canceled"))
    (set-visited-file-name file)
    (set-visited-file-modtime)
    (save-buffer)))

(defun save-some-buffers (&optional no-question)
  "Save the modified buffers that visit files, after a question about each unless NO-QUESTION."
  (interactive "P")
  (let ((count 0))
    (dolist (buffer (buffer-list))
      (when (and (buffer-modified-p buffer) (buffer-file-name buffer)
                 (or no-question (y-or-n-p (format "Save file %s? " (buffer-file-name buffer)))))
        (save-excursion
          (set-buffer buffer)
          (save-buffer))
        (setq count (1+ count))))
    (if (= count 0) (message "(No files need saving)"))))

(defun save-buffers-kill-quill (&optional no-question)
  "Offer to save each modified buffer, then end the editor. Ask before that ends programs that it runs."
  (interactive "P")
  (save-some-buffers no-question)
  (let (modified)
    (dolist (buffer (buffer-list))
      (if (and (buffer-file-name buffer) (buffer-modified-p buffer)) (setq modified t)))
    (if (and (or (not modified) (yes-or-no-p "Modified buffers exist; exit anyway? "))
             (processes-may-end-p))
        (kill-quill))))

;; ---- Auto-saving

(defvar auto-save-default t
  "*Non-nil means that every file that is visited is auto-saved.")

(defvar delete-auto-save-files t
  "*Non-nil means that saving a buffer deletes its auto-save file.")

(defun auto-save-file-name-of (file)
  "Return the name of the auto-save file of FILE."
  (concat (file-name-directory file) "#" (file-name-nondirectory file) "#"))

(defun auto-save-mode (argument)
  "Begin or end to auto-save the current buffer; with a prefix argument, begin if it is positive."
  (interactive "P")
  (setq buffer-auto-save-file-name
        (if (if argument (> (prefix-numeric-value argument) 0) (null buffer-auto-save-file-name))
            (auto-save-file-name-of (or buffer-file-name
                                        (expand-file-name (concat "%" (buffer-name)))))))
  (if (interactive-p) (message "Auto-save %s" (if buffer-auto-save-file-name "on" "off")))
  buffer-auto-save-file-name)

(defun rename-auto-save-file ()
  "Give the auto-save file of the current buffer the name that belongs to the buffer's file now."
  (let ((old buffer-auto-save-file-name))
    (auto-save-mode 1)
    (if (and old (not (equal old buffer-auto-save-file-name)) (file-exists-p old))
        (rename-file old buffer-auto-save-file-name t))))

(defun delete-auto-save-file-if-necessary ()
  "Delete the auto-save file of the current buffer, if `delete-auto-save-files' says so."
  (if (and buffer-auto-save-file-name delete-auto-save-files
           (file-exists-p buffer-auto-save-file-name))
      (delete-file buffer-auto-save-file-name))
  (set-buffer-auto-saved))
