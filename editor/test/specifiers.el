;; Specifiers: their specifications, their values in windows, and tags.

(setq frame (selected-frame) device (selected-device) window (selected-window))
(setq shown (get-buffer-create "shown") other (get-buffer-create "other"))
(set-window-buffer window shown)

(defmacro with-specifier (type &rest body)
  "Run BODY with a new specifier of TYPE, in the variable s."
  (list 'let (list (list 's (list 'make-specifier (list 'quote type)))) (cons 'progn body)))

(defun add (value &optional locale tags how) (add-spec-to-specifier s value locale tags how))
(defun specs (&rest arguments) (apply 'specifier-spec-list s arguments))

(define-specifier-tag 'x-tag)
(define-specifier-tag 'b-tag)

;; ---- Specifications

(check "HOW-TO-ADD says which specifications are replaced, by default those with the same tags"
       '(((global (nil . 2) ((x-tag) . 9)))
         ((global ((x-tag) . 9) (nil . 2)))
         ((global (nil . 2) (nil . 1) ((x-tag) . 9)))
         ((global (nil . 1) ((x-tag) . 9) (nil . 2)))
         ((global (nil . 2)))
         ((global (nil . 2)))
         ((global (nil . 2))))
       (mapcar '(lambda (how)
                  (with-specifier integer
                    (add 9 nil 'x-tag)
                    (add 1)
                    (add 2 nil nil how)
                    (specs)))
               '(nil remove-tag-set-append prepend append remove-locale remove-locale-type
                     remove-all)))

(check "specifications are listed in the order buffer, window, frame, device, global; some can be removed"
       '(t ((device . 4) (global . 5)) ((global . 6)))
       (with-specifier natnum
         (add 5) (add 4 device) (add 3 frame) (add 2 window) (add 1 shown)
         (list (equal (specs)
                      (list (list shown '(nil . 1)) (list window '(nil . 2)) (list frame '(nil . 3))
                            (list device '(nil . 4)) '(global (nil . 5))))
               (progn (remove-specifier s '(frame window))
                      (remove-specifier s shown)
                      (mapcar '(lambda (spec) (cons (specifier-locale-type-from-locale (car spec))
                                                    (cdr (car (cdr spec)))))
                              (specs)))
               (progn (add 6 nil nil 'remove-all)
                      (mapcar '(lambda (spec) (cons (car spec) (cdr (car (cdr spec))))) (specs))))))

(check "a tag set selects specifications that have all its tags, or exactly these"
       '(((global ((b-tag x-tag) . 1) ((x-tag) . 2))) ((global ((x-tag) . 2)))
         ((global (nil . 3))))
       (with-specifier generic
         (add 3)
         (add 2 nil 'x-tag)
         (add 1 nil '(x-tag b-tag x-tag))
         (list (specs 'global 'x-tag)
               (specs 'global 'x-tag t)
               (progn (remove-specifier s nil 'x-tag) (specs)))))

(check "specifier-specs omits empty tag sets, and the list around a single value unless that is nil"
       '(7 ((x-tag) . 8) (8 7) (nil) nil)
       (list (with-specifier generic (add 7) (specifier-specs s 'global))
             (with-specifier generic (add 8 nil 'x-tag) (specifier-specs s '(global)))
             (with-specifier generic (add 7) (add 8 nil nil 'prepend) (specifier-specs s 'global))
             (with-specifier boolean (add nil) (specifier-specs s 'global))
             (with-specifier boolean (specifier-specs s 'global))))

(check "specifiers store and return copies"
       '([a (b)] [a (b)])
       (let ((value (vector 'a (list 'b))))
         (with-specifier generic
           (add value)
           (setcar (aref value 1) 'changed)
           (let ((first (specifier-specs s 'global)))
             (list (copy-tree first t)
                   (progn (aset first 0 'changed) (specifier-specs s 'global)))))))

(check "copying replaces the specifications of the same locales, or adds to them"
       '(((buffer . 1) (device . 7) (global . 5)) ((5 . 6) (5)) t)
       (with-specifier integer
         (add 5) (add 1 shown)
         (let ((to (make-specifier 'integer)))
           (add-spec-to-specifier to 6)
           (add-spec-to-specifier to 7 device)
           (add-spec-to-specifier to 8 other)
           (copy-specifier s to)
           (list (mapcar '(lambda (spec) (cons (specifier-locale-type-from-locale (car spec))
                                               (cdr (car (cdr spec)))))
                         (specifier-spec-list to))
                 (let ((to (make-specifier 'integer)))
                   (add-spec-to-specifier to 6)
                   (copy-specifier s to 'global nil nil 'prepend)
                   (let ((both (specifier-specs to 'global)))
                     (copy-specifier s to 'global)
                     (list (cons (car both) (car (cdr both)))
                           (list (specifier-specs to 'global)))))
                 (equal (specs) (specifier-spec-list (copy-specifier s s)))))))

(check "specifications of killed buffers are removed, those of deleted windows stay"
       '(nil 4)
       (with-specifier integer
         (let ((buffer (get-buffer-create "dies")) (lower (split-window)))
           (add 3 buffer)
           (add 4 lower)
           (kill-buffer buffer)
           (delete-window lower)
           (list (specs 'buffer) (specifier-specs s lower)))))

(check "errors of invalid arguments"
       '((wrong-type-argument integerp x) (wrong-type-argument natnump -1) (error "Must be t or nil" 3)
         (error "Invalid specifier type" no-type) (error "Invalid specifier locale" nowhere)
         (error "Invalid specifier tag-set" no-tag) (error "Invalid `how-to-add' flag" somehow)
         (error "Invalid specifier locale or locale type" nowhere) (wrong-type-argument specifierp 5)
         (error "Invalid instantiator list" ((nil . 1) . 2)) (error "Invalid specifier tag" (no-tag))
         (error "Invalid specification list" (3)) (error "Specifiers not of same type"))
       (mapcar '(lambda (form) (condition-case problem (eval form) (t problem)))
               '((with-specifier integer (add 'x)) (with-specifier natnum (add -1))
                 (with-specifier boolean (add 3)) (make-specifier 'no-type)
                 (with-specifier generic (add 1 'nowhere)) (with-specifier generic (add 1 nil 'no-tag))
                 (with-specifier generic (add 1 nil nil 'somehow))
                 (with-specifier generic (specs 'nowhere)) (specifier-specs 5)
                 (check-valid-inst-list '((nil . 1) . 2) 'generic)
                 (check-valid-inst-list '(((no-tag) . 2)) 'generic)
                 (check-valid-spec-list '(3) 'generic)
                 (with-specifier generic (copy-specifier s (make-specifier 'integer))))))

(check "the predicates return nil where the checks signal an error"
       '(t nil t nil t nil)
       (list (valid-instantiator-p 3 'integer) (valid-instantiator-p 'x 'integer)
             (valid-inst-list-p '((nil . 3)) 'integer) (valid-inst-list-p '((nil . x)) 'integer)
             (valid-spec-list-p '((global (nil . 3))) 'integer) (valid-spec-list-p '((global . 3)) 'integer)))

(check "specifiers with the same specifications are equal"
       '(t nil)
       (with-specifier integer
         (add 3)
         (let ((twin (copy-specifier s)))
           (list (equal s twin)
                 (progn (add 4 shown) (equal s twin))))))

(check-t "a specifier without specifications prints as unspecified"
         (string-match "\\`#<integer-specifier global=<unspecified> 0x[0-9a-f]+>\\'"
                       (prin1-to-string (make-specifier 'integer))))

;; ---- Values

(check "the first of buffer, window, frame, device and global locale that has a value counts"
       '(5 4 3 2 1 2 4)
       (with-specifier integer
         (append (mapcar '(lambda (step) (add (car step) (cdr step)) (specifier-instance s))
                         (list (cons 5 'global) (cons 4 device) (cons 3 frame) (cons 2 window)
                               (cons 1 shown)))
                 (list (progn (set-window-buffer window other)
                              (prog1 (specifier-instance s) (set-window-buffer window shown)))
                       (specifier-instance s device)))))

(check "specifications with tags of other devices are ignored"
       '(2 default 1)
       (with-specifier integer
         (define-specifier-tag 'never '(lambda (device) nil))
         (add 1 nil '(stream) 'append)
         (add 2 window)
         (add 3 window 'never 'prepend)
         (list (specifier-instance s)
               (progn (remove-specifier s) (add 3 nil 'never) (specifier-instance s nil 'default))
               (progn (add 1 nil 'stream 'append) (specifier-instance s)))))

(check "an instantiator list can be tried without adding it"
       '(7 default (error "Invalid specifier domain" nil))
       (with-specifier integer
         (add 3)
         (list (specifier-instance-from-inst-list s window '((nil . 7)))
               (specifier-instance-from-inst-list s window nil 'default)
               (condition-case problem (specifier-instance-from-inst-list s nil '((nil . 7)))
                 (t problem)))))

(check "without specifications, the fallback counts"
       '(t nil t)
       (mapcar '(lambda (step) (eval step) (specifier-instance has-modeline-p))
               '(nil (add-spec-to-specifier has-modeline-p nil window)
                     (remove-specifier has-modeline-p))))
(check "NO-FALLBACK ignores the fallback"
       'none
       (specifier-instance has-modeline-p nil 'none t))

;; ---- Tags

(check "tag sets are sorted by name, each tag once"
       '((color mono) t)
       (let ((short '(x-tag)))
         (list (canonicalize-tag-set '(mono color mono)) (eq short (canonicalize-tag-set short)))))

(check "built-in tags cannot be redefined"
       '((error "Cannot redefine built-in specifier tags" stream)
         (error "Cannot redefine built-in specifier tags" color)
         (error "Cannot define nil, t, 'all, or 'global" all)
         (error "Invalid specifier tag" no-tag)
         (lambda (device) (eq (quote mono) (device-class device))))
       (append (mapcar '(lambda (tag) (condition-case problem (define-specifier-tag tag) (t problem)))
                       '(stream color all))
               (list (condition-case problem (specifier-tag-predicate 'no-tag) (t problem))
                     (specifier-tag-predicate 'mono))))

(check "a new tag applies to existing devices; its predicate can be changed, but not added later"
       '((t nil) (t t))
       (progn
         (define-specifier-tag 'by-predicate '(lambda (device) (eq (console-type (device-console device)) 'stream)))
         (define-specifier-tag 'plain)
         (list (list (device-matches-specifier-tag-set-p device '(stream by-predicate))
                     (progn (define-specifier-tag 'by-predicate '(lambda (device) nil))
                            (device-matches-specifier-tag-set-p device '(by-predicate))))
               (list (device-matches-specifier-tag-set-p device '(plain))
                     (progn (define-specifier-tag 'plain '(lambda (device) nil))
                            (device-matches-specifier-tag-set-p device '(plain)))))))
