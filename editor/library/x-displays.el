;;; x-displays.el --- X displays: the command line, the keyboard, the look of the first frame

;; ---- Options

(defconst x-options
  '((1 "-display" "-d" "--display")
    (1 "-geometry" "-g" "--geometry")
    (1 "-font" "-fn" "--font")
    (1 "-background" "-bg" "--background-color")
    (1 "-foreground" "-fg" "--foreground-color")
    (1 "-bd" "--border-color")
    (1 "-bw" "--border-width")
    (1 "-ib" "--internal-border")
    (1 "-mc" "-ms" "--mouse-color")
    (1 "-cr" "--cursor-color")
    (1 "-title" "-T" "--title")
    (1 "-name" "--name")
    (1 "-xrm" "--xrm")
    (0 "-iconic" "--iconic")
    (0 "-rv" "-r" "-reverse" "--reverse-video")
    (0 ("-xrm" "*initiallyUnmapped: true") "-unmapped")
    (0 nil "-i" "-itype" "--icon-type")
    (0 nil "-hb" "--horizontal-scroll-bars")
    (0 nil "-vb" "--vertical-scroll-bars"))
  "The options that concern X displays: (ARGUMENTS NAME NAMES...).
ARGUMENTS is the number of words that belong to the option. NAME is what the X toolkit calls it; in its place
there may be a list of all words for the toolkit, or nil for an option that changes nothing.")

(defun x-toolkit-words (words)
  "Return the command line WORDS with the X toolkit's names for the options that concern X displays."
  (let (result)
    (while words
      (let* ((word (pop words))
             (found (command-line-find-option word x-options))
             (option (car found)))
        (cond ((string= word "--")
               (setq result (append (nreverse words) (cons word result)) words nil))
              ((null option) (push word result))
              ((= (car option) 0)
               (if (stringp (cadr option))
                   (push (cadr option) result)
                 (setq result (append (reverse (cadr option)) result))))
              (t
               (push (cadr option) result)
               (cond ((cdr found) (push (cdr found) result))
                     (words (push (pop words) result)))))))
    (nreverse result)))

(defun open-x-display (words)
  "Open the display that the command line WORDS or the environment name. Return the device and the other words."
  (setq x-initial-argv-list (cons (car command-line-args) (x-toolkit-words words)))
  (let ((device (make-device 'x nil)))
    (cons device (cdr x-initial-argv-list))))

;; ---- What the editor calls when it opens a display

(defun init-pre-x-win ()
  "Called when an X display has been opened, before there are faces for it."
  nil)

(defvar x-default-face-set nil
  "Non-nil when the command line and the X resources have set the `default' face.")

(defun init-post-x-win ()
  "Called when an X display is ready for its first frame."
  (dolist (console (console-list))
    (if (eq (console-type console) 'x)
        (define-key-substitutes (symbol-value-in-console 'function-key-map console))))
  ;; If the locale does not use UTF-8, show bytes from 160 on as letters of Latin-1.
  (or (utf-8-locale-p) (setq-default ctl-arrow 160))
  (unless x-default-face-set
    (setq x-default-face-set t)
    (let ((font (x-get-resource "font" "Font" 'string))
          (foreground (x-get-resource "foreground" "Foreground" 'string))
          (background (x-get-resource "background" "Background" 'string))
          (cursor (x-get-resource "cursorColor" "CursorColor" 'string))
          (pointer (x-get-resource "pointerColor" "PointerColor" 'string)))
      (if (car (x-get-resource "reverseVideo" "ReverseVideo" 'boolean nil nil 'warn))
          (let ((new-foreground (or background "white")))
            (setq background (or foreground "black")
                  foreground new-foreground)))
      (if font (set-face-property 'default 'font font 'global 'x))
      (if foreground (set-face-property 'default 'foreground foreground 'global 'x))
      (if background (set-face-property 'default 'background background 'global 'x))
      (if cursor (set-face-property 'text-cursor 'background cursor 'global 'x))
      (when pointer
        (set-face-property 'pointer 'foreground pointer 'global 'x)
        (add-hook 'create-frame-hook 'x-color-pointer)))))

(defun x-color-pointer (frame)
  "Give the mouse pointer over FRAME the colours of the face `pointer'."
  (if (eq (device-type (frame-device frame)) 'x)
      (set-frame-pointer frame (glyph-image-instance (make-glyph "left_ptr" 'pointer) frame))))

;; ---- The keyboard

;; On X displays, letters outside of ASCII are keys with names. These keys insert the letter.
(let ((character 160))
  (dolist (name '(nobreakspace exclamdown cent sterling currency yen brokenbar section
                  diaeresis copyright ordfeminine guillemotleft notsign hyphen registered macron
                  degree plusminus twosuperior threesuperior acute mu paragraph periodcentered
                  cedilla onesuperior masculine guillemotright onequarter onehalf threequarters questiondown
                  Agrave Aacute Acircumflex Atilde Adiaeresis Aring AE Ccedilla
                  Egrave Eacute Ecircumflex Ediaeresis Igrave Iacute Icircumflex Idiaeresis
                  ETH Ntilde Ograve Oacute Ocircumflex Otilde Odiaeresis multiply
                  Oslash Ugrave Uacute Ucircumflex Udiaeresis Yacute THORN ssharp
                  agrave aacute acircumflex atilde adiaeresis aring ae ccedilla
                  egrave eacute ecircumflex ediaeresis igrave iacute icircumflex idiaeresis
                  eth ntilde ograve oacute ocircumflex otilde odiaeresis division
                  oslash ugrave uacute ucircumflex udiaeresis yacute thorn ydiaeresis))
    (put name 'ascii-character character)
    (define-key global-map (vector name) 'self-insert-command)
    (setq character (1+ character))))
