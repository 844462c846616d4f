;; Times, and the names of users and of the machine.

(set-time-zone-rule "UTC0")

(check "a time and its parts"
       '((0 0 0 1 1 1970 4 nil 0) (13 46 40 9 9 2001) "Sun Sep  9 01:46:40 2001"
         "Wed Dec 31 23:59:59 1969" (error "Invalid time specification"))
       (list (decode-time '(0 0))
             (let ((parts (decode-time '(15258 . 51712))))
               (list (+ 12 (nth 2 parts)) (nth 1 parts) (nth 0 parts) (nth 3 parts) (nth 4 parts)
                     (nth 5 parts)))
             (current-time-string '(15258 51712))
             (current-time-string '(40000 0))
             (condition-case e (decode-time '(40000 0)) (error e))))

(check "encoding, in the zones that can be named"
       '((0 0) (65535 61936) (0 18000) (0 3600) (15258 51712)
         (error "Invalid time zone specification") (error "Specified time is not representable")
         (wrong-type-argument integerp x))
       (list (encode-time 0 0 0 1 1 1970 0) (encode-time 0 0 0 1 1 1970 3600)
             (encode-time 0 0 0 1 1 1970 "EST5") (encode-time 0 0 0 1 1 1970 '(-3600 "name"))
             (apply 'encode-time (decode-time '(15258 51712)))
             (condition-case e (encode-time 0 0 0 1 1 1970 'x) (error e))
             (condition-case e (encode-time 0 0 0 1 1 2500) (error e))
             (condition-case e (encode-time 0 'x 0 1 1 1970) (error e))))

(check "a zone rule holds until the next one, and encoding in another leaves it alone"
       '((3600 "CET") (7200 "CEST") (3600 "CET") (nil nil))
       (unwind-protect
           (progn (set-time-zone-rule "CET-1CEST,M3.5.0,M10.5.0/3")
                  (list (current-time-zone '(0 0))
                        (current-time-zone (encode-time 0 0 12 1 7 2001))
                        (progn (encode-time 0 0 0 1 1 1970 "EST5") (current-time-zone '(0 0)))
                        (current-time-zone '(40000 0))))
         (set-time-zone-rule "UTC0")))

(defun formatted (format &rest parts)
  (format-time-string format (apply 'encode-time parts)))

(check "formats of numbers, with their fill characters"
       '("05 5  5  5" "001 1   1" "12 AM 12  0" "12 PM 03" "2001 01 20" "%" "q%" "")
       (list (formatted "%d %-d %_d %e" 0 0 0 5 1 2001)
             (formatted "%j %-j %_j" 0 0 0 1 1 2001)
             (formatted "%I %p %l %k" 0 0 0 1 1 2001)
             (formatted "%I %p %M" 0 3 12 1 1 2001)
             (formatted "%Y %y %C" 0 0 0 1 1 2001)
             (formatted "%%" 0 0 0 1 1 2001) (formatted "%q%" 0 0 0 1 1 2001)
             (format-time-string "")))
(check "names and composed formats"
       '("Sun Sunday Sep September" "Sun Sep 09 01:46:40 UTC 2001" "09/09/01 01:46 01:46:40 AM"
         "1000000000 0" "Sun Sep 09 01:46:40 UTC 2001")
       (let ((time '(15258 51712)))
         (list (format-time-string "%a %A %b %B" time) (format-time-string "%c" time)
               (format-time-string "%D %R %r" time) (format-time-string "%s %w" time)
               (substring (format-time-string (apply 'concat (make-list 50 "%c")) time) -28))))
(check "a week that begins on January 1 is week 0" '("00 00" "01 01" "01 02" "52 52")
       (list (formatted "%U %W" 0 0 0 1 1 2006) (formatted "%U %W" 0 0 0 8 1 2006)
             (formatted "%U %W" 0 0 0 9 1 2006) (formatted "%U %W" 0 0 0 31 12 2006)))

(check-t "processor time passes"
         (let ((before (car (current-process-time))))
           (while (= before (car (current-process-time))))
           t))

(check "users and the machine"
       '("root" nil "root" nil t t (wrong-type-argument integerp x))
       (list (user-login-name 0) (user-login-name 65432)
             (user-full-name "root") (user-full-name "no such user") (stringp (system-name))
             (> (quill-pid) 1) (condition-case e (user-login-name 'x) (error e))))
