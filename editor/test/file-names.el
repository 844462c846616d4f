;; File names: parts, absolute names, links, and handlers.

(defun each (function inputs)
  (mapcar '(lambda (input)
             (condition-case e (apply function (if (listp input) input (list input))) (error e)))
          inputs))

(check "the parts of a name"
       '((nil "/" "a/") ("foo" "" "b") ("/" "a/" "a/") ("/" "a/" "a" "")
         (nil t t nil))
       (list (each 'file-name-directory '("foo" "/" "a/b"))
             (each 'file-name-nondirectory '("foo" "/" "a/b"))
             (each 'file-name-as-directory '("" "a" "a/"))
             (each 'directory-file-name '("/" "a//" "a" ""))
             (each 'file-name-absolute-p '("a" "/a" "~x" ""))))

(check "expanding"
       '("/a/b/foo" "/a/x" "/b" "/.." "/" "/a/b" "/" "/tmp" "/a" "/a/..." "/a/.x" "/a/b/" "/"
         "/dir/~nobody-at-all/x" "/x" "/" "/y")
       (each 'expand-file-name
             '(("foo" "/a/b/") ("../x" "/a/b") "/a//b" "/.." "/." ("" "/a/b/") ("" "/") "/usr//tmp"
               "/a/b/.." "/a/..." ("./.x" "/a") "/a/./b/" "/a/.." ("~nobody-at-all/x" "/dir")
               ("../../x" "/a") ("../../../.." "/a/b") ("x/../../../y" "/"))))
(check-t "a name that needs no expansion is the same string"
         (let ((name "/a/b")) (eq name (expand-file-name name))))

(check "home directories, and variables in names"
       '("/home/me/x" "/x" "/home/me/x" "/home/me-$HOME" "/home/mex" "/b" "~/b"
         (error "Bad format environment-variable substitution")
         (error "Missing \"}\" in environment-variable substitution")
         (error "Substituting nonexistent environment variable \"NO_SUCH\""))
       (append (let ((process-environment '("HOME=/home/me"))) (each 'expand-file-name '("~/x")))
               (let ((process-environment nil)) (each 'expand-file-name '("~/x")))
               (let ((process-environment '("HOME=/home/me")))
                 (each 'substitute-in-file-name
                       '("$HOME/x" "$HOME-$$HOME" "${HOME}x" "/a//b" "/a/~/b" "a$" "${HOME"
                         "$NO_SUCH")))))

(check "`file-truename' follows links; the last parts need not exist"
       '("real/file" "real/new/er" "real/" "real/not-yet" "other" file-error)
       (in-folder
        (setq default-directory (file-truename default-directory))
        (make-directory-internal "real")
        (put-file "real/file" "")
        (make-symbolic-link "real" "link")
        (make-symbolic-link "file" "real/again")
        (make-symbolic-link "real/not-yet" "dangling")
        (make-symbolic-link "../other" "real/up")
        (make-symbolic-link "loop" "loop")
        (append (mapcar '(lambda (name) (substring (file-truename name) (length default-directory)))
                        '("link/again" "link/new/er" "link/" "dangling" "link/up"))
                (list (condition-case e (file-truename "loop") (error (car e)))))))

(check "`file-truename' with a relative HOME that does not exist" t
       (in-folder
        (let ((name "none/a"))
          (string-equal (file-truename name name) (concat (file-truename "/proc/self/cwd") "/none/a/none/a")))))

(defun note-call (&rest call) (setq calls (cons call calls)) "/other")

(check "handlers are called unless they are inhibited, and the match data stay"
       '("/other" "/other" "/x:/a" nil
         ((expand-file-name "b" "/x:/d") (expand-file-name "/x:/a" nil))
         (wrong-type-argument stringp 5) 1)
       (let ((file-name-handler-alist '(("^/x:" . note-call))) calls)
         (string-match "b" "abc")
         (list (expand-file-name "/x:/a") (expand-file-name "b" "/x:/d")
               (let ((inhibit-file-name-handlers '(note-call))
                     (inhibit-file-name-operation 'expand-file-name))
                 (expand-file-name "/x:/a"))
               (find-file-name-handler "/a/x:" 'expand-file-name)
               calls
               (let ((file-name-handler-alist '(("^/x:" . (lambda (&rest ignored) 5)))))
                 (condition-case e (file-truename "/x:") (error e)))
               (match-beginning 0))))

(check "a temporary name is new"
       '(9 "abc" nil)
       (let ((name (make-temp-name "abc")))
         (list (length name) (substring name 0 3) (file-exists-p name))))
