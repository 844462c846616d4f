;;; files.el --- reading and writing files

(defvar without-final-newline nil
  "Non-nil if the file that the buffer visits had no newline at its end when it was read, and has got none since.")
(make-variable-buffer-local 'without-final-newline)
(put 'without-final-newline 'permanent-local t)

(defun insert-file-contents (filename &optional visit start end replace)
  "Insert the contents of the file FILENAME after point.
Return a list of its absolute name and the number of characters inserted.
With VISIT, the buffer visits the file from now on and counts as saved. That is so even if there is no such
file, which is an error all the same.
START and END tell which part of the file to insert, in bytes from its beginning.
With REPLACE, the contents take the place of the text that is there. What both have in common at the
beginning and at the end stays, and with it the markers there."
  (offer-to-drop-missing-functions 'after-insert-file-functions)
  (prog1 (insert-file-contents-internal filename visit start end replace)
    (if visit (setq without-final-newline (not (memq (char-before (point-max)) '(nil ?\n)))))))

(defun confirm-overwriting (file)
  "Ask whether FILE may get a new text if it exists. It is an error if it may not, or if the text is closed then."
  (let ((buffer (current-buffer)))
    (cond ((file-directory-p file) (error "%s is a directory" file))
          ((not (file-exists-p file)))
          ((not (yes-or-no-p (format "File %s exists; overwrite? " (file-name-nondirectory file))))
           (error "Canceled"))
          ((not (eq buffer (current-buffer)))
           (error "The text for %s is closed" (file-name-nondirectory file))))))

(defun write-region (start end filename &optional append visit lockname)
  "Write the text between START and END to the file FILENAME.
If START is nil, write the whole buffer; if it is a string, write that.
With APPEND, the text goes behind what the file holds; otherwise it replaces that.
If VISIT is t, the buffer visits FILENAME from now on and counts as saved; if it is a string, that is the
file to visit. With any other value but nil, no message tells of the writing.
LOCKNAME is the name to lock against other editors meanwhile, by default that of the file to visit."
  (interactive (let (file)
                 (save-excursion        ; the user may look something up in the text
                   (region-beginning)   ; it is an error if there is none
                   (setq file (read-file-name "Write region to file: "))
                   (confirm-overwriting file))
                 (list (region-beginning) (region-end) file))) ; programs and others may have written before it
  (offer-to-drop-missing-functions 'write-region-annotate-functions)
  (write-region-internal start end filename append visit lockname))

(defun offer-to-drop-missing-functions (hook)
  "Offer to take names that are no functions out of HOOK, which would keep each file shut, or each text unsaved.
What stands in files may be in a code that only the missing function knows, so this is for the user to decide."
  (let ((names (symbol-value hook)))
    (while (consp names)
      (if (and (symbolp (car names)) (not (fboundp (car names))) (not (noninteractive))
               (yes-or-no-p (format "No function `%s' (%s); go on? " (car names) hook)))
          (set hook (delq (car names) (copy-sequence (symbol-value hook)))))
      (setq names (cdr names)))))

(defun compute-buffer-file-truename (&optional buffer)
  "Note the name without symbolic links of the file that BUFFER visits, and return it."
  (save-excursion
    (if buffer (set-buffer buffer))
    (setq buffer-file-truename (if buffer-file-name (file-truename buffer-file-name)))))

(defun make-private-directory (name)
  "Make the directory NAME, which nobody else may look into. It is an error if there is something of that name."
  (let ((modes (default-file-modes)))
    (unwind-protect
        (progn (set-default-file-modes 448) ; rwx------
               (make-directory-internal name))
      (set-default-file-modes modes))))

;; ---- Formats

(defvar file-formats nil
  "The formats in which files can keep their text: a list of (NAME REGEXP DECODE ENCODE).
REGEXP matches the beginning of a text that is in the format called NAME, a symbol. The function DECODE is
called with the start and the end of such a text after it was read, and changes it to what the buffer shows.
The function ENCODE is called with the start and the end of the text to write. It returns a list of pairs
\(POSITION . STRING), sorted by POSITION, which tells what to write before which character; or it makes
another buffer current, whose text is then written.")

;; A major mode begins after the file was read; another one does not change what the file is.
(put 'buffer-file-format 'permanent-local t)

(defun format-decode (format length visit)
  "Decode the LENGTH characters after point, and return how many they are then.
FORMAT is the name of their format; nil means to look whether they are in one of `file-formats'.
With VISIT, the buffer is written in the same format again."
  (let ((start (point))
        (others (- (buffer-size) length))
        (entry (if format (assq format file-formats) (format-at-point))))
    ;; A text that DECODE fails on is written as it is, and so is one that is auto-saved while a password is asked for.
    (if (or visit (and entry recovering-text)) (setq buffer-file-format nil))
    (when entry
      (funcall (nth 2 entry) start (+ start length))
      (if (or visit recovering-text) (setq buffer-file-format (list (car entry))))
      (goto-char start))
    (- (buffer-size) others)))

(defvar recovering-text nil
  "Non-nil while an auto-save file is read. What was in a format there is written in it, even if its file is gone.")

(defun replace-text-by-file (file visit)
  "Replace the text of the current buffer by that of FILE, which the buffer visits from now on if VISIT says so.
One undo command takes that back. If FILE cannot be decoded, as without its password, the old text stays, and it is
saved in its old format."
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
        (let ((buffer-file-truename nil)) ; the lock comes last
          (without-change-hooks
           (erase-buffer)
           (insert text)))
        (goto-char place)
        (setq buffer-undo-list records
              buffer-file-format format)
        (set-buffer-modified-p modified)
        (if buffer-file-truename (lock-buffer))
        (or unchanged (set-visited-file-modtime '(0 . 1))))))) ; the user is asked again before he overwrites it

(defun format-at-point ()
  "Return the entry of `file-formats' for the text after point, or nil."
  (let ((entries file-formats))
    (while (and entries (not (looking-at (nth 1 (car entries)))))
      (setq entries (cdr entries)))
    (car entries)))

(defun format-annotate-function (format start end)
  "Return what to add to the text between START and END to write it in FORMAT.
A string that is written is no text of the buffer, and so not in its format."
  (let ((entry (assq format file-formats)))
    (if (and entry (not (stringp start))) (funcall (nth 3 entry) start end))))

;; ---- Several editors at once

(put 'file-locked 'error-conditions '(file-locked file-error io-error error))
(put 'file-locked 'error-message "File is locked")
(put 'file-supersession 'error-conditions '(file-supersession file-error io-error error))
(put 'file-supersession 'error-message "File changed on disk")

(defun own-directory-p (name)
  "Say whether the directory NAME belongs to the user whose rights the editor has."
  (and (file-directory-p name)          ; HOME may be /dev/null
       (eq (nth 2 (file-attributes (file-truename name))) (user-uid))))

(defun private-file-name (name)
  "Return the absolute name of NAME, where one's private files are: with `~/', in the home directory of one's own.
After su or sudo, HOME may be somebody else's, who could not use what is private there."
  (if (and (string-match "\\`~/" name) (not (own-directory-p "~/")))
      (setq name (concat "~" (user-login-name (user-uid)) (substring name 1))))
  (expand-file-name name))

(defun choose-lock-directory ()
  "Keep the locks where only programs of the same user can write."
  (let ((run-time-directory (getenv "XDG_RUNTIME_DIR")))
    (setq lock-directory (if (and run-time-directory (file-name-absolute-p run-time-directory)
                                  (own-directory-p run-time-directory))
                             (concat (file-name-as-directory run-time-directory) "tessel-locks/")
                           (private-file-name "~/.tessel-locks/"))
          superlock-file (concat lock-directory "superlock"))))

(defun ring-for-question ()
  "Ring the bell for a question that may come in the middle of typed text: who does not look would type on into it."
  (unless (or executing-kbd-macro (noninteractive)) ; the bell would end a macro, which may hold the answer
    (ding)))

(defun ask-while-typing (ask)
  "Return what the function ASK returns, which asks the user whether the text may change, and returns nil if not.
What belongs to the letter that he is typing is none of his answer, and goes where the letter's beginning goes."
  (let* ((letter-rest (rest-of-typed-letter)) (agreed (funcall ask)))
    (if agreed (setq unread-command-events (append letter-rest unread-command-events)))
    agreed))

(defvar file-of-settled-lock nil
  "While a text is saved, the true name of its file if the user has been asked about another editor's lock on it.")

(defun ask-user-about-lock (file owner)
  "Ask what to do when the text of FILE is to be changed, which OWNER is changing in another editor.
Return t to take over the lock, nil to go on without it; leaving the text alone is an error."
  (let ((question (format "%s is changing %s: steal the lock, proceed or quit? "
                          (or owner "Somebody") (file-name-nondirectory file)))
        (answer (cond ((equal file file-of-settled-lock) "proceed")
                      ((noninteractive) "quit"))))
    (or (ask-while-typing
         (lambda ()
           ;; Whole words only: the question may come in the middle of typed text.
           (while (not (member answer '("steal" "proceed" "quit")))
             (ring-for-question)
             (setq answer (downcase (read-string question))
                   question "Please answer steal, proceed or quit: "))
           (not (string= answer "quit"))))
        (signal 'file-locked (list "File is locked" file owner)))
    (leave-auto-save-file-to-others)
    (string= answer "steal")))

(defun visited-file-changed-p ()
  "Say whether others have changed what the file of the current buffer holds, or removed it.
Who switches between versions of a program there and back, or formats a text that is in form, writes the same anew."
  (not (or (verify-visited-file-modtime (current-buffer)) (visited-file-has-old-text-p))))

(defvar overwriting-is-agreed nil
  "Non-nil while the text may replace what others have written to the file.")

(defun ask-user-about-supersession-threat (file)
  "Ask whether to change the text of FILE although others changed the file since it was read.
If not, that is an error."
  (unless (or overwriting-is-agreed
              (visited-file-has-old-text-p)
              (and (not (noninteractive))
                   (progn (ring-for-question) t)
                   (ask-while-typing
                    (lambda ()
                      (yes-or-no-p (format "%s has changed since it was read; really change the text? "
                                           (file-name-nondirectory file)))))))
    (signal 'file-supersession (list "File changed on disk" file))))

(defun agreed-to-first-change-p ()
  "Ask at once what the first change would ask if others have changed the file. Return t if it need not ask again.
Commands that change several places call this before they look where these are: while the question is open, others may
type before them."
  (let ((file buffer-file-name))
    (when (and file (null (buffer-modified-p)) (visited-file-changed-p) (file-exists-p file))
      (ask-user-about-supersession-threat file)
      (check-visited-file file))))      ; they may also have killed the text
