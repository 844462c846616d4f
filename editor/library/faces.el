;;; faces.el --- the standard faces, and changing faces

;; ---- Properties of faces

(defun face-property (face property &optional locale tag-set exact-p)
  "Return PROPERTY of FACE: its specifications if it is one of `built-in-face-specifiers'.
The other arguments select specifications, as for `specifier-specs'."
  (let ((value (get (get-face face) property)))
    (if (specifierp value) (specifier-specs value locale tag-set exact-p) value)))

(defun face-property-instance (face property &optional domain default no-fallback)
  "Return the value that PROPERTY of FACE has in DOMAIN, a window, frame or device.
The other arguments are as for `specifier-instance'."
  (let ((value (get (get-face face) property default)))
    (if (specifierp value) (specifier-instance value domain default no-fallback) value)))

(defun set-face-property (face property value &optional locale tag-set how-to-add)
  "Set PROPERTY of FACE to VALUE.
If it is one of `built-in-face-specifiers', the other arguments are as for `set-specifier'."
  (let ((specifier (get (get-face face) property)))
    (prog1
        (if (specifierp specifier)
            (set-specifier specifier value locale tag-set how-to-add)
          (put (get-face face) property value))
      (if (and (eq property 'background) (eq (get-face face) (find-face 'default)))
          (fit-faces-to-background)))))

(defun remove-face-property (face property &optional locale tag-set exact-p)
  "Remove PROPERTY from FACE.
If it is one of `built-in-face-specifiers', the other arguments select specifications, as for `remove-specifier'."
  (let ((specifier (get (get-face face) property)))
    (if (specifierp specifier)
        (remove-specifier specifier locale tag-set exact-p)
      (remprop (get-face face) property))))

