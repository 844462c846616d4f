"""Compiled files, and documentation that the editor reads from files only when it is needed."""

import os
import subprocess

from collection import FolderTest, run

EDITOR = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
LIBRARY = os.path.join(EDITOR, "library", "")

SOURCE = r'''
;; A comment; (not a form
(defvar option 5 "*An option.")
(defconst tenth 0.1 "With ^A, ^_ and ^@: \001 \037 \000.")
(setq exact (list 0.30000000000000004 '(1.1 . 1e100) "\n\000\377\"\\" 'a\ b '\.5 ?\C-a [x (y)]))
(defmacro double (form) "Do it twice." (list 'progn form form))
(defun count-up (n &optional list)
  "Documentation of count-up."
  (interactive "p")
  (dolist (x list) (condition-case nil (car x) (error (double (setq n (1+ n))))))
  n)
(defmacro with-shared (&rest body)
  (let ((new (make-symbol "new")))
    (list 'let (list (list new 1)) (list 'catch ''x (cons 'progn body) (list 'setq new (list '+ new 1)) new) new)))
(progn (setq shared (with-shared 5)) (defun in-progn () (with-shared 6)))
(defmacro exchanged (a b)
  (let ((one (make-symbol "new")) (other (make-symbol "new")))
    `(let ((,one ,a) (,other ,b)) (funcall (lambda () (list ,other ,one))))))
(defun exchange () (exchanged 1 2))
(eval-when-compile (setq private (make-symbol "new")))
(defmacro set-private (value) (list 'setq private value))
(defmacro private () private)
(set-private 8)
(defun get-private () (private))
(if t (defun inside () 2))
(eval-when-compile (setq known 7))
(setq from-compiler (eval-when-compile known))
(fset 'also-count-up 'count-up)
'''

REPORT = r'''
(prin1 (list option (user-variable-p 'option) tenth exact (count-up 3 '(a b (c))) (car (symbol-function 'double))
             (documentation 'count-up) (documentation-property 'option 'variable-documentation)
             (documentation-property 'tenth 'variable-documentation) (documentation 'double)
             (and (commandp 'also-count-up) t) shared (in-progn) (exchange) (get-private) (funcall 'also-count-up 1)
             (and (memq 'inside (assoc file load-history)) t)))
'''


