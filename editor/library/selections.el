;;; selections.el --- text that other programs on the display offer, and ours for them

;; What is killed becomes the clipboard, what the mouse selects the primary selection. Programs that know neither
;; look into cut buffers.

(defun own-selection (text &optional selection)
  "Offer TEXT to other programs as SELECTION, by default `PRIMARY'."
  (x-own-selection-internal (or selection 'PRIMARY) text))

(defun disown-selection (&optional selection)
  "No longer offer other programs anything as SELECTION, by default `PRIMARY'."
  (x-disown-selection-internal (or selection 'PRIMARY)))

(defun get-selection (&optional selection)
  "Return the text that some program offers as SELECTION, by default `PRIMARY', or nil if there is none."
  (let ((selection (or selection 'PRIMARY)))
    (if (x-selection-exists-p selection)
        (condition-case nil
            (decode-utf-8 (x-get-selection-internal selection 'UTF8_STRING))
          (error (x-get-selection-internal selection 'STRING))))))

;; ---- The forms in which other programs ask for text

(defun encode-utf-8 (text)
  "Return TEXT with the characters outside of ASCII as other programs have them, in two bytes each."
  (let ((start 0) parts)
    (while (string-match "[\200-\377]" text start)
      (let* ((here (match-beginning 0))
             (code (aref text here)))
        (push (substring text start here) parts)
        (push (char-to-string (+ 192 (/ code 64))) parts)
        (push (char-to-string (+ 128 (% code 64))) parts)
        (setq start (1+ here))))
    (apply 'concat (nreverse (cons (substring text start) parts)))))

(defun decode-utf-8 (bytes)
  "Return the text that BYTES stand for. Characters that the editor does not have become question marks."
  (let ((start 0) parts)
    (while (string-match "[\200-\377][\200-\277]*" bytes start)
      (let ((here (match-beginning 0)) (end (match-end 0)))
        (push (substring bytes start here) parts)
        (push (if (and (memq (aref bytes here) '(194 195)) (= (- end here) 2))
                  (char-to-string (+ (* 64 (- (aref bytes here) 192)) (- (aref bytes (1+ here)) 128)))
                "?")
              parts)
        (setq start end)))
    (apply 'concat (nreverse (cons (substring bytes start) parts)))))

(defun convert-selection-to-text (selection type text)
  "Return TEXT for a program that asks for SELECTION as TYPE."
  (if (stringp text)
      (cond ((eq type 'UTF8_STRING) (cons type (encode-utf-8 text)))
            ((eq type 'COMPOUND_TEXT) (cons type text))
            (t (cons 'STRING text)))))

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
  "Longer texts do not go into cut buffers, which the display keeps for good.")

(defun offer-killed-text (text)
  "Make TEXT the clipboard of the display that is in use, if there is one."
  (when (and (eq (console-type) 'x) (> (length text) 0))
    (own-selection text 'CLIPBOARD)
    (when (<= (length text) cut-buffer-limit)
      (x-rotate-cutbuffers-internal 1)
      (x-store-cutbuffer-internal 'CUT_BUFFER0 text))))

(defun text-from-other-programs ()
  "Return the text that another program has put into the clipboard since we did, or nil."
  (if (and (eq (console-type) 'x) (not (x-selection-owner-p 'CLIPBOARD)))
      (let ((text (condition-case nil (get-selection 'CLIPBOARD) (error nil))))
        (if (not (equal text (car kill-ring))) text))))

(setq interprogram-cut-function 'offer-killed-text
      interprogram-paste-function 'text-from-other-programs)
