;;; specifiers.el --- setting display properties

(defun set-specifier (specifier value &optional locale tag-set how-to-add)
  "Make VALUE the value of SPECIFIER in LOCALE, and return VALUE.
LOCALE is `global', the default, or a device, frame, window or buffer. TAG-SET is a tag or a list of tags: VALUE applies
only to devices that have all of them. VALUE may also be a list of pairs (TAG-SET . VALUE), or of specifications
\(LOCALE (TAG-SET . VALUE)...).
HOW-TO-ADD says what happens to other specifications; see `add-spec-to-specifier'."
  (let ((type (specifier-type specifier)))
    (cond ((valid-instantiator-p value type)
           (add-spec-to-specifier specifier value locale tag-set how-to-add))
          ((valid-inst-list-p value type)
           (add-spec-list-to-specifier specifier (list (cons (or locale 'global) value)) how-to-add))
          ((valid-spec-list-p value type)
           (add-spec-list-to-specifier specifier value how-to-add))
          (t (check-valid-instantiator value type))))
  value)

(defun device-type (&optional device)
  "Return the type of DEVICE, by default the selected one: `tty', `x' or `stream'."
  (console-type (device-console device)))

(defun device-on-window-system-p (&optional device)
  "Return true if DEVICE, by default the selected one, belongs to a window system."
  (console-on-window-system-p (device-console device)))

(define-specifier-tag 'win 'device-on-window-system-p)
