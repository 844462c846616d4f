;; Keymaps: storing and finding bindings, describing keys, the keys of a command.

(defun new-map (&rest bindings)
  "Return a keymap with BINDINGS: KEYS, DEFINITION, KEYS, DEFINITION..."
  (let ((map (make-sparse-keymap)))
    (while bindings
      (define-key map (car bindings) (car (cdr bindings)))
      (setq bindings (cdr (cdr bindings))))
    map))

(check "keys are found as they were bound, however they are written"
       '(a b c d 1 nil e e)
       (let ((map (new-map 'f1 'a '(control f1) 'b [(meta shift up) f2] 'c "\e\C-x" 'd "\M-z" 'e)))
         (list (lookup-key map 'f1) (lookup-key map [(control f1)]) (lookup-key map [(meta shift up) f2])
               (lookup-key map [(control meta x)]) (lookup-key map [f1 f1 f1]) (lookup-key map [f3])
               (lookup-key map "\ez") (lookup-key map [(meta z)]))))
(check "the blank and DEL are keys with names, as events have them"
       '(a nil b c)
       (let ((map (new-map [(control ?\ )] 'a [(meta space)] 'b [(meta ?\177)] 'c)))
         (list (lookup-key map [(control space)]) (lookup-key map [space])
               (lookup-key map [(meta ?\ )]) (lookup-key map [(meta delete)]))))
(check "in strings, keys for which terminals send the same character are bound together"
       '((a a) (b nil) (c c))
       (let ((map (new-map "\C-h" 'a [(control i)] 'b "\t" 'c)))
         (list (list (lookup-key map [backspace]) (lookup-key map [(control h)]))
               (let ((map (new-map [(control i)] 'b)))
                 (list (lookup-key map [(control i)]) (lookup-key map [tab])))
               (list (lookup-key map [tab]) (lookup-key map [(control i)])))))
(check "`lookup-key' returns the length of a complete sequence at the beginning of longer keys"
       '(2 3 3)
       (let ((map (new-map [f1 f2] 'a "\exa" 'b)) (escape (new-map [f1 f2] 'c)))
         (list (lookup-key map [f1 f2 f3]) (lookup-key map "\exab")
               (lookup-key (new-map 'escape escape) [escape f1 f2 f3]))))
(check "`keymap-fullness' counts bindings; `keymap-tick' grows only with changes"
       '(2 t)
       (let ((map (new-map "\C-a" 'a "\C-b" 'b)))
         (list (keymap-fullness map)
               (let ((tick keymap-tick)) (define-key map "\C-a" 'a) (= tick keymap-tick)))))
(check "invalid keys are errors"
       '((error "Key is a modifier name" control)
         (error "unknown modifier" f1)
         (error "invalid keysym (see doc of define-key)" C-x)
         (args-out-of-range 200 32 127)
         (error "Map contains meta-bindings, can't bind"))
       (let ((map (new-map "\M-x" 'a)))
         (append (mapcar '(lambda (key)
                            (condition-case problem (define-key map (vector key) 'a)
                              (error problem)))
                         '(control (f1 f2) C-x 200))
                 (list (condition-case problem (define-key map "\e" 'a)
                         (error (list (car problem) (car (cdr problem)))))))))

(check "without a meta prefix, keys with Meta can always be bound"
       '(a b c)
       (let* ((meta-prefix-char -1) (map (new-map 'escape 'a [(meta delete)] 'b)))
         (define-key map [(meta x)] 'c)
         (list (lookup-key map 'escape) (lookup-key map [(meta delete)]) (lookup-key map [(meta x)]))))

(check "a circular list is no key"
       '((error "unknown modifier" x) t)
       (let ((key (list 'x ?x)))
         (setcdr (cdr key) key)
         (list (condition-case problem (define-key (new-map) (vector key) 'a) (error problem))
               (let ((key (list ?x ?x))) (setcdr (cdr key) key) (stringp (single-key-description key))))))

(check "parents are searched in order for keys that a keymap lacks; cycles are errors"
       '((own first second nil) "Cyclic keymap indirection" consp (own first))
       (let ((map (new-map 'f1 'own)) (first (new-map 'f1 'hidden 'f2 'first)) (second (new-map 'f2 'hidden 'f3 'second)))
         (set-keymap-parents map (list first second))
         (list (mapcar '(lambda (key) (lookup-key map key)) '(f1 f2 f3 f4))
               (condition-case problem (set-keymap-parents second map)
                 (error (car (cdr problem))))
               (condition-case problem (set-keymap-parents map (cons second first))
                 (error (car (cdr problem))))
               (mapcar '(lambda (key) (lookup-key map key)) '(f1 f2)))))
(check "copying a keymap copies those of its prefix keys"
       '(b a)
       (let* ((map (new-map [f1 f2] 'a)) (copy (copy-keymap map)))
         (define-key copy [f1 f2] 'b)
         (list (lookup-key copy [f1 f2]) (lookup-key map [f1 f2]))))

(check "a keymap that contains itself is an error where it would be followed for ever"
       '(error error nil)
       (let ((map (new-map 'f1 'a)))
         (define-key map 'f2 (cons map 'f2))
         (define-key map 'f3 map)
         (list (condition-case problem (lookup-key map 'f2) (error (car problem)))
               (condition-case problem (copy-keymap map) (error (car problem)))
               (where-is-internal 'b (list map)))))

(check "`accessible-keymaps' lists each way to a keymap, but no cycles"
       '([] [f1] [f2] [f1 f2] [f2 f2])
       (let ((map (new-map)) (inner (new-map)))
         (define-key map 'f1 inner)
         (define-key map 'f2 inner)
         (define-key inner 'f2 (new-map 'f3 map))
         (mapcar 'car (accessible-keymaps map))))

(check "the keys of a command; bindings hidden by an earlier map or a child don't count"
       '(([f1] [f2 (control x)]) ([f2 (control x)]) [f1] ([f2 (control x)]))
       (let ((map (new-map 'f1 'a [f2 (control x)] 'a)) (child (new-map 'f1 'b)))
         (set-keymap-parents child map)
         (list (where-is-internal 'a (list map))
               (where-is-internal 'a (list (new-map 'f1 'b) map))
               (where-is-internal 'a (list map) t)
               (where-is-internal 'a (list child)))))
(check "`where-is-internal' finds keys after a prefix whose keymap is defined later or autoloaded"
       '(nil ([f1 f2]) ([f3 f4]))
       (let ((map (new-map 'f1 'late-map 'f3 (new-map 'f4 'b))))
         (list (where-is-internal 'a (list map))
               (progn (fset 'late-map (new-map 'f2 'a)) (where-is-internal 'a (list map)))
               (in-folder
                (put-file "loaded.el" "(fset 'loaded-map (make-sparse-keymap)) (define-key searched-map 'f5 'c)
                                       (garbage-collect)")
                (setq searched-map map)
                (autoload 'loaded-map (expand-file-name "loaded.el") nil nil 'keymap)
                (where-is-internal 'b (list (new-map 'f3 'loaded-map) map))))))
(check "descriptions"
       '("C-x RET a" "M-C-f1" "C-Sh-f1" "f1" "^A" "\\001" "\\201")
       (list (key-description "\C-x\ra") (single-key-description '(meta control f1))
             (single-key-description '(ctrl shift f1)) (key-description 'f1)
             (let ((ctl-arrow t)) (text-char-description 1))
             (let ((ctl-arrow nil)) (text-char-description 1))
             (let ((ctl-arrow 160)) (text-char-description 129))))
(check "the table of bindings joins characters in a row"
       "\na .. c          self-insert-command\nf1              << Prefix Command >>\n\nf1 f2           x\n"
       (in-text ""
         (setq indent-tabs-mode nil)
         (describe-bindings-internal (new-map "a" 'self-insert-command "b" 'self-insert-command
                                              "c" 'self-insert-command [f1 f2] 'x))
         (buffer-substring)))
(check "the table of mouse buttons does not list their releases"
       "\nbutton1         a\n"
       (in-text ""
         (setq indent-tabs-mode nil)
         (describe-bindings-internal (new-map 'button1 'a 'button1up 'b 'f1 'c) nil nil nil t)
         (buffer-substring)))
(check "a dead event has no keymaps"
       '(wrong-type-argument event-live-p)
       (let ((event (make-event)))
         (deallocate-event event)
         (condition-case problem (key-binding event) (error (list (car problem) (nth 1 problem))))))
(check "active keymaps: enabled minor modes, local, global; an overriding map leaves only the global one"
       '((minor local t) (over t))
       (let ((minor (new-map)) (local (new-map)) (over (new-map)))
         (defvar some-mode t)
         (defvar other-mode nil)
         (let ((name '(lambda (map) (cond ((eq map minor) 'minor) ((eq map local) 'local) ((eq map over) 'over)
                                          (t (eq map (current-global-map))))))
               (minor-mode-map-alist (list (cons 'other-mode over) (cons 'some-mode minor))))
           (in-text ""
             (use-local-map local)
             (list (mapcar name (current-keymaps))
                   (let ((overriding-local-map over)) (mapcar name (current-keymaps))))))))
(check "keys are found even if `minor-mode-map-alist' is circular"
       'found
       (let ((minor-mode-map-alist (list '(no-mode) (cons t (new-map "a" 'found)))))
         (nconc minor-mode-map-alist minor-mode-map-alist)
         (key-binding "a")))
