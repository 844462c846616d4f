;;; files.el --- reading and writing files

(defvar without-final-newline nil
  "Non-nil if the visited file has no newline at its end.")
(make-variable-buffer-local 'without-final-newline)
(put 'without-final-newline 'permanent-local t)

(defun insert-file-contents (filename &optional visit start end replace)
  "Insert the contents of the file FILENAME after point.
Return a list of its absolute name and the number of characters inserted.
With VISIT, the buffer visits the file from now on and counts as saved. If there is no such file, the buffer visits
it all the same, but this signals an error.
START and END say which part of the file to insert, in bytes from its beginning.
With REPLACE, the contents replace the text of the buffer. What both have in common at the beginning and at
the end stays, and so do the markers there."
  (offer-to-drop-missing-functions 'after-insert-file-functions)
  (prog1 (insert-file-contents-internal filename visit start end replace)
    (if visit (setq without-final-newline (not (memq (char-before (point-max)) '(nil ?\n)))))))

(defun confirm-overwriting (file)
  "Ask whether to overwrite FILE if it exists. If the answer is no, that is an error."
  (cond ((file-directory-p file) (error "%s is a directory" file))
        ((not (file-exists-p file)))
        ((not (yes-or-no-p (format "File %s exists; overwrite? " (file-name-nondirectory file))))
         (error "Canceled"))))

(defun write-region (start end filename &optional append visit lockname)
  "Write the text between START and END to the file FILENAME.
If START is nil, write the whole buffer; if it is a string, write that.
With APPEND, add the text to the end of the file; otherwise it replaces what the file holds.
If VISIT is t, the buffer visits FILENAME from now on and counts as saved; if it is a string, that is the
file to visit. With any other value but nil, no message reports the writing.
LOCKNAME is the name to lock against other editors meanwhile, by default that of the file to visit."
  (interactive (let ((start (region-beginning)) (end (region-end))
                     (file (read-file-name "Write region to file: ")))
                 (confirm-overwriting file)
                 (list start end file)))
  (offer-to-drop-missing-functions 'write-region-annotate-functions)
  (write-region-internal start end filename append visit lockname))

(defun offer-to-drop-missing-functions (hook)
  "Offer to remove names without a function from HOOK: they would keep every file from being read or written.
The user decides, because a missing function may be the one that decodes or encodes the file."
  (dolist (name (if (listp (symbol-value hook)) (symbol-value hook)))
    (if (and (symbolp name) (not (fboundp name)) (not (noninteractive))
             (yes-or-no-p (format "`%s' in %s is not a function; remove it? " name hook)))
        (set hook (delq name (copy-sequence (symbol-value hook)))))))

(defun compute-buffer-file-truename (&optional buffer)
  "Set `buffer-file-truename' in BUFFER to the name of its file without symbolic links, and return it."
  (save-excursion
    (if buffer (set-buffer buffer))
    (setq buffer-file-truename (if buffer-file-name (file-truename buffer-file-name)))))

(defun make-private-directory (name)
  "Make the directory NAME, to which only the user has access. It is an error if NAME exists."
  (let ((modes (default-file-modes)))
    (unwind-protect
        (progn (set-default-file-modes 448) ; rwx------
               (make-directory-internal name))
      (set-default-file-modes modes))))

;; ---- Formats

(defvar file-formats nil
  "The formats in which files can keep their text: a list of (NAME REGEXP DECODE ENCODE).
REGEXP matches the beginning of a text in the format NAME, a symbol. The function DECODE is called with the start
and the end of such a text after it was read, and converts it to what the buffer shows. The function ENCODE is
called with the start and the end of the text to write. It returns a list of pairs \(POSITION . STRING), sorted
by POSITION: STRING is written before the character at POSITION. Or it makes another buffer current, whose text is
then written.")

(put 'buffer-file-format 'permanent-local t) ; a new major mode keeps it

(defun format-decode (format length visit)
  "Decode the LENGTH characters after point, and return the length of the decoded text.
FORMAT is the name of their format; nil means to find it in `file-formats'.
With VISIT, the buffer is written in the same format again."
  (let ((start (point))
        (others (- (buffer-size) length))
        (entry (if format (assq format file-formats) (format-at-point))))
    ;; Forget the old format first: if decoding fails, the text stays encoded, and saving must not encode it again.
    (if (or visit (and entry recovering-text)) (setq buffer-file-format nil))
    (when entry
      (funcall (nth 2 entry) start (+ start length))
      (if (or visit recovering-text) (setq buffer-file-format (list (car entry))))
      (goto-char start))
    (- (buffer-size) others)))

(defvar recovering-text nil
  "Non-nil while an auto-save file is read. The buffer then gets the format of that file.")

(defun replace-text-by-file (file visit)
  "Replace the text of the current buffer by that of FILE; with VISIT, the buffer visits FILE from now on.
One undo command takes that back. If FILE cannot be decoded, the old text stays."
  (let ((buffer (current-buffer))
        (text (if (or file-formats after-insert-file-functions) (buffer-string)))
        (place (point))
        (records buffer-undo-list)
        (format buffer-file-format)
        (modified (buffer-modified-p))
        (unchanged (verify-visited-file-modtime (current-buffer)))
        done)
    (unwind-protect
        (progn (insert-file-contents file visit nil nil t)
               (undo-together records)
               (setq done t))
      (when (and text (not done) (buffer-name buffer))
        (set-buffer buffer)
        (let ((buffer-file-truename nil)) ; don't lock the file yet
          (without-change-hooks
           (erase-buffer)
           (insert text)))
        (goto-char place)
        (setq buffer-undo-list records
              buffer-file-format format)
        (set-buffer-modified-p modified)
        (if buffer-file-truename (lock-buffer))
        (or unchanged (treat-file-as-changed))))))

(defun treat-file-as-changed ()
  "Treat the file of the current buffer as changed by others: saving asks before it overwrites the file."
  (set-visited-file-modtime '(1 . 0)))  ; no file has this date

(defun format-at-point ()
  "Return the entry of `file-formats' for the text after point, or nil."
  (let ((entries file-formats))
    (while (and entries (not (looking-at (nth 1 (car entries)))))
      (setq entries (cdr entries)))
    (car entries)))

(defun format-annotate-function (format start end)
  "Return what to add to the text between START and END to write it in FORMAT.
START may be a string, which is written as it is."
  (let ((entry (assq format file-formats)))
    (if (and entry (not (stringp start))) (funcall (nth 3 entry) start end))))

;; ---- Several editors at once

(put 'file-locked 'error-conditions '(file-locked file-error io-error error))
(put 'file-locked 'error-message "File is locked")
(put 'file-supersession 'error-conditions '(file-supersession file-error io-error error))
(put 'file-supersession 'error-message "File changed on disk")

(defun own-directory-p (name)
  "Say whether NAME is a directory that belongs to the user."
  (and (file-directory-p name)
       (eq (nth 2 (file-attributes (file-truename name))) (user-uid))))

(defun private-file-name (name)
  "Return the absolute name of NAME, a private file. A leading `~/' means a home directory that belongs to the user.
After su or sudo, HOME may be the directory of another user, who could not use private files of this user."
  (if (and (string-match "\\`~/" name) (not (own-directory-p "~/")))
      (setq name (concat "~" (user-login-name (user-uid)) (substring name 1))))
  (expand-file-name name))

(defun choose-lock-directory ()
  "Set `lock-directory' to a directory that only the user can write to."
  (let ((run-time-directory (getenv "XDG_RUNTIME_DIR")))
    (setq lock-directory (if (and run-time-directory (file-name-absolute-p run-time-directory)
                                  (own-directory-p run-time-directory))
                             (concat (file-name-as-directory run-time-directory) "tessel-locks/")
                           (private-file-name "~/.tessel-locks/"))
          superlock-file (concat lock-directory "superlock"))))

(defun ring-for-question ()
  "Ring the bell before a question that may interrupt somebody who types without looking."
  (unless (or executing-kbd-macro (noninteractive)) ; the bell would end a macro
    (ding)))

(defvar skipped-questions nil
  "What not to ask about while a buffer is saved: `lock', and `changes' by others if the user wants to overwrite them.")

(defun ask-user-about-lock (file owner)
  "Ask what to do before the first change of the text of FILE, which OWNER is changing in another editor.
Return t to take over the lock, nil to go on without it; leaving the text alone is an error.
While a file is saved, return nil without asking."
  (let ((question (format "%s is changing %s: steal the lock, proceed or quit? "
                          (or owner "Somebody") (file-name-nondirectory file)))
        (answer (cond ((memq 'lock skipped-questions) "proceed")
                      ((noninteractive) "quit"))))
    ;; Accept only whole words: a single letter could be a part of the text that the user is typing.
    (while (not (member answer '("steal" "proceed" "quit")))
      (ring-for-question)
      (setq answer (downcase (read-string question))
            question "Please answer steal, proceed or quit: "))
    (if (string= answer "quit") (signal 'file-locked (list "File is locked" file owner)))
    (string= answer "steal")))

(defun ask-user-about-supersession-threat (file)
  "Ask whether to change the text of FILE although others have changed the file since it was read.
If the answer is no, that is an error."
  (unless (or (memq 'changes skipped-questions)
              (not (visited-file-changed-p))
              (and (not (noninteractive))
                   (progn (ring-for-question) t)
                   (yes-or-no-p (format "%s has changed on disk; edit anyway? "
                                        (file-name-nondirectory file)))))
    (signal 'file-supersession (list "File changed on disk" file))))
