;;; lists.el --- lists, symbols and strings under their usual names

(define-function 'not 'null)

;; Floats and integers have no identity of their own: these compare them by value.
(defun eql (first second)
  "Say whether FIRST and SECOND are the same object, or floats of the same value."
  (or (eq first second)
      (and (floatp first) (floatp second) (equal first second))))

(define-function 'string= 'string-equal)
(define-function 'string< 'string-lessp)

(defun mapc (function sequence)
  "Call FUNCTION with each element of SEQUENCE and return SEQUENCE."
  (mapc-internal function sequence)
  sequence)

;; ---- Compositions of `car' and `cdr'

(defun caar (list)
  "Return the car of the car of LIST."
  (car (car list)))
(defun cadr (list)
  "Return the car of the cdr of LIST."
  (car (cdr list)))
(defun cdar (list)
  "Return the cdr of the car of LIST."
  (cdr (car list)))
(defun cddr (list)
  "Return the cdr of the cdr of LIST."
  (cdr (cdr list)))
(defun caaar (list)
  "Return the car of the car of the car of LIST."
  (car (car (car list))))
(defun caadr (list)
  "Return the car of the car of the cdr of LIST."
  (car (car (cdr list))))
(defun cadar (list)
  "Return the car of the cdr of the car of LIST."
  (car (cdr (car list))))
(defun caddr (list)
  "Return the car of the cdr of the cdr of LIST."
  (car (cdr (cdr list))))
(defun cdaar (list)
  "Return the cdr of the car of the car of LIST."
  (cdr (car (car list))))
(defun cdadr (list)
  "Return the cdr of the car of the cdr of LIST."
  (cdr (car (cdr list))))
(defun cddar (list)
  "Return the cdr of the cdr of the car of LIST."
  (cdr (cdr (car list))))
(defun cdddr (list)
  "Return the cdr of the cdr of the cdr of LIST."
  (cdr (cdr (cdr list))))
(defun caaaar (list)
  "Return the car of the car of the car of the car of LIST."
  (car (car (car (car list)))))
(defun caaadr (list)
  "Return the car of the car of the car of the cdr of LIST."
  (car (car (car (cdr list)))))
(defun caadar (list)
  "Return the car of the car of the cdr of the car of LIST."
  (car (car (cdr (car list)))))
(defun caaddr (list)
  "Return the car of the car of the cdr of the cdr of LIST."
  (car (car (cdr (cdr list)))))
(defun cadaar (list)
  "Return the car of the cdr of the car of the car of LIST."
  (car (cdr (car (car list)))))
(defun cadadr (list)
  "Return the car of the cdr of the car of the cdr of LIST."
  (car (cdr (car (cdr list)))))
(defun caddar (list)
  "Return the car of the cdr of the cdr of the car of LIST."
  (car (cdr (cdr (car list)))))
(defun cadddr (list)
  "Return the car of the cdr of the cdr of the cdr of LIST."
  (car (cdr (cdr (cdr list)))))
(defun cdaaar (list)
  "Return the cdr of the car of the car of the car of LIST."
  (cdr (car (car (car list)))))
(defun cdaadr (list)
  "Return the cdr of the car of the car of the cdr of LIST."
  (cdr (car (car (cdr list)))))
(defun cdadar (list)
  "Return the cdr of the car of the cdr of the car of LIST."
  (cdr (car (cdr (car list)))))
(defun cdaddr (list)
  "Return the cdr of the car of the cdr of the cdr of LIST."
  (cdr (car (cdr (cdr list)))))
(defun cddaar (list)
  "Return the cdr of the cdr of the car of the car of LIST."
  (cdr (cdr (car (car list)))))
(defun cddadr (list)
  "Return the cdr of the cdr of the car of the cdr of LIST."
  (cdr (cdr (car (cdr list)))))
(defun cdddar (list)
  "Return the cdr of the cdr of the cdr of the car of LIST."
  (cdr (cdr (cdr (car list)))))
(defun cddddr (list)
  "Return the cdr of the cdr of the cdr of the cdr of LIST."
  (cdr (cdr (cdr (cdr list)))))
