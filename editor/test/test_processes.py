"""Programs that the editor runs, where signals or the place of the editor matter."""

import os
import shutil
import subprocess
import tempfile
import unittest

from collection import program

SHOW = '(prin1 (list data-directory doc-directory load-path (documentation (quote car))))'


class Processes(unittest.TestCase):
    def test_shared_files_are_found_next_to_the_program(self):
        share = os.path.join(os.path.dirname(os.path.dirname(program("tessel-tty"))), "share", "tessel")
        with tempfile.TemporaryDirectory() as folder:
            installed = os.path.join(folder, "bin", "tessel-tty")
            os.makedirs(os.path.join(folder, "bin"))
            os.makedirs(os.path.join(folder, "share", "tessel"))
            shutil.copy(program("tessel-tty"), installed)
            shutil.copy(os.path.join(share, "DOC"), os.path.join(folder, "share", "tessel"))
            os.symlink(installed, os.path.join(folder, "link"))
            place = os.path.join(os.path.realpath(folder), "share", "tessel") + "/"
            environment = {k: v for k, v in os.environ.items() if not k.startswith("QUILL")}
            for command in installed, os.path.join(folder, "link"):
                for data, expected in [({}, place), ({"QUILLDATA": "/usr"}, "/usr/"),
                                       ({"QUILLDATA": "/no/such"}, place)]:
                    shown = subprocess.run([command, "-batch", "-eval", SHOW], capture_output=True,
                                           env=environment | data, timeout=20).stdout.decode()
                    self.assertTrue(shown.startswith(f'("{expected}" "{place}" ("{place}lisp/") "Return '),
                                    shown)


if __name__ == "__main__":
    unittest.main()
