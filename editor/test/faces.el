;; Faces, colours, fonts, images and glyphs in batch mode, where the console is standard output.

(defun problem (form) (condition-case error (eval form) (t error)))

;; ---- Faces

(check "make-face returns the existing face of that name"
       '(t "first" name-of-face)
       (let ((made (make-face 'name-of-face "first")))
         (list (eq made (make-face 'name-of-face "second"))
               (get made 'doc-string)
               (face-name made))))

(check "properties that are specifiers cannot be replaced or removed; others can"
       '((error "Can't set property on object" foreground)
         (error "Can't remove property from object" underline)
         (wrong-type-argument stringp 3) (3 t none) (t nil))
       (let ((face (make-face 'properties)))
         (append (mapcar 'problem '((put (get-face 'properties) 'foreground 3)
                                    (remprop (get-face 'properties) 'underline)
                                    (put (get-face 'properties) 'doc-string 3)))
                 (list (list (put face 'mine 3) (remprop face 'mine) (get face 'mine 'none))
                       (list (remprop face 'doc-string) (get face 'doc-string))))))

(check "the property list begins with the specifiers"
       '(t (more 5))
       (let* ((face (make-face 'listed)) (names (built-in-face-specifiers)) (same t))
         (put face 'more 5)
         (let ((rest (object-plist face)))
           (while names
             (if (null (and (eq (car rest) (car names)) (specifierp (car (cdr rest))))) (setq same nil))
             (setq names (cdr names) rest (cdr (cdr rest))))
           (list same rest))))

(check "a copied face is equal, and as temporary as the old one"
       '(t (nil t) (t nil) 8)
       (let ((old (make-face 'old)) (passing (make-face 'passing nil t)))
         (add-spec-to-specifier (get old 'reverse) t)
         (put old 'mine 8)
         (copy-face old 'new)
         (let ((copy (find-face (copy-face passing 'passing-copy)))) ; so that it is not collected
           (list (equal old (find-face 'new))
                 (list (null (null (memq 'passing-copy (face-list)))) (null (null (memq 'passing-copy (face-list t)))))
                 (list (null (null (memq 'new (face-list)))) (null (null (memq 'new (face-list t)))))
                 (get (find-face 'new) 'mine)))))

(check "a temporary face goes when nothing refers to it"
       nil
       (progn (make-face 'gone nil t) (garbage-collect) (find-face 'gone)))

(check "a face that is printed readably is read as the same face"
       '("#s(face name default)" t (error "No such face" no-such-face) (error "No face name given"))
       (let ((text (let ((print-readably t)) (prin1-to-string (get-face 'default)))))
         (list text (eq (read text) (get-face 'default))
               (problem '(read "#s(face name no-such-face)")) (problem '(read "#s(face)")))))

(check "attributes are inherited from a named face, or else from the default face"
       '(t nil t nil)
       (let ((a (make-face 'a)) (b (make-face 'b)))
         (add-spec-to-specifier (get a 'underline) t)
         (mapcar '(lambda (value)
                    (if value (add-spec-to-specifier (get b 'underline) value))
                    (specifier-instance (get b 'underline)))
                 '([a] [a underline t] [a underline nil] [a reverse]))))

(check "two faces that inherit from each other are an error"
       '((error "Apparent loop in specifier inheritance") nil)
       (let ((a (make-face 'loop-a)) (b (make-face 'loop-b)))
         (add-spec-to-specifier (get a 'dim) [loop-b])
         (add-spec-to-specifier (get b 'dim) [loop-a])
         (list (problem '(specifier-instance (get (get-face 'loop-a) 'dim)))
               (progn (remove-specifier (get b 'dim)) (specifier-instance (get a 'dim))))))

(check "errors of invalid face properties"
       '((error "Invalid color instantiator" 3) (error "No such face" none)
         (error "Inheritance field must be `foreground' or `background'" font)
         (error "Inheritance vector must be of size 0 - 2" [a b c])
         (error "Must be string, vector, or font-instance" t)
         (error "Vector length must be one for font inheritance" [])
         (error "Face-boolean instantiator must be nil, t, or vector" 5)
         (error "Wrong length for face-boolean inheritance spec" [])
         (error "Invalid face-boolean inheritance field" font))
       (mapcar '(lambda (case) (problem (list 'check-valid-instantiator (list 'quote (car case))
                                              (list 'quote (cdr case)))))
               '((3 . color) ([none] . color) ([a font] . color) ([a b c] . color)
                 (t . font) ([] . font)
                 (5 . face-boolean) ([] . face-boolean) ([a font] . face-boolean))))

(check "standard output has no colours and no fonts"
       '(nil nil nil (wrong-type-argument stringp 5) nil (error "Color specifier not attached to a face"))
       (list (make-color-instance "red") (make-font-instance "normal")
             (make-font-instance 5 nil t) (problem '(make-color-instance 5 nil t))
             (valid-color-name-p "red")
             (let ((s (make-specifier 'color)))
               (add-spec-to-specifier s [default])
               (problem (list 'specifier-instance s)))))

;; ---- Images and glyphs

(check "errors of invalid image instantiators"
       '((error "Must be string or vector" 3) (error "Vector length must be at least 1" [])
         (error "Invalid image-instantiator format" no-format)
         (error "Must have alternating keyword/value pairs" [string :data])
         (error "Symbol must begin with a colon" data) (error "Unrecognized keyword" :file)
         (error "Keyword may not appear more than once" :data) (wrong-type-argument stringp 3)
         (error "Must supply :data" [string]) (error "Must supply :face" [inherit])
         (error "No such face" none) (error "inheritance not allowed here" [inherit :face default]))
       (mapcar '(lambda (data) (problem (list 'make-image-instance data)))
               '(3 [] [no-format] [string :data] [string data "a"] [string :file "a"]
                 [string :data "a" :data "b"] [string :data 3] [string] [inherit] [inherit :face none]
                 [inherit :face default])))

(check "DEST-TYPES restricts the type of an image"
       '((text "abc" nil) nothing nil
         (error "No compatible image-instance types given: wanted one of (nothing), got (text pointer)"
                [nothing])
         (error "Invalid image-instance type" photo))
       (let ((image (make-image-instance [string :data "abc"])))
         (list (list (image-instance-type image) (image-instance-string image)
                     (image-instance-width image))
               (image-instance-type (make-image-instance [nothing]))
               (make-image-instance [nothing] nil 'text t)
               (problem '(make-image-instance [nothing] nil '(pointer text)))
               (problem '(make-image-instance [nothing] nil 'photo)))))

(check "the first matching expression converts a string to an instantiator"
       '((error "Unable to interpret glyph instantiator" "abc") "a.b" nothing
         (args-out-of-range 3 0 2) (error "Invalid mapping form" ("a")) (error "Invalid list format" 5))
       (let ((set 'set-console-type-image-conversion-list))
         (funcall set 'stream nil)
         (list (problem '(make-image-instance "abc"))
               (progn (funcall set 'stream '(("\\." [string :data nil] 2) ("^x" [nothing])))
                      (image-instance-string (make-image-instance "a.b")))
               (image-instance-type (make-image-instance "xyz"))
               (problem (list set ''stream ''(("a" [string :data nil] 3))))
               (problem (list set ''stream ''(("a"))))
               (problem (list set ''stream 5)))))

(check "a device caches images and failures"
       '(t (error "No compatible image-instance types given: wanted one of (text), got (nothing mono-pixmap color-pixmap)" [string :data "abc"])
         (error "Can't instantiate image (probably cached)" [string :data "abc"]))
       (let ((glyph (make-glyph-internal)) (icon (make-glyph-internal 'icon)))
         (add-spec-to-specifier (get glyph 'image) [string :data "abc"])
         (add-spec-to-specifier (get icon 'image) [string :data "abc"])
         (list (eq (specifier-instance (get glyph 'image))
                   (specifier-instance (get glyph 'image) (selected-device)))
               (problem (list 'specifier-instance (get icon 'image)))
               (problem (list 'specifier-instance (get icon 'image))))))

(check "types, properties and sizes of glyphs"
       '(buffer (pointer buffer) (error "Invalid glyph type" film) (0 0) (3 1 0 1)
         (error "Can't set property on object" image) (image contrib-p baseline face)
         nil)
       (let ((glyph (make-glyph-internal)) (empty (make-glyph-internal)))
         (add-spec-to-specifier (get glyph 'image) [string :data "abc"])
         (put glyph 'face 'default)
         (list (glyph-type glyph)
               (list (glyph-type (make-glyph-internal 'pointer)) (glyph-type (make-glyph-internal 'buffer)))
               (problem '(make-glyph-internal 'film))
               (list (glyph-width empty) (glyph-height empty))
               (list (glyph-width glyph) (glyph-ascent glyph) (glyph-descent glyph) (glyph-height glyph))
               (problem (list 'put glyph ''image 3))
               (let ((plist (object-plist glyph)))
                 (list (nth 0 plist) (nth 2 plist) (nth 4 plist) (nth 6 plist)))
               (progn (remprop glyph 'face) (get glyph 'face)))))

(check "an image is added only for console types that can show it"
       '(((global ((tty) . [string :data "a"]) ((stream) . [string :data "a"]))) nil)
       (let ((image (get (make-glyph-internal) 'image)))
         (add-spec-to-specifier image [string :data "a"])
         (list (specifier-spec-list image)
               (progn (remove-specifier image)
                      (set-console-type-image-conversion-list 'stream nil)
                      (set-console-type-image-conversion-list 'tty nil)
                      (add-spec-to-specifier image "no conversion")
                      (specifier-spec-list image)))))
