"""A terminal for tests. It runs a program, and keeps the contents of the screen.

It supports those escape sequences of xterm that the editor uses. All others are errors.
"""

import fcntl
import os
import pty
import re
import select
import struct
import termios
import unicodedata

from collection import wait_until

ESCAPE = re.compile(rb"\x1b\[([?>]?)([0-9;]*)([A-Za-z])|\x1b([=>])|\x1b\(([0B])")
BEGUN_ESCAPE = re.compile(rb"\x1b(\[[?>]?[0-9;]*)?(?=\x1b)")
LETTER = re.compile(rb"[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}|[\xf0-\xf4][\x80-\xbf]{3}")
PART_OF_LETTER = re.compile(rb"[\xc2-\xf4][\x80-\xbf]{0,2}\Z")


class Screen:
    def __init__(self, rows=24, columns=80):
        self.rows, self.columns = rows, columns
        self.clear()
        self.row = self.column = 0
        self.attributes = frozenset()
        self.modes = set()
        self.bells = self.wrapped = 0
        self.rest = b""
        self.misses_output = False  # if set, escape sequences can break off

    def clear(self):
        self.cells = [[(" ", frozenset())] * self.columns for _ in range(self.rows)]
        self.ends = [0] * self.rows  # for each row, the column after the last written cell

    def write(self, data):
        data = self.rest + data
        self.rest = b""
        at = 0
        while at < len(data):
            if data[at] == 0x1b:
                escape = ESCAPE.match(data, at)
                if not escape and self.misses_output and (begun := BEGUN_ESCAPE.match(data, at)):
                    at = begun.end()
                    continue
                if not escape:
                    if len(data) - at > 20:
                        raise ValueError(f"unknown escape {data[at:at + 20]!r}")
                    self.rest = data[at:]
                    return
                self.obey(escape)
                at = escape.end()
                continue
            letter = LETTER.match(data, at)
            if not letter and PART_OF_LETTER.match(data, at):
                self.rest = data[at:]
                return
            self.show(letter.group().decode() if letter else chr(data[at]))
            at = letter.end() if letter else at + 1

    def show(self, character):
        if character == "\r":
            self.column = 0
        elif character == "\n":
            if self.row == self.rows - 1:
                self.cells = self.cells[1:] + [[(" ", frozenset())] * self.columns]
                self.ends = self.ends[1:] + [0]
            self.row = min(self.row + 1, self.rows - 1)
        elif character == "\b":
            self.column = max(self.column - 1, 0)
        elif character == "\a":
            self.bells += 1
        elif unicodedata.combining(character):
            letter, attributes = self.cells[self.row][self.column - 1]
            self.cells[self.row][self.column - 1] = (letter + character, attributes)
        elif character >= " " and character != "\x7f":
            width = 2 if unicodedata.east_asian_width(character) in "WF" else 1
            if self.column + width > self.columns:
                self.wrapped += 1  # tests check that the editor does not cause this
                self.show("\r")
                self.show("\n")
            cells = self.cells[self.row]
            if cells[self.column][0] == "":  # overwriting half of a wide character removes it
                cells[self.column - 1] = (" ", cells[self.column - 1][1])
            for part in (character, "")[:width]:
                cells[self.column] = (part, self.attributes)
                self.column += 1
            self.ends[self.row] = max(self.ends[self.row], self.column)
            if self.column < self.columns and cells[self.column][0] == "":
                cells[self.column] = (" ", cells[self.column][1])
        elif character != "\0":  # \0 is padding
            raise ValueError(f"unknown character {character!r}")

    def obey(self, escape):
        private, numbers, command = (part.decode() if part else "" for part in escape.groups()[:3])
        numbers = [int(n or 0) for n in numbers.split(";")] if numbers else []
        first = numbers[0] if numbers else 0
        if private or not command:
            if command in "hl" and command:
                for number in numbers:
                    (self.modes.add if command == "h" else self.modes.discard)(number)
        elif command == "H":
            self.row = min(max(first, 1), self.rows) - 1
            self.column = min(max(numbers[1] if len(numbers) > 1 else 1, 1), self.columns) - 1
        elif command == "J" and first in (0, 2):
            start = (self.row, self.column) if first == 0 else (0, 0)
            for row in range(self.rows):
                for column in range(self.columns):
                    if (row, column) >= start:
                        self.clear_cell(row, column)
        elif command == "K" and first == 0:
            for column in range(self.column, self.columns):
                self.clear_cell(self.row, column)
        elif command == "m":
            for number in numbers or [0]:
                self.change_attribute(number)
        elif command not in "lht":
            raise ValueError(f"unknown escape {escape.group()!r}")

    def clear_cell(self, row, column):
        self.cells[row][column] = (" ", self.attributes)
        self.ends[row] = min(self.ends[row], column)

    def change_attribute(self, number):
        ends = {24: 4, 27: 7, 25: 5, 39: 3, 49: 40}
        if number == 0:
            self.attributes = frozenset()
        elif number in ends:
            self.attributes -= {a for a in self.attributes if a == ends[number] or a // 10 * 10 == ends[number] * 10}
        else:
            self.attributes |= {number}

    def line(self, row):
        return "".join(character for character, _ in self.cells[row]).rstrip()

    def copied_line(self, row):
        """Return what the mouse copies from a row: all cells up to the last one that was written."""
        return "".join(character for character, _ in self.cells[row][:self.ends[row]])

    def text(self):
        return "\n".join(self.line(row) for row in range(self.rows)).rstrip("\n")


class Terminal:
    """A program on its own terminal. Its standard error goes to the descriptor ERRORS, if that is given."""

    def __init__(self, command, rows=24, columns=80, environment=None, errors=None):
        self.screen = Screen(rows, columns)
        self.pid, self.descriptor = pty.fork()
        if self.pid == 0:
            fcntl.ioctl(0, termios.TIOCSWINSZ, struct.pack("HHHH", rows, columns, 0, 0))
            if errors is not None:
                os.dup2(errors, 2)
            try:
                os.execve(command[0], command, {**os.environ, "TERM": "xterm", **(environment or {})})
            finally:  # the program could not be started
                os._exit(127)
        self.output = b""
        self.ended = False

    def resize(self, rows, columns):
        self.screen = Screen(rows, columns)
        fcntl.ioctl(self.descriptor, termios.TIOCSWINSZ, struct.pack("HHHH", rows, columns, 0, 0))

    def type(self, keys):
        os.write(self.descriptor, keys)

    def read(self, seconds):
        """Show the output that arrives within SECONDS. Return false if there is none."""
        if not select.select([self.descriptor], [], [], seconds)[0]:
            return False
        try:
            data = os.read(self.descriptor, 65536)
        except OSError:  # the program has ended
            return False
        self.output += data
        self.screen.write(data)
        return data != b""

    def wait_for(self, condition, what="such thing"):
        """Show output until CONDITION(screen) is true and no more output arrives."""
        def is_settled():
            holds = condition(self.screen)
            return not self.read(0.02 if holds else 0.1) and holds
        return wait_until(is_settled, lambda: f"{what} on this screen:\n{self.screen.text()}", pause=0)

    def expect(self, *texts):
        """Wait until the screen shows all TEXTS."""
        self.wait_for(lambda screen: all(text in screen.text() for text in texts), " and ".join(map(repr, texts)))

    def close(self):
        """End the program if it still runs."""
        if not self.ended:
            if os.waitpid(self.pid, os.WNOHANG)[0] == 0:
                os.kill(self.pid, 9)
                os.waitpid(self.pid, 0)
            self.ended = True
            os.close(self.descriptor)
