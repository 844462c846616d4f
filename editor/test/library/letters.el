;; Commands on letters outside of ASCII.

(defun matches-as-typed (regexp text)
  "All that the typed REGEXP matches in TEXT."
  (in-text text
    (goto-char 1)
    (let (matches)
      (while (search-as-typed 're-search-forward regexp)
        (setq matches (cons (match-string 0) matches)))
      (nreverse matches))))

(mapcar (lambda (row)
          (check (format "%s in %s" (car row) (cadr row)) (nth 2 row) (matches-as-typed (car row) (cadr row))))
        '(("[éè]" "été à" ("é" "é"))
          ("[^a-z]" "a—b" ("—"))
          ("[а-яё]+" "Ёж, ёлка" ("Ёж" "ёлка"))
          ("[А-Я]+" "ПРИвет" ("ПРИ"))
          ("[]é]" "é]" ("é" "]"))
          ("a.b" "aéb aеb" ("aéb" "aеb"))
          ("naï*f" "naf naïïf" ("naf" "naïïf"))
          ("\\(é\\|в\\)+" "éВв" ("éВв"))
          ("\\w+" "«Да», “été” — ¿qué?" ("Да" "été" "qué"))
          ("\\W+" "да — нет" (" — "))
          ("\\<." "«он» и" ("о" "и"))
          ("\\bон\\b" "он — «Он» оно" ("он" "Он"))
          ("\\(\\w+\\) \\1\\b" "Это это" ("Это это"))
          ("𐐨+" "𐐨𐐀" ("𐐨𐐀"))
          ("[a-z]" "İſK" ("K"))         ; İ and ſ do not match i and s
          ("é" "\303é\251" ("é"))       ; next to invalid bytes
          ("." "\303\251\303" ("é" "\303"))))

(check "for programs that do not ask for letters, text is bytes" '("\320" nil "é" "É")
       (in-text "привет É"
         (goto-char 1)
         (list (progn (re-search-forward ".") (match-string 0))
               (search-forward "é" nil t)
               (let ((whole-letters t)) (downcase "É"))
               (downcase "É"))))

