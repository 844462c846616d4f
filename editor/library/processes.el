;;; processes.el --- running other programs

;; ---- Programs and network connections

(defun call-process (program &optional infile buffer display &rest arguments)
  "Run PROGRAM with the ARGUMENTS, which are strings, and wait for it to end.
Its input comes from the file INFILE; nil means that there is none. Its output is inserted into BUFFER at
point: a buffer or its name, t for the current buffer, nil to discard it, or 0 to discard it and not wait for
the program. BUFFER may also be (REAL-BUFFER STDERR), where STDERR is the place for error messages: t for the
same place as the output, nil to discard them, or the name of a file.
A non-nil DISPLAY shows the output as it arrives.
Return the exit status, or a string that describes the signal that ended the program. Without waiting,
return nil."
  (apply 'call-process-internal program infile buffer display arguments))

(defun temporary-directory ()
  "Return the directory for temporary files."
  (let ((own (getenv "TMPDIR")))        ; after `su', it may belong to another user
    (if (and own (file-directory-p own) (file-writable-p own)) own "/tmp")))

(defun call-process-region (start end program &optional delete buffer display &rest arguments)
  "Run PROGRAM with the text between START and END as its input, and wait for it to end.
If START is a string, that is the input. With DELETE, the text is deleted after the program has ended. The
other arguments and the value are as in `call-process'."
  (let* ((directory (make-temp-name (expand-file-name "tessel" (temporary-directory))))
         (file (concat directory "/input")))
    (make-private-directory directory)
    (unwind-protect
        (progn
          ;; Write the plain text, not the file's format. Run the program outside this `let': an auto-save
          ;; may happen while it runs, and must use the file's format.
          (let ((buffer-file-format nil) (auto-save-file-format t) write-region-annotate-functions)
            (write-region start end file nil 'quiet))
          (if (or (not delete) (stringp start))
              (apply 'call-process program (list file directory) buffer display arguments)
            ;; Delete the text last, so that an error does not lose it.
            (let ((from (copy-marker (min start end))) (to (copy-marker (max start end))))
              (if (and (>= (point) from) (<= (point) to))
                  (goto-char to))
              (prog1 (apply 'call-process program (list file directory) buffer display arguments)
                (delete-region from to)))))
      (if (file-exists-p file)
          (delete-file file))
      (if (file-exists-p directory)
          (delete-directory directory)))))

(defun start-process (name buffer program &rest arguments)
  "Start PROGRAM with the ARGUMENTS, which are strings, and return the process for it.
NAME is the name of the process; if another process has it, a number is added. The output is inserted into
BUFFER, a buffer or its name, which is created if necessary; nil means no buffer.
See also `set-process-filter', `set-process-sentinel' and `process-send-string'."
  (apply 'start-process-internal name buffer program arguments))

(defun open-network-stream (name buffer host service)
  "Connect to SERVICE on the machine HOST, and return a process for the connection.
NAME and BUFFER are as for `start-process'. HOST is a name or an address like \"192.0.2.1\"; SERVICE is the
name of a service or the number of a port."
  (open-network-stream-internal name buffer host service))

(defun processes-may-end-p ()
  "Return t if no processes are active, or if the user agrees to kill them.
See also `process-kill-without-query'."
  (let (active)
    (dolist (process (process-list))
      (if (and (memq (process-status process) '(run stop open))
               (not (process-kill-without-query-p process)))
          (setq active t)))
    (or (not active) (yes-or-no-p "Active processes exist; kill them and exit anyway? "))))

;; ---- Shell commands

(defvar shell-command-history nil
  "The shell commands that were entered, the latest first.")

(defun shell-command (command &optional output)
  "Run COMMAND with the shell, and show what it writes. Return its exit status.
If COMMAND ends in `&', don't wait for its end, and return its process.
The output replaces the text of the buffer \"*Shell Command Output*\", or of OUTPUT if that is a buffer or its
name. With any other non-nil OUTPUT, interactively with a prefix argument, it is inserted at point, unless
COMMAND ends in `&'."
  (interactive (list (read-string "Shell command: " nil 'shell-command-history) current-prefix-arg))
  (if (string-match "[ \t\n]*&[ \t\n]*\\'" command)
      (start-shell-command (substring command 0 (match-beginning 0)) output)
    (shell-command-on-region nil nil command output)))

(defun check-shell-directory ()
  "Signal an error if the directory for a shell command is gone: the command would run in another one."
  (or (file-accessible-directory-p default-directory)
      (error "There is no directory %s for the command" default-directory)))

(defun shell-command-on-region (start end command &optional output replace)
  "Run COMMAND with the shell, with the text between START and END as its input. Return its exit status.
OUTPUT is as in `shell-command'. With REPLACE, interactively with a prefix argument, the output replaces the
text between START and END."
  (interactive (list (region-beginning) (region-end)
                     (read-string "Shell command on region: " nil 'shell-command-history)
                     current-prefix-arg current-prefix-arg))
  (check-shell-directory)
  (let ((input (and start (not replace) (buffer-substring start end)))
        (buffer (if (or replace (and output (not (stringp output)) (not (bufferp output))))
                    t
                  (shell-command-buffer output)))
        status)
    (if (eq buffer t) (barf-if-buffer-read-only))
    (setq status (cond (replace (replace-region-by-output start end command))
                       (input (call-process-region input nil shell-file-name nil buffer nil "-c" command))
                       (t (call-process shell-file-name nil buffer nil "-c" command))))
    (if (bufferp buffer) (show-shell-command-output buffer status))
    status))

(defun replace-region-by-output (start end command)
  "Run COMMAND with the text between START and END as its input, and replace that text with the output.
Return the exit status. If point was in the old text, it moves to the end of the new text."
  (let* ((last (max start end))
         (point (if (or (< (point) (min start end)) (> (point) last)) (point-marker)))
         (input-start (copy-marker (min start end)))
         (output-start (copy-marker last))
         ;; Insert the output only when it is complete, so that no auto-save contains a part of it.
         (output (get-buffer-create (generate-new-buffer-name " *output*")))
         output-end status)
    (unwind-protect
        (setq status (prog1 (call-process-region start end shell-file-name nil output nil "-c" command)
                       (goto-char output-start)
                       (setq output-end (copy-marker output-start t))
                       (insert-buffer-substring output)
                       (delete-region input-start output-start)))
      (kill-buffer output)
      ;; After an error or a quit, remove the output again.
      (if (and output-end (not status)) (delete-region output-start output-end))
      (if point (goto-char point)))
    (or (equal status 0) (message "(The command failed: %s)" status))
    status))

(defun start-shell-command (command output)
  "Start COMMAND with the shell, and show the buffer for its output. Return the process.
OUTPUT is as in `shell-command'."
  (check-shell-directory)
  (let* ((buffer (if (eq output t) (current-buffer) (shell-command-buffer output)))
         (process (start-process "Shell" buffer shell-file-name "-c" command)))
    (display-buffer buffer)
    process))

(defun shell-command-buffer (output)
  "Empty and return the buffer for the output of a shell command: OUTPUT if that is a buffer or its name."
  (let ((buffer (get-buffer-create (if (or (stringp output) (bufferp output)) output
                                     "*Shell Command Output*")))
        (directory default-directory))
    (when (get-buffer-process buffer)
      (if (not (yes-or-no-p "A command is running.  Kill it? "))
          (error "Shell command in progress"))
      (let ((process (get-buffer-process buffer))) ; it may have ended meanwhile
        (if process (delete-process process))))
    (save-excursion
      (set-buffer buffer)
      (setq buffer-read-only nil
            default-directory directory)
      (erase-buffer))
    buffer))

(defun show-shell-command-output (buffer status)
  "Show the output of a shell command in BUFFER, a single line as a message. STATUS is its exit status."
  (let (line)
    (save-excursion
      (set-buffer buffer)
      (goto-char (point-min))
      (if (or (noninteractive) (not (search-forward "\n" (max (point-min) (1- (point-max))) t)))
          (setq line (buffer-substring (point-min) (if (eq (char-after (1- (point-max))) ?\n)
                                                       (1- (point-max))
                                                     (point-max)))))
      (goto-char (point-min)))
    (cond ((null line) (display-buffer buffer))
          ((not (string= line "")) (message "%s" line))
          ((equal status 0) (message "(The command printed nothing)"))
          (t (message "(The command printed nothing, and failed: %s)" status)))))