(defun read-face-name (prompt)
  "Read the name of a face, with PROMPT and completion."
  (let (name)
    (while (equal "" (setq name (completing-read prompt obarray 'find-face t))))
    (intern name)))

(defun read-face-value (what &optional check)
  "Read a face, and a string for its property WHAT. Return both as a list.
The function CHECK gets the string. It returns nil or signals an error if the display has no such value."
  (let* ((face (read-face-name (format "Set %s of face: " what)))
         (value (read-string (format "Set %s of face %s to: " what face))))
    (if (and check (null (funcall check value)))
        (error "This display has no %s %s" what value))
    (list face value)))

(defun read-face-switch (what)
  "Read a face, and whether it shall be WHAT. Return both as a list."
  (let ((face (read-face-name (format "Face to be %s or not: " what))))
    (list face (y-or-n-p (format "Should face %s be %s? " face what)))))

(defun warn-of-unusable (value make tag-set)
  "Warn if the selected X display matches TAG-SET and lacks the colour, font or image that the string VALUE names.
Without this, faces and glyphs would ignore VALUE silently. The function MAKE makes an instance of it."
  (if (and (stringp value) (eq (console-type) 'x)
           (device-matches-specifier-tag-set-p (selected-device) (if (listp tag-set) tag-set (list tag-set))))
      (condition-case problem
          (funcall make value)
        (error (display-warning 'display problem)))))

(defun set-face-foreground (face color &optional locale tag-set how-to-add)
  "Make COLOR the foreground colour of FACE. See `set-face-property'."
  (interactive (read-face-value "foreground colour" 'make-color-instance))
  (warn-of-unusable color 'make-color-instance tag-set)
  (set-face-property face 'foreground color locale tag-set how-to-add))

(defun face-background-instance (face &optional domain default no-fallback)
  "Return the background colour of FACE in DOMAIN. See `face-property-instance'."
  (face-property-instance face 'background domain default no-fallback))

(defun set-face-background (face color &optional locale tag-set how-to-add)
  "Make COLOR the background colour of FACE. See `set-face-property'."
  (interactive (read-face-value "background colour" 'make-color-instance))
  (warn-of-unusable color 'make-color-instance tag-set)
  (set-face-property face 'background color locale tag-set how-to-add))

(defun set-face-font (face font &optional locale tag-set how-to-add)
  "Make FONT the font of FACE. See `set-face-property'."
  (interactive (read-face-value "font" 'make-font-instance))
  (warn-of-unusable font 'make-font-instance tag-set)
  (set-face-property face 'font font locale tag-set how-to-add))

(defun set-face-background-pixmap (face pixmap &optional locale tag-set how-to-add)
  "Make PIXMAP the background picture of FACE. See `set-face-property'."
  (interactive (read-face-value "background pixmap" 'make-image-instance))
  (warn-of-unusable pixmap 'make-image-instance tag-set)
  (set-face-property face 'background-pixmap pixmap locale tag-set how-to-add))

(defun set-face-display-table (face display-table &optional locale tag-set how-to-add)
  "Make DISPLAY-TABLE the display table of FACE. See `set-face-property'."
  (set-face-property face 'display-table display-table locale tag-set how-to-add))

(defun set-face-underline-p (face underlined &optional locale tag-set how-to-add)
  "Set whether text in FACE is UNDERLINED. See `set-face-property'."
  (interactive (read-face-switch "underlined"))
  (set-face-property face 'underline underlined locale tag-set how-to-add))

(defun set-face-strikethru-p (face struck &optional locale tag-set how-to-add)
  "Set whether text in FACE is STRUCK through. See `set-face-property'."
  (interactive (read-face-switch "struck through"))
  (set-face-property face 'strikethru struck locale tag-set how-to-add))

(defun set-face-highlight-p (face highlighted &optional locale tag-set how-to-add)
  "Set whether text in FACE is HIGHLIGHTED: terminals show it in bold. See `set-face-property'."
  (interactive (read-face-switch "highlighted"))
  (set-face-property face 'highlight highlighted locale tag-set how-to-add))

(defun set-face-dim-p (face dimmed &optional locale tag-set how-to-add)
  "Set whether text in FACE is DIMMED. See `set-face-property'."
  (interactive (read-face-switch "dimmed"))
  (set-face-property face 'dim dimmed locale tag-set how-to-add))

(defun set-face-blinking-p (face blinking &optional locale tag-set how-to-add)
  "Set whether text in FACE is BLINKING. See `set-face-property'."
  (interactive (read-face-switch "blinking"))
  (set-face-property face 'blinking blinking locale tag-set how-to-add))

(defun set-face-reverse-p (face reversed &optional locale tag-set how-to-add)
  "Set whether text in FACE is REVERSED: its colours are exchanged. See `set-face-property'."
  (interactive (read-face-switch "reversed"))
  (set-face-property face 'reverse reversed locale tag-set how-to-add))

;; ---- The standard faces

(defconst initial-faces
  '((default nil)
    (modeline nil
     (background-pixmap ((x) . [nothing]) ((tty) . [nothing]) ((stream) . [nothing]))
     (reverse ((tty) . t)))
    (text-cursor nil
     (reverse ((tty) . t)))
    (bold "bold text"
     (font ((x) . "-*-courier-bold-r-*-*-*-120-*-*-*-*-iso8859-*"))
     (highlight ((tty) . t)))
    (italic "italic text"
     (font ((x) . "-*-courier-medium-o-*-*-*-120-*-*-*-*-iso8859-*"))
     (underline ((tty) . t)))
    (bold-italic "bold italic text"
     (font ((x) . "-*-courier-bold-o-*-*-*-120-*-*-*-*-iso8859-*"))
     (highlight ((tty) . t))
     (underline ((tty) . t)))
    (underline "underlined text"
     (underline (nil . t)))
    (highlight "text under the mouse pointer"
     (background ((x color) . "lightgreen"))
     (reverse ((tty) . t) ((x mono) . t) ((x grayscale) . t)))
    (primary-selection "the text selected for other programs"
     (background ((x color) . "gray80") ((x grayscale) . "gray80"))
     (reverse ((tty) . t) ((x mono) . t)))
    (secondary-selection "the text selected second"
     (background ((x color) . "paleturquoise") ((x grayscale) . "gray90"))
     (highlight ((tty) . t))
     (underline ((x mono) . t)))
    (zquill-region "the active region"
     (background ((x color) . "gray75") ((x grayscale) . "gray75"))
     (reverse ((tty) . t) ((x mono) . t)))
    (isearch "what an incremental search has found"
     (background ((x color) . "khaki") ((x grayscale) . "gray70"))
     (reverse ((tty) . t) ((x mono) . t)))
    (modeline-buffer-id "the name of the buffer in modelines"
     (foreground ((x color) . "navy")))
    (modeline-mousable "the name of the major mode in modelines"
     (foreground ((x color) . "firebrick")))
    (modeline-mousable-minor-mode "the minor modes in modelines"
     (foreground ((x color) . "darkgreen")))
    (gui-button-face "buttons in text"
     (background ((x color) . "gray75") ((x grayscale) . "gray75"))
     (reverse ((tty) . t) ((x mono) . t)))
    (list-mode-item-selected "the selected item of a list"
     (background ((x color) . "gray70") ((x grayscale) . "gray70"))
     (reverse ((tty) . t) ((x mono) . t)))
    (red "red text" (foreground (nil . "red")))
    (green "green text" (foreground (nil . "green")))
    (blue "blue text" (foreground (nil . "blue")))
    (yellow "yellow text" (foreground (nil . "yellow"))))
  "The standard faces. Each element is (NAME DOC-STRING (PROPERTY (TAG-SET . VALUE)...)...).")

(dolist (entry initial-faces)
  (let ((face (make-face (car entry) (nth 1 entry))))
    (dolist (property (nthcdr 2 entry))
      (dolist (pair (cdr property))
        (if (valid-specifier-tag-set-p (car pair)) ; `tessel-tty' has no tag `x'
            (set-face-property face (car property) (cdr pair) nil (car pair) 'append))))))

;; ---- Colours for dark and light backgrounds

(defvar colors-by-background
  '((highlight background "lightgreen" "darkgreen")
    (primary-selection background "gray80" "gray35")
    (secondary-selection background "paleturquoise" "darkslategray")
    (zquill-region background "gray75" "gray40")
    (isearch background "khaki" "saddlebrown"))
  "Colours of X displays that depend on the background of text: ((FACE PROPERTY ON-LIGHT ON-DARK) ...).")

(defun fit-faces-to-background ()
  "Choose readable colours for faces by the background of text on X displays. Colours that the user has set stay."
  (let ((device (if (fboundp 'default-x-device) (default-x-device))))
    (when device
      (let* ((rgb (color-instance-rgb-components (face-background-instance 'default device)))
             (brightness (+ (* 3 (nth 0 rgb)) (* 6 (nth 1 rgb)) (nth 2 rgb))) ; as the eye sees it; 655350 is white
             (column (if (< brightness 300000) 3 2)))
        (dolist (entry colors-by-background)
          (if (member (cdr (face-property (car entry) (nth 1 entry) 'global '(x color) t)) (nthcdr 2 entry))
              (set-face-property (car entry) (nth 1 entry) (nth column entry) nil '(x color))))))))

;; If a face for a part of modelines lacks a property, it uses that of `modeline'.
(dolist (face '(modeline-buffer-id modeline-mousable modeline-mousable-minor-mode))
  (dolist (property '(foreground background font underline strikethru highlight dim blinking reverse))
    (set-face-property face property [modeline] nil nil 'append))
  (set-face-background-pixmap face [inherit :face modeline] nil nil 'append))

;; ---- Faces and the resources of the window system

(defconst face-resources
  '((foreground "attributeForeground" "AttributeForeground" string)
    (background "attributeBackground" "AttributeBackground" string)
    (font "attributeFont" "AttributeFont" string)
    (background-pixmap "attributeBackgroundPixmap" "AttributeBackgroundPixmap" string)
    (underline "attributeUnderline" "AttributeUnderline" boolean)
    (strikethru "attributeStrikethru" "AttributeStrikethru" boolean)
    (reverse "attributeReverse" "AttributeReverse" boolean))
  "The X resources that set properties of faces: ((PROPERTY NAME CLASS TYPE) ...).
The full name is FACE.NAME, the full class Face.CLASS.")

(defun resource-of-locale (name class type locale)
  "Return the value of the X resource NAME for LOCALE, as `x-get-resource' does.
Return nil if the locale that contains LOCALE has the same value: a copy for LOCALE would hide later global settings."
  (let ((value (x-get-resource name class type locale nil 'warn))
        (around (cond ((framep locale) (frame-device locale)) ((devicep locale) 'global))))
    (if (and value around (equal value (x-get-resource name class type around nil t))) nil value)))

(defun resource-name (symbol)
  "Return the name of SYMBOL as one part of a resource's name, with dashes instead of dots and stars."
  (if (equal (symbol-name symbol) "")
      "-"
    (mapconcat '(lambda (character) (if (memq character '(?. ?*)) "-" (char-to-string character)))
               (symbol-name symbol) "")))

(defun init-face-from-resources (face &optional locale)
  "Set the properties of FACE for which there are X resources for LOCALE."
  (when (fboundp 'x-get-resource)
    (let ((name (resource-name face)))
      (dolist (resource face-resources)
        (let ((value (resource-of-locale (concat name "." (nth 1 resource)) (concat "Face." (nth 2 resource))
                                         (nth 3 resource) locale)))
          (if value
              (set-face-property face (car resource) (if (consp value) (car value) value) locale 'x)))))))

(defun init-global-faces ()
  "Set up the faces for the first device of a window system."
  (mapcar 'init-face-from-resources (face-list)))

(defun init-device-faces (device)
  "Set up the faces for DEVICE, a new one."
  (when (device-on-window-system-p device)
    (dolist (face (face-list))
      (init-face-from-resources face device))))

(defun init-frame-faces (frame)
  "Set up the faces for FRAME, a new one."
  (when (device-on-window-system-p (frame-device frame))
    (dolist (face (face-list))
      (init-face-from-resources face frame))))
