;; The list of buffers, the current one, per-buffer variables, and killing.

(defun names (buffers)
  "Return the names of BUFFERS, except internal ones, which begin with a space."
  (let (names)
    (while buffers
      (if (string-match "^[^ ]" (buffer-name (car buffers)))
          (setq names (cons (buffer-name (car buffers)) names)))
      (setq buffers (cdr buffers)))
    (nreverse names)))

(defmacro with-buffers (names &rest body)
  "Run BODY with new buffers named NAMES, the first one current. Kill all other buffers before and after."
  (list 'let (list (list 'buffers (list 'quote names)))
        '(mapcar 'kill-buffer (buffer-list t))
        '(mapcar 'get-buffer-create buffers)
        '(set-buffer (car buffers))
        (list 'unwind-protect (cons 'progn body) '(mapcar 'kill-buffer (buffer-list t)))))

(defun error-text (form)
  (condition-case error (eval form) (error (error-message-string error))))

;; ---- Names

(check "a new name is unique" '("b" "a<3>" "a<2>")
       (with-buffers ("a" "a<2>")
         (list (generate-new-buffer-name "b") (generate-new-buffer-name "a")
               (generate-new-buffer-name "a" "a<2>"))))

(check "renaming accepts a free name, or makes one unique" '("a" "c" "b<2>" ("*scratch*" "b<2>" "b"))
       (with-buffers ("a" "b")
         (list (rename-buffer "a") (rename-buffer "c") (rename-buffer "b" t) (names (buffer-list t)))))

(check "invalid names"
       '("Buffer name \"b\" is in use" "Empty string is invalid as a buffer name"
         "Empty string for buffer name is not allowed" "No buffer named nobody"
         "Selecting deleted or non-existent buffer")
       (with-buffers ("a" "b")
         (mapcar 'error-text '((rename-buffer "b") (rename-buffer "") (get-buffer-create "")
                               (decode-buffer "nobody") (set-buffer "nobody")))))

(check "other-buffer skips internal buffers" '("b" "*scratch*")
       (with-buffers ("a" " own" "b")
         (kill-buffer "*scratch*")
         (let ((current (current-buffer)))
           (list (buffer-name (other-buffer current))
                 (progn (kill-buffer "b") (buffer-name (other-buffer current)))))))

(check "bury-buffer puts a buffer last, or before another one" '(("b" "c" "a") ("c" "b" "a"))
       (with-buffers ("a" "b" "c")
         (kill-buffer "*scratch*")
         (list (progn (bury-buffer "a") (names (buffer-list t)))
               (progn (bury-buffer "b" "a") (names (buffer-list t))))))

;; ---- Variables

(defun own-value (variable &optional buffer) (cdr (assq variable (buffer-local-variables buffer))))

