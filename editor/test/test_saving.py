"""What a failing write leaves behind."""

import os
import resource
import subprocess
import unittest

from collection import FolderTest, program


class FailingWrite(FolderTest):
    def run_with_small_files(self, form):
        """Evaluate FORM where no file can be larger than 8192 bytes."""
        script = self.write("test.el", "(setq purify-flag nil)\n" + form)
        limit = lambda: resource.setrlimit(resource.RLIMIT_FSIZE, (8192, 8192))
        # Python ignores the signal about the limit, and so does the child.
        return subprocess.run([program("tquill"), "-batch", "-l", script], cwd=self.folder,
                              preexec_fn=limit, restore_signals=False, capture_output=True, timeout=20)

    def test_the_old_text_stays(self):
        for form in ['(write-region-internal (make-string 100000 ?x) nil "old")',
                     '(copy-file "large" "old" t)']:
            self.write("old", "old text")
            self.write("large", "x" * 100000)
            result = self.run_with_small_files(form)
            self.assertEqual(result.returncode, 1)
            self.assertIn(b"File too large", result.stderr.replace(b"file", b"File"))
            with open(self.path("old")) as file:
                self.assertEqual(file.read(), "old text")
            self.assertEqual(sorted(os.listdir(self.folder)), ["large", "old", "test.el"])


if __name__ == "__main__":
    unittest.main()
