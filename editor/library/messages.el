;;; messages.el --- messages and warnings

;; This is the first file of the library, so `display-warning' and `message' use no other file. Native code calls most
;; functions of this file. In batch mode, messages are lines on standard error, and `print' writes to standard output.

(defmacro change-hooks ()
  "Return a list of the hooks that run when text changes."
  ''(before-change-functions before-change-function after-change-functions after-change-function first-change-hook))

(defmacro without-change-hooks (&rest body)
  "Evaluate BODY without running hooks for changes of the text. Return its last value."
  (cons 'let (cons (change-hooks) body)))

(defun display-warning (class message &optional level)
  "Show the warning MESSAGE of the kind CLASS, a symbol.
LEVEL says how serious it is: `debug', `info', `notice', `warning' (the default), `error' and so on.
MESSAGE is a string, or an error: a list of its name and data."
  (if (stringp message)
      nil
    (setq message (if (consp message) (error-message-string message) (prin1-to-string message))))
  (setq message (concat "(" (prin1-to-string class) "/" (prin1-to-string (if level level 'warning)) ") "
                        message "\n"))
  ;; A stream console does not show the buffer of warnings, so print the warning.
  (if (eq (console-type) 'stream) (external-debugging-output message))
  (if (noninteractive)
      nil
    (save-excursion
      (set-buffer (get-buffer-create "*Warnings*"))
      (goto-char (point-max))
      (without-change-hooks (insert message))) ; the warning may be about a failing change hook
    (setq display-warning-tick (1+ display-warning-tick))))

(defun display-warning-buffer ()
  "Show the last warnings. The editor calls this when there are new ones."
  (let ((buffer (get-buffer "*Warnings*")))
    (if buffer
        (set-window-point (display-buffer buffer) (save-excursion (set-buffer buffer) (point-max))))))

(defvar message-stack nil
  "The visible message, and those that it hides: ((LABEL . TEXT) ...). When it is removed, the next one shows again.")

(defun append-message (label text &optional frame stdout-p)
  "Show TEXT as a message of the kind LABEL, a symbol. If the visible message has this kind, append TEXT to it.
STDOUT-P means that TEXT was printed: in batch mode, write it to standard output as it is."
  (cond ((noninteractive)
         (external-debugging-output text stdout-p)
         (if stdout-p nil (external-debugging-output "\n")))
        ((eq label (car (car message-stack)))
         (setcdr (car message-stack) (concat (cdr (car message-stack)) text))
         (show-message-text text nil))
        (t (setq message-stack (cons (cons label text) message-stack))
           (show-message-text text t))))

(defun clear-message (&optional label frame stdout-p no-restore)
  "Remove the messages of the kind LABEL, or all if it is nil. Show the next hidden message again, and return it.
With NO-RESTORE, show nothing, because a new message follows."
  (if (noninteractive)
      nil
    (let ((shown (car message-stack)) (rest message-stack) (kept nil))
      (while (and label rest)
        (if (eq label (car (car rest))) nil (setq kept (cons (car rest) kept)))
        (setq rest (cdr rest)))
      (setq message-stack (nreverse kept))
      (cond ((and shown (eq shown (car message-stack))) nil)
            (no-restore (show-message-text "" t) nil)
            (t (show-message-text (if message-stack (cdr (car message-stack)) "") t)
               (cdr (car message-stack)))))))

(defun without-change-hooks-here ()
  "Disable the global change hooks in the current buffer."
  (dolist (hook (change-hooks))
    (set (make-local-variable hook) nil)))

(defun show-message-text (text erase)
  "Append TEXT to the echo area. With ERASE, replace its content."
  (save-excursion
    (set-buffer " *Echo Area*")
    (let ((inhibit-read-only t)
          (zquill-region-stays zquill-region-stays)) ; messages must not deactivate the region
      ;; Run no hooks, because their errors could not be shown.
      (without-change-hooks
       (if erase (erase-buffer))
       (goto-char (point-max))
       ;; Remove the empty line at the start of `print' output, because the echo area shows only one line.
       (if (bobp)
           (while (and (> (length text) 0) (eq (aref text 0) ?\n)) (setq text (substring text 1))))
       (insert text))))
  (redisplay-echo-area))

(defun current-message-label (&optional frame)
  "Return the kind of the message that FRAME shows, or nil."
  (if (noninteractive) 'print (car (car message-stack))))

(defun message (format &rest arguments)
  "Show and return the text that `format' makes of FORMAT and ARGUMENTS.
Nil for FORMAT removes the last message."
  (if (null format)
      (clear-message 'message)
    (let ((text (apply 'format format arguments)))
      (clear-message nil nil nil t)
      (append-message 'message text)
      text)))
