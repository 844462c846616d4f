;;; x-displays.el --- X displays: what the editor takes from them when it opens one

(defun init-pre-x-win ()
  "Called when an X display has been opened, before there are faces for it."
  nil)

(defun init-post-x-win ()
  "Called when an X display is ready for its first frame."
  nil)
