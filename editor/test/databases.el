;; Databases, and the bell.

(defun outcome (form) (condition-case e (eval form) (error e)))

(check "a database keeps its pairs"
       '(nil t nil "1" t "2" "" other nil t (("" . "empty") ("a" . "2") ("b\0c" . "\377")) "2")
       (in-folder
        (let ((name (expand-file-name "data")) db found)
          (list (open-database name nil nil "r")
                (progn (setq db (open-database name)) (put-database "a" "1" db))
                (put-database "a" "2" db) (get-database "a" db)
                (put-database "a" "2" db t) (get-database "a" db)
                (progn (put-database "x" "" db) (get-database "x" db))
                (get-database "y" db 'other)
                (remove-database "x" db) (remove-database "x" db)
                (progn
                  (put-database "b\0c" "\377" db)
                  (put-database "" "empty" db)
                  (map-database '(lambda (key value) (setq found (cons (cons key value) found))) db)
                  (sort found '(lambda (a b) (string-lessp (car a) (car b)))))
                (progn (close-database db)
                       (setq db (open-database name 'dbm nil "r"))
                       (prog1 (get-database "a" db) (close-database db)))))))

(check "a write-only database accepts values, and a read-only one refuses them"
       '(t t t "File exists" nil "Permission denied" "1")
       (in-folder
        (let* ((name (expand-file-name "data")) (db (open-database name nil nil "w+")) (text (prin1-to-string db)))
          (append (list (null (null (string-match "writeonly" text)))
                        (put-database "a" "1" db)
                        (progn (close-database db) (setq db (open-database name nil nil "w")) (put-database "b" "2" db))
                        (progn (put-database "a" "3" db) (database-last-error db)))
                  (progn (close-database db)
                         (setq db (open-database name nil nil "r"))
                         (list (put-database "c" "1" db) (database-last-error db) (get-database "a" db)))))))

(check "open and closed databases"
       '((t t dbm nil "readwrite") (t nil dbm nil "closed")
         (error "Attempting to access closed database") (error "Attempting to access closed database")
         (error "Unsupported database type" berkeley) (wrong-type-argument databasep 5) nil)
       (in-folder
        (let* ((name (expand-file-name "data")) (db (open-database name))
               (facts '(lambda ()
                         (let ((text (prin1-to-string db)))
                           (string-match "(dbm/nil/\\(.*\\))" text)
                           (list (databasep db) (database-live-p db) (database-type db)
                                 (database-subtype db)
                                 (substring text (match-beginning 1) (match-end 1)))))))
          (list (funcall facts)
                (progn (close-database db) (funcall facts))
                (condition-case e (close-database db) (error (list (car e) (nth 1 e))))
                (condition-case e (get-database "a" db) (error (list (car e) (nth 1 e))))
                (outcome '(open-database "x" 'berkeley))
                (outcome '(database-live-p 5))
                (databasep 5)))))

(check "the bell ends a keyboard macro unless its argument is t; sound files are not played"
       '((error "Keyboard macro terminated by a command ringing the bell") nil nil nil
         (error "file does not exist.") nil)
       (let ((executing-kbd-macro "x"))
         (list (outcome '(ding)) (ding t)
               ;; Two names that refer to each other.
               (let ((sound-alist '((a b) (b a)))) (play-sound 'a))
               (play-sound 'unknown)
               (outcome '(play-sound-file "/no/such/file"))
               (play-sound-file "/dev/null"))))
