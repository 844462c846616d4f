;;; messages.el --- messages and warnings

;; The first file of the library: the native code calls these functions by name from here on, so they use
;; nothing that the library itself defines. Without a frame to show them in, messages are lines on
;; standard error, and what `print' writes goes to standard output as it is.

(defmacro change-hooks ()
  "Return a list of the hooks that changes of the text call."
  ''(before-change-functions before-change-function after-change-functions after-change-function first-change-hook))

(defmacro without-change-hooks (&rest body)
  "Evaluate BODY while changes of the text call no hooks, and return its last value."
  (cons 'let (cons (change-hooks) body)))

(defun display-warning (class message &optional level)
  "Show the warning MESSAGE of the kind CLASS, both symbols or strings.
LEVEL says how serious it is: `debug', `info', `notice', `warning' (the default), `error' and so on.
MESSAGE may also be an error: a list of its name and data."
  (if (stringp message)
      nil
    (setq message (if (consp message) (error-message-string message) (prin1-to-string message))))
  (setq message (concat "(" (prin1-to-string class) "/" (prin1-to-string (if level level 'warning)) ") "
                        message "\n"))
  ;; While there is no frame yet, the editor may end before it shows a buffer.
  (if (eq (console-type) 'stream) (external-debugging-output message))
  (if (noninteractive)
      nil
    (save-excursion
      (set-buffer (get-buffer-create "*Warnings*"))
      (goto-char (point-max))
      (without-change-hooks (insert message))) ; the warning may be about one of them
    (setq display-warning-tick (1+ display-warning-tick))))

(defun display-warning-buffer ()
  "Show the last warnings. The editor calls this when there are new ones."
  (let ((buffer (get-buffer "*Warnings*")))
    (if buffer
        (set-window-point (display-buffer buffer) (save-excursion (set-buffer buffer) (point-max))))))

;; Messages are shown one over the other: when one goes, the one below it comes back. MESSAGE-STACK holds them as
;; (LABEL . TEXT), the one that shows first.
(defvar message-stack nil
  "The messages that are shown or hidden by others: ((LABEL . TEXT) ...).")

(defun append-message (label text &optional frame stdout-p)
  "Add TEXT to the message of the kind LABEL, a symbol, if that is shown, else show it as a new message.
With STDOUT-P, TEXT is output that was printed; in batch mode it goes to standard output without a line end."
  (cond ((noninteractive)
         (external-debugging-output text stdout-p)
         (if stdout-p nil (external-debugging-output "\n")))
        ((eq label (car (car message-stack)))
         (setcdr (car message-stack) (concat (cdr (car message-stack)) text))
         (show-message-text text nil))
        (t (setq message-stack (cons (cons label text) message-stack))
           (show-message-text text t))))

(defun clear-message (&optional label frame stdout-p no-restore)
  "Remove the messages of the kind LABEL, or all when it is nil.
Return the message that shows again, if one was hidden by them. With NO-RESTORE it does not, since another
message is about to come."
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
  "Put TEXT at the end of the echo area, with ERASE in place of what is there."
  (save-excursion
    (set-buffer " *Echo Area*")
    (let ((inhibit-read-only t)
          (zquill-region-stays zquill-region-stays)) ; messages come at any time
      ;; An error in a hook could not be shown here, and each key clears the last message.
      (without-change-hooks
       (if erase (erase-buffer))
       (goto-char (point-max))
       ;; Only one line shows, and what `print' writes begins with an empty one.
       (if (bobp)
           (while (and (> (length text) 0) (eq (aref text 0) ?\n)) (setq text (substring text 1))))
       (insert text))))
  (redisplay-echo-area))

(defun current-message-label (&optional frame)
  "Return the kind of the message that FRAME shows, or nil."
  (if (noninteractive) 'print (car (car message-stack))))

(defun message (format &rest arguments)
  "Show a message: FORMAT with the ARGUMENTS put in, as `format' does. Return its text.
Nil for FORMAT removes the last message."
  (if (null format)
      (clear-message 'message)
    (let ((text (apply 'format format arguments)))
      (clear-message nil nil nil t)
      (append-message 'message text)
      text)))