class CompiledFiles(FolderTest):
    def compile(self, *paths, before=""):
        driver = os.path.join(LIBRARY, "compile-library.el")
        if before:
            driver = self.write("driver.el", f'{before}\n(load "{driver}" nil t)')
        return run("tquill", "-batch", "-l", driver, *paths)

    def value(self, text):
        """Load the first files of the library, and return what the Lisp program TEXT prints."""
        path = self.write("run.el", f"""(setq purify-flag nil load-path '("{LIBRARY}"))
(mapcar '(lambda (file) (load file nil t)) '("messages" "control" "lists" "backquote"))\n""" + text)
        result = run("tquill", "-batch", "-l", path, cwd=self.folder)
        self.assertEqual(result.returncode, 0, result.stderr)
        return result.stdout

    def test_a_compiled_file_does_what_its_source_does(self):
        path = self.write("source.el", SOURCE)
        self.assertEqual(self.compile(path).returncode, 0)
        values = [self.value(f"""(setq known 7 file "{path}{suffix}") (load file nil t t)""" + more + REPORT)
                  for suffix, more in (("", ""), ("c", ""),
                                       # This also loads the documentation, so the file can be deleted.
                                       ("c", "(setq load-force-doc-strings t) (load file nil t t) (delete-file file)"))]
        self.assertEqual(values, [values[0]] * 3)
        self.assertIn(b"Documentation of count-up.", values[0])

    def test_code_that_is_read_when_it_is_called(self):
        path = self.write("source.el", SOURCE)
        self.assertEqual(self.compile(path, before="(setq byte-compile-lazily t)").returncode, 0)
        self.assertEqual(self.value(f"""(load "{path}c" nil t t)
            (prin1 (list (consp (compiled-function-instructions (symbol-function 'count-up)))
                         (count-up 1 '(a)) (consp (compiled-function-instructions (symbol-function 'count-up)))
                         (documentation 'count-up)))"""), b'(t 3 nil "Documentation of count-up.")\n')

    def test_documentation_in_a_file_that_has_changed_since_it_was_loaded(self):
        paths = [self.write(name, f'(defun f () "{name}" 1)') for name in ("first.el", "second.el")]
        self.assertEqual(self.compile(*paths).returncode, 0)
        self.assertEqual(self.value(f"""(load "{paths[0]}c" nil t t)
            (prin1 (documentation 'f))
            (rename-file "{paths[1]}c" "{paths[0]}c" t)
            (prin1 (condition-case problem (documentation 'f) (error (nth 1 problem))))""").decode(),
                         '"first.el""\\"%sc\\" has changed since it was loaded"\n' % paths[0])

    def test_a_macro_that_is_loaded_when_it_is_called(self):
        macros = self.write("macros.el", "(defmacro twice (form) (list 'progn form form))")
        path = self.write("source.el", f"""(autoload 'twice "{macros}" nil nil 'macro)
            (defun add-two (n) (twice (setq n (1+ n))))""")
        self.assertEqual(self.compile(path).returncode, 0)
        self.assertEqual(self.value(f"""(load "{path}c" nil t t) (prin1 (add-two 1))"""), b"3\n")

    def test_mistakes_are_reported_and_the_old_compiled_file_stays(self):
        for text, message in [
                ("\n\n(defun f (x)\n  (if x))\n(setq a)", b"in (defun f ...): too few arguments for `if'\n"),
                ("1\n(defmacro m () (car 5))\n(m)", b"3: in (m ...): Wrong type argument: listp, 5\n"),
                ("(progn\n", b"1: End of stream")]:
            path = self.write("wrong.el", text)
            self.write("wrong.elc", "(old)")
            result = self.compile(path)
            self.assertEqual(result.returncode, 1)
            self.assertIn(b"wrong.el:", result.stderr)
            self.assertIn(message, result.stderr)
            with open(path + "c") as old:
                self.assertEqual(old.read(), "(old)")
            self.assertEqual(sorted(os.listdir(self.folder)), ["wrong.el", "wrong.elc"])

    def test_documentation_file(self):
        tool = os.path.join(EDITOR, "tools", "make_documentation.py")
        source = self.write("primitives.cpp", """
// (car LIST)
// Return the first element.
// An empty
// LIST has none.
Lisp_Object car(Lisp_Object list);
constinit primitive table[] = {
    {"car", car},
    // (cdr &optional
    //  LIST)
    // Return the rest.
    {"cdr", cdr, required(0)},
};
constinit forwarded_variable variables[] = {
    // *How deep.
    {"print-level", print_level},
};
""")
        lisp = self.write("source.el", SOURCE)
        self.compile(lisp)
        os.makedirs(os.path.join(self.folder, "lib-src"))
        os.makedirs(os.path.join(self.folder, "build"))
        text = os.path.join(self.folder, "lib-src", "DOC")
        subprocess.run(["python3", tool, text, source, lisp + "c"], check=True)
        program = self.write("snarf.el", f"""(load "{lisp}c" nil t t)
(Snarf-documentation "DOC")
(setq doc-directory "{self.folder}/lib-src/")
(prin1 (mapcar 'documentation '(car cdr count-up double cons)))
(prin1 (mapcar '(lambda (v) (list (documentation-property v 'variable-documentation) (user-variable-p v)))
               '(print-level option tenth)))
(copy-file "{source}" "{text}" t) ; as when a newer editor is installed
(prin1 (condition-case problem (documentation 'car) (error (nth 1 problem))))""")
        result = run("tquill", "-batch", "-l", program, cwd=os.path.join(self.folder, "build"))
        self.assertEqual(result.stdout.decode("latin-1"),
                         '("Return the first element.\nAn empty\nLIST has none.\n\n(car LIST)" '
                         '"Return the rest.\n\n(cdr &optional LIST)" '
                         '"Documentation of count-up." "Do it twice." nil)'
                         '(("*How deep." t) ("*An option." t) ("With ^A, ^_ and ^@: \x01 \x1f \0." nil))'
                         '"\\"%s\\" has changed since it was loaded"\n' % text)

        bare = self.write("bare.cpp", """
// (cdr LIST)
// Return the
// rest.
constinit primitive table[] = {{"car", car}, {"cdr", cdr}};
""")
        result = subprocess.run(["python3", tool, text, bare], capture_output=True, text=True)
        self.assertEqual((result.returncode, result.stderr.splitlines()), (1, [
            f"{bare}: no documentation of `car'",
            "the documentation of `cdr' does not begin with a line that is a sentence"]))
