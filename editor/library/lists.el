;;; lists.el --- functions for lists, symbols and strings

(define-function 'not 'null)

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

(defmacro define-compositions (&rest names)
  "Define functions that combine `car' and `cdr' as the letters of their NAMES say: (cadr LIST) is (car (cdr LIST))."
  (cons 'progn
        (mapcar '(lambda (name)
                   (let ((body 'list))
                     (mapc '(lambda (letter)
                              (if (eq letter ?a) (setq body (list 'car body)))
                              (if (eq letter ?d) (setq body (list 'cdr body))))
                           (nreverse (append (symbol-name name) nil)))
                     (list 'defun name '(list)
                           (concat "Return " (prin1-to-string body) ".")
                           body)))
                names)))

(define-compositions
  caar cadr cdar cddr
  caaar caadr cadar caddr cdaar cdadr cddar cdddr
  caaaar caaadr caadar caaddr cadaar cadadr caddar cadddr
  cdaaar cdaadr cdadar cdaddr cddaar cddadr cdddar cddddr)
