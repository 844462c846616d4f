;;; start-up.el --- starting the editor, its command line, and errors of commands

(defconst command-line-options
  '((1 command-line-load "-l" "-load" "--load")
    (1 command-line-funcall "-f" "-funcall" "--funcall")
    (1 command-line-eval "-eval" "--eval")
    (1 command-line-add-directory "-L" "-directory" "--directory")
    (0 command-line-version "-V" "-version" "--version")
    (0 command-line-help "-h" "-?" "-help" "--help" "-flags" "--flags")
    (0 kill-quill "-kill" "--kill")
    (0 command-line-no-init-file "-q" "-no-init-file" "--no-init-file")
    (0 command-line-no-site-file "-no-site-file" "--no-site-file")
    (0 command-line-debug-init "-debug-init" "--debug-init")
    (1 command-line-user "-u" "-user" "--user")
    (1 command-line-insert "-insert" "--insert")
    (0 ignore "-nl" "--no-shared-memory" "-NXHost" "-MachLaunch")
    ;; Options for X displays, which `open-x-display' handles. On terminals, they have no effect.
    (1 ignore "-d" "-display" "--display" "-g" "-geometry" "--geometry" "-fn" "-font" "--font"
       "-bg" "-background" "--background-color" "-fg" "-foreground" "--foreground-color"
       "-bd" "--border-color" "-bw" "--border-width" "-ib" "--internal-border"
       "-ms" "--mouse-color" "-cr" "--cursor-color" "-T" "-title" "--title" "-name" "--name" "-xrm" "--xrm")
    (0 ignore "-unmapped" "-iconic" "--iconic" "-i" "-itype" "--icon-type" "-r" "-rv" "-reverse" "--reverse-video"
       "-hb" "--horizontal-scroll-bars" "-vb" "--vertical-scroll-bars"))
  "The options that Lisp code handles: ((ARGUMENTS FUNCTION NAMES...) ...).
ARGUMENTS is how many of the words after the option are arguments for FUNCTION.")

(defvar command-line-args-left nil
  "The remaining words of the command line.")

(defvar command-line-directory nil
  "The directory in which the editor was started. File names on the command line are relative to it.")
(defvar command-line-files-only nil
  "Non-nil after the option `--': all other words are file names.")

(defvar init-file-user ""
  "The user whose init file is loaded. \"\" means the current user, nil means no init file.")
(defvar site-start-file "site-start"
  "The Lisp file that is loaded before the init file of each user, if it exists. Nil means none.")
(defvar init-file-debug nil
  "Non-nil means that errors in the init file enter the debugger.")

;; The user's Lisp code may set any variable. If a function here had a local variable with the same name, the new value
;; would be lost. So local variables that exist while such code runs have names that begin with `start-up-'.

(defun normal-top-level ()
  "Start the editor and handle the command line. The variable `top-level' names this function."
  ;; These still have values from before the program was dumped.
  (setq standard-input t
        load-file-name nil
        current-load-list nil)
  (find-shared-files)
  (choose-lock-directory)
  (setq command-line-args-left (cdr command-line-args)
        command-line-directory default-directory)
  (unless (noninteractive)
    (setq command-line-args-left (command-line-early-options command-line-args-left))
    (open-first-frame)
    (buffer-enable-undo "*scratch*")
    (setq inhibit-warning-display nil)
    (load-init-files)
    (or auto-save-list-file-name (begin-auto-save-list))) ; the init file may choose the place
  (let (start-up-problems)
    (while command-line-args-left
      (if (noninteractive)
          (apply 'funcall (command-line-call (pop command-line-args-left)))
        (condition-case problem
            (apply 'funcall (command-line-call (pop command-line-args-left)))
          (error (push (error-message-string problem) start-up-problems)))))
    (cond (start-up-problems (show-error (mapconcat 'identity (nreverse start-up-problems) "; ")))
          ((noninteractive))
          ((equal (buffer-name) "*scratch*") (command-line-greet)))))

(defun command-line-call (word)
  "Return the call (FUNCTION . ARGUMENTS) for WORD of the command line.
Remove its arguments from `command-line-args-left'."
  (cond ((string= word "--")
         (setq command-line-files-only t)
         '(ignore))
        (command-line-files-only
         (list 'command-line-file word))
        ((and command-line-args-left (string-match "\\`\\+[0-9]+\\'" word))
         (if (string= (car command-line-args-left) "--") ; some programs insert it before the file
             (setq command-line-files-only (pop command-line-args-left)))
         (list 'command-line-file (pop command-line-args-left) (string-to-number (substring word 1))))
        ((and (> (length word) 1) (eq (aref word 0) ?-))
         (command-line-option-call word))
        (t (list 'command-line-file word))))

(defun command-line-early-options (words)
  "Handle the options for init files among WORDS, and return the other words."
  (let (rest)
    (while words
      (let* ((word (pop words))
             (found (command-line-find-option word command-line-options))
             (option (car found)))
        (cond ((string= word "--") (setq rest (nconc (nreverse words) (cons word rest)) words nil))
              ((memq (cadr option) '(command-line-no-init-file command-line-no-site-file command-line-debug-init))
               (funcall (cadr option)))
              ((eq (cadr option) 'command-line-user) (command-line-user (or (cdr found) (pop words))))
              (t (push word rest)))))
    (nreverse rest)))

(defun open-first-frame ()
  "Open the terminal or display that the editor was started on, with one frame."
  (let ((device (if (eq initial-window-system 'x)
                    (let ((opened (open-x-display command-line-args-left)))
                      (setq command-line-args-left (cdr opened))
                      (car opened))
                  (make-device initial-window-system nil))))
    (select-frame (make-frame nil device))
    (set-buffer (window-buffer (selected-window)))
    (if (eq major-mode 'fundamental-mode) (lisp-interaction-mode))))

(defun load-init-files ()
  "Load the init files of the site and of the user."
  (if site-start-file (load-init-file site-start-file))
  (if init-file-user
      (load-init-file (concat "~" init-file-user "/.tessel"))))

(defun load-init-file (start-up-name)
  "Load the Lisp file START-UP-NAME if it exists. Show errors in it as messages, with the line of the wrong form."
  (let* ((start-up-file (expand-file-name start-up-name))
         ;; Otherwise ~/.tessel.elc would hide changes of ~/.tessel.
         (start-up-exact (and (file-name-absolute-p start-up-name) (file-exists-p start-up-file)))
         (start-up-forms 0)
         (load-read-function (lambda (stream)
                               (if (equal load-file-name start-up-file) ; not a file that it loads
                                   (setq start-up-forms (1+ start-up-forms)))
                               (read stream))))
    (if init-file-debug
        (let ((debug-on-error t)) (load start-up-name t t start-up-exact))
      (condition-case problem
          (load start-up-name t t start-up-exact)
        ((error quit)
         (message "Error in %s%s: %s" start-up-name
                  (condition-case nil
                      (format ", line %d" (line-of-form start-up-file start-up-forms))
                    (error ""))
                  (error-message-string problem))
         (sit-for 2))))))

(defun line-of-form (file number)
  "Return the number of the line in FILE where the NUMBERth form begins."
  (let ((buffer (generate-new-buffer " *init file*")))
    (save-excursion
      (set-buffer buffer)
      (insert-file-contents file)
      (while (> (setq number (1- number)) 0) (read buffer))
      (while (looking-at "[ \t\n\f\r]+\\|;.*") (goto-char (match-end 0)))
      (prog1 (1+ (count-lines 1 (point-at-bol)))
        (kill-buffer buffer)))))

(defun command-line-greet ()
  "Show a few keys, or how to recover texts of an earlier run."
  (message "%s" (substitute-command-keys
                 (if (condition-case nil (lost-texts t) (error nil))
                     "M-x recover-session brings back texts that were not saved, \\[help-command] ? helps."
                   "Tessel: \\[find-file] visits a file, \\[help-command] ? helps, \\[save-buffers-kill-quill] ends."))))

(defun command-error (condition)
  "Report the error CONDITION, which ended a command."
  (if (or (and (eq (car condition) 'undefined-keystroke-sequence)
               (eq (console-type) 'tty) ; the waiting input may be the rest of a function key, or of a letter
               (string-match "M-\\|ESC\\|[\200-\377]" (key-description (cadr condition))))
          (and (eq (car condition) 'quit)
               (not (eq last-input-char ?\C-g)) ; C-g was not read as a key: it interrupted the command
               (null unread-command-events)))   ; `events-typed-here' puts keys there for another window, and quits
      (discard-input)
    (setq defining-kbd-macro nil)
    (redraw-modeline))
  (ding nil 'command-error)
  (if (memq (car condition) '(beginning-of-buffer end-of-buffer))
      (zquill-update-region)            ; at an end of the text, the region stays active
    (zquill-deactivate-region))
  (auto-show-make-point-visible)
  (setq standard-output t
        standard-input t
        executing-kbd-macro nil)
  (let ((inhibit-quit t))
    (show-error (condition-case nil
                    (if (eq (car condition) 'undefined-keystroke-sequence)
                        (concat (key-description (cadr condition)) " is undefined")
                      (error-message-string condition))
                  (error "An error whose data can't be printed")))))

(defun show-error (text)
  "Show TEXT as a message. If it does not fit into the echo area, leave out its middle."
  (message "%s" (if (noninteractive) text
                  (let ((room (1- (window-width (minibuffer-window)))))
                    (text-cut text room (/ (* 3 room) 5))))))

(defun find-shared-files ()
  "Find the editor's data files next to its program, unless the environment says where they are."
  ;; Ask the system first: `invocation-name' need not be the name of the program's file.
  (let* ((program (or (file-symlink-p "/proc/self/exe")
                      (if invocation-directory
                          (file-truename (expand-file-name invocation-name invocation-directory)))))
         (share (if program (expand-file-name "../share/tessel/" (file-name-directory program)))))
    (when (and share (file-directory-p share))
      (if (null data-directory) (setq data-directory share))
      (if (null doc-directory) (setq doc-directory share))
      (if (null load-path) (setq load-path (list (concat share "lisp/")))))))

(defun command-line-option-call (word)
  "Return the call for the option WORD. Remove its argument from `command-line-args-left'."
  (let* ((found (command-line-find-option word command-line-options))
         (option (car found))
         (value (cdr found)))
    (cond ((null option) (error "Unknown option `%s'" word))
          (value (list (cadr option) value))
          ((= (car option) 0) (list (cadr option)))
          ((null command-line-args-left) (error "Option `%s' requires an argument" word))
          (t (list (cadr option) (pop command-line-args-left))))))

(defun command-line-find-option (word options)
  "Return (OPTION . VALUE) for the element of OPTIONS that WORD names, or nil.
The strings in an element are its names. A name that begins with `--' can be abbreviated if it stays unique. If the
option has an argument, `=' and the VALUE can follow the name."
  (let* ((long (string-match "\\`--[^=]" word))
         (equals (if long (string-match "=" word)))
         (name (substring word 0 equals))
         exact found)
    (dolist (option options)
      (dolist (known (cdr option))
        (cond ((not (stringp known)))
              ((string= known name) (setq exact option))
              ((and long
                    (> (length known) (length name))
                    (string= (substring known 0 (length name)) name)
                    (not (memq option found)))
               (push option found)))))
    (or exact (if (null (cdr found)) (setq exact (car found))))
    (if (or (null equals) (eq (car exact) 1))
        (cons exact (if equals (substring word (1+ equals)))))))

;; ---- The options

(defun command-line-file (start-up-name &optional start-up-line)
  "Visit the file START-UP-NAME and go to START-UP-LINE; in batch mode, load the file."
  (if (noninteractive)
      (load (command-line-file-name start-up-name) nil t)
    (find-file (command-line-file-name start-up-name)))
  (if start-up-line (goto-line start-up-line)))

(defun command-line-file-name (name)
  "Return the absolute name of the file NAME of the command line."
  ;; `expand-file-name' ignores everything before two slashes. On a command line, they mean one slash.
  (while (string-match "//+" name)
    (setq name (replace-match "/" t t name)))
  (if (string-match "/~" name) (error "%s cannot be visited: `/~' begins a new name" name))
  (expand-file-name name command-line-directory))

(defun command-line-no-init-file ()
  "Do not load the user's init file."
  (setq init-file-user nil))

(defun command-line-no-site-file ()
  "Do not load the site's init file."
  (setq site-start-file nil))

(defun command-line-debug-init ()
  "Enter the debugger for an error in the init file."
  (setq init-file-debug t))

(defun command-line-user (name)
  "Load the init file of the user NAME."
  (setq init-file-user name))

(defun command-line-insert (name)
  "Insert the file NAME into the current buffer."
  (insert-file-contents (expand-file-name name command-line-directory)))

(defun command-line-load (start-up-name)
  "Load the Lisp file START-UP-NAME from the current directory or, if it is not there, from `load-path'."
  (load (if (file-exists-p (expand-file-name start-up-name command-line-directory))
            (expand-file-name start-up-name command-line-directory)
          start-up-name)
        nil t))

(defun command-line-funcall (start-up-name)
  "Call the function START-UP-NAME without arguments."
  (funcall (intern start-up-name)))

(defun command-line-eval (start-up-text)
  "Evaluate the Lisp form START-UP-TEXT."
  (eval (command-line-form start-up-text)))

(defun command-line-form (text)
  "Return the only Lisp form of TEXT."
  (let ((form (read-from-string text)))
    (if (condition-case nil (read-from-string text (cdr form)) (end-of-file nil))
        (error "There is more than one form in `%s'" text))
    (car form)))

(defun command-line-add-directory (name)
  "Put the directory NAME in front of `load-path'."
  (push (file-name-as-directory (expand-file-name name command-line-directory)) load-path))

(defun command-line-version ()
  "Print the name of the editor, and end it."
  (princ (concat "Tessel (" system-configuration ")\n"))
  (kill-quill 0))

(defun command-line-help ()
  "Print the usage, and end the editor."
  (princ (concat "Usage: " (invocation-name) " [OPTION]... [[+LINE] FILE]...

  -batch              work without a terminal; FILEs are Lisp programs to run
  -l, --load FILE     load the Lisp file FILE
  -f, --funcall NAME  call the Lisp function NAME
  --eval FORM         evaluate the Lisp form FORM
  -L, --directory DIR look for Lisp files in DIR first
  -kill               end when everything before this is done
  -q, --no-init-file  do not load ~/.tessel
  --debug-init        enter the debugger for an error in ~/.tessel
  -version, -help     print the version or this text
"))
  (kill-quill 0))

(setq top-level '(normal-top-level))
