;; Events, the reuse of their records, and dribble files.

(defun key (character &rest more) (apply 'character-to-event character nil nil more))
(defun parts (event) (list (event-key event) (event-modifiers event)))

(check "bytes are keys"
       '((return nil) (tab nil) (linefeed nil) (escape nil) (delete nil) (space nil)
         (?a (control)) (?@ (control)) (?\] (control)) (?a nil) (?A nil) (?a (meta)) (?a (control meta)))
       (mapcar '(lambda (byte) (parts (key byte)))
               '(13 9 10 27 127 32 1 0 29 ?a ?A 225 129)))

(check "`event-to-character' accepts some keys only with its flags"
       '(1 nil 225 nil ?a 0 nil 0 13 nil)
       (list (event-to-character (key 1))
             (event-to-character (key 225)) (event-to-character (key 225) nil t)
             (event-to-character (key '(super ?a))) (event-to-character (key '(super ?a)) t)
             (event-to-character (key 0))
             (event-to-character (key '(control ?A)))
             (event-to-character (key '(control space)))
             (event-to-character (key 13))
             (event-to-character (key 'f1))))

(check "a property gives function keys their characters"
       '(nil 233)
       (let ((character-set-property 'test-set))
         (put 'eacute 'test-set 233)
         (list (event-to-character (key 'eacute)) (event-to-character (key 'eacute) nil nil t))))

(check "events are printed"
       '("#<keypress-event control-meta-X>" "#<keypress-event control-shift-X>" "#<keypress-event f1>"
         "#<empty-event>" "#<DEALLOCATED-EVENT>")
       (mapcar 'prin1-to-string
               (list (key '(control meta ?x)) (key '(control ?X)) (key 'f1) (make-event)
                     (let ((event (make-event))) (deallocate-event event) event))))

(check "modifiers come in order"
       '(control meta super hyper alt shift)
       (event-modifiers (key '(shift alt hyper super meta control f1))))

(check "the fields of events"
       '(key return modifiers (meta) timestamp 0)
       (cdr (cdr (event-properties (key '(meta return))))))

(check "equal keys are equal events"
       '(t nil nil found)
       (let ((table (make-hashtable 5 'equal)))
         (puthash (key 'f1) 'found table)
         (list (equal (key ?a) (key ?a)) (equal (key ?a) (key ?b)) (equal (key ?a) (key '(meta ?a)))
               (gethash (key 'f1) table))))

(check "`copy-event' copies the contents to another record"
       '(t nil ?b)
       (let* ((event (key ?a)) (same (copy-event event)) (other (copy-event (key ?b) event)))
         (list (eq other event) (eq same event) (event-key event))))

(check "deallocated events are errors"
       '((t nil) (error "this event is already deallocated!")
         (wrong-type-argument event-live-p) (wrong-type-argument event-live-p)
         (wrong-type-argument eventp) (error "copy-event called with `eq' events"))
       (let ((event (make-event)))
         (deallocate-event event)
         (cons (list (eventp event) (event-live-p event))
               (mapcar '(lambda (form)
                          (condition-case failure (eval form) (error (list (car failure) (nth 1 failure)))))
                       (list (list 'deallocate-event event) (list 'event-key event)
                             (list 'copy-event event) '(event-type 5)
                             '(let ((event (make-event))) (copy-event event event)))))))

(check "an event of the wrong type is an error"
       '(key-press-event-p button-event-p mouse-event-p mouse-event-p process-event-p
         timeout-or-eval-event-p key-or-mouse-event-p)
       (mapcar '(lambda (function)
                  (condition-case failure (funcall function (make-event))
                    (wrong-type-argument (nth 1 failure))))
               '(event-key event-button event-x-pixel event-window event-process event-function
                 event-modifiers)))

(check "the debugger can replace an event of the wrong type"
       '(?v 2)
       (let* ((debug-on-signal t) (asked 0)
              (debugger '(lambda (&rest reason)
                           (setq asked (1+ asked))
                           (if (= asked 1) (make-event) (character-to-event ?v)))))
         (list (event-key (make-event)) asked)))

(check "only its owner can read a dribble file" "-rw-------"
       (in-folder
        (put-file "typed" "old")
        (set-file-modes "typed" 420)    ; everybody may read it
        (open-dribble-file "typed")
        (open-dribble-file nil)
        (nth 8 (file-attributes "typed"))))

(check "Lisp code can reuse the event that it has queued"
       '(1 2)
       (let ((event (enqueue-eval-event 'ignore 1)))
         (enqueue-eval-event 'ignore 2)
         (list (event-object (next-event event)) (event-object (next-event event)))))

(check "the record of an event that Lisp code has deallocated is not reused"
       '((error "this event is already deallocated!") ignore)
       (let ((event (make-event)) queued)
         (deallocate-event event)
         (setq queued (enqueue-eval-event 'ignore nil))
         (list (condition-case problem (deallocate-event event) (error problem))
               (event-function queued))))

(check "unused event records are collected"
       t
       (let ((count (many 20000)) used)
         (while (> count 0) (make-event) (setq count (1- count)))
         (setq used (plist-get (nth 5 (garbage-collect)) 'events-used))
         (and used (< used 200))))
