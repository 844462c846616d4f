;;; selections.el --- exchanging text with other programs on the display

;; Killed text becomes the clipboard, and text selected with the mouse becomes the primary selection. Killed text also
;; goes into the display's cut buffers, for programs that read nothing else.

(defvar primary-selection-buffer nil
  "The buffer whose text is offered as primary selection.")

(defun own-selection (text &optional selection device)
  "Offer TEXT to other programs as SELECTION, by default `PRIMARY', on DEVICE, by default the selected one."
  (let ((selection (or selection 'PRIMARY)))
    (if (eq selection 'PRIMARY) (setq primary-selection-buffer (current-buffer)))
    (put selection 'offered-text text)
    (x-own-selection-internal selection text device)))

(defun text-as-offered (selection text)
  "Return TEXT, which another program offers as SELECTION, or the text last offered here, if TEXT is a copy of that.
Clipboard managers replace the offered text by a copy, which lacks the bytes that are not letters."
  (let ((offered (get selection 'offered-text)))
    (if (and (stringp offered)
             (not (equal text offered))
             (or (equal text (text-from-utf-8 (text-in-utf-8 offered)))
                 (equal text (text-from-latin-1 (text-in-latin-1 offered)))))
        offered
      text)))

(defun disown-selection (&optional selection)
  "Stop offering text as SELECTION, by default `PRIMARY'."
  (x-disown-selection-internal (or selection 'PRIMARY)))

(defun xselect-kill-buffer-hook ()
  "Stop offering what was selected in the current buffer. The editor calls this before it kills the buffer."
  (when (eq primary-selection-buffer (current-buffer))
    (setq primary-selection-buffer nil)
    (if (and (eq (console-type) 'x) (x-selection-owner-p 'PRIMARY)) (disown-selection))))

(defun get-selection (&optional selection)
  "Return the text that some program offers as SELECTION, by default `PRIMARY', or nil if there is none."
  (let ((selection (or selection 'PRIMARY)))
    (if (x-selection-exists-p selection)
        (text-as-offered
         selection
         (condition-case nil
             (text-from-utf-8 (x-get-selection-internal selection 'UTF8_STRING))
           (error (text-from-latin-1 (x-get-selection-internal selection 'STRING))))))))

;; ---- The forms in which other programs ask for text

(defun convert-selection-to-text (selection type text)
  "Return TEXT for a program that asks for SELECTION as TYPE."
  (if (stringp text)
      (cond ((eq type 'UTF8_STRING) (cons type (text-in-utf-8 text)))
            ((eq type 'COMPOUND_TEXT) (cons type (text-in-latin-1 text)))
            (t (cons 'STRING (text-in-latin-1 text))))))

(defun convert-selection-to-targets (selection type text)
  "Return which forms of SELECTION there are."
  (apply 'vector 'TIMESTAMP (mapcar 'car selection-converter-alist)))

(setq selection-converter-alist
      '((UTF8_STRING . convert-selection-to-text)
        (STRING . convert-selection-to-text)
        (TEXT . convert-selection-to-text)
        (COMPOUND_TEXT . convert-selection-to-text)
        (TARGETS . convert-selection-to-targets)))

;; ---- Killing and yanking

(defconst cut-buffer-limit 100000
  "The length of the longest text for a cut buffer. The display never frees cut buffers.")

(defun offer-killed-text (text)
  "Make TEXT the clipboard of all displays that show the editor."
  (when (> (length text) 0)
    (dolist (console (console-list))
      (if (eq (console-type console) 'x)
          (condition-case nil (own-selection text 'CLIPBOARD (car (console-device-list console)))
            (error nil))))              ; the connection may just have been lost
    (when (and (eq (console-type) 'x) (<= (length text) cut-buffer-limit))
      (x-rotate-cutbuffers-internal 1)
      (x-store-cutbuffer-internal 'CUT_BUFFER0 (text-in-latin-1 text)))))

(defun text-from-other-programs ()
  "Return the text in the clipboard if it comes from another program and is not the newest killed text, else nil."
  (if (and (eq (console-type) 'x) (not (x-selection-owner-p 'CLIPBOARD)))
      (let ((text (condition-case nil (get-selection 'CLIPBOARD) (error nil))))
        (if (not (equal text (car-safe kill-ring))) text))))

(defun fill-motif-clipboard ()
  "Put what was killed last into Motif's clipboard, where Motif programs find it after the end of the editor."
  (x-fill-motif-clipboard cut-buffer-limit))

(setq interprogram-cut-function 'offer-killed-text
      interprogram-paste-function 'text-from-other-programs)
(add-hook 'kill-quill-hook 'fill-motif-clipboard)
