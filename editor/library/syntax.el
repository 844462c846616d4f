;;; syntax.el --- changing syntax tables

(setq parse-sexp-ignore-comments t)

(defun modify-syntax-entry (character description &optional table)
  "Give CHARACTER the syntax that the string DESCRIPTION describes, in TABLE or the current buffer's table.
Its first character names the class: blank, . punctuation, w word, _ symbol, ( and ) parentheses, \" string quote,
' prefix, $ paired delimiter, \\ escape, / character quote, < and > comment, @ as in the standard table.
The second one is the matching parenthesis or quote, or a blank. These flags may follow:
 1 2      the first or second character of a two-character comment start
 3 4      the first or second character of a two-character comment end
 5 6 7 8  the same as 1 2 3 4, for a second style of comments
 b        a single character that starts or ends a comment of the second style
 p        a prefix of expressions
 s        the end of strings without a closing quote
 n        a quote that is part of a number if it is within one"
  (let* ((class (syntax-class-of (aref description 0)))
         (match (if (> (length description) 1) (aref description 1) ?\ ))
         (flags (append (if (> (length description) 2) (substring description 2)) nil))
         (entry (logior class (if (= match ?\ ) 0 (lsh match 8)))))
    ;; A single character that starts (class 11) or ends (class 12) a comment has a bit for the comment's style.
    (if (= class 11) (setq entry (logior entry (if (memq ?b flags) (lsh 64 16) (lsh 128 16)))))
    (if (= class 12) (setq entry (logior entry (if (memq ?b flags) (lsh 1 16) (lsh 2 16)))))
    (dolist (flag flags)
      (let ((bit (cdr (assq flag '((?1 . 128) (?2 . 32) (?3 . 8) (?4 . 2) (?5 . 64) (?6 . 16) (?7 . 4) (?8 . 1))))))
        (cond (bit (setq entry (logior entry (lsh bit 16))))
              ((eq flag ?p) (setq entry (logior entry 128)))
              ((eq flag ?s) (setq entry (logior entry (lsh 1 24))))
              ((eq flag ?n) (setq entry (logior entry (lsh 1 25)))))))
    (aset (or table (syntax-table)) character entry)
    nil))

(defun syntax-class-of (designator)
  "Return the number of the syntax class that the character DESIGNATOR names."
  (let ((rest (memq (if (eq designator ?-) ?\  designator) (append (syntax-designator-chars) nil))))
    (if rest
        (- (length (syntax-designator-chars)) (length rest))
      (error "Invalid syntax description letter: %c" designator))))

;; Characters from 128 on are letters, or parts of UTF-8 letters.
(let ((character 128))
  (while (< character 256)
    (modify-syntax-entry character "w" (standard-syntax-table))
    (setq character (1+ character))))

(defun call-with-names-as-words (function)
  "Call FUNCTION while `_', and in Lisp `-', is a letter, so that each name in a program is one word."
  (let ((table (syntax-table)))
    (unwind-protect
        (progn (set-syntax-table (copy-syntax-table table))
               (modify-syntax-entry ?_ "w")
               (if (eq table lisp-mode-syntax-table) (modify-syntax-entry ?- "w"))
               (funcall function))
      (set-syntax-table table))))
