;;; readers.el --- functions that ask the user

;; `interactive' uses these functions to read a command's arguments. In batch mode, they read the answers from
;; standard input, line by line.

;; Histories for some questions, newest answer first. A question without its own history uses `minibuffer-history'.
(defvar command-name-history nil "Names of commands that were entered.")
(defvar symbol-name-history nil "Names of functions and variables that were entered.")
(defvar buffer-name-history nil "Names of buffers that were entered.")
(defvar file-name-history nil "Names of files and directories that were entered.")
(defvar expression-history nil "Lisp expressions that were entered.")
(defvar yes-or-no-history nil "Answers to `yes-or-no-p'.")

(defun answers-are-lines-p ()
  "Say whether questions are answered by standard input. A keyboard macro answers its questions itself."
  (and (noninteractive) (null executing-kbd-macro)))

(defun read-from-minibuffer (prompt &optional initial keymap read history)
  "Show PROMPT and return the line that the user enters. With READ, return the Lisp object that `read' makes of it.
The user edits the text INITIAL with the keys of KEYMAP. HISTORY is the variable with earlier lines."
  (let ((line (if (answers-are-lines-p)
                  (read-batch-line prompt)
                (read-in-minibuffer-window prompt initial keymap history))))
    (if read (car (read-from-string line)) line)))

(defun read-string (prompt &optional initial history)
  "Show PROMPT and return the text that the user enters. INITIAL and HISTORY are as in `read-from-minibuffer'."
  (read-from-minibuffer prompt initial nil nil history))

(defun completing-read (prompt table &optional predicate require-match initial history)
  "Show PROMPT and return a name that the user enters, with completion.
TABLE is an obarray, a list whose elements start with the names, or a function. The function gets the text, PREDICATE,
and nil to complete the text, t to return all completions, or `known' to say whether the text is a name.
Only elements for which PREDICATE is true count. With REQUIRE-MATCH, the answer must be one of them or empty."
  (let ((minibuffer-completion-table table)
        (minibuffer-completion-predicate predicate)
        (keymap (if require-match minibuffer-local-must-match-map minibuffer-local-completion-map))
        (question prompt)
        name)
    (while (progn
             (setq name (read-from-minibuffer question initial keymap nil history))
             (and require-match
                  (not (string= name ""))
                  (not (completion-known-p name table predicate))))
      (setq question (prompt-after-unknown-name name prompt)
            initial name))
    name))

(defun prompt-after-unknown-name (name prompt)
  "Return the prompt that asks again when NAME, the answer to PROMPT, does not exist."
  (format "There is no %s.  %s" (file-name-nondirectory (directory-file-name name)) prompt))

(defun completion-known-p (name table predicate)
  "Say whether NAME is an element of TABLE for which PREDICATE is true. These are as in `completing-read'."
  (let ((element (cond ((vectorp table) (intern-soft name table))
                       ((and (listp table) (not (eq (car table) 'lambda))) (assoc name table))
                       (t (funcall table name predicate 'known)))))
    (and element
         (or (null predicate) (not (or (vectorp table) (listp table))) (funcall predicate element)))))

(defun read-symbol-name (prompt predicate &optional history)
  "Show PROMPT and return a symbol for which PREDICATE is true. HISTORY is as in `completing-read'."
  (let ((name ""))
    (while (string= name "")
      (setq name (completing-read prompt obarray predicate t nil (or history 'symbol-name-history))))
    (intern name)))

(defun read-function (prompt)
  "Show PROMPT and return the symbol of a function."
  (read-symbol-name prompt 'fboundp))

(defun read-command (prompt)
  "Show PROMPT and return the symbol of a command."
  (read-symbol-name prompt 'commandp 'command-name-history))

(defun read-variable (prompt)
  "Show PROMPT and return the symbol of a variable that users may set."
  (read-symbol-name prompt 'user-variable-p))

(defun read-buffer (prompt &optional default require-match)
  "Show PROMPT and return the name of a buffer; an empty answer means DEFAULT, a buffer or a name.
With REQUIRE-MATCH the buffer must exist."
  (let* ((default (if (bufferp default) (buffer-name default) default))
         (names (mapcar (lambda (buffer) (list (buffer-name buffer))) (buffer-list)))
         (name (completing-read (if default (format "%s(default %s) " prompt default) prompt)
                                names nil require-match nil 'buffer-name-history)))
    (if (and default (string= name "")) default name)))

(defun read-file-name (prompt &optional directory default must-match initial history)
  "Show PROMPT and return the name of a file. Relative names are relative to DIRECTORY.
An empty answer means DEFAULT, which the prompt shows. With MUST-MATCH, the file must exist."
  (read-name-of-file (if default (format "%s(default %s) " prompt (file-name-nondirectory default)) prompt)
                     directory default must-match initial history 'file-exists-p))

(defun read-directory-name (prompt &optional directory default must-match initial history)
  "Show PROMPT and return the name of a directory. Relative names are relative to DIRECTORY.
An empty answer means DEFAULT, or else DIRECTORY. With MUST-MATCH, the directory must exist."
  (read-name-of-file prompt directory (or default directory default-directory) must-match initial history
                     'file-directory-p))

(defun read-name-of-file (prompt directory default must-match initial history known-p)
  "Do the work of `read-file-name' and `read-directory-name'. The function KNOWN-P says whether a name exists."
  (let* ((directory (or directory (if (stringp default-directory) default-directory "~/")))
         (initial (if (noninteractive) initial (concat directory initial)))
         (minibuffer-completion-table 'read-file-name-internal)
         (minibuffer-completion-predicate nil)
         (text initial)
         (question prompt)
         answer name unnamed)
    (while (progn
             (setq answer (read-from-minibuffer question text minibuffer-local-completion-map nil
                                               (or history 'file-name-history))
                   name (if (and default (member answer (list "" initial)))
                            default
                          (expand-file-name (substitute-in-file-name answer) directory)))
             ;; An empty answer must not mean the directory: `rename-file' would rename it.
             (setq unnamed (and (not default) (member answer (list "" directory))))
             (and must-match (or unnamed (not (funcall known-p name)))))
      (setq question (if unnamed (concat "Name a file.  " prompt) (prompt-after-unknown-name name prompt))
            text answer))
    name))

(defun read-number (prompt &optional integers-only)
  "Show PROMPT and return a number. With INTEGERS-ONLY, it must be an integer."
  (let ((question prompt) line number)
    (while (not (if integers-only (integerp number) (numberp number)))
      (setq line (read-string question)
            number (condition-case nil
                       (car (read-from-string line))
                     ((invalid-read-syntax end-of-file) nil))
            question (concat (if integers-only "Enter a whole number.  " "Enter a number.  ") prompt)))
    number))

(defun read-expression (prompt &optional initial history)
  "Show PROMPT and return the Lisp object that the user enters."
  (read-from-minibuffer prompt initial nil t (or history 'expression-history)))

(defun show-selected-frame ()
  "Make the selected frame visible, because it is going to show a question."
  (unless (eq (frame-visible-p) t) (deiconify-frame)))

(defun yes-or-no-p (question)
  "Ask QUESTION; return t for the answer yes, nil for no."
  (show-selected-frame)
  (let ((prompt question) answer)
    (while (not (member answer '("yes" "no")))
      (or (null answer) (noninteractive) (ding)) ; the bell also ends a keyboard macro
      (setq answer (downcase (read-string (concat prompt "(yes or no) ") nil 'yes-or-no-history))
            prompt (concat "Please answer yes or no.  " question)))
    (string= answer "yes")))
