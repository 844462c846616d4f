;;; debugger.el --- examining a Lisp program where it stopped

;; The evaluator calls `debug'
;; - for a condition that `debug-on-error', `debug-on-signal' or `debug-on-quit' selects,
;; - before and after the next call, if `debug-on-next-call' is set,
;; - when a call marked by `backtrace-debug' returns.
;; If `debug' returns, its value replaces the error or the value of the call.
;; If `debug' throws to `debugger', the error or the value stays.

(defvar debugger-mode-map (make-sparse-keymap 'debugger-mode-map)
  "Keys of the buffer that shows the active calls.")

(defvar debugger-stepping nil
  "Non-nil means enter the debugger again at the next call.")

(defun debug (&rest reason)
  "Enter the debugger. REASON says why, in the form that the evaluator uses:
(error CONDITION), (exit VALUE), (lambda) or (t) before a call, anything else when a program calls it."
  (if (noninteractive)
      (debugger-report reason)
    (let* ((debugger-stepping nil)
           (answer (catch 'debugger (debugger-edit reason))))
      (cond (answer (car answer))
            ((eq (car reason) 'error) (throw 'debugger nil))
            (t (setq debug-on-next-call debugger-stepping)
               ;; From here on, use only byte-code instructions such as `car': the debugger would stop at a call.
               (if (eq (car reason) 'exit) (car (cdr reason))))))))

(defun debugger-edit (reason)
  "Show the active calls and REASON, and let the user decide how to continue.
Return (VALUE) if the program shall continue with VALUE, else nil."
  (save-window-excursion
    (save-excursion
      (with-output-to-temp-buffer "*Backtrace*"
        (princ (debugger-headline reason))
        (backtrace nil t))
      (pop-to-buffer "*Backtrace*")
      (debugger-hide-itself)
      (debugger-mode)
      (message "c: continue  d: step  r: return a value  e: evaluate  q: give up")
      (catch 'debugger-return
        (let ((debug-on-quit nil)       ; leaving the debugger must not start another one
              (inhibit-quit nil))       ; it is t in filters, sentinels and the like
          (recursive-edit))
        nil))))

(defun debugger-hide-itself ()
  "Remove the debugger's own calls from the backtrace, with the bindings that were made for them."
  (save-excursion
    (goto-char (point-min))
    (forward-line 1)
    (let ((start (point)))
      (when (re-search-forward "^  debug(.*\n" nil t)
        (while (looking-at "  # ") (forward-line 1))
        (delete-region start (point))))))

(defun debugger-mode ()
  "Major mode of the buffer that shows the active calls.
\\{debugger-mode-map}"
  (kill-all-local-variables)
  (use-local-map debugger-mode-map)
  (setq major-mode 'debugger-mode mode-name "Debugger" buffer-read-only t)
  (set-buffer-modified-p nil))

(defun debugger-headline (reason)
  "Return the line that says why the debugger was entered."
  (let ((kind (car reason)))
    (cond ((eq kind 'error)
           (concat "Signaling: " (prin1-to-string (cadr reason)) "\n"))
          ((eq kind 'exit)
           (concat "Return value: " (prin1-to-string (cadr reason)) "\n"))
          ((memq kind '(lambda t)) "Entering:\n")
          ((null reason) "Called by the program:\n")
          (t (concat (prin1-to-string reason) "\n")))))

(defun debugger-report (reason)
  "In batch mode, print what the debugger would show, and continue."
  (external-debugging-output (debugger-headline reason))
  (backtrace 'external-debugging-output t)
  (if (eq (car reason) 'exit)
      (cadr reason)
    (throw 'debugger nil)))

;; ---- Commands

(defun debugger-continue ()
  "Continue as if the debugger had not been entered."
  (interactive)
  (throw 'debugger nil))

(defun debugger-step-through ()
  "Continue, and enter the debugger again at the next call."
  (interactive)
  (setq debugger-stepping t)
  (throw 'debugger nil))

(defun debugger-return-value (value)
  "Continue with VALUE instead of the error, or as the value of the call that is returning."
  (interactive "XReturn value: ")
  (throw 'debugger-return (list value)))

(defun debugger-frame (number &optional clear)
  "Enter the debugger again when the NUMBERth call of the backtrace returns; 1 is the innermost.
With CLEAR, cancel this."
  (interactive "p")
  (let ((level 0) frame)
    (while (not (eq (cadr (setq frame (backtrace-frame level))) 'debug))
      (or frame (error "No program is waiting in the debugger"))
      (setq level (1+ level)))
    (backtrace-debug (+ level number) (not clear))))

(define-keys debugger-mode-map
  '("c" debugger-continue      "d" debugger-step-through  "r" debugger-return-value
    "b" debugger-frame         "e" eval-expression        "q" top-level))

(setq debugger 'debug)
