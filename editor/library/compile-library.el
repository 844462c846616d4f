;;; compile-library.el --- compiles Lisp files with the undumped editor

;; tquill -batch -l compile-library.el FILE... compiles each FILE. The compiler is loaded from its sources; it
;; compiles itself first, since it has much to do then. The exit status says whether there was an error.

(setq purify-flag nil
      load-ignore-elc-files t           ; they may be older than the sources
      load-path (list (file-name-directory load-file-name)))

(mapcar '(lambda (file) (load file nil t))
        '("messages" "control" "lists" "backquote" "files" "byte-compile-file"))

(mapatoms (lambda (symbol)
            (when (and (fboundp symbol) (memq (car-safe (symbol-function symbol)) '(lambda macro)))
              (byte-compile symbol))))

(setq command-line-args-left (nthcdr 3 command-line-args))
(batch-byte-compile)
