;;; hooks.el --- functions that are called when something happens

(defun add-hook (hook function &optional append local)
  "Add FUNCTION to the functions of HOOK, a symbol, unless it is there already.
It becomes the first one, or with APPEND the last one. With LOCAL, it is added for the current buffer only,
which still runs the global functions, too."
  (cond ((null local)
         (set-default hook (hook-with (if (default-boundp hook) (default-value hook)) function append)))
        (t (unless (local-variable-p hook (current-buffer))
             (set (make-local-variable hook) (list t)))
           (set hook (hook-with (symbol-value hook) function append)))))

(defun remove-hook (hook function &optional local)
  "Remove FUNCTION from the functions of HOOK, or with LOCAL from those of the current buffer."
  (cond ((null local)
         (if (default-boundp hook)
             (set-default hook (hook-without (default-value hook) function))))
        ((local-variable-p hook (current-buffer))
         (let ((functions (hook-without (symbol-value hook) function)))
           (if (equal functions '(t))
               (kill-local-variable hook)
             (set hook functions))))))

(defun hook-functions (value)
  "Return the value VALUE of a hook as a list of functions. It may be a single function."
  (if (and (listp value) (not (eq (car value) 'lambda))) value (list value)))

(defun hook-with (value function append)
  "Return the functions of the hook's VALUE with FUNCTION added, at the end if APPEND is non-nil."
  (let ((functions (hook-functions value)))
    (cond ((member function functions) functions)
          (append (append functions (list function)))
          (t (cons function functions)))))

(defun hook-without (value function)
  "Return the functions of the hook's VALUE without FUNCTION."
  (delete function (copy-sequence (hook-functions value))))
