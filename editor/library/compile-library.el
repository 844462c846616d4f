;;; compile-library.el --- compiles Lisp files with the undumped editor

;; tquill -batch -l compile-library.el FILE... compiles each FILE. The compiler is loaded from its sources, and
;; compiles itself first to be faster. The exit status says whether there was an error.

(setq purify-flag nil
      load-ignore-elc-files t           ; compiled files may be older than the sources
      load-path (list (file-name-directory load-file-name)))

(mapcar '(lambda (file) (load file nil t))
        '("messages" "control" "lists" "backquote" "files" "byte-compile-file"))

(mapatoms (lambda (symbol)
            (when (and (fboundp symbol) (memq (car-safe (symbol-function symbol)) '(lambda macro)))
              (byte-compile symbol))))

(setq command-line-args-left (nthcdr 3 command-line-args))
(batch-byte-compile)
