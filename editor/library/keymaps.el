;;; keymaps.el --- binding keys to commands

(defun define-keys (keymap bindings)
  "Define in KEYMAP each of BINDINGS, (KEYS COMMAND) for one pair after the other."
  (while bindings
    (define-key keymap (car bindings) (cadr bindings))
    (setq bindings (cddr bindings))))

(defun global-set-key (keys command)
  "Let KEYS run COMMAND wherever a buffer's own keymap does not say otherwise."
  (interactive "kSet key: \nCSet key %s to command: ")
  (define-key global-map keys command))

(defun local-set-key (keys command)
  "Let KEYS run COMMAND in all buffers of this major mode."
  (interactive "kSet key here: \nCSet key %s to command: ")
  (or (current-local-map) (use-local-map (make-sparse-keymap)))
  (define-key (current-local-map) keys command))

(defun global-unset-key (keys)
  "Let KEYS do nothing wherever a buffer's own keymap does not say otherwise."
  (interactive "kUnset key: ")
  (dolist (map (list global-map other-keys-map))
    (if (lookup-key map keys) (define-key map keys nil))))

(defun local-unset-key (keys)
  "Let KEYS do in all buffers of this major mode what they do elsewhere."
  (interactive "kUnset key here: ")
  (if (current-local-map) (define-key (current-local-map) keys nil)))
