;;; keymaps.el --- binding keys to commands

(defun define-keys (keymap bindings)
  "Define BINDINGS, a list (KEYS COMMAND KEYS COMMAND ...), in KEYMAP."
  (while bindings
    (define-key keymap (car bindings) (cadr bindings))
    (setq bindings (cddr bindings))))

(defun read-key-to-set (prompt)
  "Show PROMPT and return the keys that are typed.
Signal an error for a letter outside of ASCII, because it arrives as several keys."
  (let ((keys (read-keys-typed-here prompt)))
    (if (> (length (letter-of-last-key keys)) 1)
        (error "Letters outside of ASCII cannot run commands"))
    keys))

(defun read-key-and-command (prompt)
  "Show PROMPT and return a list of the keys and the command that the user enters."
  (let ((keys (read-key-to-set (concat prompt ": "))))
    (list keys (read-command (format "%s %s to command: " prompt (key-description keys))))))

(defun global-set-key (keys command)
  "Make KEYS run COMMAND in all buffers whose own keymap does not define them."
  (interactive (read-key-and-command "Set key"))
  (define-key global-map keys command))

(defun local-set-key (keys command)
  "Make KEYS run COMMAND in all buffers of this major mode."
  (interactive (read-key-and-command "Set key here"))
  (or (current-local-map) (use-local-map (make-sparse-keymap)))
  (define-key (current-local-map) keys command))

(defun global-unset-key (keys)
  "Remove the global command of KEYS."
  (interactive (list (read-key-to-set "Unset key: ")))
  (dolist (map (list global-map other-keys-map))
    (if (lookup-key map keys) (define-key map keys nil))))

(defun local-unset-key (keys)
  "Remove the command that KEYS have in buffers of this major mode only."
  (interactive (list (read-key-to-set "Unset key here: ")))
  (if (current-local-map) (define-key (current-local-map) keys nil)))