(check "a buffer follows the default of a variable until it sets it"
       '((4 4) (3 4) (3 5) (5 5) nil)
       (with-buffers ("a" "b")
         (let (result)
           (mapcar '(lambda (form)
                      (eval form)
                      (setq result (cons (list tab-width (symbol-value-in-buffer 'tab-width (get-buffer "b")))
                                         result)))
                   '((setq default-tab-width 4) (setq tab-width 3) (setq-default tab-width 5)
                     (kill-all-local-variables)))
           (setq-default tab-width 8)
           (nreverse (cons (own-value 'tab-width) result)))))

(check "kill-all-local-variables keeps the file's variables and permanent ones"
       '("/f" t fundamental-mode 1 0 8 7)
       (with-buffers ("a")
         (setq buffer-file-name "/f" buffer-read-only t major-mode 'x tab-width 3 fill-column 7)
         (setq kept 0 lost 0)
         (mapcar 'make-local-variable '(kept lost))
         (setq kept 1 lost 2)
         (put 'kept 'permanent-local t)
         (put 'fill-column 'permanent-local t)
         (kill-all-local-variables)
         (put 'fill-column 'permanent-local nil)
         (prog1 (list buffer-file-name buffer-read-only major-mode kept lost tab-width fill-column)
           (setq buffer-file-name nil))))

(check "a local variable has the current buffer's value, even inside a let" '(a-value default let-value a-value default)
       (with-buffers ("a" "b")
         (setq shared 'default)
         (make-local-variable 'shared)
         (setq shared 'a-value)
         (list shared
               (progn (set-buffer "b") shared)
               (progn (set-buffer "a")
                      (let ((shared 'let-value)) (prog1 shared (set-buffer "b"))))
               (progn (set-buffer "a") shared)
               (default-value 'shared))))

(check "a native variable checks the type of local values too"
       '((error "Wrong type argument: integerp, nil") (error "Wrong type argument: integerp, nil")
         (error "Cannot makunbound: scroll-step") (error "Cannot makunbound: visible-bell") 1 0 nil)
       (with-buffers ("a" "b")
         (mapcar 'make-local-variable '(scroll-step visible-bell))
         (setq scroll-step 1)
         (append (mapcar '(lambda (form) (list 'error (error-text form)))
                         '((setq-default scroll-step nil) (setq scroll-step nil) (makunbound 'scroll-step)
                           (makunbound 'visible-bell)))
                 (list scroll-step (progn (set-buffer "b") scroll-step) visible-bell))))

(check "a binding of the default ends where another buffer is current, or where the variable becomes local"
       '((a-value default) (new default) (new default))
       (with-buffers ("a" "b")
         (setq shared 'default)
         (make-local-variable 'shared)
         (setq shared 'a-value)
         (mapcar '(lambda (form)
                    (set-buffer "b")
                    (let ((shared 'bound)) (eval form))
                    (list shared (default-value 'shared)))
                 '((set-buffer "a") (set (make-local-variable 'shared) 'new)
                   (progn (kill-local-variable 'shared) (make-variable-buffer-local 'shared) (setq shared 'new))))))

(check "buffer-local-variables lists the variables of one buffer" '(("/f/") (1) ((void . nil) 1) 9)
       (with-buffers ("a" "b")
         (setq default-directory "/f/" tab-width 9)
         (make-local-variable 'number)
         (setq number 1)
         (make-local-variable 'void)
         (let ((from-outside (progn (set-buffer "b") (buffer-local-variables (get-buffer "a")))))
           (list (list (cdr (assq 'default-directory from-outside)))
                 (list (cdr (assq 'number from-outside)))
                 (list (assq 'void from-outside) (own-value 'number (get-buffer "a")))
                 (cdr (assq 'tab-width from-outside))))))

(check "set-buffer-modified-p" '((nil 1) (t 0) (nil 1))
       (with-buffers ("a")
         (mapcar '(lambda (flag)
                    (let ((tick (buffer-modified-tick)))
                      (set-buffer-modified-p flag)
                      (list (buffer-modified-p) (if flag 0 (- (buffer-modified-tick) tick)))))
                 '(nil t nil))))

(check "erase-buffer deletes inaccessible text too" '("" 1 1)
       (with-buffers ("a")
         (insert "abcdef")
         (narrow-to-region 2 4)
         (erase-buffer)
         (list (buffer-substring) (point-min) (point-max))))

(check "a buffer cannot be printed readably" "printing unreadable object #<buffer a>"
       (with-buffers ("a") (error-text '(let ((print-readably t)) (prin1-to-string (current-buffer))))))

;; ---- Killing

(check "after killing, a live buffer is current, and the dead one can be printed" '(t "b" "#<killed buffer>" nil nil)
       (with-buffers ("a" "b")
         (kill-buffer "*scratch*")
         (let ((buffer (current-buffer)))
           (list (kill-buffer nil) (buffer-name) (prin1-to-string buffer) (buffer-name buffer)
                 (kill-buffer buffer)))))

(check "a query function can keep a buffer from being killed" '(nil "b" "a")
       (with-buffers ("b" "a")
         (let ((kill-buffer-query-functions '((lambda () (setq asked (buffer-name)) nil))))
           (list (kill-buffer "a") (buffer-name) asked))))

(check "a hook may kill the buffer, or make it current again" '((nil nil) (t nil))
       (with-buffers ("a" "b" "c")
         (list (let ((kill-buffer-hook '((lambda () (setq kill-buffer-hook nil) (kill-buffer "b")))))
                 (list (kill-buffer "b") (get-buffer "b")))
               (let ((kill-buffer-hook '((lambda () (set-buffer "c")))))
                 (list (kill-buffer "c") (get-buffer "c"))))))

(check "a buffer may be killed inside a let of its local variable" 8
       (with-buffers ("a" "b")
         (setq tab-width 3)
         (let ((tab-width 5)) (kill-buffer "a"))
         tab-width))
