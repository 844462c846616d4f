"""What native code calls by name in the Lisp library must be there."""

import glob
import os
import re
import unittest

from collection import run

SOURCES = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..")
CALL = re.compile(r"\b(?:call_lisp\w*|follow_function_indirection|fboundp)\((?:\w+, *)?symbols\.(\w+)")
SYMBOL = re.compile(r'(\w+)\s*\{"([^"]+)"\}')
# A package may bring this one along; then it is called.
OPTIONAL = {"ad-activate"}


class NativeCalls(unittest.TestCase):
    def test_all_functions_exist(self):
        names = set()
        for path in glob.glob(os.path.join(SOURCES, "*", "*.cpp")):
            with open(path) as file:
                text = re.sub(r"\(\s+", "(", file.read())
            symbols = dict(SYMBOL.findall(text))
            names |= {symbols[name] for name in CALL.findall(text) if name in symbols}
        self.assertGreater(len(names), 60, "the sources call functions otherwise now")
        form = "(mapcar '(lambda (name) (if (fboundp name) nil (princ name) (terpri))) '(%s))"
        result = run("tessel", "-batch", "-eval", form % " ".join(sorted(names - OPTIONAL)))
        self.assertEqual((result.stdout, result.returncode), (b"", 0), result.stderr)


if __name__ == "__main__":
    unittest.main()
