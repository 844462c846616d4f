;;; glyphs.el --- making and changing glyphs

(defun make-glyph (&optional image type)
  "Return a new glyph of TYPE, `buffer' (the default), `pointer' or `icon', that shows IMAGE.
See `set-glyph-image'."
  (let ((glyph (make-glyph-internal type)))
    (if image (set-glyph-image glyph image))
    glyph))

(defun glyph-property (glyph property &optional locale tag-set exact-p)
  "Return PROPERTY of GLYPH: its specifications if it is `image', `contrib-p' or `baseline'.
The other arguments select specifications, as for `specifier-specs'."
  (let ((value (get glyph property)))
    (if (specifierp value) (specifier-specs value locale tag-set exact-p) value)))

(defun glyph-property-instance (glyph property &optional domain default no-fallback)
  "Return the value that PROPERTY of GLYPH has in DOMAIN, a window, frame or device.
The other arguments are as for `specifier-instance'."
  (let ((value (get glyph property default)))
    (if (specifierp value) (specifier-instance value domain default no-fallback) value)))

(defun set-glyph-property (glyph property value &optional locale tag-set how-to-add)
  "Set PROPERTY of GLYPH to VALUE.
If it is `image', `contrib-p' or `baseline', the other arguments are as for `set-specifier'."
  (let ((specifier (get glyph property)))
    (if (specifierp specifier)
        (set-specifier specifier value locale tag-set how-to-add)
      (put glyph property value))))

(defun glyph-image-instance (glyph &optional domain default no-fallback)
  "Return the image of GLYPH in DOMAIN. See `glyph-property-instance'."
  (glyph-property-instance glyph 'image domain default no-fallback))

(defun set-glyph-image (glyph image &optional locale tag-set how-to-add)
  "Make GLYPH show IMAGE: a text, the name of a file with a picture, or a vector [FORMAT :KEYWORD VALUE...].
The other arguments are as for `set-specifier'."
  (warn-of-unusable image 'make-image-instance tag-set)
  (set-glyph-property glyph 'image image locale tag-set how-to-add))

;; ---- Strings as images

(defconst picture-formats
  '(("\\`/\\* XPM \\*/" xpm :data)
    ("\\.xpm\\'" xpm :file)
    ("\\.xbm\\'" xbm :file)
    ("\\`GIF8[79]a" gif :data)
    ("\\.gif\\'" gif :file)
    ("\\`\377\330\377" jpeg :data)
    ("\\.jpe?g\\'" jpeg :file)
    ("\\`X-Face:" xface :data)
    ("" autodetect :data))
  "The image formats for strings on window systems: ((REGEXP FORMAT KEYWORD) ...).
The first REGEXP that matches the string decides.")

(let ((text '(("" [string :data nil] 2)))
      pictures)
  (dolist (entry picture-formats)
    (if (valid-image-instantiator-format-p (nth 1 entry))
        (push (list (car entry) (vector (nth 1 entry) (nth 2 entry) nil) 2) pictures)))
  (dolist (type (console-type-list))
    (set-console-type-image-conversion-list
     type (if (eq type 'x) (append (nreverse pictures) text) text))))

;; ---- The predefined glyphs

(dolist (entry '((truncation-glyph . "$")
                 (continuation-glyph . "\\")
                 (hscroll-glyph . "$")
                 (octal-escape-glyph . "\\")
                 (control-arrow-glyph . "^")
                 (invisible-text-glyph . " ...")
                 (tessel-logo . "tessel")))
  (put (car entry) 'const-glyph-variable t)
  (dolist (type '(tty stream))
    (if (valid-specifier-tag-p type)
        (set-glyph-image (symbol-value (car entry)) (cdr entry) nil type))))
;; On X displays, only these three are text. The others are pictures.
(if (valid-specifier-tag-p 'x)
    (dolist (entry '((octal-escape-glyph . "\\") (control-arrow-glyph . "^") (invisible-text-glyph . " ...")))
      (set-glyph-image (symbol-value (car entry)) (vector 'string :data (cdr entry)) nil 'x)))
