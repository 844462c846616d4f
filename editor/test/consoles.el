;; Consoles, devices and frames without a terminal: standard input and output, and files.

(fset 'file-truename 'expand-file-name)
(fset 'init-device-faces '(lambda (device) nil))
(defconst other-terminal "/dev/ptmx") ; each time it is opened, it is a new terminal

(check "kinds of consoles" '(t nil (stream tty))
       (list (valid-console-type-p 'tty) (valid-console-type-p 'dead)
             (sort (delq 'x (console-type-list)) 'string-lessp)))

(check "nil and \"stdio\" are the same connection; an open device is found again"
       '(t t t t nil (error "No such console" tty "stdio") (error "No such device" "/no/such"))
       (list (eq (find-console nil) terminal-console) (eq (get-console "stdio" 'stream) terminal-console)
             (eq (make-device 'stream nil) terminal-device)
             (eq (make-device 'stream "stdio" '(name "x")) terminal-device)
             (find-device nil 'tty)
             (condition-case e (get-console "stdio" 'tty) (error e))
             (condition-case e (get-device "/no/such") (error e))))

(check "arguments of wrong types are errors"
       '((error "Invalid device type" typewriter) (wrong-type-argument stringp 5)
         (wrong-type-argument consolep 5) (wrong-type-argument devicep 5)
         (wrong-type-argument console-tty-p t)
         (error "Cannot change the class of this device" t))
       (mapcar '(lambda (form) (condition-case e (eval form)
                                 (error (if (or (consolep (nth 2 e)) (devicep (nth 2 e))) (setcar (nthcdr 2 e) t))
                                        e)))
               '((make-device 'typewriter nil) (make-device 'stream 5) (console-name 5) (device-name 5)
                 (console-tty-terminal-type) (set-device-class nil 'mono))))

(check "a file that is no terminal is not changed" '((error "Unable to open tty letter") "Dear Sir")
       (in-folder
         (put-file "letter" "Dear Sir")
         (list (condition-case e (make-device 'stream "letter") (error e)) (file-text "letter"))))

(check "a stream has one frame, which is invisible, and no size"
       '(80 24 nil nil 38400 (error "Only one frame allowed on stream devices"))
       (list (frame-property terminal-frame 'height) (frame-property terminal-frame 'width) (frame-visible-p (selected-frame)) (device-pixel-width)
             (device-baud-rate) (condition-case e (make-frame nil terminal-device) (error e))))

(defun open-other ()
  (let ((device (make-device 'stream other-terminal)))
    (make-frame nil device)
    device))

(check "a console can be selected, and is deleted with its last device"
       '((t nil) (t t) (dead nil t t) (wrong-type-argument console-live-p))
       (let* ((device (open-other)) (console (device-console device)))
         (list (list (eq (selected-device) device) (eq (selected-console) terminal-console))
               (progn (select-console terminal-console)
                      (list (eq (selected-frame) terminal-frame) (eq (selected-console) terminal-console)))
               (progn (select-device device)
                      (delete-device device)
                      (list (console-type console) (device-live-p device) (eq (selected-console) terminal-console)
                            (equal (console-list) (list terminal-console))))
               (condition-case e (console-name console) (error (list (car e) (nth 1 e)))))))

(check "the last frame cannot be deleted" '(error "Attempt to delete the only frame")
       (condition-case e (delete-device terminal-device) (error e)))

(check "each console has its own values of some variables; function-key-map follows its default"
       '((4) nil (4) 7 mine)
       (let ((device (open-other)) (map default-function-key-map))
         (unwind-protect
             (list (setq prefix-arg '(4))
                   (progn (select-console terminal-console) prefix-arg)
                   (symbol-value-in-console 'prefix-arg (device-console device))
                   (progn (setq function-key-map 'mine)
                          (setq default-function-key-map 7)
                          (select-device device)
                          function-key-map)
                   (symbol-value-in-console 'function-key-map terminal-console))
           (setq default-function-key-map map)
           (delete-device device))))

(check "the quit character can have eight bits" '((nil nil t 7) (nil nil t 225))
       (list (current-input-mode)
             (prog2 (set-input-mode nil nil nil 225) (current-input-mode) (set-input-mode nil nil nil 7))))

(check "each colour of terminals is listed once, the newest first"
       '(("blue" "red") ("2" "3") nil (wrong-type-argument stringp red))
       (progn
         (mapcar 'unregister-tty-color (tty-color-list))
         (register-tty-color "red" "0" "1")
         (register-tty-color "red" "2" "3")
         (register-tty-color "blue" "4" "5")
         (list (tty-color-list) (find-tty-color "red") (find-tty-color "green")
               (condition-case e (register-tty-color 'red "0" "1") (error e)))))

(check "an error in the predicate of one device tag leaves the other tags"
       '((error "Not here") t)
       (let ((fails nil) device)
         (define-specifier-tag 'plain)
         (define-specifier-tag 'picky '(lambda (device) (if fails (signal 'error '("Not here")))))
         (setq fails t)
         (unwind-protect
             (list (condition-case e (make-device 'stream other-terminal) (error e))
                   (progn (setq device (find-device other-terminal))
                          (device-matches-specifier-tag-set-p device '(plain))))
           (delete-device device))))

(check "a terminal whose keys can't be read is not kept"
       '((error "Can't add consoles in -batch mode") (error "Can't add consoles in -batch mode"))
       (let ((try '(lambda () (condition-case e (make-device 'tty other-terminal '(terminal-type "vt100")) (error e)))))
         (list (funcall try) (funcall try))))
