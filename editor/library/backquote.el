;;; backquote.el --- templates of lists and vectors

;; The reader turns these forms into lists:
;;   `X      (backquote X)
;;   ,X      (\, X)
;;   ,@X     (\,@ X)
;;   ,.X     (\,. X)
;;   (` X)   (\` X)
;; (` X) is the old style of `X.

(defmacro backquote (template)
  "Return TEMPLATE with each ,FORM in it replaced by the value of FORM.
,@FORM is replaced by the elements of the list that is the value of FORM. ,.FORM does the same, and may change that
list. So `(a ,(+ 1 2) ,@(list 4 5)) is (a 3 4 5)."
  (backquote-expansion template 0))

(define-function '\` 'backquote)

(defun backquote-expansion (template depth)
  "Return a form whose value is TEMPLATE, which is inside DEPTH further backquotes."
  (cond ((vectorp template)
         (let ((elements (backquote-expansion (append template nil) depth)))
           (cond ((constant-form-p elements)
                  (backquote-quoted (vconcat (constant-form-value elements))))
                 ((eq (car-safe elements) 'list) (cons 'vector (cdr elements)))
                 (t (list 'vconcat elements)))))
        ((atom template) (backquote-quoted template))
        ((eq (car template) '\,)
         (if (= depth 0)
             (car (cdr template))
           (backquote-joined (backquote-quoted '\,)
                             (backquote-expansion (cdr template) (1- depth)))))
        ((memq (car template) '(backquote \`))
         (backquote-joined (backquote-quoted (car template))
                           (backquote-expansion (cdr template) (1+ depth))))
        ((and (= depth 0) (consp (car template)) (memq (car (car template)) '(\,@ \,.)))
         (let ((spliced (car (cdr (car template))))
               (rest (backquote-expansion (cdr template) depth)))
           (cond ((null rest) spliced)
                 ((eq (car (car template)) '\,@) (list 'append spliced rest))
                 (t (list 'nconc spliced rest)))))
        ((and (> depth 0) (memq (car template) '(\,@ \,.)))
         (backquote-joined (backquote-quoted (car template))
                           (backquote-expansion (cdr template) (1- depth))))
        (t (backquote-joined (backquote-expansion (car template) depth)
                             (backquote-expansion (cdr template) depth)))))

(defun constant-form-p (form)
  "Say whether FORM always has the same value."
  (if (consp form) (eq (car form) 'quote) (or (not (symbolp form)) (memq form '(nil t)) (keywordp form))))

(defun constant-form-value (form)
  "Return the value of the constant FORM."
  (if (consp form) (car (cdr form)) form))

(defun backquote-quoted (value)
  "Return a form whose value is always VALUE."
  (if (and (constant-form-p value) (atom value)) value (list 'quote value)))

(defun backquote-joined (first rest)
  "Return a form for the cons of the values of the forms FIRST and REST."
  (cond ((and (constant-form-p first) (constant-form-p rest))
         (backquote-quoted (cons (constant-form-value first) (constant-form-value rest))))
        ((null rest) (list 'list first))
        ((eq (car-safe rest) 'list) (cons 'list (cons first (cdr rest))))
        (t (list 'cons first rest))))
