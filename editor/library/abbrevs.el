;;; abbrevs.el --- abbreviations that are expanded while one types

;; `expand-abbrev' looks into the table of the buffer's major mode, then into `global-abbrev-table'.

(defun make-abbrev-table ()
  "Return a new table of abbreviations, with nothing in it."
  (make-vector 59 0))

(setq global-abbrev-table (make-abbrev-table)
      fundamental-mode-abbrev-table (make-abbrev-table))

(defun mode-abbrev-table (mode)
  "Return the table of abbreviations of the major mode MODE."
  (or (get mode 'abbrev-table)
      (put mode 'abbrev-table (make-abbrev-table))))

(defun define-abbrev (table name expansion &optional hook)
  "Let NAME be an abbreviation for EXPANSION in TABLE; nil for EXPANSION removes it.
HOOK is a function to call when it was expanded."
  (let ((symbol (intern (let ((whole-letters t)) (downcase name)) table)))
    (set symbol expansion)
    (fset symbol hook)
    (setplist symbol 0)))                 ; how often it was used

(defun define-global-abbrev (name expansion)
  "Let NAME be an abbreviation for EXPANSION in all buffers. An empty EXPANSION removes it."
  (interactive "sDefine global abbrev: \nsExpansion for %s: ")
  (define-abbrev global-abbrev-table name (if (string= expansion "") nil expansion)))

(defun define-mode-abbrev (name expansion)
  "Let NAME be an abbreviation for EXPANSION in this major mode. An empty EXPANSION removes it."
  (interactive "sDefine mode abbrev: \nsExpansion for %s: ")
  (define-abbrev local-abbrev-table name (if (string= expansion "") nil expansion)))

(defun abbrev-mode (&optional argument)
  "Toggle the expansion of abbreviations while they are typed; with a prefix argument, expand them if positive."
  (interactive "P")
  (setq abbrev-mode (mode-after-toggle abbrev-mode argument))
  (redraw-modeline))
