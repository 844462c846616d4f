;;; menubars.el --- the menus of frames on displays

(defconst buffers-menu-limit 20
  "How many buffers the Buffers menu shows, those used last.")

(defconst buffers-menu-width 60
  "The most columns that a name takes in the Buffers menu.")

(defun buffers-menu-label (buffer)
  "Return the name of BUFFER for the Buffers menu, with a star if it has unsaved changes."
  (let ((name (text-cut (buffer-name buffer) buffers-menu-width (- buffers-menu-width 3))))
    (if (and (buffer-file-name buffer) (buffer-modified-p buffer)) (concat name " *") name)))

(defun buffers-menu (items)
  "Return the items of the Buffers menu: the buffers used last, then ITEMS."
  (let (result)
    (dolist (buffer (buffer-list))
      (let ((name (buffer-name buffer)))
        (unless (or (eq (aref name 0) ?\ ) (= (length result) buffers-menu-limit))
          ;; The menu shows the last element, the buffer's name, in place of "%1". The first element can't be the name
          ;; itself: a buffer called "--" would become a separator, and one called "%%" would be shown as "%".
          (push (vector "%1" (list 'switch-to-buffer name) t (buffers-menu-label buffer)) result))))
    (nconc (nreverse result) items)))

(defconst default-menubar
  '(("File"
     ["Open..." find-file t]
     ["Open in Other Window..." find-file-other-window t]
     ["Open in New Frame..." find-file-other-frame t]
     ["Insert File..." insert-file (not buffer-read-only)]
     "--"
     ["Save" save-buffer (buffer-modified-p)]
     ["Save As..." write-file t]
     ["Save Some Buffers" save-some-buffers t]
     ["Revert" revert-buffer buffer-file-name]
     "--"
     ["Close" (kill-buffer (current-buffer)) t]
     ["Exit" save-buffers-kill-quill t])
    ("Edit"
     ["Undo" undo (and (consp buffer-undo-list) (not buffer-read-only))]
     ["Cut" kill-region (and (mark) (not buffer-read-only))]
     ["Copy" kill-ring-save (mark)]
     ["Paste" yank (not buffer-read-only)]
     ["Select All" mark-whole-buffer t]
     "--"
     ["Search..." isearch-forward t]
     ["Search Backward..." isearch-backward t]
     ["Replace..." query-replace (not buffer-read-only)]
     ["Go to Line..." goto-line t]
     "--"
     ["Start Recording Macro" start-kbd-macro (not defining-kbd-macro)]
     ["End Recording Macro" end-kbd-macro defining-kbd-macro]
     ["Run Last Macro" call-last-kbd-macro last-kbd-macro])
    ("Buffers"
     :filter buffers-menu
     "--"
     ["List All Buffers" list-buffers t])
    ("Windows"
     ["Split" split-window-vertically t]
     ["Split Side by Side" split-window-horizontally t]
     ["Other Window" other-window (not (one-window-p))]
     ["Close Window" delete-window (not (one-window-p t))]
     ["Close Other Windows" delete-other-windows (not (one-window-p t))]
     "--"
     ["New Frame" new-frame t]
     ["Other Frame" other-frame (cdr (frame-list))]
     ["Close Frame" delete-frame (cdr (frame-list))])
    nil
    ("Help"
     ["Describe Key..." describe-key t]
     ["Describe Function..." describe-function t]
     ["Describe Variable..." describe-variable t]
     ["Search for Commands..." apropos-command t]
     "--"
     ["List Keys" describe-bindings t]
     ["Describe Mode" describe-mode t]
     ["Help on Help" help-for-help t]))
  "The menubar of frames that have no other one.")

(setq current-menubar default-menubar)
