;;; autoloads.el --- functions that are loaded when they are first called

(autoload 'byte-compile "byte-compile" "Compile the function of a symbol, or return a compiled lambda form.")
(autoload 'byte-compile-file "byte-compile-file" "Compile a Lisp file." t)
(autoload 'batch-byte-compile "byte-compile-file" "Compile the Lisp files of the command line.")
