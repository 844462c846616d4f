;;; matching.el --- what the last search found

(defun match-string (group &optional string)
  "Return the text that the GROUPth pair of parentheses of the last search matched; 0 is the whole match.
Return nil when it matched nothing. STRING must be the one searched when that was `string-match'."
  (if (match-beginning group)
      (if string
          (substring string (match-beginning group) (match-end group))
        (buffer-substring (match-beginning group) (match-end group)))))

(defmacro save-match-data (&rest body)
  "Evaluate BODY; what the last search found stays as it was before. Return the value of BODY."
  (let ((saved (make-symbol "saved")))
    (list 'let (list (list saved '(match-data)))
          (list 'unwind-protect
                (cons 'progn body)
                (list 'store-match-data saved)))))
