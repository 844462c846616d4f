;;; byte-compile-file.el --- compiling files

;; The compiled file has the forms of the source in the same order. Documentation strings are between them as
;; #@SIZE TEXT, which the reader skips. (#$ . POSITION) refers to such a text.

(require 'byte-compile)

(defvar byte-compile-lazily nil
  "*Non-nil means that the editor reads the code of a function from the compiled file when it is first called.
So the compiled file must stay where it is. This does not work for files of the editor's own library.")

(defvar byte-compile-output nil
  "The text of the compiled file so far: a list of strings, the last one first.")
(defvar byte-compile-size 0
  "The number of bytes in `byte-compile-output'.")
(defvar byte-compile-source nil
  "The name of the file being compiled, without its directory.")
(defvar byte-compile-definitions nil
  "The functions that the file defines, the last one first.")

;; ---- Reading the source

(defun byte-compile-next-form ()
  "Move over blanks and comments. Say whether there is another form."
  (skip-chars-forward " \t\n\f\r")
  (while (eq (following-char) ?\;)
    (forward-line 1)
    (skip-chars-forward " \t\n\f\r"))
  (not (eobp)))

(defun byte-compile-line (position)
  "Return the number of the line of POSITION in the current buffer."
  (save-excursion
    (let ((line 1))
      (goto-char (point-min))
      (while (and (= (forward-line 1) 0) (<= (point) position))
        (setq line (1+ line)))
      line)))

(defun byte-compile-describe (form)
  "Return a short description of the top-level FORM."
  (if (consp form)
      (let ((name (nth 1 form)))
        (format "(%s%s ...)" (car form) (if (and name (symbolp name)) (format " %s" name) "")))
    (format "%S" form)))

(defun byte-compile-report (error source position form)
  "Show ERROR, which happened in FORM at POSITION of the file SOURCE. FORM is nil if it could not be read."
  (message "%s:%d: %s%s" source (byte-compile-line position)
           (if form (concat "in " (byte-compile-describe form) ": ") "")
           (error-message-string (if (bufferp (nth 1 error)) (list (car error)) error))))

(defun byte-compile-forms (source)
  "Compile the forms in the current buffer, the text of the file SOURCE. Return the number of errors."
  (let ((errors 0))
    (goto-char (point-min))
    (while (byte-compile-next-form)
      (let ((start (point)) form read)
        (condition-case error
            (progn
              (setq form (read (current-buffer))
                    read t)
              (save-excursion
                (byte-compile-top-level form)))
          (error
           (setq errors (1+ errors))
           (byte-compile-report error source start (and read form))
           (unless read                 ; the beginning of the next form is unknown
             (goto-char (point-max)))))))
    errors))

;; ---- Objects as text

(defvar byte-compile-new-symbols nil
  "Symbols of the file that are not interned: ((SYMBOL . REPLACEMENT) ...).
The reader would make a new symbol each time that it reads such a name. So the compiled file has the REPLACEMENT,
an interned symbol with a unique name.")

(defun byte-compile-plain-text (object)
  "Return what `prin1' writes for OBJECT, so that it can be read back."
  (let ((print-readably t) (print-gensym t) (print-escape-newlines nil)
        (print-length nil) (print-level nil) (print-string-length nil)
        (float-output-format "%.16e"))  ; exact
    (prin1-to-string object)))

(defun byte-compile-interned (symbol)
  "Return the replacement of SYMBOL, which is not interned.
Its name contains the file's name and size, as other files may have symbols of the same name."
  (or (cdr (assq symbol byte-compile-new-symbols))
      (let ((new (intern (format "%s<%s:%d.%d>" symbol byte-compile-source (buffer-size)
                                 (length byte-compile-new-symbols)))))
        (push (cons symbol new) byte-compile-new-symbols)
        new)))

(defun byte-compile-text (object)
  "Return text that reads back as OBJECT."
  (let* ((text (byte-compile-plain-text object)) (new (string-match "#:" text)))
    (cond ((null new) text)             ; all symbols in OBJECT are interned
          ((consp object)
           (let (texts)
             (while (consp object)
               (push (byte-compile-text (pop object)) texts))
             (concat "(" (mapconcat 'identity (nreverse texts) " ")
                     (if object (concat " . " (byte-compile-text object)) "") ")")))
          ((vectorp object) (concat "[" (mapconcat 'byte-compile-text object " ") "]"))
          ((compiled-function-p object)
           (byte-compile-function-text object nil (byte-compile-text (compiled-function-doc-string object))))
          ((and (symbolp object) (= new 0)) (byte-compile-plain-text (byte-compile-interned object)))
          (t text))))

(defun byte-compile-function-text (function code documentation)
  "Return text that reads back as the compiled FUNCTION.
DOCUMENTATION is the text for its documentation, and CODE the text for its code. If CODE is nil, write out the code."
  (let ((interactive (compiled-function-interactive function)))
    (concat "#[" (byte-compile-text (compiled-function-arglist function)) " "
            (or code
                (concat (byte-compile-text (compiled-function-instructions function)) " "
                        (byte-compile-text (compiled-function-constants function))))
            (format " %d" (compiled-function-stack-depth function))
            (if (or interactive (compiled-function-doc-string function)) (concat " " documentation) "")
            (if interactive (concat " " (byte-compile-text (nth 1 interactive))) "")
            "]")))

;; ---- Writing

(defun byte-compile-write (&rest texts)
  "Add TEXTS to the compiled file."
  (dolist (text texts)
    (push text byte-compile-output)
    (setq byte-compile-size (+ byte-compile-size (length text)))))

(defun byte-compile-write-form (form)
  "Add FORM to the compiled file."
  (byte-compile-write (byte-compile-text form) "\n"))

(defun byte-compile-write-outside (text)
  "Add TEXT in the form that the reader skips. Return its position in the file."
  (when (string-match "[\000\001\037]" text)
    (setq text (mapconcat (lambda (char)
                            (cond ((eq char 0) "\0010") ((eq char 1) "\001\001") ((eq char 31) "\001_")
                                  (t (char-to-string char))))
                          text "")))
  (byte-compile-write (format "#@%d " (+ (length text) 2)))
  (prog1 byte-compile-size
    (byte-compile-write text "\037\n")))

(defun byte-compile-write-function (name function before after)
  "Add the definition of NAME as the compiled FUNCTION, with the texts BEFORE and AFTER around that."
  (push name byte-compile-definitions)
  (let ((documentation (compiled-function-doc-string function)) code)
    (setq documentation (if documentation
                            (format "(#$ . %d)" (byte-compile-write-outside documentation))
                          "nil"))
    (when byte-compile-lazily
      (setq code (format "(#$ . %d) nil"
                         (byte-compile-write-outside
                          (byte-compile-text (cons (compiled-function-instructions function)
                                                   (compiled-function-constants function)))))))
    (byte-compile-write "(fset '" (byte-compile-text name) " " before
                        (byte-compile-function-text function code documentation) after ")\n")))

(defun byte-compile-write-variable (form)
  "Add FORM, a `defvar' or `defconst' form, and before it, its documentation."
  (let* ((documentation (nth 3 form))
         (position (byte-compile-write-outside documentation)))
    (byte-compile-write "(" (symbol-name (car form)) " " (byte-compile-text (nth 1 form)) " "
                        (byte-compile-text (nth 2 form))
                        (format " (#$ . %d))\n"
                                ;; A negative position means that users may set the variable.
                                (if (eq (string-to-char documentation) ?*) (- position) position)))))

;; ---- Forms at top level

(defun byte-compile-top-level (form)
  "Compile the top-level FORM and add it to the compiled file."
  (setq form (byte-compile-expand form))
  (let ((special (and (symbolp (car-safe form)) (get (car-safe form) 'byte-compile-top-level))))
    (cond (special
           (byte-compile-check-arguments form)
           (funcall special form))
          ((consp form)
           (byte-compile-write-form (byte-compile-as-form (list form)))))))

(defun byte-compile-top-level-progn (form)
  "Compile the forms in a `progn' at top level."
  (mapc 'byte-compile-top-level (cdr form)))

(defun byte-compile-top-level-require (form)
  "Write a `require' form, and evaluate it, because the other file may define macros."
  (eval form)
  (byte-compile-write-form form))

(defun byte-compile-top-level-autoload (form)
  "Write an `autoload' form. If it is for a macro, evaluate it, because the rest of the file may call the macro."
  (if (member (nth 5 form) '(t 'macro)) (eval form))
  (byte-compile-write-form form))

(defun byte-compile-top-level-eval-when-compile (form)
  "Evaluate the forms in FORM. At top level, the value is not used."
  (eval (byte-compile-as-form (cdr form))))

(defun byte-compile-top-level-defun (form)
  "Write the function that FORM defines. It replaces a macro of the same name."
  (push (list (nth 1 form)) byte-compile-macros)
  (byte-compile-write-function (nth 1 form) (byte-compile-lambda (cons 'lambda (nthcdr 2 form))) "" ""))

(defun byte-compile-top-level-defmacro (form)
  "Write the macro that FORM defines. The rest of the file can use it."
  (byte-compile-write-function (nth 1 form) (byte-compile-macro form) "(cons 'macro " ")"))

(defun byte-compile-top-level-defvar (form)
  "Write a `defvar' or `defconst' form."
  (let ((compiled (byte-compile-variable-definition form)))
    (if (and (stringp (nth 3 form)) (null (nthcdr 4 form)))
        (byte-compile-write-variable compiled)
      (byte-compile-write-form compiled))))

(mapc (lambda (row)
        (put (car row) 'byte-compile-top-level (nth 1 row)))
      '((progn byte-compile-top-level-progn)
        (require byte-compile-top-level-require)
        (autoload byte-compile-top-level-autoload)
        (eval-when-compile byte-compile-top-level-eval-when-compile)
        (defun byte-compile-top-level-defun)
        (defmacro byte-compile-top-level-defmacro)
        (defvar byte-compile-top-level-defvar)
        (defconst byte-compile-top-level-defvar)))

;; ---- Files

(defun byte-compile-buffer-text (source)
  "Return the text of the compiled file for the current buffer, the text of the file SOURCE.
Return nil after an error."
  ;; The compiler needs these limits when it is not compiled itself.
  (let ((max-lisp-eval-depth (max max-lisp-eval-depth 5000))
        (max-specpdl-size (max max-specpdl-size 50000))
        (byte-compile-macros byte-compile-macros)
        (byte-compile-source (file-name-nondirectory source))
        (byte-compile-new-symbols nil)
        (byte-compile-output nil)
        (byte-compile-size 0)
        (byte-compile-definitions nil))
    (byte-compile-write ";; Compiled from " byte-compile-source "\n")
    (when (= (byte-compile-forms source) 0)
      (when byte-compile-definitions    ; `fset' does not add them to `load-history'
        (byte-compile-write-form
         (list 'setq 'current-load-list
               (list 'append (list 'quote byte-compile-definitions) 'current-load-list))))
      (apply 'concat (nreverse byte-compile-output)))))

(defun byte-compile-file (file &optional load)
  "Compile the Lisp file FILE. The name of the compiled file ends in `.elc' instead of `.el'.
With LOAD, load the compiled file. Return t, or nil after an error in FILE. After errors, an older compiled file stays."
  (interactive (prog1 (list (read-file-name "Compile file: " nil buffer-file-name t) current-prefix-arg)
                 (save-some-buffers)))
  (setq file (expand-file-name file))
  (let* ((target (concat file (if (string-match "\\.el\\'" file) "c" ".elc")))
         (temporary (make-temp-name target))
         (buffer (get-buffer-create (generate-new-buffer-name " *compiler*")))
         (text (unwind-protect
                   (save-excursion
                     (set-buffer buffer)
                     (insert-file-contents file)
                     (byte-compile-buffer-text file))
                 (kill-buffer buffer))))
    (when text
      (unwind-protect
          (progn
            (write-region text nil temporary nil 'quiet)
            (copy-file temporary target 'anew)) ; a crash leaves the old file or the new one
        (when (file-exists-p temporary)
          (delete-file temporary)))
      (when load
        (load target nil t t))
      (if (interactive-p) (message "Wrote %s" target))
      t)))

(defun batch-byte-compile ()
  "Compile the files that are left on the command line, then end the editor.
Its exit status says whether there was an error."
  (let ((status 0))
    (while command-line-args-left
      (unless (condition-case error
                  (byte-compile-file (pop command-line-args-left))
                (file-error (message "%s" (error-message-string error)) nil))
        (setq status 1)))
    (kill-quill status)))

(provide 'byte-compile-file)