(check "the buffer's text may move in memory while it is searched" 2005
       (in-text (concat (make-string 2000 ?-) "яб")
         (goto-char 1)
         (let ((whole-letters t)
               (debugger (lambda (&rest reason) (insert (make-string 5000000 ?-)) (delete-region 1 5000001))))
           (re-search-forward "[^a]б" nil (prog1 t (setq quit-flag 'critical))))))

(defun type-keys (keys)
  (switch-to-buffer (current-buffer))
  (execute-kbd-macro keys))

(defun typed-search (text &optional backward)
  (search-as-typed (if backward 'search-backward 'search-forward) text)
  (point))

(edits "a position within a letter means the letter"
       ("|aжb" (progn (let ((current-prefix-arg 3)) (call-interactively 'goto-char)) (insert "-")) "a-|жb")
       ("|aжb" (progn (let ((current-prefix-arg 4)) (call-interactively 'goto-char)) (insert "-")) "aж-|b"))

(edits "searching: small letters match both cases, capitals only themselves"
       ("|Привет привет" (typed-search "привет") "Привет| привет")
       ("|Привет ПРИВЕТ" (typed-search "ПРИВЕТ") "Привет ПРИВЕТ|")
       ("Über über|" (typed-search "ü" t) "Über |über")
       ("|a.Ж ab.ж" (typed-search "b.ж") "a.Ж ab.ж|")
       ;; A small р matches р and Р. It must not match Ѡ, which has the first byte of р and the last byte of Р.
       ("|РѠр" (typed-search "рр") "|РѠр")
       ("|a foo Foo" (typed-search "Foo") "a foo Foo|")
       ("a|b Éc" (zap-to-char 1 "é") "a|c"))
(check "in a regexp, capitals after a backslash do not count as capitals" '(nil t t nil t)
       (mapcar (lambda (row) (apply 'has-capitals-p row))
               '(("\\Wя" t) ("\\WЯ" t) ("\\\\W" t) ("a" nil) ("\\Delta" nil))))

(edits "letters in keyboard macros are not keys with Meta"
       ("|Ёж ёж" (type-keys "\C-sёж\r!") "Ёж!| ёж")
       ("ёж Ёж|" (type-keys "\C-rёж\r!") "ёж !|Ёж")        ; typing ж only extends the match
       ("ab ab|" (type-keys "\C-u\C-rab\r!") "ab !|ab")
       ("|" (type-keys "Málaga; señor — \M-b!") "Málaga; !|señor — ")
       ("a|b" (type-keys "\C-u3é\C-u2€x") "aééé€€x|b")
       ("|abc" (let ((overwrite-mode t)) (type-keys "é́ж")) "é́ж|c")
       ("a|ècd" (let ((overwrite-mode t)) (type-keys "\C-u2é")) "aéé|d")
       ("a|\t" (let ((overwrite-mode t)) (type-keys "é")) "aé|\t")
       ("a|bc" (let ((overwrite-mode t)) (set-mark 3) (type-keys "é") (goto-char (mark t)) (insert "-")) "a-|éc")
       ("|é́b" (let ((overwrite-mode t)) (type-keys "x")) "x|b")
       ("|éb" (let ((overwrite-mode 'overwrite-mode-binary)) (type-keys "x")) "x|\251b")
       ("|" (progn (global-set-key "\C-cg" 'global-set-key)
                   (condition-case problem (type-keys "\C-cg\eä") (error (insert (cadr problem)))))
        "Letters outside of ASCII cannot run commands|"))
(check "letters are counted" '("Region has 1 line, 4 characters" 4)
       (in-text "ёл\303a"
         (list (count-lines-region 1 (point-max)) (count-letters 1 (point-max)))))

(edits "a replacement gets the case of the replaced text"
       ("|Привет ПРИВЕТ привет" (replace-string "привет" "пока") "Пока ПОКА пока|")
       ("|ёлка Ёлка" (replace-string "Ёлка" "ель") "ёлка ель|")
       ("|Ж" (replace-string "ж" "да") "ДА|")
       ("|«Été» x" (replace-string "été" "über") "«Über|» x")
       ("|Don’t" (replace-string "don’t" "won’t") "Won’t|")
       ("|été x" (replace-regexp "\\(.\\)t\\(.\\)" "\\u\\1-\\U\\2") "É-É| x"))

(edits "case"
       ("|été ёлка" (upcase-word 2) "ÉTÉ ЁЛКА|")
       ("|ÜBER" (downcase-region 1 (point-max)) "|über")
       ("|«école» ЭТО" (capitalize-word 2) "«École» Это|")
       ("|‘l’été’ don’t" (capitalize-region 1 (point-max)) "|‘L’été’ Don’t")
       ("|‘Η ΣΟΦΊΑΣ’" (capitalize-region 1 (point-max)) "|‘Η Σοφίας’")
       ("|კაცი ᲙᲐᲪᲘ" (capitalize-region 1 (point-max)) "|კაცი კაცი")
       ("|Man კაცი ᲙᲐᲪᲘ" (progn (replace-string "man" "ქალი") (goto-char 1) (replace-string "კაცი" "x")) "ქალი x X|")
       ("|ΘΆΛΑΣΣΑ" (downcase-region 1 11) "|θάλασΣΑ")
       ("ΤΗΣ ΘΆΛΑΣ|ΣΑΣ Σ" (progn (insert "-") (delete-char -1) (downcase-region 1 (point-max))) "της θάλασ|σας σ")
       ("|İıſßẞŉ" (progn (upcase-region 1 (point-max)) (downcase-region 1 (point-max))) "|İıſßẞŉ")
       ("|абв" (progn (goto-char 4) (insert "-") (delete-char -1) (upcase-region 1 7)) "А\320|\221В")) ; the gap is inside a letter

(edits "words"
       ("|“hello” – yes" (forward-word 1) "“hello|” – yes")
       ("“hello|” – yes" (forward-word 1) "“hello” – yes|")
       ("left…and|" (backward-word 1) "left…|and")
       ("|‘don’t’" (forward-word 1) "‘don’t|’")
       ("l’été’|" (backward-word 1) "|l’été’")
       ("«да|»" (backward-kill-word 1) "«|»")
       ("один| «два»" (transpose-words 1) "два «один|»")
       ("|е́да 漢字。かな" (forward-word 2) "е́да 漢字|。かな"))
(load (expand-file-name "../library/mouse.el" (car load-path)) nil t) ; an editor without X has not loaded it
(check "a double click selects a word without the punctuation around it" '((3 . 7) (7 . 9) (13 . 18))
       (in-text "«да»… i’m b"
         (mapcar (lambda (place) (mouse-unit place 2)) '(3 7 17))))

(define-global-abbrev "ГМ" "«доброе» утро")
(edits "expansions get the case of the typed abbreviations"
       ("гм|" (expand-abbrev) "«доброе» утро|")
       ("Гм|" (expand-abbrev) "«Доброе» утро|")
       ("«ГМ|" (expand-abbrev) "««Доброе» Утро|"))
(edits "a newline expands an abbreviation that has only punctuation after it"
       ("«гм»|" (progn (abbrev-mode 1) (newline)) "««доброе» утро»\n|")
       ("гм «|" (progn (abbrev-mode 1) (newline)) "гм «\n|"))
(define-global-abbrev "ГМ" "")

(check "completion can ignore case" '("Привет" "при")
       (let ((completion-ignore-case t))
         (list (try-completion "пр" '(("Привет"))) (try-completion "пр" '(("приВет") ("Присказка"))))))

(check "the end of a window's text is the beginning of a letter" t
       (in-text (apply 'concat (make-list 4000 "€"))
         (set-window-buffer (selected-window) (current-buffer))
         (set-window-start (selected-window) 1)
         (let ((end (window-end nil t)))
           (and (< end (point-max)) (= end (letter-beginning end))))))
