;;; abbrevs.el --- abbreviations that are expanded while the user types

;; `expand-abbrev' looks into the table of the buffer's major mode, then into `global-abbrev-table'.

(defun make-abbrev-table ()
  "Return a new, empty table of abbreviations."
  (make-vector 59 0))

(setq global-abbrev-table (make-abbrev-table)
      fundamental-mode-abbrev-table (make-abbrev-table))

(defun mode-abbrev-table (mode)
  "Return the table of abbreviations of the major mode MODE."
  (or (get mode 'abbrev-table)
      (put mode 'abbrev-table (make-abbrev-table))))

(defun define-abbrev (table name expansion &optional hook)
  "Make NAME an abbreviation for EXPANSION in TABLE. Nil for EXPANSION removes it.
HOOK is a function that is called after each expansion."
  (let ((symbol (intern (let ((whole-letters t)) (downcase name)) table)))
    (set symbol expansion)
    (fset symbol hook)
    (setplist symbol 0)))                 ; the number of expansions

(defun define-global-abbrev (name expansion)
  "Make NAME an abbreviation for EXPANSION in all buffers. An empty EXPANSION removes it."
  (interactive "sDefine global abbrev: \nsExpansion for %s: ")
  (define-abbrev global-abbrev-table name (if (string= expansion "") nil expansion)))

(defun define-mode-abbrev (name expansion)
  "Make NAME an abbreviation for EXPANSION in this major mode. An empty EXPANSION removes it."
  (interactive "sDefine mode abbrev: \nsExpansion for %s: ")
  (define-abbrev local-abbrev-table name (if (string= expansion "") nil expansion)))

(defun abbrev-mode (&optional argument)
  "Toggle whether abbreviations are expanded while they are typed. A positive prefix argument turns this on."
  (interactive "P")
  (setq abbrev-mode (mode-after-toggle abbrev-mode argument))
  (redraw-modeline))
