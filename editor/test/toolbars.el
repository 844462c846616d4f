;; The descriptors of toolbars, and where the default toolbar is.

(setq glyph (make-glyph-internal) glyphs (list glyph))

(defun problem (descriptor)
  (condition-case error (check-toolbar-button-syntax descriptor) (error (nth 1 error))))

(check "valid buttons and blanks, and the errors of others"
       '(t t t t t
         "toolbar button descriptors must be vectors"
         "toolbar button descriptors must be 2 or 4 long"
         "must specify toolbar blank style" "unrecognized toolbar blank style"
         "invalid toolbar blank size" "invalid toolbar blank keyword" "not a keyword"
         "duplicate keywords in toolbar button blank description"
         "first element of button must be a list (of glyphs)"
         "toolbar button glyph list can have at most 6 entries"
         "all elements of toolbar button glyph list must be glyphs."
         "toolbar button help echo string must be a string")
       (mapcar 'problem
               (list [glyphs nil t "help"] (vector (list glyph nil glyph) 'command t nil)
                     [:style 2D] [:style 3d :size 8] [:size 8 :style 2d]
                     'button [:style 2D :size]
                     [:size 10] [:style 4D] [:style 2D :size -1] [:style 2D :colour 3] [:style 2D size 3]
                     [:style 3D :style 2D]
                     [nil nil t nil]
                     (vector (make-list 7 glyph) nil t nil) (vector (list nil glyph) nil t nil)
                     [glyphs nil t 5])))
(check "NOERROR returns nil instead of an error" nil (check-toolbar-button-syntax [:size 10] t))

(check "a toolbar is a list of buttons and blanks, with at most one partition"
       '(t nil nil nil)
       (mapcar '(lambda (toolbar) (valid-instantiator-p toolbar 'toolbar))
               '(([:style 2D] nil [:style 3D]) ([:style 2D] nil nil) [:style 2D] ([:style 2D] . 3))))

(check "the default toolbar and its size move together"
       '((top t t) (left t nil t) (error "Invalid toolbar position" middle))
       (let ((falls-back '(lambda (on side) (eq (specifier-fallback side) on))))
         (prog1
             (list (list (default-toolbar-position)
                         (funcall falls-back default-toolbar top-toolbar)
                         (funcall falls-back default-toolbar-height top-toolbar-height))
                   (list (set-default-toolbar-position 'left)
                         (funcall falls-back default-toolbar left-toolbar)
                         (funcall falls-back default-toolbar top-toolbar)
                         (funcall falls-back default-toolbar-width left-toolbar-width))
                   (condition-case error (set-default-toolbar-position 'middle) (error error)))
           (set-default-toolbar-position 'top))))
