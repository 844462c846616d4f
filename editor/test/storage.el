;; Collecting garbage, weak structures, hash tables, range tables, digests.

(defun conses-used () (car (car (garbage-collect))))

(check "garbage is collected: a loop's allocations do not increase the memory in use"
       t
       (let ((before (progn (garbage-collect) (memory-limit))) (n 0))
         (while (< n (many 300000))
           (setq n (1+ n))
           (make-list 10 n)
           (make-string 20 ?x))
         (garbage-collect)
         (< (- (memory-limit) before) 8192)))
(check "garbage-collect returns six elements, the first for conses"
       '(6 conses-used)
       (let ((result (garbage-collect))) (list (length result) (car (nth 5 result)))))
(check "a list nested deeply through its cars can be collected and copied"
       t
       (let ((chain nil) (n 0))
         (while (< n (many 1000000)) (setq chain (list chain) n (1+ n)))
         (garbage-collect)
         (let ((copy (copy-tree chain)))
           (while (and chain copy) (setq chain (car chain) copy (car copy)))
           (eq chain copy))))
(check "a low threshold is raised, and hooks run but cannot start a collection"
       '(10000 after before)
       (let (order)
         (let ((gc-cons-threshold 5000)
               (pre-gc-hook '(lambda () (garbage-collect) (setq order (cons 'before order))))
               (post-gc-hook '(lambda () (setq order (cons 'after order)))))
           (garbage-collect)
           (list gc-cons-threshold (car order) (nth 1 order)))))

(check "unreferenced markers are collected early, since each change of a text updates them" 'collected
       (let ((post-gc-hook '(lambda () (setq hook-ran 'collected))) (n (many 8000)) hook-ran)
         (garbage-collect)
         (setq hook-ran nil)
         (while (> n 0) (make-marker) (setq n (1- n)))
         hook-ran))
(check-t "but those that were let go need no collection"
         (or collecting
             (let ((post-gc-hook '(lambda () (setq hook-ran 'collected))) (n 8000) hook-ran)
               (garbage-collect)
               (setq hook-ran nil)
               (while (> n 0) (set-marker (copy-marker 1) nil) (setq n (1- n)))
               (null hook-ran))))

;; A compiled loop that calls no function, but allocates more than the whole memory:
;; (while (> i 0) (cons i nil) (setq i (1- i)))
(check "byte code starts collections too" 0
       (let ((i (many 30000000)))
         (byte-code "\010\301V\203\020\000\010\302B\210\010S\020\202\000\000\010\207" [i 0 nil] 2)))
