;;; glyphs.el --- making and changing glyphs

(defun make-glyph (&optional image type)
  "Return a new glyph of TYPE, `buffer' (the default), `pointer' or `icon', that shows IMAGE.
See `set-glyph-image'."
  (let ((glyph (make-glyph-internal type)))
    (if image (set-glyph-image glyph image))
    glyph))

(defun glyph-property (glyph property &optional locale tag-set exact-p)
  "Return PROPERTY of GLYPH: its specifications if it is `image', `contrib-p' or `baseline'.
The other arguments choose some of them, as for `specifier-specs'."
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

(defun glyph-image (glyph &optional locale tag-set exact-p)
  "Return the specifications of the image of GLYPH. See `glyph-property'."
  (glyph-property glyph 'image locale tag-set exact-p))

(defun glyph-image-instance (glyph &optional domain default no-fallback)
  "Return the image of GLYPH in DOMAIN. See `glyph-property-instance'."
  (glyph-property-instance glyph 'image domain default no-fallback))

(defun set-glyph-image (glyph image &optional locale tag-set how-to-add)
  "Let GLYPH show IMAGE: a text, the name of a file with a picture, or a vector [FORMAT :KEYWORD VALUE...].
The other arguments are as for `set-specifier'."
  (warn-of-unusable-image image tag-set)
  (set-glyph-property glyph 'image image locale tag-set how-to-add))

(defun glyph-face (glyph)
  "Return the face that GLYPH is drawn in, or nil for that of the text around it."
  (glyph-property glyph 'face))

(defun set-glyph-face (glyph face)
  "Let GLYPH be drawn in FACE."
  (set-glyph-property glyph 'face face))

(defun glyph-baseline-instance (glyph &optional domain)
  "Return how much of GLYPH lies above the baseline in DOMAIN, in percent, or nil for all."
  (glyph-property-instance glyph 'baseline domain))

(defun set-glyph-baseline (glyph percentage &optional locale tag-set how-to-add)
  "Let PERCENTAGE of the height of GLYPH lie above the baseline. See `set-glyph-property'."
  (set-glyph-property glyph 'baseline percentage locale tag-set how-to-add))

(defun glyph-contrib-p-instance (glyph &optional domain)
  "Return true if lines become as high as GLYPH in DOMAIN."
  (glyph-property-instance glyph 'contrib-p domain))

(defun set-glyph-contrib-p (glyph contributes &optional locale tag-set how-to-add)
  "Let lines become as high as GLYPH if CONTRIBUTES is non-nil, else not. See `set-glyph-property'."
  (set-glyph-property glyph 'contrib-p contributes locale tag-set how-to-add))

;; ---- What strings stand for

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
  "What a string in the place of an image is taken for on window systems.
Each element is (REGEXP FORMAT KEYWORD).")

(let ((text '(("" [string :data nil] 2)))
      pictures)
  (dolist (entry picture-formats)
    (if (valid-image-instantiator-format-p (nth 1 entry))
        (push (list (car entry) (vector (nth 1 entry) (nth 2 entry) nil) 2) pictures)))
  (dolist (type (console-type-list))
    (set-console-type-image-conversion-list
     type (if (eq type 'x) (append (nreverse pictures) text) text))))

;; ---- The glyphs that redisplay draws in text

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
;; On window systems these four are text too.
(if (valid-specifier-tag-p 'x)
    (dolist (entry '((octal-escape-glyph . "\\") (control-arrow-glyph . "^") (invisible-text-glyph . " ...")))
      (set-glyph-image (symbol-value (car entry)) (vector 'string :data (cdr entry)) nil 'x)))
