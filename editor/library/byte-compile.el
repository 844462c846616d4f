;;; byte-compile.el --- compiling Lisp forms and functions

;; Each special form but `quote' is compiled by its own function: the property `byte-compile' of the form's name. This
;; function gets the form and a flag, and writes instructions (bytecode.el). If the flag is nil, the instructions must
;; leave the form's value on the stack. If it is t, they must leave nothing there. To add another form to the compiler,
;; give its name this property.

(require 'bytecode)

(defvar byte-compile-macros '((eval-when-compile))
  "Macros for the compiler, which hide those of the editor: ((NAME . FUNCTION) ...).
If FUNCTION is nil, the compiler does not treat NAME as a macro.")

;; ---- Any form

(defun byte-compile-expand (form)
  "Return FORM, expanded if it is a macro call. Calls inside of it stay."
  (macroexpand-internal form byte-compile-macros))

(defun byte-compile-constant (value unused)
  "Write code that gives VALUE."
  (unless unused
    (bytecode-write 'constant value)))

(defun byte-compile-form (form &optional unused)
  "Write code for FORM. It leaves the value on the stack, or nothing if the value is UNUSED."
  (setq form (byte-compile-expand form))
  (let ((special (and (symbolp (car-safe form)) (get (car-safe form) 'byte-compile))))
    (cond ((constant-form-p form)
           (byte-compile-constant (constant-form-value form) unused))
          (special
           (byte-compile-check-arguments form)
           (funcall special form unused))
          (t
           (if (symbolp form)
               (bytecode-write 'varref form)
             (byte-compile-call form))
           (when unused
             (bytecode-write 'discard))))))

(defun byte-compile-check-arguments (form)
  "Signal an error if FORM has too few arguments for its special form."
  (let ((definition (and (fboundp (car form)) (symbol-function (car form)))))
    (when (and (subrp definition) (< (length (cdr form)) (subr-min-args definition)))
      (error "too few arguments for `%s'" (car form)))))

(defun byte-compile-body (forms &optional unused)
  "Write code for FORMS in order. The value is that of the last one."
  (while (cdr forms)
    (byte-compile-form (pop forms) t))
  (byte-compile-form (car forms) unused))

;; ---- Calls

(defun byte-compile-call (form)
  "Write code for FORM, a call of an ordinary function."
  (let* ((function (car form))
         (arguments (cdr form))
         (count (length arguments))
         (limits (and (symbolp function) (get function 'bytecode-arguments))))
    (cond ((and limits (<= (car limits) count) (<= count (cdr limits)))
           (byte-compile-arguments arguments)
           (while (< count (cdr limits))
             (bytecode-write 'constant nil)
             (setq count (1+ count)))
           (bytecode-write function))
          (t
           (bytecode-write 'constant
                           (if (eq (car-safe function) 'lambda) (byte-compile-lambda function) function))
           (byte-compile-arguments arguments)
           (bytecode-write 'call count)))))

(defun byte-compile-arguments (forms)
  "Write code that leaves the values of all FORMS on the stack."
  (dolist (form forms)
    (byte-compile-form form)))

(defun byte-compile-funcall (form unused)
  "Write code for a `funcall' form: the function and its arguments, and the call."
  (byte-compile-arguments (cdr form))
  (bytecode-write 'call (length (cdr (cdr form))))
  (when unused
    (bytecode-write 'discard)))

(defun byte-compile-many (form unused)
  "Write code for a call of `list', `concat' or `insert'."
  (let ((count (length (cdr form))))
    (if (or (= count 0) (> count 255))
        (byte-compile-funcall (cons 'funcall (cons (list 'quote (car form)) (cdr form))) unused)
      (byte-compile-arguments (cdr form))
      (bytecode-write (car form) count)
      (when unused
        (bytecode-write 'discard)))))

(defun byte-compile-minus (form unused)
  "Write code for a call of `-', which has an instruction of its own for one argument."
  (if (/= (length form) 2)
      (byte-compile-call form)
    (byte-compile-form (nth 1 form))
    (bytecode-write 'negate))
  (when unused
    (bytecode-write 'discard)))

(defun byte-compile-accessor (form unused)
  "Write code for a composition of `car' and `cdr': FORM is (cadr X) or the like."
  (if (/= (length form) 2)
      (byte-compile-call form)
    (byte-compile-form (nth 1 form))
    (let* ((name (symbol-name (car form)))
           (i (- (length name) 2)))
      (while (> i 0)
        (bytecode-write (if (eq (aref name i) ?a) 'car 'cdr))
        (setq i (1- i)))))
  (when unused
    (bytecode-write 'discard)))

;; ---- Quoting

(defun byte-compile-function (form unused)
  "Write code for a `function' form; a lambda list in it is compiled."
  (let ((function (nth 1 form)))
    (byte-compile-constant (if (eq (car-safe function) 'lambda) (byte-compile-lambda function) function)
                           unused)))

(defun byte-compile-eval-when-compile (form unused)
  "Evaluate the forms in FORM now; the code gives their value."
  (byte-compile-constant (eval (byte-compile-as-form (cdr form))) unused))

;; ---- Conditions and loops

(defun byte-compile-jump (form truth label)
  "Write code that goes to LABEL if the value of FORM is true, or, with TRUTH nil, if it is nil."
  (setq form (byte-compile-expand form))
  (let ((name (car-safe form)))
    (cond ((constant-form-p form)
           (when (eq truth (not (null (constant-form-value form))))
             (bytecode-write 'goto label)))
          ((and (memq name '(not null)) (= (length form) 2))
           (byte-compile-jump (nth 1 form) (not truth) label))
          ((or (not (memq name '(and or))) (null (cdr form)))
           (byte-compile-form form)
           (bytecode-write (if truth 'goto-if-not-nil 'goto-if-nil) label))
          ((eq truth (eq name 'or))     ; each of the forms can cause the jump
           (dolist (part (cdr form))
             (byte-compile-jump part truth label)))
          (t                            ; only the last form can cause the jump
           (let ((past (bytecode-label))
                 (parts (cdr form)))
             (while (cdr parts)
               (byte-compile-jump (pop parts) (not truth) past))
             (byte-compile-jump (car parts) truth label)
             (bytecode-place past))))))

(defun byte-compile-and-or (form unused)
  "Write code for an `and' or `or' form."
  (let* ((and-form (eq (car form) 'and))
         (parts (or (cdr form) (list and-form)))
         (end (bytecode-label)))
    (while (cdr parts)
      (if unused
          (byte-compile-jump (pop parts) (not and-form) end)
        (byte-compile-form (pop parts))
        (bytecode-write (if and-form 'goto-if-nil-else-pop 'goto-if-not-nil-else-pop) end)))
    (byte-compile-form (car parts) unused)
    (bytecode-place end)))

(defun byte-compile-if (form unused)
  "Write code for an `if' form."
  (let ((condition (nth 1 form))
        (then (nth 2 form))
        (otherwise (nthcdr 3 form))
        (else (bytecode-label))
        (end (bytecode-label)))
    (if (null otherwise)
        (byte-compile-and-or (list 'and condition then) unused)
      (byte-compile-jump condition nil else)
      (byte-compile-form then unused)
      (bytecode-write 'goto end)
      (bytecode-place else)
      (byte-compile-body otherwise unused)
      (bytecode-place end))))

(defun byte-compile-cond (form unused)
  "Write code for a `cond' form."
  (let ((end (bytecode-label)))
    (dolist (clause (cdr form))
      (if (cdr clause)
          (let ((next (bytecode-label)))
            (byte-compile-jump (car clause) nil next)
            (byte-compile-body (cdr clause) unused)
            (bytecode-write 'goto end)
            (bytecode-place next))
        (byte-compile-form (car clause))
        (bytecode-write (if unused 'goto-if-not-nil 'goto-if-not-nil-else-pop) end)))
    (byte-compile-constant nil unused)
    (bytecode-place end)))

(defun byte-compile-while (form unused)
  "Write code for a `while' form: the body, then the test that jumps back to it."
  (let ((test (bytecode-label))
        (body (bytecode-label)))
    (bytecode-write 'goto test)
    (bytecode-place body)
    (byte-compile-body (cdr (cdr form)) t)
    (bytecode-place test)
    (byte-compile-jump (nth 1 form) t body)
    (byte-compile-constant nil unused)))

;; ---- Sequences

(defun byte-compile-progn (form unused)
  "Write code for a `progn' form."
  (byte-compile-body (cdr form) unused))

(defun byte-compile-prog1 (form unused)
  "Write code for a `prog1' form."
  (byte-compile-form (nth 1 form) unused)
  (byte-compile-body (cdr (cdr form)) t))

(defun byte-compile-prog2 (form unused)
  "Write code for a `prog2' form."
  (byte-compile-form (nth 1 form) t)
  (byte-compile-prog1 (cdr form) unused))

;; ---- Variables

(defun byte-compile-setq (form unused)
  "Write code for a `setq' form."
  (let ((pairs (cdr form)))
    (when (/= (% (length pairs) 2) 0)
      (error "`setq' without a value for `%s'" (nth (1- (length pairs)) pairs)))
    (when (null pairs)
      (byte-compile-constant nil unused))
    (while pairs
      (byte-compile-form (nth 1 pairs))
      (unless (or unused (nthcdr 2 pairs))
        (bytecode-write 'dup))
      (bytecode-write 'varset (car pairs))
      (setq pairs (nthcdr 2 pairs)))))

(defun byte-compile-setq-default (form unused)
  "Write code for a `setq-default' form, as calls of `set-default'."
  (let ((pairs (cdr form)) forms)
    (while pairs
      (push (list 'set-default (list 'quote (car pairs)) (nth 1 pairs)) forms)
      (setq pairs (nthcdr 2 pairs)))
    (byte-compile-body (nreverse forms) unused)))

(defun byte-compile-binding (element)
  "Write code for the value of ELEMENT of a binding list. Return the variable."
  (when (nthcdr 2 (if (consp element) element))
    (error "`let' bindings can have only one value-form: %S" element))
  (byte-compile-form (car-safe (cdr-safe element)))
  (if (consp element) (car element) element))

(defun byte-compile-let (form unused)
  "Write code for a `let' form: all values, then the bindings."
  (let (variables bound)
    (dolist (element (nth 1 form))
      (push (byte-compile-binding element) variables))
    ;; The value on top of the stack is that of the last variable. If a variable occurs twice, its last value counts.
    (dolist (variable variables)
      (if (memq variable bound)
          (bytecode-write 'discard)
        (bytecode-write 'varbind variable)
        (push variable bound)))
    (byte-compile-bound-body (nthcdr 2 form) (length bound) unused)))

(defun byte-compile-let* (form unused)
  "Write code for a `let*' form."
  (dolist (element (nth 1 form))
    (bytecode-write 'varbind (byte-compile-binding element)))
  (byte-compile-bound-body (nthcdr 2 form) (length (nth 1 form)) unused))

(defun byte-compile-bound-body (forms count unused)
  "Write code for FORMS and for the end of COUNT bindings."
  (byte-compile-body forms unused)
  (when (> count 0)
    (bytecode-write 'unbind count)))

;; ---- Forms that restore a state at their end, and exits

(defun byte-compile-save (form unused)
  "Write code for `save-excursion' or `save-restriction'."
  (bytecode-write (car form))
  (byte-compile-bound-body (cdr form) 1 unused))

(defun byte-compile-save-window-excursion (form unused)
  "Write code for a `save-window-excursion' form."
  (bytecode-write 'constant (list (byte-compile-as-form (cdr form))))
  (bytecode-write 'save-window-excursion)
  (when unused
    (bytecode-write 'discard)))

(defun byte-compile-with-output-to-temp-buffer (form unused)
  "Write code for a `with-output-to-temp-buffer' form."
  (byte-compile-form (nth 1 form))
  (bytecode-write 'temp-output-buffer-setup)
  (byte-compile-body (nthcdr 2 form))
  (bytecode-write 'temp-output-buffer-show)
  (when unused
    (bytecode-write 'discard)))

(defun byte-compile-catch (form unused)
  "Write code for a `catch' form."
  (byte-compile-form (nth 1 form))
  (bytecode-write 'constant (byte-compile-as-form (nthcdr 2 form)))
  (bytecode-write 'catch)
  (when unused
    (bytecode-write 'discard)))

(defun byte-compile-unwind-protect (form unused)
  "Write code for an `unwind-protect' form."
  (bytecode-write 'constant (list (byte-compile-as-form (nthcdr 2 form))))
  (bytecode-write 'unwind-protect)
  (byte-compile-bound-body (list (nth 1 form)) 1 unused))

(defun byte-compile-condition-case (form unused)
  "Write code for a `condition-case' form."
  (bytecode-write 'constant (nth 1 form))
  (bytecode-write 'constant (byte-compile-as-form (list (nth 2 form))))
  (bytecode-write 'constant (mapcar (lambda (handler)
                                      (list (car handler) (byte-compile-as-form (cdr handler))))
                                    (nthcdr 3 form)))
  (bytecode-write 'condition-case)
  (when unused
    (bytecode-write 'discard)))

;; ---- Definitions inside of other forms

(defun byte-compile-defun (form unused)
  "Write code for a `defun' form inside of another form."
  (byte-compile-form (list 'define-function (list 'quote (nth 1 form))
                           (byte-compile-lambda (cons 'lambda (nthcdr 2 form))))
                     t)
  (byte-compile-constant (nth 1 form) unused))

(defun byte-compile-defmacro (form unused)
  "Write code for a `defmacro' form inside of another form."
  (let ((expander (byte-compile-macro form)))
    (byte-compile-form (list 'define-function (list 'quote (nth 1 form)) (list 'quote (cons 'macro expander))) t)
    (byte-compile-constant (nth 1 form) unused)))

(defun byte-compile-macro (form)
  "Make the macro that FORM, a `defmacro' form, defines known to the compiler. Return its function."
  (let ((expander (byte-compile-lambda (cons 'lambda (nthcdr 2 form)))))
    (push (cons (nth 1 form) expander) byte-compile-macros)
    expander))

(defun byte-compile-variable-definition (form)
  "Return FORM, a `defvar' or `defconst' form, with its value compiled."
  (if (nthcdr 2 form)
      (append (list (car form) (nth 1 form) (byte-compile-as-form (list (nth 2 form)))) (nthcdr 3 form))
    form))

(defun byte-compile-defvar (form unused)
  "Write code for a `defvar' or `defconst' form inside of another form."
  (byte-compile-form (list 'eval (list 'quote (byte-compile-variable-definition form))) unused))

;; ---- Forms for `eval'

(defun byte-compile-plain-p (form)
  "Say whether evaluating the expanded FORM is as fast as running byte code for it.
This is true for constants, variables, and calls whose arguments are all constants or variables."
  (or (atom form)
      (eq (car form) 'quote)
      (and (symbolp (car form))
           (or (eq (car form) 'setq) (not (get (car form) 'byte-compile)))
           (let ((plain t))
             (dolist (argument (cdr form))
               (unless (or (atom argument) (eq (car argument) 'quote))
                 (setq plain nil)))
             plain))))

(defun byte-compile-code (forms)
  "Return (INSTRUCTIONS CONSTANTS STACK-DEPTH) for FORMS, evaluated in order."
  (let ((bytecode-written nil)
        (bytecode-depth 0)
        (bytecode-deepest 0))
    (byte-compile-body forms)
    (bytecode-write 'return)
    (bytecode-assemble)))

(defun byte-compile-as-form (forms)
  "Return a compiled form that evaluates FORMS in order."
  (let ((form (byte-compile-expand (if (cdr forms) (cons 'progn forms) (car forms)))))
    (if (byte-compile-plain-p form)
        form
      (cons 'byte-code (byte-compile-code (list form))))))

;; ---- Functions

(defun byte-compile-lambda (function)
  "Return FUNCTION, a list (lambda ...), compiled."
  (let* ((body (nthcdr 2 function))
         (interactive (assq 'interactive body))
         (documentation (and (stringp (car body)) (car body))))
    (when (and documentation (cdr body))
      (setq body (cdr body)))
    (apply 'make-byte-code
           (nth 1 function)
           (append (byte-compile-code body)
                   (and (or documentation interactive) (list documentation))
                   (and interactive (list (byte-compile-interactive (nth 1 interactive))))))))

(defun byte-compile-interactive (specification)
  "Return SPECIFICATION, the argument of an `interactive' form, compiled if it is a form.
A call of `list' stays, since `call-interactively' looks there for places such as (point)."
  (cond ((stringp specification) specification)
        ((eq (car-safe specification) 'list)
         (cons 'list (mapcar (lambda (form) (byte-compile-as-form (list form))) (cdr specification))))
        (t (byte-compile-as-form (list specification)))))

(defun byte-compile-interactive-form (form unused)
  "Write code for an `interactive' form, whose value is nil. `byte-compile-lambda' handles its argument."
  (byte-compile-constant nil unused))

(mapc (lambda (row)
        (dolist (name (cdr row))
          (put name 'byte-compile (car row))))
      '((byte-compile-progn progn) (byte-compile-prog1 prog1) (byte-compile-prog2 prog2)
        (byte-compile-and-or and or) (byte-compile-if if) (byte-compile-cond cond)
        (byte-compile-while while)
        (byte-compile-setq setq) (byte-compile-setq-default setq-default)
        (byte-compile-let let) (byte-compile-let* let*)
        (byte-compile-function function)
        (byte-compile-eval-when-compile eval-when-compile)
        (byte-compile-save save-excursion save-restriction)
        (byte-compile-save-window-excursion save-window-excursion)
        (byte-compile-with-output-to-temp-buffer with-output-to-temp-buffer)
        (byte-compile-catch catch) (byte-compile-unwind-protect unwind-protect)
        (byte-compile-condition-case condition-case)
        (byte-compile-defun defun) (byte-compile-defmacro defmacro)
        (byte-compile-defvar defvar defconst)
        (byte-compile-interactive-form interactive)
        (byte-compile-funcall funcall) (byte-compile-many list concat insert) (byte-compile-minus -)
        (byte-compile-accessor caar cadr cdar cddr caaar caadr cadar caddr cdaar cdadr cddar cdddr
                               caaaar caaadr caadar caaddr cadaar cadadr caddar cadddr
                               cdaaar cdaadr cdadar cdaddr cddaar cddadr cdddar cddddr)))

;; ---- For users

(defun byte-compile (form)
  "Compile FORM.
If FORM is the name of a function or macro, replace its definition by the compiled one, and return that. For a list
\(lambda ...), return the compiled function. For any other form, return a compiled form."
  ;; While the compiler itself is interpreted, its calls nest deeply.
  (let ((max-lisp-eval-depth (max max-lisp-eval-depth 5000))
        (max-specpdl-size (max max-specpdl-size 50000))
        (byte-compile-macros byte-compile-macros)
        (definition (and form (symbolp form) (fboundp form) (symbol-function form))))
    (cond ((eq (car-safe form) 'lambda) (byte-compile-lambda form))
          ((eq (car-safe definition) 'lambda) (fset form (byte-compile-lambda definition)))
          ((eq (car-safe (cdr-safe definition)) 'lambda)
           (fset form (cons 'macro (byte-compile-lambda (cdr definition)))))
          (definition)
          (t (byte-compile-as-form (list form))))))

(provide 'byte-compile)
