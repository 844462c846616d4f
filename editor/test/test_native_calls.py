"""All Lisp functions that native code calls by name must exist, and so must all documented functions and variables."""

import glob
import os
import re
import unittest

from collection import BIN, run

SOURCES = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..")
CALL = re.compile(r"\b(?:call_lisp\w*|follow_function_indirection|fboundp)\((?:\w+, *)?symbols\.(\w+)")
SYMBOL = re.compile(r'(\w+)\s*\{"([^"]+)"\}')
# Called only if a package defines it.
OPTIONAL = {"ad-activate"}


class NativeCalls(unittest.TestCase):
    def check_all(self, names, condition="(fboundp name)"):
        form = f"(mapcar '(lambda (name) (if {condition} nil (princ name) (terpri))) '({' '.join(sorted(names))}))"
        result = run("tessel", "-batch", "-l", "byte-compile-file", "-eval", form)
        self.assertEqual((result.stdout, result.returncode), (b"", 0), result.stderr)

    def test_all_functions_exist(self):
        names = set()
        for path in glob.glob(os.path.join(SOURCES, "*", "*.cpp")):
            with open(path) as file:
                text = re.sub(r"\(\s+", "(", file.read())
            symbols = dict(SYMBOL.findall(text))
            names |= {symbols[name] for name in CALL.findall(text) if name in symbols}
        self.assertGreater(len(names), 60, "CALL does not match the calls in the sources")
        self.check_all(names - OPTIONAL)

    def test_all_that_is_documented_exists(self):
        # If a step is missing in start_up_tables.hpp, its primitives or variables do not exist, but no error says so.
        with open(os.path.join(BIN, "..", "share", "tessel", "DOC"), encoding="latin-1") as file:
            text = file.read()
        functions, variables = (re.findall(f"\x1f{letter}(.*)", text) for letter in "FV")
        self.assertTrue("car" in functions and "features" in variables)
        self.check_all(functions)
        self.check_all(variables, "(or (boundp name) (built-in-variable-type name))")  # some have no value at first


if __name__ == "__main__":
    unittest.main()
