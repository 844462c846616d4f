;; Programs that run while the editor goes on, and network connections. They need an event source, so this
;; file runs on a terminal (test_processes.py).

(defun outcome (form) (condition-case e (eval form) (error e)))
(defun text-of (buffer) (save-excursion (set-buffer buffer) (buffer-substring)))
(defun start (name buffer command) (start-process-internal name buffer "sh" "-c" command))
(defmacro wait-while (form) (list 'while form '(accept-process-output nil 1)))
(defun wait-for-end (process) (wait-while (memq (process-status process) '(run stop open))))

(check "output goes to the buffer at the process's mark, and so does what became of the process"
       '("<hi\ninput\n\nProcess p exited abnormally with code 3\n>" 1 exit 3 ("sh" "-c" "echo hi; cat; exit 3")
         ("p1" "p2" nil))
       (in-text "<>"
         (let ((p (start "p" (current-buffer) "echo hi; cat; exit 3")) early)
           (set-marker (process-mark p) 2)
           (goto-char 1)
           (setq buffer-read-only t)
           (setq early (list (and (process-id p) "p1") (and (memq p (process-list)) "p2")))
           (process-send-string p "input\n")
           (process-send-eof p)
           (wait-for-end p)
           (accept-process-output)
           (setq buffer-read-only nil)
           (list (buffer-substring) (point) (process-status p) (process-exit-status p) (process-command p)
                 (append early (list (memq p (process-list))))))))

(check "no process has the editor's terminal: what asks there would be stopped" "none\n"
       (in-text ""
         (let ((p (start "p" (current-buffer) "(: </dev/tty) 2>/dev/null && echo one || echo none")))
           (wait-for-end p)
           (accept-process-output)
           (buffer-substring 1 6))))

(check "point at the process's mark moves with the output, also in a narrowed buffer"
       '("ab12\n" 6 "xab12\n")
       (in-text "xab"
         (narrow-to-region 2 4)
         (let ((p (start "p" (current-buffer) "echo 12; exec sleep 100")))
           (wait-while (< (buffer-size) 6))
           (prog1 (list (buffer-substring) (1- (point)) (progn (widen) (buffer-substring)))
             (set-process-buffer p nil)
             (delete-process p)))))

(check "output is a program's change, or that of a command which waits for it" '(t nil)
       (mapcar '(lambda (wait)
                  (in-text ""
                    (let ((p (start "p" (current-buffer) "echo 1")))
                      (while (eq (process-status p) 'run) (funcall wait 0.05))
                      (not (null (null buffer-undo-list))))))
               '(sit-for (lambda (time) (accept-process-output nil 1)))))

(check "no command waits for what is written during a recursive edit" t
       (in-text ""
         (let ((text (current-buffer)))
           (add-timeout 0.001 '(lambda (ignored)
                                 (add-timeout 0.001 '(lambda (ignored) (set-buffer text) (insert "1") (throw 'exit nil)) nil)
                                 (recursive-edit))
                        nil)
           (wait-while (= (buffer-size) 0))
           (not (null (null buffer-undo-list))))))

(check "output that cannot be inserted waits, and the process can end"
       '(t "abc" nil)
       (in-text "abc"
         (let ((p (start "p" (current-buffer) "exec yes")))
           (set-extent-property (make-extent 1 4) 'read-only t)
           (set-marker (process-mark p) 2)
           (wait-while (null (process-filter p)))
           (delete-process p)
           (list (process-filter p) (buffer-substring) (process-list)))))

(check "all output comes, in its order, although a function for changes fails; it is removed with a warning"
       '(("1\n2\n3\n\nProcess" t t) ("1\n2\n3\n\nProcess" t t))
       (mapcar '(lambda (hook)
                  (in-text ""
                    (let* ((name (symbol-name hook)) (calls 0)
                           (p (start name (current-buffer) "for i in 1 2 3; do echo $i; sleep 0.05; done")))
                      (set (make-local-variable hook) '((lambda (&rest ignored) (setq calls (1+ calls)) (error "No"))))
                      (wait-for-end p)
                      (list (buffer-substring 1 15) (= calls 1)
                            (save-excursion
                              (set-buffer "*Warnings*")
                              (goto-char (point-min))
                              (and (search-forward name nil t) (not (search-forward name nil t))))))))
               '(before-change-functions after-change-functions)))

(check "names are unique, and free again when the process is gone"
       '("cat" "cat<1>" "cat<2>" "cat<1>")
       (let (processes)
         (mapcar '(lambda (n) (setq processes (cons (start "cat" nil "cat") processes))) '(1 2 3))
         (prog1 (append (mapcar 'process-name (reverse processes))
                        (progn (delete-process "cat<1>")
                               (list (process-name (start "cat" nil "cat")))))
           (mapcar 'delete-process (process-list)))))

(check "much text goes through a program in both directions"
       (list 300000 t)
       (let ((got "") (text (make-string 300000 ?x)) (p (start "cat" nil "cat")))
         (set-process-filter p '(lambda (process output) (setq got (concat got output))))
         (process-send-string p text)
         (wait-while (< (length got) 300000))
         (delete-process p)
         (list (length got) (string= got text))))

(check "what a filter writes to a process follows the text that it is still taking, and so does the end"
       '(t "answer\n")
       (let ((got "") (text (make-string 200000 ?x)) (p (start "p" nil "sleep 0.3; exec cat")))
         (set-process-filter p '(lambda (process output) (setq got (concat got output))))
         (set-process-filter (start "other" nil "sleep 0.1; echo answer")
                             '(lambda (process output)
                                (process-send-string p output)
                                (process-send-eof p)))
         (process-send-string p text)
         (wait-for-end p)
         (list (string= (substring got 0 200000) text) (substring got 200000))))

(check "all that a program wrote before its end is read, also when it ends before that"
       "text\n"
       (let ((got "") (p (start "p" nil "echo text")))
         (set-process-filter p '(lambda (process output) (setq got (concat got output))))
         (call-process-internal "sh" nil nil nil "-c"
                                (format "while grep -q '^State:.[^Z]' /proc/%d/status; do sleep 0.01; done"
                                        (process-id p)))
         (wait-while (memq p (process-list)))
         got))

(check "only its own process ends a wait: with output, also that of its end, or without"
       '(t t t)
       (let ((quiet "exec >&- 2>&-; sleep 0.3") (calls 0)
             (ended (start "ended" nil "echo")) (talker (start "talker" nil "sleep 0.6; echo; exec sleep 100")) p)
         (call-process-internal "sleep" nil nil nil "0.1")
         (list (accept-process-output ended 100)
               (progn (start "other" nil quiet)
                      (prog1 (accept-process-output talker 100) (delete-process talker)))
               (progn (setq p (start "quiet" nil quiet))
                      (while (eq (process-status p) 'run)
                        (accept-process-output p)
                        (setq calls (1+ calls)))
                      (< calls 10)))))

(check "a program that only reads does not slow the editor down"
       t
       (let ((begin (nth 2 (current-process-time))) (p (start "sink" nil "cat >/dev/null")))
         (process-send-string p (make-string 1000000 ?x))
         (process-send-eof p)
         (wait-for-end p)
         (< (- (nth 2 (current-process-time)) begin) 5)))

(check "the sentinel hears of every change once, and errors in it harm nobody"
       '((stop "Unknown signal\n") (run "run") (signal "Interrupt\n"))
       (let ((p (start "p" nil "exec sleep 100")) heard)
         (set-process-sentinel p '(lambda (process message)
                                    (setq heard (cons (list (process-status process) message) heard))
                                    (error "From the sentinel")))
         (stop-process p)
         (wait-while (null heard))
         (continue-process p)
         (interrupt-process p)
         (wait-for-end p)
         (nreverse heard)))

(check "a filter may search: the match data of the main program stay"
       '(1 2 t)
       (let ((p (start "p" nil "echo abc; exec sleep 100")) called)
         (set-process-filter p '(lambda (process output) (setq called (string-match "c" output))))
         (string-match "b" "ab")
         (wait-while (null called))
         (prog1 (list (match-beginning 0) (match-end 0) (eq called 2))
           (delete-process p))))

(check "a timeout may search: the match data of a filter that waits stay" 1
       (let ((p (start "p" nil "echo abc; exec sleep 100")) searched found)
         (set-process-filter p '(lambda (process output)
                                  (string-match "b" output)
                                  (add-timeout 0.01 '(lambda (x) (setq searched (string-match "c" "abc"))) nil)
                                  (wait-while (not searched))
                                  (setq found (match-beginning 0))))
         (wait-while (not found))
         (delete-process p)
         found))

(check "output waits while the filter is t"
       '("" "late\n")
       (let ((p (start "p" "output" "echo late; exec sleep 100")) before)
         (set-process-filter p t)
         (accept-process-output nil 0 300)
         (setq before (text-of "output"))
         (set-process-filter p nil)
         (wait-while (string= (text-of "output") ""))
         (prog1 (list before (text-of "output"))
           (set-process-buffer p nil)
           (delete-process p)
           (kill-buffer "output"))))

(check "a program that has closed its input cannot be written to"
       '((error "SIGPIPE raised on process p; closed it") exit 256)
       (let ((p (start "p" nil "exec <&-; echo; exec sleep 100")))
         (accept-process-output p)
         (list (condition-case e (while t (process-send-string p "x") (accept-process-output nil 0 10))
                 (error e))
               (process-status p) (process-exit-status p))))

(check "killing a buffer hangs up its processes"
       '(signal 1)
       (let ((p (start "p" "doomed" "exec sleep 100")))
         (kill-buffer "doomed")
         (wait-for-end p)
         (list (process-status p) (process-exit-status p))))

(check "what cannot be started leaves no process"
       '((file-error "Searching for program" "no such file or directory" "none") nil)
       (list (outcome '(start-process-internal "p" nil "none")) (process-list)))

(check "processes are printed and found by name and buffer"
       '("#<process \"p\" pid N state:run>" "p" t t nil (error "Process none does not exist")
         (error "Current buffer has no process"))
       (let* ((p (start "p" "output" "exec sleep 100")) (pid (format "%d" (process-id p)))
              (printed (prin1-to-string p)))
         (string-match pid printed)
         (prog1 (list (replace-match "N" t t printed) (format "%s" p) (eq p (get-process "p"))
                      (eq p (get-buffer-process "output")) (get-process "none")
                      (outcome '(interrupt-process "none"))
                      (outcome '(process-status nil)))
           (set-process-buffer p nil)
           (delete-process p)
           (kill-buffer "output"))))

;; The server sends "hello ". When the client stops sending, the server sends back all that it has received.
(defconst server "
import socket
s = socket.socket(); s.bind(('127.0.0.1', 0)); s.listen(); print(s.getsockname()[1], flush=True)
c = s.accept()[0]; c.sendall(b'hello '); got = b''
while data := c.recv(1000): got += data
c.sendall(got)")

(check "a network connection is used like a process"
       '(open t nil "hello abc\nProcess net exited abnormally with code 256\n" closed)
       (let ((s (start-process-internal "server" "server" "python3" "-c" server)) port c)
         (wait-while (= 0 (save-excursion (set-buffer "server") (buffer-size))))
         (setq port (string-to-number (text-of "server"))
               c (open-network-stream-internal "net" "net" "localhost" port))
         (prog1 (append (list (process-status c) (equal (process-id c) (cons port "localhost"))
                              (process-command c))
                        (progn (process-send-string c "abc")
                               (process-send-eof c)
                               (wait-for-end c)
                               (list (text-of "net") (process-status c))))
           (wait-for-end s)
           (mapcar 'kill-buffer '("net" "server")))))
