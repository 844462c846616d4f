;;; control.el --- the common control structures

(defmacro lambda (&rest definition)
  "Return the anonymous function (lambda ARGUMENTS [DOCSTRING] [INTERACTIVE] BODY...)."
  (list 'function (cons 'lambda definition)))

(defun ignore (&rest arguments)
  "Do nothing with ARGUMENTS, and return nil."
  (interactive)
  nil)

(defmacro when (condition &rest body)
  "If CONDITION is true, evaluate BODY and return the value of its last form."
  (list 'if condition (cons 'progn body)))

(defmacro unless (condition &rest body)
  "If CONDITION is nil, evaluate BODY and return the value of its last form."
  (cons 'if (cons condition (cons nil body))))

(defmacro push (element place)
  "Put ELEMENT in front of the list in the variable PLACE."
  (list 'setq place (list 'cons element place)))

(defmacro pop (place)
  "Remove the first element from the list in the variable PLACE, and return it."
  (list 'prog1 (list 'car place) (list 'setq place (list 'cdr place))))

(defmacro dolist (header &rest body)
  "Evaluate BODY for each element of a list.
HEADER is (VARIABLE LIST [RESULT]). VARIABLE is bound to each element in turn. Return the value of RESULT, or nil."
  (let ((rest (make-symbol "rest"))
        (variable (car header)))
    (list 'let (list (list rest (car (cdr header))) variable)
          (cons 'while
                (cons rest
                      (cons (list 'setq variable (list 'car rest) rest (list 'cdr rest))
                            body)))
          (list 'setq variable nil)
          (car (cdr (cdr header))))))

(defmacro save-match-data (&rest body)
  "Evaluate BODY, restore the data of the last match, and return the value of BODY."
  (let ((saved (make-symbol "saved")))
    ;; Before the first search, `match-data' signals an error.
    (list 'let (list (list saved '(condition-case nil (match-data) (error nil))))
          (list 'unwind-protect
                (cons 'progn body)
                (list 'if saved (list 'restore-match-data saved))))))

(defun restore-match-data (saved)
  "Restore the data of the last match from SAVED, a value of `match-data'.
Detach the markers in SAVED, because attached markers slow down each change of the text."
  (store-match-data saved)
  (while saved
    (if (markerp (car saved)) (set-marker (car saved) nil))
    (setq saved (cdr saved))))

(defmacro eval-when-compile (&rest body)
  "Evaluate BODY when the file is compiled. The compiled code has the value as a constant.
In a file that is not compiled, this is like `progn'."
  (cons 'progn body))

(defun error (format &rest arguments)
  "Signal an error. Its message is what `format' returns for FORMAT and ARGUMENTS."
  (while t                              ; `signal' may return from the debugger, but `error' must not return
    (signal 'error (list (apply 'format format arguments)))))
