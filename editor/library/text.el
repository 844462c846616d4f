;;; text.el --- the text of buffers

(defun buffer-string (&optional buffer)
  "Return the text of BUFFER, the current one when it is nil; when narrowed, only the visible part."
  (buffer-substring nil nil buffer))
