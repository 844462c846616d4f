;;; hooks.el --- functions that are called at given moments

(defun add-hook (hook function &optional append local)
  "Add FUNCTION to the functions of HOOK, a symbol, unless it is there already.
It comes first, with APPEND last. With LOCAL it is added only for the current buffer, where the functions
that hold everywhere still run."
  (cond ((null local)
         (set-default hook (hook-with (if (default-boundp hook) (default-value hook)) function append)))
        (t (unless (local-variable-p hook (current-buffer))
             (set (make-local-variable hook) (list t)))
           (set hook (hook-with (symbol-value hook) function append)))))

(defun remove-hook (hook function &optional local)
  "Remove FUNCTION from the functions of HOOK, with LOCAL from those of the current buffer only."
  (cond ((null local)
         (if (default-boundp hook)
             (set-default hook (hook-without (default-value hook) function))))
        ((local-variable-p hook (current-buffer))
         (let ((functions (hook-without (symbol-value hook) function)))
           (if (equal functions '(t))
               (kill-local-variable hook)
             (set hook functions))))))

(defun hook-functions (value)
  "Return VALUE, that of a hook, as a list: it may also be a single function."
  (if (and (listp value) (not (eq (car value) 'lambda))) value (list value)))

(defun hook-with (value function append)
  "Return the functions of the hook's VALUE and FUNCTION, at the end when APPEND is true."
  (let ((functions (hook-functions value)))
    (cond ((member function functions) functions)
          (append (append functions (list function)))
          (t (cons function functions)))))

(defun hook-without (value function)
  "Return the functions of the hook's VALUE without FUNCTION."
  (delete function (copy-sequence (hook-functions value))))
