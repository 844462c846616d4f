;;; messages.el --- messages and warnings

;; The first file of the library: the native code calls these functions by name from here on, so they use
;; nothing that the library itself defines. Without a frame to show them in, messages are lines on
;; standard error, and what `print' writes goes to standard output as it is.

(defun display-warning (class message &optional level)
  "Show the warning MESSAGE of the kind CLASS, both symbols or strings.
LEVEL tells how serious it is: `debug', `info', `notice', `warning' (the default), `error' and so on.
MESSAGE may also be an error: a list of its name and data."
  (if (stringp message)
      nil
    (setq message (if (consp message) (error-message-string message) (prin1-to-string message))))
  (append-message 'message
                  (concat "(" (prin1-to-string class) "/" (prin1-to-string (if level level 'warning)) ") "
                          message)))

(defun append-message (label text &optional frame stdout-p)
  "Show TEXT after the message that is there. LABEL, a symbol, names the kind of message.
With STDOUT-P, TEXT is output that was printed, and goes to standard output without a line end."
  (external-debugging-output text stdout-p)
  (if stdout-p nil (external-debugging-output "\n")))

(defun clear-message (&optional label frame stdout-p no-restore)
  "Remove the messages of the kind LABEL, or all when it is nil.
With NO-RESTORE, a message that was hidden by them does not come back."
  nil)

(defun current-message-label (&optional frame)
  "Return the kind of the message that FRAME shows, or nil."
  (if (noninteractive) 'print))

(defun message (format &rest arguments)
  "Show a message: FORMAT with the ARGUMENTS put in, as `format' does. Return its text.
Nil for FORMAT removes the last message."
  (if (null format)
      (clear-message 'message)
    (let ((text (apply 'format format arguments)))
      (clear-message 'message nil nil t)
      (append-message 'message text)
      text)))
