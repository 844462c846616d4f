;; Major modes: indentation, definitions, filling, colours.

;; ---- Indentation

(defun indented (mode text)
  "Remove the indentation of TEXT and let MODE indent it again. Return t if the result is TEXT, else the result."
  (let* ((bare (after-edit text '(while (re-search-forward "^[ \t]+" nil t) (replace-match "")) 'fundamental-mode))
         (result (after-edit bare
                             '(progn (setq indent-tabs-mode nil) (indent-region 1 (point-max)) (goto-char 1))
                             mode)))
    (or (string= result (concat "|" text)) result)))

(check "Lisp code is indented" t
       (indented 'lisp-mode "(defun f (x)
  (let ((a 1)
        (b 2))
    (if a
        b
      (foo 1
           2))
    (save-window-excursion
      (progn (a)
             (b)))))
"))
(check "the text of C++ raw strings stays, and the code after them is indented" t
       (let ((code "int f()
{
    auto shader = R\"(
void main() {
    gl(\"x\", \"color\";
}
)\";
    if (shader) {
        g(u8R\"json({
  \"a\": [1, \")\"
})json\", 1);
        h(PRIuPTR\"(ERROR\"); // R\"(
    }
    return 0;
}

auto script = R\"##(
def f(x):
    return \"x\"
)##\";
"))
         (or (string= (concat "|" code)
                      (after-edit code '(progn (setq indent-tabs-mode nil) (indent-region 1 (point-max)) (goto-char 1)) 'c-mode))
             code)))
(check "C code is indented" '(t t t t t t)
       (list
        (indented 'c-mode "struct {
    int a;
} names[] = {
    {1}, // one
};
int f(int a,
      int b)
{
    int c[] = {1, 2,
               3};
    d = (struct e) {
        .f = \"one\"
            \"two\",
        .g = 3,
    };
    if (a)
        return b;
    for (;;)
        if (a && // don't
            b) {
            g(
                a);
        } else if (b)
            g(b,
              a);
    h(\"ERROR\",f(1));
    switch (a) {
    case 1:
        b = \"{\";
    }
    for (;;)
    {
        a = b +
            c;
    }
}
")
        (indented 'c-mode "void f()
{
    // a comment, and
    a();
#ifdef X
    b(10'000); // trailing, too
    c();
#endif
    d('\"', '\\'');
}
#error don't
void g() {
    e();
}
")
        (indented 'c-mode "void f()
{
    /* first
       second
     */
    a();
    /*
     * third
     */
    b(); /* fourth
          * fifth */
}
")
        (indented 'c-mode "int a, b,
    *c;
const char *usage =
    \"one\"
    \"two\";
int flags = D +
    E;
enum x {
    d = 1, // one, two
    e,
};
char *names[] = {
    \"one\"
    \"two\",
    \"three\",
};
f::f(int a)
    : b(a), c{1},
      // fourth
      d(2)
{
    std::map<int, int> *x = 0,
        *y;
    if (a)
        for (;;)
            if (b)
                c();
            else if (d) {
                e();
            } else
                f();
#if 1
    else
        g();
#endif
    h = 1,
        i(),
        j();
}
struct g
    : e,
      f
{
    g()
        : b(1),
          c(2)
    {
    }
    enum : int {
        k,
    };
    int h,
        i;
};
")
        (indented 'c-mode "enum color {
    RED API_DEPRECATED = 1,
    GREEN = 2
};
int a,
    b;
Shape::Shape(int a,
             int b)
    : Base(a),
      width(b) {
    init();
}
Shape::Shape()
    : Base(1)
    , width{2} {
    init();
}
int Shape::area(int a,
                int b) const {
    return a;
}
template <class T>
class Square
    : public Shape,
      private T {
    Square()
        : Shape(1) {
        init();
    }
};
")
        (indented 'c-mode "namespace x {
int f() {
    return 1;
}
int g() {
    return 2;
}
}
")))
(check "lines that end in CR and LF are indented" t
       (indented 'c-mode (mapconcat 'identity
                                    '("int f(int a,"
                                      "      int b)"
                                      "{"
                                      "    if (a)"
                                      "        b();"
                                      ""
                                      "    /*"
                                      "     * c"
                                      "     */"
                                      "    c("
                                      "        a);"
                                      "}"
                                      "")
                                    "\r\n")))
(edits "definitions in a namespace line up with the first one"
       ("namespace x {\n  int f() {\n  }\nint g()|;" (c-indent-line) "namespace x {\n  int f() {\n  }\n  int g()|;" c-mode)
       ("namespace x {\n\n  int a;\nint b;|" (indent-region 1 (point-max)) "namespace x {\n\n  int a;\n  int b;|" c-mode)
       ("namespace x {\n  int a;\n} // x\n\n  int b;\n  int c;|" (indent-region 1 (point-max))
        "namespace x {\n  int a;\n} // x\n\nint b;\nint c;|" c-mode))
(check "thousands of macros and rows of a table are indented" t
       (let ((macros (make-list 1000 "/* a */\n#define A 1\n#define B 2\n"))
             (rows (make-list 5000 "    1000,\n")))
         (indented 'c-mode (apply 'concat "int table[] = {\n" (append rows '("};\n") macros)))))
(defun type-lines (&rest lines)
  (dolist (line lines)
    (call-interactively (key-binding "\C-j"))
    (insert line)))
(edits "code is indented while it is typed"
       ("void f()\n{\n    if (a)|" (type-lines "{" "case 1:" "b();" "#endif" "c();")
        "void f()\n{\n    if (a)\n    {\n    case 1:\n        b();\n#endif\n        c();|" c-mode)
       ("f(a)) {|" (type-lines "b();") "f(a)) {\n    b();|" c-mode)
       ("void f()\n{\n|a();" (progn (save-restriction (narrow-to-region (point) (point-max)) (c-indent-line)) (c-indent-line))
        "void f()\n{\n    |a();" c-mode)
       ("void f()\n{\n    a();\n        b();|" (type-lines "c();") "void f()\n{\n    a();\n        b();\n    c();|" c-mode)
       ("void f()\n{\n    if (a)\n        if (b)|" (type-lines "c();" "else" "d();")
        "void f()\n{\n    if (a)\n        if (b)\n            c();\n        else\n            d();|" c-mode)
       ("struct a {|" (type-lines "template <class b> // c" "void d(b);" "[[noreturn]]" "void e();")
        "struct a {\n    template <class b> // c\n    void d(b);\n    [[noreturn]]\n    void e();|" c-mode)
       ("struct a {\n    int b;|" (type-lines "/// c" "int d;") "struct a {\n    int b;\n    /// c\n    int d;|" c-mode)
       ("/*|" (type-lines " * a" " */" "int b;") "/*\n * a\n */\nint b;|" c-mode)
       ("void f()\n{\n    int a = b|" (type-lines "+ c" "+ d;" "list_for_each(e, g)" "h();" "i();")
        "void f()\n{\n    int a = b\n        + c\n        + d;\n    list_for_each(e, g)\n        h();\n    i();|" c-mode)
       ("void f()\n{\n    if (a)\n      {|" (type-lines "b();") "void f()\n{\n    if (a)\n      {\n          b();|" c-mode)
       ("#define a \\|" (type-lines "do { \\" "b(); \\" "c(); \\")
        "#define a \\\n    do { \\\n        b(); \\\n        c(); \\|" c-mode)
       ("do {|" (type-lines "int a," "b;") "do {\n    int a,\n        b;|" c-mode)
       ("BEGIN_DECLS|" (type-lines "/* a */" "int b;") "BEGIN_DECLS\n/* a */\nint b;|" c-mode))
(edits "JavaScript is indented while it is typed"
       ("a = {|" (type-lines "b: {" "c: 1," "default: 2," "d: [" "{" "e: 3," "f: 4")
        "a = {\n    b: {\n        c: 1,\n        default: 2,\n        d: [\n            {\n                e: 3,\n                f: 4|"
        c-mode)
       ("export default {|" (type-lines "a: 1," "b") "export default {\n    a: 1,\n    b|" c-mode)
       ("{|" (type-lines "if (a) return b" "c++" "d = e" ".f()" "for (g of h)" "i()" "j = () => {" "k") ; no semicolons
        "{\n    if (a) return b\n    c++\n    d = e\n        .f()\n    for (g of h)\n        i()\n    j = () => {\n        k|" c-mode)
       ("a|" (type-lines ".b();" "c") "a\n    .b();\nc|" c-mode)
       ("a = {|" (type-lines "b: c" ".d()," "e: {" "f") "a = {\n    b: c\n        .d(),\n    e: {\n        f|" c-mode)
       ("a\n    .b()\n|// c\n    .d();\n" (c-indent-line) "a\n    .b()\n    |// c\n    .d();\n" c-mode))
(edits "a closing brace is indented when it is typed"
       ("{\n    {\n|" (let ((last-command-char ?})) (c-electric-brace 1)) "{\n    {\n    }|" c-mode)
       ("#define a \\\n    { \\\n        if (b) \\\n            c; \\\n|" (let ((last-command-char ?})) (c-electric-brace 1))
        "#define a \\\n    { \\\n        if (b) \\\n            c; \\\n    }|" c-mode))
(edits "indentation of texts"
       ("  foo bar|" (newline-and-indent) "  foo bar\n  |" text-mode)
       ("  foo bar\nbaz\n|" (progn (indent-region 1 (point-max)) (newline-and-indent)) "  foo bar\nbaz\n\n|" text-mode)
       ("foo bar\n|" (call-interactively (key-binding "\t")) "foo bar\n    |" text-mode)
       ("foo bar\nab|" (call-interactively (key-binding "\t")) "foo bar\nab\t|" text-mode)
       ("if a:\n    b|" (progn (indent-region 1 (point-max)) (newline-and-indent)) "if a:\n    b\n    |")
       ("if a:\n    b|" (call-interactively (key-binding "\t")) "if a:\n    b\t|")
       ("if a:\n    |" (call-interactively (key-binding "\t")) "if a:\n        |")
       ("+\ta\n |" (call-interactively (key-binding "\t")) "+\ta\n \t|") ; a patch
       ("all:\n|" (call-interactively (key-binding "\t")) "all:\n\t|")
       ("all:\n|" (let ((buffer-file-name "a.yml")) (call-interactively (key-binding "\t"))) "all:\n    |")
       ("if a:\n\tb\n|" (let ((buffer-file-name "a.py")) (call-interactively (key-binding "\t"))) "if a:\n\tb\n\t|")
       ("|a\n\n  b" (indent-region 1 (point-max) 1) "| a\n\n b")
       ("        a|" (newline-and-indent) "        a\n        |")
       ("\ta|" (let (indent-tabs-mode) (newline-and-indent)) "\ta\n\t|")
       ("|a:\n  b: c\n" (let ((indent-tabs-mode t)) (indent-rigidly 1 (point-max) 8)) "|        a:\n          b: c\n")
       ("  a: bcd |ef" (let ((indent-tabs-mode t)) (split-line)) "  a: bcd |\n         ef")
       ("a:\n|b" (let ((indent-tabs-mode t)) (indent-rigidly (point) (point-max) 8)) "a:\n|\tb")
       ("\ta\n    b\n|c" (let (indent-tabs-mode) (indent-rigidly (point) (point-max) 8)) "\ta\n    b\n|\tc")
       ("double f(int a,|" (let ((indent-tabs-mode t)) (newline-and-indent)) "double f(int a,\n         |" c-mode)
       ("double f(int a,|" (let ((indent-tabs-mode t) (c-basic-offset 8)) (newline-and-indent)) "double f(int a,\n\t |" c-mode))

(edits "C code is indented like the text before it"
       ("    int a()\n    {\n        b;\n    }\n|" (indent-region 1 (point-max)) "int a()\n{\n    b;\n}\n|" c-mode)
       ("int a()\n{\n  b;\n    c;\n}\n|" (indent-region 1 (point-max)) "int a()\n{\n  b;\n  c;\n}\n|" c-mode)
       ("|int a()\n{\n  b;\n}\n" ; a piece that was copied from its first letter
        (progn (insert "void c() {\n        if (d) {\n            e;\n        }\n    }\n") (indent-region 1 (point)))
        "void c() {\n  if (d) {\n    e;\n  }\n}\n|int a()\n{\n  b;\n}\n" c-mode)
       ("|" (progn (insert "int a()\n{\n  b;\n}\n") (indent-region 1 (point))) "int a()\n{\n  b;\n}\n|" c-mode)
       ("|" (progn (insert "if (a) {\n            b;\n        }") (type-lines "c;") (indent-region 1 (point)))
        "if (a) {\n    b;\n}\nc;|" c-mode)
       ("a(\n    b);\nif (c) {\n  d();|" (type-lines "e(" "f," ");" "g();") ; continued lines and blocks have their own widths
        "a(\n    b);\nif (c) {\n  d();\n  e(\n      f,\n  );\n  g();|" c-mode)
       ("a(b,\n  c,|" (type-lines "d)") "a(b,\n  c,\n  d)|" c-mode)
       ("a(b,\n  c +\n    d,|" (type-lines "e)") "a(b,\n  c +\n    d,\n  e)|" c-mode)
       ("{\n    a;\n}\n|" ; the first block gets another width, which then counts
        (progn (goto-char 3) (delete-char 2) (goto-char (point-max)) (type-lines "{" "b"))
        "{\n  a;\n}\n\n{\n  b|" c-mode)
       ("a\n  .b(c => {|" (type-lines "return {" "d," "e") "a\n  .b(c => {\n      return {\n          d,\n          e|" c-mode)
       ("switch (a) {\n    case 1:|\n        b;\n}\n" (c-newline-and-indent)
        "switch (a) {\n    case 1:\n        |\n        b;\n}\n" c-mode)
       ("switch (a)\n  {\n  case 1:\n    b ();\n  }\nswitch (c)\n  {\n|case 2:" (c-indent-line)
        "switch (a)\n  {\n  case 1:\n    b ();\n  }\nswitch (c)\n  {\n  |case 2:" c-mode)
       ("switch (a) {|" (type-lines "case 1:" "b;") "switch (a) {\ncase 1:\n    b;|" c-mode)
       ("int a =\n                        b;\nint c = d +|" (type-lines "e;")
        "int a =\n                        b;\nint c = d +\n    e;|" c-mode)
       ("a;\nb\n    .c()|" (c-newline-and-indent) "a;\nb\n    .c()\n    |" c-mode)
       ("class A {\n public:\n  int b;\n};\nclass C {|" (type-lines "private:" "int d;")
        "class A {\n public:\n  int b;\n};\nclass C {\n private:\n  int d;|" c-mode)
       ("class A {\n  public:|" (c-newline-and-indent) "class A {\n  public:\n    |" c-mode)
       ("int a()\n{\n\tif (b) {|" (c-newline-and-indent) "int a()\n{\n\tif (b) {\n\t\t|" c-mode)
       ("int a()\n{\n  b;\n}\nint c()\n{\n|d;" (save-restriction (narrow-to-region 18 (point-max)) (c-indent-line))
        "int a()\n{\n  b;\n}\nint c()\n{\n  |d;" c-mode)
       ("#!/usr/bin/node\n\"use strict\";\nclass A {\n  #b = 1;|" (progn (indent-region 1 (point-max)) (c-newline-and-indent))
        "#!/usr/bin/node\n\"use strict\";\nclass A {\n  #b = 1;\n  |" c-mode)
       ("class A {\n\n  a() {\n    switch (b) {\n      case 1:\n        c();\n        case 2:|" (c-newline-and-indent)
        "class A {\n\n  a() {\n    switch (b) {\n      case 1:\n        c();\n      case 2:\n        |" c-mode))

(edits "definitions"
       ("int f()\n{\n    a;\n}\n\nint g() {\n    if (b) {\n    }\n    |c;\n}\nd" (beginning-of-defun)
        "int f()\n{\n    a;\n}\n\n|int g() {\n    if (b) {\n    }\n    c;\n}\nd" c-mode)
       ("int f()\n{\n    a;\n}\n\nint g() {\n    if (|b) {\n    }\n    c;\n}\nd" (end-of-defun)
        "int f()\n{\n    a;\n}\n\nint g() {\n    if (b) {\n    }\n    c;\n}\n|d" c-mode)
       ("#include <x> // don't\n/* { */\nint a;\nint f(int b)\n{\n    |c;\n}\n" (c-beginning-of-function 1)
        "#include <x> // don't\n/* { */\nint a;\n|int f(int b)\n{\n    c;\n}\n" c-mode)
       ("int f()\n{\n}\n\n// g\nint g() {\n    |a;\n}\n" (c-beginning-of-function 2)
        "|int f()\n{\n}\n\n// g\nint g() {\n    a;\n}\n" c-mode)
       ("int f() {\n}\n\n|// g\nint g() {\n    a;\n}\n" (c-beginning-of-function 1)
        "|int f() {\n}\n\n// g\nint g() {\n    a;\n}\n" c-mode)
       ("int f() {\n}\n\nMACRO(a)\n|" (c-beginning-of-function 1) "|int f() {\n}\n\nMACRO(a)\n" c-mode)
       ("int f() {\n}\n\nint g()\n{\n    a(|" (c-beginning-of-function 1) "int f() {\n}\n\n|int g()\n{\n    a(" c-mode)
       ("namespace x {\n|int a;\n// b\n} // namespace x\nint f() {\n}\n" (end-of-defun)
        "namespace x {\nint a;\n// b\n} // namespace x\n|int f() {\n}\n" c-mode)
       ("(a\n b)\n(c\n |d)\n" (beginning-of-defun) "(a\n b)\n|(c\n d)\n" lisp-mode)
       ("(a\n |b)\n(c\n d)\n" (end-of-defun 2) "(a\n b)\n(c\n d)\n|" lisp-mode))

;; ---- Filling

(defconst address "http://example.org/0123456789")
(defun filled (mode text) (after-edit text '(progn (setq fill-column 20) (fill-paragraph)) mode))

(check "a paragraph is filled, and nothing else"
       '("a b c|\n\nd\ne\n"
         "  one two three four\nfive| six\n\nseven\neight\n"
         "one two\n|")
       (mapcar (lambda (text) (filled 'text-mode text))
               '("a b\nc|\n\nd\ne\n"
                 "  one two three four five|\nsix\n\nseven\neight\n"
                 "one\ntwo\n|")))
(check "page breaks stay where they are" '("a|\n\f\nb c\n" "a\n\f|\nb c\n" "a b\n\fc d|\n")
       (list (after-edit "a|\n\f\nb\nc\n" '(fill-region 1 (point-max)) 'text-mode)
             (filled 'text-mode "a\n\f|\nb\nc\n")
             (after-edit "a\nb\n\fc\nd|\n" '(fill-region 1 (point-max)) 'text-mode)))
(check "quotations and items of lists are paragraphs of their own"
       '("one\n> one two three four|\n> five\n"
         "> one\n> > two three|\n> four\n"
         "Points:\n1.  one two three\n    four|\n2.\n")
       (mapcar (lambda (text) (filled 'text-mode text))
               '("one\n> one two three four| five\n"
                 "> one\n> > two\n> > three|\n> four\n"
                 "Points:\n1.  one two three four|\n2.\n")))
(check "rows of tables and borders of code blocks stay apart" "|a b\n| c | d |\n| e | f |\n```\ng\n```\nh i\n"
       (after-edit "|a\nb\n| c | d |\n| e | f |\n```\ng\n```\nh\ni\n" '(fill-region 1 (point-max)) 'text-mode))
(check "after filling, point is still between the same words"
       '("one two three four.  |\n" "one |two" "one two three four\n|five")
       (mapcar (lambda (text) (filled 'text-mode text))
               '("one two three four.  |\n" "one |\ntwo" "one two three four |\nfive")))
(check "words that are longer than a line get their own line, but stay after the mark of an item"
       (list (concat "See|\n" address "\nfor more\n") (concat "- " address "\n  |for more\n") (concat "See|\n" address))
       (list (filled 'text-mode (concat "See| " address " for\nmore\n"))
             (filled 'text-mode (concat "- " address " |for more\n"))
             (filled 'text-mode (concat "See|\n" address))))
(check "in program modes, the comment around point is filled"
       '("a;\n  // one two three|\n  // four five six\n  b;\n"
         "//! one two three|\n//! four five six\n// seven\n"
         "// one\n// - two three| four\n//   five\n// @a six\n"
         "a;\n/* one two three|\n   four five */\nb;\n"
         "/*\n * one two three|\n * four five\n */\n"
         "/* one two\n   three| *x */\n"
         "#define a \\\n    /* b| \\\n     * c */ \\\n    d\n" ; the lines of a macro stay
         ";;; A\n;; one two three| four\n;; five\n(b\n c)\n"
         "a;|\nb;\n")
       (list (filled 'c-mode "a;\n  // one two three| four\n  // five six\n  b;\n")
             (filled 'c-mode "//! one two three| four\n//! five six\n// seven\n")
             (filled 'c-mode "// one\n// - two three| four five\n// @a six\n")
             (filled 'c-mode "a;\n/* one two three| four five */\nb;\n")
             (filled 'c-mode "/*\n * one two three| four five\n */\n")
             (filled 'c-mode "/* one two three| *x */\n")
             (filled 'c-mode "#define a \\\n    /* b| \\\n     * c */ \\\n    d\n")
             (let ((default-fill-column 22)) (after-edit ";;; A\n;; one two three| four five\n(b\n c)\n" '(progn (setq fill-column 21) (fill-paragraph)) 'lisp-mode))
             (filled 'c-mode "a;|\nb;\n")))
(check "comments of scripts are filled, but not commands and the first line"
       '("#!/bin/sh\n# one| two\nls\n" "#!/bin/sh\nl|s\n" "# one\n#\nl|s\n")
       (mapcar (lambda (text) (filled 'fundamental-mode text))
               '("#!/bin/sh\n# one|\n# two\nls\n" "#!/bin/sh\nl|s\n" "# one\n#\nl|s\n")))
(check "no text is joined to a comment of TeX" "a b\nc % d\ne f\n% g\n50\\% h \\\\\ni \\\\% j\nk|\n"
       (after-edit "a\nb\nc % d\ne\nf\n% g\n50\\%\nh \\\\\ni \\\\% j\nk|\n"
                   '(let ((buffer-file-name "/x.tex")) (fill-region 1 (point-max)))
                   'fundamental-mode))
(check "a region may have several paragraphs" "|a b\n\nc d\n"
       (after-edit "a\nb\n\nc\nd\n" '(progn (fill-region 1 (point-max)) (goto-char 1)) 'text-mode))
(check "lines are broken while they are typed"
       (list (concat "one two three four\n" address "\nfive six seven eight\nnine |")
             "one two three fours.\nNext |"
             "one two three fours.\nNext |"
             "// one two three\n// four |")
       (let ((typed (lambda (text mode)
                      (after-edit "" (list 'progn '(setq fill-column 20) '(auto-fill-mode 1)
                                           (list 'mapc '(lambda (character)
                                                          (setq last-command-char character)
                                                          (if (eq character 127)
                                                              (delete-char -1)
                                                            (self-insert-command 1)))
                                                 text))
                                  mode))))
         (list (funcall typed (concat "one two three four " address " five six seven eight nine ") 'text-mode)
               (funcall typed "one two three fours.  Next " 'text-mode)
               (funcall typed "one two three fours.  \177Next " 'text-mode) ; types one blank too many, and deletes it
               (funcall typed "// one two three four " 'c-mode))))

;; ---- Modes

(check "a mode's hook can override its settings, and the next mode removes its faces"
       '(mine nil nil)
       (let ((c-mode-hook '(lambda () (setq indent-line-function 'mine) (font-lock-mode 1))) result)
         (after-edit "if (1)" '(progn (push indent-line-function result)
                                      (c-mode)
                                      (kill-all-local-variables) ; the next mode starts with this
                                      (push font-lock-mode result)
                                      (push (get-text-property 1 'face) result))
                     'c-mode)
         (nreverse result)))

(check "a new major mode keeps the earlier marks" '(1)
       (let (marks)
         (after-edit "ab" '(progn (push-mark 1 t) (push-mark 2 t) (text-mode) (setq marks (mapcar 'marker-position mark-ring)))
                     'fundamental-mode)
         marks))

(check "a minor mode can be a hook" 'do-auto-fill
       (let ((text-mode-hook 'auto-fill-mode) result)
         (after-edit "" '(setq result auto-fill-function) 'text-mode)
         result))

(defun faces-at (&rest places)
  (mapcar (lambda (place)
            (let ((face (get-text-property place 'face)))
              (if face (intern (substring (symbol-name face) 10 -5)))))
          places))
(check "comments, strings and keywords have faces, which changes update"
       '((keyword comment string) (nil nil comment))
       (let (faces)
         (after-edit "if /* x */ \"y\""
                     '(progn
                        (font-lock-mode 1)
                        (push (faces-at 1 6 13) faces)
                        (goto-char 1)
                        (insert "a*/ /*")
                        (delete-region 4 7)
                        (run-hooks 'pre-idle-hook)
                        (push (faces-at 1 6 13) faces))
                     'c-mode)
         (nreverse faces)))
(check "a keyword within a name or in capitals gets no face"
       '(keyword nil nil function-name keyword keyword nil)
       (let (faces)
         (after-edit "if if_1 an_if\nint new_if (if=static_cast< INT"
                     '(progn (font-lock-mode 1) (setq faces (faces-at 1 4 12 19 27 30 43)))
                     'c-mode)
         faces))
(check "an inserted quote exchanges strings and code in the rest of a long line"
       '((nil string nil string) (string nil string nil))
       (let (faces)
         (after-edit ""
                     '(progn
                        (insert (apply 'concat (make-list 1000 "a 'b'; ")))
                        (font-lock-mode 1)
                        (push (faces-at 1 4 6994 6997) faces)
                        (goto-char 1)
                        (insert "'")
                        (run-hooks 'pre-idle-hook)
                        (push (faces-at 2 5 6995 6998) faces))
                     'c-mode)
         (nreverse faces)))
(defun colours-after (form)
  "One letter for each character of the text of c-mode that FORM has changed: c in comments, s in strings."
  (let (letters)
    (after-edit "// x\n\ny(1);\n" (list 'progn '(font-lock-mode 1) form '(run-hooks 'pre-idle-hook)
                                       '(setq letters (mapconcat (lambda (face) (substring (symbol-name face) 0 1))
                                                                 (apply 'faces-at (numbers 1 (1- (point-max)))) "")))
                'c-mode)
    letters))
(defun numbers (from to) (if (<= from to) (cons from (numbers (1+ from) to))))
(check "text that becomes part of a comment, or leaves one, gets new faces"
       '("cccccccccccc" "cccccnnnnnnnnnn" "nnnnnnnnnn" "ccccccccccccccc" "ccccccccccccnn")
       (mapcar 'colours-after
               '((progn (goto-char 2) (delete-char 1) (insert "*"))
                 (progn (goto-char 2) (delete-char 1) (insert "* */"))
                 (delete-region 1 3)
                 (progn (run-hooks 'pre-idle-hook) (goto-char 1) (insert "/*\n"))
                 (progn (erase-buffer) (insert "a /* \\\n b\n}\n") (run-hooks 'pre-idle-hook) (goto-char 1) (insert "//")))))
(check "after a comment ends, so do the faces below it, also behind other comments" '(comment nil)
       (let (faces)
         (after-edit (apply 'concat "a;\nb;\nc;\n" (make-list 20 "// d\ne;\n"))
                     '(progn
                        (font-lock-mode 1)
                        (mapc (lambda (delimiter)
                                (goto-char (if faces 6 1))
                                (insert delimiter)
                                (run-hooks 'pre-idle-hook)
                                (setq faces (nconc faces (faces-at (- (point-max) 3)))))
                              '("/*" "*/")))
                     'c-mode)
         faces))
(check "faces are right where a string begins at the end of an earlier one" '((nil string) (nil string))
       (mapcar (lambda (case)
                 (let (faces)
                   (after-edit (car case)
                               '(progn
                                  (font-lock-mode 1)
                                  (run-hooks 'pre-idle-hook)
                                  (goto-char 1)
                                  (insert (nth 1 case))
                                  (run-hooks 'pre-idle-hook)
                                  (setq faces (apply 'faces-at (nth 2 case))))
                               'lisp-mode)
                   faces))
               '(("a \"\n?\"y\"\n" ";" (7 8)) ("\"x\n\"y\"\n" "\"" (3 6)))))
(check "a comment after the end of a definition may have several lines" '(block-comment nil)
       (mapcar (lambda (text)
                 (let (context)
                   (after-edit text '(progn (goto-char 15) (setq context (buffer-syntactic-context))) 'c-mode)
                   context))
               '("{\n} /* a\nif b */\n" "{\n} /* a */\nif b\n")))
(check "changes after an unfinished comment are part of it" '("ccccccccccc" "kknnnnnnnnn")
       (let (colours)
         (after-edit "f()\n{\n}\n\n/*\ng()\n{\n}\n\nh()\n{\n    if (a) b;\n}\n"
                     '(progn
                        (font-lock-mode 1)
                        (run-hooks 'pre-idle-hook)
                        (mapc (lambda (form)
                                ;; The syntax cache holds one buffer. This call removes the current buffer from it.
                                (buffer-syntactic-context (get-buffer "*scratch*"))
                                (goto-char (point-max))
                                (search-backward "if")
                                (eval form)
                                (run-hooks 'pre-idle-hook)
                                (goto-char (point-max))
                                (search-backward "if")
                                (push (mapconcat (lambda (face) (substring (symbol-name face) 0 1))
                                                 (apply 'faces-at (numbers (point) (+ (point) 10))) "")
                                      colours))
                              '((progn (forward-char 5) (insert "x"))
                                (insert "*/ "))))
                     'c-mode)
         (nreverse colours)))
