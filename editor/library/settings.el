;;; settings.el --- changing variables, and loading Lisp files

(defun set-variable (variable value)
  "Set VARIABLE to VALUE. Interactively, VALUE is a Lisp expression that is evaluated."
  (interactive (let ((variable (read-symbol-name "Set variable: " 'boundp)))
                 (list variable (eval (read-expression (format "Set %s to value: " variable)
                                                       (expression-for (symbol-value variable)))))))
  (set variable value))

(defun expression-for (value)
  "Return the text of an expression whose value is VALUE."
  (concat (if (or (consp value) (and (symbolp value) (not (memq value '(nil t))))) "'")
          (prin1-to-string value)))

(defun add-to-list (variable element)
  "Add ELEMENT to the front of the list in VARIABLE, a symbol, if it is not in the list. Return the list."
  (if (member element (symbol-value variable))
      (symbol-value variable)
    (set variable (cons element (symbol-value variable)))))

(defun load-file (file-to-load)         ; an argument `file' could hide a variable that the file sets
  "Load the Lisp file FILE-TO-LOAD."
  (interactive (list (read-file-name "Load file: " nil buffer-file-name t)))
  (load (expand-file-name file-to-load) nil nil t))

(defun toggle-debug-on-error ()
  "Toggle whether errors enter the debugger."
  (interactive)
  (setq debug-on-error (not debug-on-error))
  (message "Debug on error %s" (if debug-on-error "enabled" "disabled")))
