;;; preload.el --- builds the editor with its Lisp library

;; The undumped editor runs this file in batch mode: tquill-x -batch -l preload.el PROGRAM. It loads the library and
;; writes the new program PROGRAM. The order of the files matters: loading one may need earlier ones.
;; If PROGRAM is run-tquill, the editor starts at once instead. The words after it are the new command line.

(setq load-path (list (file-name-directory load-file-name)))

(mapcar '(lambda (file) (load file nil t))
        '("messages"                    ; must be the first, for warnings about the others
          "control"
          "lists"
          "letters"
          "backquote"
          "hooks"
          "keymaps"
          "syntax"
          "readers"
          "files"
          "processes"
          "region"
          "killing"
          "motion"
          "editing"
          "undo"
          "buffers"
          "windows"
          "auto-saving"
          "file-commands"
          "minibuffer"
          "isearch"
          "replace"
          "help"
          "tutorial"
          "specifiers"
          "faces"
          "modes"
          "abbrevs"
          "settings"
          "lisp-mode"
          "filling"
          "keys"
          "frames"
          "glyphs"
          "font-lock"
          "c-mode"
          "terminals"
          "debugger"
          "start-up"))
(if (valid-console-type-p 'x)
    (mapcar '(lambda (file) (load file nil t)) '("scrollbars" "toolbars" "menubars" "selections" "mouse" "x-displays")))

(setq load-warn-when-source-newer t)

;; The default limits are too small for an interactive editor.
(setq gc-cons-threshold 4000000
      undo-threshold 4000000
      undo-high-threshold 16000000)

;; During the build, the documentation file is ../lib-src/DOC. Without it, functions have no documentation.
(if (file-exists-p "../lib-src/DOC")
    (Snarf-documentation "DOC"))

(let ((words (nthcdr 3 command-line-args)))
  (if (equal (car words) "run-tquill")
      (apply 'run-quill-from-tquill (cdr words))
    (dump-quill (expand-file-name (car words)) nil)))
