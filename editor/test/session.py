"""The base of tests that type keys in the editor on a terminal, and expect texts on the screen."""

import os
import re

from collection import PATIENCE, FolderTest, program
from screen import Terminal

NAMED = {"RET": "\r", "TAB": "\t", "SPC": " ", "DEL": "\x7f", "ESC": "\x1b"}
KEY = rf"(?:M-)?(?:C-\S|{'|'.join(NAMED)})|M-\S"
AFTER_PREFIX = r"(?<=C-[chx])(?: \S(?!\S))*"
KEYS = re.compile(rf" ?(?<!\S)(?:{KEY})(?!\S)(?:{AFTER_PREFIX})? ?")


def keys(text):
    """Return what the terminal sends for TEXT, such as "C-n M-d last C-e !", "C-x b my notes RET" or "M-: (+ 1 2) RET".
    TEXT contains names of keys, as in the help texts, and other characters, which are typed as they are. Blanks next to
    names of keys are not typed."""
    def sent(key):
        if key.startswith("M-"):
            return "\x1b" + sent(key[2:])
        return chr(ord(key[2]) & 0x1f) if key.startswith("C-") else NAMED.get(key, key)
    return KEYS.sub(lambda found: "".join(map(sent, found.group().split())), text).encode()


class SessionTest(FolderTest):
    def setUp(self):
        super().setUp()
        # No init file, and no display.
        self.environment = {"HOME": self.folder, "DISPLAY": ""}

    def start(self, *arguments, rows=12):
        self.terminal = Terminal([program("tessel-tty"), *arguments], rows=rows,
                                 environment=self.environment)
        self.addCleanup(self.terminal.close)
        self.expect("--")  # the modeline; the terminal would echo keys typed before it appears

    def expect(self, *texts):
        self.terminal.expect(*texts)

    def type(self, text, *texts):
        """Type TEXT, which is bytes or a string for `keys', and wait until the screen shows TEXTS."""
        self.terminal.type(keys(text) if isinstance(text, str) else text)
        self.expect(*texts)

    def content(self, path):
        with open(path) as file:
            return file.read()

    def wait_for_end(self):
        # Screen.show() would reject some characters of a backtrace.
        self.terminal.screen.show = lambda character: None
        while self.terminal.read(PATIENCE):
            pass
        self.terminal.ended = True
        return os.waitpid(self.terminal.pid, 0)[1]