(check "sorting collects the predicate's garbage" '(1 2 3)
       (let ((list (make-list 3000 3)))
         (setcar (nthcdr 1000 list) 1)
         (setcar (nthcdr 2000 list) 2)
         (setcdr (nthcdr 2 (setq list (sort list '(lambda (a b) (make-string (many 20000) ?x) (< a b))))) nil)
         list))
(check "garbage is also collected during a single long call of the predicate" '(1 2)
       (sort (list 2 1) '(lambda (a b)
                           (let ((i (many 8000)))
                             (while (> i 0) (make-vector 10000 nil) (setq i (1- i))))
                           (< a b))))

;; The first list does not fit into memory. The error turns it into garbage, so there is room for the second list.
(check "exhausted memory is a normal error"
       '((error "Memory exhausted") 1000)
       (list (condition-case e (car (make-list 134217727 1)) (error e)) (length (make-list 1000 1))))

;; ---- Weak structures

(setq kept (list 'kept))
(defun weak-list-of (type &rest elements)
  (let ((weak (make-weak-list type))) (set-weak-list-list weak elements) weak))
(setq weak-lists (list (weak-list-of 'simple (list 1) 'a kept)
                       (weak-list-of 'assoc (cons kept (list 1)) 5 (cons 'a 'b))
                       (weak-list-of 'key-assoc (cons kept (list 1)) (cons (list 2) 'a))
                       (weak-list-of 'value-assoc (cons (list 1) kept) (cons 'a (list 2)))))
(garbage-collect)
(check "weak lists lose elements to which nothing else refers"
       '((a (kept)) (5 (a . b)) (((kept) 1)) (((1) kept)))
       (mapcar 'weak-list-list weak-lists))
(setq table (make-key-weak-hashtable 5))
(let ((key (list 'key)) (value (list 'value)) (circle (list (list 1) (list 2))))
  (setcdr (cdr circle) circle)
  (puthash key value table)
  (setq weak-lists (list (weak-list-of 'key-assoc (cons 'a key)) (weak-list-of 'simple 'a value 'b)
                         (make-weak-list)))
  (set-weak-list-list (nth 2 weak-lists) circle))
(garbage-collect)
(check "a weak list keeps elements that another weak structure keeps, and may be circular"
       '((a (value) b) nil)
       (mapcar 'weak-list-list (cdr weak-lists)))
(defun table-of (table &rest pairs)
  (while pairs (puthash (car pairs) (nth 1 pairs) table) (setq pairs (nthcdr 2 pairs)))
  table)
(defun contents (table)
  (let (result) (maphash '(lambda (k v) (setq result (cons (cons k v) result))) table) result))
(setq weak-tables (list (table-of (make-key-weak-hashtable 5) kept (list 1) (list 2) 'x)
                        (table-of (make-value-weak-hashtable 5) (list 1) kept 'x (list 2))
                        (table-of (make-weak-hashtable 5) kept kept (list 1) kept kept (list 2))))
(garbage-collect)
(check "weak tables lose entries to which nothing else refers, but a kept key keeps its value"
       '((((kept) 1)) (((1) kept)) nil)
       (mapcar 'contents weak-tables))

;; ---- Hash tables

(check "a table of the largest size is not rebuilt for each new key" (many 2400000)
       (let ((table (make-hashtable 0)) (n (many 2400000)))
         (while (> n 0) (puthash n t table) (setq n (1- n)))
         (hashtable-fullness table)))
(check "eq, eql and equal tables"
       '(nil found found nil deep)
       (let ((deep '(((((((1)))))) "x")))
         (list (gethash 1.5 (table-of (make-hashtable 5 'eq) 1.5 'found))
               (gethash 1.5 (table-of (make-hashtable 5) 1.5 'found))
               (gethash "a" (table-of (make-hashtable 5 'equal) "a" 'found))
               (gethash "a" (table-of (make-hashtable 5) "a" 'found))
               (gethash (copy-tree deep) (table-of (make-hashtable 5 'equal) deep 'deep)))))
(check "a table keeps its keys while it grows and others are removed"
       (list (many 50000) (/ (many 50000) 2) nil 3)
       (let ((table (make-hashtable 0)) (n 0) (found 0) (left 0))
         (while (< n (many 50000)) (puthash n (* 3 n) table) (setq n (1+ n)))
         (while (> n 0)
           (setq n (1- n))
           (if (= (gethash n table) (* 3 n)) (setq found (1+ found)))
           (if (= (% n 2) 0) (remhash n table)))
         (maphash '(lambda (k v) (setq left (1+ left))) table)
         (list found left (gethash 0 table) (gethash 1 table))))
(check "maphash visits the key 0 first, and may change the table"
       '((0 . 1000) t)
       (let ((table (make-hashtable 10)) first)
         (puthash 5 5 table)
         (puthash 0 1000 table)
         (maphash '(lambda (k v) (or first (setq first (cons k v)))
                     (let ((n 1)) (while (< n (+ 5 (many 2000))) (puthash (+ 10 n) n table) (setq n (1+ n))))
                     (garbage-collect))
                  table)
         (list first (= (gethash 11 table) 1))))

;; ---- Range tables

(check "ranges are split, merged and removed"
       '("#s(range-table data ((1 3) a (4 6) b (7 10) a))" "#s(range-table data ((1 6) a))"
         "#s(range-table data (1 a (4 5) a))" "#s(range-table data ((3 6) b (7 10) a))" b none)
       (let ((x (make-range-table)) (y (make-range-table)) (z (make-range-table)) (w (make-range-table)))
         (put-range-table 1 10 'a x) (put-range-table 4 6 'b x)
         (put-range-table 4 6 'a y) (put-range-table 1 3 'a y)
         (put-range-table 1 5 'a z) (remove-range-table 2 3 z)
         (put-range-table 5 10 'a w) (put-range-table 3 6 'b w)
         (list (prin1-to-string x) (prin1-to-string y) (prin1-to-string z) (prin1-to-string w) (get-range-table 5 x)
               (get-range-table 2 z 'none))))
(check "range tables can be read back, and invalid ones are refused"
       '(t (error "Invalid list format" (1)) (error "Invalid range format" (1 2 3))
         (error "start must be <= end" 5 4))
       (let ((table (read "#s(range-table data (1 a (3 5) b))")))
         (list (equal table (read (prin1-to-string table)))
               (condition-case e (read "#s(range-table data (1))") (error e))
               (condition-case e (read "#s(range-table data ((1 2 3) a))") (error e))
               (condition-case e (put-range-table 5 4 'a table) (error e)))))

;; ---- Other functions

(check "digests of the standard's examples"
       '("d41d8cd98f00b204e9800998ecf8427e" "900150983cd24fb0d6963f7d28e17f72"
         "57edf4a22be3c955ac49da2e2107b67a" "900150983cd24fb0d6963f7d28e17f72")
       (list (md5 nil) (md5 "abc")
             (md5 "12345678901234567890123456789012345678901234567890123456789012345678901234567890")
             (md5 "xabcx" 1 -1)))
(check "load averages are three numbers"
       '(t t t)
       (mapcar 'integerp (load-average)))

(check "a collection keeps the symbols in constants, even uninterned ones"
       "kept"
       (let* ((purify-flag t)
              (constants (purecopy (vector (make-symbol "kept"))))
              symbols)
         (garbage-collect)
         (while (< (length symbols) 1000) ; these would reuse the constant's memory
           (setq symbols (cons (make-symbol "new") symbols)))
         (symbol-name (aref constants 0))))

;; This must be the last check: it fills pure space.
(check "a constant that does not fit into pure space survives a collection" t
       (let ((count (many 100000)) (constants nil) copy)
         (while (> count 0)
           (setq constants (cons (list (concat "constant " count) (make-vector 3 (+ 0.5 count))) constants)
                 count (1- count)))
         (setq purify-flag t
               copy (purecopy constants)
               purify-flag nil)
         (garbage-collect)
         (make-list (many 1000000) "used again")
         (equal copy constants)))
