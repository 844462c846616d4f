;;; keys.el --- the keys that work everywhere, and those of the Lisp modes

(defvar global-map (current-global-map) "The keys that work everywhere.")
(defvar ctl-x-map (make-keymap 'ctl-x-map) "Keys that follow C-x.")
(defvar ctl-x-4-map (make-sparse-keymap 'ctl-x-4-map) "Keys that follow C-x 4: commands for another window.")
(define-function 'ctl-x-prefix ctl-x-map)

;; Printable characters insert themselves.
(let ((character 32))
  (while (< character 127)
    (define-key global-map (vector character) 'self-insert-command)
    (setq character (1+ character))))

(define-key global-map "\C-c" (make-sparse-keymap)) ; for keys that users define
(define-keys global-map
  '("\C-@" set-mark-command       "\C-a" beginning-of-line        "\C-b" backward-letter
    "\C-d" delete-letter          "\C-e" end-of-line              "\C-f" forward-letter
    "\C-g" keyboard-quit          "\C-h" help-command             "\C-j" newline-and-indent
    "\C-k" kill-line              "\C-l" recenter                 "\C-m" newline
    "\C-n" next-line              "\C-o" open-line                "\C-p" previous-line
    "\C-q" quoted-insert          "\C-r" isearch-backward         "\C-s" isearch-forward
    "\C-t" transpose-chars        "\C-u" universal-argument       "\C-v" scroll-up
    "\C-w" kill-region            "\C-x" ctl-x-prefix             "\C-y" yank
    "\C-z" suspend-or-iconify     "\C-_" undo                     "\t" indent-for-tab-command
    "\C-]" abort-recursive-edit    "\177" delete-by-key

    "\M-<" beginning-of-buffer    "\M->" end-of-buffer            "\M-\\" delete-horizontal-space
    "\M-^" delete-indentation     "\M- " just-one-space           "\M-%" query-replace
    "\M-:" eval-expression        "\M-=" count-lines-region
    "\M-a" backward-paragraph     "\M-b" backward-word            "\M-c" capitalize-word
    "\M-d" kill-word              "\M-e" forward-paragraph        "\M-f" forward-word
    "\M-g" goto-line              "\M-h" mark-paragraph           "\M-i" tab-to-tab-stop
    "\M-k" kill-sexp
    "\M-l" downcase-word          "\M-m" back-to-indentation      "\M-q" fill-paragraph
    "\M-r" move-to-window-line
    "\M-t" transpose-words        "\M-u" upcase-word              "\M-v" scroll-down
    "\M-w" kill-ring-save         "\M-x" execute-extended-command "\M-y" yank-pop
    "\M-z" zap-to-char            "\M-{" backward-paragraph       "\M-}" forward-paragraph
    "\M-!" shell-command          "\M-|" shell-command-on-region
    "\M-\177" backward-kill-word  "\M-\C-a" beginning-of-defun    "\M-\C-b" backward-sexp
    "\M-\C-c" exit-recursive-edit "\M-\C-d" down-list             "\M-\C-e" end-of-defun
    "\M-\C-f" forward-sexp        "\M-\C-u" up-list
    "\M-\C-k" kill-sexp           "\M-\C-o" split-line            "\M-\C-s" isearch-forward-regexp
    "\M-\C-t" transpose-sexps     "\M-\C-v" scroll-other-window   "\M-\C-w" append-next-kill
    "\M-\C-x" eval-defun          "\M-\C-\\" indent-region        "\M-@" mark-word
    "\M--" negative-argument

    left backward-letter          right forward-letter            up previous-line
    down next-line                home beginning-of-line          end end-of-line
    prior scroll-down             next scroll-up                  insert overwrite-mode
    backspace delete-backward-letter (control ?/) undo
    deletechar delete-letter))

(defvar other-keys-map (make-sparse-keymap 'other-keys-map)
  "A parent of `global-map' with second keys for its commands.
Menus and help texts show the keys of `global-map' itself, which work on all terminals.")
(set-keymap-parents global-map (list other-keys-map))
(define-keys other-keys-map
  '(f1 help-command
    (control home) beginning-of-buffer    (control end) end-of-buffer
    (control left) backward-word          (control right) forward-word
    (meta left) backward-word             (meta right) forward-word
    (control up) backward-paragraph       (control down) forward-paragraph
    (shift insert) yank                   (control insert) kill-ring-save
    (shift delete) kill-region            (shift deletechar) kill-region
    (control delete) kill-word            (control deletechar) kill-word
    (control backspace) backward-kill-word (meta backspace) backward-kill-word
    ;; C-x C-c also ends the editor after a C-c that was typed by mistake.
    "\C-c\C-x\C-c" save-buffers-kill-quill))

(let ((digit ?0))
  (while (<= digit ?9)
    (define-key global-map (vector (list 'meta digit)) 'digit-argument)
    (setq digit (1+ digit))))

;; ---- Substitutes for keys

(defconst key-substitutes
  '((kp-enter . return) (kp-tab . tab) (kp-space . space) (kp-home . home) (kp-end . end)
    (kp-left . left) (kp-right . right) (kp-up . up) (kp-down . down)
    (kp-prior . prior) (kp-next . next) (kp-insert . insert) (kp-delete . deletechar)
    (kp-0 . ?0) (kp-1 . ?1) (kp-2 . ?2) (kp-3 . ?3) (kp-4 . ?4)
    (kp-5 . ?5) (kp-6 . ?6) (kp-7 . ?7) (kp-8 . ?8) (kp-9 . ?9)
    (kp-add . ?+) (kp-subtract . ?-) (kp-multiply . ?*) (kp-divide . ?/)
    (kp-decimal . ?.) (kp-separator . ?,) (kp-equal . ?=)
    ;; Shift+Tab on X displays and on terminals.
    (ISO_Left_Tab . (shift tab)) (backtab . (shift tab)))
  "Pairs (KEY . SUBSTITUTE): if KEY has no command, it does what SUBSTITUTE does.")

;; Commands that read characters, such as searches, accept the keypad, too.
(dolist (entry key-substitutes)
  (let ((character (if (symbolp (cdr entry)) (get (cdr entry) 'ascii-character) (cdr entry))))
    (if (integerp character) (put (car entry) 'ascii-character character))))

(defun define-key-substitutes (keymap)
  "Define `key-substitutes' in KEYMAP, the `function-key-map' of a console."
  (dolist (entry key-substitutes)
    (define-key keymap (vector (car entry)) (vector (cdr entry)))))

;; ---- The keys after prefixes, and those of the Lisp modes

(define-keys ctl-x-map
  '("\C-b" list-buffers           "\C-c" save-buffers-kill-quill  "\C-e" eval-last-sexp
    "\C-f" find-file              "\C-l" downcase-region          "\C-o" delete-blank-lines
    "\C-q" toggle-read-only       "\C-r" find-file-read-only      "\C-s" save-buffer
    "\C-t" transpose-lines        "\C-u" upcase-region            "\C-v" find-alternate-file
    "\C-w" write-file             "\C-x" exchange-point-and-mark  "(" start-kbd-macro
    ")" end-kbd-macro             "e" call-last-kbd-macro         "0" delete-window
    "1" delete-other-windows      "2" split-window-vertically     "3" split-window-horizontally
    "4" ctl-x-4-prefix            "=" what-cursor-position        "^" enlarge-window
    "{" shrink-window-horizontally "}" enlarge-window-horizontally
    "b" switch-to-buffer          "f" set-fill-column             "h" mark-whole-buffer
    "i" insert-file               "k" kill-buffer                 "o" other-window
    "nn" narrow-to-region         "nw" widen                      "$" set-selective-display
    "\e\e" repeat-complex-command
    "s" save-some-buffers         "u" undo                        "<" scroll-left
    ">" scroll-right              "'" expand-abbrev))

(define-function 'ctl-x-4-prefix ctl-x-4-map)
(define-keys ctl-x-4-map
  '("b" switch-to-buffer-other-window  "f" find-file-other-window  "\C-f" find-file-other-window
    "\C-o" display-buffer              "0" delete-windows-and-buffer))

(define-keys help-map
  '("a" apropos-command           "b" describe-bindings           "c" describe-key-briefly
    "f" describe-function         "k" describe-key                "l" view-lossage
    "m" describe-mode             "t" help-with-tutorial          "v" describe-variable
    "w" where-is
    "?" help-for-help             "\C-h" help-for-help))

(define-keys lisp-mode-map
  '("\t" lisp-indent-line  "\M-\C-x" eval-defun))
(set-keymap-parents lisp-interaction-mode-map (list lisp-mode-map))
(define-key lisp-interaction-mode-map "\C-j" 'eval-print-last-sexp)
