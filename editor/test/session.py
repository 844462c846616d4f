"""A user at the editor's terminal, for tests: keys are typed, and texts expected on the screen."""

import os

from collection import PATIENCE, FolderTest, program
from screen import Terminal


class SessionTest(FolderTest):
    def setUp(self):
        super().setUp()
        # Nobody's init file, and no display.
        self.environment = {"HOME": self.folder, "DISPLAY": ""}

    def start(self, *arguments, rows=12):
        self.terminal = Terminal([program("tessel-tty"), *arguments], rows=rows,
                                 environment=self.environment)
        self.addCleanup(self.terminal.close)
        self.expect("--")  # until the modeline is there, the terminal itself shows what is typed

    def expect(self, *texts):
        self.terminal.expect(*texts)

    def type(self, keys, *texts):
        self.terminal.type(keys)
        self.expect(*texts)

    def content(self, path):
        with open(path) as file:
            return file.read()

    def wait_for_end(self):
        """Return the status that the editor ends with."""
        self.terminal.screen.show = lambda character: None  # a backtrace may hold any
        while self.terminal.read(PATIENCE):
            pass
        self.terminal.status = True
        return os.waitpid(self.terminal.pid, 0)[1]
