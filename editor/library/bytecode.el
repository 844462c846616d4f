;;; bytecode.el --- the instructions of compiled code, and how they are put together

;; Compiled code has a string of instructions for a stack machine, a vector of the objects that they refer to, and the
;; size of the stack that they need. The compiler writes one instruction after the other as (NAME . OPERAND), with
;; labels for the targets of jumps. `bytecode-assemble' converts them to the string and the vector.

(defun bytecode-define (name opcode operand &optional growth)
  "Define the instruction NAME. OPERAND describes what follows OPCODE in the code:
nil          nothing;
`function'   nothing, and the instruction is a call of the function NAME;
`variable'   the index of a symbol in the vector: 0 to 5 are added to OPCODE, a larger one follows in one or two bytes;
`number'     a number, encoded in the same way;
`constant'   the index of an object in the vector: 0 to 63 are added to OPCODE;
`count'      the number of values to take from the stack, in one byte;
`label'      the address to jump to, in two bytes.
GROWTH is by how many values the stack grows. Nil means that this depends on the operand."
  (put name 'bytecode (list opcode operand growth)))

(mapc (lambda (row) (apply 'bytecode-define row))
      '((varref 8 variable 1) (varset 16 variable -1) (varbind 24 variable -1)
        (call 32 number) (unbind 40 number 0)
        (constant 192 constant 1)
        (goto 130 label 0) (goto-if-nil 131 label -1) (goto-if-not-nil 132 label -1)
        (goto-if-nil-else-pop 133 label -1) (goto-if-not-nil-else-pop 134 label -1)
        (return 135 nil -1) (discard 136 nil -1) (dup 137 nil 1)
        (save-excursion 138 nil 0) (save-window-excursion 139 nil 0) (save-restriction 140 nil 0)
        (catch 141 nil -1) (unwind-protect 142 nil -1) (condition-case 143 nil -2)
        (temp-output-buffer-setup 144 nil 0) (temp-output-buffer-show 145 nil -1)
        (list 175 count) (concat 176 count) (insert 177 count)))

;; Functions with an instruction of their own: (NAME OPCODE ARGUMENTS [REQUIRED]). The instruction always takes
;; ARGUMENTS values from the stack. If a call has fewer, but at least REQUIRED, the compiler adds nil for the others.
(mapc (lambda (row)
         (bytecode-define (car row) (nth 1 row) 'function (- 1 (nth 2 row)))
         (put (car row) 'bytecode-arguments (cons (or (nth 3 row) (nth 2 row)) (nth 2 row))))
      '((nth 56 2) (symbolp 57 1) (consp 58 1) (stringp 59 1) (listp 60 1) (eq 61 2) (memq 62 2)
        (null 63 1) (not 63 1) (car 64 1) (cdr 65 1) (cons 66 2) (length 71 1) (aref 72 2) (aset 73 3)
        (symbol-value 74 1) (symbol-function 75 1) (set 76 2) (fset 77 2) (get 78 2) (substring 79 3 2)
        (1- 83 1) (1+ 84 1) (= 85 2) (> 86 2) (< 87 2) (<= 88 2) (>= 89 2) (- 90 2) (+ 92 2)
        (max 93 2) (min 94 2) (* 95 2) (point 96 0) (goto-char 98 1) (point-max 100 0)
        (point-min 101 0) (char-after 102 1 0) (following-char 103 0) (preceding-char 104 0)
        (current-column 105 0) (indent-to 106 1) (eolp 108 0) (eobp 109 0) (bolp 110 0) (bobp 111 0)
        (current-buffer 112 0) (set-buffer 113 1) (read-char 114 0) (interactive-p 116 0)
        (forward-char 117 1 0) (forward-word 118 1) (skip-chars-forward 119 2 1)
        (skip-chars-backward 120 2 1) (forward-line 121 1 0) (char-syntax 122 1)
        (buffer-substring 123 2 0) (delete-region 124 2) (narrow-to-region 125 2) (widen 126 0)
        (end-of-line 127 1 0) (set-marker 147 3 2) (match-beginning 148 1) (match-end 149 1)
        (upcase 150 1) (downcase 151 1) (string-equal 152 2) (string= 152 2) (string-lessp 153 2)
        (string< 153 2) (equal 154 2) (nthcdr 155 2) (elt 156 2) (member 157 2) (assq 158 2)
        (nreverse 159 1) (setcar 160 2) (setcdr 161 2) (car-safe 162 1) (cdr-safe 163 1) (nconc 164 2)
        (/ 165 2) (% 166 2) (numberp 167 1) (integerp 168 1)))
(bytecode-define 'negate 91 nil 0)

;; (OPCODE SMALLEST LARGEST): a call with SMALLEST to LARGEST arguments is one byte, OPCODE plus their number.
(put 'list 'bytecode-short '(66 1 4))
(put 'concat 'bytecode-short '(78 2 4))
(put 'insert 'bytecode-short '(98 1 1))

;; ---- Writing instructions

(defvar bytecode-written nil
  "The instructions so far, the last one first.")
(defvar bytecode-depth 0
  "The number of values on the stack after the last instruction.")
(defvar bytecode-deepest 0
  "The largest number of values on the stack so far.")

(defun bytecode-kind (instruction)
  "Return what the operand of INSTRUCTION is; see `bytecode-define'."
  (nth 1 (get (car instruction) 'bytecode)))

(defun bytecode-growth (instruction)
  "Return by how many values INSTRUCTION makes the stack grow."
  (cond ((nth 2 (get (car instruction) 'bytecode)))
        ((eq (bytecode-kind instruction) 'count) (- 1 (cdr instruction)))
        (t (- (cdr instruction)))))

(defun bytecode-write (name &optional operand)
  "Write the instruction NAME with OPERAND."
  (let ((instruction (cons name operand)))
    (push instruction bytecode-written)
    (setq bytecode-depth (+ bytecode-depth (bytecode-growth instruction))
          bytecode-deepest (max bytecode-depth bytecode-deepest))
    (when (eq (bytecode-kind instruction) 'label)
      (setcar operand (if (memq name '(goto-if-nil-else-pop goto-if-not-nil-else-pop))
                          (1+ bytecode-depth)
                        bytecode-depth)))))

;; A label is (DEPTH TAIL ADDRESS). DEPTH is the depth of the stack after a jump to the label, nil if there is no jump.
;; TAIL is the list of instructions after the label, and ADDRESS its place in the string. `bytecode-assemble' sets both.
(defun bytecode-label ()
  "Return a new label."
  (list nil nil nil))

(defun bytecode-place (label)
  "Put LABEL after the last instruction."
  (when (car label)
    (setq bytecode-depth (car label)))
  (push (cons 'label label) bytecode-written))

;; ---- Shortening

(defun bytecode-next (code)
  "Return the list of instructions CODE without the labels at its beginning."
  (while (eq (car (car code)) 'label)
    (setq code (cdr code)))
  code)

(defun bytecode-destination (label)
  "Return the label where a jump to LABEL ends up."
  (let ((hops 0) next)
    (while (and (eq (car (setq next (car (bytecode-next (nth 1 label))))) 'goto)
                (< hops 10))            ; empty endless loops jump to themselves
      (setq label (cdr next)
            hops (1+ hops)))
    label))

(defun bytecode-shorten-jumps (code)
  "Replace jumps to jumps in CODE by direct ones. Return the labels that are still used."
  (let ((tail code) used)
    (while tail
      (when (eq (car (car tail)) 'label)
        (setcar (nthcdr 2 (car tail)) (cdr tail)))
      (setq tail (cdr tail)))
    (dolist (instruction code)
      (when (eq (bytecode-kind instruction) 'label)
        (let ((label (bytecode-destination (cdr instruction))))
          (if (and (eq (car instruction) 'goto)
                   (eq (car (car (bytecode-next (nth 1 label)))) 'return))
              (setcar instruction 'return)
            (setcdr instruction label)
            (push label used)))))
    used))

(defun bytecode-tidy (code)
  "Return the instructions CODE without needless jumps and unreachable instructions."
  (let ((used (bytecode-shorten-jumps code)) tidy)
    (while code
      (let ((instruction (pop code)))
        (unless (and (eq (car instruction) 'goto)
                     (eq (bytecode-next code) (bytecode-next (nth 2 instruction))))
          (push instruction tidy)
          (when (memq (car instruction) '(goto return))
            (while (and code (not (and (eq (car (car code)) 'label) (memq (cdr (car code)) used))))
              (setq code (cdr code)))))))
    (nreverse tidy)))

;; ---- Assembling

(defun bytecode-references (code)
  "Return the objects that the instructions CODE refer to, in an order that makes the code short.
The first 6 variables and the first 64 constants need no operand bytes."
  (let (entries variables)              ; an entry is (OBJECT VARIABLE-USES CONSTANT-USES)
    (dolist (instruction code)
      (let ((kind (bytecode-kind instruction)))
        (when (memq kind '(variable constant))
          (let ((entry (assq (cdr instruction) entries)))
            (unless entry
              (setq entry (list (cdr instruction) 0 0))
              (push entry entries))
            (let ((uses (nthcdr (if (eq kind 'variable) 1 2) entry)))
              (setcar uses (1+ (car uses))))))))
    (setq entries (sort (nreverse entries) (lambda (a b) (> (nth 1 a) (nth 1 b)))))
    (while (and entries (< (length variables) 6) (> (nth 1 (car entries)) 0))
      (push (pop entries) variables))
    (setq entries (sort entries (lambda (a b) (> (nth 2 a) (nth 2 b)))))
    (mapcar 'car (nconc (nreverse variables) entries))))

(defun bytecode-number (opcode direct number)
  "Return the bytes for OPCODE with NUMBER. The first DIRECT numbers are added to the opcode."
  (cond ((< number direct) (list (+ opcode number)))
        ((< number 256) (list (+ opcode direct) number))
        (t (list (+ opcode direct 1) (% number 256) (/ number 256)))))

(defun bytecode-encode (instruction places)
  "Return the bytes of INSTRUCTION as a list. PLACES has the index of each object in the vector.
The two bytes of a jump's address are not known yet: the list has the label instead of each."
  (let* ((name (car instruction))
         (opcode (car (get name 'bytecode)))
         (kind (bytecode-kind instruction))
         (operand (cdr instruction)))
    (cond ((eq kind 'label) (list opcode operand operand))
          ((eq kind 'number) (bytecode-number opcode 6 operand))
          ((eq kind 'variable) (bytecode-number opcode 6 (cdr (assq operand places))))
          ((eq kind 'constant)
           (let ((place (cdr (assq operand places))))
             (if (< place 64)
                 (list (+ opcode place))
               (list 129 (% place 256) (/ place 256)))))
          ((eq kind 'count)
           (let ((short (get name 'bytecode-short)))
             (if (and (<= (nth 1 short) operand) (<= operand (nth 2 short)))
                 (list (+ (car short) operand))
               (list opcode operand))))
          (t (list opcode)))))

(defun bytecode-check-size (number what)
  "Signal an error if NUMBER, how many WHAT a function has, does not fit into two bytes."
  (when (> number 65535)
    (error "%d %s in one function; the limit is 65535" number what)))

(defun bytecode-fill-in-addresses (bytes)
  "Replace the two labels of each jump in BYTES by the bytes of the address."
  (while bytes
    (when (consp (car bytes))
      (let ((address (nth 2 (car bytes))))
        (setcar bytes (% address 256))
        (setq bytes (cdr bytes))
        (setcar bytes (/ address 256))))
    (setq bytes (cdr bytes))))

(defun bytecode-assemble ()
  "Return (INSTRUCTIONS CONSTANTS STACK-DEPTH) for `bytecode-written'."
  (let* ((code (bytecode-tidy (nreverse bytecode-written)))
         (references (bytecode-references code))
         (count 0) (size 0) places bytes)
    (dolist (object references)
      (push (cons object count) places)
      (setq count (1+ count)))
    (setq places (nreverse places))
    (dolist (instruction code)
      (if (eq (car instruction) 'label)
          (setcar (nthcdr 3 instruction) size)
        (dolist (byte (bytecode-encode instruction places))
          (push byte bytes)
          (setq size (1+ size)))))
    (bytecode-check-size count "constants")
    (bytecode-check-size bytecode-deepest "values on the stack")
    (bytecode-check-size size "bytes of code")
    (setq bytes (nreverse bytes))
    (bytecode-fill-in-addresses bytes)
    (list (concat bytes) (vconcat references) bytecode-deepest)))

(provide 'bytecode)
